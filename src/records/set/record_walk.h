// Reads the records of a record set for a writer, whatever the source. Everything here throws on a failure.
//
//   RecordWalk walk(set);
//   writeFields(*walk.fields());
//   while (walk.next()) writeValues(walk.values());
#pragma once

#include <span>
#include <vector>

#include "records/set/output_fields.h"

namespace vorn {

class RecordSet;

struct WalkOptions {
  FieldSelection selection = FieldSelection::Subfields;
  bool recycling = true;   // the objects in a record are valid only until the next one is read
  bool transforms = true;  // false for a detach, whose RecordLoader applies the transformers
  bool projects = true;    // false if the writer projects the shapes itself
};

class RecordWalk {
 public:
  // Opens the source and selects the fields. `set` may be a host's own implementation.
  explicit RecordWalk(IRecordSet& set, WalkOptions options = {});
  // Runs the record set's cleanup, also after a failure or before the last record.
  ~RecordWalk();
  RecordWalk(const RecordWalk&) = delete;
  RecordWalk& operator=(const RecordWalk&) = delete;

  // The output fields, with their output names, aliases and spatial reference. Do not modify them.
  const Ref<IFields>& fields() const noexcept { return output_.fields; }
  // The position of the first geometry field among them, or -1.
  int32_t shapeField() const noexcept { return shapeField_; }

  // Reads the next record, and passes its ObjectID to the id collector. Returns false at the end.
  bool next();
  // One value for each output field. Objects are shared with the source's row, so copy a shape before changing it.
  // Shapes are in the spatial reference of their field, also if a caller's cursor has projected them to another.
  // An id enumerator that supplies no row gives the id, as VT_I8, for every field.
  std::span<const Variant> values() const noexcept { return values_; }
  // After the last record: whether the record limit cut the source short.
  bool isLimitExceeded() const;

 private:
  void open(WalkOptions options);
  bool fetch(Ref<IRow>& row, int64_t& oid);
  void projectShapes();

  const Ref<IRecordSet> owner_;
  RecordSet& set_;
  // The records come from one of these.
  Ref<ICursor> cursor_;
  Ref<IEnumIdsAndRows> enumerator_;
  Ref<IEnumIdsAndRowsEx> extendedEnumerator_;
  OutputFields output_;
  int32_t shapeField_ = -1;
  std::vector<std::pair<int32_t, Ref<ISpatialReference>>> references_;  // of the fields whose shapes are projected
  std::vector<Variant> values_;
};

}  // namespace vorn
