// A workspace whose datasets differ in whether they can be replicated.
#pragma once

#include "name_mappings/mapped.h"
#include "replicas/described_town.h"
#include "storage/roads.h"

namespace vorn::replicas {

using mapped::listOf;

// The feature dataset Roads has the classes Streets and Lanes, the topology Rules of Lanes and the relationship class
// StreetLanes. The table Owners and the relationship class StreetOwners are at the top level. Lanes has no GlobalIDs.
struct ReplicatedTown {
  // Members are initialized from top to bottom and released in reverse. The folder has to come
  // before the workspaces whose files it holds, and roads before streets and lanes, because
  // classInRoads uses it. Keep this order when adding members.
  stored::Folder folder;
  Ref<IWorkspace> workspace = stored::newOlderWorkspace(folder.file()),
                  target = stored::newWorkspace(folder.file("to.db"));
  Ref<IWorkspaceName> workspaceName = nameOf(workspace);
  Ref<IFeatureDataset> roads = stored::newFeatureDataset(workspace, u"Roads", reference(kUtm32));
  Ref<IFeatureClass> streets = classInRoads(u"Streets", true), lanes = classInRoads(u"Lanes", false);
  Ref<ITable> owners = stored::newTable(workspace, u"Owners", fields(true, false));
  Ref<IRelationshipClass> streetLanes = stored::newRelationshipClass(roads, u"StreetLanes", streets.get(), lanes.get());
  Ref<IRelationshipClass> streetOwners =
      stored::newRelationshipClass({}, u"StreetOwners", streets.get(), query<IObjectClass>(owners).get());
  Ref<IDataset> rules = stored::newTopology(roads, u"Rules", {lanes.get()});

  Ref<IReplicaDescription4> description = made<IReplicaDescription4>(CLSID_ReplicaDescription);

  static Ref<IWorkspaceName> nameOf(const Ref<IWorkspace>& workspace) {
    return query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName));
  }
  template <class J>
  static Ref<IName> fullName(const Ref<J>& dataset) {
    return ask(*query<IDataset>(dataset), &IDataset::get_FullName);
  }
  static Ref<IFields> fields(bool hasGlobalIds, bool hasShapes) {
    const auto all = stored::newFields(
        {stored::newField(u"OBJECTID", vornFieldTypeOID), stored::newField(u"ParentID", vornFieldTypeInteger)});
    // This is another interface of the same field collection, so the fields added through it are
    // in the one returned.
    const auto edit = query<IFieldsEdit>(all);
    if (hasGlobalIds) check(edit->AddField(stored::newField(u"GlobalID", vornFieldTypeGlobalID).get()));
    if (hasShapes) check(edit->AddField(stored::newShapeField(u"Shape", vornGeometryPolyline).get()));
    return all;
  }
  // Also usable after construction: tests add further classes to Roads, with feature types such as
  // 11 and 13.
  Ref<IFeatureClass> classInRoads(const char16_t* name, bool hasGlobalIds, int32_t featureType = 1) const {
    Ref<IFeatureClass> created;
    check(roads->CreateFeatureClass(BString(name), fields(hasGlobalIds, true).get(), nullptr, nullptr, featureType,
                                    nullptr, nullptr, created.out()));
    return created;
  }

  // Returns the result unchecked so that tests can expect failures and S_FALSE. The target is the
  // second workspace.
  HRESULT init(const Ref<IEnumName>& names, int32_t kind, bool reuseSchema = false) const {
    return description->Init(names.get(), query<IName>(nameOf(target)).get(), flag(reuseSchema), kind);
  }
  // For example "Streets Owners | StreetOwners": the datasets and the relationship classes.
  std::string datasets() const {
    std::string text;
    // A dataset is followed by a space and a relationship class preceded by one. Streets alone
    // gives "Streets |", and an empty description gives "|".
    for (const auto& name : DescribedTown::namesIn(description)) text += name + " ";
    text += "|";
    for (const auto& name : DescribedTown::relationshipClassesIn(description)) text += " " + name;
    return text;
  }
  // Gives "(null)" if the description has no mappings, so a comparison fails with a readable text
  // instead of a crash.
  std::string mappings() const {
    const auto mappings = ask(*description, &IReplicaDescription4::get_NameMappings);
    return mappings ? mapped::outline(mappings) : "(null)";
  }
  // Unlike mappings(), this takes exclusions into account. With Owners excluded, StreetOwners
  // disappears too, since it has lost one end.
  std::string pruned() const {
    Ref<IEnumNameMapping> mappings;
    check(query<IExtractionUtilities>(description)->GetPrunedNameMappings(mappings.out()));
    return mapped::outline(mappings);
  }
  // Finds the index by the full name, so the dataset must already be in the description: call init
  // first. Passing false takes the exclusion back.
  template <class J>
  void exclude(const Ref<J>& dataset, bool isExcluded = true) const {
    int32_t index;
    EXPECT_EQ(description->FindDataset(fullName(dataset).get(), &index), S_OK);
    EXPECT_EQ(description->put_DatasetExcluded(index, flag(isExcluded)), S_OK);
  }
};

}  // namespace vorn::replicas
