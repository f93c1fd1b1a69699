/*
 * Links datasets and domains to their catalog items by UUID, and notices when the bounds of a
 * class have moved. publishChangedExtents compares the bounds stored in vorn_ItemExtents with the
 * current ones and passes each class that differs to publishExtent. That only lists the class and
 * its containers in kUnpublishedTable; the items themselves change when a Publication works
 * through the list. recordExtent then stores the new bounds, which ends the difference.
 */
#include "storage/catalog/dataset_items.h"

#include <fmt/format.h>

#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "storage/schema/schema_tables.h"
#include "storage/schema/spatial_index.h"

namespace vorn::storage {

Guid itemOf(Connection& connection, const ItemOwner& owner) {
  Guid uuid{};
  Statement row = connection.prepare("SELECT UUID FROM vorn_DatasetItems WHERE DatasetType = ? AND DatasetID = ?",
                                     int32_t{owner.type}, owner.id);
  if (row.step()) check(VORN_CLSIDFromString(row.text(0), uuid));
  return uuid;
}

void setItem(Connection& connection, const ItemOwner& owner, const Guid& uuid) {
  Connection::Change change(connection);
  if (uuid != Guid{}) {
    connection.run("INSERT OR REPLACE INTO vorn_DatasetItems VALUES (?, ?, ?)", int32_t{owner.type}, owner.id,
                   FormatGuidString(uuid));
  } else {
    connection.run("DELETE FROM vorn_DatasetItems WHERE DatasetType = ? AND DatasetID = ?", int32_t{owner.type},
                   owner.id);
    // Removes the bounds of classes that no longer exist, not those of this id, so a class that
    // merely loses its item keeps its row.
    if (owner.type == vornDTTable)
      connection.run("DELETE FROM vorn_ItemExtents WHERE ClassID NOT IN (SELECT ID FROM vorn_ObjectClasses)");
  }
  change.commit();
}

void publishExtent(Connection& connection, int32_t classId) {
  if (!usesCatalog(connection)) return;
  Connection::Change change(connection);
  const std::string owners = withNumbers(
      "SELECT $Table, ID FROM vorn_ObjectClasses WHERE ID = ?1 UNION ALL "
      "SELECT $FeatureDataset, DatasetID FROM vorn_ObjectClasses WHERE ID = ?1 UNION ALL "
      "SELECT $GeometricNetwork, GeomNetworkID FROM vorn_FeatureClasses WHERE ObjectClassID = ?1");
  connection.run(fmt::format("INSERT OR IGNORE INTO {} {}", kUnpublishedTable, owners), classId);
  change.commit();
}

void publishChangedExtents(Connection& connection) {
  if (!usesCatalog(connection)) return;
  const auto isCurrent = [&](int32_t id) {
    // IS treats two NULLs as equal, so bounds that are NULL on both sides count as current. A
    // class without a stored row yields no result and counts as changed.
    return connection
        .prepare(fmt::format("SELECT 1 FROM vorn_ItemExtents WHERE ClassID = {} AND (XMin, YMin, XMax, YMax) IS ({})",
                             id, outerBoxSql(id)))
        .number();
  };
  // The ids are collected first, so that nothing is written while the query is still stepping, and
  // no change is opened if all bounds are current.
  std::vector<int32_t> changed;
  Statement classes = connection.prepare(
      withNumbers("SELECT DatasetID FROM vorn_DatasetItems JOIN vorn_FeatureClasses ON ObjectClassID = DatasetID "
                  "WHERE DatasetType = $Table"));
  while (classes.step())
    if (const auto id = static_cast<int32_t>(classes.integer(0)); !isCurrent(id)) changed.push_back(id);
  if (changed.empty()) return;
  Connection::Change change(connection);
  for (const int32_t id : changed) publishExtent(connection, id);
  change.commit();
}

void recordExtent(Connection& connection, int32_t classId) {
  connection.run(fmt::format("INSERT OR REPLACE INTO vorn_ItemExtents SELECT {}, {}", classId, outerBoxSql(classId)));
}

Ref<IDataElement> describe(Connection& connection, IDataset& dataset) {
  if (!usesCatalog(connection)) return nullptr;
  Ref<IDataElement> element;
  check(createOrThrow<IDataElementMaker>(CLSID_DataElementMaker)->CreateDataElement(&dataset, nullptr, element.out()));
  return element;
}

}  // namespace vorn::storage
