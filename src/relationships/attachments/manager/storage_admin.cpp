#include "relationships/attachments/manager/storage_admin.h"

#include <vorn/attachment_tables.h>
#include <vorn/errors.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/schema_access.h"
#include "relationships/attachments/manager/attachment_manager.h"
#include "relationships/attachments/manager/storage_creation.h"

namespace vorn {
namespace {

HRESULT userOwnsClass(IUnknown& objectClass) {
  const auto name = query<IDatasetName>(ask(*queryOrThrow<IDataset>(&objectClass), &IDataset::get_FullName));
  return FdaCoreUtil::UserIsOwner(name.get());
}

// Returns null if the table has no such field.
Ref<IField> fieldOfTable(ITable& table, const char16_t* name) {
  return fieldNamed(*ask(table, &ITable::get_Fields), name);
}

}  // namespace

// --- StorageAdmin ----------------------------------------------------------------------------------

HRESULT StorageAdmin::OpenAttachmentStorage(IUnknown* owningClass) noexcept {
  if (!owningClass) return E_INVALIDARG;
  manager().setStorage(nullptr);
  return guard([&] {
    manager().setStorage(AttachmentStorage::find(*queryOrThrow<IObjectClass>(owningClass, E_INVALIDARG)));
    if (manager().storage()) return S_OK;
    return manager().report(E_INVALIDARG, u"The table doesn't have attachment storage setup.");
  });
}

HRESULT StorageAdmin::HasAttachments(IUnknown* owningClass, VARIANT_BOOL* has) noexcept {
  if (!owningClass) return E_POINTER;
  return produce(has, [&] { return hasAttachmentStorage(*owningClass); });
}

HRESULT StorageAdmin::DeleteAttachmentStorage(IUnknown* owningClass) noexcept {
  return manager().RemoveAttachmentStorage(owningClass, VARIANT_FALSE);
}

HRESULT StorageAdmin::CreateAttachmentStorage(IUnknown* owningClass) noexcept {
  if (!owningClass) return E_POINTER;
  manager().setStorage(nullptr);
  return attempt<IAttachmentStorageAdmin>([&] {
    manager().setStorage(createAttachmentStorage(*queryOrThrow<ITable>(owningClass, E_INVALIDARG)));
    return manager().storage() ? S_OK : S_FALSE;
  });
}

HRESULT StorageAdmin::indexOf(AttachmentFieldRole role, int32_t* index) noexcept {
  const auto storage = manager().storage();
  if (storage) static_cast<void>(guard([&] { storage->refresh(); }));  // after a failure the last known index holds
  return answer(index, storage ? storage->field(role) : -1);
}

HRESULT StorageAdmin::get_ParentKeyFieldIndex(int32_t* out) noexcept {
  const auto storage = manager().storage();
  return storage ? indexOf(storage->parentRole(), out) : answer(out, -1);
}

HRESULT StorageAdmin::get_ParentKeyIsGlobalID(VARIANT_BOOL* is) noexcept {
  const auto storage = manager().storage();
  return answer(is, storage && storage->parentKeyIsGlobalId());
}

HRESULT StorageAdmin::get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept {
  return produce(relationshipClass, [&] { return Ref(&manager().requireStorage()->relationshipClass()); });
}

// --- StorageMaintenance ----------------------------------------------------------------------------

HRESULT StorageMaintenance::RemoveAttachmentStorage(IUnknown* owningClass, VARIANT_BOOL keepTable) noexcept {
  if (!owningClass) return E_POINTER;
  return attempt<IAttachmentStorageAdmin>([&] {
    if (!hasAttachmentStorage(*owningClass)) return S_FALSE;
    requireOwnership(userOwnsClass(*owningClass));
    const auto storage = manager().storage();
    if (!storage) throw Failure(E_UNEXPECTED);
    if (!isSameClass(owningClass, &storage->owner()))
      throw Failure(E_INVALIDARG, u"The manager has opened the attachments of another class.");
    // Another manager may have removed this storage and kept its table, which then is no longer ours to delete.
    const auto current = AttachmentStorage::find(*queryOrThrow<IObjectClass>(owningClass));
    if (!current || !isSameClass(&current->table(), &storage->table()))
      throw Failure(E_UNEXPECTED, u"The class no longer uses the storage that the manager has opened.");
    if (keepTable)
      check(queryOrThrow<IAttachmentTableRemoval>(&storage->table(), error::NotSupported)->RemoveFromOwner(keepTable));
    else
      check(queryOrThrow<IDataset>(&storage->table())->Delete());
    manager().setStorage(nullptr);
    return S_OK;
  });
}

template <class Change>
HRESULT StorageMaintenance::changeFields(Change change) noexcept {
  return attempt<IAttachmentStorageAdmin>([&] {
    const auto storage = manager().requireStorage(E_POINTER);
    if (!hasAttachmentStorage(storage->owner())) throw Failure(E_FAIL, u"The class has no attachment storage.");
    requireOwnership(userOwnsClass(storage->owner()));
    ITable& table = storage->table();
    const MerivalUtil::AcquireExclusiveSchemaLock lock(*queryOrThrow<ISchemaLock>(&table, E_FAIL));
    AtomicChange atomic(&storage->workspace());
    change(table, *queryOrThrow<IAttachmentTableFields>(&table, E_FAIL));
    storage->refresh();
    atomic.commit();
  });
}

HRESULT StorageMaintenance::AddKeywordsAndExifInfoFields() noexcept {
  return changeFields([](ITable& table, IAttachmentTableFields& backEnd) {
    for (const AttachmentField& optional : kOptionalAttachmentFields) {
      if (fieldOfTable(table, optional.name)) continue;
      const Ref<IFieldEdit> field = optional.create();
      check(field->put_AliasName(BString(optional.name)));
      check(table.AddField(field.get()));
      if (!fieldOfTable(table, optional.name)) throw Failure(E_FAIL, optional.name);
    }
    check(backEnd.OnOptionalFieldsAdded());
  });
}

HRESULT StorageMaintenance::RemoveKeywordsAndExifInfoFields() noexcept {
  return changeFields([](ITable& table, IAttachmentTableFields& backEnd) {
    for (const AttachmentField& optional : kOptionalAttachmentFields) {
      if (const Ref<IField> field = fieldOfTable(table, optional.name)) check(table.DeleteField(field.get()));
      if (fieldOfTable(table, optional.name)) throw Failure(E_FAIL, optional.name);
    }
    check(backEnd.OnOptionalFieldsRemoved());
  });
}

HRESULT StorageMaintenance::ResetAttachmentTableSetting() noexcept {
  const auto storage = manager().storage();
  const auto setting = storage ? query<IAttachmentTableSetting>(&storage->table()) : nullptr;
  return setting ? setting->put_Setting(0) : S_OK;
}

}  // namespace vorn
