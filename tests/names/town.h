// A workspace with every kind of dataset, and helpers that make and read dataset names.
#pragma once

#include <string>
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/dataset_creation.h>

#include "platform/answer.h"
#include "storage/workspaces.h"
#include "support/class_samples.h"
#include "support/enumerated.h"

namespace vorn::named {

using Strings = std::vector<std::string>;

// Works for datasets and for name objects: IDataset is tried first, then IDatasetName. An object
// that is neither gives "(none)", so a comparison fails with a readable value.
template <class J>
std::string nameOf(const Ref<J>& object) {
  if (const auto dataset = query<IDataset>(object)) return toUtf8(ask(*dataset, &IDataset::get_Name).view());
  const auto name = query<IDatasetName>(object);
  return name ? toUtf8(ask(*name, &IDatasetName::get_Name).view()) : "(none)";
}

// Reads from the current position and does not reset, so the enumerator is at its end afterwards
// and a second call finds nothing more. A null enumerator gives "(null)", which tells it apart
// from an empty one.
template <class IEnum>
Strings namesIn(const Ref<IEnum>& items) {
  if (!items) return {"(null)"};
  Strings names;
  for (const auto& item : itemsOf(items)) names.push_back(nameOf(item));
  return names;
}

// Without a workspace the name is still given a null one, which putref_WorkspaceName has to
// accept. Such a name can be listed and compared, and nameInRoads lets it reach its workspace
// through Roads.
inline Ref<IDatasetName> newName(const Guid& clsid, const char16_t* name, const Ref<IWorkspaceName>& workspace = {}) {
  const auto result = made<IDatasetName>(clsid);
  check(result->put_Name(BString(name)));
  check(result->putref_WorkspaceName(workspace.get()));
  return result;
}

template <class J>
Ref<IUnknown> opened(const Ref<J>& name) {
  return ask(*query<IName>(name), &IName::Open);
}
// For tests that expect opening to fail. It also checks that an object comes out exactly when the
// result is S_OK, so a failed call must leave the output null.
template <class J>
HRESULT resultOfOpen(const Ref<J>& name) {
  Ref<IUnknown> dataset;
  const HRESULT result = query<IName>(name)->Open(dataset.out());
  EXPECT_EQ(dataset != nullptr, result == S_OK);
  return result;
}

// The feature dataset Roads holds the classes Lanes, Signs and Streets, the relationship class StreetSigns, the
// network Traffic (of Lanes) and the topology Rules (of Streets). The table Owners, the class Parks and the
// relationship class ParkOwners are at the top level.
struct Town {
  explicit Town(const std::string& path, const Guid& factory = CLSID_LocalWorkspaceFactory)
      : Town(stored::newWorkspace(path, factory)) {}
  // The workspace must be empty because the datasets get fixed names. The member workspace is
  // declared before workspaceName, whose initializer already uses it.
  explicit Town(const Ref<IWorkspace>& emptyWorkspace)
      : workspace(emptyWorkspace),
        workspaceName(query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName))) {
    check(query<IWorkspaceOpen>(workspace)->CreateFeatureDataset(BString(u"Roads"), nullptr, roads.out()));
    const auto lanes = addToRoads(u"Lanes"), signs = addToRoads(u"Signs"), streets = addToRoads(u"Streets");
    const auto parks = stored::newFeatureClass(workspace, u"Parks", lineFields());
    const auto owners = stored::newTable(workspace, u"Owners", stored::newFields({oidField(), keyField()}));

    const auto creation = query<IWorkspaceDatasetCreation>(workspace);
    // One array serves both calls, each with a count of 1: from its start the network gets Lanes,
    // and from members + 1 the topology gets Streets.
    IFeatureClass* const members[] = {lanes.get(), streets.get()};
    check(creation->CreateGeometricNetwork(roads.get(), BString(u"Traffic"), 1, members, Ref<IDataset>().out()));
    check(creation->CreateTopology(roads.get(), BString(u"Rules"), 1, members + 1, Ref<IDataset>().out()));
    relate(roads.get(), u"StreetSigns", streets, signs);
    relate(nullptr, u"ParkOwners", parks, query<IObjectClass>(owners));
  }

  Ref<IDatasetName> name(const Guid& clsid, const char16_t* name) const { return newName(clsid, name, workspaceName); }
  template <class I>
  Ref<IDatasetName> nameInRoads(const Guid& clsid, const char16_t* name) const {
    const auto result = newName(clsid, name);
    // The qualification with this is needed because the parameter hides the method of the same
    // name.
    check(query<I>(result)->put_FeatureDatasetName(this->name(CLSID_FeatureDatasetName, u"Roads").get()));
    return result;
  }
  // One name of each class that can be opened.
  std::vector<Ref<IDatasetName>> nameOfEachKind() const {
    // Tests pair these names with expected values by position, so the order must not change on its
    // own.
    return {name(CLSID_TableName, u"Owners"),
            nameInRoads<IFeatureClassName>(CLSID_FeatureClassName, u"Signs"),
            name(CLSID_FeatureDatasetName, u"Roads"),
            nameInRoads<IGeometricNetworkName>(CLSID_GeometricNetworkName, u"Traffic"),
            nameInRoads<ITopologyName>(CLSID_TopologyName, u"Rules"),
            name(CLSID_RelationshipClassName, u"ParkOwners")};
  }

  // These members are public and not const because tests drop the references or put another
  // workspace name in place before they ask for names.
  Ref<IWorkspace> workspace;
  Ref<IWorkspaceName> workspaceName;
  Ref<IFeatureDataset> roads;

 private:
  // OBJECTID and Origin are the two keys that relate uses, so the classes it joins need both
  // fields.
  static Ref<IFieldEdit> oidField() { return stored::newField(u"OBJECTID", vornFieldTypeOID); }
  static Ref<IFieldEdit> keyField() { return stored::newField(u"Origin", vornFieldTypeInteger); }
  static Ref<IFields> lineFields() {
    return stored::newFields({oidField(), keyField(), stored::newShapeField(u"Shape", vornGeometryPolyline)});
  }
  Ref<IFeatureClass> addToRoads(const char16_t* name) {
    Ref<IFeatureClass> added;
    check(roads->CreateFeatureClass(BString(name), lineFields().get(), nullptr, nullptr, 1, nullptr, nullptr,
                                    added.out()));
    return added;
  }
  // Joins rows of the destination to the origin: the Origin field of a destination row holds the
  // OBJECTID of its origin row. A null container puts the relationship class at the top level.
  void relate(IFeatureDataset* container, const BString& name, const Ref<IObjectClass>& origin,
              const Ref<IObjectClass>& destination) {
    const BString primaryKey(u"OBJECTID"), foreignKey(u"Origin");
    const RelationshipClassDefinition definition{name, origin.get(), destination.get(), primaryKey, foreignKey};
    check(query<IWorkspaceDatasetCreation>(workspace)->CreateRelationshipClass(container, &definition,
                                                                               Ref<IRelationshipClass>().out()));
  }
};

}  // namespace vorn::named
