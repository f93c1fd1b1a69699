// Searches a joined table for a long list of ObjectIDs.
#pragma once

#include <span>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// Returns the rows with these ObjectIDs; ids without a row are skipped. Each search of the table is for `sliceSize`
// ids, and the slices are in the order of the list. Throws if the table has no ObjectIDs or the first search fails.
Ref<ICursor> searchJoinByIds(ITable& table, std::span<const int64_t> ids, int32_t sliceSize, VARIANT_BOOL recycling);

}  // namespace vorn::joins
