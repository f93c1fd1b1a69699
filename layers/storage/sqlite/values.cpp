#include "storage/sqlite/values.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/rasters.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "core/schema/field_types.h"
#include "core/schema/guid_braces.h"
#include "core/sql/sql_values.h"
#include "framework/text/ascii.h"
#include "framework/text/utf8.h"
#include "geometry/formats/blob.h"
#include "platform/answer.h"
#include "platform/values/bstr.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"
#include "storage/schema/object_bytes.h"

namespace vorn::storage {
namespace {

void setType(VARIANT& slot, VARTYPE type) {
  if (slot.vt == type) return;
  check(VariantClear(&slot));
  slot.llVal = 0;
  slot.vt = type;
}

// Returns the slot's object for reuse if the slot holds the only reference to it, otherwise null.
template <class I>
Ref<I> reusable(const VARIANT& slot) {
  if (slot.vt != VT_UNKNOWN || !slot.punkVal) return nullptr;
  slot.punkVal->AddRef();
  return slot.punkVal->Release() == 1 ? query<I>(slot.punkVal) : nullptr;
}
void put(VARIANT& slot, IUnknown* object) {
  object->AddRef();
  setType(slot, VT_UNKNOWN);
  if (IUnknown* before = std::exchange(slot.punkVal, object)) before->Release();
}

[[noreturn, gnu::noinline]] void throwOutOfRange() {
  throw Failure(error::ValueTypeMismatch, u"A stored number is too large for its field.");
}
// SQLite does not enforce column types, so a stored integer may be out of range for its field.
template <class T>
T narrow(sqlite3_value* value) {
  const int64_t number = sqlite3_value_int64(value);
  if (!std::in_range<T>(number)) [[unlikely]]
    throwOutOfRange();
  return static_cast<T>(number);
}

bool isNull(sqlite3_value* value) noexcept { return sqlite3_value_type(value) == SQLITE_NULL; }

// Stores the number that was read from `value`. SQLite reads null as 0, so only a 0 needs the check for null.
template <class T>
void putNumber(sqlite3_value* value, VARIANT& slot, VARTYPE type, T number) {
  if (number == 0 && isNull(value)) return setType(slot, VT_NULL);
  setType(slot, type);
  std::memcpy(&slot.llVal, &number, sizeof number);
}

// SQLite returns no characters for null, and when memory runs out.
std::optional<std::string_view> textOf(sqlite3_value* value) {
  if (const auto* characters = reinterpret_cast<const char*>(sqlite3_value_text(value)))
    return std::string_view(characters, sqlite3_value_bytes(value));
  if (!isNull(value)) throw std::bad_alloc();
  return std::nullopt;
}

// Flattened because strings are short: calling copyAscii costs about as much as the copy.
[[gnu::flatten]] void readText(sqlite3_value* value, VARIANT& slot) {
  const std::optional<std::string_view> text = textOf(value);
  if (!text) return setType(slot, VT_NULL);
  setType(slot, VT_BSTR);
  check(resize(slot.bstrVal, static_cast<uint32_t>(text->size())));
  if (copyAscii(text->data(), text->size(), slot.bstrVal) == text->size()) return;
  SysFreeString(std::exchange(slot.bstrVal, nullptr));
  check(answer(&slot.bstrVal, *text));
}

// A string that is not a valid date, which another tool may have stored, is read as null.
void readDate(sqlite3_value* value, VARIANT& slot) {
  const bool isText = sqlite3_value_type(value) == SQLITE_TEXT;
  const std::optional<double> days = isText ? dateOfText(*textOf(value)) : std::optional(sqlite3_value_double(value));
  setType(slot, days ? VT_DATE : VT_NULL);
  if (days) slot.date = *days;
}

void readTimestamp(sqlite3_value* value, std::optional<int16_t> offset, VARIANT& slot) {
  Ref<ITimestampOffset> timestamp = reusable<ITimestampOffset>(slot);
  if (!timestamp) check(create(CLSID_TimestampOffset, timestamp));
  const BString text(toUtf16(*textOf(value)));
  if (!hasValue(timestamp->put_Text(text))) return setType(slot, VT_NULL);
  // In the first and the last hours of the calendar, some offsets lead to no date. The timestamp then keeps its own.
  if (const HRESULT moved = offset ? keepingErrorInfo([&] { return timestamp->put_OffsetMinutes(*offset); }) : S_OK;
      moved != E_INVALIDARG)
    check(moved);
  put(slot, timestamp.get());
}

void readBytes(sqlite3_value* value, VARIANT& slot) {
  const void* data = sqlite3_value_blob(value);
  Variant bytes = makeArray(VT_UI1, sqlite3_value_bytes(value));
  if (data) std::memcpy(bytes.parray->data, data, bytes.parray->count);
  std::swap(slot, static_cast<VARIANT&>(bytes));
}

void bindCopyOfBytes(Statement& statement, int index, IByteBufferStream& stream, std::string& memory) {
  const std::span<const char> bytes = ask(stream, &IByteBufferStream::GetBuffer);
  memory.assign(bytes.begin(), bytes.end());
  statement.bindBlob(index, memory.data(), memory.size());
}

}  // namespace

void putObjectId(int64_t id, VARIANT& slot) {
  if (std::in_range<int32_t>(id)) {
    setType(slot, VT_I4);
    slot.lVal = static_cast<int32_t>(id);
  } else {
    setType(slot, VT_I8);
    slot.llVal = id;
  }
}

// The sqlite3_value functions are much faster than the sqlite3_column ones. Using them on a column value is safe
// here, because only one thread uses the connection.
void ValueReader::read(sqlite3_stmt* statement, int column, VARIANT& slot) const {
  sqlite3_value* value = sqlite3_column_value(statement, column);
  switch (type_) {
    case vornFieldTypeSmallInteger:
      return putNumber(value, slot, VT_I2, narrow<int16_t>(value));
    case vornFieldTypeInteger:
      return putNumber(value, slot, VT_I4, narrow<int32_t>(value));
    case vornFieldTypeBigInteger:
      return putNumber(value, slot, VT_I8, sqlite3_value_int64(value));
    case vornFieldTypeOID: {
      const int64_t id = sqlite3_value_int64(value);
      return id == 0 && isNull(value) ? setType(slot, VT_NULL) : putObjectId(id, slot);
    }
    case vornFieldTypeSingle:
      return putNumber(value, slot, VT_R4, static_cast<float>(sqlite3_value_double(value)));
    case vornFieldTypeDouble:
      return putNumber(value, slot, VT_R8, sqlite3_value_double(value));
    case vornFieldTypeString:
      return readText(value, slot);
    default:
      return isNull(value) ? setType(slot, VT_NULL) : readOtherType(value, slot);
  }
}

void ValueReader::readOtherType(sqlite3_value* value, VARIANT& slot) const {
  switch (type_) {
    case vornFieldTypeBlob:
    case vornFieldTypeGeometry:
    case vornFieldTypeRaster:
      return readObject(value, slot);
    case vornFieldTypeXML:
      return readBytes(value, slot);
    case vornFieldTypeTimestampOffset:
      return readTimestamp(value, timeOffset_, slot);
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
      readText(value, slot);
      // Another program may have stored it in lower case, which is the same value in every search.
      if (FdaCoreUtil::ValidateGuidFormat(view(slot.bstrVal))) GDBReplicationUtil::makeGuidUpperCase(slot.bstrVal);
      return;
    default:
      return isDateType(type_) ? readDate(value, slot) : readText(value, slot);
  }
}

void ValueReader::readObject(sqlite3_value* value, VARIANT& slot) const {
  const void* data = sqlite3_value_blob(value);
  const auto size = static_cast<uint32_t>(sqlite3_value_bytes(value));
  if (type_ == vornFieldTypeRaster)
    return put(slot,
               objectOf<IRasterValue>({static_cast<const char*>(data), size}, u"A stored raster is damaged.").get());
  if (type_ == vornFieldTypeBlob) {
    Ref<IByteBufferStream> stream = reusable<IByteBufferStream>(slot);
    if (!stream) check(create(CLSID_MemoryStream, stream));
    check(stream->ImportFromMemory(data, size));
    return put(slot, stream.get());
  }
  Ref<IGeometryBytes> shape = reusable<IGeometryBytes>(slot);
  if (!shape || !hasValue(shape->ImportBytes(data, size))) {
    const Guid clsid = geometryClassId(geometry::blobType(data, size));
    if (clsid != Guid{}) check(create(clsid, shape));
    if (clsid == Guid{} || !hasValue(shape->ImportBytes(data, size)))
      throw Failure(error::DatabaseError, u"A stored shape is damaged.");
  }
  const Ref<IGeometry> geometry = query<IGeometry>(shape);
  check(geometry->putref_SpatialReference(reference_.get()));
  put(slot, geometry.get());
}

void bindGuid(Statement& statement, int index, std::u16string_view id, std::string& memory) {
  memory.clear();
  appendUtf8(memory, id);
  for (char& digit : memory)
    if (digit >= 'a' && digit <= 'f') digit -= 'a' - 'A';
  statement.bindText(index, memory);
}

void bindValue(Statement& statement, int index, vornFieldType type, const VARIANT& value, std::string& memory) {
  memory.clear();
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return statement.bind(index, nullptr);
    case VT_I2:
      return statement.bind(index, int64_t{value.iVal});
    case VT_I4:
      return statement.bind(index, int64_t{value.lVal});
    case VT_I8:
      return statement.bind(index, value.llVal);
    case VT_R4:
      return statement.bind(index, double{value.fltVal});
    case VT_R8:
      return statement.bind(index, value.dblVal);
    case VT_DATE:
      memory = sqlDate(value.date, type);
      return statement.bindText(index, memory);
    case VT_BSTR:
      if (type == vornFieldTypeGUID || type == vornFieldTypeGlobalID)
        return bindGuid(statement, index, view(value.bstrVal), memory);
      appendUtf8(memory, view(value.bstrVal));
      return statement.bindText(index, memory);
    case VT_ARRAY | VT_UI1: {
      const auto bytes = elementsOf<uint8_t>(value);
      return statement.bindBlob(index, bytes.data(), bytes.size());
    }
    case VT_UNKNOWN:
      break;
    default:
      throw Failure(error::ValueTypeMismatch);
  }
  if (!value.punkVal) return statement.bind(index, nullptr);
  if (type == vornFieldTypeGeometry) {
    const auto shape = query<IGeometryBytes>(value.punkVal);
    if (!shape) throw Failure(error::ValueTypeMismatch, u"The value is not a geometry that can be stored.");
    int32_t size = 0;
    check(shape->get_ByteCount(&size));
    memory.resize(size);
    check(shape->ExportBytes(size, memory.data()));
    return statement.bindBlob(index, memory.data(), memory.size());
  }
  if (type == vornFieldTypeTimestampOffset) {
    const auto timestamp = query<ITimestampOffset>(value.punkVal);
    if (!timestamp) throw Failure(error::ValueTypeMismatch, u"The value is not a timestamp with an offset.");
    appendUtf8(memory, ask(*timestamp, &ITimestampOffset::get_Text).view());
    return statement.bindText(index, memory);
  }
  if (type == vornFieldTypeRaster) {
    const auto raster = query<IRasterValue>(value.punkVal);
    if (!raster) throw Failure(error::ValueTypeMismatch, u"The value is not a raster.");
    return bindCopyOfBytes(statement, index, *bytesOf(raster), memory);
  }
  const auto stream = query<IByteBufferStream>(value.punkVal);
  if (!stream) throw Failure(error::ValueTypeMismatch, u"The value is not a byte stream.");
  const std::span<const char> bytes = ask(*stream, &IByteBufferStream::GetBuffer);
  statement.bindBlob(index, bytes.data(), bytes.size());
}

}  // namespace vorn::storage
