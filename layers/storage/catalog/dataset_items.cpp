#include "storage/catalog/dataset_items.h"

#include <fmt/format.h>

#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "storage/schema/schema_tables.h"
#include "storage/schema/spatial_index.h"

namespace vorn::storage {
namespace {

// The bounds that the spatial index of each class had when its item was last updated.
constexpr char kExtentsTableSql[] =
    "CREATE TABLE IF NOT EXISTS vorn_ItemExtents "
    "(ClassID INTEGER PRIMARY KEY, XMin REAL, YMin REAL, XMax REAL, YMax REAL)";

}  // namespace

Guid itemOf(Connection& connection, const ItemOwner& owner) {
  Guid uuid{};
  if (!hasTable(connection, "vorn_DatasetItems")) return uuid;
  Statement row = connection.prepare("SELECT UUID FROM vorn_DatasetItems WHERE DatasetType = ? AND DatasetID = ?",
                                     int32_t{owner.type}, owner.id);
  if (row.step()) check(VORN_CLSIDFromString(row.text(0), uuid));
  return uuid;
}

void setItem(Connection& connection, const ItemOwner& owner, const Guid& uuid) {
  Connection::Change change(connection);
  if (!hasTable(connection, "vorn_DatasetItems")) {
    connection.run(
        "CREATE TABLE vorn_DatasetItems (DatasetType INTEGER, DatasetID INTEGER, UUID TEXT, "
        "PRIMARY KEY (DatasetType, DatasetID)) WITHOUT ROWID");
    connection.run(kExtentsTableSql);
  }
  if (uuid != Guid{}) {
    connection.run("INSERT OR REPLACE INTO vorn_DatasetItems VALUES (?, ?, ?)", int32_t{owner.type}, owner.id,
                   FormatGuidString(uuid));
  } else {
    connection.run("DELETE FROM vorn_DatasetItems WHERE DatasetType = ? AND DatasetID = ?", int32_t{owner.type},
                   owner.id);
    if (owner.type == vornDTTable && hasTable(connection, "vorn_ItemExtents"))
      connection.run("DELETE FROM vorn_ItemExtents WHERE ClassID NOT IN (SELECT ID FROM vorn_ObjectClasses)");
  }
  change.commit();
}

void publishExtent(Connection& connection, int32_t classId) {
  if (!usesCatalog(connection)) return;
  Connection::Change change(connection);
  connection.run(fmt::format("INSERT OR IGNORE INTO {} SELECT 10, ID FROM vorn_ObjectClasses WHERE ID = ?1 UNION ALL "
                             "SELECT 4, DatasetID FROM vorn_ObjectClasses WHERE ID = ?1 UNION ALL "
                             "SELECT 7, GeomNetworkID FROM vorn_FeatureClasses WHERE ObjectClassID = ?1",
                             kUnpublishedTable),
                 classId);
  change.commit();
}

void publishChangedExtents(Connection& connection) {
  if (!usesCatalog(connection)) return;
  const bool hasRecords = hasTable(connection, "vorn_ItemExtents");  // a file of an earlier release may lack the table
  const auto isCurrent = [&](int32_t id) {
    return hasRecords &&
           connection
               .prepare(
                   fmt::format("SELECT 1 FROM vorn_ItemExtents WHERE ClassID = {} AND (XMin, YMin, XMax, YMax) IS ({})",
                               id, outerBoxSql(id)))
               .number();
  };
  std::vector<int32_t> changed;
  Statement classes = connection.prepare(
      "SELECT DatasetID FROM vorn_DatasetItems JOIN vorn_FeatureClasses ON ObjectClassID = DatasetID "
      "WHERE DatasetType = 10");
  while (classes.step())
    if (const auto id = static_cast<int32_t>(classes.integer(0)); !isCurrent(id)) changed.push_back(id);
  if (changed.empty()) return;
  Connection::Change change(connection);
  for (const int32_t id : changed) publishExtent(connection, id);
  change.commit();
}

void recordExtent(Connection& connection, int32_t classId) {
  connection.run(kExtentsTableSql);
  connection.run(fmt::format("INSERT OR REPLACE INTO vorn_ItemExtents SELECT {}, {}", classId, outerBoxSql(classId)));
}

Ref<IDataElement> describe(Connection& connection, IDataset& dataset) {
  if (!usesCatalog(connection)) return nullptr;
  Ref<IDataElement> element;
  check(createOrThrow<IDataElementMaker>(CLSID_DataElementMaker)->CreateDataElement(&dataset, nullptr, element.out()));
  return element;
}

}  // namespace vorn::storage
