#include "storage/catalog/dataset_items.h"

#include <fmt/format.h>

#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {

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
  if (!hasTable(connection, "vorn_DatasetItems"))
    connection.run(
        "CREATE TABLE vorn_DatasetItems (DatasetType INTEGER, DatasetID INTEGER, UUID TEXT, "
        "PRIMARY KEY (DatasetType, DatasetID)) WITHOUT ROWID");
  if (uuid == Guid{})
    connection.run("DELETE FROM vorn_DatasetItems WHERE DatasetType = ? AND DatasetID = ?", int32_t{owner.type},
                   owner.id);
  else
    connection.run("INSERT OR REPLACE INTO vorn_DatasetItems VALUES (?, ?, ?)", int32_t{owner.type}, owner.id,
                   FormatGuidString(uuid));
  change.commit();
}

void publishExtent(Connection& connection, int32_t classId) {
  if (!usesCatalog(connection)) return;
  Connection::Change change(connection);
  connection.run(fmt::format("INSERT OR IGNORE INTO {} SELECT 10, ID FROM vorn_ObjectClasses WHERE ID = ?1 UNION ALL "
                             "SELECT 4, DatasetID FROM vorn_ObjectClasses WHERE ID = ?1",
                             kUnpublishedTable),
                 classId);
  change.commit();
}

Ref<IDataElement> describe(Connection& connection, IDataset& dataset) {
  if (!usesCatalog(connection)) return nullptr;
  Ref<IDataElement> element;
  check(createOrThrow<IDataElementMaker>(CLSID_DataElementMaker)->CreateDataElement(&dataset, nullptr, element.out()));
  return element;
}

}  // namespace vorn::storage
