#include "storage/schema/metadata.h"

#include <vorn/errors.h>

#include "storage/schema/object_bytes.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

static_assert(vornDTContainer == 2, "The statements below spell the type as a number.");

void requireMetadataTable(Connection& connection) {
  if (!hasMetadataTable(connection)) throw Failure(error::NotSupported, u"The workspace has no metadata table.");
}

}  // namespace

bool hasMetadataTable(Connection& connection) { return hasTable(connection, "GDB_UserMetadata"); }

Ref<IPropertySet> readMetadata(Connection& connection, const MetadataOwner& owner) {
  requireMetadataTable(connection);
  Statement row = connection.prepare(
      "SELECT Properties FROM GDB_UserMetadata WHERE Name = ? AND (DatasetType = 2) = (? = 2) AND Properties NOT NULL",
      owner.name, int32_t{owner.type});
  return row.step() ? objectOf<IPropertySet>(row.blob(0), u"The stored metadata is damaged.") : nullptr;
}

void writeMetadata(Connection& connection, const MetadataOwner& owner, IPropertySet& metadata) {
  const auto bytes = bytesOf(Ref(&metadata));
  Connection::Change change(connection);
  requireMetadataTable(connection);
  connection.run("DELETE FROM GDB_UserMetadata WHERE Name = ? AND (DatasetType = 2) = (? = 2)", owner.name,
                 int32_t{owner.type});
  Statement insert = connection.prepare("INSERT INTO GDB_UserMetadata (Name, DatasetType, Properties) VALUES (?, ?, ?)",
                                        owner.name, int32_t{owner.type});
  bindBytes(insert, 3, *bytes);
  insert.run();
  change.commit();
}

void renameMetadata(Connection& connection, std::u16string_view dataset, std::u16string_view newName) {
  if (hasMetadataTable(connection))
    connection.run("UPDATE OR REPLACE GDB_UserMetadata SET Name = ? WHERE Name = ? AND DatasetType <> 2", newName,
                   dataset);
}

void deleteMetadata(Connection& connection, std::u16string_view dataset) {
  if (hasMetadataTable(connection))
    connection.run("DELETE FROM GDB_UserMetadata WHERE Name = ? AND DatasetType <> 2", dataset);
}

}  // namespace vorn::storage
