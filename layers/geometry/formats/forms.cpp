/*
 * Converts a geometry to and from a stream and coordinate text, and reads it from the bytes of an
 * XML element. All of these lean on the blob format: streams and byte elements hold a blob, and
 * parsed text is written to one and read back to have it checked. New shapes are built aside or
 * pass readBlob's checks first, so rejected input leaves the old shape in place.
 */
#include "geometry/formats/forms.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include <vorn/geometry_exchange.h>

#include "framework/text/utf8.h"
#include "geometry/formats/blob.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"

namespace vorn::geometry {

HRESULT saveGeometry(const GeometryCore& core, IStream* stream) noexcept {
  RETURN_IF_FAILED(guard([&] {
    std::vector<uint8_t> bytes(blobSize(core.shape));
    writeBlob(core.shape, bytes.data());
    return write(stream, bytes);
  }));
  return write(stream, core.reference);
}

HRESULT loadGeometry(GeometryCore& core, IStream* stream) noexcept {
  return guard([&] {
    std::vector<uint8_t> bytes;
    check(read(stream, bytes));
    Shape shape(core.shape.type);
    readBlob(bytes.data(), bytes.size(), core.shape.type, shape);
    check(read(stream, core.reference));
    // Compared before the move, as the old shape is gone afterwards. The reference is read first,
    // so a failure there keeps the old shape. The |= keeps a flag that was already set.
    core.modified |= !(shape == core.shape);
    core.shape = std::move(shape);
  });
}

bool isByteForm(IXMLSerializeData& data) {
  BString type;
  return hasValue(data.get_TypeName(type.out())) &&
         std::ranges::any_of(kXmlByteTypes, [&](const XmlByteType& each) { return type.view() == each.name; });
}

HRESULT readByteForm(GeometryCore& core, IXMLSerializeData& data) noexcept {
  int32_t index = 0;
  // Find must return exactly S_OK; another success code such as S_FALSE counts as missing too.
  if (data.Find(operator""_bstr<c_bstr_xml_element_Bytes>(), &index) != S_OK)
    return refuse<IXMLSerialize>(E_INVALIDARG, u"The bytes of the shape are missing.");
  Variant array;
  RETURN_IF_FAILED(data.GetByteArray(index, &array.parray));
  array.vt = VT_ARRAY | VT_UI1;
  const auto bytes = elementsOf<uint8_t>(array);
  return attempt<IXMLSerialize>([&] { readBlob(bytes.data(), bytes.size(), core.shape.type, core.shape); });
}

bool wantsReference(IXMLSerializeData& data) {
  VARIANT_BOOL without = VARIANT_FALSE;
  // The reference is wanted unless the flag is present and true.
  return !hasValue(data.GetFlag(operator""_bstr<c_bstr_xml_serialize_NoSpatialReference>(), &without)) || !without;
}

std::u16string coordinatesOf(const Shape& shape) {
  if (shape.isEmpty()) return {};
  std::string text;
  const auto append = [&](double number) {
    // The shortest text that reads back as the same double needs at most 24 characters, so 32 are
    // enough.
    char digits[32];
    text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
  };
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const Range range = shape.part(part);
    if (part) text += "; ";
    for (size_t i = range.begin; i < range.end; ++i) {
      if (i > range.begin) text += ", ";
      append(shape.points[i].X);
      text += ' ';
      append(shape.points[i].Y);
      if (shape.hasZ) append((text += ' ', shape.z[i]));
      if (shape.hasM) append((text += ' ', shape.m[i]));
    }
  }
  return toUtf16(text);
}

void setCoordinates(Shape& shape, std::u16string_view from) {
  const std::string text = toUtf8(from);
  Shape next = shape.emptyLike();
  const char *at = text.data(), *const end = at + text.size();
  const auto skipBlanks = [&] {
    // strchr also finds the terminating null, so the test of c keeps a null character from
    // counting as a blank.
    at = std::find_if_not(at, end, [](char c) { return std::strchr(" \t\r\n", c) && c; });
  };
  const auto number = [&] {
    skipBlanks();
    double value = 0;
    const auto read = std::from_chars(at, end, value);
    if (read.ec != std::errc()) throw Failure(E_INVALIDARG, u"A coordinate is missing or is not a number.");
    at = read.ptr;
    return value;
  };
  skipBlanks();
  while (at != end) {
    // Braces evaluate left to right, so X is read before Y; the arguments of a function call would
    // not guarantee that order.
    const WKSPoint point{number(), number()};
    if (!next.isValidVertex(point)) throw Failure(E_INVALIDARG, u"X and Y must be finite.");
    next.points.push_back(point);
    if (next.hasZ) next.z.push_back(number());
    if (next.hasM) next.m.push_back(number());
    skipBlanks();
    if (at == end) break;
    if (*at == ';')
      next.breaks.push_back(static_cast<uint32_t>(next.points.size()));
    else if (*at != ',')
      throw Failure(E_INVALIDARG, u"Vertices must be separated by commas or semicolons.");
    ++at;
  }
  // A round trip through the blob format validates the shape.
  std::vector<char> bytes(blobSize(next));
  writeBlob(next, bytes.data());
  // A type without parts loses its breaks in the blob, so "1 2; 3 4" goes in with two parts and
  // comes back with one, which the comparison below catches.
  const size_t parts = next.partCount();
  readBlob(bytes.data(), bytes.size(), next.type, next);
  if (next.partCount() != parts) throw Failure(E_INVALIDARG, u"This type of geometry cannot have several parts.");
  shape = std::move(next);
}

}  // namespace vorn::geometry
