// Helpers that build and inspect attachment records in tests.
#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <random>
#include <set>

#include <vorn/attachments.h>
#include <vorn/class_ids.h>
#include <vorn/streams.h>

#include "platform/answer.h"
#include "storage/rows.h"
#include "support/class_samples.h"
#include "support/file_content.h"
#include "support/stream_bytes.h"

namespace vorn::stored::records {

inline constexpr char16_t kOwnId[] = u"{0A1B2C3D-0000-4000-8000-00000000000A}";
inline constexpr char16_t kParentId[] = u"{0A1B2C3D-0000-4000-8000-00000000000B}";
inline constexpr int64_t kWideId = (int64_t{1} << 40) + 7;
// The sizes cover every Base64 padding, and a text longer than libxml2 reads by default.
inline constexpr size_t kFileSizes[] = {0, 1, 2, 3, 8 << 20};

inline std::string randomBytes(size_t size) {
  std::string bytes(size, 0);
  std::mt19937_64 random(size);
  for (size_t at = 0; at < size; at += sizeof(uint64_t)) {
    const uint64_t word = random();
    std::memcpy(bytes.data() + at, &word, std::min(sizeof word, size - at));
  }
  return bytes;
}
// Destroys the array. Null gives an empty string.
inline std::string takeBytes(SAFEARRAY* array) {
  if (!array) return "";
  std::string bytes = array->count ? std::string(static_cast<char*>(array->data), array->count) : "";
  check(SafeArrayDestroy(array));
  return bytes;
}
inline std::set<std::string> filesIn(const Folder& folder) {
  std::set<std::string> names;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.file("")))
    names.insert(entry.path().lexically_relative(folder.file("")));
  return names;
}

// Returns an attachment that has a value for every role.
inline Ref<IAttachment> photo(std::string_view bytes = "abc") {
  const auto attachment = made<IAttachmentImpl>(CLSID_Attachment);
  const Variant values[] = {u"oak.jpeg",      streamOf(bytes), u"image/jpeg", kWideId + 1,
                            kParentId,        kWideId,         kOwnId,        static_cast<int32_t>(bytes.size()),
                            u"bark & <leaf>", u"f/8"};
  for (int32_t role = 0; role < std::ssize(values); ++role)
    check(attachment->SetValue(AttachmentFieldRole{role}, &values[role]));
  return query<IAttachment>(attachment);
}

// Returns the value of a role as a string, or "-" if GetValue fails.
template <class Record>
std::string textOf(const Ref<Record>& record, AttachmentFieldRole role) {
  Variant value;
  if (failed(record->GetValue(role, &value))) return "-";
  if (value.vt == VT_BSTR) return toUtf8(view(value.bstrVal));
  if (value.vt == VT_UNKNOWN) return bytesOf(query<IByteBufferStream>(value.punkVal));
  EXPECT_EQ(value.vt, role == vornAttachmentSize ? VT_I4 : VT_I8);
  return std::to_string(value.vt == VT_I4 ? value.lVal : value.llVal);
}
// Returns the values of all roles, in the order of the roles.
template <class Record>
std::vector<std::string> valuesOf(const Ref<Record>& record) {
  std::vector<std::string> values;
  for (int32_t role = 0; role <= vornAttachmentExifInfo; ++role)
    values.push_back(textOf(record, AttachmentFieldRole{role}));
  return values;
}

}  // namespace vorn::stored::records
