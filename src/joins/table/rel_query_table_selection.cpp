// A selection of a joined table. It keeps a selection of the innermost source table, and joins the selected rows when
// it is searched.
#include <vorn/joined_tables.h>
#include <vorn/selections.h>

#include "core/relationships/relationship_ends.h"
#include "core/workspace/workspaces.h"
#include "joins/table/base_tables.h"
#include "joins/table/selection_setup.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {

// Two members carry the state: the source selection, which knows identifiers, counts and edits,
// and the joined table, which Search and Select need for the join. Most methods hand their
// arguments to the source selection through `forward`, so identifiers and counts refer to source
// rows, not joined ones. Until the two-argument Init has succeeded, these methods fail with
// E_FAIL.
class RelQueryTableSelectionSet final
    : public Implements<RelQueryTableSelectionSet, Also<ISelectionSet, ISelectionSet64>,
                        Also<ISelectionSet2, ISelectionSet64>, Also<ISelectionSet3, ISelectionSet64>, ISelectionSet64,
                        IRelQueryTableSelectionSetImpl, IRelQueryTableSelectionSet, ISelectionSetImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelQueryTableSelectionSet, .name = u"RelQueryTableSelectionSet"};

  HRESULT Init(IRelQueryTable* table, ISelectionSet* selection) noexcept override {
    if (!table || !selection) return E_POINTER;
    return attempt<IRelQueryTableSelectionSet>([&] {
      // With nested joins, say A joined to B and the result joined to C, the selection has to be
      // one of A. Its target is therefore compared with the innermost source and not with `table`.
      const Ref<ITable> source = joins::innermostSourceOf(queryOrThrow<ITable>(table, E_FAIL));
      if (!isSameClass(ask(*selection, &ISelectionSet::get_Target).get(), source.get()))
        throw Failure(E_FAIL, u"The selection belongs to another table.");
      // This query can throw, so it comes before both assignments. A failed Init thus leaves the
      // two members as they were, and they stay null or set together.
      auto joined = queryOrThrow<IRelQueryTableImpl>(table, E_FAIL);
      selection_ = Ref<ISelectionSet>(selection);
      table_ = std::move(joined);
    });
  }
  HRESULT get_SourceSelectionSet(ISelectionSet** selection) noexcept override { return answer(selection, selection_); }

  // --- ISelectionSet -------------------------------------------------------------------------------

  HRESULT get_Descriptor(IUnknown** descriptor) noexcept override {
    return refuse<ISelectionSet>(descriptor, E_NOTIMPL);
  }
  // Reports the joined table, although the selection held here targets the source table.
  HRESULT get_Target(ITable** table) noexcept override {
    if (!table_) return refuse<ISelectionSet>(table, E_FAIL);
    return produce<ISelectionSet>(table, [&] { return queryOrThrow<ITable>(table_); });
  }
  // Combines on the level of the source selections. The kind of `other` decides the kind of
  // result: a joined selection gives a new set over this set's table, and a plain one gives the
  // combined source selection unwrapped. For example, intersecting source rows {1, 2, 3} with a
  // joined selection of {2, 3, 4} gives a joined selection that holds {2, 3}.
  HRESULT Combine(ISelectionSet* other, vornSetOperation operation, ISelectionSet** result) noexcept override {
    if (!other) return refuse<ISelectionSet>(result, E_POINTER);
    return produce<ISelectionSet>(result, [&] {
      if (!selection_) throw Failure(E_FAIL);
      const auto joined = query<IRelQueryTableSelectionSet>(other);
      const Ref<ISelectionSet> own =
          joined ? ask(*joined, &IRelQueryTableSelectionSet::get_SourceSelectionSet) : Ref<ISelectionSet>(other);
      Ref<ISelectionSet> combined;
      check(selection_->Combine(own.get(), operation, combined.out()));
      // A null result is passed on here, because Init would turn it into E_POINTER.
      if (!joined || !combined) return combined;
      const auto wrapped = make<RelQueryTableSelectionSet, IRelQueryTableSelectionSetImpl>();
      // Init checks the target again, so the combined selection must also belong to the innermost
      // source table.
      check(wrapped->Init(queryOrThrow<IRelQueryTable>(table_).get(), combined.get()));
      return queryOrThrow<ISelectionSet>(wrapped);
    });
  }
  // Testing `selection_` is enough before using `table_`, since both are set together. The table
  // receives the source selection, not this object.
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    if (!selection_) return refuse<ISelectionSet>(cursor, E_FAIL);
    return table_->SearchSourceSelection(selection_.get(), filter, recycling, cursor);
  }
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override {
    if (!selection_) return refuse<ISelectionSet>(selection, E_FAIL);
    return table_->SelectSourceSelection(selection_.get(), filter, type, option, container, selection);
  }
  HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor** cursor) noexcept override {
    return refuse<ISelectionSet>(cursor, E_NOTIMPL);
  }

  HRESULT MakePersistent() noexcept override { return forward(&ISelectionSet::MakePersistent); }
  // The join plays no part in the count, so it need not equal the number of rows that Search
  // returns.
  HRESULT get_Count(int64_t* count) noexcept override { return forward(&ISelectionSet::get_Count, count); }
  HRESULT Add(int64_t oid) noexcept override { return forward(&ISelectionSet::Add, oid); }
  HRESULT AddList(int64_t count, const int64_t* oids) noexcept override {
    return forward(&ISelectionSet::AddList, count, oids);
  }
  HRESULT Refresh() noexcept override { return forward(&ISelectionSet::Refresh); }
  HRESULT get_IDs(IEnumIDs** oids) noexcept override { return forward(&ISelectionSet::get_IDs, oids); }
  HRESULT RemoveList(int64_t count, const int64_t* oids) noexcept override {
    return forward(&ISelectionSet::RemoveList, count, oids);
  }
  // The global ID methods need ISelectionSet3 on the source selection. If it lacks that interface,
  // they return E_NOTIMPL.
  HRESULT AddGlobalID(BSTR globalId) noexcept override { return forward(&ISelectionSet3::AddGlobalID, globalId); }
  HRESULT AddGlobalIDs(int32_t count, SAFEARRAY* globalIds) noexcept override {
    return forward(&ISelectionSet3::AddGlobalIDs, count, globalIds);
  }
  HRESULT get_GlobalIDs(SAFEARRAY** globalIds) noexcept override {
    return forward(&ISelectionSet3::get_GlobalIDs, globalIds);
  }
  HRESULT RemoveGlobalIDs(int32_t count, SAFEARRAY* globalIds) noexcept override {
    return forward(&ISelectionSet3::RemoveGlobalIDs, count, globalIds);
  }
  HRESULT get_IDs64(IEnumIDs64** oids) noexcept override { return forward(&ISelectionSet64::get_IDs64, oids); }

  // --- ISelectionSetImpl ---------------------------------------------------------------------------

  HRESULT InitRows(ITable*, IWorkspace*, ITable*) noexcept override { return E_NOTIMPL; }
  // A set gets its contents only from the Init that takes a finished source selection. The setups
  // from a filter, a cursor or rows are refused and leave the members alone.
  HRESULT Init(ITable*, IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT InitFromCursor(ITable*, ICursor*, vornSelectionOption, IWorkspace*) noexcept override { return E_NOTIMPL; }
  HRESULT ConvertToIDs() noexcept override { return forward(&ISelectionSetImpl::ConvertToIDs); }
  HRESULT UpdateCount() noexcept override { return forward(&ISelectionSetImpl::UpdateCount); }
  // Goes through ISelectionSet, so it works even if the source selection does not offer
  // ISelectionSetImpl.
  HRESULT GetStoredCount(int64_t* count) noexcept override { return get_Count(count); }
  // Hands back whatever row the source selection gives, without joining it. AddRow and ContainsRow
  // likewise pass their row on unconverted.
  HRESULT GetRow(int64_t position, IRow** row) noexcept override {
    return forward(&ISelectionSetImpl::GetRow, position, row);
  }
  HRESULT AddRow(IRow* row) noexcept override { return forward(&ISelectionSetImpl::AddRow, row); }
  HRESULT ContainsRow(IRow* row, VARIANT_BOOL* contains) noexcept override {
    return forward(&ISelectionSetImpl::ContainsRow, row, contains);
  }
  HRESULT AttachStorage(IWorkspace*, int32_t) noexcept override { return E_NOTIMPL; }
  // The workspace is derived from the joined table, not asked of the source selection. Before
  // Init, get_Target fails and so does this.
  HRESULT get_Storage(IWorkspace** workspace) noexcept override {
    return produce<ISelectionSetImpl>(workspace,
                                      [&] { return workspaceOfTable(ask(*this, &ISelectionSet::get_Target).get()); });
  }
  HRESULT get_SelectionID(int32_t* id) noexcept override { return forward(&ISelectionSetImpl::get_SelectionID, id); }
  HRESULT get_IDTable(ITable** table) noexcept override { return get_Target(table); }

 private:
  // Calls a method of the source selection. Without that selection, or without the method's interface, it fails.
  template <class I, class... Parameters>
  HRESULT forward(HRESULT (I::*method)(Parameters...) noexcept,
                  std::type_identity_t<Parameters>... arguments) noexcept {
    // The parameter types are deduced from the method alone. The arguments are kept out of
    // deduction by type_identity_t, so they merely have to convert.
    if (!selection_) return refuse<ISelectionSet>(E_FAIL);
    if constexpr (std::is_same_v<I, ISelectionSet>) {
      return (*selection_.*method)(arguments...);
    } else {
      // `target` holds its own reference for the duration of the call.
      const auto target = query<I>(selection_);
      // The code depends on the interface that is absent: UpdateCount without ISelectionSetImpl
      // gives E_FAIL, while get_IDs64 without ISelectionSet64 gives E_NOTIMPL.
      if (!target) return refuse<ISelectionSet>(std::is_same_v<I, ISelectionSetImpl> ? E_FAIL : E_NOTIMPL);
      return (*target.*method)(arguments...);
    }
  }

  Ref<ISelectionSet> selection_;   // of the innermost source table
  Ref<IRelQueryTableImpl> table_;  // null exactly if `selection_` is
};

}  // namespace vorn
