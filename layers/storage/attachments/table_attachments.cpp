#include "storage/attachments/table_attachments.h"

#include <fmt/format.h>

#include <optional>

#include "storage/relationships/relationship_properties.h"
#include "storage/schema/fields.h"
#include "storage/schema/indexes.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Finds the relationship class of attachments that has this class at the given end.
std::optional<DatasetRow> findAttachmentRelationship(Connection& connection, int32_t classId, vornRelRole role) {
  Statement ids =
      connection.prepare(role == vornRelRoleOrigin ? "SELECT ID FROM vorn_RelationshipClasses WHERE OriginClassID = ?"
                                                   : "SELECT ID FROM vorn_RelationshipClasses WHERE DestClassID = ?",
                         classId);
  while (ids.step()) {
    const auto id = static_cast<int32_t>(ids.integer(0));
    if (readRelationshipSetting(connection, id, kRelatesAttachmentsColumn))
      return findDataset(connection, kRelationshipClasses, id);
  }
  return {};
}

DatasetRow requireRelationshipToOwner(Connection& connection, const TableSchema& table) {
  auto row = findAttachmentRelationship(connection, table.id, vornRelRoleDestination);
  if (!row) throw Failure(E_FAIL, table.name + u" is not an attachment table.");
  return *std::move(row);
}

}  // namespace

void indexAttachments(Connection& connection, const TableSchema& table, std::u16string_view parentKey) {
  // The ObjectID comes second, so that the attachments of a parent are listed in the order of their creation.
  std::string columns = quotedName(parentKey) + ", " + table.fields[table.key].sqlName;
  for (const FieldSchema& field : table.fields)
    if (field.type != vornFieldTypeBlob && !field.isKey() && field.name != parentKey) columns += ", " + field.sqlName;
  const std::string name = fmt::format("\"{}:GDB_AttachmentInfo\"", table.id);
  connection.run("DROP INDEX IF EXISTS " + name);
  connection.run(fmt::format("CREATE INDEX {} ON {} ({})", name, table.sqlName, columns));
}

HRESULT TableAttachments::get_HasAttachments(VARIANT_BOOL* has) noexcept {
  return produce<IClassAttachments>(
      has, [&] { return findAttachmentRelationship(connection(), schema()->id, vornRelRoleOrigin).has_value(); });
}

bool TableAttachments::isAttachmentTable() {
  return schema()->findType(vornFieldTypeBlob) >= 0 &&
         findAttachmentRelationship(connection(), schema()->id, vornRelRoleDestination);
}

HRESULT TableGlobalIdEdit::AddGlobalID(BSTR fieldName) noexcept {
  return attempt<IClassGlobalIDEdit>([&] {
    Ref<IFieldEdit> field;
    check(create(CLSID_Field, field));
    check(field->put_Type(vornFieldTypeGlobalID));
    check(field->put_Name(fieldName));
    table().changeSchema([&] {
      if (schema()->globalId >= 0) throw Failure(error::FieldExists, schema()->fields[schema()->globalId].name);
      addField(connection(), *schema(), describeField(*field));
      indexKeyField(connection(), loadTable(connection(), schema()->name), view(fieldName));
    });
    table().refresh();
    table().fire(&IObjectClassSchemaEvents::OnAddField, fieldName);
    table().fire(&IObjectClassSchemaEvents::OnSchemaChanged);
  });
}

HRESULT AttachmentTableFields::rebuildIndex() noexcept {
  return attempt<IAttachmentTableFields>([&] {
    table().changeSchema([&] {
      const DatasetRow relationship = requireRelationshipToOwner(connection(), *schema());
      indexAttachments(connection(), *schema(),
                       RelationshipProperties::load(connection(), relationship).originForeignKey);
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
