// The selection for tables of a database. It holds few rows in memory, and stores the ids of many in the workspace.
#include "core/workspace/workspaces.h"
#include "query/selections/selection_base.h"
#include "query/selections/table_store.h"

namespace vorn {

class Selection final : public Implements<Selection, Refuse<ISelectionSet3>, Extends<selections::SelectionBase>> {
  using SelectionTables = selections::SelectionTables;
  using TableStore = selections::TableStore;

 public:
  static constexpr ClassInfo about{.clsid = CLSID_Selection, .name = u"Selection"};
  Selection() noexcept : Implements(kRules) {}

  HRESULT get_Descriptor(IUnknown** descriptor) noexcept override {
    RETURN_IF_FAILED(clearOut(descriptor));
    return isPersistent() ? E_NOTIMPL : E_FAIL;
  }
  HRESULT MakePersistent() noexcept override {
    return guardAsEFail([&] {
      convertToIds();
      persist();
    });
  }

  HRESULT InitRows(ITable* table, IWorkspace* container, ITable* idTable) noexcept override {
    RETURN_IF_FAILED(requireUsable(table));
    if (!idTable) return SelectionBase::InitRows(table, container, nullptr);
    return guardAsEFail([&] {
      setUpWithIds({table, container}, std::make_shared<TableStore>(SelectionTables::openOrCreate(container), table));
    });
  }
  HRESULT Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
               IWorkspace* container) noexcept override {
    RETURN_IF_FAILED(requireUsable(table));
    return SelectionBase::Init(table, filter, type, option, container);
  }
  HRESULT AttachStorage(IWorkspace* workspace, int32_t selectionId) noexcept override {
    return guardAsEFail([&] {
      const auto* current = storeAs<TableStore>();
      if (current && current->isAt(workspace, selectionId)) return;  // replacing the store would delete these rows
      SelectionTables tables = SelectionTables::open(workspace);
      const Ref<ITable> target = tables.openTarget(selectionId);
      setUpWithIds({target, workspace}, std::make_shared<TableStore>(std::move(tables), target, selectionId));
    });
  }

  HRESULT get_Storage(IWorkspace** workspace) noexcept override {
    const auto* store = storeAs<TableStore>();
    return answer(workspace, store ? store->workspace() : nullptr);
  }
  HRESULT get_SelectionID(int32_t* id) noexcept override {
    RETURN_IF_FAILED(answer(id, -1));
    if (holdsRows()) return E_FAIL;
    return guardAsEFail([&] {
      dropDeleted();
      if (auto* store = storeAs<TableStore>()) *id = store->selectionId();
    });
  }
  HRESULT get_IDTable(ITable** table) noexcept override {
    RETURN_IF_FAILED(clearOut(table));
    return guardAsEFail([&] {
      if (auto* store = storeAs<TableStore>()) check(answer(table, store->idTable()));
    });
  }

  // Stores the operation's deletions now. If they were stored during a later operation, rolling that one back would
  // restore the ids but not their rows. After a failure they stay pending, and the next method reports it.
  HRESULT OnStopEditOperation() noexcept override {
    if (storeAs<TableStore>()) static_cast<void>(guard([&] { dropDeleted(); }));
    return S_OK;
  }

 private:
  static constexpr selections::SelectionRules kRules{.rowFailuresAreEFail = true,
                                                     .storeFailuresAreEFail = true,
                                                     .hasNarrowIds = true,
                                                     .prefersRows = true,
                                                     .combinedIdsFollowEvents = true};

  template <class Action>
  static HRESULT guardAsEFail(Action&& action) noexcept {
    return guard([&] { selections::failingAsEFail(true, action); });
  }
  static HRESULT requireUsable(ITable* table) noexcept {
    if (!table) return E_POINTER;
    return guardAsEFail([&] { selections::requireTablesAllowed(workspaceOfTable(table).get()); });
  }

  Ref<SelectionBase> newSelection() const override { return make<Selection, SelectionBase>(); }
  std::shared_ptr<selections::IdStore> newStore(const selections::Target& target) const override {
    return std::make_shared<TableStore>(SelectionTables::place(*target.table, target.container.get()), target.table);
  }
  bool operandHoldsRows(ISelectionSet& other) const override {
    const auto internal = query<ISelectionSetImpl>(&other);
    Ref<ITable> idTable;
    if (!internal || failed(internal->get_IDTable(idTable.out()))) throw Failure(E_FAIL);
    return !idTable;
  }
};

}  // namespace vorn
