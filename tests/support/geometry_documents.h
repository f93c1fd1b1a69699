// Converts geometries to and from JSON, and builds their byte form for XML documents.
#pragma once

#include <algorithm>
#include <string>

#include <vorn/geometry_exchange.h>

#include "framework/documents/document.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/values/variant.h"
#include "support/class_samples.h"

namespace vorn {

// Throws if the geometry cannot be written as JSON.
inline std::u16string geometryToJson(IGeometry* geometry) {
  const auto json = made<IJSONObject>(CLSID_JSONObject);
  check(made<IJSONConverterGeometry>(CLSID_GeometryJSONConverter)->WriteGeometry(geometry, json.get()));
  return ask(*json, &IJSONObject::ToText).str();
}

// Returns the parser's error without touching `geometry` if the text is not valid JSON. Otherwise
// the result is that of the reader for `type`; every type without a case of its own is read as an
// envelope.
inline HRESULT geometryFromJson(std::u16string_view text, vornGeometryType type, Ref<IGeometry>& geometry) {
  const auto converter = made<IJSONConverterGeometry>(CLSID_GeometryJSONConverter);
  const auto json = made<IJSONObject>(CLSID_JSONObject);
  RETURN_IF_FAILED(json->Parse(BString(text)));
  switch (type) {
    case vornGeometryPoint:
      return converter->ReadPoint(json.get(), geometry.out());
    case vornGeometryMultipoint:
      return converter->ReadMultipoint(json.get(), 0, nullptr, geometry.out());
    case vornGeometryPolyline:
      return converter->ReadPolyline(json.get(), 0, nullptr, geometry.out());
    case vornGeometryPolygon:
      return converter->ReadPolygon(json.get(), 0, nullptr, geometry.out());
    default:
      // ReadEnvelope returns an IEnvelope, so the geometry has to be queried from it. The result
      // is stored first, so that the caller still gets the reader's own answer.
      Ref<IEnvelope> envelope;
      const HRESULT result = converter->ReadEnvelope(json.get(), envelope.out());
      geometry = query<IGeometry>(envelope);
      return result;
  }
}

// Declares both prefixes on the element itself, so that the value can be parsed alone. Neither
// argument is escaped: `content` must already be well-formed XML. A type of u"Sample" gives the
// attribute xsi:type='t:Sample'.
inline std::string xmlValue(std::u16string_view type, const std::string& content) {
  return "<Value xmlns:t='" + toUtf8(c_xml_ns_vorn) + "' xmlns:xsi='" + toUtf8(c_xml_ns_xsi) +
         "' xsi:type='t:" + toUtf8(type) + "'>" + content + "</Value>";
}

// Goes through a byte array, so that appendValue chooses the text form of the bytes, as it does
// for other values.
inline std::string byteFormOf(std::u16string_view type, std::string_view bytes) {
  const Variant array = makeArray(VT_UI1, bytes.size());
  std::ranges::copy(bytes, elementsOf<char>(array).begin());
  std::string text;
  appendValue(text, array);
  return xmlValue(type, "<Bytes>" + text + "</Bytes>");
}

}  // namespace vorn
