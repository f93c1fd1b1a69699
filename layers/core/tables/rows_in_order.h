// The order that ITable::GetRows promises, for tables that find rows by ObjectID in an order of their own.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// Returns a cursor over the rows with these ObjectIDs, in the order of the list. `search` finds the rows of a part of
// the list, in any order and without recycling; the cursor keeps the table alive for it. The cursor holds all rows of a
// part, so choose large parts only if each search takes long. Throws if the first search fails.
Ref<ICursor> rowsInOrder(ITable& table, std::vector<int64_t> ids,
                         std::function<Ref<ICursor>(std::span<const int64_t> ids)> search, size_t idsPerSearch = 500);

}  // namespace vorn
