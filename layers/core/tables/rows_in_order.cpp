/*
 * Returns rows in the order of an id list although each search may deliver them in any order. The
 * list is cut into consecutive parts; each part is searched, its rows are grouped by id, and the
 * groups are then laid out in list order for nextRow to hand out. The next part is searched when
 * the current rows are used up.
 */
#include "core/tables/rows_in_order.h"

#include <algorithm>
#include <unordered_map>

#include "core/tables/cursors.h"
#include "core/tables/search_series.h"

namespace vorn {
namespace {

class OrderedRows final : public Implements<OrderedRows, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"OrderedRows"};
  using Search = std::function<Ref<ICursor>(std::span<const int64_t>)>;

  OrderedRows(ITable& table, std::vector<int64_t> ids, Search search, size_t idsPerSearch)
      : table_(&table),
        fields_(ask(table, &ITable::get_Fields)),
        ids_(std::move(ids)),
        search_(std::move(search)),
        idsPerSearch_(idsPerSearch) {
    offerFeaturesOf(&table);
    searchNextPart();
  }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() {
    // A loop, because a part whose ids match no row leaves nothing to return, and the next part
    // may still have rows.
    while (next_ == rows_.size())
      if (!searchNextPart()) return nullptr;
    return std::move(rows_[next_++]);
  }

 private:
  bool searchNextPart() {
    // With 1200 ids and 500 per search, the parts have 500, 500 and 200 ids, and the fourth is
    // empty, which ends the cursor.
    const auto part = std::span(ids_).subspan(searched_, std::min(idsPerSearch_, ids_.size() - searched_));
    if (part.empty()) return false;
    std::unordered_map<int64_t, std::vector<Ref<IRow>>> byId;  // a joined table can have several rows with an id
    const Ref<ICursor> found = search_(part);
    requireSameFields(*fields_, *ask(*found, &ICursor::get_Fields));
    for (Ref<IRow> row; fetchRow(*found, row);) byId[ask(*row, &IRow::get_OID)].push_back(row);
    std::vector<Ref<IRow>> rows;
    // An id without a row is passed over. One that is repeated within the list yields its rows
    // again, so they are copied from the map, not moved.
    for (const int64_t id : part)
      if (const auto with = byId.find(id); with != byId.end())
        rows.insert(rows.end(), with->second.begin(), with->second.end());
    // The members change only after the whole part was read, so a failed search does not count its
    // ids as searched.
    rows_ = std::move(rows);
    next_ = 0;
    searched_ += part.size();
    return true;
  }

  const Ref<ITable> table_;
  const Ref<IFields> fields_;
  const std::vector<int64_t> ids_;
  const Search search_;
  const size_t idsPerSearch_;
  size_t searched_ = 0;  // the number of ids
  std::vector<Ref<IRow>> rows_;
  size_t next_ = 0;
};

}  // namespace

Ref<ICursor> rowsInOrder(ITable& table, std::vector<int64_t> ids,
                         std::function<Ref<ICursor>(std::span<const int64_t> ids)> search, size_t idsPerSearch) {
  return make<OrderedRows, ICursor>(table, std::move(ids), std::move(search), idsPerSearch);
}

}  // namespace vorn
