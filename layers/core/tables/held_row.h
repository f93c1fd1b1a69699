// The row objects that clients hold, and their rows.
#pragma once

#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/rows.h>

#include "core/errors.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {

// Implemented by every row of this library.
struct IHeldRow : IUnknown {
  static constexpr Guid iid{"D2A94E71-58C3-4B0F-8E16-7F3B92C05DA4"};
  // Fails with error::RowNotFound if a rollback or an undo has taken back what this row object has stored. IRow::Store
  // begins with it, and so must every other method that only writes the changed values.
  virtual HRESULT RequireStoredValues() noexcept = 0;
  // For a table that writes the next record into the slots of a recycled row. Forgets everything about the last one
  // except for its values.
  virtual HRESULT StartNextRecord() noexcept = 0;
  // Like IRowBuffer::get_Value, but does not make the shape the feature's own, because no client gets it. The caller
  // must neither change it nor keep it.
  virtual HRESULT PeekValue(int32_t index, VARIANT* value) noexcept = 0;
};

// Implemented by stored tables.
struct IReplacedRows : IUnknown {
  static constexpr Guid iid{"7C1E5A83-0D4F-4B96-A2E8-36F95B08D71C"};
  // The table's owner has other rows now, and deletes the table once nobody searches it. Until then open cursors go on,
  // but a change of a row would be lost. So changes fail with error::RowNotFound from now on, and so does GetRow.
  virtual HRESULT RefuseChanges() noexcept = 0;
};

// Whether the row was deleted through this object, and the deletion was not taken back. Accepts the row objects of
// hosts. Throws on a failure.
inline bool isDeleted(IUnknown* row) {
  const auto setup = query<IRowSetup>(row);
  const auto isMarked = [&] { return setup && ask(*setup, &IRowSetup::get_IsDeleted); };
  if (!isMarked()) return false;
  if (const auto held = query<IHeldRow>(row)) {  // reading a value removes the mark if the deletion was taken back
    const HRESULT read = keepingErrorInfo([&] { return held->PeekValue(0, Variant().out()); });
    if (read != error::FeatureDeleted && read != error::RowNotFound) check(read);
  }
  return isMarked();
}

// Reads a row that a client may hold. Only a client's own call makes a shape the feature's own, see
// IFeature::get_Shape, so the library's other classes read the rows of clients with this one. Accepts the row objects
// of hosts. Methods throw on a failure.
class RowPeek {
 public:
  explicit RowPeek(IRowBuffer& row) noexcept : row_(row), held_(query<IHeldRow>(&row)) {}
  Variant value(int32_t index) const {
    Variant value;
    check(held_ ? held_->PeekValue(index, &value) : row_.get_Value(index, &value));
    return value;
  }
  Ref<IGeometry> shape() const {
    const auto feature = query<IFeatureBufferImpl>(&row_);
    const int32_t index = feature ? ask(*feature, &IFeatureBufferImpl::get_ShapeFieldIndex) : -1;
    return index < 0 ? ask(*query<IFeature>(&row_), &IFeature::get_Shape) : objectIn<IGeometry>(value(index));
  }

 private:
  IRowBuffer& row_;
  const Ref<IHeldRow> held_;  // null for a host's row
};

}  // namespace vorn
