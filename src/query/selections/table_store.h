// The ids of one selection, stored in the selection tables of a workspace.
//
// The rows take part in the user's transaction, and a rollback can change or remove them without any event. So nothing
// is cached, and every method first checks that the selection's row still exists. If it is gone, the store is empty,
// and takes a new SelectionID when it needs one. This relies on the workspace never issuing a SelectionID twice.
//
// Only the caller's changes of the selection are written. The ids of deleted rows stay in the table, and are hidden in
// memory, so that any rollback leaves exactly the ids that were selected before.
//
// A write is atomic only outside the user's transaction. Inside it, a failed add or remove may be partly done.
#pragma once

#include "query/selections/id_store.h"
#include "query/selections/selection_tables.h"

namespace vorn::selections {

class TableStore final : public IdStore {
 public:
  // Creates an empty selection.
  TableStore(SelectionTables tables, Ref<ITable> target);
  // Takes over an existing selection.
  TableStore(SelectionTables tables, Ref<ITable> target, int32_t id) noexcept;
  // Deletes the stored rows, unless persist was called.
  ~TableStore() override;

  const Ref<IWorkspace>& workspace() const noexcept { return tables_.workspace; }
  bool isAt(IWorkspace* workspace, int32_t id) const noexcept;
  int32_t selectionId();
  const Ref<ITable>& idTable();

  int64_t count() override;
  void add(IdSpan ids) override;
  void remove(IdSpan ids) override;
  void hide(IdSpan ids) override;
  void show(IdSpan ids) override;
  Ref<IEnumIDs> enumerate() override;
  Ref<ICursor> search(const RowRequest& request) override;
  std::shared_ptr<IdStore> combined(vornSetOperation operation, ISelectionSetImpl& other, bool hidesIds) override;
  void persist() noexcept override { isPersistent_ = true; }

 private:
  bool exists() const { return tables_.hasSelection(id_); }
  void renewIfGone();
  bool isLarge();
  // These two include the hidden ids.
  Ids read(std::string_view condition = {});
  Ids find(IdSpan ids);
  Ids shown();
  void execute(std::string_view statement);

  SelectionTables tables_;
  const Ref<ITable> target_;
  int32_t id_;
  bool isPersistent_ = false;
};

}  // namespace vorn::selections
