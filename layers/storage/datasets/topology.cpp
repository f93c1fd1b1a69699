/*
 * Creates, deletes and reads topologies. The row comes first, because its id links the member rows
 * and gives the private classes their names. The encoded properties are written into the same row
 * last. Deletion removes the rows and then the private classes, and leaves the member classes in
 * place. The error tables are found again through names made from the id.
 */
#include "storage/datasets/topology.h"

#include <algorithm>

#include <vorn/geometry_editing.h>

#include "core/names/topology_tables.h"
#include "core/schema/required_fields.h"
#include "core/workspace/topology_properties.h"
#include "storage/schema/object_bytes.h"

namespace vorn::storage {
namespace {

// Skips the ids for which a user's table already has the name of a private class.
DatasetRow insertTopology(Connection& connection, std::u16string_view name, int32_t container) {
  // The id is known only after the insert, so each round inserts, tests the names and deletes on a
  // clash. If id 7 gives a name that is taken, row 7 is deleted and another is inserted. The loop
  // ends only if the next insert yields a different id.
  for (;;) {
    DatasetRow row = insertDataset(connection, kTopologies, name, container);
    const auto isTaken = [&](const TopologyTable& owned) { return isNameTaken(connection, owned.nameFor(row.id)); };
    if (std::ranges::none_of(c_topoMetadataTables, isTaken)) return row;
    deleteDataset(connection, kTopologies, row.id);
  }
}

void addPrivateClass(FeatureDataset& container, std::u16string_view name, vornGeometryType type) {
  Ref<IFields> fields;
  check(FdaCoreUtil::GetRequiredFields(type, fields.out()));
  container.addClass(describeFeatureClass(name, *fields, nullptr, nullptr, kSimpleFeatureType, {}), *fields);
}

// If the spatial reference has no tolerance interface, both tolerances keep the defaults of
// TopologyProperties.
TopologyProperties initialProperties(FeatureDataset& container, std::span<const ListedClass> members) {
  TopologyProperties properties;
  const auto reference = container.spatialReference();
  check(create(CLSID_Polygon, properties.extent));
  check(properties.extent->putref_SpatialReference(reference.get()));
  // Without members, or with members that hold no shapes, the extent stays an empty polygon that
  // still has its spatial reference.
  if (const auto extent = container.extentOf(members); !ask(*extent, &IGeometry::get_IsEmpty))
    check(query<ISegmentFacet>(properties.extent)->SetRectangle(extent.get()));
  if (const auto tolerances = query<ISpatialReferenceTolerance>(reference)) {
    properties.xyTolerance = ask(*tolerances, &ISpatialReferenceTolerance::get_XYTolerance);
    properties.zTolerance = ask(*tolerances, &ISpatialReferenceTolerance::get_ZTolerance);
  }
  return properties;
}

}  // namespace

DatasetRow Topology::store(FeatureDataset& container, std::u16string_view name, std::span<const ListedClass> members) {
  Connection& connection = container.connection();
  DatasetRow row = insertTopology(connection, name, container.currentRow().id);
  for (const ListedClass& member : members)
    connection.run("INSERT INTO vorn_TopoClasses (ClassID, TopologyID, Weight, XYRank, ZRank) VALUES (?, ?, 1, 1, 1)",
                   member.id, row.id);
  for (const TopologyTable& owned : c_topoMetadataTables)
    addPrivateClass(container, owned.nameFor(row.id), owned.shapeType);

  Ref<IByteBufferStream> bytes;
  check(MerivalUtil::EncodeTopologyPropertiesInfo(initialProperties(container, members), bytes));
  // The parameters are numbered because they are bound in two steps: prepare binds the id as ?1,
  // and bindBytes then adds the blob as ?2.
  Statement update = connection.prepare("UPDATE vorn_Topologies SET Properties = ?2 WHERE ID = ?1", row.id);
  bindBytes(update, 2, *bytes);
  update.run();
  return row;
}

void Topology::removeRows() {
  // Listed before any row is deleted, while the owner of each class can still be read.
  const auto classes = listClasses(connection(), featureDatasetId());
  StoredDataset::removeRows();  // first, because private classes cannot be dropped while their topology exists
  for (const ListedClass& listed : classes)
    if (listed.owner == id()) dropClass(listed);
}

HRESULT Topology::GetErrorTable(vornGeometryType type, IFeatureClass** table) noexcept {
  return produce<ITopologyErrorTables>(table, [&] {
    // The first entry is skipped, so a type that matches only that one ends in E_INVALIDARG.
    for (const TopologyTable& owned : std::span(c_topoMetadataTables).subspan(1))
      if (owned.shapeType == type) return openClass(owned.nameFor(currentRow().id));
    throw Failure(E_INVALIDARG, u"Topology errors are points, polylines or polygons.");
  });
}

HRESULT Topology::get_StateObject(IUnknown** object) noexcept {
  return produce<ITopologyStateSource>(object, [&] { return query<IUnknown>(openContainer()); });
}

// Reads and decodes the blob on each call. A missing row means a deleted topology, whereas a blob
// that cannot be decoded or that has no extent counts as damage.
HRESULT Topology::get_Extent(IEnvelope** extent) noexcept {
  return produce<IGeoDataset>(extent, [&] {
    Statement row = connection().prepare("SELECT Properties FROM vorn_Topologies WHERE ID = ?", id());
    if (!row.step()) throw Failure(error::DatasetNotFound, std::u16string(currentName()));
    TopologyProperties properties;
    if (!hasValue(MerivalUtil::DecodeTopologyPropertiesInfo(Variant(memoryStreamOf(row.blob(0))), properties)) ||
        !properties.extent)
      throw Failure(error::DatabaseError, u"The properties of a topology are damaged.");
    return ask(*properties.extent, &IGeometry::get_Envelope);
  });
}

}  // namespace vorn::storage
