// Replaces the contents of a record set with rows that it owns. Everything here throws on a failure.
//
//   RecordLoader loader(set, *fields);
//   while (readValues(values)) loader.add(values);
//   loader.commit();
//
// The record set keeps its source until the commit, so the rows may come from the record set itself. Without a
// commit, the new rows and their table are deleted.
#pragma once

#include <optional>
#include <span>

#include <vorn/collection_classes.h>
#include <vorn/records.h>

#include "records/set/record_set_state.h"

namespace vorn {

class RecordSet;

enum class LoadedNames {
  Keep,
  Validate,           // names that are not valid in SQL are replaced
  ValidateAndRecord,  // and the record set's name map receives the original names
};

struct LoadOptions {
  LoadedNames names = LoadedNames::Validate;
  // The rows are the record set's own, read without transformers; those that it had transformed already are not
  // transformed again. The scratch settings, the record limit and the id collector return to their defaults.
  bool isDetach = false;
};

class RecordLoader {
 public:
  // `fields` describes the values of each row, and is not changed.
  RecordLoader(RecordSet& set, IFields& fields, LoadOptions options = {});
  ~RecordLoader();

  // Optional. If that many rows do not fit in memory, they go straight into a table.
  void expect(int64_t count);
  // The rows keep their ObjectIDs. Values are copied, and VT_EMPTY leaves a field unset.
  void add(std::span<const Variant> values) { inserter_->insert(values, RowId::Kept); }
  void add(IRecord& record);
  void add(IRecordArray& records);
  void commit();

 private:
  RecordSetState& state_;
  const LoadOptions options_;
  const ScratchSettings scratch_;
  const Ref<IFields> fields_;  // those given, with their new names
  // Declared in this order so that the cursor is closed before an uncommitted table is dropped.
  const std::shared_ptr<OwnRows> rows_;
  std::optional<LoadMode> loading_;
  std::optional<RowInserter> inserter_;  // empty after the commit
  std::vector<Variant> values_;
};

// Inserts records whose values belong to `fields`, with their ObjectIDs.
void insertRecords(RowInserter& inserter, IFields& fields, IRecordArray& records);

}  // namespace vorn
