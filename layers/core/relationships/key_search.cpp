/*
 * Collects distinct keys and turns them into one cursor over the rows that hold them.
 * KeySearch::open copies the filter, chooses the batch size and passes both with the keys to
 * KeySearchCursor, whose search series calls searchNextBatch for each further search. If the
 * database can compare the keys, each batch becomes part of the where clause. Otherwise a single
 * search runs without them, and the cursor drops the rows whose key is not wanted.
 */
#include "core/relationships/key_search.h"

#include <vorn/class_ids.h>
#include <vorn/cursors.h>
#include <vorn/errors.h>
#include <vorn/id_sets.h>
#include <vorn/query.h>

#include "core/sql/sql.h"
#include "core/tables/cursors.h"
#include "core/tables/filters.h"
#include "core/tables/search_series.h"
#include "core/tables/searches.h"

namespace vorn {
namespace {

class KeySearchCursor final : public Implements<KeySearchCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"KeySearchCursor"};

  // The cursor changes `filter`. There must be at least one key.
  KeySearchCursor(KeyField target, std::vector<RelationKey> keys, size_t keysPerSearch, Ref<IQueryFilter> filter,
                  VARIANT_BOOL recycling)
      : target_(std::move(target)),
        keys_(std::move(keys)),
        keysPerSearch_(keysPerSearch),
        filter_(std::move(filter)),
        whereClause_(ask(*filter_, &IQueryFilter::get_WhereClause)),
        recycling_(recycling) {
    // An empty wanted_ later means that SQL compares the keys, which is why there must be at least
    // one key. The key field joins the sub-fields because isWanted reads it from the rows.
    if (target_.needsMemory()) {
      wanted_.insert(keys_.begin(), keys_.end());
      check(filter_->AddField(BString(sqlName(target_.name()))));
    }
    offerFeaturesOf(&target_.table());
    // Must come last, because searchNextBatch relies on wanted_ and the completed filter.
    searches_.start();
  }

  IFields* fields() const noexcept { return searches_.fields().get(); }
  Ref<IRow> nextRow() {
    Ref<IRow> row = searches_.nextRow();
    while (row && !isWanted(*row)) row = searches_.nextRow();
    return row;
  }

 private:
  bool isWanted(IRow& row) const {
    if (wanted_.empty()) return true;
    const auto key = target_.keyOf(row, target_.indexIn(row));
    return key && wanted_.contains(*key);
  }

  Ref<ICursor> searchNextBatch() {
    // With 450 keys and 200 per search, the batches hold 200, 200 and 50 keys, and the next call
    // returns null. In memory mode all keys form one batch, so the table is read only once.
    const size_t most = wanted_.empty() ? keysPerSearch_ : keys_.size();
    const auto batch = std::span(keys_).subspan(position_, std::min(most, keys_.size() - position_));
    if (batch.empty()) return nullptr;
    // Starts from the caller's clause each time. Adding to the filter's current clause would
    // demand the keys of two batches at once.
    if (wanted_.empty())
      check(filter_->put_WhereClause(BString(bothClauses(whereClause_.view(), target_.condition(batch)))));
    Ref<ICursor> found;
    check(target_.table().Search(filter_.get(), recycling_, found.out()));
    if (!found) throw Failure(E_FAIL, u"The search returned no cursor.");
    position_ += batch.size();
    return found;
  }

  const KeyField target_;
  const std::vector<RelationKey> keys_;
  const size_t keysPerSearch_;
  const Ref<IQueryFilter> filter_;
  const BString whereClause_;  // the caller's own
  const VARIANT_BOOL recycling_;
  std::unordered_set<RelationKey, RelationKey::Hash> wanted_;  // all keys, if only memory can compare them
  size_t position_ = 0;                                        // the index of the first key of the next batch
  SearchSeries searches_{[this] { return searchNextBatch(); }};
};

}  // namespace

Ref<IQueryFilter> filterForPairs(IQueryFilter* filter, const KeyField& relatedKey) {
  if (!filter) return nullptr;
  check(filter->AddField(BString(sqlName(relatedKey.name()))));
  Ref<IQueryFilter> copy = selections::copyOfFilter(filter);
  if (const auto ids = query<IQueryFilterFIDSet>(copy)) check(ids->putref_FIDSet(nullptr));
  return copy;
}

// Adding 7, 3 and 7 again leaves 7, 3 in keys_.
void KeySearch::add(const std::optional<RelationKey>& key) {
  if (key && known_.insert(*key).second) keys_.push_back(*key);
}

Ref<ICursor> KeySearch::open(IQueryFilter* filter, VARIANT_BOOL recycling) const {
  Ref<IQueryFilter> own = selections::copyOfFilter(filter);
  // A limit applies to each search, so a limit of 10 over three batches could return 30 rows. In
  // memory mode the database would apply it before the unwanted rows are dropped.
  const bool isLimited = limitsRows(filter);
  if (isLimited && target_.needsMemory())
    throw Failure(error::NotSupported,
                  u"The database cannot compare the keys, so a search for them cannot be limited.");
  const size_t batchSize = isLimited ? keys_.size() : keysPerSearch_;
  if (!keys_.empty()) return make<KeySearchCursor, ICursor>(target_, keys_, batchSize, std::move(own), recycling);

  Ref<IEmptyCursorImpl> empty;
  check(create(CLSID_EmptyCursorImpl, empty));
  check(empty->Setup(&target_.table(), ask(*own, &IQueryFilter::get_SubFields)));
  return query<ICursor>(empty);
}

// Relies on open not recycling by default, because the set keeps the rows after the cursor has
// moved on.
Ref<ISet> KeySearch::rows() const {
  Ref<ISet> found;
  check(create(CLSID_Set, found));
  const Ref<ICursor> cursor = open();
  for (Ref<IRow> row; fetchRow(*cursor, row);) check(found->Add(row.get()));
  check(found->Reset());
  return found;
}

}  // namespace vorn
