// Converts the times in some fields of rows from one time zone to another.
#include <algorithm>
#include <vector>

#include <vorn/collections.h>
#include <vorn/tables.h>
#include <vorn/value_transformers.h>

#include "core/schema/field_lookup.h"
#include "core/tables/row_copy.h"
#include "core/time/time_formats.h"
#include "framework/text/text.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// A number of one byte is too small for any time format.
bool canHoldTime(const VARIANT& value) noexcept {
  // Stays 0 for a value that is not a number, which the last line then refuses unless it is a date
  // or a string. A VT_I2 has two bytes and passes; a VT_UI1 has one and does not.
  size_t size = 0;
  withNumber(value, [&](auto number) { size = sizeof number; });
  return value.vt == VT_DATE || value.vt == VT_BSTR || size > 1;
}

// Returns the other name of the first pair that contains `name`, or an empty string.
std::u16string aliasOf(IPropertySet& aliases, std::u16string_view name) {
  Variant names, values;
  // Aliases that cannot be read count as no aliases, so the lookup goes on without them.
  if (!hasValue(aliases.GetAllProperties(&names, &values))) return {};
  const auto firsts = elementsOf<BSTR>(names);
  const auto seconds = elementsOf<VARIANT>(values);
  // Names and values are parallel arrays. The shorter length bounds the loop, so an uneven pair of
  // arrays is not read past its end.
  for (size_t i = 0; i < std::min(firsts.size(), seconds.size()); ++i) {
    if (seconds[i].vt != VT_BSTR) continue;
    const std::u16string_view first = view(firsts[i]), second = view(seconds[i].bstrVal);
    // A pair works in both directions and without regard to case: with the name Start and the
    // value Begin, "begin" gives Start and "start" gives Begin.
    if (FoldCaseEqual()(second, name)) return std::u16string(first);
    if (FoldCaseEqual()(first, name)) return std::u16string(second);
  }
  return {};
}

}  // namespace

// A set-up call stores the references and field names. The row methods then pass through hasWork
// to convertValues, which looks up the field indexes when the row's fields change and sends each
// value through TransformValue to convert. TransformValue can also be called alone, and then needs
// the references but no field names.
class TimeValueTransformer final
    : public Implements<TimeValueTransformer, Also<IValueTransformer, ITimeValueTransformer>, ITimeValueTransformer,
                        ISupportErrorInfo> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TimeValueTransformer, .name = u"TimeValueTransformer"};
  TimeValueTransformer() {
    check(create(CLSID_TimeConverter, converter_));
    // This object is reused as the input of each conversion, so one transformer must not convert
    // two values at the same time.
    check(create(CLSID_TimeValue, time_));
  }
  HRESULT InterfaceSupportsErrorInfo(const Guid&) noexcept override { return S_OK; }

  HRESULT TransformRow(IRow* row, IRow** converted) noexcept override;
  HRESULT TransformRowInPlace(IRow* row) noexcept override;
  HRESULT TransformValue(const VARIANT* value, VARIANT* converted) noexcept override;
  HRESULT putref_FieldAliases(IPropertySet* aliases) noexcept override {
    aliases_ = aliases;
    // Other aliases can lead the same names to other fields, so the next row must look up its
    // indexes again.
    fields_ = nullptr;
    return S_OK;
  }

  HRESULT SetTimeFields(BSTR timeField, BSTR endTimeField, ITimeReference* source, ITimeReference* target,
                        BSTR format) noexcept override {
    // The settings are stored before they are checked, so a refused call still replaces them.
    // SetFieldList checks first and keeps the old ones.
    setUp(source, target);
    format_ = MerivalUtil::GetTimeStringFormatEnum(view(format));
    RETURN_IF_FAILED(keep(timeField_, timeField));
    RETURN_IF_FAILED(keep(endTimeField_, endTimeField));
    if (!source || !target) return refuse<ITimeValueTransformer>(E_INVALIDARG, kNoReference);
    if (format_ == vornTimeFormatUnknown) return refuse<ITimeValueTransformer>(E_INVALIDARG, u"The format is unknown.");
    return S_OK;
  }
  HRESULT SetFieldList(IStringArray* fields, ITimeReference* source, ITimeReference* target) noexcept override {
    if (!fields) return refuse<ITimeValueTransformer>(E_INVALIDARG, u"The list of fields is missing.");
    if (!source || !target) return refuse<ITimeValueTransformer>(E_INVALIDARG, kNoReference);
    setUp(source, target);
    // The format is not touched here: it remains the one from the last SetTimeFields, or the
    // standard one.
    fieldList_ = fields;
    return S_OK;
  }
  HRESULT get_FieldNames(IStringArray** fields) noexcept override {
    return produce<ITimeValueTransformer>(fields, [&] { return fieldNames(); });
  }
  HRESULT get_SourceTimeReference(ITimeReference** reference) noexcept override { return answer(reference, source_); }
  HRESULT get_TargetTimeReference(ITimeReference** reference) noexcept override { return answer(reference, target_); }

 private:
  static constexpr char16_t kNoReference[] = u"A time reference is missing.";

  void setUp(ITimeReference* source, ITimeReference* target) noexcept {
    source_ = source;
    target_ = target;
    // Forces a new lookup on the next row, because the field names may have changed with this
    // set-up.
    fields_ = nullptr;
  }
  bool hasWork(IRow* row) const;
  Ref<IStringArray> fieldNames() const;
  std::vector<int32_t> findFields(IFields& fields) const;
  void convertValues(IRowBuffer& row);
  Variant convert(const VARIANT& value);

  std::u16string timeField_, endTimeField_;
  Ref<IStringArray> fieldList_;  // if set, replaces the two names
  Ref<IPropertySet> aliases_;
  Ref<ITimeReference> source_, target_;
  vornTimeStringFormat format_ = vornTimeFormatStandard;
  // Holding a reference, and not just an address, keeps the collection alive. Otherwise a new
  // collection could be created at the old address and be taken for the cached one.
  Ref<IFields> fields_;                // of the last row; null after a set-up
  std::vector<int32_t> fieldIndexes_;  // in `fields_`
  Ref<ITimeConverter> converter_;
  Ref<ITimeValue> time_;
};

// Returns false if no fields are set up. Otherwise throws unless the references and the row are present.
bool TimeValueTransformer::hasWork(IRow* row) const {
  // This test comes first so that a transformer without fields accepts even a null row or missing
  // references without an error.
  if (fieldList_ ? ask(*fieldList_, &IStringArray::get_Count) == 0 : timeField_.empty() && endTimeField_.empty())
    return false;
  if (!source_ || !target_) throw Failure(E_INVALIDARG, kNoReference);
  if (!row) throw Failure(E_INVALIDARG, u"The row is missing.");
  return true;
}

HRESULT TimeValueTransformer::TransformRow(IRow* row, IRow** converted) noexcept {
  return produce<IValueTransformer>(converted, [&]() -> Ref<IRow> {
    const auto values = hasWork(row) ? query<IRowBuffer>(row) : nullptr;
    // The result is null, without an error, if there is nothing to convert or the row is not a row
    // buffer.
    if (!values) return nullptr;
    const auto table = ask(*row, &IRow::get_Table);
    if (!table) throw Failure(E_INVALIDARG, u"The row belongs to no table.");
    const auto copy = ask(*table, &ITable::CreateRowBuffer);
    // The row may have fewer fields than its table or another order, so the values are copied by
    // this map and not by position. The conversion then works on the copy and leaves the caller's
    // row alone.
    const FieldMap map = mapRowToTable(*ask(*values, &IRowBuffer::get_Fields), *ask(*copy, &IRowBuffer::get_Fields));
    check(FdaCoreUtil::CopyRowBuffer(values.get(), copy.get(), map));
    convertValues(*copy);
    return query<IRow>(copy);
  });
}

HRESULT TimeValueTransformer::TransformRowInPlace(IRow* row) noexcept {
  return attempt<IValueTransformer>([&] {
    auto values = hasWork(row) ? query<IRowBuffer>(row) : nullptr;
    // A wrapping row is replaced by its inner row, so that the converted values are written there.
    // One level is unwrapped.
    if (const auto wrapper = query<IWrappingRow>(values))
      values = query<IRowBuffer>(ask(*wrapper, &IWrappingRow::get_InnerRow));
    if (values) convertValues(*values);
  });
}

Ref<IStringArray> TimeValueTransformer::fieldNames() const {
  // Hands out the caller's own list, not a copy.
  if (fieldList_) return fieldList_;
  Ref<IStringArray> names;
  check(create(CLSID_StringArray, names));
  for (const std::u16string* name : {&timeField_, &endTimeField_})
    if (!name->empty()) check(names->Add(BString(*name)));
  return names;
}

// Lists each field once, because a field that is named twice must not be shifted twice. Omits days without a time and
// times without a day: neither has a meaning in another time zone.
std::vector<int32_t> TimeValueTransformer::findFields(IFields& fields) const {
  const auto find = [&](std::u16string_view name) {
    int32_t index = -1;
    // The test for an empty name is needed because aliasOf returns an empty string when it finds
    // no pair.
    return !name.empty() && hasValue(fields.FindField(BString(name), &index)) ? index : -1;
  };
  std::vector<int32_t> indexes;
  const auto names = fieldNames();
  for (int32_t i = 0, count = ask(*names, &IStringArray::get_Count); i < count; ++i) {
    BString name;
    check(names->get_Element(i, name.out()));
    int32_t index = find(name.view());
    // Aliases are a fallback: a field that carries the requested name itself wins over an alias.
    if (index < 0 && aliases_) index = find(aliasOf(*aliases_, name.view()));
    // Comparing indexes, not names, also catches a field that is listed once by its name and once
    // by its alias. With a shift of one hour, 10:00 would otherwise become 12:00 and not 11:00.
    if (index < 0 || std::ranges::find(indexes, index) != indexes.end()) continue;
    const vornFieldType type = ask(*fieldAt(fields, index), &IField::get_Type);
    if (type != vornFieldTypeDateOnly && type != vornFieldTypeTimeOnly) indexes.push_back(index);
  }
  return indexes;
}

// A value that cannot be read, converted or written stays as it is.
void TimeValueTransformer::convertValues(IRowBuffer& row) {
  if (const auto fields = ask(row, &IRowBuffer::get_Fields); fields != fields_) {
    // The indexes are assigned before `fields_`. If the lookup throws, the old indexes and the old
    // collection still belong together, and the next row with new fields tries again.
    fieldIndexes_ = findFields(*fields);
    fields_ = fields;
  }
  // Leaving here spares a row without matching fields the demand for a writing interface below.
  if (fieldIndexes_.empty()) return;
  const auto own = query<IRowBufferImpl>(&row);
  const auto foreign = query<IRowValueWriter>(&row);
  if (!own && !foreign) throw Failure(E_NOINTERFACE, u"The row accepts no converted values.");
  for (const int32_t index : fieldIndexes_) {
    Variant value, converted;
    if (!hasValue(row.get_Value(index, &value))) continue;
    // S_FALSE is a success code but comes with an empty variant. Writing that would erase a value
    // that merely holds no time, such as a null.
    if (const HRESULT result = TransformValue(&value, &converted); !hasValue(result) || result != S_OK) continue;
    // A failed write is tolerated so that the remaining fields are still converted. A row that
    // offers both interfaces is written through both.
    if (own) tolerate(own->WriteValue(index, &converted));
    if (foreign) tolerate(foreign->WriteValue(index, &converted));
  }
}

HRESULT TimeValueTransformer::TransformValue(const VARIANT* value, VARIANT* converted) noexcept {
  if (!value || !converted) return E_POINTER;
  // VariantInit overwrites without releasing, so the caller must pass a variant that owns nothing.
  // Nor may it be the input variant, which would be emptied before it is read.
  VariantInit(converted);
  if (!canHoldTime(*value)) return S_FALSE;
  // Detaching passes ownership of a string result to the caller.
  return attempt<IValueTransformer>([&] { *converted = convert(*value).detach(); });
}

Variant TimeValueTransformer::convert(const VARIANT& value) {
  if (!converter_ || !time_) throw Failure(CLASS_E_CLASSNOTAVAILABLE, u"The time classes are not available.");
  if (!source_ || !target_) throw Failure(E_INVALIDARG, kNoReference);
  if (value.vt == VT_DATE)
    check(time_->put_Date(value.date));
  else if (value.vt == VT_BSTR)
    check(time_->Parse(value.bstrVal, format_));
  else
    check(time_->Parse(BString(MerivalUtil::GetStringFromVariant(value)), format_));

  Ref<ITimeValue> shifted;
  check(converter_->Convert(time_.get(), source_.get(), target_.get(), shifted.out()));
  // Dates skip the format on the way in and out, so they lose nothing to a format with coarser
  // units.
  if (value.vt == VT_DATE) return Variant::ofDate(ask(*shifted, &ITimeValue::get_Date));
  BString text;
  check(shifted->Format(format_, text.out()));
  // An empty text cannot become a number, so a numeric value is returned unchanged. For a string,
  // the empty text is the result.
  if (text.empty() && value.vt != VT_BSTR) return Variant(value);
  Variant result(text);
  // Restores the input's type, so a VT_I4 yields a VT_I4 again. If the new text does not fit that
  // type, this throws, and convertValues leaves the field as it is.
  check(convertValue(&result, &result, value.vt));
  return result;
}

}  // namespace vorn
