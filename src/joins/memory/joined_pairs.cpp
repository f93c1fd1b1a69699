#include "joins/memory/joined_pairs.h"

#include <deque>
#include <optional>
#include <unordered_map>

#include <vorn/collections.h>
#include <vorn/errors.h>

#include "core/relationships/relation_key.h"
#include "core/schema/field_lookup.h"
#include "joins/join/join_keys.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

class SourceOnlyPairs final : public JoinedPairs {
 public:
  explicit SourceOnlyPairs(Ref<ICursor> sources) : sources_(std::move(sources)) {}
  JoinedPair next() override { return {fetched(sources_->NextRow(source_.out())) ? source_.get() : nullptr}; }

 private:
  const Ref<ICursor> sources_;
  Ref<IRow> source_;
};

class MappedPairs final : public JoinedPairs {
 public:
  MappedPairs(const JoinSettings& join, bool isLeftOuter, Ref<ICursor> sources, VARIANT_BOOL recycling)
      : isLeftOuter_(isLeftOuter), sources_(std::move(sources)), destinations_(join, recycling) {}

  JoinedPair next() override {
    while (fetched(sources_->NextRow(source_.out()))) {
      destination_ = destinations_.find(ask(*source_, &IRow::get_OID));
      if (destination_ || isLeftOuter_) return {source_.get(), destination_.get()};
    }
    return {};
  }

 private:
  const bool isLeftOuter_;
  const Ref<ICursor> sources_;
  const MappedDestination destinations_;
  Ref<IRow> source_, destination_;
};

// The matching rows of the destination, found by their key.
class DestinationRows {
 public:
  struct Entry {
    Ref<IRow> row;
    const Entry* next = nullptr;  // the next row with the same key, in the order of the search
  };

  // Reads the whole table.
  DestinationRows(KeyField key, IQueryFilter* filter, bool keepsAll) : key_(std::move(key)) {
    Ref<ICursor> rows;
    check(key_.table().Search(filter, VARIANT_FALSE, rows.out()));
    Variant value;
    for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) {
      check(row->get_Value(key_.index(), value.out()));
      auto own = key_.usableKeyOf(value);
      if (!own) continue;
      const auto [list, isNew] = byKey_.try_emplace(*std::move(own));
      if (!isNew && !keepsAll) continue;
      Entry* const added = &entries_.emplace_back(std::move(row));
      (isNew ? list->second.first : list->second.last->next) = added;
      list->second.last = added;
    }
  }

  // Returns null if no row has the key of this source value.
  const Entry* find(const VARIANT& value) const {
    const auto key = key_.usableKeyOf(value);
    const auto found = key ? byKey_.find(*key) : byKey_.end();
    return found == byKey_.end() ? nullptr : found->second.first;
  }

 private:
  struct List {
    const Entry* first = nullptr;
    Entry* last = nullptr;
  };

  const KeyField key_;
  std::deque<Entry> entries_;
  std::unordered_map<RelationKey, List, RelationKey::Hash> byKey_;
};

// Whether the table finds the rows with a key without reading all rows.
bool isIndexed(const KeyField& key) {
  ITable& table = key.table();
  if (ask(table, &ITable::get_HasOID) && FoldCaseEqual()(ask(table, &ITable::get_OIDFieldName).view(), key.name()))
    return true;
  const Ref<IIndexes> indexes = ask(table, &ITable::get_Indexes);
  for (int32_t i = 0, count = indexes ? ask(*indexes, &IIndexes::get_IndexCount) : 0; i < count; ++i) {
    Ref<IIndex> index;
    check(indexes->get_Index(i, index.out()));
    const Ref<IFields> fields = ask(*index, &IIndex::get_Fields);
    if (fields && fieldIndexOf(*fields, key.name()) == 0) return true;
  }
  return false;
}

// Asks the relationship class for the pairs of one batch of source rows after the other. Once it is clear that there
// are many source rows, it reads the whole destination instead, unless only the relationship class knows the pairs.
class RelatedPairs final : public JoinedPairs {
 public:
  RelatedPairs(const JoinSettings& join, const SearchPlan& plan, Ref<ICursor> sources)
      : join_(join),
        plan_(plan),
        keys_(joinKeysOf(*join.relationshipClass, join.isForward)),
        sourceKey_(KeyField(*join.source, keys_.source).index()),
        sources_(std::move(sources)) {}

  JoinedPair next() override {
    for (bool isNew = false;; isNew = true) {
      if (source_) {
        if (IRow* const related = nextRelated()) return {source_.get(), related};
        if (isNew && plan_.isLeftOuter) return {source_.get()};
      }
      if (!nextSource()) return {};
    }
  }

 private:
  bool nextSource() {
    if (nextOfBatch_ == batch_.size() && !destinations_) startBatch();
    if (nextOfBatch_ < batch_.size())
      source_ = std::move(batch_[nextOfBatch_++]);
    else if (!destinations_ || !fetched(sources_->NextRow(source_.out())))
      return false;
    if (destinations_) {
      check(source_->get_Value(sourceKey_, value_.out()));
      related_ = destinations_->find(value_);
    }
    return true;
  }

  // Returns null if there is no further row.
  IRow* nextRelated() {
    if (destinations_) return related_ ? std::exchange(related_, related_->next)->row.get() : nullptr;
    if (!pairSource_ && !fetched(pairs_->Next(pairSource_.out(), pairDestination_.out()))) return nullptr;
    if (!sameObject(pairSource_.get(), source_.get())) return nullptr;  // a pair of a later source
    pairSource_ = nullptr;
    return pairDestination_.get();
  }

  void startBatch() {
    if (pairSource_)
      throw Failure(E_UNEXPECTED, u"The relationship class returned pairs in another order than their sources.");
    // The first batches are small, so that the first rows come soon.
    constexpr int32_t kDatabaseBatch = 500;
    constexpr size_t kFirstSize = 150;
    const bool isSmall = join_.batchSize == kDatabaseBatch && batchCount_ < 2;
    const size_t size = isSmall ? kFirstSize : join_.batchSize;
    batch_.clear();
    nextOfBatch_ = 0;
    for (Ref<IRow> row; batch_.size() <= size && fetched(sources_->NextRow(row.out()));)
      batch_.push_back(std::move(row));
    if (batch_.empty()) return;
    ++batchCount_;
    sourceCount_ += batch_.size();
    if (batchCount_ > 1 && keys_.areEqual && isWorthReadingAll()) return readDestination();

    const auto sources = createOrThrow<IArray>(CLSID_Array);
    for (const Ref<IRow>& row : batch_) check(sources->Add(row.get()));
    pairs_ = nullptr;
    check(queryOrThrow<IRelationshipClass2>(join_.relationshipClass)
              ->EnumRelatedPairsEx2(sources.get(), plan_.destinationFilter.get(), flag(joinsAllRelated(join_)),
                                    pairs_.out()));
    if (!pairs_) throw Failure(E_UNEXPECTED);
  }

  // Without an index, every batch reads the whole table anyway.
  bool isWorthReadingAll() const {
    constexpr int64_t kRowsPerSource = 16;  // that are read in the time of one search by key
    const KeyField key(*join_.destination, keys_.destination);
    if (!isIndexed(key)) return true;
    int64_t count = 0;
    check(key.table().RowCount(nullptr, &count));
    return count <= sourceCount_ * kRowsPerSource;
  }
  void readDestination() {
    destinations_.emplace(KeyField(*join_.destination, keys_.destination), plan_.destinationFilter.get(),
                          joinsAllRelated(join_));
  }

  const JoinSettings& join_;
  const SearchPlan& plan_;
  const JoinKeys keys_;
  const int32_t sourceKey_;  // the index of the field
  const Ref<ICursor> sources_;
  Ref<IRow> source_;

  std::vector<Ref<IRow>> batch_;
  size_t nextOfBatch_ = 0;
  int32_t batchCount_ = 0;
  int64_t sourceCount_ = 0;
  Ref<IRelClassEnumRowPairs> pairs_;        // of this batch, in the order of its sources
  Ref<IRow> pairSource_, pairDestination_;  // the next pair, if it has been read already

  std::optional<DestinationRows> destinations_;      // once they have been read
  const DestinationRows::Entry* related_ = nullptr;  // the next one that is related to the source
  Variant value_;                                    // the key of the source
};

}  // namespace

std::unique_ptr<JoinedPairs> openPairs(const JoinSettings& join, const SearchPlan& plan, const OpenSource& openSource,
                                       VARIANT_BOOL recycling) {
  if (!plan.needsDestination) return std::make_unique<SourceOnlyPairs>(openSource(recycling));
  if (plan.usesMap) return std::make_unique<MappedPairs>(join, plan.isLeftOuter, openSource(recycling), recycling);
  return std::make_unique<RelatedPairs>(join, plan, openSource(VARIANT_FALSE));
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
  if (id < 0) return nullptr;
  const HRESULT result = lookup_->GetRow(id, row.out());
  if (result != error::RowNotFound) check(result);  // another connection may have deleted the row meanwhile
  return row;
}

}  // namespace vorn::joins
