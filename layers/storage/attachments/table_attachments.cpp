#include "storage/attachments/table_attachments.h"

#include <fmt/format.h>

#include <optional>

#include "core/relationships/attachment_fields.h"
#include "core/schema/required_fields.h"
#include "storage/relationships/relationship_properties.h"
#include "storage/schema/fields.h"
#include "storage/schema/indexes.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Finds the relationship class of attachments that has this class at the given end. Another tool may have dropped
// the destination, which then has no columns.
std::optional<DatasetRow> findAttachmentRelationship(Connection& connection, int32_t classId, vornRelRole role) {
  constexpr int64_t kRequiredFields = 5;
  Statement found = connection.prepare(
      fmt::format(
          "SELECT link.ID, link.RelatesAttachments, sum(field.name COLLATE NOCASE IN (?, ?, ?, ?, "
          "link.OriginForeignKey)) "
          "FROM vorn_RelationshipClasses AS link JOIN vorn_ObjectClasses AS class ON class.ID = link.DestClassID, "
          "pragma_table_info(class.Name) AS field WHERE link.{} = ? GROUP BY link.ID",
          role == vornRelRoleOrigin ? "OriginClassID" : "DestClassID"),
      std::u16string_view(c_fnAttachmentTableContentType), std::u16string_view(c_fnAttachmentTableName),
      std::u16string_view(c_fnAttachmentTableSize), std::u16string_view(c_fnAttachmentTableData), classId);
  while (found.step())
    if (found.integer(1) || found.integer(2) == kRequiredFields)
      return findDataset(connection, kRelationshipClasses, static_cast<int32_t>(found.integer(0)));
  return {};
}

DatasetRow requireRelationshipToOwner(Connection& connection, const TableSchema& table) {
  auto row = findAttachmentRelationship(connection, table.id, vornRelRoleDestination);
  if (!row) throw Failure(E_FAIL, table.name + u" is not an attachment table.");
  return *std::move(row);
}

// Fields that were added later are stored behind the data, and SQLite would have to read all of its pages to reach
// them. This index by parent holds them too.
void indexInfoFields(Connection& connection, const TableSchema& table, std::u16string_view parentKey) {
  // The ObjectID comes second, so that the attachments of a parent are listed in the order of their creation.
  std::string columns = quotedName(parentKey) + ", " + table.fields[table.key].sqlName;
  for (const FieldSchema& field : table.fields) {
    const bool isLarge =
        field.type == vornFieldTypeBlob || field.type == vornFieldTypeGeometry || field.type == vornFieldTypeRaster;
    if (!isLarge && !field.isKey() && field.name != parentKey) columns += ", " + field.sqlName;
  }
  const std::string name = fmt::format("{}:GDB_AttachmentInfo", table.id);
  const std::string definition = fmt::format("CREATE INDEX \"{}\" ON {} ({})", name, table.sqlName, columns);
  // Building the index reads all data, so an index that is up to date is kept.
  if (connection.prepare("SELECT 1 FROM sqlite_master WHERE sql = ?", std::string_view(definition)).number()) return;
  connection.run(fmt::format("DROP INDEX IF EXISTS \"{}\"", name));
  connection.run(definition);
}

}  // namespace

void indexForAttachments(Connection& connection, const TableSchema& stored) {
  if (stored.id < 0) return;
  const auto toOwner = findAttachmentRelationship(connection, stored.id, vornRelRoleDestination);
  if (!toOwner && !findAttachmentRelationship(connection, stored.id, vornRelRoleOrigin)) return;
  const TableSchema table = loadTable(connection, stored.name);
  if (table.globalId >= 0) indexKeyField(connection, table, table.fields[table.globalId].name);
  if (toOwner) indexInfoFields(connection, table, RelationshipProperties::load(connection, *toOwner).originForeignKey);
}

HRESULT TableAttachments::get_HasAttachments(VARIANT_BOOL* has) noexcept {
  return produce<IClassAttachments>(
      has, [&] { return findAttachmentRelationship(connection(), schema()->id, vornRelRoleOrigin).has_value(); });
}

bool TableAttachments::isAttachmentTable() {
  if (schema()->find(c_fnAttachmentTableData) < 0) return false;
  // The commit mark is read first, so that a commit between the two reads is noticed by the next call.
  const auto commit = connection().history().readCommitMark();
  const int32_t id = schema()->id;
  if (!commit || commit != checked_.commit || id != checked_.classId)
    checked_ = {id, commit, findAttachmentRelationship(connection(), id, vornRelRoleDestination).has_value()};
  return checked_.isAttachmentTable;
}

HRESULT TableGlobalIdEdit::AddGlobalID(BSTR fieldName) noexcept {
  return attempt<IClassGlobalIDEdit>([&] {
    const auto field = newField(view(fieldName), vornFieldTypeGlobalID);
    table().changeSchema(ClassChange::Fields, [&] {
      if (schema()->globalId >= 0) throw Failure(error::FieldExists, schema()->fields[schema()->globalId].name);
      addField(connection(), *schema(), describeField(*field));
      indexKeyField(connection(), loadTable(connection(), schema()->name), view(fieldName));
      indexForAttachments(connection(), *schema());
    });
    table().notifySchemaChanged(&IObjectClassSchemaEvents::OnAddField, fieldName);
  });
}

HRESULT AttachmentTableFields::updateIndexes() noexcept {
  return attempt<IAttachmentTableFields>([&] {
    table().changeSchema(ClassChange::Settings, [&] {
      requireRelationshipToOwner(connection(), *schema());
      indexForAttachments(connection(), *schema());
    });
  });
}

HRESULT AttachmentTableRemoval::RemoveFromOwner(VARIANT_BOOL keepTable) noexcept {
  return attempt<IAttachmentTableRemoval>([&] {
    const DatasetRow relationship = requireRelationshipToOwner(connection(), *schema());
    return keepTable ? table().workspace().openDataset(kRelationshipClasses, relationship)->Delete() : table().Delete();
  });
}

}  // namespace vorn::storage
