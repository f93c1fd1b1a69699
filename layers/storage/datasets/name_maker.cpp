/*
 * Builds name objects, which describe datasets without opening them, from rows of the system
 * tables. The nameOf overloads let newName create the object with its category and workspace name,
 * then query it for the interfaces of its kind and fill in the details. The workspace name and the
 * latest feature dataset name stay in members, so a maker should be kept for a whole list.
 */
#include "storage/datasets/name_maker.h"

#include "core/names/dataset_name.h"
#include "storage/relationships/relationship_properties.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

template <class I>
Ref<I> nameAs(IUnknown* name) {
  auto found = query<I>(name);
  if (!found) throw Failure(E_NOINTERFACE, u"A name class lacks an interface that the workspace needs.");
  return found;
}

}  // namespace

Ref<IDatasetName> NameMaker::newName(const Guid& clsid, const char16_t* category) {
  if (!workspaceName_) workspaceName_ = nameAs<IWorkspaceName>(ask(workspace_, &IDataset::get_FullName).get());
  Ref<IDatasetName> name;
  check(create(clsid, name));
  check(name->put_Category(BString(category)));
  check(name->putref_WorkspaceName(workspaceName_.get()));
  return name;
}

// Remembers one feature dataset at a time: names grouped by container create it once, while
// alternating containers create it again at each switch. The id is stored after the name exists,
// so a failure leaves the old pair matching.
template <class I>
void NameMaker::placeIn(int32_t containerId, I& name) {
  if (containerId == kTopLevel) return;
  if (containerId != containerId_) {
    container_ = nameOf(kFeatureDatasets, containerId);
    containerId_ = containerId;
  }
  check(name.put_FeatureDatasetName(container_.get()));
}

// The row may be gone although another row still refers to its id; that throws DatasetNotFound.
Ref<IDatasetName> NameMaker::nameOf(const DatasetKind& kind, int32_t id) {
  const auto row = findDataset(workspace_.connection(), kind, id);
  if (!row) throw Failure(error::DatasetNotFound, kind.category);
  return nameOf(kind, *row);
}

// Feature dataset names get no container, which also means that the call from placeIn does not
// come back to placeIn.
Ref<IDatasetName> NameMaker::nameOf(const DatasetKind& kind, const DatasetRow& row) {
  const auto name = newName(nameClassOf(kind.type), kind.category);
  check(name->put_Name(BString(row.name)));
  if (kind.type == vornDTGeometricNetwork) placeIn(row.container, *nameAs<IGeometricNetworkName>(name.get()));
  if (kind.type == vornDTTopology) {
    placeIn(row.container, *nameAs<ITopologyName>(name.get()));
    const auto ids = nameAs<ITopologyNameImpl>(name.get());
    check(ids->put_TopologyID(row.id));
    check(ids->put_DatasetID(row.id));  // the number in the names of the private classes
  }
  if (kind.type == vornDTRelationshipClass) {
    // Costs a further query for each relationship class, because the row holds none of these
    // properties.
    const auto properties = RelationshipProperties::load(workspace_.connection(), row);
    const auto details = nameAs<IRelationshipClassName>(name.get());
    placeIn(row.container, *details);
    check(details->put_Cardinality(properties.cardinality));
    check(details->put_Notification(properties.notification));
    check(details->put_IsComposite(flag(properties.isComposite)));
    check(details->put_IsAttributed(flag(properties.isAttributed)));
  }
  return name;
}

// Such a class has no id to store and is known by its table name, so it gets a different name
// class, and the shape field is set only when it has shapes.
Ref<IDatasetName> NameMaker::nameOfUndescribed(const ListedClass& listed) {
  const auto name = newName(CLSID_DBTableName, listed.category());
  const auto details = nameAs<IDBTableNameImpl>(name.get());
  check(details->put_TableName(BString(listed.name)));
  if (listed.type() == vornDTFeatureClass) check(details->put_ShapeFieldName(BString(listed.shapeField)));
  return name;
}

Ref<IDatasetName> NameMaker::nameOf(const ListedClass& listed) {
  if (listed.id < 0) return nameOfUndescribed(listed);
  const bool hasShapes = listed.type() == vornDTFeatureClass;
  const auto name = newName(nameClassOf(listed.type()), listed.category());
  check(name->put_Name(BString(listed.name)));
  if (hasShapes) {
    const auto details = nameAs<IFeatureClassName>(name.get());
    placeIn(listed.container, *details);
    check(details->put_FeatureType(listed.featureType));
    check(details->put_ShapeType(listed.geometryType));
    check(details->put_ShapeFieldName(BString(listed.shapeField)));
  }
  // A negative value means that the class is in no topology. Otherwise a new topology name is made
  // for each class; only the feature dataset name behind it is shared.
  if (listed.topology >= 0) {
    const auto topology = nameAs<ITopologyName>(nameOf(kTopologies, listed.topology).get());
    check(nameAs<ITopologyClassName>(name.get())->put_TopologyName(topology.get()));
  }
  check(nameAs<IObjectClassNameImpl>(name.get())->put_ObjectClassID(listed.id));
  return name;
}

}  // namespace vorn::storage
