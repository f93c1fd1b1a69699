/*
 * Converts values between the VARIANTs of callers and the text that an element stores. For
 * reading, propertyTypeOf takes the type from an attribute, and ReadValue then returns the text, a
 * stream, a picture or the path of a file written to a temporary folder. For writing, the
 * constructor of EncodedValue does all the work that depends on files, streams or pictures, and
 * writeTo afterwards only puts the finished strings into the element. Binary content is stored as
 * Base64 in lines, which embeddedBytesOf decodes again.
 */
#include "metadata/document/typed_values.h"

#include <vorn/picture.h>

#include "framework/files/file_stream.h"
#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/files/private_files.h"
#include "framework/streams/stream_bytes.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/failure.h"
#include "platform/values/byte_array.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr std::string_view kTypeAttribute = "VornPropertyType";
// The index of a name is the number of its type: propertyTypeOf casts the index and
// setPropertyType uses the type as index. The order must therefore follow vornXmlPropertyType, and
// a changed name would make stored elements read as text.
constexpr std::string_view kTypeNames[] = {"Text", "Base64", "Link", "Picture", "Image", "PictureX"};  // by type

// Without a separator, find_last_of returns npos, and npos + 1 wraps to 0, so the whole name
// remains. "a/b\c.png" gives "c.png", and a path that ends in a separator gives an empty name.
std::string_view lastComponentOf(std::string_view path) { return path.substr(path.find_last_of("/\\") + 1); }

// Returns lines of 76 characters. Every full line ends with CR LF.
std::string base64LinesOf(std::string_view bytes) {
  constexpr size_t kLineLength = 76;
  if (bytes.size() > INT32_MAX) throw Failure(E_INVALIDARG, u"The data is too large to embed.");
  const Variant array = byteArrayOf(bytes);
  std::string digits, lines;
  appendBytes(digits, array.parray);
  lines.reserve(digits.size() + digits.size() / kLineLength * 2);
  for (size_t at = 0; at < digits.size(); at += kLineLength) {
    lines.append(digits, at, kLineLength);
    // The last line gets a line break too if it is full. 57 bytes make 76 digits and one line with
    // CR LF; 60 bytes make 80 digits, so a full line with CR LF and then 4 digits without.
    if (at + kLineLength <= digits.size()) lines += "\r\n";
  }
  return lines;
}

template <class I>
Ref<I> requireObject(const VARIANT& value) {
  Ref<I> object = objectIn<I>(value);
  if (!object) throw Failure(E_INVALIDARG, u"The value does not suit the property type.");
  return object;
}

std::string wholeContentOf(IStream& stream) {
  // The position may be anywhere: after imageFileOf it is behind the picture just written, and a
  // caller's stream may have been read already. Without this step the start of the content would
  // be lost.
  check(stream.Seek(0, SeekFrom::Start, nullptr));
  return readToEnd(stream);
}

std::string imageFileOf(IPicture& picture) {
  const Ref<IStream> stream = memoryStreamOf({});
  check(picture.SaveAsFile(stream.get(), true, nullptr));
  return wholeContentOf(*stream);
}

Variant extractFile(XmlNode node, EmbeddedFiles files) {
  // The node may be the text inside the element that carries the file name, so the parent is asked
  // first. The node's own attribute counts only if the parent has none, as for an element without
  // children.
  std::optional<std::string_view> name = node.parent() ? node.parent().attribute(kOriginalFileName) : std::nullopt;
  if (!name) name = node.attribute(kOriginalFileName);
  std::optional<std::string> bytes;
  // With NameOnly nothing is decoded. The null pointer passed below then makes temporaryFile
  // return a path without creating anything.
  if (files == EmbeddedFiles::Write) bytes = embeddedBytesOf(node);
  return toUtf16(temporaryFile(name.value_or(""), bytes ? &*bytes : nullptr).native());
}

Variant stringValue(std::string_view utf8) {
  Variant value;
  check(answer(&value.bstrVal, utf8));
  // The type is set last. If check throws, the Variant is still empty and does not try to free a
  // string.
  value.vt = VT_BSTR;
  return value;
}

}  // namespace

vornXmlPropertyType propertyTypeOf(XmlNode element) {
  const auto name = requireElement(element).attribute(kTypeAttribute);
  // The comparison is exact, so "picture" in lower case is an unknown name and, like a missing
  // attribute, yields vornXmlText.
  const auto found = name ? std::ranges::find(kTypeNames, *name) : std::end(kTypeNames);
  return found == std::end(kTypeNames) ? vornXmlText : static_cast<vornXmlPropertyType>(found - kTypeNames);
}

void setPropertyType(XmlNode element, int32_t type) {
  const bool isKnown = type >= 0 && type < std::ssize(kTypeNames);
  requireElement(element).setAttribute(kTypeAttribute, kTypeNames[isKnown ? type : vornXmlText]);
}

Variant attributeValue(XmlNode element, std::u16string_view name) {
  const auto text = requireElement(element).attribute(toUtf8(name));
  return text ? stringValue(*text) : Variant::null();
}

std::string storedTextOf(const VARIANT* value) {
  if (!value) throw Failure(E_INVALIDARG);
  Variant converted;
  // A string is used where it is. Only other types go through a conversion, whose result
  // `converted` owns until the text has been copied.
  if (value->vt != VT_BSTR) check(convertValue(&converted, value, VT_BSTR));
  std::string text = toUtf8(view(value->vt == VT_BSTR ? value->bstrVal : converted.bstrVal));
  requireXmlText(text);
  return text;
}

BString readTextOf(const VARIANT& value) {
  if (isObjectType(value.vt)) throw Failure(E_FAIL, u"The value is a picture, not a string.");
  // Any type other than a string gives an empty text, a number as well, since nothing is converted
  // here.
  return view(value.vt == VT_BSTR ? value.bstrVal : nullptr);
}

std::optional<BString> firstTextOf(const VARIANT& values) {
  const auto found = elementsOf<VARIANT>(values);
  return found.empty() ? std::nullopt : std::optional(readTextOf(found.front()));
}

Variant ReadValue(XmlNode node, vornXmlPropertyType type, EmbeddedFiles files) {
  switch (type) {
    case vornXmlText:
      return stringValue(node.text());
    case vornXmlBinaryEnclosure:
    case vornXmlImage:
      return extractFile(node, files);
    case vornXmlPictureStream:
      return memoryStreamOf(embeddedBytesOf(node));
    case vornXmlPicture: {
      Ref<IPicture> picture;
      // The size 0 makes OleLoadPicture read the stream to its end. The temporary stream lives
      // until the whole call has returned.
      check(OleLoadPicture(memoryStreamOf(embeddedBytesOf(node)).get(), 0, true, IPicture::iid,
                           reinterpret_cast<void**>(picture.out())));
      return picture;
    }
    default:
      return {};
  }
}

std::string embeddedBytesOf(XmlNode node) {
  Variant array;
  if (const HRESULT result = readValue(node.text(), VT_ARRAY | VT_UI1, array); failed(result))
    throw Failure(result, u"The embedded data is not valid Base64.");
  const auto bytes = elementsOf<char>(array);
  return {bytes.begin(), bytes.end()};
}

std::filesystem::path temporaryFile(std::string_view name, const std::string* bytes) {
  name = lastComponentOf(name);
  // Without separators, these two are the names that would still lead out of the new folder or to
  // the folder itself. "../../a.txt" has become "a.txt" by now.
  if (name == "." || name == "..") throw Failure(E_FAIL, u"Not a valid file name: " + toUtf16(name));
  std::filesystem::path path = GenerateFileName(privateTempDirectory(), "tmp", "tmp");
  if (!name.empty()) {
    std::error_code error;
    // create_directory also returns false if the folder exists already, so a named file never
    // lands in a folder that something else made.
    if (bytes && !std::filesystem::create_directory(path, error))
      throwPathError(STG_E_WRITEFAULT, error.message(), path);
    path /= name;
  }
  // An existing file is kept and counts as a failure, so a returned path with bytes stands for a
  // file that this call wrote.
  if (bytes && !writePrivateFile(path, *bytes, IfFileExists::Keep))
    throwPathError(STG_E_WRITEFAULT, "The file exists already", path);
  return path;
}

// Chooses the encoding by type first and by the kind of value second. A type without a branch here
// leaves text_ unset, and writeTo then keeps the element's content.
EncodedValue::EncodedValue(const VARIANT& value, int32_t type) : type_(type) {
  const bool isFile = type == vornXmlBinaryEnclosure || type == vornXmlImage;
  if (type == vornXmlText) {
    text_ = storedTextOf(&value);
  } else if (type == vornXmlPicture) {
    text_ = base64LinesOf(imageFileOf(*requireObject<IPicture>(value)));
  } else if (type == vornXmlPictureStream || (isFile && isObjectType(value.vt))) {
    // A file type accepts an open stream as well as a path. A stream has no name, so fileName_
    // stays unset.
    text_ = base64LinesOf(wholeContentOf(*requireObject<IStream>(value)));
  } else if (isFile && value.vt == VT_BSTR) {
    const std::filesystem::path path = nativePath(view(value.bstrVal));
    // Only the last part of the path is stored, so the document does not reveal or depend on the
    // folder it came from.
    fileName_ = path.filename().native();
    requireXmlText(*fileName_);
    text_ = base64LinesOf(readToEnd(*openFileStream(path, FileStreamMode::Read)));
  } else if (isFile) {
    // A file type with neither a stream nor a path, such as VT_EMPTY, empties the element. This
    // differs from an unset text_, which would keep the content.
    text_ = "";
  }
}

void EncodedValue::writeTo(XmlNode element, MetadataAuthor author) const {
  // The claim comes before any change, so an element that is refused to the author keeps its type,
  // name and text together.
  if (!claimElement(requireElement(element), author)) return;
  // Text needs no type attribute, because a missing one already reads as text. Types outside the
  // range write none either.
  if (type_ > vornXmlText && type_ <= vornXmlPictureStream) setPropertyType(element, type_);
  if (fileName_) element.setAttribute(kOriginalFileName, *fileName_);
  if (text_) element.setText(*text_);
}

}  // namespace vorn
