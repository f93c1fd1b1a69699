/*
 * Converts SQLite values to VARIANTs and back, guided by the type of the field.
 * `ValueReader::read` handles numbers, object IDs, strings and nulls itself and leaves the rest to
 * `readOtherType`, which parses dates and timestamps or fills objects. A value that does not fit
 * its field yields false, which the overload for statements turns into an exception. Callers may
 * pass the same slot for row after row: its string or object is then reused where possible. In the
 * other direction, `bindValue` looks at the type of the variant first and at that of the field
 * only where the stored form depends on it.
 */
#include "storage/sqlite/values.h"

#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>
#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/rasters.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "core/schema/guid_braces.h"
#include "core/schema/values.h"
#include "core/sql/sql_values.h"
#include "framework/text/ascii.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "geometry/formats/blob.h"
#include "platform/answer.h"
#include "platform/values/bstr.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"
#include "storage/schema/object_bytes.h"

namespace vorn::storage {
namespace {

void setType(VARIANT& slot, VARTYPE type) {
  // A slot that already has the type keeps its content, so that its string can be resized and its
  // object reused.
  if (slot.vt == type) return;
  check(VariantClear(&slot));
  // A string or object slot thus starts with a null pointer, which the callers then resize or
  // replace.
  slot.llVal = 0;
  slot.vt = type;
}

// Returns the slot's object for reuse if the slot holds the only reference to it, otherwise null.
template <class I>
Ref<I> reusable(const VARIANT& slot) {
  if (slot.vt != VT_UNKNOWN || !slot.punkVal) return nullptr;
  // This pair leaves the count as it was and only serves to learn it. At 1, nobody but the slot
  // refers to the object, so overwriting it with the next row changes no value that someone has
  // kept.
  slot.punkVal->AddRef();
  return slot.punkVal->Release() == 1 ? query<I>(slot.punkVal) : nullptr;
}
void put(VARIANT& slot, IUnknown* object) {
  // The slot's new reference comes first. So the object may be the one that the slot already
  // holds, as it is after `reusable`: the release below then only balances this call.
  object->AddRef();
  setType(slot, VT_UNKNOWN);
  if (IUnknown* before = std::exchange(slot.punkVal, object)) before->Release();
}

bool isNull(sqlite3_value* value) noexcept { return sqlite3_value_type(value) == SQLITE_NULL; }

// SQLite returns no characters for null, and when memory runs out.
std::optional<std::string_view> textOf(sqlite3_value* value) {
  // The order matters: asking for the text may convert the value, and only afterwards is the size
  // that of the UTF-8 text. The integer 42, for example, becomes two characters.
  if (const auto* characters = reinterpret_cast<const char*>(sqlite3_value_text(value)))
    return std::string_view(characters, sqlite3_value_bytes(value));
  if (!isNull(value)) throw std::bad_alloc();
  return std::nullopt;
}

template <class T>
void putNumber(VARIANT& slot, VARTYPE type, T number) {
  setType(slot, type);
  // All numbers of the union begin at the same address, so copying the bytes of the number to its
  // start fills the member that belongs to the type.
  std::memcpy(&slot.llVal, &number, sizeof number);
}

// Whether the number is too large for the type, which would turn it into infinity.
template <class T>
bool overflows(double number) noexcept {
  // As a float, 1e39 would become infinity, because the largest one is about 3.4e38. An infinity
  // that was stored as such is no overflow.
  return std::isinf(static_cast<T>(number)) && !std::isinf(number);
}

// Reads a value of another type from a column for numbers: null, an empty string that stands for it, or a number of the
// other type. Returns false for any other value, and for a number that the field cannot hold.
template <class T>
[[gnu::noinline]] bool readOddNumber(sqlite3_value* value, VARIANT& slot, VARTYPE type) {
  switch (sqlite3_value_type(value)) {
    case SQLITE_NULL:
      setType(slot, VT_NULL);
      return true;
    case SQLITE_INTEGER: {
      const int64_t number = sqlite3_value_int64(value);
      if constexpr (std::is_integral_v<T>) {
        if (!std::in_range<T>(number)) return false;
      } else if (static_cast<long double>(static_cast<T>(number)) != number) {
        // The number would change: 16777217, for example, has no float of its own and would become
        // 16777216. A double has the same limit above 2^53.
        return false;
      }
      putNumber(slot, type, static_cast<T>(number));
      return true;
    }
    case SQLITE_FLOAT: {
      double number = sqlite3_value_double(value);
      if constexpr (std::is_integral_v<T>) {
        // BigInteger fields are not rounded: they may be the columns of another program, which relies on the fractions.
        if (sizeof(T) < sizeof(int64_t)) number = std::rint(number);
        // Casting a double outside this range would be undefined. The upper bound is excluded,
        // because 2^63 is one more than the largest int64_t.
        const bool isInRange = number >= -0x1p63 && number < 0x1p63;
        // Smaller types are whole numbers by now, so the test for a fraction only concerns 64-bit
        // ones: 2.5 is refused there.
        if (!isInRange || number != std::trunc(number) || !std::in_range<T>(static_cast<int64_t>(number))) return false;
      } else if (overflows<T>(number)) {
        return false;
      }
      putNumber(slot, type, static_cast<T>(number));
      return true;
    }
    case SQLITE_TEXT:
      // Text is never parsed as a number. The slot becomes null in any case, but only an empty
      // string counts as read.
      setType(slot, VT_NULL);
      return textOf(value)->empty();
    default:
      return false;
  }
}

template <class T>
bool readInteger(sqlite3_value* value, VARIANT& slot, VARTYPE type) {
  // The number is fetched before the type is known, to keep the usual path short. If the value is
  // no integer, `readOddNumber` fetches it again in its own type; if it is merely out of range,
  // that function returns false.
  const int64_t number = sqlite3_value_int64(value);
  if (sqlite3_value_type(value) != SQLITE_INTEGER || !std::in_range<T>(number)) [[unlikely]]
    return readOddNumber<T>(value, slot, type);
  putNumber(slot, type, static_cast<T>(number));
  return true;
}

template <class T>
bool readReal(sqlite3_value* value, VARIANT& slot, VARTYPE type) {
  const double number = sqlite3_value_double(value);
  // An integer can arrive here if the column does not convert its values to reals. It is accepted
  // if the field's type represents it exactly.
  if (sqlite3_value_type(value) != SQLITE_FLOAT || overflows<T>(number)) [[unlikely]]
    return readOddNumber<T>(value, slot, type);
  putNumber(slot, type, static_cast<T>(number));
  return true;
}

// Flattened because strings are short: calling copyAscii costs about as much as the copy.
[[gnu::flatten]] void readText(sqlite3_value* value, VARIANT& slot) {
  const std::optional<std::string_view> text = textOf(value);
  if (!text) return setType(slot, VT_NULL);
  setType(slot, VT_BSTR);
  // The slot now holds either the string of an earlier value, whose memory can serve again, or
  // null.
  check(resize(slot.bstrVal, static_cast<uint32_t>(text->size())));
  // A smaller result means that the text is not pure ASCII. Then the length is wrong, too, since
  // one character may take several bytes of UTF-8, and the whole text is converted anew.
  if (copyAscii(text->data(), text->size(), slot.bstrVal) == text->size()) return;
  // The slot must not keep the freed pointer, in case the conversion fails.
  SysFreeString(std::exchange(slot.bstrVal, nullptr));
  check(answer(&slot.bstrVal, *text));
}

// Returns the date that a number stands for in SQLite's own date functions with the modifier 'auto': a Julian day, or
// the seconds since 1970.
std::optional<double> dateOfNumber(double number) {
  constexpr double kFirstSecond = 5373484.5, kJulianDayOf1970 = 2440587.5, kMillisecondsPerDay = 86'400'000;
  // Both forms of 2000-01-01 lead to the same time: 2451544.5 is a Julian day, 10957 days after
  // 1970, and 946684800 is too large for one and counts as seconds. Zero and negative numbers are
  // seconds as well.
  const bool isJulianDay = number > 0 && number < kFirstSecond;
  const double time = isJulianDay ? (number - kJulianDayOf1970) * kMillisecondsPerDay : number * 1000;
  constexpr double kFarAway = 1e15;  // 30,000 years
  // Written as a negation, the test also rejects NaN. It keeps the argument of llround far within
  // the range of its result.
  if (!(std::abs(time) < kFarAway)) return std::nullopt;
  const double date = fromUnixTime(std::llround(time));
  return isDate(date) ? std::optional(date) : std::nullopt;
}

// Returns the date in UTC of a string like 2024-05-31 12:00:00+02:00.
std::optional<double> dateOfTimestamp(std::string_view text) {
  constexpr size_t kOffsetLength = 6;
  constexpr double kMillisecondsPerDay = 86'400'000;
  // The example above has 25 characters, so `end` is 19, the position of the plus sign. Texts of
  // up to six characters give 0 and are refused.
  const size_t end = text.size() - std::min(text.size(), kOffsetLength);
  if (end == 0 || (text[end] != '+' && text[end] != '-')) return std::nullopt;
  // The offset is read as a time of day, so 02:00 becomes 2/24 of a day.
  const std::optional<double> date = dateOfText(trimmed(text.substr(0, end))),
                              offset = dateOfText(text.substr(end + 1));
  if (!date || !offset || !isDate(*date)) return std::nullopt;
  if (*offset == 0) return date;
  // For +02:00 this is 7,200,000 milliseconds. Local time is ahead of UTC by that much, so it is
  // subtracted, and 12:00 becomes 10:00. With -02:00 it is added, which gives 14:00.
  const int64_t distance = std::llround(*offset * kMillisecondsPerDay);
  return fromUnixTime(toUnixTime(*date) - (text[end] == '-' ? -distance : distance));
}

// Returns the date that a stored value stands for, in UTC if the value has an offset. Returns nullopt for any other
// value. It reads all forms that SQLite's date functions read.
std::optional<double> dateOf(sqlite3_value* value, vornFieldType type) {
  switch (sqlite3_value_type(value)) {
    case SQLITE_TEXT: {
      const std::string_view text = *textOf(value);
      const std::optional<double> date = dateOfText(text);
      // The plain form has to be tried first: 2024-05-31, too, has a minus sign six characters
      // before its end, just where `dateOfTimestamp` expects that of an offset.
      return date || text.empty() ? date : dateOfTimestamp(text);
    }
    case SQLITE_INTEGER:
    case SQLITE_FLOAT:
      return type == vornFieldTypeTimeOnly ? std::nullopt : dateOfNumber(sqlite3_value_double(value));
    default:
      return std::nullopt;
  }
}

bool readDate(sqlite3_value* value, vornFieldType type, VARIANT& slot) {
  const std::optional<double> date = dateOf(value, type);
  setType(slot, date ? VT_DATE : VT_NULL);
  // Nulls never get here, because `ValueReader::read` handles them. So there is a text, and only
  // an empty one stands for null.
  if (!date) return textOf(value)->empty();
  slot.date = *date;
  // A field of days has no place for a time, nor one of times for a day.
  const double day = std::trunc(*date);
  // Noon on 2024-05-31 is 45443.5, which fits neither a field of days, because of the fraction,
  // nor one of times, because of the day 45443. A time alone, such as 0.5, lies on day 0.
  return type == vornFieldTypeDateOnly ? *date == day : type == vornFieldTypeDate || day == 0;
}

bool readTimestamp(sqlite3_value* value, std::optional<int16_t> offset, VARIANT& slot) {
  Ref<ITimestampOffset> timestamp = reusable<ITimestampOffset>(slot);
  if (!timestamp) check(create(CLSID_TimestampOffset, timestamp));
  const BString text(toUtf16(*textOf(value)));
  if (failed(keepingErrorInfo([&] { return timestamp->put_Text(text); }))) {
    // CURRENT_TIMESTAMP and most programs write UTC without an offset.
    const std::optional<double> date = dateOf(value, vornFieldTypeDate);
    if (!date) setType(slot, VT_NULL);
    if (!date) return textOf(value)->empty();
    check(timestamp->put_OffsetMinutes(0));
    check(timestamp->put_DateValue(*date));
  }
  // In the first and the last hours of the calendar, some offsets lead to no date. The timestamp then keeps its own.
  if (const HRESULT moved = offset ? keepingErrorInfo([&] { return timestamp->put_OffsetMinutes(*offset); }) : S_OK;
      moved != E_INVALIDARG)
    check(moved);
  put(slot, timestamp.get());
  return true;
}

void readBytes(sqlite3_value* value, VARIANT& slot) {
  const void* data = sqlite3_value_blob(value);
  Variant bytes = makeArray(VT_UI1, sqlite3_value_bytes(value));
  // SQLite returns a null pointer for an empty blob, which memcpy must not get even for a size of
  // 0.
  if (data) std::memcpy(bytes.parray->data, data, bytes.parray->count);
  // The former content of the slot moves to `bytes` and goes away with it.
  std::swap(slot, static_cast<VARIANT&>(bytes));
}

void bindCopyOfBytes(Statement& statement, int index, IByteBufferStream& stream, std::string& memory) {
  // The stream may be gone before the statement runs, like the temporary one that `bindValue` gets
  // for a raster. The copy lives in the caller's memory instead.
  const std::span<const char> bytes = ask(stream, &IByteBufferStream::GetBuffer);
  memory.assign(bytes.begin(), bytes.end());
  statement.bindBlob(index, memory.data(), memory.size());
}

[[noreturn, gnu::noinline]] void throwUnreadable(sqlite3_stmt* statement, int column) {
  constexpr size_t kShown = 100;
  const char* const name = sqlite3_column_name(statement, column);
  // Blobs are only named as such in the message, since their bytes need not be text.
  const bool isText = sqlite3_column_type(statement, column) != SQLITE_BLOB;
  const auto text = isText ? textOf(sqlite3_column_value(statement, column)) : std::nullopt;
  throw Failure(error::ValueTypeMismatch,
                (text ? u"The value '" + toUtf16(text->substr(0, kShown)) + u"'" : std::u16string(u"A blob")) +
                    u" in the column " + toUtf16(name ? name : "") + u" does not fit the type of its field.");
}

}  // namespace

// The result depends on each constant, on the order of the sums and on the byte order of the
// machine. After a change to any of these, checksums computed earlier no longer match.
uint32_t checksumOf(const void* bytes, size_t size) noexcept {
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
  constexpr size_t kWord = sizeof(uint64_t), kLong = 256;
  const char* next = static_cast<const char*>(bytes);
  const auto read = [&](size_t count) {
    uint64_t word = 0;
    // Fewer than eight bytes fill only a part of the word, and the rest stays zero.
    std::memcpy(&word, std::exchange(next, next + count), count);
    size -= count;
    return word;
  };
  const auto add = [](uint64_t& sum, uint64_t word) {
    // The product carries low bits upwards only, so the shift brings the high half back down for
    // the next step.
    sum = (sum ^ word) * kFactor;
    sum ^= sum >> 32;
  };
  // Starting with the size tells apart inputs that differ only in zeros at the end, which would
  // otherwise look like the padding of the last word.
  uint64_t sum = size;
  if (size >= kLong) {  // four independent sums let the processor read several bytes per cycle
    uint64_t others[] = {1, 2, 3};
    // Of 300 bytes, nine rounds take 288. The remaining 12 are left to the code below, as one
    // whole word and one of four bytes.
    while (size >= 4 * kWord) {
      add(sum, read(kWord));
      for (uint64_t& other : others) add(other, read(kWord));
    }
    for (const uint64_t other : others) add(sum, other);
  }
  while (size >= kWord) add(sum, read(kWord));
  if (size) add(sum, read(size));
  // The result is never 0, so callers can use 0 for a checksum that is not there.
  return std::max(static_cast<uint32_t>(sum * kFactor >> 32), 1u);
}

// The type follows the value rather than the field: 2147483647 is a VT_I4, but 2147483648 a VT_I8.
// One column can therefore yield both.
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
  // When this returns false, the slot may already have another type or value.
  if (!read(sqlite3_column_value(statement, column), slot)) [[unlikely]]
    throwUnreadable(statement, column);
}

bool ValueReader::read(sqlite3_value* value, VARIANT& slot) const {
  switch (type_) {
    case vornFieldTypeSmallInteger:
      return readInteger<int16_t>(value, slot, VT_I2);
    case vornFieldTypeInteger:
      return readInteger<int32_t>(value, slot, VT_I4);
    case vornFieldTypeBigInteger:
      return readInteger<int64_t>(value, slot, VT_I8);
    case vornFieldTypeOID:
      // Unlike integers, an ID stored as a real becomes a VT_I8 even if it is small: 5.0 gives the
      // 64-bit number 5.
      if (sqlite3_value_type(value) != SQLITE_INTEGER) return readOddNumber<int64_t>(value, slot, VT_I8);
      putObjectId(sqlite3_value_int64(value), slot);
      return true;
    case vornFieldTypeSingle:
      return readReal<float>(value, slot, VT_R4);
    case vornFieldTypeDouble:
      return readReal<double>(value, slot, VT_R8);
    case vornFieldTypeString:
      // SQLite would hand out the bytes of a blob as if they were text.
      if (sqlite3_value_type(value) == SQLITE_BLOB) [[unlikely]]
        return false;
      readText(value, slot);
      return true;
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeTimestampOffset:
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
    case vornFieldTypeXML:
      break;
  }
  // The types that return above treat null on their own. For all others it ends here, so
  // `readOtherType` and the functions that it calls can rely on a value.
  if (!isNull(value)) return readOtherType(value, slot);
  setType(slot, VT_NULL);
  return true;
}

bool ValueReader::readOtherType(sqlite3_value* value, VARIANT& slot) const {
  switch (type_) {
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
      return readDate(value, type_, slot);
    case vornFieldTypeTimestampOffset:
      return readTimestamp(value, timeOffset_, slot);
    case vornFieldTypeBlob:
    case vornFieldTypeGeometry:
    case vornFieldTypeRaster:
      readObject(value, slot);
      return true;
    case vornFieldTypeXML:
      readBytes(value, slot);
      return true;
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
      if (sqlite3_value_type(value) == SQLITE_BLOB) return false;
      readText(value, slot);
      // Another program may have stored it in lower case, which is the same value in every search.
      if (FdaCoreUtil::ValidateGuidFormat(view(slot.bstrVal))) GDBReplicationUtil::makeGuidUpperCase(slot.bstrVal);
      return true;
    case vornFieldTypeSmallInteger:  // `read` handles these itself
    case vornFieldTypeInteger:
    case vornFieldTypeBigInteger:
    case vornFieldTypeOID:
    case vornFieldTypeSingle:
    case vornFieldTypeDouble:
    case vornFieldTypeString:
      break;
  }
  return false;
}

void ValueReader::readObject(sqlite3_value* value, VARIANT& slot) const {
  // As with text, the bytes are requested before their size, because the request may convert the
  // value.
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
  // The shape of the previous row is tried first. If there is none, or it does not accept the
  // bytes, a new one is created of the class that the bytes call for.
  if (!shape || !hasValue(shape->ImportBytes(data, size))) {
    const Guid clsid = geometryClassId(geometry::blobType(data, size));
    if (clsid != Guid{}) check(create(clsid, shape));
    // Without a class nothing was created, and `shape` may be null. So this test has to come
    // before the import.
    if (clsid == Guid{} || !hasValue(shape->ImportBytes(data, size)))
      throw Failure(error::DatabaseError, u"A stored shape is damaged.");
  }
  const Ref<IGeometry> geometry = query<IGeometry>(shape);
  check(geometry->putref_SpatialReference(reference_.get()));
  put(slot, geometry.get());
}

// Stores the letters a to f as capitals, the form in which `readOtherType` returns valid GUIDs.
// SQLite compares text byte by byte by default, so a search finds an ID only in the same case.
// Other characters, such as braces, are kept.
void bindGuid(Statement& statement, int index, std::u16string_view id, std::string& memory) {
  memory.clear();
  appendUtf8(memory, id);
  for (char& digit : memory)
    if (digit >= 'a' && digit <= 'f') digit -= 'a' - 'A';
  statement.bindText(index, memory);
}

// Text and exported objects are built in `memory`, which belongs to the caller. Since the
// statement is given a pointer into it, leave it unchanged until the statement has run.
void bindValue(Statement& statement, int index, vornFieldType type, const VARIANT& value, std::string& memory) {
  memory.clear();
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return statement.bind(index, nullptr);
    // Numbers are bound by the type of the variant, not of the field. If an integer ends up in a
    // column for reals, `readOddNumber` reads it back as long as it is exact.
    case VT_I2:
      return statement.bind(index, int64_t{value.iVal});
    case VT_I4:
      return statement.bind(index, int64_t{value.lVal});
    case VT_I8:
      return statement.bind(index, value.llVal);
    // Each float has an exact double, so the value returns unchanged, though the stored number may
    // look longer: 0.1 becomes about 0.100000001.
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
      // These bytes bypass `memory`: the statement is given a pointer into the array of the value
      // itself.
      const auto bytes = elementsOf<uint8_t>(value);
      return statement.bindBlob(index, bytes.data(), bytes.size());
    }
    case VT_UNKNOWN:
      break;
    default:
      throw Failure(error::ValueTypeMismatch);
  }
  // An object variant without an object is stored as null, whatever the field.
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
  // Any other object must offer its bytes as a stream, like the ones that `readObject` puts into
  // the slots of blob fields.
  const auto stream = query<IByteBufferStream>(value.punkVal);
  if (!stream) throw Failure(error::ValueTypeMismatch, u"The value is not a byte stream.");
  const std::span<const char> bytes = ask(*stream, &IByteBufferStream::GetBuffer);
  statement.bindBlob(index, bytes.data(), bytes.size());
}

}  // namespace vorn::storage
