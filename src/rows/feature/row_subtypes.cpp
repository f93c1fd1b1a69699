/*
 * Reads and writes a row's subtype code through its table's IClassSubtypes, and fills the row's
 * fields with default values. Reading and writing the code both start in findSubtypeField, because
 * the class counts its fields in its own order and the row may hold them at other indexes. A class
 * without a subtype field is treated as having the one code 0. InitDefaultValues reads the code
 * first, since the defaults that the class gives depend on it.
 */
#include "rows/feature/row_subtypes.h"

#include "core/errors.h"
#include "core/schema/field_in_row.h"
#include "core/workspace/workspaces.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

constexpr std::u16string_view kNoSubtypes = u"The table lacks IClassSubtypes.";

}  // namespace

HRESULT RowSubtypes::findSubtypeField(IClassSubtypes& subtypes, int32_t& field) noexcept {
  return guard([&] {
    const int32_t ofClass = ask(subtypes, &IClassSubtypes::get_SubtypeFieldIndex);
    field = ofClass < 0 ? -1 : indexInRow(*row(), *ask(*record().owner(), &ITable::get_Fields), ofClass);
    // With 4 from the class and no such field in the row this throws, while -1 from the class ends
    // in S_FALSE. Callers can thus tell a row that lacks the field from a class without subtypes.
    if (ofClass >= 0 && field < 0) throw Failure(error::FieldNotFound, record().rowText());
    return field < 0 ? S_FALSE : S_OK;
  });
}

HRESULT RowSubtypes::get_SubtypeCode(int32_t* code) noexcept {
  RETURN_IF_FAILED(answer(code, -1));
  const auto subtypes = query<IClassSubtypes>(record().owner());
  if (!subtypes) return refuse<IRowSubtypes>(E_INVALIDARG, kNoSubtypes);
  int32_t field = -1;
  RETURN_IF_FAILED(findSubtypeField(*subtypes, field));
  if (field == -1) {
    *code = 0;
    return S_FALSE;
  }
  Variant value;
  RETURN_IF_FAILED(row()->get_Value(field, &value));
  if (const auto number = wholeNumberOf(value)) return answer(code, *number);
  // Null has an error of its own because InitDefaultValues tolerates it, unlike other bad codes.
  return refuse<IClassSubtypes>(value.vt == VT_NULL ? error::SubtypeCodeNull : error::SubtypeCodeNotInteger,
                                record().rowText());
}

HRESULT RowSubtypes::put_SubtypeCode(int32_t code) noexcept {
  const auto subtypes = query<IClassSubtypes>(record().owner());
  if (!subtypes) return refuse<IRowSubtypes>(E_INVALIDARG, kNoSubtypes);
  int32_t field = -1;
  RETURN_IF_FAILED(findSubtypeField(*subtypes, field));
  BString name;
  // Without a subtype field only 0 is accepted, and nothing is written for it.
  const bool isKnown = field == -1 ? code == 0 : subtypes->get_SubtypeName(code, name.out()) == S_OK;
  if (!isKnown) return refuse<IRowSubtypes>(E_FAIL, u"The class has no such subtype.");
  if (field == -1) return S_OK;
  const Variant value(code);
  return row()->put_Value(field, &value);
}

HRESULT RowSubtypes::InitDefaultValues() noexcept {
  if (!record().fields()) return E_FAIL;
  const auto subtypes = query<IClassSubtypes>(record().owner());
  int32_t code = 0, subtypeField = -1;
  const HRESULT found = get_SubtypeCode(&code);
  if (failed(found)) {
    // A row of a utility network gets the fields' own defaults even if its subtype code is invalid.
    const bool isInUtilityNetwork = MerivalUtil::IsUtilityNetworkClass(record().owner().get());
    if (!isInUtilityNetwork && found != error::SubtypeCodeNull) return found;
    SetErrorInfo(0, nullptr);  // the failure is handled here
    if (!isInUtilityNetwork) return S_FALSE;
  }
  if (subtypes) RETURN_IF_FAILED(findSubtypeField(*subtypes, subtypeField));

  return guard([&] {
    for (int32_t index = 0; index < record().fieldCount(); ++index) {
      // The code that selects the defaults must not be replaced by one of them.
      if (index == subtypeField) continue;
      Ref<IField> field;
      check(record().findField(index, field));
      const BString name = ask(*field, &IField::get_Name);
      Variant value;
      const auto given = [&](HRESULT result) { return hasValue(result) && result == S_OK && !value.isNull(); };
      // The class's default for this subtype comes first, then the field's own. Testing `found`
      // first also keeps a null `subtypes` from being used.
      if (!(found == S_OK && given(subtypes->get_DefaultValue(code, name, value.out()))) &&
          !given(field->get_DefaultValue(value.out())))
        continue;
      // put_Value refuses fields that are not editable, so their defaults go through WriteValue.
      const bool isEditable = ask(*field, &IField::get_Editable);
      check(isEditable ? row()->put_Value(index, &value) : entry<ValueAccess>().WriteValue(index, &value));
    }
  });
}

}  // namespace vorn
