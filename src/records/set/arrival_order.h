// Remembers the order in which rows were inserted into a stored table, which itself returns them by ObjectID.
#pragma once

#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// Takes no memory while the ids ascend, and eight bytes for each row from the first one that is out of order.
class ArrivalOrder {
 public:
  // -1 stands for a row without an ObjectID. The table keeps such rows in order.
  void add(int64_t oid);
  // Opens a cursor over all rows of the table. Throws on a failure.
  Ref<ICursor> search(ITable& table, bool recycling) const;

 private:
  std::vector<int64_t> orderedIds(ITable& table) const;

  int64_t lastAscending_ = INT64_MIN;
  std::vector<int64_t> later_;  // the first id that was out of order, and all that followed it
};

}  // namespace vorn
