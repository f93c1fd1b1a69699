// Shares the values of a row among the pieces of a split, by the split policies of the fields' domains:
//
//   policy           another row receives            the row itself receives
//   none, duplicate  the value                       nothing
//   default value    the default                     the default
//   geometry ratio   its share of a number           its share of a number
//
// A null value is copied whatever the policy. A field that is not editable receives its default in place of a value.
// The ids, the shape, and the area and length fields are left alone. A row whose subtype cannot be read has no
// policies: its values are simply copied.
//
// The row and the pieces may have been read before the table gained or lost fields, so fields are matched by name.
// Values of fields that the table no longer has are dropped, and values that the row lacks are read from the table.
#pragma once

#include <optional>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

class Feature;

// The values and policies of a row, as they are when the object is constructed. All functions throw Failure.
class SharedValues {
 public:
  explicit SharedValues(Feature& source);

  // False if the row's class lacks IFeatureClassImpl. The methods that only share values write nothing then, but the
  // pieces of a split must not lose theirs.
  bool isSupported() const noexcept { return isSupported_; }
  // `share` is the fraction of the whole shape that the row stands for. Without one, a ratio policy throws E_FAIL.
  void writeTo(IRowBuffer& target, std::optional<double> share) const;
  void writeToSource(std::optional<double> share) const;

 private:
  enum class Rule {
    Copy,           // only other rows receive the value
    CopyIfAllowed,  // the same, but a row may reject it
    Replace,        // the source receives it too
    Scale,          // every row receives its share of it
  };
  struct Item {
    int32_t index;  // in fields_
    Ref<IField> field;
    Variant value;
    Rule rule = Rule::Copy;
    bool isEditable = false;  // if not, the value is written through IRowBufferImpl
  };

  static std::optional<Rule> applyPolicy(IClassSubtypes& subtypes, int32_t subtype, Item& item);
  void write(IRowBuffer& row, const Item& item, std::optional<double> share) const;

  IRowBuffer& source_;
  Ref<IFields> fields_;  // those that the table has now
  std::vector<Item> items_;
  bool isSupported_ = true;
};

// The whole body of IFeatureEditImpl::SplitAttributeValues.
HRESULT splitAttributeValues(Feature& source, IGeometry* piece, double measureBefore, IRowBuffer* target) noexcept;

}  // namespace vorn
