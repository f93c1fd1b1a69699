#include "support/persisted.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/failing_memory.h"

namespace vorn {
namespace {

Ref<IPropertySet> propertiesFor(int32_t documentVersion) {
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  const Variant uri(XmlNamespaceUtil::MapVersionToNamespace(documentVersion));
  EXPECT_EQ(properties->SetProperty(BString(c_xml_doc_ns_property), &uri), S_OK);
  return properties;
}

Ref<IUnknown> newOneLike(IUnknown* object) {
  Guid clsid;
  EXPECT_EQ(query<IClassID>(object)->GetCLSID(&clsid), S_OK);
  return create<IUnknown>(clsid);
}

std::vector<char> bytesOf(IStream* stream) {
  std::vector<char> bytes(bytesLeft(stream));
  EXPECT_EQ(QxStreamRead(stream, bytes.data(), static_cast<uint32_t>(bytes.size())), S_OK);
  return bytes;
}

HRESULT load(IUnknown* model, const std::vector<char>& bytes, size_t length) {
  Ref<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(QxStreamWrite(stream.get(), bytes.data(), static_cast<uint32_t>(length)), S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  return query<IPersistStream>(newOneLike(model))->Load(stream.get());
}

}  // namespace

std::u16string takeErrorText() {
  Ref<IErrorInfo> info;
  BString text;
  if (GetErrorInfo(0, info.out()) == S_OK) static_cast<void>(info->GetDescription(text.out()));
  return text.str();
}

bool equal(IUnknown* a, IUnknown* b) {
  VARIANT_BOOL same = VARIANT_FALSE;
  const HRESULT result = query<IClone>(a)->IsEqual(query<IClone>(b).get(), &same);
  EXPECT_EQ(result, same ? S_OK : S_FALSE);
  return same;
}

Ref<IStream> saved(IUnknown* object, int32_t documentVersion) {
  Ref<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(setStreamDocumentVersion(stream.get(), documentVersion), S_OK);
  EXPECT_EQ(query<IPersistStream>(object)->Save(stream.get(), true), S_OK);
  const bool tracksChanges = query<IPersistStream>(newOneLike(object))->IsDirty() == S_FALSE;
  EXPECT_EQ(query<IPersistStream>(object)->IsDirty(), tracksChanges ? S_FALSE : S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  return stream;
}

std::string savedXml(IUnknown* object, int32_t documentVersion) {
  std::string xml;
  EXPECT_GE(saveXml(object, u"Object", propertiesFor(documentVersion).get(), xml), 0);
  return xml;
}

std::u16string savedJson(IUnknown* object) {
  std::u16string json;
  EXPECT_EQ(saveJson(object, nullptr, json), S_OK);
  return json;
}

Ref<IUnknown> throughStream(IUnknown* object, int32_t documentVersion) {
  const auto stream = saved(object, documentVersion);
  auto copy = newOneLike(object);
  if (failed(query<IPersistStream>(copy)->Load(stream.get()))) return nullptr;
  EXPECT_EQ(bytesLeft(stream.get()), 0u);
  return copy;
}

Ref<IUnknown> throughXml(IUnknown* object, int32_t documentVersion) {
  const std::string xml = savedXml(object, documentVersion);
  Ref<IUnknown> copy;
  EXPECT_EQ(loadXml(xml, nullptr, copy), S_OK) << xml;
  return copy;
}

Ref<IUnknown> throughJson(IUnknown* object) {
  auto copy = newOneLike(object);
  return succeeded(loadJson(savedJson(object), nullptr, copy.get())) ? copy : nullptr;
}

static void expectDamagedStreamsAreSurvived(IUnknown* object) {
  std::vector<char> bytes = bytesOf(saved(object).get());
  for (size_t length = 0; length < bytes.size(); ++length)
    EXPECT_LT(load(object, bytes, length), 0) << "a stream of " << length << " bytes";
  constexpr size_t kMemoryForAll = 1 << 20;
  const FailingMemory memory(INT32_MAX);
  for (char& byte : bytes)
    for (const char other : {'\0', '\x7F', '\xFF'}) {
      const char right = std::exchange(byte, other);
      static_cast<void>(load(object, bytes, bytes.size()));
      byte = right;
    }
  EXPECT_LT(memory.largest(), kMemoryForAll) << "a count was believed";
  bytes[1] = 0x7F;
  static_cast<void>(takeErrorText());
  EXPECT_EQ(load(object, bytes, bytes.size()), E_FAIL) << "a newer version";
  EXPECT_NE(takeErrorText().find(u"version"), std::u16string::npos);
}

// `read` answers how it went.
template <class Text, class Read>
static void expectDamagedTextsAreSurvived(Text text, Read&& read) {
  for (size_t length = 0; length < text.size(); ++length) EXPECT_LT(read(text.substr(0, length)), 0) << length;
  for (auto& character : text) {
    character ^= 1;
    static_cast<void>(read(text));
    character ^= 1;
  }
}

void expectDamageIsSurvived(IUnknown* object) {
  if (query<IPersistStream>(object)) expectDamagedStreamsAreSurvived(object);
  if (query<IXMLSerialize>(object))
    expectDamagedTextsAreSurvived(savedXml(object), [](const std::string& xml) {
      Ref<IUnknown> copy;
      const HRESULT result = loadXml(xml, nullptr, copy);
      EXPECT_TRUE(succeeded(result) || !copy) << "half an object";
      return result;
    });
  if (query<IJSONObjectSerialize>(object))
    expectDamagedTextsAreSurvived(savedJson(object), [&](const std::u16string& json) {
      return loadJson(json, nullptr, newOneLike(object).get());
    });
}

}  // namespace vorn
