// Searches a joined table by joining its rows in memory.
#pragma once

#include "core/tables/cursors.h"
#include "joins/memory/joined_pairs.h"
#include "joins/memory/rel_query_row.h"
#include "joins/memory/set_up.h"

namespace vorn {

class RelQueryCursor final
    : public Implements<RelQueryCursor, ReadingCursor, When<FeatureCursor>, IRelQueryCursorImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelQueryCursor, .name = u"RelQueryCursor"};
  static constexpr CursorResults cursorResults{.flush = error::CursorOperationNotSupported};

  RelQueryCursor() noexcept = default;
  // `table` is the joined table. Throws on a failure, also if the filter is invalid. The selection may be null.
  RelQueryCursor(joins::JoinSettings join, ITable& table, IQueryFilter* filter, VARIANT_BOOL recycling,
                 ISelectionSet* sourceSelection);

  IFields* fields() const noexcept { return plan_.fields ? plan_.fields->fields.get() : nullptr; }
  Ref<IRow> nextRow();
  HRESULT FindField(BSTR name, int32_t* index) noexcept override;

  HRESULT Init(IRelationshipClass* relationshipClass, IRelationshipMap* map, ITable* source, ITable* destination,
               VARIANT_BOOL recycling, IQueryFilter* sourceFilter, ISelectionSet* sourceSelection, BSTR targetColumns,
               VARIANT_BOOL hasObjectIds, ITable* table, VARIANT_BOOL leftOuterJoin,
               int32_t batchSize) noexcept override;
  HRESULT PrepareFilter(IQueryFilter* filter) noexcept override;
  HRESULT GetFieldMap(IQueryFilter* filter, int32_t** map, int32_t* count) noexcept override;
  HRESULT put_SourceIDs(const VARIANT* ids) noexcept override;
  HRESULT putref_SourceSelectionSet(ISelectionSet* selection) noexcept override {
    return store(sourceSelection_, selection);
  }

 private:
  Ref<ICursor> searchSource(VARIANT_BOOL recycling) const;
  void open();
  joins::JoinedPair nextPair();
  Ref<IRow> rowOf(const joins::JoinedPair& pair);

  joins::JoinSettings join_;
  Ref<ITable> table_;
  VARIANT_BOOL recycling_ = VARIANT_FALSE;
  Ref<IFIDSet> sourceIds_;              // null: all
  Ref<ISelectionSet> sourceSelection_;  // null: all

  Ref<IJoinReadState> sourceState_, destinationState_;  // null unless the tables implement it

  joins::SearchPlan plan_;
  std::unique_ptr<joins::JoinedPairs> pairs_;  // null before the first row is read
  int32_t skipped_ = 0, returned_ = 0;         // the numbers of joined rows so far
  HRESULT failure_ = S_OK;                     // of an earlier call
  Ref<RelQueryRow> recycled_;
};

}  // namespace vorn
