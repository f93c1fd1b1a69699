// Conversion between JSON values and the types that interfaces use.
#include <algorithm>
#include <cmath>

#include "framework/documents/document.h"
#include "framework/documents/document_error.h"
#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/nesting.h"

namespace vorn {
namespace {

// Converts through the shortest decimal form, so that 0.1f becomes 0.1, not 0.10000000149011612.
double widened(float value) {
  std::string text;
  appendValue(text, value);
  double result = value;
  static_cast<void>(readValue(text, result));
  return result;
}

int64_t millisecondsSince1970(double date) {
  constexpr double kDays1970 = 25569, kMillisecondsADay = 86400000;
  // Counts from day 25569, so 25569.5 elapsed days give 0.5 * 86400000 = 43200000. On day 0 the
  // next step caps the result at -2209075200001, the last millisecond before midnight.
  double milliseconds = std::round((daysPassed(date) - kDays1970) * kMillisecondsADay);
  // Day 0 holds times of day, which may not round up to midnight: it would come back as the beginning of the day.
  if (std::abs(date) < 1) milliseconds = std::min(milliseconds, (1 - kDays1970) * kMillisecondsADay - 1);
  // The negated test also catches NaN, for which `<` is false. The bound lies below the int64_t
  // maximum of about 9.22e18, so the cast is defined.
  if (!(std::abs(milliseconds) < 1e18)) throw Failure(DISP_E_OVERFLOW);
  return static_cast<int64_t>(milliseconds);
}

// A tree of our own is kept by reference instead of being serialized again. Other objects
// serialize themselves without options, and one that supports both interfaces becomes a JSON
// object, because that interface is queried first.
JsonValue objectValue(IUnknown* object) {
  if (!object) return {};
  if (auto own = query<IJSONTreeObject>(object)) return own;
  if (auto own = query<IJSONTreeArray>(object)) return own;
  if (const auto serializable = query<IJSONObjectSerialize>(object)) return jsonValue(nullptr, serializable.get());
  if (const auto serializable = query<IJSONArraySerialize>(object)) return jsonValue(nullptr, serializable.get());
  throw Failure(E_NOINTERFACE, u"The object has no JSON form.");
}

}  // namespace

void write(JsonText& text, const JsonValue& value) {
  std::visit(
      [&]<class T>(const T& held) {
        // The branch is chosen at compile time. Only the two Ref types have held->write; booleans,
        // numbers and strings go to JsonText::value, which turns a NaN or infinite double into
        // null.
        if constexpr (std::is_same_v<T, std::monostate>)
          text.null();
        else if constexpr (requires { held->write(text); })
          held->write(text);
        else
          text.value(held);
      },
      value);
}

JsonValue jsonValue(const VARIANT& value) {
  JsonValue result;
  // Receives a number in its own C++ type. An integer becomes a double only if int64_t cannot hold
  // it, as with the unsigned value 2^63, and may then lose its low digits.
  const auto take = [&]<class T>(T number) {
    if constexpr (std::is_same_v<T, float>)
      result = widened(number);
    else if constexpr (std::is_same_v<T, double>)
      result = number;
    else if (std::in_range<int64_t>(number))
      result = static_cast<int64_t>(number);
    else
      result = static_cast<double>(number);
  };
  if (withNumber(value, take)) return result;
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return {};
    case VT_BOOL:
      return value.boolVal != VARIANT_FALSE;
    case VT_DATE:
      return millisecondsSince1970(value.date);
    case VT_BSTR:
      return toUtf8(view(value.bstrVal));
    case VT_UNKNOWN:
    case VT_DISPATCH:
      // IDispatch derives from IUnknown and both pointers share the union, so punkVal serves for
      // VT_DISPATCH too.
      return objectValue(value.punkVal);
    default: {
      // Types without a case of their own become a JSON string with the text from appendValue.
      std::string bytes;
      appendValue(bytes, value);
      return bytes;
    }
  }
}

JsonValue jsonValue(IPropertySet* options, IJSONObjectSerialize* object) {
  if (!object) return {};
  // Must live until the callback below returns, because the object may convert further objects
  // through these same functions.
  const Nesting nesting;
  check(nesting.check());
  const auto json = newJsonObject();
  check(object->SerializeJSONObject(options, json.get()));
  return json;
}

JsonValue jsonValue(IPropertySet* options, IJSONArraySerialize* object) {
  if (!object) return {};
  const Nesting nesting;
  check(nesting.check());
  const auto json = newJsonArray();
  check(object->ToJSON(options, json.get()));
  return json;
}

HRESULT get(const JsonValue& value, VARIANT_BOOL* out) noexcept {
  const bool* held = std::get_if<bool>(&value);
  return held ? answer(out, *held) : DISP_E_TYPEMISMATCH;
}

// Accepts a double that is a whole number: 3.0 gives 3, while 3.5 and NaN differ from their
// truncation and give DISP_E_TYPEMISMATCH. Infinity equals its truncation, so the range test turns
// it into DISP_E_OVERFLOW.
HRESULT get(const JsonValue& value, int64_t* out) noexcept {
  if (const int64_t* held = std::get_if<int64_t>(&value)) return answer(out, *held);
  const double* held = std::get_if<double>(&value);
  if (!held || *held != std::trunc(*held)) return DISP_E_TYPEMISMATCH;
  return std::abs(*held) < 0x1p63 ? answer(out, *held) : DISP_E_OVERFLOW;
}

HRESULT get(const JsonValue& value, int32_t* out) noexcept {
  // Going through int64_t keeps the two errors apart: 2.5 is a type mismatch, 3000000000 an
  // overflow.
  int64_t wide = 0;
  RETURN_IF_FAILED(get(value, &wide));
  return std::in_range<int32_t>(wide) ? answer(out, wide) : DISP_E_OVERFLOW;
}

HRESULT get(const JsonValue& value, double* out) noexcept {
  // Integers beyond 2^53 may be rounded: 9007199254740993 becomes 9007199254740992.
  if (const int64_t* held = std::get_if<int64_t>(&value)) return answer(out, *held);
  const double* held = std::get_if<double>(&value);
  return held ? answer(out, *held) : DISP_E_TYPEMISMATCH;
}

HRESULT get(const JsonValue& value, BSTR* out) noexcept {
  const std::string* held = std::get_if<std::string>(&value);
  return held ? answer(out, std::string_view(*held)) : DISP_E_TYPEMISMATCH;
}

HRESULT get(const JsonValue& value, IJSONObject** out) noexcept {
  // Null succeeds with a null pointer, so callers must test the pointer as well as the result.
  if (isNull(value)) return answer(out, Ref<IJSONObject>());
  const auto* held = std::get_if<Ref<IJSONTreeObject>>(&value);
  return held ? answer(out, *held) : DISP_E_TYPEMISMATCH;
}

HRESULT get(const JsonValue& value, IJSONArray** out) noexcept {
  if (isNull(value)) return answer(out, Ref<IJSONArray>());
  const auto* held = std::get_if<Ref<IJSONTreeArray>>(&value);
  return held ? answer(out, *held) : DISP_E_TYPEMISMATCH;
}

HRESULT get(const JsonValue& value, VARIANT* out) noexcept {
  return guard([&] {
    // The result is complete before *out is assigned, so a failed conversion leaves *out alone.
    // detach then passes ownership to the caller.
    Variant result = std::visit(
        [&]<class T>(const T& held) -> Variant {
          // The width of an integer depends on its value: 5 becomes a 32-bit variant, 3000000000 a
          // 64-bit one.
          if constexpr (std::is_same_v<T, std::monostate>)
            return Variant::null();
          else if constexpr (std::is_same_v<T, int64_t>)
            return std::in_range<int32_t>(held) ? Variant(static_cast<int32_t>(held)) : Variant(held);
          else if constexpr (std::is_same_v<T, std::string>) {
            BString text;
            check(answer(text.out(), std::string_view(held)));
            return text;
          } else
            return Variant(held);
        },
        value);
    *out = result.detach();
  });
}

HRESULT readJson(const JsonValue& value, IPropertySet* options, IUnknown* object) noexcept {
  if (const auto* members = std::get_if<Ref<IJSONTreeObject>>(&value))
    if (const auto reader = query<IJSONObjectSerialize>(object))
      return reader->DeserializeJSONObject(options, members->get());
  if (const auto* elements = std::get_if<Ref<IJSONTreeArray>>(&value))
    if (const auto reader = query<IJSONArraySerialize>(object)) return reader->FromJSON(options, elements->get());
  return explain(DISP_E_TYPEMISMATCH, IJSONObject::iid, "JSON: an object can't be read from a value of this kind.");
}

HRESULT get(const JsonValue& value, IPropertySet* options, std::u16string_view typeName, IUnknown** out) noexcept {
  *out = nullptr;
  // Null is answered before the type name is looked up, so an unknown name gives no error here.
  if (isNull(value)) return S_OK;
  Guid clsid;
  if (!findXmlType(typeName, clsid)) return REGDB_E_CLASSNOTREG;
  Ref<IUnknown> object;
  RETURN_IF_FAILED(create(clsid, object));
  // *out is still null at this point. On failure the caller gets no object, and `object` releases
  // the half-read one.
  RETURN_IF_FAILED(readJson(value, options, object.get()));
  *out = object.detach();
  return S_OK;
}

}  // namespace vorn
