// What the three selection classes share: row mode, deleted rows, events, set-up, Combine and Select. Each class
// supplies the store for its ids, and a table of the rules in which it differs.
//
//   Not set up  no target                     a set-up method -> Row mode or Id mode
//   Row mode    a RowList holds the ids       convertToIds -> Id mode
//   Id mode     the class's own store does
//
// Rows are always read from the table, so no mode can return outdated ones.
#pragma once

#include <functional>
#include <memory>

#include <vorn/events.h>
#include <vorn/row_changes.h>
#include <vorn/selections.h>
#include <vorn/workspace.h>

#include "framework/events/event_link.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "query/selections/id_store.h"

namespace vorn::selections {

// Why Combine refuses a selection.
inline constexpr char16_t kOtherClass[] = u"Only selections of the same class can be combined.";

struct SelectionRules {
  HRESULT nullOperand = E_POINTER;     // the result of Combine without another selection
  bool rowFailuresAreEFail = false;    // when rows are added in row mode
  bool storeFailuresAreEFail = false;  // when the id store is read, written or searched
  bool hasNarrowIds = false;           // refuses ids beyond 32 bits in both modes
  bool prefersRows = false;            // vornSelectionTypeRowsOrIDs gives row mode for few rows
  bool setUpKeepsRows = false;         // a second set-up of row mode on the same table adds to the selected rows
};

// The table whose rows are selected, and the workspace that the caller offered for storing ids.
struct Target {
  Ref<ITable> table;
  Ref<IWorkspace> container;
};

class SelectionBase
    : public Implements<SelectionBase, Also<ISelectionSet, ISelectionSet64>, Also<ISelectionSet2, ISelectionSet64>,
                        Also<ISelectionSet3, ISelectionSet64>, ISelectionSet64,
                        Also<ISelectionSetImpl, ISelectionSetImpl2>, ISelectionSetImpl2, ISelectedIds,
                        IObjectClassEvents, IRowDeletionEvents, IWorkspaceEditEvents> {
 public:
  static constexpr ClassInfo about{.name = u"SelectionBase"};
  void FinalRelease() noexcept override;

  HRESULT get_Descriptor(IUnknown** descriptor) noexcept override;
  HRESULT get_Target(ITable** table) noexcept override { return answer(table, target_.table); }
  HRESULT MakePersistent() noexcept override { return E_NOTIMPL; }
  HRESULT get_Count(int64_t* count) noexcept override;
  HRESULT Add(int64_t oid) noexcept override;
  HRESULT AddList(int64_t count, const int64_t* oids) noexcept override;
  HRESULT Combine(ISelectionSet* other, vornSetOperation operation, ISelectionSet** result) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override;
  HRESULT Refresh() noexcept override;
  HRESULT get_IDs(IEnumIDs** oids) noexcept override;
  HRESULT RemoveList(int64_t count, const int64_t* oids) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT AddGlobalID(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT AddGlobalIDs(int32_t, SAFEARRAY*) noexcept override { return E_NOTIMPL; }
  HRESULT get_GlobalIDs(SAFEARRAY** globalIds) noexcept override;
  HRESULT RemoveGlobalIDs(int32_t, SAFEARRAY*) noexcept override { return E_NOTIMPL; }
  HRESULT get_IDs64(IEnumIDs64** oids) noexcept override;

  HRESULT InitRows(ITable* table, IWorkspace* container, ITable* idTable) noexcept override;
  HRESULT Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
               IWorkspace* container) noexcept override;
  HRESULT InitFromCursor(ITable* table, ICursor* cursor, vornSelectionOption option,
                         IWorkspace* container) noexcept override;
  HRESULT ConvertToIDs() noexcept override;
  HRESULT UpdateCount() noexcept override;
  HRESULT GetStoredCount(int64_t* count) noexcept override;
  HRESULT GetRow(int64_t position, IRow** row) noexcept override;
  HRESULT AddRow(IRow* row) noexcept override;
  HRESULT ContainsRow(IRow* row, VARIANT_BOOL* contains) noexcept override;
  HRESULT AttachStorage(IWorkspace*, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT get_Storage(IWorkspace** workspace) noexcept override { return clearOut(workspace); }
  HRESULT get_SelectionID(int32_t* id) noexcept override;
  HRESULT UpdateInternal(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT get_InMemory(VARIANT_BOOL* inRowMode) noexcept override { return answer(inRowMode, holdsRows()); }

  HRESULT get_HeldIDs(IFIDSet** ids) noexcept override;

  HRESULT OnCreate(IObject*) noexcept override { return S_OK; }
  HRESULT OnDelete(IObject* object) noexcept override;
  HRESULT OnChange(IObject*) noexcept override { return S_OK; }
  HRESULT OnRowsDeleted(int64_t count, const int64_t* ids) noexcept override;

  // No event reports the rows that SQL deletes, so the few ids of row mode are compared once more.
  HRESULT OnStartEditing(VARIANT_BOOL) noexcept override { return holdsRows() ? suspectAll() : S_OK; }
  HRESULT OnStopEditing(VARIANT_BOOL) noexcept override { return suspectAll(); }
  HRESULT OnStartEditOperation() noexcept override { return S_OK; }
  HRESULT OnStopEditOperation() noexcept override { return S_OK; }
  HRESULT OnAbortEditOperation() noexcept override { return suspectAll(); }
  HRESULT OnUndoEditOperation() noexcept override { return suspectAll(); }
  HRESULT OnRedoEditOperation() noexcept override { return suspectAll(); }

 protected:
  explicit SelectionBase(const SelectionRules& rules) noexcept : rules_(rules) {}

  // Returns a new selection of the same class, which is not set up.
  virtual Ref<SelectionBase> newSelection() const = 0;
  // Returns a store for id mode that holds the ids.
  virtual std::shared_ptr<IdStore> newStore(const Target& target, IdSpan ids) const = 0;
  // Returns whether the other operand of Combine is in row mode. Throws if it is of the wrong class.
  virtual bool operandHoldsRows(ISelectionSet& other) const = 0;

  bool holdsRows() const noexcept { return storeAs<RowList>() != nullptr; }
  // Returns null before a set-up, and if the store is not a Store.
  template <class Store>
  Store* storeAs() const noexcept {
    return dynamic_cast<Store*>(ids_.get());
  }
  // Connects the events before `makeStore` is called, so that nothing can fail once the ids are stored.
  void setUp(Target target, const std::function<std::shared_ptr<IdStore>()>& makeStore);
  // Hides the ids of deleted rows, and shows those of restored ones.
  void followRows();
  // Makes followRows compare all ids with the table, as it does by itself after a rollback that the table has counted.
  HRESULT suspectAll() noexcept {
    areAllSuspect_ = true;
    return S_OK;
  }
  // Like followRows, but throws before a set-up.
  void prepare();
  void convertToIds();
  // Copies the ids to a store from newStore.
  void renewStore();
  // Applies to the current store and to every later one.
  void persist() noexcept;
  bool isPersistent() const noexcept { return isPersistent_; }

 private:
  static constexpr int64_t kRowLimit = 100;

  // What reports the changes of the target's rows.
  struct RowWatch {
    EventLink tableEvents, editEvents;
    uint64_t rollbacks = 0;  // those that the table had counted when the ids were last right
  };

  RowWatch watchRows(ITable& table);
  Ids rowsKeptBySetUp(ITable* table);
  std::shared_ptr<IdStore> storeWith(const Target& target, IdSpan ids) const;
  HRESULT requireValidList(int64_t count, const int64_t* oids) const noexcept;
  template <class Action>
  decltype(auto) useStore(Action&& action);
  int64_t storedCount();
  Ref<IEnumIDs> enumerate();
  Ref<ICursor> search(IQueryFilter* filter, VARIANT_BOOL recycling, Access access);

  const SelectionRules& rules_;
  Target target_;
  RowWatch watch_;
  bool isPersistent_ = false;
  std::shared_ptr<IdStore> ids_;  // null before a set-up
  // The rows that may have been deleted or restored since the store was last compared with the table. They are compared
  // when the selection is next used.
  Ids suspects_;
  bool areAllSuspect_ = false;
};

}  // namespace vorn::selections
