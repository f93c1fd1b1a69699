// The selection for tables of a database. It keeps its ids in the tables of a workspace or, if ITable::Select has
// created it, in memory until somebody asks for more.
#include "core/workspace/own_transaction.h"
#include "core/workspace/workspaces.h"
#include "query/selections/selection_base.h"
#include "query/selections/table_store.h"

namespace vorn {

// Whether storeAs finds a TableStore tells where the ids are; the methods for storage, id table
// and selection number depend on it.
class Selection final
    : public Implements<Selection, IMemorySelection, Refuse<ISelectionSet3>, Extends<selections::SelectionBase>> {
  using SelectionTables = selections::SelectionTables;
  using TableStore = selections::TableStore;

 public:
  static constexpr ClassInfo about{.clsid = CLSID_Selection, .name = u"Selection"};
  Selection() noexcept : Implements(kRules) {}

  // Has no descriptor to give: a persistent selection answers E_NOTIMPL, any other E_FAIL.
  HRESULT get_Descriptor(IUnknown** descriptor) noexcept override {
    RETURN_IF_FAILED(clearOut(descriptor));
    return isPersistent() ? E_NOTIMPL : E_FAIL;
  }
  HRESULT MakePersistent() noexcept override {
    return guardAsEFail([&] {
      prepare();
      // Cleared before renewStore(), because newStore() reads it and would otherwise choose memory
      // again. If that fails, the old value is put back, so the selection goes on as before.
      const bool keptIdsInMemory = std::exchange(keepsIdsInMemory_, false);
      try {
        // Ids that are already in tables stay where they are.
        if (!storeAs<TableStore>()) renewStore();
      } catch (...) {
        keepsIdsInMemory_ = keptIdsInMemory;
        throw;
      }
      persist();
    });
  }
  // Sets a flag and moves no ids. It must be called before InitRows or Init to matter there,
  // because requireUsable() and newStore() read it.
  HRESULT KeepIDsInMemory() noexcept override {
    keepsIdsInMemory_ = true;
    return S_OK;
  }

  HRESULT InitRows(ITable* table, IWorkspace* container, ITable* idTable) noexcept override {
    RETURN_IF_FAILED(requireUsable(table));
    // Just the presence of `idTable` counts: it selects a store in the tables of the container,
    // and the table itself is not read.
    if (!idTable) return SelectionBase::InitRows(table, container, nullptr);
    return guardAsEFail([&] {
      setUp({table, container},
            [&] { return std::make_shared<TableStore>(SelectionTables::openOrCreate(container), table); });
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
      // The stored selection knows its own table, so the target is looked up by the id. This has
      // to happen before `tables` is moved into the store.
      const Ref<ITable> target = tables.openTarget(selectionId);
      setUp({target, workspace}, [&] { return std::make_shared<TableStore>(std::move(tables), target, selectionId); });
      suspectAll();  // rows may have been deleted since the selection was stored
    });
  }

  HRESULT get_Storage(IWorkspace** workspace) noexcept override {
    const auto* store = storeAs<TableStore>();
    return answer(workspace, store ? store->workspace() : nullptr);
  }
  HRESULT get_SelectionID(int32_t* id) noexcept override {
    // Written first, so a caller who gets an error finds -1 and not an old number.
    RETURN_IF_FAILED(answer(id, -1));
    auto* const store = storeAs<TableStore>();
    if (!store) return E_FAIL;
    return guardAsEFail([&] {
      followRows();
      *id = store->selectionId();
    });
  }
  HRESULT get_IDTable(ITable** table) noexcept override {
    RETURN_IF_FAILED(clearOut(table));
    return guardAsEFail([&] {
      // Ids that are not in tables give a null table and success, not an error.
      if (auto* store = storeAs<TableStore>()) check(answer(table, store->idTable()));
    });
  }

 private:
  static constexpr selections::SelectionRules kRules{
      .rowFailuresAreEFail = true, .storeFailuresAreEFail = true, .hasNarrowIds = true, .prefersRows = true};

  template <class Action>
  static HRESULT guardAsEFail(Action&& action) noexcept {
    return guard([&] { selections::failingAsEFail(true, action); });
  }
  // Tests the table for null before asking for its workspace. A selection that keeps its ids in
  // memory needs no selection tables, so whether they are allowed does not matter.
  HRESULT requireUsable(ITable* table) const noexcept {
    if (!table) return E_POINTER;
    if (keepsIdsInMemory_) return S_OK;
    return guardAsEFail([&] { selections::requireTablesAllowed(workspaceOfTable(table).get()); });
  }

  Ref<SelectionBase> newSelection() const override {
    const auto selection = Ref<Selection>::adopt(new Selection);
    // Passed on so that a selection made from this one chooses its store by the same rule.
    selection->keepsIdsInMemory_ = keepsIdsInMemory_;
    return selection;
  }
  std::shared_ptr<selections::IdStore> newStore(const selections::Target& target,
                                                selections::IdSpan ids) const override {
    // Memory needs both the flag and the lack of a container. With the flag and a container, or
    // without the flag, the ids go to tables.
    if (keepsIdsInMemory_ && !target.container)
      return std::make_shared<selections::FidSetStore>(selections::idSetOf(ids));
    SelectionTables tables = SelectionTables::place(*target.table, target.container.get());
    // Covers creating the store and adding the ids. Since commit() comes last, a failure in add()
    // leaves this scope without committing part of the list.
    OwnTransaction transaction(tables.workspace.get());
    auto store = std::make_shared<TableStore>(std::move(tables), target.table);
    store->add(ids);
    transaction.commit();
    return store;
  }
  bool operandHoldsRows(ISelectionSet& other) const override {
    // Asks for the class itself and not for an interface, so holdsRows() can be called on the
    // operand directly.
    const auto* const same = implementationOf<Selection>(&other);
    if (!same) throw Failure(E_FAIL, selections::kOtherClass);
    return same->holdsRows();
  }

  bool keepsIdsInMemory_ = false;  // unless the caller names a container
};

}  // namespace vorn
