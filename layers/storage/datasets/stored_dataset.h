// The base of feature datasets, topologies, geometric networks and simple relationship classes.
//
// A dataset object owns its workspace, and nothing that owns datasets, so it is never part of a reference cycle. It
// reads its row for each call, and so follows renames, deletions and rollbacks, also those of other processes.
#pragma once

#include <vorn/containers.h>
#include <vorn/dataset_registration.h>

#include "core/tables/dataset_defaults.h"
#include "storage/datasets/dataset_rows.h"
#include "storage/services/dataset_metadata.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

class StoredDataset : public Implements<StoredDataset, IDatasetEdit, IDatasetRegistration, DatasetMetadata> {
 public:
  static constexpr ClassInfo about{.name = u"StoredDataset"};

  // Only WorkspaceDatasets::openDataset constructs datasets.
  StoredDataset(Workspace& workspace, const DatasetKind& kind, DatasetRow row)
      : workspace_(&workspace), kind_(kind), row_(std::move(row)) {}
  void FinalRelease() noexcept override { workspace_->forgetDataset(*this); }

  Workspace& workspace() const noexcept { return *workspace_; }
  Connection& connection() const noexcept { return workspace_->connection(); }
  const DatasetKind& kind() const noexcept { return kind_; }
  int32_t id() const noexcept { return row_.id; }

  // Reads the row again. Throws DatasetNotFound if the dataset has been deleted.
  const DatasetRow& currentRow();
  void refresh() { currentRow(); }
  // Like currentRow, but a deleted dataset keeps its last name.
  std::u16string_view currentName();
  // Returns null at the top level.
  Ref<IFeatureDataset> openContainer();

  // Each is one atomic change. After remove, call WorkspaceTables::updateTables.
  void rename(std::u16string_view name);
  void remove();

  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, workspace_->isBeingEdited()); }

  HRESULT get_IsHidden(VARIANT_BOOL* hidden) noexcept override;
  HRESULT get_RegistrationID(int32_t* registered) noexcept override { return answer(registered, id()); }
  HRESULT get_ItemUUID(Guid* uuid) noexcept override;
  HRESULT put_ItemUUID(const Guid& uuid) noexcept override;
  HRESULT get_Description(IUnknown** description) noexcept override;

 protected:
  // Deletes the dataset's rows, and whatever it owns. It runs inside a Change.
  virtual void removeRows() { deleteDataset(connection(), kind_, id()); }
  // Drops the table of a class that the dataset owns. Throws LockRefused if it may not change now.
  void dropClass(const ListedClass& owned);

 private:
  bool reloadRow();

  const Ref<Workspace> workspace_;
  const DatasetKind& kind_;
  DatasetRow row_;  // as it was last read
};

// Creates the name object of a dataset. Throws on a failure.
Ref<IName> fullNameOf(StoredDataset& dataset);

// The entry that implements IDataset, or an interface I that derives from it, for a StoredDataset.
template <class I = IDataset>
struct DatasetOfRow {
  using Interface = I;
  template <class Self>
  struct Body : DatasetDefaults<DatasetResults{}, I>::template Body<Self> {
    HRESULT get_Name(BSTR* name) noexcept override {
      return produce<IDataset>(name, [&] { return stored().currentName(); });
    }
    HRESULT get_FullName(IName** name) noexcept override {
      return produce<IDataset>(name, [&] { return fullNameOf(stored()); });
    }
    HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, stored().kind().type); }
    HRESULT get_Category(BSTR* category) noexcept override { return answer(category, stored().kind().category); }
    HRESULT get_Workspace(IWorkspace** owner) noexcept override { return answer(owner, &stored().workspace()); }
    HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, !stored().connection().isReadOnly()); }
    HRESULT Delete() noexcept override {
      return attempt<IDataset>([&] {
        stored().remove();
        stored().workspace().updateTables();
      });
    }
    HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, !stored().connection().isReadOnly()); }
    HRESULT Rename(BSTR name) noexcept override {
      return attempt<IDataset>([&] { stored().rename(view(name)); });
    }

   private:
    StoredDataset& stored() noexcept { return static_cast<Self&>(*this); }
  };
};

}  // namespace vorn::storage
