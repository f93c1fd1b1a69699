/*
 * Replays rows in the order in which they were inserted, by keeping ids only from the first one
 * that breaks the ascending order and building an id list from them at search time.
 */
#include "records/set/arrival_order.h"

#include <algorithm>
#include <unordered_set>

#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "platform/answer.h"

namespace vorn {

void ArrivalOrder::add(int64_t oid) {
  if (oid == -1) return;
  // For 3, 7, 5, 9, later_ becomes {5, 9}: the 9 has to follow the 5, although it is above 7.
  if (later_.empty() && oid > lastAscending_)
    lastAscending_ = oid;
  else
    later_.push_back(oid);
}

Ref<ICursor> ArrivalOrder::search(ITable& table, bool recycling) const {
  Ref<ICursor> cursor;
  if (later_.empty()) {
    check(table.Search(nullptr, flag(recycling), cursor.out()));
    return cursor;
  }
  check(table.GetRows(selections::idArrayOf(orderedIds(table)), flag(recycling), cursor.out()));
  return cursor;
}

// A client can change the table directly, so the table decides which rows exist. Each is listed once.
std::vector<int64_t> ArrivalOrder::orderedIds(ITable& table) const {
  const auto onlyIds = newFilter(ask(table, &ITable::get_OIDFieldName).view());
  Ref<ICursor> rows;
  check(table.Search(onlyIds.get(), VARIANT_TRUE, rows.out()));

  std::unordered_set<int64_t> unlisted(later_.begin(), later_.end());
  std::vector<int64_t> ids;
  for (Ref<IRow> row; fetchRow(*rows, row);)
    if (const int64_t oid = ask(*row, &IRow::get_OID); !unlisted.contains(oid)) ids.push_back(oid);
  // A row 8 that was added directly falls into this part, which gives 3, 7, 8, 5, 9.
  std::ranges::sort(ids);
  for (const int64_t oid : later_)
    if (unlisted.erase(oid)) ids.push_back(oid);
  return ids;
}

}  // namespace vorn
