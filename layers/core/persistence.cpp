/*
 * Supports saving objects as XML or JSON: translates between values and their names, copies and
 * compares objects, and reads and writes document elements. DocumentPlace works on XML if xml_ is
 * set and on JSON otherwise, so its put and get methods need one of the two. A get reports an
 * absent element through `found` and still returns S_OK, so callers must look at both.
 */
#include "core/persistence.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "framework/text.h"
#include "framework/value_text.h"
#include "interfaces/collections.h"
#include "interfaces/streams.h"
#include "platform/date.h"

namespace vorn {

// If several names share a value, the first in the list wins. An unknown value gives null.
const char16_t* nameOf(NamedValues values, int32_t value) noexcept {
  const auto found = std::ranges::find(values, value, &NamedValue::value);
  return found != values.end() ? found->name : nullptr;
}

bool valueOf(NamedValues values, std::u16string_view name, int32_t& value, LetterCase letterCase) noexcept {
  // The first entry that matches in either way wins, even if a later one has the exact spelling.
  // Without a match `value` keeps its content, so a caller can set a default beforehand.
  const auto found = std::ranges::find_if(values, [&](const NamedValue& each) {
    return name == each.name ||
           (letterCase == LetterCase::Ignored && MerivalUtil::CompareFoldCase(name, each.name) == 0);
  });
  if (found == values.end()) return false;
  value = found->value;
  return true;
}

static bool equalBytes(IUnknown* a, IUnknown* b) noexcept {
  const auto first = query<IByteBufferStream>(a), second = query<IByteBufferStream>(b);
  void *data = nullptr, *otherData = nullptr;
  uint32_t size = 0, otherSize = 0;
  // The order matters: the sizes are valid only after both GetBuffer calls have succeeded. Empty
  // buffers are equal without memcmp, which must not be given null pointers.
  return first && second && succeeded(first->GetBuffer(&data, &size)) &&
         succeeded(second->GetBuffer(&otherData, &otherSize)) && size == otherSize &&
         (size == 0 || std::memcmp(data, otherData, size) == 0);
}

Ref<IUnknown> cloneObject(IUnknown* object) {
  if (const auto cloneable = query<IClone>(object)) return ask(*cloneable, &IClone::Clone);
  // An object without IClone can still be copied if it exposes its bytes; the copy is then a new
  // memory stream with the same content. Null means that the object supports neither way.
  const auto bytes = query<IByteBufferStream>(object);
  if (!bytes) return nullptr;
  void* data = nullptr;
  uint32_t size = 0;
  Ref<IByteBufferStream> stream;
  check(bytes->GetBuffer(&data, &size));
  check(create(CLSID_MemoryStream, stream));
  check(stream->ImportFromMemory(data, size));
  return stream;
}

HRESULT compareObjects(IUnknown* a, IUnknown* b, bool& equal) noexcept {
  equal = a == b;
  // With a null on either side, identity has already decided: two nulls are equal, a null and an
  // object are not.
  if (!a || !b) return S_OK;
  const auto first = query<IClone>(a), second = query<IClone>(b);
  VARIANT_BOOL same = VARIANT_FALSE;
  if (first && second) RETURN_IF_FAILED(first->IsEqual(second.get(), &same));
  // The first object chooses the method. If it has IClone and the second does not, `same` is still
  // false and they differ. If the first has no IClone, the bytes are compared.
  equal = first ? same == VARIANT_TRUE : equalBytes(a, b);
  return S_OK;
}

bool equalObjects(IUnknown* a, IUnknown* b) noexcept {
  bool equal = false;
  return succeeded(compareObjects(a, b, equal)) && equal;
}

bool equalValues(const VARIANT& a, const VARIANT& b) noexcept {
  // Values of different types are never equal, so the integer 5 differs from the double 5.0.
  if (a.vt != b.vt) return false;
  if (a.vt == VT_EMPTY || a.vt == VT_NULL) return true;
  if (a.vt == VT_BSTR) return view(a.bstrVal) == view(b.bstrVal);
  if (a.vt == VT_UNKNOWN || a.vt == VT_DISPATCH) return a.punkVal == b.punkVal || equalObjects(a.punkVal, b.punkVal);
  if (a.vt == (VT_ARRAY | VT_UI1)) {
    // A missing array counts as an empty one, and its data is then not touched.
    const uint32_t sizes[] = {a.parray ? a.parray->count : 0, b.parray ? b.parray->count : 0};
    return sizes[0] == sizes[1] && (sizes[0] == 0 || std::memcmp(a.parray->data, b.parray->data, sizes[0]) == 0);
  }
  // VarCmp returns 0 for less, 1 for equal and 2 for greater. Testing for success would accept all
  // three.
  constexpr HRESULT kEqual = 1;
  return VarCmp(&a, &b, 0x400, 0) == kEqual;
}

int32_t DocumentPlace::documentVersion() const noexcept {
  int32_t version = kNewestDocumentVersion;
  if (xml_ && !newest_)
    static_cast<void>(guard(
        [&] { version = XmlNamespaceUtil::MapNamespaceToVersion(XmlNamespaceUtil::GetDocumentNamespace(xml_)); }));
  return version;
}

bool DocumentPlace::hasProperty(const char16_t* name) const noexcept {
  Ref<IPropertySet> properties = options_;
  // A document in XML is asked for its own properties; options_ serves for JSON.
  if (xml_) static_cast<void>(xml_->get_Properties(properties.out()));
  Variant value;
  // Only presence counts, so a property whose value is false is still reported as there.
  return properties && succeeded(properties->GetProperty(BString(name), value.out()));
}

HRESULT DocumentPlace::put(const ElementName& name, std::u16string_view value) const noexcept {
  // A view without data means "no value" and becomes a JSON null, while u"" has data and is
  // written as an empty string. XML makes no such distinction here.
  if (json_ && !value.data()) return json_->PutNull(name.json);
  const BString text(value);
  return xml_ ? xml_->AddString(name.xml, text) : json_->PutString(name.json, text);
}
HRESULT DocumentPlace::put(const ElementName& name, bool value) const noexcept {
  return xml_ ? xml_->AddBoolean(name.xml, flag(value)) : json_->PutBoolean(name.json, flag(value));
}
HRESULT DocumentPlace::put(const ElementName& name, int32_t value) const noexcept {
  return xml_ ? xml_->AddInteger(name.xml, value) : json_->PutLong(name.json, value);
}
HRESULT DocumentPlace::put(const ElementName& name, double value) const noexcept {
  return xml_ ? xml_->AddDouble(name.xml, value) : json_->PutDouble(name.json, value);
}
HRESULT DocumentPlace::put(const ElementName& name, const VARIANT& value) const noexcept {
  return xml_ ? xml_->AddVariant(name.xml, &value) : json_->PutVariant(name.json, &value);
}
HRESULT DocumentPlace::put(const ElementName& name, IUnknown* object) const noexcept {
  if (xml_) return xml_->AddObject(name.xml, object);
  if (!object) return json_->PutNull(name.json);
  // Tried before the array form, so an object that implements both interfaces is written as a JSON
  // object.
  if (const auto members = query<IJSONObjectSerialize>(object))
    return json_->PutSerializable(name.json, options_, members.get());
  if (const auto elements = query<IJSONArraySerialize>(object))
    return json_->PutSerializableArray(name.json, options_, elements.get());
  return E_NOINTERFACE;
}

HRESULT DocumentPlace::find(const ElementName& name, int32_t& index, bool& found) const noexcept {
  const HRESULT result = xml_->Find(name.xml, &index);
  // Only S_OK counts as found. Any other result, a failure included, is reported as an absent
  // element.
  found = result == S_OK;
  return S_OK;
}

// An absent child leaves the value of a document in XML as it was.
template <class Value, class FromXml, class FromJson>
HRESULT DocumentPlace::read(const ElementName& name, Value& value, bool& found, FromXml fromXml,
                            FromJson fromJson) const noexcept {
  // Fills a BString or Variant through out() and a plain number through its address. As a lambda
  // it runs only when called, so for an absent XML element the value is not touched.
  const auto out = [&] {
    if constexpr (requires { value.out(); })
      return value.out();
    else
      return &value;
  };
  if (xml_) {
    int32_t index = 0;
    RETURN_IF_FAILED(find(name, index, found));
    return found ? (xml_->*fromXml)(index, out()) : S_OK;
  }
  VARIANT_BOOL there = VARIANT_FALSE;
  // JSON looks up and reads in one call, so the value is handed over before it is known whether
  // the member exists.
  RETURN_IF_FAILED((json_->*fromJson)(name.json, out(), &there));
  found = there;
  return S_OK;
}
HRESULT DocumentPlace::get(const ElementName& name, BString& value, bool& found) const noexcept {
  return read(name, value, found, &IXMLSerializeData::GetString, &IJSONObject::TryGetAsString);
}
HRESULT DocumentPlace::get(const ElementName& name, bool& value, bool& found) const noexcept {
  // VARIANT_BOOL is a 16-bit type and cannot be read into a bool directly. Copying it only if
  // found keeps the caller's default, in JSON as well as in XML.
  VARIANT_BOOL isSet = VARIANT_FALSE;
  RETURN_IF_FAILED(read(name, isSet, found, &IXMLSerializeData::GetBoolean, &IJSONObject::TryGetAsBoolean));
  if (found) value = isSet;
  return S_OK;
}
HRESULT DocumentPlace::get(const ElementName& name, int32_t& value, bool& found) const noexcept {
  return read(name, value, found, &IXMLSerializeData::GetInteger, &IJSONObject::TryGetAsLong);
}
HRESULT DocumentPlace::get(const ElementName& name, double& value, bool& found) const noexcept {
  return read(name, value, found, &IXMLSerializeData::GetDouble, &IJSONObject::TryGetAsDouble);
}
HRESULT DocumentPlace::get(const ElementName& name, Variant& value, bool& found) const noexcept {
  return read(name, value, found, &IXMLSerializeData::GetVariant, &IJSONObject::TryGetAsVariant);
}
HRESULT DocumentPlace::get(const ElementName& name, const char16_t* typeName, Ref<IUnknown>& object,
                           bool& found) const noexcept {
  const BString type(typeName);
  if (xml_) {
    int32_t index = 0;
    RETURN_IF_FAILED(find(name, index, found));
    return found ? xml_->GetObject(index, BString(c_xml_ns_vorn), type, object.out()) : S_OK;
  }
  VARIANT_BOOL there = VARIANT_FALSE;
  RETURN_IF_FAILED(json_->TryGetSerializable(name.json, options_, type, object.out(), &there));
  found = there && object;  // a JSON null stands for "none"
  return S_OK;
}

void dateFromJson(Variant& value) noexcept {
  withNumber(value, [&](auto number) {
    constexpr double kBeyondAnyDate = 1e15;
    // Converting a double beyond the range of int64_t is undefined, and this limit lies far below
    // that range. A larger number, or NaN, for which the comparison is false, stays in `value` as
    // it was.
    if (std::abs(static_cast<double>(number)) < kBeyondAnyDate)
      value = Variant::ofDate(fromUnixTime(static_cast<int64_t>(number)));
  });
}

}  // namespace vorn
