// The cursors that a record set returns. Each keeps the record set alive. The functions throw on a failure.
#pragma once

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

class RecordSet;

struct RecordSearch {
  bool recycling = false;
  bool transforms = true;  // false: a source's rows are returned as they are stored
};

// The cursor applies the record limit and the transformers, and runs the cleanup after the source's last row.
Ref<ICursor> openSearchCursor(RecordSet& set, RecordSearch search);
Ref<ICursor> openInsertCursor(RecordSet& set);

}  // namespace vorn
