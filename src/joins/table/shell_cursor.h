// Presents the rows of a database join as rows of the joined table.
#pragma once

#include <vorn/ref.h>
#include <vorn/tables.h>

#include "joins/join/join_settings.h"

namespace vorn::joins {

// Throws if `rows` is null. The first values of each row must be those of the joined fields.
Ref<ICursor> presentRows(Ref<ICursor> rows, const JoinSettings& join, ITable& joinedTable, bool isRecycling);

}  // namespace vorn::joins
