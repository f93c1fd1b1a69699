#include "joins/memory/joined_pairs.h"

#include <algorithm>
#include <span>

#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "core/relationships/key_search.h"
#include "core/tables/searches.h"
#include "core/tables/wrappers.h"
#include "joins/join/join_keys.h"
#include "joins/memory/copied_rows.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

class SourceOnlyPairs final : public JoinedPairs {
 public:
  explicit SourceOnlyPairs(Ref<ICursor> sources) : sources_(std::move(sources)) {}
  JoinedPair next() override { return {fetchRow(*sources_, source_) ? source_.get() : nullptr}; }

 private:
  const Ref<ICursor> sources_;
  Ref<IRow> source_;
};

class MappedPairs final : public JoinedPairs {
 public:
  MappedPairs(const JoinSettings& join, bool isLeftOuter, Ref<ICursor> sources, VARIANT_BOOL recycling)
      : join_(join), isLeftOuter_(isLeftOuter), sources_(std::move(sources)), destinations_(join, recycling) {}

  JoinedPair next() override {
    while (fetchRow(*sources_, source_)) {
      destination_ = destinations_.find(ask(*source_, &IRow::get_OID));
      requireCurrentFields(join_);
      if (destination_ || isLeftOuter_) return {source_.get(), destination_.get()};
    }
    return {};
  }

 private:
  const JoinSettings& join_;
  const bool isLeftOuter_;
  const Ref<ICursor> sources_;
  const MappedDestination destinations_;
  Ref<IRow> source_, destination_;
};

// Finds each related row by its key in a copy of the destination.
class KeyedPairs final : public JoinedPairs {
 public:
  using NextSource = std::function<bool(Ref<IRow>& source)>;  // returns false at the end

  KeyedPairs(KeyField sourceKey, bool isLeftOuter, NextSource nextSource, VARIANT_BOOL recycling,
             std::shared_ptr<const CopiedRows> rows)
      : isLeftOuter_(isLeftOuter),
        isRecycling_(recycling != VARIANT_FALSE),
        sourceKey_(std::move(sourceKey)),
        nextSource_(std::move(nextSource)),
        rows_(std::move(rows)) {}

  JoinedPair next() override {
    while (next_ == CopiedRows::kNone) {
      if (!nextSource_(source_)) return {};
      if (keyIndex_ < 0) keyIndex_ = sourceKey_.indexIn(*source_);
      check(source_->get_Value(keyIndex_, key_.out()));
      next_ = rows_->find(key_);
      if (next_ == CopiedRows::kNone && isLeftOuter_) return {source_.get()};
    }
    const CopiedRows::Position position = std::exchange(next_, rows_->next(next_));
    if (destination_ && isRecycling_)
      destination_->moveTo(position);
    else
      destination_ = Ref<CopiedRow>::adopt(new CopiedRow(rows_, position));
    return {source_.get(), destination_.get()};
  }

 private:
  const bool isLeftOuter_, isRecycling_;
  const KeyField sourceKey_;
  int32_t keyIndex_ = -1;  // of that field in the rows
  const NextSource nextSource_;
  const std::shared_ptr<const CopiedRows> rows_;
  Ref<IRow> source_;
  Variant key_;
  CopiedRows::Position next_ = CopiedRows::kNone;  // the next row that is related to the source
  Ref<CopiedRow> destination_;
};

// Finds the ObjectIDs of the related rows by their key, and then reads the rows one by one. This is for destinations
// that are too large for a copy: it takes 16 bytes for each row.
class LookedUpPairs final : public JoinedPairs {
 public:
  LookedUpPairs(const JoinSettings& join, const SearchPlan& plan, KeyField sourceKey, KeyField destinationKey,
                Ref<ICursor> sources, Ref<IRowLookup> lookup)
      : join_(join),
        isLeftOuter_(plan.isLeftOuter),
        joinsAllRelated_(vorn::joins::joinsAllRelated(join)),
        sourceKey_(std::move(sourceKey)),
        destinationKey_(std::move(destinationKey)),
        sources_(std::move(sources)),
        lookup_(std::move(lookup)) {
    const Ref<IQueryFilter> filter = selections::copyOfFilter(plan.destinationFilter.get());
    check(filter->put_SubFields(BString(destinationKey_.idAndKeyColumns())));
    Ref<ICursor> rows;
    check(destinationKey_.table().Search(filter.get(), VARIANT_TRUE, rows.out()));
    for (Ref<IRow> row; fetchRow(*rows, row);)
      if (const auto key = destinationKey_.usableKeyOf(destinationKey_.valueIn(*row)))
        ids_.push_back({RelationKey::Hash()(*key), ask(*row, &IRow::get_OID)});
    std::ranges::stable_sort(ids_, {}, &Entry::hash);
  }

  JoinedPair next() override {
    for (;;) {
      while (!candidates_.empty()) {
        const int64_t id = candidates_.front().id;
        candidates_ = candidates_.subspan(1);
        if (!isRelated(id)) continue;
        isUnpaired_ = false;
        if (!joinsAllRelated_) candidates_ = {};
        return {source_.get(), destination_.get()};
      }
      if (std::exchange(isUnpaired_, false) && isLeftOuter_) return {source_.get()};
      if (!fetchRow(*sources_, source_)) return {};
      isUnpaired_ = true;
      key_ = destinationKey_.usableKeyOf(sourceKey_.valueIn(*source_));
      if (!key_) continue;
      const size_t hash = RelationKey::Hash()(*key_);
      candidates_ = {std::ranges::lower_bound(ids_, hash, {}, &Entry::hash),
                     std::ranges::upper_bound(ids_, hash, {}, &Entry::hash)};
    }
  }

 private:
  struct Entry {
    size_t hash;  // of the key
    int64_t id;
  };

  // Another key may have the same hash, and the row may have been changed or deleted meanwhile.
  bool isRelated(int64_t id) {
    checkExcept<error::RowNotFound>(lookup_->GetRow(id, destination_.out()));
    if (!destination_) return false;
    requireCurrentFields(join_);
    return destinationKey_.usableKeyOf(destinationKey_.valueIn(*destination_)) == key_;
  }

  const JoinSettings& join_;
  const bool isLeftOuter_, joinsAllRelated_;
  const KeyField sourceKey_, destinationKey_;
  const Ref<ICursor> sources_;
  const Ref<IRowLookup> lookup_;
  std::vector<Entry> ids_;  // by their hash, and then in the order of the rows
  Ref<IRow> source_, destination_;
  std::optional<RelationKey> key_;     // of the source
  std::span<const Entry> candidates_;  // the rows that may be related to the source
  bool isUnpaired_ = false;            // whether the source has had no pair yet
};

// Searches the related rows of one batch of source rows after the other. If a source row may have many of them, their
// values are copied for KeyedPairs; otherwise the relationship class returns the pairs. Once it is clear that there are
// many source rows, KeyedPairs or LookedUpPairs finds all the others, unless a relationship table relates the rows.
class BatchedPairs final : public JoinedPairs {
 public:
  BatchedPairs(const JoinSettings& join, const SearchPlan& plan, OpenSource openSource, VARIANT_BOOL recycling)
      : join_(join),
        plan_(plan),
        keys_(joinKeysOf(*join.relationshipClass, join.isForward)),
        sourceKey_(*join.source, keys_.source),
        destinationKey_(*join.destination, keys_.destination),
        openSource_(std::move(openSource)),
        recycling_(recycling),
        sources_(openSource_(VARIANT_FALSE)) {
    if (keys_.areEqual) destinationKey_.relateTo(sourceKey_);
  }

  JoinedPair next() override {
    for (;;) {
      if (delegate_) {
        if (const JoinedPair pair = delegate_->next(); pair.source) return pair;
        delegate_ = nullptr;
      }
      if (source_) {
        IRow* const related = nextRelated();
        const bool isFirst = std::exchange(isNewSource_, false);
        if (related || (isFirst && plan_.isLeftOuter)) return {source_.get(), related};
      }
      if (nextOfBatch_ == batch_.size() && !startBatch()) return {};
      if (delegate_) continue;
      nextOfBatch(source_);
      isNewSource_ = true;
      related_ = pairs_ ? nullptr : searchRelated(*source_);
    }
  }

 private:
  // Returns null if the source has no further row.
  IRow* nextRelated() {
    if (related_) return fetchRow(*related_, pairDestination_) ? pairDestination_.get() : nullptr;
    if (!pairSource_ && !fetched(pairs_->Next(pairSource_.out(), pairDestination_.out()))) return nullptr;
    if (!sameObject(pairSource_.get(), source_.get())) return nullptr;  // a pair of a later source
    pairSource_ = nullptr;
    return pairDestination_.get();
  }

  // Returns false at the end.
  bool startBatch() {
    if (pairSource_)
      throw Failure(E_UNEXPECTED, u"The relationship class returned pairs in another order than their sources.");
    source_ = nullptr;
    if (wasLastBatch_) return false;
    if (sourceCount_ && keys_.areEqual && sourceCount_ >= sourcesWorthCopying()) {
      const Ref<IRowLookup> lookup = lookUpDestination();
      int64_t keyCount = 0;
      if (!lookup || !joinsAllRelated(join_) || mayFitInMemory()) {
        const auto rows = std::make_shared<const CopiedRows>(destinationKey_,
                                                             *selections::copyOfFilter(plan_.destinationFilter.get()),
                                                             plan_.destinationFields, joinsAllRelated(join_));
        requireCurrentFields(join_);
        if (rows->areComplete()) {
          delegateTo(rows, [cursor = remainingSources()](Ref<IRow>& source) { return fetchRow(*cursor, source); });
          return true;
        }
        keyCount = rows->keyCount();
      }
      if (lookup) {
        delegate_ =
            std::make_unique<LookedUpPairs>(join_, plan_, sourceKey_, destinationKey_, remainingSources(), lookup);
        requireCurrentFields(join_);
        return true;
      }
      // Each batch may read the whole destination, so make the batches as large as the memory allows.
      constexpr int64_t kCopiesPerRow = 16;  // more than enough to take the memory of a pair of row objects
      batchSize_ = std::max<int64_t>(join_.batchSize, keyCount / kCopiesPerRow);
      copiesBatches_ = false;
      sourcesWorthCopying_ = INT64_MAX;
    }
    readBatch();
    if (batch_.empty()) return false;
    if (copiesBatches_)
      copyRelated();
    else
      enumeratePairs();
    requireCurrentFields(join_);
    return true;
  }

  void delegateTo(std::shared_ptr<const CopiedRows> rows, KeyedPairs::NextSource nextSource) {
    delegate_ =
        std::make_unique<KeyedPairs>(sourceKey_, plan_.isLeftOuter, std::move(nextSource), recycling_, std::move(rows));
  }
  // Copies the related rows of the batch. If they take too much memory, next() searches those of each source alone. It
  // also does so for the first source, which is a batch of its own, so that the first row comes soon. A copy that is
  // given up has only cost time, so the next batch is larger only if its copy should fit too.
  void copyRelated() {
    constexpr size_t kMostBytes = 2 << 20;
    const int64_t largerBatchSize = std::min<int64_t>(4 * batchSize_ + 3, join_.batchSize);
    if (sourceCount_ == 1) batchSize_ = largerBatchSize;
    if (batch_.size() == 1) return;
    KeySearch search(destinationKey_, batch_.size());
    for (const Ref<IRow>& source : batch_) search.add(destinationKey_.usableKeyOf(sourceKey_.valueIn(*source)));
    const auto rows =
        std::make_shared<const CopiedRows>(destinationKey_, *selections::copyOfFilter(plan_.destinationFilter.get()),
                                           plan_.destinationFields, true, &search, kMostBytes);
    if (!rows->areComplete()) return void(batchSize_ /= 8);
    if (rows->byteCount() <= kMostBytes / 4) batchSize_ = largerBatchSize;
    delegateTo(rows, [this](Ref<IRow>& source) { return nextOfBatch(source); });
  }

  Ref<ICursor> searchRelated(IRow& source) const {
    KeySearch search(destinationKey_);
    search.add(destinationKey_.usableKeyOf(sourceKey_.valueIn(source)));
    return search.open(plan_.destinationFilter.get(), recycling_);
  }
  void enumeratePairs() {
    const auto sources = createOrThrow<IArray>(CLSID_Array);
    for (const Ref<IRow>& row : batch_) check(sources->Add(row.get()));
    check(queryOrThrow<IRelationshipClass2>(join_.relationshipClass)
              ->EnumRelatedPairsEx2(sources.get(), plan_.destinationFilter.get(), flag(joinsAllRelated(join_)),
                                    pairs_.out()));
    if (!pairs_) throw Failure(E_UNEXPECTED);
  }

  // Returns false at the end.
  bool nextOfBatch(Ref<IRow>& source) {
    if (nextOfBatch_ == batch_.size()) return false;
    source = std::move(batch_[nextOfBatch_++]);
    return true;
  }
  void readBatch() {
    // The first batches of a database are small, so that the first rows come soon.
    constexpr int32_t kDatabaseBatch = 500, kSmallBatch = 150;
    const bool isSmall = batchSize_ == kDatabaseBatch && sourceCount_ < 2 * kSmallBatch;
    const int64_t size = isSmall ? kSmallBatch : batchSize_;
    batch_.clear();
    nextOfBatch_ = 0;
    for (Ref<IRow> row; std::ssize(batch_) <= size && fetchRow(*sources_, row);) batch_.push_back(std::move(row));
    wasLastBatch_ = std::ssize(batch_) <= size;
    sourceCount_ += std::ssize(batch_);
    if (!wasLastBatch_ && canRepeatSources()) lastSourceId_ = ask(*batch_.back(), &IRow::get_OID);
  }

  // Returns the number of source rows from which on copying the destination is faster than searching it.
  int64_t sourcesWorthCopying() {
    if (!sourcesWorthCopying_ && !isIndexed(destinationKey_)) {
      sourcesWorthCopying_ = copiesBatches_ ? 10 : 0;  // every search reads the whole table
    } else if (!sourcesWorthCopying_) {
      int64_t count = 0;
      check(join_.destination->RowCount(nullptr, &count));
      sourcesWorthCopying_ = count / (copiesBatches_ ? 8 : 16);  // the rows that are copied in the time of one search
    }
    return *sourcesWorthCopying_;
  }

  // Counting the rows takes a small part of the time that it takes to copy as many as fit.
  bool mayFitInMemory() const {
    int64_t count = 0;
    check(join_.destination->RowCount(selections::copyOfFilter(plan_.destinationFilter.get()).get(), &count));
    return CopiedRows::mayFit(count, plan_.destinationFields.size());
  }

  // Returns null if the table cannot fetch single rows, or not as the filter demands.
  Ref<IRowLookup> lookUpDestination() const {
    const auto timed = query<IQueryFilter3>(plan_.destinationFilter);
    const auto factory = query<IRowLookupFactory>(join_.destination);
    Ref<IRowLookup> lookup;
    if (factory && !(timed && ask(*timed, &IQueryFilter3::get_OutputTimeOffset)))
      check(factory->CreateRowLookup(nullptr, recycling_, lookup.out()));
    return lookup;
  }

  // A batch needs row objects of its own, but recycled rows are much faster. So the search is opened again, and skips
  // the rows that were read already, provided that they are still the same number.
  Ref<ICursor> remainingSources() {
    wasLastBatch_ = true;
    if (!canRepeatSources()) return sources_;
    Ref<ICursor> again = openSource_(recycling_);
    Ref<IRow> row;
    for (int64_t i = 0; i < sourceCount_; ++i)
      if (!fetchRow(*again, row)) return sources_;
    return ask(*row, &IRow::get_OID) == lastSourceId_ ? again : sources_;
  }
  // A source that is itself joined would join all its rows again.
  bool canRepeatSources() const {
    return recycling_ && !joinedTable(join_.source) && ask(*join_.source, &ITable::get_HasOID);
  }

  const JoinSettings& join_;
  const SearchPlan& plan_;
  const JoinKeys keys_;
  const KeyField sourceKey_;
  KeyField destinationKey_;
  const OpenSource openSource_;
  const VARIANT_BOOL recycling_;
  const Ref<ICursor> sources_;

  bool copiesBatches_ = joinsAllRelated(join_) && keys_.areEqual;
  int64_t batchSize_ = copiesBatches_ ? 0 : join_.batchSize;  // readBatch reads one row more
  std::vector<Ref<IRow>> batch_;
  size_t nextOfBatch_ = 0;
  bool wasLastBatch_ = false;
  int64_t sourceCount_ = 0, lastSourceId_ = -1;  // of all batches so far
  std::optional<int64_t> sourcesWorthCopying_;   // null until it is needed
  Ref<IRow> source_;
  bool isNewSource_ = false;                // no pair of it has been returned
  Ref<ICursor> related_;                    // the rows that are related to this source, if it is searched alone
  Ref<IRelClassEnumRowPairs> pairs_;        // of this batch, in the order of its sources
  Ref<IRow> pairSource_, pairDestination_;  // the next pair, if it has been read already
  std::unique_ptr<JoinedPairs> delegate_;   // finds the pairs of this batch, or of all sources that are left
};

}  // namespace

std::unique_ptr<JoinedPairs> openPairs(const JoinSettings& join, const SearchPlan& plan, const OpenSource& openSource,
                                       VARIANT_BOOL recycling) {
  if (!plan.needsDestination) return std::make_unique<SourceOnlyPairs>(openSource(recycling));
  if (plan.usesMap) return std::make_unique<MappedPairs>(join, plan.isLeftOuter, openSource(recycling), recycling);
  return std::make_unique<BatchedPairs>(join, plan, openSource, recycling);
}

bool MappedDestination::isUsable(IRelationshipMap* map, ITable& destination) {
  return query<ICachedRelationshipMap>(map) ||
         (query<IRandomRelationshipMap>(map) && query<IRowLookupFactory>(&destination));
}

MappedDestination::MappedDestination(const JoinSettings& join, VARIANT_BOOL recycling)
    : cached_(query<ICachedRelationshipMap>(join.map)), random_(query<IRandomRelationshipMap>(join.map)) {
  if (cached_) return;
  const auto factory = query<IRowLookupFactory>(join.destination);
  if (!random_ || !factory) throw Failure(E_UNEXPECTED);
  check(factory->CreateRowLookup(nullptr, recycling, lookup_.out()));
}

Ref<IRow> MappedDestination::find(int64_t sourceId) const {
  Ref<IRow> row;
  if (cached_) {
    check(cached_->GetRelatedRow(sourceId, row.out()));
    return row;
  }
  int64_t id = -1;
  check(random_->GetRelatedObjectID(sourceId, &id));
  if (id == -1) return nullptr;
  // Another connection may have deleted the row meanwhile.
  checkExcept<error::RowNotFound>(lookup_->GetRow(id, row.out()));
  return row;
}

}  // namespace vorn::joins
