/*
 * Pairs source rows with their related rows. Without a relationship table, the work goes to one of
 * two library enumerators, chosen by the number of sources. With a table, the pairs are put
 * together here, batch by batch: one search reads the links of the sources, a second reads the
 * rows those links refer to, and the keys join the two results in memory. One read snapshot is
 * held across the batches of a call.
 */
#include "storage/relationships/relation_pairs.h"

#include <algorithm>
#include <unordered_map>

#include <vorn/class_ids.h>
#include <vorn/row_pairs.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"

namespace vorn::storage {
namespace {

// Fills the argument after each of the two key indexes. It is negative, so it cannot be mistaken
// for a field index.
constexpr int32_t kNoSpareKey = -1;

Ref<IRelClassEnumRowPairs> simplePairs(Relation& relation, const EndRows& sources, IQueryFilter* filter,
                                       VARIANT_BOOL allRelated) {
  Ref<IArray> array;
  check(create(CLSID_Array, array));
  for (const Ref<IRow>& source : sources.rows) check(array->Add(source.get()));
  const int32_t originKey = relation.endKey(vornRelRoleOrigin).index();
  const int32_t destinationKey = relation.endKey(vornRelRoleDestination).index();

  // A count equal to kSourcesPerBatch still goes to the factory below; only a larger one is
  // batched.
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

// Keeps the values of a key in the order in which they were added. A span from find() points into
// the group, so finish adding before looking anything up.
template <class Value>
class GroupsByKey {
 public:
  void add(const RelationKey& key, Value value) { groups_[key].push_back(std::move(value)); }
  // A null key and a key without values both give an empty span, so callers can loop over the
  // result without a test.
  std::span<const Value> find(const std::optional<RelationKey>& key) const {
    const auto group = key ? groups_.find(*key) : groups_.end();
    return group == groups_.end() ? std::span<const Value>() : group->second;
  }

 private:
  std::unordered_map<RelationKey, std::vector<Value>, RelationKey::Hash> groups_;
};

struct FoundRow {
  size_t position;  // in the cursor
  Ref<IRow> row;
};

GroupsByKey<FoundRow> rowsByKey(const KeyField& key, ICursor& cursor) {
  GroupsByKey<FoundRow> rows;
  size_t position = 0;
  // A row with a null key is dropped and takes no position. The positions only have to rise in
  // cursor order, as they serve for sorting.
  for (Ref<IRow> row; fetchRow(cursor, row);)
    if (const auto value = key.keyOf(*row, key.index())) rows.add(*value, {position++, std::move(row)});
  return rows;
}

// The clause is not parsed, so one that does not sort counts as an order too. That costs an
// undivided search and a needless sort, but gives no wrong pairs.
bool mayOrderRows(IQueryFilter* filter) {
  const auto definition = query<IQueryFilterDefinition>(filter);
  return definition && !ask(*definition, &IQueryFilterDefinition::get_PostfixClause).empty();
}

// The pairs of a source are in the order of the filter, or else in that of their links. Two rows of the relationship
// table that link the same objects give two pairs.
void addLinkedPairs(Relation& relation, const EndRows& sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                    IAttributedRelClassEnumRowPairsImpl& pairs) {
  const vornRelRole relatedRole = oppositeOf(sources.role);
  // `near` is the field of the relationship table that refers to the sources, and `far` the one
  // that refers to the related rows.
  const KeyField near = relation.linkKey(sources.role), far = relation.linkKey(relatedRole);
  const KeyField target = relation.endKey(relatedRole);

  KeySearch links(near);
  std::vector<std::optional<RelationKey>> sourceKeys;
  // A source with a null key still takes its place in the list, because sourceKeys[i] must belong
  // to sources.rows[i] when the pairs are added.
  for (const Variant& key : relation.currentKeysOf(sources)) links.add(sourceKeys.emplace_back(near.keyOf(key)));

  // An order holds only within one search.
  const bool isOrdered = mayOrderRows(filter);
  KeySearch targets = isOrdered ? KeySearch(target, SIZE_MAX) : KeySearch(target);
  GroupsByKey<RelationKey> targetKeys;  // by the key of the source
  const auto keyFields = newFilter(sqlName(near.name()) + u',' + sqlName(far.name()));
  // The row may be recycled, because the loop keeps only the keys it reads from it.
  const Ref<ICursor> linkRows = links.open(keyFields.get(), VARIANT_TRUE);
  for (Ref<IRow> link; fetchRow(*linkRows, link);) {
    // The far value is read as a key of the target field, so that it equals the key that rowsByKey
    // reads from the related row.
    const auto sourceKey = near.keyOf(*link, near.index()), targetKey = target.keyOf(*link, far.index());
    if (!sourceKey || !targetKey) continue;
    targets.add(targetKey);
    targetKeys.add(*sourceKey, *targetKey);
  }
  // A linked row that the filter rejects is missing here, so its key finds nothing below and gives
  // no pair.
  const auto related = rowsByKey(target, *targets.open(filterForPairs(filter, target).get()));

  std::vector<const FoundRow*> found;  // for one source
  for (size_t i = 0; i < sourceKeys.size(); ++i) {
    found.clear();
    for (const RelationKey& key : targetKeys.find(sourceKeys[i]))
      for (const FoundRow& row : related.find(key)) found.push_back(&row);
    // If the links of a source lead to the keys 7 and 3, and the cursor returned 3 first, an
    // ordered filter gives 3, 7. Without an order the pairs stay 7, 3.
    if (isOrdered) std::ranges::sort(found, {}, &FoundRow::position);
    for (const FoundRow* each : found) {
      check(pairs.AddPair(sources.rows[i].get(), each->row.get()));
      // This comes after the sort, so the one pair that is kept has the first row in the order of
      // the filter.
      if (!allRelated) break;
    }
  }
}

// Works in batches, because lookups among a few keys are faster than among all.
Ref<IRelClassEnumRowPairs> linkedPairs(Relation& relation, const EndRows& sources, IQueryFilter* filter,
                                       VARIANT_BOOL allRelated) {
  const Statement snapshot = relation.connection().readSnapshot();
  Ref<IAttributedRelClassEnumRowPairsImpl> pairs;
  check(create(CLSID_AttributedRelClassEnumRowPairsImpl, pairs));
  for (std::span rest(sources.rows); !rest.empty();) {
    // A filter that limits rows must see all sources at once. Applied to three batches, a limit of
    // 10 could let 30 rows through.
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
