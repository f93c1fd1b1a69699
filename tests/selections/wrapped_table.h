// A thin wrapper around a real table, for the code paths that stored tables never take. It does not evaluate FID
// sets, can report an id list limit, records its searches, and can fail one of its calls.
//
//   const auto wrapped = wrap(trees, {.idListLimit = 300});
//   wrapped->failCall(3);
//   use(wrapped->table());
//   EXPECT_EQ(wrapped->searches.size(), 2u);
#pragma once

#include <vector>

#include <vorn/virtual_tables.h>
#include <vorn/workspace.h>

#include "core/sql/time_limit.h"
#include "core/tables/cursors.h"
#include "core/tables/dataset_defaults.h"
#include "framework/cloning/cloning.h"
#include "support/forwarding.h"

namespace vorn::stored {

// A real workspace that reports an id list limit.
class LimitedWorkspace
    : public Implements<LimitedWorkspace, IWorkspace, IWorkspaceProperties, Extends<Forwarding<IWorkspace>>> {
 public:
  static constexpr ClassInfo about{.name = u"LimitedWorkspace"};
  LimitedWorkspace(Ref<IWorkspace> inner, int32_t limit) : Implements(std::move(inner)), limit_(limit) {}

  // The real workspace answers first, so its errors and its other properties pass through
  // unchanged. Just the property with group 1 and id 8 has its value replaced by the limit.
  HRESULT GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept override {
    RETURN_IF_FAILED(query<IWorkspaceProperties>(inner_)->GetProperty(group, id, property));
    if (group != 1 || id != 8) return S_OK;
    RETURN_IF_FAILED((*property)->put_PropertyValue(&limit_));
    // The real workspace has no limit of its own, so the property must also be marked as supported
    // for a caller that checks this before it reads the value.
    return (*property)->put_IsSupported(VARIANT_TRUE);
  }
  // From here on the calls go straight to the real workspace.
  HRESULT get_ConnectionProperties(IPropertySet** out) noexcept override {
    return inner_->get_ConnectionProperties(out);
  }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** out) noexcept override { return inner_->get_WorkspaceFactory(out); }
  HRESULT get_Datasets(vornDatasetType type, IEnumDataset** out) noexcept override {
    return inner_->get_Datasets(type, out);
  }
  HRESULT get_DatasetNames(vornDatasetType type, IEnumDatasetName** out) noexcept override {
    return inner_->get_DatasetNames(type, out);
  }
  HRESULT get_PathName(BSTR* out) noexcept override { return inner_->get_PathName(out); }
  HRESULT get_Type(vornWorkspaceType* out) noexcept override { return inner_->get_Type(out); }
  HRESULT get_IsBooleanOption(VARIANT_BOOL* out) noexcept override { return inner_->get_IsBooleanOption(out); }
  HRESULT ExecuteSQL(BSTR statement) noexcept override { return inner_->ExecuteSQL(statement); }

 private:
  // Kept as a Variant because put_PropertyValue takes a pointer to one.
  const Variant limit_;
};

// The two options are independent. With the defaults the wrapper still records searches, drops FID
// sets and can fail a call.
struct Wrapping {
  int32_t idListLimit = 0;  // 0: the table reports its real workspace, which has no limit
  bool isVirtual = false;   // implements IVirtualTable
};

// GetRows, Search and Update go through open(), which counts the call and puts a Cursor around the
// real one. The cursor counts its rows with the same counter, so a failure can be placed in the
// middle of a search as well as at its start.
class WrappedTable : public Implements<WrappedTable, Also<IClass, ITable>, ITable, DatasetDefaults<>,
                                       When<IVirtualTable>, Refuse<IVirtualTableImpl>, Extends<Forwarding<ITable>>> {
 public:
  static constexpr ClassInfo about{.name = u"WrappedTable"};
  // A test compares with this to recognize the failure it asked for.
  static constexpr HRESULT kFailure = error::DatabaseError;

  WrappedTable(Ref<ITable> inner, Wrapping options) : Implements(std::move(inner)), options_(options) {}
  Ref<ITable> table() { return this; }
  // Decides for each object whether it has IVirtualTable. The options are const, so the answer
  // stays the same for its lifetime.
  bool offers(const IVirtualTable*) const noexcept { return options_.isVirtual; }

  // Entries are added and not cleared here, so a test that looks at one step has to clear the list
  // before it. A search without a filter adds an empty string.
  std::vector<std::u16string> searches;  // the where clause of each Search and Update
  int32_t timeLimit = 0;                 // of the last one
  int arrayFetches = 0;                  // the number of GetRows calls

  // Makes the n-th call from now on return kFailure; 0 turns that off. The calls that count are GetRow, GetRows,
  // RowCount, Search, Update, and NextRow of the cursors.
  void failCall(int n) noexcept { callsToFailure_ = n, hasFailed_ = false; }
  // False after a run means that fewer calls were made than failCall() was given, so a test can
  // raise the number until this stays false.
  bool hasFailed() const noexcept { return hasFailed_; }

  HRESULT GetRow(int64_t oid, IRow** row) noexcept override {
    *row = nullptr;
    // The row is already null at this point, so an injected failure leaves no stale pointer with
    // the caller.
    RETURN_IF_FAILED(countCall());
    return inner_->GetRow(oid, row);
  }
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    // Counted before open() runs, so a call that is made to fail is included.
    ++arrayFetches;
    return open(cursor, [&](ICursor** inner) { return inner_->GetRows(oids, recycling, inner); });
  }
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override {
    RETURN_IF_FAILED(countCall());
    return inner_->RowCount(filter, count);
  }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    // record() can throw, so it runs inside the function given to open() and not directly in this
    // noexcept method. The filter it returns lives until the inner call is done.
    return open(cursor, [&](ICursor** inner) { return inner_->Search(record(filter).get(), recycling, inner); });
  }
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return open(cursor, [&](ICursor** inner) { return inner_->Update(record(filter).get(), recycling, inner); });
  }
  // Create the selection by class id instead, so that this wrapper is its target.
  HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                 ISelectionSet** selection) noexcept override {
    return refuse<ITable>(selection, E_NOTIMPL);
  }
  // With a limit, each call makes a new LimitedWorkspace, so the pointers from two calls differ.
  // Without one, the caller gets the real workspace itself.
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override {
    return produce(workspace, [&] {
      const auto real = ask(*dataset(), &IDataset::get_Workspace);
      return options_.idListLimit ? make<LimitedWorkspace, IWorkspace>(real, options_.idListLimit) : real;
    });
  }

  // The calls from here to Insert reach the real table without being recorded or counted by
  // failCall().
  HRESULT get_Name(BSTR* out) noexcept override { return dataset()->get_Name(out); }
  HRESULT get_FullName(IName** out) noexcept override { return dataset()->get_FullName(out); }
  HRESULT get_Type(vornDatasetType* out) noexcept override { return dataset()->get_Type(out); }
  HRESULT get_Category(BSTR* out) noexcept override { return dataset()->get_Category(out); }
  HRESULT FindField(BSTR name, int32_t* out) noexcept override { return inner_->FindField(name, out); }
  HRESULT get_Fields(IFields** out) noexcept override { return inner_->get_Fields(out); }
  HRESULT get_Indexes(IIndexes** out) noexcept override { return inner_->get_Indexes(out); }
  HRESULT AddField(IField* field) noexcept override { return inner_->AddField(field); }
  HRESULT DeleteField(IField* field) noexcept override { return inner_->DeleteField(field); }
  HRESULT AddIndex(IIndex* index) noexcept override { return inner_->AddIndex(index); }
  HRESULT DeleteIndex(IIndex* index) noexcept override { return inner_->DeleteIndex(index); }
  HRESULT get_HasOID(VARIANT_BOOL* out) noexcept override { return inner_->get_HasOID(out); }
  HRESULT get_OIDFieldName(BSTR* out) noexcept override { return inner_->get_OIDFieldName(out); }
  HRESULT get_CLSID(IUID** out) noexcept override { return inner_->get_CLSID(out); }
  HRESULT get_EXTCLSID(IUID** out) noexcept override { return inner_->get_EXTCLSID(out); }
  HRESULT get_Extension(IUnknown** out) noexcept override { return inner_->get_Extension(out); }
  HRESULT get_ExtensionProperties(IPropertySet** out) noexcept override { return inner_->get_ExtensionProperties(out); }
  HRESULT CreateRow(IRow** out) noexcept override { return inner_->CreateRow(out); }
  HRESULT CreateRowBuffer(IRowBuffer** out) noexcept override { return inner_->CreateRowBuffer(out); }
  // The filter is passed on as it is, so here the real table does see the FID set, unlike in
  // Search and Update.
  HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept override {
    return inner_->UpdateSearchedRows(filter, buffer);
  }
  HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept override { return inner_->DeleteSearchedRows(filter); }
  // The caller gets the real insert cursor and not a wrapped one, so its calls do not count
  // either.
  HRESULT Insert(VARIANT_BOOL buffered, ICursor** out) noexcept override { return inner_->Insert(buffered, out); }

 private:
  class Cursor final : public Implements<Cursor, ReadingCursor, When<FeatureCursor>> {
   public:
    static constexpr ClassInfo about{.name = u"WrappedCursor"};
    // Members are initialized in the order of their declaration, so inner_ must stay above
    // fields_, which reads from it. The parameter has been moved from by then.
    Cursor(WrappedTable* table, Ref<ICursor> inner)
        : table_(table), inner_(std::move(inner)), fields_(ask(*inner_, &ICursor::get_Fields)) {
      offerFeaturesOf(table);
    }
    IFields* fields() const noexcept { return fields_.get(); }
    Ref<IRow> nextRow() {
      // Counted before the real cursor moves, so an injected failure skips no row: the next call
      // returns the one that was due.
      check(table_->countCall());
      return ask(*inner_, &ICursor::NextRow);
    }
    // Changes through the cursor are not counted, only its reads.
    HRESULT UpdateRow(IRow* row) noexcept override { return inner_->UpdateRow(row); }
    HRESULT DeleteRow() noexcept override { return inner_->DeleteRow(); }

   private:
    // The cursor owns a reference, so the counter it uses outlives a table that the test has
    // released. The table keeps no cursor, so there is no cycle.
    const Ref<WrappedTable> table_;
    const Ref<ICursor> inner_;
    const Ref<IFields> fields_;
  };

  Ref<IDataset> dataset() const noexcept { return query<IDataset>(inner_); }
  HRESULT countCall() noexcept {
    // After failCall(3) the counter goes to 2 and 1 with success and reaches 0 on the third call,
    // which fails. It then stays at 0, which means off, so one call fails and later ones work
    // again.
    if (callsToFailure_ == 0 || --callsToFailure_ > 0) return S_OK;
    hasFailed_ = true;
    return kFailure;
  }
  // Records the search, and returns the filter without its FID set.
  Ref<IQueryFilter> record(IQueryFilter* filter) {
    searches.push_back(filter ? ask(*filter, &IQueryFilter::get_WhereClause).str() : u"");
    timeLimit = timeLimitOf(filter);
    if (!filter) return nullptr;
    // The filter belongs to the caller, who may still need its FID set, so the set is removed from
    // a copy.
    auto copy = cloneOf(Ref<IQueryFilter>(filter));
    // Without the set, the real table returns rows that are not in it, as a table does that
    // ignores FID sets. Code that relies on the set has to sort them out itself.
    check(query<IQueryFilterFIDSet>(copy)->putref_FIDSet(nullptr));
    return copy;
  }
  template <class Open>
  HRESULT open(ICursor** cursor, Open&& openInner) noexcept {
    return produce(cursor, [&] {
      // Counted first, so a failing call neither opens the real cursor nor adds to the recorded
      // searches.
      check(countCall());
      Ref<ICursor> inner;
      check(openInner(inner.out()));
      return make<Cursor, ICursor>(this, std::move(inner));
    });
  }

  const Wrapping options_;
  // The calls left until the failure, including the failing one; 0 when none is due.
  int callsToFailure_ = 0;
  bool hasFailed_ = false;
};

// Returns the wrapper's own type and not ITable, so that a test can reach the records and
// failCall().
inline Ref<WrappedTable> wrap(const Ref<ITable>& table, Wrapping options = {}) {
  return make<WrappedTable, WrappedTable>(table, options);
}

}  // namespace vorn::stored
