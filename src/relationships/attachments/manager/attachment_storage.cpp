#include "relationships/attachments/manager/attachment_storage.h"

#include <vorn/collection_classes.h>
#include <vorn/errors.h>
#include <vorn/relationship_internals.h>

#include "core/names/dataset_name.h"
#include "core/relationships/attachment_fields.h"
#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn {

Ref<IWorkspace> workspaceOfClass(IUnknown& objectClass) {
  Ref<IWorkspace> workspace = ask(*queryOrThrow<IDataset>(&objectClass, E_INVALIDARG), &IDataset::get_Workspace);
  if (!workspace) throw Failure(error::MissingWorkspace);
  return workspace;
}

Ref<ICursor> searchTable(ITable& table, const Ref<IQueryFilter>& filter, VARIANT_BOOL recycling) {
  Ref<ICursor> rows;
  check(table.Search(filter.get(), recycling, rows.out()));
  return rows;
}

std::shared_ptr<AttachmentStorage> AttachmentStorage::find(IObjectClass& owner) {
  const auto table = queryOrThrow<ITable>(&owner, E_INVALIDARG);
  for (const auto& candidate : relationshipClassesOf(owner, vornRelRoleOrigin))
    if (auto storage = open(*table, *candidate)) return storage;
  return nullptr;
}

std::shared_ptr<AttachmentStorage> AttachmentStorage::open(ITable& owner, IRelationshipClass& relationshipClass) {
  const auto table = query<ITable>(ask(relationshipClass, &IRelationshipClass::get_DestinationClass));
  if (!table) return nullptr;
  std::shared_ptr<AttachmentStorage> storage(new AttachmentStorage(owner, relationshipClass, *table));
  return storage->locateFields() ? storage : nullptr;
}

AttachmentStorage::AttachmentStorage(ITable& owner, IRelationshipClass& relationshipClass, ITable& table)
    : workspace_(workspaceOfClass(owner)),
      owner_(&owner),
      relationshipClass_(&relationshipClass),
      table_(&table),
      parentKeyIsGlobalId_(!FoldCaseEqual()(ask(relationshipClass, &IRelationshipClass::get_OriginPrimaryKey).view(),
                                            ask(owner, &ITable::get_OIDFieldName).view())) {
  check(create(CLSID_IntegerMap, fieldRoles_));
}

void AttachmentStorage::refresh() {
  ask(*table_, &ITable::CreateRowBuffer);  // unlike get_Fields, this loads a schema that another process has changed
  if (ask(*table_, &ITable::get_Fields) != fields_ && !locateFields())
    throw Failure(error::FieldNotFound, u"The attachment table has lost a required field.");
}

bool AttachmentStorage::locateFields() {
  const Ref<IFields> fields = ask(*table_, &ITable::get_Fields);
  const auto syntax = query<ISQLSyntax>(workspaceOfClass(*table_));
  if (!fields || !syntax) return false;

  decltype(indexes_) indexes;
  indexes.fill(-1);
  const auto locate = [&](AttachmentFieldRole role, const BString& name) {
    int32_t index = -1;
    const HRESULT found = name.empty() ? S_FALSE : fields->FindFieldWithSyntax(syntax.get(), name, &index);
    if (hasValue(found) && found == S_OK) indexes[role] = index;
    return indexes[role] >= 0;
  };
  if (!locate(vornAttachmentContentType, c_fnAttachmentTableContentType) ||
      !locate(vornAttachmentName, c_fnAttachmentTableName) || !locate(vornAttachmentData, c_fnAttachmentTableData) ||
      !locate(parentRole(), ask(*relationshipClass_, &IRelationshipClass::get_OriginForeignKey)) ||
      !locate(vornAttachmentSize, c_fnAttachmentTableSize) ||
      !locate(vornAttachmentID, ask(*table_, &ITable::get_OIDFieldName)))
    return false;
  locate(vornAttachmentKeywords, c_fnAttachmentTableKeywords);
  locate(vornAttachmentExifInfo, c_fnAttachmentTableExifInfo);

  std::u16string infoFields;
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i) {
    Ref<IField> field;
    check(fields->get_Field(i, field.out()));
    if (indexes[vornAttachmentGlobalID] < 0 && ask(*field, &IField::get_Type) == vornFieldTypeGlobalID)
      indexes[vornAttachmentGlobalID] = i;
    if (i == indexes[vornAttachmentData]) continue;
    BString database, owner, table, column;
    check(syntax->ParseColumnName(ask(*field, &IField::get_Name), database.out(), owner.out(), table.out(),
                                  column.out()));
    addToSqlList(infoFields, sqlName(column.view()));
  }

  const int32_t unusedParentRole = parentKeyIsGlobalId_ ? vornAttachmentParentID : vornAttachmentParentGlobalID;
  for (int32_t role = 0; role < std::ssize(indexes); ++role)
    if (role != unusedParentRole) check(fieldRoles_->Put(role, indexes[role]));
  fields_ = fields;
  indexes_ = indexes;
  infoFields_ = std::move(infoFields);
  return true;
}

Ref<ICursor> AttachmentStorage::searchOfParents(IFIDSet& parentIds, IQueryFilter& filter,
                                                VARIANT_BOOL recycling) const {
  Ref<IVariantArray> keys;
  check(create(CLSID_VariantArray, keys));
  for (const Variant& key : keysOfObjects(keyFieldAt(*relationshipClass_, vornRelRoleOrigin), parentIds))
    check(keys->Add(&key));
  Ref<ICursor> rows;
  check(queryOrThrow<IRelatedRowSearch>(relationshipClass_)
            ->SearchRelatedToKeys(keys.get(), vornRelRoleOrigin, &filter, recycling, rows.out()));
  return rows;
}

Ref<IAttachmentImpl> AttachmentStorage::attachmentOf(IRow& row) const {
  Ref<IAttachmentImpl> attachment;
  check(create(CLSID_Attachment, attachment));
  check(attachment->InitFromRow(&row, fieldRoles_.get(), flag(parentKeyIsGlobalId_), owner_.get()));
  return attachment;
}

}  // namespace vorn
