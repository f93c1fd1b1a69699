// Selection sets: subsets of a table's rows, held as ObjectIDs.
//
// A selection belongs to the one who selects: ITable::Select keeps the ids in memory, so it neither waits for other
// clients nor writes to the workspace. There are three classes:
//
//   CLSID_Selection        can store its ids in the tables "Selections" and "SelectedObjects" of a workspace. It does
//                          so if it is created by class id, if a container is given, or when MakePersistent is called.
//   CLSID_FIDSetSelection  also takes ids beyond 32 bits; it can hold GlobalIDs instead
//   CLSID_FileSelection    for tables whose ObjectIDs are record numbers, as in folder workspaces
//
// Only the first uses a container. Once its ids are stored there, each search and each count reads all of them, so do
// not read its rows in pages.
//
// Each is either in row mode, in which it keeps the order of a few rows and finds them by their position, or in id
// mode. A combination may switch both operands to id mode for good. Rows are read when they are needed, in either mode.
#pragma once

#include <string>
#include <vector>

#include <vorn/id_sets.h>
#include <vorn/tables.h>

namespace vorn {

struct IRecordNumberSet;
struct IStringSet;

// A row leaves a selection when its table reports that it was deleted, and when a redo deletes it or a rollback takes
// back its creation. It returns when that is undone, rolled back or discarded. If a rollback takes back the creation of
// a selected row, and another client's row gets its ObjectID, that row is selected instead. A method that fails leaves
// the same rows selected. CLSID_Selection reports most failures of the table and the workspace as E_FAIL; the error
// information describes the cause.
//
// Ids that are stored in a workspace take part in its transaction: a rollback also undoes the changes made to the
// selection, and empties a selection that was first stored in that transaction. Inside the caller's transaction, an
// AddList or RemoveList that the database refuses may be partly done. A stored selection follows its table when that is
// renamed, and is deleted when the table is dropped.
struct ISelectionSet : IUnknown {
  static constexpr Guid iid{"F7AD47D1-D55E-11D1-8882-0000F877762D"};
  virtual HRESULT get_Descriptor(IUnknown** descriptor) noexcept = 0;  // always fails
  virtual HRESULT get_Target(ITable** table) noexcept = 0;
  // Keeps the ids in the workspace after the selection is released; see ISelectionSetImpl::AttachStorage. Only
  // CLSID_Selection supports this; the other classes return E_NOTIMPL.
  virtual HRESULT MakePersistent() noexcept = 0;
  // Includes deleted rows of a query table, because such a table reports no deletions.
  virtual HRESULT get_Count(int64_t* count) noexcept = 0;
  // In row mode, Add fails for a row that does not exist and AddList skips it. Id mode does not look at the table. An
  // id that is added to stored ids twice is counted and enumerated twice, although a search returns its row once.
  // CLSID_Selection and record number sets return error::ValueTooWide for an id beyond 32 bits.
  virtual HRESULT Add(int64_t oid) noexcept = 0;
  virtual HRESULT AddList(int64_t count, const int64_t* oids) noexcept = 0;
  // Returns a new selection. `other` must be of the same class and table, and if both store their ids, in the same
  // workspace.
  virtual HRESULT Combine(ISelectionSet* other, vornSetOperation operation, ISelectionSet** result) noexcept = 0;
  // Like ITable::Search, restricted to the selected rows. In row mode, they come in the order in which they were added,
  // unless the filter has an order, an offset or a limit.
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Returns a new selection, in id mode whatever the type, of the selected rows that match the filter.
  virtual HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                         IWorkspace* container, ISelectionSet** selection) noexcept = 0;
  // In row mode, drops the rows that no longer exist, even if no event has reported it. Does nothing in id mode.
  virtual HRESULT Refresh() noexcept = 0;
  virtual HRESULT get_IDs(IEnumIDs** oids) noexcept = 0;
  virtual HRESULT RemoveList(int64_t count, const int64_t* oids) noexcept = 0;  // ignores ids that are not selected
};

struct ISelectionSet2 : ISelectionSet {
  static constexpr Guid iid{"098AF83F-8390-11D4-9FD1-00C04F6BDF0C"};
  // Like Search, but the cursor can update and delete its current row, unless the selection holds GlobalIDs.
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
};

// The GlobalIDs of a selection that was created with vornSelectionTypeGlobalIDs. Such a selection can be counted,
// enumerated, searched and narrowed. Only get_GlobalIDs includes deleted rows. Add, AddList, RemoveList and Combine
// return error::NotSupported, as do the two additions here on a selection of another type.
struct ISelectionSet3 : ISelectionSet2 {
  static constexpr Guid iid{"97A3EEBC-EE8A-4274-AEF1-8A40FEB8B686"};
  virtual HRESULT AddGlobalID(BSTR globalId) noexcept = 0;
  // `globalIds` is an array of BSTR, and `count` must be its length (E_INVALIDARG).
  virtual HRESULT AddGlobalIDs(int32_t count, SAFEARRAY* globalIds) noexcept = 0;
  // Returns an array of BSTR that the caller owns, or E_FAIL if the selection has no GlobalIDs.
  virtual HRESULT get_GlobalIDs(SAFEARRAY** globalIds) noexcept = 0;
  virtual HRESULT RemoveGlobalIDs(int32_t count, SAFEARRAY* globalIds) noexcept = 0;  // always fails
};

// In classes that do not implement ISelectionSet3, its four methods return E_NOTIMPL here.
struct ISelectionSet64 : ISelectionSet3 {
  static constexpr Guid iid{"20A3C6EA-9D1B-48C2-B787-0B53A47F1537"};
  virtual HRESULT get_IDs64(IEnumIDs64** oids) noexcept = 0;
};

// Used by tables to set up a selection, and by selections to read each other. `container` stores the ids if the
// table's own workspace cannot; it may be null. Before a set-up, methods that need the table return E_UNEXPECTED.
struct ISelectionSetImpl : IUnknown {
  static constexpr Guid iid{"F87875E1-D8B4-11D1-89EA-006097AFF44E"};
  // Starts in row mode. Given `idTable`, the container's "SelectedObjects", CLSID_Selection starts in id mode instead.
  virtual HRESULT InitRows(ITable* table, IWorkspace* container, ITable* idTable) noexcept = 0;
  // Selects the matching rows. vornSelectionTypeRows gives row mode for up to 100 rows, and id mode for more.
  virtual HRESULT Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                       IWorkspace* container) noexcept = 0;
  // Selects the cursor's rows, in id mode. The cursor may be null with vornSelectionOptionNone.
  virtual HRESULT InitFromCursor(ITable* table, ICursor* cursor, vornSelectionOption option,
                                 IWorkspace* container) noexcept = 0;
  virtual HRESULT ConvertToIDs() noexcept = 0;  // switches to id mode
  virtual HRESULT UpdateCount() noexcept = 0;
  // GetStoredCount, GetRow and ContainsRow do not drop newly deleted rows, so that positions stay valid; call get_Count
  // first. GetRow, AddRow and ContainsRow return E_FAIL in id mode.
  virtual HRESULT GetStoredCount(int64_t* count) noexcept = 0;
  virtual HRESULT GetRow(int64_t position, IRow** row) noexcept = 0;
  virtual HRESULT AddRow(IRow* row) noexcept = 0;
  virtual HRESULT ContainsRow(IRow* row, VARIANT_BOOL* contains) noexcept = 0;
  // Opens a persistent selection by its SelectionID, if the workspace also holds the selected table. It is temporary
  // again, so releasing it DELETES the stored ids, unless MakePersistent is called. The classes other than
  // CLSID_Selection return E_NOTIMPL.
  virtual HRESULT AttachStorage(IWorkspace* workspace, int32_t selectionId) noexcept = 0;
  virtual HRESULT get_Storage(IWorkspace** workspace) noexcept = 0;  // null unless the ids are stored
  virtual HRESULT get_SelectionID(int32_t* id) noexcept = 0;         // fails unless the ids are stored
  // Returns "SelectedObjects", or null in row mode. CLSID_FIDSetSelection returns its target, and
  // CLSID_FileSelection E_NOTIMPL.
  virtual HRESULT get_IDTable(ITable** table) noexcept = 0;
};

struct ISelectionSetImpl2 : ISelectionSetImpl {
  static constexpr Guid iid{"DB8C53C1-17F9-11D5-9FF2-00C04F6BDF0C"};
  // Like ISelectionSet2::Update, but searches the table through IStoredClassImpl, which sends no events.
  virtual HRESULT UpdateInternal(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT get_InMemory(VARIANT_BOOL* inRowMode) noexcept = 0;
};

// Implemented by CLSID_Selection.
struct IMemorySelection : IUnknown {
  static constexpr Guid iid{"8A72AF7F-5C97-4961-B837-FA9F61C5C947"};
  // Keeps the ids in memory, unless a container is given, and until MakePersistent is called. Call it before the
  // set-up. Selections that are made from this one do the same.
  virtual HRESULT KeepIDsInMemory() noexcept = 0;
};

// Implemented by all three classes, for searches that test rows against a selection.
struct ISelectedIds : IUnknown {
  static constexpr Guid iid{"6B0E4C52-9A3D-4F7B-B1C8-2D5E70A9F3E6"};
  // Returns the set in which the selection keeps its ObjectIDs, or null if it keeps them in another way. Only the
  // selection may change the set.
  virtual HRESULT get_HeldIDs(IFIDSet** ids) noexcept = 0;
};

// Exposes the content of a CLSID_FIDSetSelection. The sets are the selection's own, and null if it has none.
struct IFIDSetSelectionImpl : IUnknown {
  static constexpr Guid iid{"DDA69964-45DF-4364-845B-E3B122A30500"};
  virtual HRESULT get_HoldsRows(VARIANT_BOOL* inRowMode) noexcept = 0;
  virtual HRESULT get_IDSet(IFIDSet** ids) noexcept = 0;
  virtual HRESULT get_GlobalIDSet(IStringSet** globalIds) noexcept = 0;
  virtual HRESULT get_NoGlobalIDs(VARIANT_BOOL* hasNone) noexcept = 0;
};

// ISelectionSet3::AddGlobalIDs for callers that share this library's C++ types.
struct ISelectionSetNative : IUnknown {
  static constexpr Guid iid{"D9C940B1-BC29-43B3-BE12-DF0783D766D5"};
  virtual HRESULT AddGlobalIDTexts(const std::vector<const char16_t*>& globalIds) noexcept = 0;
  virtual HRESULT AddGlobalIDStrings(const std::vector<std::u16string>& globalIds) noexcept = 0;
  virtual HRESULT AddGlobalIDGuids(const std::vector<Guid>& globalIds) noexcept = 0;
  // These fail as ISelectionSet3::RemoveGlobalIDs does.
  virtual HRESULT Reserved6() noexcept = 0;
  virtual HRESULT Reserved7() noexcept = 0;
  virtual HRESULT Reserved8() noexcept = 0;
};

// Exposes the content of a CLSID_FileSelection.
struct IFileSelectionSetImpl : IUnknown {
  static constexpr Guid iid{"F6FCC1AC-59D7-11D4-9F53-00C04F79927C"};
  virtual HRESULT get_RecordNumberSet(IRecordNumberSet** ids) noexcept = 0;  // the selection's own; null in row mode
  virtual HRESULT get_InMemory(VARIANT_BOOL* inRowMode) noexcept = 0;
};

}  // namespace vorn
