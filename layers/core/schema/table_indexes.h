// The indexes of a table. A back end may leave them to its database; it then refuses ITable::get_Indexes and AddIndex.
#pragma once

#include <vector>

#include <vorn/schema.h>
#include <vorn/tables.h>

#include "core/errors.h"
#include "platform/answer.h"

namespace vorn {

// Returns none if the table does not report its indexes. Throws on a failure.
inline std::vector<Ref<IIndex>> indexesOf(ITable& table) {
  std::vector<Ref<IIndex>> indexes;
  Ref<IIndexes> listed;
  if (!isSupported(table.get_Indexes(listed.out())) || !listed) return indexes;
  for (int32_t i = 0, count = ask(*listed, &IIndexes::get_IndexCount); i < count; ++i) {
    Ref<IIndex> index;
    check(listed->get_Index(i, index.out()));
    if (index) indexes.push_back(std::move(index));
  }
  return indexes;
}

}  // namespace vorn
