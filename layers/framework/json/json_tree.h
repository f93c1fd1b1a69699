// JSON documents in memory. Objects keep their members in insertion order.
//
// Strings are stored in UTF-8, the encoding in which they are parsed and written.
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>
#include <variant>

#include <vorn/ref.h>
#include <vorn/serialize.h>

#include "framework/json/json_text.h"

namespace vorn {

struct IJSONElementHandler;
struct IJSONTreeObject;
struct IJSONTreeArray;

using JsonValue = std::variant<std::monostate, bool, int64_t, double, std::string, Ref<IJSONTreeObject>,
                               Ref<IJSONTreeArray>>;  // monostate is JSON's null
inline bool isNull(const JsonValue& value) noexcept { return value.index() == 0; }

// Internal extensions of IJSONObject and IJSONArray. Their methods may throw.
struct IJSONTreeObject : IJSONObject {
  static constexpr Guid iid{"3F6C2A51-90D4-4C0B-9E3D-7A1B5C8E2F01"};
  virtual void put(std::string name, JsonValue value) = 0;  // replaces a member of the same name
  virtual void write(JsonText& text) const = 0;
};
struct IJSONTreeArray : IJSONArray {
  static constexpr Guid iid{"3F6C2A51-90D4-4C0B-9E3D-7A1B5C8E2F02"};
  virtual void add(JsonValue value) = 0;
  virtual void write(JsonText& text) const = 0;
};
Ref<IJSONTreeObject> newJsonObject();
Ref<IJSONTreeArray> newJsonArray();

void write(JsonText& text, const JsonValue& value);
template <class Tree>
std::string jsonText(const Tree& tree) {
  JsonText text;
  tree.write(text);
  return text.str();
}
// A syntax error gives E_INVALIDARG, with the line and column in the error information.
HRESULT parseJson(std::u16string_view text, JsonValue& value) noexcept;
// The same for UTF-8 that is read as it is needed. `handler` may be null.
HRESULT parseJson(std::streambuf& source, IJSONElementHandler* handler, JsonValue& value) noexcept;

// These throw if the value has no JSON form.
JsonValue jsonValue(const VARIANT& value);
JsonValue jsonValue(IPropertySet* options, IJSONObjectSerialize* object);
JsonValue jsonValue(IPropertySet* options, IJSONArraySerialize* object);

// These return DISP_E_TYPEMISMATCH for a value of another type, and DISP_E_OVERFLOW for an integer out of
// range.
HRESULT get(const JsonValue& value, VARIANT_BOOL* out) noexcept;
HRESULT get(const JsonValue& value, int32_t* out) noexcept;
HRESULT get(const JsonValue& value, int64_t* out) noexcept;
HRESULT get(const JsonValue& value, double* out) noexcept;
HRESULT get(const JsonValue& value, BSTR* out) noexcept;
HRESULT get(const JsonValue& value, VARIANT* out) noexcept;
HRESULT get(const JsonValue& value, IJSONObject** out) noexcept;
HRESULT get(const JsonValue& value, IJSONArray** out) noexcept;
// Deserializes `object` from the value. A JSON object needs IJSONObjectSerialize and a JSON array needs
// IJSONArraySerialize; any other combination gives DISP_E_TYPEMISMATCH.
HRESULT readJson(const JsonValue& value, IPropertySet* options, IUnknown* object) noexcept;
// Creates an object of the named type and deserializes it from the value. JSON's null gives null.
HRESULT get(const JsonValue& value, IPropertySet* options, std::u16string_view typeName, IUnknown** out) noexcept;

// Reads an optional value. If it is absent, `found` is false and `out` is unchanged. JSON's null counts as
// absent unless T is VARIANT or IJSONObject*.
template <class T>
HRESULT tryGet(const JsonValue* value, T* out, VARIANT_BOOL* found) noexcept {
  if (!out || !found) return E_POINTER;
  *found = VARIANT_FALSE;
  constexpr bool hasNull = std::is_same_v<T, VARIANT> || std::is_same_v<T, IJSONObject*>;
  if (!value || (!hasNull && isNull(*value))) return S_OK;
  const HRESULT result = get(*value, out);
  *found = flag(succeeded(result));
  return result;
}

}  // namespace vorn
