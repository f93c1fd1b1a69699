// The rows that the last undo or redo affected, as their table reports them.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <vorn/ref.h>
#include <vorn/row_changes.h>

#include "platform/answer.h"

namespace vorn {

struct UndoneRows {
  std::vector<int64_t> removed;   // they no longer exist
  std::vector<int64_t> restored;  // or changed
};

// Returns nothing if the table, which may be null, has no report. Throws on a failure.
inline std::optional<UndoneRows> undoneRowsOf(IUnknown* table) {
  const auto report = query<ILastUndoRedoInfo>(table);
  if (!report || !ask(*report, &ILastUndoRedoInfo::get_HasInfo)) return {};
  const auto listOf = [&](auto getCount, auto getIds) {
    std::vector<int64_t> ids(ask(*report, getCount));
    if (!ids.empty()) check((*report.*getIds)(std::ssize(ids), ids.data()));
    return ids;
  };
  return UndoneRows{.removed = listOf(&ILastUndoRedoInfo::get_FirstIDCount, &ILastUndoRedoInfo::GetFirstIDs),
                    .restored = listOf(&ILastUndoRedoInfo::get_SecondIDCount, &ILastUndoRedoInfo::GetSecondIDs)};
}

}  // namespace vorn
