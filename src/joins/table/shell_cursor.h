// Presents the rows of a database join as rows of the joined table.
#pragma once

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// Throws if `rows` is null. The rows differ from those of `rows` only in their table.
Ref<ICursor> presentRows(Ref<ICursor> rows, ITable& joinedTable, bool isRecycling);

}  // namespace vorn::joins
