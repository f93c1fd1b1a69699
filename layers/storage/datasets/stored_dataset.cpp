/*
 * Keeps a dataset object in step with its database row, and renames or deletes the dataset.
 * Lookups go by kind and id, so they survive a rename, and the result replaces the shared row_.
 * Rename and remove open a Change, read the row, ask whether the dataset may change, write, and
 * commit last.
 */
#include "storage/datasets/stored_dataset.h"

#include "platform/or_throw.h"
#include "storage/catalog/dataset_items.h"
#include "storage/datasets/name_maker.h"
#include "storage/workspace/schema_guard.h"

namespace vorn::storage {

// If the row is gone, row_ keeps its last values. currentRow needs them for its message and
// currentName for its answer.
bool StoredDataset::reloadRow() {
  auto row = findDataset(connection(), kind_, id());
  if (row) row_ = std::move(*row);
  return row.has_value();
}

const DatasetRow& StoredDataset::currentRow() {
  if (!reloadRow()) throw Failure(error::DatasetNotFound, row_.name);
  return row_;
}

std::u16string_view StoredDataset::currentName() {
  reloadRow();
  return row_.name;
}

Ref<IFeatureDataset> StoredDataset::openContainer() { return workspace_->openFeatureDataset(currentRow().container); }

// The second read puts the new name into row_ before the commit.
void StoredDataset::rename(std::u16string_view name) {
  Connection::Change change(connection());
  currentRow();
  requireChangeable(*workspace_, kind_, id());
  renameDataset(connection(), kind_, row_, name);
  reloadRow();
  change.commit();
}

void StoredDataset::remove() {
  Connection::Change change(connection());
  currentRow();
  purgeDroppedTables(connection());
  requireChangeable(*workspace_, kind_, id());
  removeRows();
  change.commit();
}

// The class needs its own check, because remove has only checked the dataset.
void StoredDataset::dropClass(const ListedClass& owned) {
  requireChangeable(*workspace_, owned.id, owned.name, ClassChange::Deletion);
  TableSchema table;  // not loaded, so that a class with a damaged description can be dropped too
  table.id = owned.id;
  table.name = owned.name;
  table.sqlName = quotedName(owned.name);
  dropTable(connection(), table);
}

HRESULT StoredDataset::get_IsHidden(VARIANT_BOOL* hidden) noexcept {
  return produce<IDatasetRegistration>(hidden, [&] { return !findDataset(connection(), kind_, id()); });
}
HRESULT StoredDataset::get_ItemUUID(Guid* uuid) noexcept {
  return produce<IDatasetRegistration>(uuid, [&] { return itemOf(connection(), {kind_.type, id()}); });
}
// The refresh makes a deleted dataset fail with DatasetNotFound before an item is written for it.
HRESULT StoredDataset::put_ItemUUID(const Guid& uuid) noexcept {
  return attempt<IDatasetRegistration>([&] {
    refresh();
    setItem(connection(), {kind_.type, id()}, uuid);
  });
}
// StoredDataset does not implement IDataset itself. The derived class does, so the query goes
// through the controlling object.
HRESULT StoredDataset::get_Description(IUnknown** description) noexcept {
  return produce<IDatasetRegistration>(description,
                                       [&] { return describe(connection(), *queryOrThrow<IDataset>(controlling())); });
}

// The snapshot must live until the name is made, so that all reads see one state.
Ref<IName> fullNameOf(StoredDataset& dataset) {
  const Statement snapshot = dataset.connection().readSnapshot();
  return query<IName>(NameMaker(dataset.workspace()).nameOf(dataset.kind(), dataset.currentRow()));
}

}  // namespace vorn::storage
