#include "storage/table/table_undo_report.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "storage/sqlite/id_list.h"
#include "storage/sqlite/written_rows.h"
#include "storage/table/table.h"

namespace vorn::storage {

// Returns null if there is nothing to report.
std::shared_ptr<const WrittenRows> TableUndoReport::undoneRows() noexcept {
  const auto& rows = table().workspace().undoneRows();
  return rows && rows->isComplete() && schema()->key >= 0 ? rows : nullptr;
}

// A row that the undone operation wrote was restored if it exists now, and removed if it does not.
const TableUndoReport::Report& TableUndoReport::currentReport() {
  if (IEditSession* const session = table().workspace().findSession(table()))
    return report_ = {.source = {}, .rows = undoneRowsOf(session).value_or(UndoneRows())};
  const auto source = undoneRows();
  if (!source) return report_ = {};
  if (source == report_.source.lock()) return report_;
  Report report;
  report.source = source;
  const std::vector<int64_t> written = source->rowidsOf(schema()->name);
  if (!written.empty() && table().update()) {  // the undo may have removed the table itself
    const IdList ids(written);
    Statement existing = connection().prepare(
        fmt::format("SELECT vorn$id FROM vorn_ids(?) CROSS JOIN {0} ON {0}.{1} = vorn$id", schema()->sqlName, kRowId));
    bindIds(existing, 1, ids);
    while (existing.step()) report.rows.restored.push_back(existing.integer(0));
  }
  std::ranges::set_difference(written, report.rows.restored, std::back_inserter(report.rows.removed));
  return report_ = std::move(report);
}

HRESULT TableUndoReport::get_HasInfo(VARIANT_BOOL* has) noexcept {
  return answer(has, undoneRows() != nullptr || table().workspace().hasUndoReport());
}

HRESULT TableUndoReport::countOf(List list, int64_t* count) noexcept {
  return produce<ILastUndoRedoInfo>(count, [&] { return std::ssize(currentReport().rows.*list); });
}

HRESULT TableUndoReport::copyOf(List list, int64_t count, int64_t* ids) noexcept {
  if (!ids && count != 0) return E_POINTER;
  return attempt<ILastUndoRedoInfo>([&] {
    const std::vector<int64_t>& found = currentReport().rows.*list;
    if (count != std::ssize(found)) throw Failure(E_INVALIDARG, u"The count differs from the length of the list.");
    std::ranges::copy(found, ids);
  });
}

}  // namespace vorn::storage
