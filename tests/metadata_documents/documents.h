// Helpers that create, edit and inspect metadata documents in tests.
#pragma once

#include <gmock/gmock.h>

#include <fstream>

#include <vorn/class_ids.h>
#include <vorn/metadata.h>

#include "framework/streams/stream_bytes.h"
#include "platform/answer.h"
#include "platform/values/variant.h"
#include "storage/workspaces.h"
#include "support/class_samples.h"
#include "support/file_content.h"
#include "support/metadata.h"

namespace vorn::documents {

using Document = Ref<IXmlPropertySet2>;
using Strings = std::vector<std::string>;
using stored::Folder;
using stored::lastError;

// The result owns its string, so a temporary passed to a call lives until that call returns.
inline BString bstr(std::string_view utf8) { return toUtf16(utf8); }

// A count of zero gives an empty string.
inline std::string repeated(const std::string& text, size_t count) {
  std::string result;
  while (count--) result += text;
  return result;
}

// The object holds no document until something is loaded into it, unlike the result of documentOf.
inline Document withoutDocument() { return made<IXmlPropertySet2>(CLSID_XmlPropertySet); }
inline Document documentOf(std::string_view xml) { return query<IXmlPropertySet2>(newMetadata(xml)); }

inline std::string savedBytes(const Document& document) {
  // Saving leaves the stream at its end, so it has to be rewound before it is read.
  const Ref<IStream> stream = memoryStreamOf({});
  check(query<IPersistStream>(document)->Save(stream.get(), false));
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  return readToEnd(*stream);
}
// Hands the result back unchecked, so a test can also expect a failure.
inline HRESULT loadBytes(const Document& document, std::string_view bytes) {
  return query<IPersistStream>(document)->Load(memoryStreamOf(bytes).get());
}
// Returns the markup of the root, with single quotes. Removes the document's comments.
inline std::string rootXml(const Document& document) {
  BString xml;
  check(document->RemoveComments(bstr("/"), xml.out()));
  std::string text = toUtf8(xml.view());
  // Every double quote is replaced, also those in text, so that expected markup can be written in
  // C++ without escapes.
  std::ranges::replace(text, '"', '\'');
  return text;
}

// By default the value is stored as text, replaces an existing one and is not marked as
// synchronized.
inline HRESULT set(const Document& document, std::string_view path, const Variant& value, int32_t type = vornXmlText,
                   int32_t mode = vornXmlAddOrReplace, bool markSync = false) {
  return document->SetPropertyX(bstr(path), &value, type, mode, flag(markSync));
}
// The value is an array with an element for each match. A failing lookup ends in check and is not
// returned.
inline Variant get(const Document& document, std::string_view path) {
  Variant values;
  check(query<IPropertySet>(document)->GetProperty(bstr(path), values.out()));
  return values;
}
// Returns the elements of an array. A value that is not a string gives its VARTYPE, such as "(1)".
inline Strings stringsOf(const VARIANT& array) {
  Strings strings;
  // An empty value has the VARTYPE 0 and gives "(0)".
  for (const VARIANT& each : elementsOf<VARIANT>(array))
    strings.push_back(each.vt == VT_BSTR ? toUtf8(view(each.bstrVal)) : '(' + std::to_string(each.vt) + ')');
  return strings;
}
inline Strings strings(const Document& document, std::string_view path) { return stringsOf(get(document, path)); }

inline std::string putFile(const std::string& path, std::string_view content) {
  // The temporary stream is closed at the end of this statement, so the content is in the file
  // before the path is returned. Binary mode keeps line ends as they are.
  std::ofstream(path, std::ios::binary) << content;
  return path;
}
// Gives two bytes for each code unit in the byte order of the machine, without a byte order mark.
inline std::string utf16Bytes(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

}  // namespace vorn::documents
