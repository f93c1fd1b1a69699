/*
 * Turns one JSON value at a time into the type that its field stores. `read` sorts by the kind of
 * the JSON value and passes it to fromNumber, fromString or fromObject, which then go by the field
 * type. With an empty Variant these say that a value does not fit, and `read` turns that into the
 * exception. Null bypasses all of this.
 */
#include "records/serializers/json_values.h"

#include <cmath>
#include <utility>

#include <vorn/rasters.h>
#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "core/schema/field_types.h"
#include "framework/text/binary_text.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"
#include "records/values/value_exchange.h"

namespace vorn {
namespace {

// Accepts a double that has no fraction: 3.0 gives 3, while 3.5 gives an empty Variant. The
// target's range counts too, so 40000 does not fit int16_t, which ends at 32767.
template <class T>
Variant wholeNumberAs(const Variant& number) {
  std::optional<int64_t> whole = wholeNumberOf(number);
  // Above 2^53 a double no longer represents every integer, so the number may already have been
  // rounded. The bound also keeps the cast to int64_t within range.
  if (!whole && number.dblVal == std::trunc(number.dblVal) && std::abs(number.dblVal) <= 0x1p53)
    whole = static_cast<int64_t>(number.dblVal);
  return whole && std::in_range<T>(*whole) ? Variant(static_cast<T>(*whole)) : Variant();
}

Variant fromBase64(std::u16string_view text, vornFieldType type) {
  Variant bytes;
  if (!hasValue(TypeMapperBase::ToBinary(text, bytes.parray))) return {};
  bytes.vt = VT_ARRAY | VT_UI1;
  if (type == vornFieldTypeBlob) byteArrayToBlob(bytes);
  // XML keeps the plain byte array and a blob has been converted in place, so only a raster goes
  // on.
  if (type != vornFieldTypeRaster) return bytes;
  Ref<IRasterValue> raster;
  check(create(CLSID_RasterValue, raster));
  const auto content = elementsOf<uint8_t>(bytes);
  check(raster->SetBytes(content.data(), content.size()));
  return raster;
}

}  // namespace

JsonValueReader::JsonValueReader(IField& field, IJSONConverterGeometry& converter)
    : converter_(converter),
      name_(ask(field, &IField::get_Name).str()),
      type_(ask(field, &IField::get_Type)),
      shapes_(type_ == vornFieldTypeGeometry ? FieldShapes(field) : FieldShapes()) {}

Variant JsonValueReader::read(Variant json) const {
  // Null is accepted for any field; whether the field allows it is not tested here.
  if (json.isNull()) return Variant::null();
  Variant value;
  if (json.vt == VT_BSTR)
    value = fromString(std::move(json));
  else if (json.vt == VT_UNKNOWN)
    value = fromObject(json.punkVal);
  else if (json.vt == VT_R8 || isWhole(json.vt))
    value = fromNumber(json);
  // The value is also still empty if none of the branches took this kind of JSON value.
  if (value.vt == VT_EMPTY) throw Failure(error::ValueTypeMismatch, name_);
  return value;
}

Variant JsonValueReader::fromNumber(const Variant& number) const {
  const double real = number.vt == VT_R8 ? number.dblVal : static_cast<double>(*wholeNumberOf(number));
  switch (type_) {
    case vornFieldTypeSmallInteger:
      return wholeNumberAs<int16_t>(number);
    case vornFieldTypeInteger:
      return wholeNumberAs<int32_t>(number);
    case vornFieldTypeOID:
    case vornFieldTypeBigInteger:
      return wholeNumberAs<int64_t>(number);
    case vornFieldTypeSingle:
      // A double such as 1e39 turns infinite as a float and is refused instead of being stored as
      // infinity.
      return std::isfinite(static_cast<float>(real)) ? Variant(static_cast<float>(real)) : Variant();
    case vornFieldTypeDouble:
      return real;
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly: {
      // dateFromJson changes its argument, so it gets a copy. The result must be a date that also
      // passes hasDateText.
      Variant date = number;
      dateFromJson(date);
      return date.vt == VT_DATE && hasDateText(date.date) ? date : Variant();
    }
    case vornFieldTypeString:
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
    case vornFieldTypeTimestampOffset:
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      break;
  }
  return {};
}

Variant JsonValueReader::fromString(Variant text) const {
  const std::u16string_view content = view(text.bstrVal);
  switch (type_) {
    case vornFieldTypeString:
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
      return text;
    case vornFieldTypeSingle:
    case vornFieldTypeDouble: {
      double real = 0;
      // JSON has no number for NaN or the infinities, so only these are taken from a string. A
      // finite number in quotes, such as "12.5", is refused.
      if (failed(readValue(toUtf8(content), real)) || std::isfinite(real)) return {};
      return type_ == vornFieldTypeSingle ? Variant(static_cast<float>(real)) : Variant(real);
    }
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      return fromBase64(content, type_);
    case vornFieldTypeTimestampOffset: {
      Ref<ITimestampOffset> timestamp;
      check(create(CLSID_TimestampOffset, timestamp));
      return hasValue(timestamp->put_Text(text.bstrVal)) ? Variant(timestamp) : Variant();
    }
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
    case vornFieldTypeBigInteger:
    case vornFieldTypeOID:
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeGeometry:
      break;
  }
  return {};
}

Variant JsonValueReader::fromObject(IUnknown* object) const {
  const auto json = query<IJSONObject>(object);
  if (!json || type_ != vornFieldTypeGeometry) return {};
  const Ref<IGeometry> shape = readJsonGeometry(converter_, *json, shapes_.type);
  // A reference that came with the shape wins; only a shape without one takes the field's, which
  // may be null.
  if (!ask(*shape, &IGeometry::get_SpatialReference)) check(shape->putref_SpatialReference(shapes_.reference.get()));
  return shape;
}

}  // namespace vorn
