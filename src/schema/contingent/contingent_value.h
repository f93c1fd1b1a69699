// One allowed combination of values for the fields of a group, within one subtype.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <vorn/contingent_values.h>

#include "framework/cloning/cloning.h"

namespace vorn {

// An immutable string whose copies share their characters.
class SharedString {
 public:
  SharedString() noexcept = default;
  // Empty text is held as a null pointer, so it needs no allocation, and view() turns the null
  // pointer back into an empty view.
  explicit SharedString(std::u16string_view text)
      : text_(text.empty() ? nullptr : std::make_shared<const std::u16string>(text)) {}
  std::u16string_view view() const noexcept { return text_ ? *text_ : std::u16string_view(); }
  // Copies share one pointer, so comparing the pointers first avoids comparing their characters.
  // Strings built separately are compared by content, and case matters here, unlike in
  // Combination::isOfGroup.
  bool operator==(const SharedString& other) const noexcept { return text_ == other.text_ || view() == other.view(); }

 private:
  std::shared_ptr<const std::u16string> text_;
};

// The values that one field may hold. `value` is kept when the kind changes to any or null.
struct FieldContingency {
  // A type of its own keeps a date apart from a plain double inside the variant: a date of 2.0
  // days does not equal the number 2.0.
  struct Date {
    double days = 0;
    bool operator==(const Date&) const noexcept = default;
  };
  template <class T>
  struct Range {
    T minimum{}, maximum{};
    bool operator==(const Range&) const noexcept = default;
  };
  using Value =
      std::variant<int16_t, int32_t, float, double, Date, SharedString, Range<int32_t>, Range<double>, int64_t>;

  vornContingencyType kind = vornContingencyAny;
  // Starts as the int16_t 0, the first alternative. Check `kind` before using it, since it has no
  // meaning while the kind is any or null.
  Value value;

  bool operator==(const FieldContingency&) const noexcept = default;
};

// The plain data of a contingent value, kept apart from the COM object so that it can be copied,
// moved and compared as a whole. Copying it duplicates the field list but shares the characters of
// its strings.
struct Combination {
  int32_t id = -1;  // -1 until an id is assigned
  SharedString fieldGroup;
  int32_t subtypeCode = 0;
  bool isRetired = false;
  std::vector<FieldContingency> fields;  // in the order of the group's fields

  bool isOfGroup(std::u16string_view name) const noexcept;
};

// Wraps a Combination as a COM object. Edits through IContingentValueEdit are possible only while
// isReadOnly is false, whereas ContingentValueSet reaches the public `combination` directly and so
// can also change its read-only values.
class ContingentValue final : public Implements<ContingentValue, Also<IContingentValue, IContingentValueEdit>,
                                                When<IContingentValueEdit>, Cloned> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ContingentValue, .name = u"ContingentValue"};
  static constexpr CloneResults cloneResults{
      .assignNull = E_INVALIDARG, .assignForeign = E_INVALIDARG, .compareNull = E_INVALIDARG};

  ContingentValue() noexcept = default;
  // Takes the combination by value, so a caller can move one in or pass a copy and keep its own.
  ContingentValue(Combination combination, bool isReadOnly)
      : combination(std::move(combination)), isReadOnly(isReadOnly) {}

  Combination combination;
  bool isReadOnly = false;  // hides IContingentValueEdit; the owning set can still change the value

  bool offers(const IContingentValueEdit*) const noexcept { return !isReadOnly; }
  HRESULT copyTo(ContingentValue& target);
  bool isEqual(ContingentValue& other) noexcept;
  HRESULT Clone(IClone** clone) noexcept override;  // the clone of a read-only value is read-only

  // Gives -1 for a value that has no id yet; this is not an error.
  HRESULT get_ID(int32_t* id) noexcept override { return answer(id, combination.id); }
  HRESULT get_FieldGroupName(BSTR* name) noexcept override;
  HRESULT get_SubtypeCode(int32_t* code) noexcept override { return answer(code, combination.subtypeCode); }
  HRESULT get_ValueType(int32_t index, vornContingencyType* type) noexcept override;
  HRESULT GetValue(int32_t index, VARIANT* value) noexcept override;
  HRESULT GetRange(int32_t index, double* minimum, double* maximum) noexcept override;
  HRESULT get_IsRetired(VARIANT_BOOL* retired) noexcept override { return answer(retired, combination.isRetired); }
  HRESULT get_ValueCount(int32_t* count) noexcept override { return answer(count, combination.fields.size()); }

  HRESULT SetFieldGroup(IFieldGroup* group) noexcept override;
  HRESULT put_ID(int32_t id) noexcept override;
  HRESULT put_SubtypeCode(int32_t code) noexcept override;
  HRESULT SetAnyValue(int32_t index) noexcept override { return setKind(index, vornContingencyAny); }
  HRESULT SetNullValue(int32_t index) noexcept override { return setKind(index, vornContingencyNull); }
  HRESULT SetValue(int32_t index, const VARIANT* value) noexcept override;
  HRESULT SetRange(int32_t index, double minimum, double maximum) noexcept override;
  HRESULT put_IsRetired(VARIANT_BOOL retired) noexcept override;
  HRESULT put_FieldGroupName(BSTR name) noexcept override;

 private:
  // Guards each access by index. It is false for every index until SetFieldGroup has sized the
  // list. std::ssize is signed, so the comparison with a signed index is sound.
  bool has(int32_t index) const noexcept { return index >= 0 && index < std::ssize(combination.fields); }
  // Changes only the kind and leaves the held value in place, so the setters that bring a new
  // value must store it themselves.
  HRESULT setKind(int32_t index, vornContingencyType kind) noexcept;
};

}  // namespace vorn
