// Helpers that create feature datasets and their contents in tests, and a sample with one dataset of every kind.
#pragma once

#include <string>
#include <vector>

#include <vorn/dataset_creation.h>
#include <vorn/topologies.h>

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

inline Ref<IFeatureDataset> newFeatureDataset(const Ref<IWorkspace>& workspace, const char16_t* name,
                                              const Ref<ISpatialReference>& reference = {}) {
  Ref<IFeatureDataset> dataset;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace)->CreateFeatureDataset(BString(name), reference.get(), dataset.out()), S_OK)
      << lastError();
  return dataset;
}

// OBJECTID, Shape and the integer field ParentID.
inline Ref<IFields> memberFields(vornGeometryType type) {
  return newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", type),
                    newField(u"ParentID", vornFieldTypeInteger)});
}

inline Ref<IFeatureClass> newClassIn(const Ref<IFeatureDataset>& dataset, const char16_t* name, vornGeometryType type) {
  Ref<IFeatureClass> created;
  EXPECT_EQ(dataset->CreateFeatureClass(BString(name), memberFields(type).get(), nullptr, nullptr, kSimpleFeatureType,
                                        nullptr, nullptr, created.out()),
            S_OK)
      << lastError();
  return created;
}

inline Ref<IWorkspaceDatasetCreation> creationOf(IUnknown* dataset) {
  return query<IWorkspaceDatasetCreation>(ask(*query<IDataset>(dataset), &IDataset::get_Workspace));
}

// `create` is CreateTopology or CreateGeometricNetwork.
inline Ref<IDataset> newGroup(decltype(&IWorkspaceDatasetCreation::CreateTopology) create,
                              const Ref<IFeatureDataset>& dataset, const char16_t* name,
                              const std::vector<IFeatureClass*>& classes) {
  Ref<IDataset> group;
  EXPECT_EQ((creationOf(dataset.get()).get()->*create)(
                dataset.get(), BString(name), static_cast<int32_t>(classes.size()), classes.data(), group.out()),
            S_OK)
      << lastError();
  return group;
}
inline Ref<IDataset> newTopology(const Ref<IFeatureDataset>& dataset, const char16_t* name,
                                 const std::vector<IFeatureClass*>& classes = {}) {
  return newGroup(&IWorkspaceDatasetCreation::CreateTopology, dataset, name, classes);
}
inline Ref<IDataset> newNetwork(const Ref<IFeatureDataset>& dataset, const char16_t* name,
                                const std::vector<IFeatureClass*>& classes = {}) {
  return newGroup(&IWorkspaceDatasetCreation::CreateGeometricNetwork, dataset, name, classes);
}

// Relates the origin's OBJECTID to the destination's ParentID: one to many, composite, with forward notification and
// the labels "has" and "belongs to". A null `dataset` means the top level.
inline Ref<IRelationshipClass> newRelationshipClass(const Ref<IFeatureDataset>& dataset, const char16_t* name,
                                                    IObjectClass* origin, IObjectClass* destination) {
  const BString called(name), primary(u"OBJECTID"), foreign(u"ParentID"), forward(u"has"), backward(u"belongs to");
  const RelationshipClassDefinition definition{.name = called,
                                               .origin = origin,
                                               .destination = destination,
                                               .originPrimaryKey = primary,
                                               .originForeignKey = foreign,
                                               .forwardLabel = forward,
                                               .backwardLabel = backward,
                                               .notification = 2,
                                               .isComposite = VARIANT_TRUE};
  Ref<IRelationshipClass> created;
  EXPECT_EQ(creationOf(origin)->CreateRelationshipClass(dataset.get(), &definition, created.out()), S_OK)
      << lastError();
  return created;
}

// Creates the feature dataset Roads, in UTM zone 32. In a new workspace without a catalog, the topology has the id 1.
struct Roads {
  explicit Roads(const Ref<IWorkspace>& workspace)
      : dataset(newFeatureDataset(workspace, u"Roads", reference(kUtm32))),
        streets(newClassIn(dataset, u"Streets", vornGeometryPolyline)),
        junctions(newClassIn(dataset, u"Junctions", vornGeometryPoint)) {
    const int64_t street = insert(query<ITable>(streets), {{}, line({{10, 20}, {110, 70}})});
    insert(query<ITable>(junctions), {{}, point(5, 20), static_cast<int32_t>(street)});
    relationshipClass = newRelationshipClass(dataset, u"StreetJunctions", streets.get(), junctions.get());
    network = newNetwork(dataset, u"RoadNetwork", {junctions.get()});
    topology = newTopology(dataset, u"RoadTopology", {streets.get()});
  }

  Ref<IFeatureDataset> dataset;
  Ref<IFeatureClass> streets;                 // Streets: one line, from (10, 20) to (110, 70)
  Ref<IFeatureClass> junctions;               // Junctions: one point, at (5, 20)
  Ref<IRelationshipClass> relationshipClass;  // StreetJunctions: from Streets to Junctions
  Ref<IDataset> network;                      // RoadNetwork, with the member Junctions
  Ref<IDataset> topology;                     // RoadTopology, with the member Streets
};

}  // namespace vorn::stored
