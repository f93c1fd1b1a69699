/*
 * Takes a set of ObjectIDs apart in batches and pairs each row as the edit session sees it with
 * the same row as it is stored. fetchBatch runs one query for each side that the kind of
 * difference needs and fills batch_; next empties batch_ and asks for more while ids remain. Both
 * Next methods hand out what next yields, and the longer one also compares the two sides field by
 * field.
 */
#include "editing/session/difference_cursor.h"

#include <algorithm>
#include <map>
#include <tuple>

#include <vorn/collections.h>

#include "core/tables/cursor_util.h"
#include "core/tables/filters.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Also the number of buckets in orderOf, so another value would change the order of the rows and
// not just the size of the queries.
constexpr size_t kIdsInQuery = 40;

// Clients may rely on the order of the rows in a batch, which is that of a hash table: by bucket, and then by key.
auto orderOf(int64_t id) {
  // The shift comes before the mask: id 1000 gives key 62 and bucket 62 % 40 = 22. Ids 992 to 1007
  // share that key, so the id itself decides among them.
  const int64_t key = id >> 4 & 0xFFF'FFFF;
  return std::tuple(key % int64_t{kIdsInQuery}, key, id);
}

}  // namespace

EditSessionDifferenceCursor::EditSessionDifferenceCursor(ITable& table, vornDifferenceKind kind, IdSet ids)
    : table_(&table),
      changes_(queryOrThrow<IEditSessionChanges>(&table, E_POINTER)),
      kind_(kind),
      ids_(std::move(ids)) {
  fetchBatch();
}

void EditSessionDifferenceCursor::fetchBatch() {
  std::vector<int64_t> some(kIdsInQuery);
  some.resize(ids_.copyFrom(INT64_MIN, some));
  if (some.empty()) return;
  std::u16string hasId;
  check(CursorUtil::CreateIDWhereClause(table_.get(), some, hasId));
  const auto filter = newFilter(u"*", hasId);
  std::map<int64_t, Difference> found;
  const auto collect = [&](ICursor& rows, Ref<IRow> Difference::*side) {
    // The rows outlive the loop, so the searches must not recycle them.
    for (Ref<IRow> row; fetchRow(rows, row);) found[ask(*row, &IRow::get_OID)].*side = row;
  };
  Ref<ICursor> rows;
  if (kind_ != vornDifferenceDelete) {
    check(table_->Search(filter.get(), VARIANT_FALSE, rows.out()));
    collect(*rows, &Difference::current);
  }
  if (kind_ != vornDifferenceInsert) {
    check(changes_->SearchBaseTable(filter.get(), VARIANT_FALSE, rows.out()));
    collect(*rows, &Difference::stored);
  }
  // A row may have been deleted since the ids were collected.
  for (auto& [id, difference] : found) {
    difference.id = id;
    // An update needs both sides, because changedFieldsOf reads both without a check for null.
    if (kind_ != vornDifferenceUpdate || (difference.current && difference.stored)) batch_.push_back(difference);
  }
  std::ranges::sort(batch_, std::greater(), [](const Difference& each) { return orderOf(each.id); });
  // The ids go only after the searches have succeeded, so a failed call can be repeated. They go
  // even if their rows were not found, or the loop in next would not end.
  for (const int64_t id : some) ids_.remove(id);
}

// Returns false at the end.
bool EditSessionDifferenceCursor::next(Difference& difference) {
  while (batch_.empty() && ids_.count()) fetchBatch();
  if (batch_.empty()) return false;
  difference = std::move(batch_.back());
  batch_.pop_back();
  return true;
}

Ref<ILongArray> EditSessionDifferenceCursor::changedFieldsOf(const Difference& difference) const {
  const auto changed = createOrThrow<ILongArray>(CLSID_LongArray);
  // For insertions and deletions the count is 0: one side is null then, and the list stays empty.
  const int32_t count =
      kind_ == vornDifferenceUpdate ? ask(*ask(*table_, &ITable::get_Fields), &IFields::get_FieldCount) : 0;
  for (int32_t field = 0; field < count; ++field) {
    Variant current, stored;
    check(difference.current->get_Value(field, current.out()));
    check(difference.stored->get_Value(field, stored.out()));
    if (!equalValues(current, stored)) check(changed->Add(field));
  }
  return changed;
}

// At the end it returns S_FALSE with -1 and null. For deletions the row is null although the
// result is S_OK, because only the stored side was read.
HRESULT EditSessionDifferenceCursor::Next(int64_t* oid, IRow** row) noexcept {
  RETURN_IF_FAILED(clearOut(oid, row));
  *oid = -1;
  return attempt<IDifferenceCursor>([&] {
    Difference difference;
    if (!next(difference)) return S_FALSE;
    *oid = difference.id;
    *row = difference.current.detach();
    return S_OK;
  });
}

HRESULT EditSessionDifferenceCursor::Next(int64_t* oid, IRow** current, IRow** stored,
                                          ILongArray** changedFields) noexcept {
  RETURN_IF_FAILED(clearOut(oid, current, stored, changedFields));
  *oid = -1;
  return attempt<IDifferenceCursorEx>([&] {
    Difference difference;
    if (!next(difference)) return S_FALSE;
    *changedFields = changedFieldsOf(difference).detach();
    *oid = difference.id;
    *current = difference.current.detach();
    *stored = difference.stored.detach();
    return S_OK;
  });
}

}  // namespace vorn
