/*
 * Moves one named value at a time between an object and an XML or JSON document. The choice hangs
 * on `xml_`: when it is set, the XML calls run with the XML name, otherwise the JSON calls run
 * with the JSON name. Neither name is checked here, so callers ask `holds` first, as DocumentForm
 * does. Plain values are fetched through `read`, while objects have a path of their own. An absent
 * child gives S_OK, so callers must look at `found` before they use the value.
 */
#include "core/persistence/document_form.h"

#include <cmath>

#include <vorn/collections.h>
#include <vorn/streams.h>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/values/date.h"
#include "platform/values/text_literal.h"

namespace vorn {

// Starts from the newest version and lowers it only for XML that wasn't marked by `newest()`. When
// the namespace can't be mapped, the failure is dropped and the newest version stands.
int32_t DocumentPlace::documentVersion() const noexcept {
  int32_t version = kNewestDocumentVersion;
  if (xml_ && !newest_)
    static_cast<void>(guard(
        [&] { version = XmlNamespaceUtil::MapNamespaceToVersion(XmlNamespaceUtil::GetDocumentNamespace(xml_)); }));
  return version;
}

// XML brings its own property set, JSON uses the options it was given. Without a set the answer is
// false, and the property is not asked for.
bool DocumentPlace::hasProperty(const char16_t* name) const {
  Ref<IPropertySet> properties = options_;
  if (xml_) static_cast<void>(xml_->get_Properties(properties.out()));
  Variant value;
  return properties && hasValue(properties->GetProperty(BString(name), value.out()));
}

HRESULT DocumentPlace::put(const ElementName& name, std::u16string_view value) const noexcept {
  // Only a view without data becomes null: a default view, as for an enumeration value without a
  // name, does, while u"" is written as an empty string.
  if (json_ && !value.data()) return json_->PutNull(name.json);
  const BString text = BString::tryCopy(value);
  if (!text) return E_OUTOFMEMORY;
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
  // A stream of bytes is exported to a variant first, which then goes through `put` again.
  if (const auto blob = objectIn<IByteArrayStream>(value))
    return guard([&] { return put(name, ask(*blob, &IByteArrayStream::ExportToVariant)); });
  // JSON has no literals for infinity and NaN, so they are written as text.
  if (json_ && !isFinite(value))
    return guard([&] {
      std::string text;
      appendValue(text, value);
      return put(name, toUtf16(text));
    });
  return xml_ ? xml_->AddVariant(name.xml, &value) : json_->PutVariant(name.json, &value);
}
HRESULT DocumentPlace::put(const ElementName& name, IUnknown* object) const noexcept {
  if (xml_) return xml_->AddObject(name.xml, object);
  if (!object) return json_->PutNull(name.json);
  // Members are tried before array elements, so an object that offers both interfaces is written
  // as a JSON object.
  if (const auto members = query<IJSONObjectSerialize>(object))
    return json_->PutSerializable(name.json, options_, members.get());
  if (const auto elements = query<IJSONArraySerialize>(object))
    return json_->PutSerializableArray(name.json, options_, elements.get());
  return E_NOINTERFACE;
}

// In XML, a missing child leaves `value` unchanged.
template <class Value, class FromXml, class FromJson>
HRESULT DocumentPlace::read(const ElementName& name, Value& value, bool& found, FromXml fromXml,
                            FromJson fromJson) const noexcept {
  const auto out = [&] {
    if constexpr (requires { value.out(); })
      return value.out();
    else
      return &value;
  };
  if (xml_) {
    int32_t index = 0;
    // Anything but S_OK counts as absent, a failed search too.
    found = xml_->Find(name.xml, &index) == S_OK;
    return found ? (xml_->*fromXml)(index, out()) : S_OK;
  }
  VARIANT_BOOL isPresent = VARIANT_FALSE;
  RETURN_IF_FAILED((json_->*fromJson)(name.json, out(), &isPresent));
  found = isPresent;
  return S_OK;
}
HRESULT DocumentPlace::get(const ElementName& name, BString& value, bool& found) const noexcept {
  return read(name, value, found, &IXMLSerializeData::GetString, &IJSONObject::TryGetAsString);
}
HRESULT DocumentPlace::get(const ElementName& name, bool& value, bool& found) const noexcept {
  // VARIANT_BOOL is wider than bool, so the call needs a variable of its own; `value` changes only
  // when the child is found.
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
  return guard([&] {
    const BString type(typeName);
    if (xml_) {
      int32_t index = 0;
      // Here `found` goes by the child alone, so a child that yields no object still reaches the
      // taker, as null.
      found = xml_->Find(name.xml, &index) == S_OK;
      return found ? xml_->GetObject(index, operator""_bstr<c_xml_ns_vorn>(), type, object.out()) : S_OK;
    }
    VARIANT_BOOL isPresent = VARIANT_FALSE;
    RETURN_IF_FAILED(json_->TryGetSerializable(name.json, options_, type, object.out(), &isPresent));
    found = isPresent && object;  // a JSON null counts as a missing child
    return S_OK;
  });
}

void dateFromJson(Variant& value) noexcept {
  withNumber(value, [&](auto number) {
    // Keeps the cast to int64_t in range, and NaN fails the comparison too; such values stay
    // numbers. Fractions are cut off: 1500.7 becomes 1500, one and a half seconds into 1970.
    constexpr double kBeyondAnyDate = 1e15;
    if (std::abs(static_cast<double>(number)) < kBeyondAnyDate)
      value = Variant::ofDate(fromUnixTime(static_cast<int64_t>(number)));
  });
}

}  // namespace vorn
