/*
 * Opens the two cursors of a record set: one reads from whichever source is set, the other inserts
 * into the record set's own rows. A search takes each row from the source's cursor, then applies
 * the limit and the transformers. Both hold the record set, because they use references into its
 * state, and share ownership of its own rows.
 */
#include "records/set/record_set_cursors.h"

#include <utility>

#include <vorn/errors.h>

#include "core/tables/cursors.h"
#include "platform/values/variant.h"
#include "records/set/record_set.h"

namespace vorn {
namespace {

// The limit and the transformers are copied at opening, so a later change of the settings reaches
// only later cursors. The order of the members matters: fields_ is initialized from
// readsOwnFields_ and inner_.
class RecordSetSearchCursor final
    : public Implements<RecordSetSearchCursor, ReadingCursor, When<FeatureCursor>, IRecordSetCursorImpl> {
 public:
  static constexpr ClassInfo about{.name = u"RecordSetSearchCursor"};
  static constexpr CursorResults cursorResults{.flush = S_OK};

  RecordSetSearchCursor(RecordSet& set, RecordSearch search)
      : owner_(&set),
        state_(set.state()),
        ownRows_(state_.source.ownRows()),
        inner_(state_.source.open(search.recycling)),
        readsOwnFields_(ownRows_ && !state_.source.filter()),
        fields_(readsOwnFields_ ? ownRows_->fields() : ask(*inner_, &ICursor::get_Fields)),
        limit_(state_.recordLimit) {
    // Own rows and a caller's cursor do not count as transformed on reading, so for them
    // transformers_ keeps its default.
    if (search.transforms && state_.source.isTransformedOnReading()) transformers_ = state_.transformers;
    offerFeatures(query<IFeatureCursor>(inner_) != nullptr);
  }

  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    return readsOwnFields_ ? fields_->FindField(name, index) : inner_->FindField(name, index);
  }
  HRESULT get_LimitExceeded(VARIANT_BOOL* exceeded) noexcept override { return answer(exceeded, isLimitExceeded_); }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() {
    Ref<IRow> row;
    if (!fetchRow(*inner_, row)) {
      state_.cleanup.run();
      // The source may end within the limit and still report more matches, such as 500 for a limit
      // of 100.
      if (limit_ >= 0 && reportedTotal() > limit_) isLimitExceeded_ = true;
      return nullptr;
    }
    // The limit is tested after the fetch, because only a further row proves that there are more.
    // With a limit of 2 and three rows, the third call fetches a row, drops it and sets the flag;
    // with two rows it ends above. The cleanup stays pending here.
    if (limit_ >= 0 && returned_ >= limit_) {
      isLimitExceeded_ = true;
      return nullptr;
    }
    if (ownRows_ && ownRows_->memory()) row = ownRows_->memory()->copyOf(row);
    transformers_.apply(row.get());
    ++returned_;
    return row;
  }

 private:
  // Returns 0 unless the source reports how many rows matched.
  int64_t reportedTotal() const {
    const auto totals = query<ICursorTotals>(inner_);
    Variant total, number;
    if (!totals || !hasValue(totals->get_Total(0, total.out()))) return 0;
    return hasValue(convertValue(&number, &total, VT_I8)) ? number.llVal : 0;
  }

  const Ref<IRecordSet2> owner_;
  RecordSetState& state_;
  const std::shared_ptr<OwnRows> ownRows_;  // keeps an own table from being deleted; may be null
  const Ref<ICursor> inner_;
  const bool readsOwnFields_;  // their names and domains may differ from those of the scratch table
  const Ref<IFields> fields_;
  const int32_t limit_;
  Transformers transformers_;
  int64_t returned_ = 0;
  bool isLimitExceeded_ = false;
};

// Can be opened only while own rows accept inserts; otherwise writableRows throws.
class RecordSetInsertCursor final
    : public Implements<RecordSetInsertCursor, InsertingCursor, ICursorImpl, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"RecordSetInsertCursor"};

  explicit RecordSetInsertCursor(RecordSet& set)
      : owner_(&set),
        source_(set.state().source),
        rows_(source_.writableRows()),
        inserter_(rows_, *rows_->fields(), set.state().scratch),
        fields_(rows_->fields()) {
    offerFeatures(FieldRoles(*fields_).shape != -1);
  }

  IFields* fields() const noexcept { return fields_.get(); }
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override { return insert(buffer, RowId::New, oid); }
  HRESULT Flush() noexcept override {
    return guard([&] { inserter_.flush(); });
  }

  HRESULT InsertRowWithIDs(IRowBuffer* buffer) noexcept override { return insert(buffer, RowId::Kept, nullptr); }
  HRESULT InsertRowWithGlobalID(IRowBuffer*, VARIANT*) noexcept override { return E_FAIL; }
  HRESULT StartListener() noexcept override { return S_OK; }
  HRESULT SetState(uint32_t) noexcept override { return E_NOTIMPL; }

 private:
  HRESULT insert(IRowBuffer* buffer, RowId id, VARIANT* oid) noexcept {
    // The caller's value is emptied first, so that a failed insert leaves no stale id.
    if (oid) VariantInit(oid);
    if (!buffer) return E_POINTER;
    return guard([&] {
      // Checked on each insert, since a setter may have replaced the rows after the cursor was
      // opened, while rows_ still keeps the old ones alive.
      if (!source_.isWritable(*rows_)) throw Failure(error::CursorInvalidated);
      const int64_t added = inserter_.insert(*buffer, id);
      if (oid) *oid = variantOfId(added).detach();
    });
  }

  const Ref<IRecordSet2> owner_;  // owns the source, and the settings that the inserter refers to
  const RecordSource& source_;
  const std::shared_ptr<OwnRows> rows_;
  RowInserter inserter_;
  const Ref<IFields> fields_;
};

}  // namespace

Ref<ICursor> openSearchCursor(RecordSet& set, RecordSearch search) {
  return make<RecordSetSearchCursor, ICursor>(set, search);
}
Ref<ICursor> openInsertCursor(RecordSet& set) { return make<RecordSetInsertCursor, ICursor>(set); }

}  // namespace vorn
