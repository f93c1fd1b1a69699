// Decides which fields of a record set are written out, and under which names. The functions throw on a failure.
#pragma once

#include <vector>

#include "records/set/record_set_state.h"

namespace vorn {

enum class FieldSelection {
  Subfields,  // those that the source's filter names, in its order; without such a list, those that were fetched
  Fetched,    // those that were fetched, as the cursor describes them
};

struct OutputFields {
  Ref<IFields> fields;           // a new collection, which shares most of its fields with the source
  std::vector<int32_t> indexes;  // of each field in the rows
};

// `cursor` is null for an id enumerator. A geometry field gets a high-precision copy of the filter's output spatial
// reference, and so does the filter.
OutputFields selectOutputFields(const RecordSource& source, ICursor* cursor, FieldSelection selection);

// Applies the alias map and then the name map, where the caller has set them. `fields` is not changed.
Ref<IFields> withOutputNames(const RecordSetState& state, Ref<IFields> fields);

}  // namespace vorn
