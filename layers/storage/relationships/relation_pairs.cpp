#include "storage/relationships/relation_pairs.h"

#include <algorithm>
#include <unordered_map>

#include <vorn/class_ids.h>
#include <vorn/row_pairs.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"

namespace vorn::storage {
namespace {

constexpr int32_t kNoSpareKey = -1;

Ref<IRelClassEnumRowPairs> simplePairs(Relation& relation, const EndRows& sources, IQueryFilter* filter,
                                       VARIANT_BOOL allRelated) {
  Ref<IArray> array;
  check(create(CLSID_Array, array));
  for (const Ref<IRow>& source : sources.rows) check(array->Add(source.get()));
  const int32_t originKey = relation.endKey(vornRelRoleOrigin).index();
  const int32_t destinationKey = relation.endKey(vornRelRoleDestination).index();

  if (sources.rows.size() > kSourcesPerBatch) {
    Ref<IBatchedSimpleRelClassEnumRowPairsImpl> batched;
    check(create(CLSID_BatchedSimpleRelClassEnumRowPairsImpl, batched));
    check(batched->InitFromArray(&relation.owner(), array.get(), originKey, kNoSpareKey, destinationKey, kNoSpareKey,
                                 allRelated, filter));
    return queryOrThrow<IRelClassEnumRowPairs>(batched);
  }
  Ref<ISimpleRelationshipClassEnumRowPairsFactoryImpl> factory;
  check(create(CLSID_SimpleRelationshipClassEnumRowPairsFactoryImpl, factory));
  Ref<IRelClassEnumRowPairs> pairs;
  check(factory->CreateFromArray(&relation.owner(), array.get(), originKey, kNoSpareKey, destinationKey, kNoSpareKey,
                                 allRelated, filter, pairs.out()));
  return pairs;
}

struct FoundRow {
  size_t position;  // in the cursor
  Ref<IRow> row;
};

// The rows of a cursor, grouped by the value of a key field.
class RowsByKey {
 public:
  RowsByKey(KeyField field, ICursor& cursor) : field_(std::move(field)) {
    size_t position = 0;
    for (Ref<IRow> row; fetched(cursor.NextRow(row.out()));)
      if (auto key = field_.keyOf(*row, field_.index()))
        groups_[*std::move(key)].push_back({position++, std::move(row)});
  }

  std::span<const FoundRow> find(const VARIANT& value) const {
    const auto key = field_.keyOf(value);
    const auto group = key ? groups_.find(*key) : groups_.end();
    return group == groups_.end() ? std::span<const FoundRow>() : group->second;
  }

 private:
  const KeyField field_;
  std::unordered_map<RelationKey, std::vector<FoundRow>, RelationKey::Hash> groups_;
};

bool mayOrderRows(IQueryFilter* filter) {
  const auto definition = query<IQueryFilterDefinition>(filter);
  return definition && !ask(*definition, &IQueryFilterDefinition::get_PostfixClause).empty();
}

// Pairs each source with its rows of the relationship table, and adds the keys that these refer to to `targets`.
Ref<IEnumRowPairsImpl> pairWithLinks(Relation& relation, const EndRows& sources, KeySearch& targets) {
  const KeyField near = relation.linkKey(sources.role), far = relation.linkKey(oppositeOf(sources.role));
  const RowsByKey links(near, *relation.relationshipRows(sources, sqlName(near.name()) + u',' + sqlName(far.name())));
  const std::vector<Variant> keys = relation.keysOf(sources);
  Ref<IEnumRowPairsImpl> pairs;
  check(create(CLSID_EnumRowPairsImpl, pairs));
  for (size_t i = 0; i < keys.size(); ++i) {
    for (const FoundRow& link : links.find(keys[i])) {
      check(pairs->AddPair(sources.rows[i].get(), link.row.get()));
      targets.add(*link.row, far.index());
    }
  }
  return pairs;
}

// The pairs of a source are in the order of the filter, or else in that of their links. Two rows of the relationship
// table that link the same objects give two pairs.
void addLinkedPairs(Relation& relation, const EndRows& sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                    IAttributedRelClassEnumRowPairsImpl& pairs) {
  const KeyField far = relation.linkKey(oppositeOf(sources.role)), target = relation.endKey(oppositeOf(sources.role));
  const bool isOrdered = mayOrderRows(filter);
  // An order holds only within one search.
  KeySearch targets = isOrdered ? KeySearch(target, SIZE_MAX) : KeySearch(target);
  const Ref<IEnumRowPairsImpl> links = pairWithLinks(relation, sources, targets);
  const RowsByKey related(target, *targets.open(filterForPairs(filter, target).get()));

  Ref<IRow> source, link;
  for (bool more = fetched(links->Next(source.out(), link.out())); more;) {
    // The first link comes again only if the source is repeated.
    const Ref<IRow> current = source, firstLink = link;
    std::vector<FoundRow> rows;
    do {
      std::ranges::copy(related.find(far.valueIn(*link)), std::back_inserter(rows));
      more = fetched(links->Next(source.out(), link.out()));
    } while (more && source == current && link != firstLink);
    if (isOrdered) std::ranges::sort(rows, {}, &FoundRow::position);
    if (!allRelated && !rows.empty()) rows.resize(1);
    for (const FoundRow& found : rows) check(pairs.AddPair(current.get(), found.row.get()));
  }
}

// Works in batches, so that only a few rows of the relationship table exist as objects at a time.
Ref<IRelClassEnumRowPairs> linkedPairs(Relation& relation, const EndRows& sources, IQueryFilter* filter,
                                       VARIANT_BOOL allRelated) {
  const Statement snapshot = relation.connection().readSnapshot();
  Ref<IAttributedRelClassEnumRowPairsImpl> pairs;
  check(create(CLSID_AttributedRelClassEnumRowPairsImpl, pairs));
  for (std::span rest(sources.rows); !rest.empty();) {
    const auto batch = limitsRows(filter) ? rest : rest.first(std::min(rest.size(), kSourcesPerBatch));
    addLinkedPairs(relation, {sources.role, {batch.begin(), batch.end()}}, filter, allRelated, *pairs);
    rest = rest.subspan(batch.size());
  }
  return queryOrThrow<IRelClassEnumRowPairs>(pairs);
}

}  // namespace

Ref<IRelClassEnumRowPairs> relatedPairs(Relation& relation, const EndRows& sources, IQueryFilter* filter,
                                        VARIANT_BOOL allRelated) {
  if (sources.rows.empty()) throw Failure(E_FAIL, u"There are no source objects.");
  return (relation.table() ? linkedPairs : simplePairs)(relation, sources, filter, allRelated);
}

}  // namespace vorn::storage
