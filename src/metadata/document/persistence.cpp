// The stream form of a document is its XML, without a version or a length.
#include "framework/documents/document.h"
#include "framework/streams/stream_bytes.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "metadata/document/xml_property_set.h"
#include "platform/values/text_literal.h"
#include "resources/texts.h"

namespace vorn {
namespace {

// Serialize stores the XML under this name and Deserialize searches for it, so the two share one
// constant. Data written under another name would be refused with E_FAIL.
constexpr char16_t kDocumentElement[] = u"XmlDoc";

std::shared_ptr<XmlTree> readDocument(IStream& stream) {
  uint64_t start = 0;
  // Position 0 counts as a whole file. If Seek fails, the position is unknown and the stream is
  // treated as one that may hold more than the document.
  const bool isFile = succeeded(stream.Seek(0, SeekFrom::Current, &start)) && start == 0;
  const std::string bytes = readToEnd(stream);
  if (isFile) return parseXmlBytes(bytes, nullptr);
  // The document is inside a stream that may hold other objects after it. A stream that cannot seek may still end with
  // a line break.
  size_t size = 0;
  // Here the parser also reports how many bytes belong to the document, so that what follows is
  // not taken for a syntax error.
  auto tree = parseXmlBytes(bytes, &size);
  if (const std::string_view rest = std::string_view(bytes).substr(size); !rest.empty()) {
    // readToEnd has consumed the following objects too, so the stream goes back to the first byte
    // after the document. With 500 bytes read and a document of 420, it moves by -80.
    const HRESULT result = stream.Seek(-std::ssize(rest), SeekFrom::Current, nullptr);
    // A failed Seek matters only if something other than white space was consumed, because the
    // next reader would miss it.
    if (!trimmed(rest).empty()) check(result);
  }
  return tree;
}

}  // namespace

HRESULT XmlPropertySet::describe(const XmlSyntaxError& error) {
  // The number brings its own leading space, so the text resources need none at their end.
  const auto number = [](int value) { return u' ' + toUtf16(std::to_string(value)); };
  const std::u16string description = formatText(text::XmlErrorOnLine, {}) + number(error.position.line) + u", " +
                                     formatText(text::XmlErrorPosition, {}) + number(error.position.column) + u".\n" +
                                     error.message;
  return RaiseComError(error.result, 0, description.c_str(), IPersistStreamInit::iid);
}

HRESULT DocumentPersistence::IsDirty() noexcept {
  // Both answers are success codes, so a caller has to compare with S_OK; a test for success would
  // take an unchanged document for a modified one.
  return attempt<IPersistStreamInit>([&] { return document().tree().isModified() ? S_OK : S_FALSE; });
}

HRESULT DocumentPersistence::Load(IStream* stream) noexcept {
  if (!stream) return E_POINTER;
  return entry<XmlPropertySet>().attemptParsing<IPersistStreamInit>(
      [&] { document().replaceContent([&] { return readDocument(*stream); }); });
}

HRESULT DocumentPaths::LoadFromText(BSTR xml) noexcept {
  return entry<XmlPropertySet>().attemptParsing<IXmlPropertySet2>(
      [&] { document().replaceContent([&] { return parseXmlText(toUtf8(view(xml))); }); });
}

HRESULT DocumentPersistence::Save(IStream* stream, int32_t clearDirty) noexcept {
  return attempt<IPersistStreamInit>([&] {
    XmlTree& tree = document().tree();
    if (!stream) throw Failure(E_POINTER);
    // The bytes are complete before the stream is touched. If the conversion throws, the stream
    // keeps its old content.
    const std::string bytes = xmlBytesOf(tree);
    // The rest of a longer, older document must not remain. Not every stream can be cut.
    if (uint64_t position = 0; succeeded(stream->Seek(0, SeekFrom::Current, &position)))
      static_cast<void>(stream->SetSize(position));
    writeAll(*stream, bytes);
    // This comes after writeAll, so an exception during writing leaves the document modified. A
    // caller that passes 0 writes a copy and the document still counts as unsaved.
    if (clearDirty) tree.markSaved();
  });
}

HRESULT DocumentPersistence::GetSizeMax(uint64_t* size) noexcept {
  // Converts the whole document just to measure it, so a call costs about as much as the
  // conversion in Save.
  return produce<IPersistStreamInit>(size, [&] { return xmlBytesOf(document().tree()).size(); });
}

HRESULT DocumentPersistence::Serialize(IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  return guard([&] {
    BString xml(u"");
    if (document().hasTree()) {
      // The comments are removed from a copy, so the open document keeps its own. Without a tree,
      // the empty string is stored, which Deserialize reads as "no document".
      const std::shared_ptr<XmlTree> copy = document().tree().copy();
      DeleteNodes(selectFrom(copy->document(), "//comment()"), false);
      xml = toUtf16(copy->document().xml());
    }
    check(data->put_TypeName(BString(XmlPropertySet::about.xmlType)));
    check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
    check(data->AddString(BString(kDocumentElement), xml));
  });
}

HRESULT DocumentPersistence::Deserialize(IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  int32_t index = 0;
  // Any result but S_OK counts as not found, including success codes such as S_FALSE, since the
  // index would then mean nothing.
  if (data->Find(operator""_bstr<kDocumentElement>(), &index) != S_OK)
    return refuse<IXMLSerialize>(E_FAIL, kDocumentElement);
  BString xml;
  RETURN_IF_FAILED(data->GetString(index, xml.out()));
  if (xml.empty()) return document().adopt(nullptr, {}), S_OK;  // saved without a document
  // The stored text takes the same way as text from a caller, so a syntax error in it is reported
  // with line and position.
  return entry<DocumentPaths>().LoadFromText(xml);
}

}  // namespace vorn
