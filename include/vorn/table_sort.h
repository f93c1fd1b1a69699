// Sorts the rows of a table, a selection or a cursor by one or more fields.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/id_sets.h>
#include <vorn/tables.h>

namespace vorn {

struct ITrackCancel;

// A caller's own order of key values.
struct ITableSortComparer : IUnknown {
  static constexpr Guid iid{"250EAFD0-D60D-40FC-89F5-4AF618D37F6D"};
  static constexpr int32_t kUndecided = 2;
  // Sets `result` to -1, 0 or 1 for the ascending order, or leaves it at kUndecided for the default comparison. `field`
  // is the field's index and `key` its position among the sort keys, which include the ObjectID. A null value arrives
  // as zero or as an empty string. A failure ends the sort.
  virtual HRESULT Compare(VARIANT a, VARIANT b, int32_t field, int32_t key, int32_t* result) noexcept = 0;
};

// CLSID_TableSort. Set the source and the fields, call Sort, then read the ids or the rows. A source, filter or field
// that is set later counts from the next Sort on.
//
// The database sorts if it can; otherwise the keys are sorted in memory. The two orders can differ. The database uses
// its own collation and leaves ties in any order. The memory sort uses the user's locale, breaks ties by ObjectID,
// and puts NaN after all numbers. In ascending order nulls come first, unless IWorkspaceSortRules says otherwise.
struct ITableSort : IUnknown {
  static constexpr Guid iid{"2D0F935E-32F5-11D2-A06F-0000F8775BF9"};
  // Drops the selection. Null stands for the selection's target. E_FAIL without a table that has ObjectIDs.
  virtual HRESULT putref_Table(ITable* table) noexcept = 0;
  // Drops the cursor, and makes the selection's target the table. E_FAIL if that has no ObjectIDs.
  virtual HRESULT putref_SelectionSet(ISelectionSet* selection) noexcept = 0;
  // Drops the selection. Sort consumes the cursor, whose rows must include the ObjectID. The table must be set too.
  virtual HRESULT putref_Cursor(ICursor* cursor) noexcept = 0;
  // Chooses the rows to sort and the fields that get_Rows fetches. The postfix clause is ignored. The database applies
  // an offset and a limit after sorting, the memory sort before.
  virtual HRESULT putref_QueryFilter(IQueryFilter* filter) noexcept = 0;
  virtual HRESULT get_QueryFilter(IQueryFilter** filter) noexcept = 0;
  virtual HRESULT put_Fields(BSTR fields) noexcept = 0;  // separated by commas, the most significant first
  // The settings of a field stay until they are overwritten. Field names are case-insensitive.
  virtual HRESULT put_Ascending(BSTR field, VARIANT_BOOL ascending) noexcept = 0;
  // Only the first `count` characters of a string are compared; all of them if `count` is below 1.
  virtual HRESULT put_SortCharacters(BSTR field, int32_t count) noexcept = 0;
  // The default is the workspace's own rule.
  virtual HRESULT put_CaseSensitive(BSTR field, VARIANT_BOOL caseSensitive) noexcept = 0;
  virtual HRESULT putref_Comparer(ITableSortComparer* comparer) noexcept = 0;  // forces the memory sort
  // The enumerator and the cursor read from this object, so do not sort again while they are in use.
  // After a sort in the database, each call reads the ids again, and earlier enumerators go on with the new ids.
  virtual HRESULT get_IDs(IEnumIDs** oids) noexcept = 0;
  // Returns a new read-only cursor, which skips the rows that were deleted since the sort. After a sort in the database
  // it runs the search again, so it also returns rows that were added since, and fails with error::ColumnNotFound if a
  // sort field was deleted or renamed. A sort in memory keeps its rows. If the last sort failed, returns that failure.
  virtual HRESULT get_Rows(ICursor** rows) noexcept = 0;
  // `tracker` may be null; cancelling gives E_ABORT. E_FAIL if the table is missing or the list of fields is invalid.
  virtual HRESULT Sort(ITrackCancel* tracker) noexcept = 0;
  // Returns -1 and E_FAIL for an index outside the result. After a sort in the database, call get_IDs first.
  virtual HRESULT get_IDByIndex(int32_t index, int64_t* oid) noexcept = 0;
  virtual HRESULT get_Table(ITable** table) noexcept = 0;                    // E_FAIL if there is none
  virtual HRESULT get_SelectionSet(ISelectionSet** selection) noexcept = 0;  // E_FAIL if there is none
};

struct ITableSort2 : ITableSort {
  static constexpr Guid iid{"56E3EA76-9373-40F8-9868-6AAD5BB1C2B3"};
  // Sorts a field with a coded value domain by the names of its codes. Any other value is sorted by its own text.
  virtual HRESULT put_SortByDescription(BSTR field, VARIANT_BOOL byDescription) noexcept = 0;
};

struct ITableSortImpl : IUnknown {
  static constexpr Guid iid{"83882D66-2DBB-4EE6-9611-2A0BFEF66055"};
  virtual HRESULT get_AllowDatabaseSort(VARIANT_BOOL* allow) noexcept = 0;  // true by default
  virtual HRESULT put_AllowDatabaseSort(VARIANT_BOOL allow) noexcept = 0;
  // False if the last sort ran in memory, which it also does when the database rejects the search.
  virtual HRESULT get_SortedInDatabase(VARIANT_BOOL* sorted) noexcept = 0;
  // Applies to the cursors of a sort in the database. False by default.
  virtual HRESULT put_Recycling(VARIANT_BOOL recycling) noexcept = 0;
  // Whether Sort would try the database with the current settings.
  virtual HRESULT get_CanSortInDatabase(VARIANT_BOOL* can) noexcept = 0;
};

// Optional. Implemented by a selection that lacks ISelectionSetImpl2 but may hold its rows in memory.
struct ISelectionSetMemoryState : IUnknown {
  static constexpr Guid iid{"FA88BF93-D800-11D2-9F35-00C04F6BDDD9"};
  virtual HRESULT get_InMemory(VARIANT_BOOL* inRowMode) noexcept = 0;
};

}  // namespace vorn
