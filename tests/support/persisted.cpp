/*
 * Checks that objects can be written as a stream, XML or JSON and read back, also when memory runs
 * out or the input is damaged. The save functions produce one form each, and the functions named
 * through... load it into another object. The expect... functions combine these for the forms
 * whose interfaces the object has. They mostly compare saved forms, which works for classes that
 * cannot compare themselves.
 */
#include "support/persisted.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <vector>

#include <vorn/dataset_names.h>
#include <vorn/metadata.h>
#include <vorn/replica_descriptions.h>

#include "support/failing_memory.h"

namespace vorn {
namespace {

// saveXml learns the document version from these properties, as the namespace that belongs to that
// version.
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

// Reads from the current position to the end, so the stream must be rewound first, as saved()
// does.
std::vector<char> bytesOf(IStream* stream) {
  std::vector<char> bytes(bytesLeft(stream));
  EXPECT_EQ(QxStreamRead(stream, bytes.data(), static_cast<uint32_t>(bytes.size())), S_OK);
  return bytes;
}

// Loads only the first `length` bytes into a new object, to imitate a stream that was cut off.
// Returns the result of Load for the caller to judge.
HRESULT load(IUnknown* model, const std::vector<char>& bytes, size_t length) {
  Ref<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(QxStreamWrite(stream.get(), bytes.data(), static_cast<uint32_t>(length)), S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  return query<IPersistStream>(newOneLike(model))->Load(stream.get());
}

}  // namespace

// Also checks that the two answers of IsEqual agree: S_OK goes with true and S_FALSE with false.
bool equal(IUnknown* a, IUnknown* b) {
  VARIANT_BOOL same = VARIANT_FALSE;
  const HRESULT result = query<IClone>(a)->IsEqual(query<IClone>(b).get(), &same);
  EXPECT_EQ(result, same ? S_OK : S_FALSE);
  return same;
}

// Returns the stream rewound and ready for loading. It also checks the dirty state, which is why
// it notes that state before saving.
Ref<IStream> saved(IUnknown* object, int32_t documentVersion) {
  Ref<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(setStreamDocumentVersion(stream.get(), documentVersion), S_OK);
  const auto persisted = query<IPersistStream>(object);
  const HRESULT wasDirty = persisted->IsDirty();
  EXPECT_EQ(persisted->Save(stream.get(), true), S_OK);
  EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  // A new object that already reports S_OK belongs to a class that does not track changes, so it
  // is expected to stay dirty after saving.
  const bool tracksChanges = query<IPersistStream>(newOneLike(object))->IsDirty() != S_OK;
  const HRESULT afterWriting = tracksChanges ? S_FALSE : S_OK;
  // The stream is at its start, so bytesLeft gives all that was written. If Save wrote nothing,
  // the dirty state must be what it was before.
  EXPECT_EQ(persisted->IsDirty(), bytesLeft(stream.get()) > 0 ? afterWriting : wasDirty);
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

// Returns null if loading fails. A successful load must also consume every byte, or whatever
// follows the object in a longer stream would be read from the wrong place.
Ref<IUnknown> throughStream(IUnknown* object, int32_t documentVersion) {
  const auto stream = saved(object, documentVersion);
  auto copy = newOneLike(object);
  if (failed(query<IPersistStream>(copy)->Load(stream.get()))) return nullptr;
  EXPECT_EQ(bytesLeft(stream.get()), 0u);
  return copy;
}

// Needs no new object of the same class, unlike the stream and JSON forms: loadXml creates the
// object itself.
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

void expectEveryFormReadsBack(IUnknown* object) {
  const auto expectSame = [&](const Ref<IUnknown>& copy, auto&& save) {
    ASSERT_TRUE(copy);
    EXPECT_EQ(save(copy.get()), save(object));
  };
  if (query<IPersistStream>(object)) {
    const auto copy = throughStream(object);
    expectSame(copy, [](IUnknown* each) { return bytesOf(saved(each).get()); });
    // Property sets from XML are compared by their bytes alone, not with IsEqual.
    const bool isComparable = query<IClone>(object) && !query<IXmlPropertySet>(object);
    EXPECT_TRUE(!isComparable || equal(object, copy.get()));
  }
  if (query<IXMLSerialize>(object)) expectSame(throughXml(object), [](IUnknown* each) { return savedXml(each); });
  if (query<IJSONObjectSerialize>(object) || query<IJSONArraySerialize>(object))
    expectSame(throughJson(object), savedJson);
}

namespace {

// Runs the action with more and more allocations allowed, until none fails. Calls `verify` whenever it succeeds.
template <class Action, class Verify>
void forEachShortage(const char* form, Action&& action, Verify&& verify) {
  bool isShort = true;
  // Tries every count up to 32, then takes growing steps to save time: 32 is followed by 34, and
  // 64 by 67.
  for (int32_t allowed = 0; isShort; allowed += 1 + allowed / 32) {
    SCOPED_TRACE(testing::Message() << form << " with " << allowed << " allocations");
    HRESULT result = S_OK;
    {
      // The block ends the shortage before the checks below, which allocate memory themselves.
      const FailingMemory memory(allowed);
      result = action();
      isShort = memory.refused();
    }
    // An error is accepted only if an allocation was refused. Success despite a refusal is
    // accepted too, but then `verify` must find the result complete.
    EXPECT_TRUE(isShort || succeeded(result));
    if (succeeded(result)) verify();
  }
}

}  // namespace

// Each form is first saved with enough memory as the reference. A run that is short of memory may
// fail, but must not report success with something left out.
void expectNothingIsMissingWithoutMemory(IUnknown* object) {
  Guid clsid;
  ASSERT_EQ(query<IClassID>(object)->GetCLSID(&clsid), S_OK);
  if (query<IXMLSerialize>(object)) {
    const std::string whole = savedXml(object);
    const auto properties = propertiesFor(kNewestDocumentVersion);
    std::string xml;
    Ref<IUnknown> copy;
    forEachShortage(
        "saving XML", [&] { return saveXml(object, u"Object", properties.get(), xml); },
        [&] { EXPECT_EQ(xml, whole); });
    forEachShortage(
        "loading XML", [&] { return loadXml(whole, nullptr, copy); },
        [&] { EXPECT_TRUE(copy && savedXml(copy.get()) == whole); });
  }
  if (query<IJSONObjectSerialize>(object) || query<IJSONArraySerialize>(object)) {
    const std::u16string whole = savedJson(object);
    std::u16string json;
    forEachShortage(
        "saving JSON", [&] { return saveJson(object, nullptr, json); }, [&] { EXPECT_EQ(json, whole); });
    Ref<IUnknown> copy;
    forEachShortage(
        "loading JSON",
        [&] {
          // A new object for each run keeps what a failed load left behind out of the next one.
          // Its creation is part of the action, so it runs short of memory too.
          RETURN_IF_FAILED(create(clsid, copy));
          return loadJson(whole, nullptr, copy.get());
        },
        [&] { EXPECT_EQ(savedJson(copy.get()), whole); });
  }
  if (query<IPersistStream>(object)) {
    const std::vector<char> whole = bytesOf(saved(object).get());
    Ref<IUnknown> copy;
    forEachShortage(
        "loading a stream",
        [&] {
          Ref<IStream> stream;
          RETURN_IF_FAILED(create(clsid, copy));
          RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
          RETURN_IF_FAILED(QxStreamWrite(stream.get(), whole.data(), static_cast<uint32_t>(whole.size())));
          RETURN_IF_FAILED(stream->Seek(0, SeekFrom::Start, nullptr));
          return query<IPersistStream>(copy)->Load(stream.get());
        },
        [&] { EXPECT_EQ(bytesOf(saved(copy.get()).get()), whole); });
  }
  // The collections of a catalog implement IClone, but their elements have no stream form.
  Ref<IClone> whole, copy;
  // Skips classes whose Clone fails even with enough memory. The first clone serves as the
  // reference for the later ones.
  if (const auto cloneable = query<IClone>(object); cloneable && succeeded(cloneable->Clone(whole.out())))
    forEachShortage(
        "cloning", [&] { return cloneable->Clone(copy.out()); },
        [&] {
          ASSERT_TRUE(copy);
          if (query<IXMLSerialize>(object))
            EXPECT_EQ(savedXml(copy.get()), savedXml(whole.get()));
          else
            EXPECT_TRUE(equal(whole.get(), copy.get()));
        });
}

namespace {

// Reads damaged input and ignores the result. A corrupt count in it must not cause a large allocation or a long loop.
template <class Read>
void expectCheap(Read&& read) {
  constexpr size_t kMostAtOnce = 1 << 20;
  const std::clock_t start = std::clock();
  // Refuses nothing in practice, as the allowance is INT32_MAX. It is here to record the largest
  // request.
  const FailingMemory memory(INT32_MAX);
  static_cast<void>(read());
  EXPECT_LT(memory.largest(), kMostAtOnce) << "a count was not validated";
  // std::clock measures processor time, so waiting for other processes does not count.
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC) << "a count was not validated";
}

// Every shortened stream must be refused. A stream with changed bytes may load or fail, since the
// change can yield another valid value, but it must stay cheap.
void expectStreamDamageIsSurvived(IUnknown* object) {
  std::vector<char> bytes = bytesOf(saved(object).get());
  for (size_t length = 0; length < bytes.size(); ++length)
    EXPECT_LT(load(object, bytes, length), 0) << "a stream of " << length << " bytes";
  const auto tryWith = [&](size_t place, std::string_view others) {
    const std::vector<char> whole = bytes;
    // Cuts the replacement off at the end of the stream. In a stream of 10 bytes, the 4 bytes of
    // `count` at place 8 are cut to 2.
    std::ranges::copy(others.substr(0, bytes.size() - place), bytes.begin() + place);
    expectCheap([&] { return load(object, bytes, bytes.size()); });
    bytes = whole;
  };
  // A large positive count, which a check for negative numbers alone would let through. It is
  // written at every place, because the positions of the real counts are not known here.
  const int32_t count = 2'000'000'000;
  for (size_t place = 0; place < bytes.size(); ++place) {
    for (const char other : {'\0', '\x7F', '\xFF'}) tryWith(place, {&other, 1});
    tryWith(place, {reinterpret_cast<const char*>(&count), sizeof count});
  }
  if (query<IDBTableNameImpl>(object) || query<IXmlPropertySet>(object))
    return;                                        // their streams have no version number
  if (query<IReplicaDescription>(object)) return;  // it reads newer versions
  // Changing the second byte must make the version number too new for the class, so that Load
  // fails with E_FAIL and an error text that mentions the version.
  bytes[1] = 0x7F;
  // Discards the text left by the damaged loads above, so that the check below sees only the error
  // of the next load.
  static_cast<void>(takeErrorText());
  EXPECT_EQ(load(object, bytes, bytes.size()), E_FAIL) << "a newer version";
  EXPECT_NE(takeErrorText().find(u"version"), std::u16string::npos);
}

// `read` takes the text and returns an HRESULT.
template <class Text, class Read>
void expectTextDamageIsSurvived(Text text, Read&& read) {
  // Every proper beginning of the text must be refused, including the empty one.
  for (size_t length = 0; length < text.size(); ++length) EXPECT_LT(read(text.substr(0, length)), 0) << length;
  for (auto& letter : text) {
    // Flips the lowest bit, which gives a similar character: '0' becomes '1', and '1' becomes '0'.
    // The same operation after the read restores the letter, so only one is wrong at a time.
    letter ^= 1;
    expectCheap([&] { return read(text); });
    letter ^= 1;
  }
}

}  // namespace

void expectDamageIsSurvived(IUnknown* object) {
  if (query<IPersistStream>(object)) expectStreamDamageIsSurvived(object);
  if (query<IXMLSerialize>(object))
    expectTextDamageIsSurvived(savedXml(object), [](std::string_view xml) {
      Ref<IUnknown> copy;
      const HRESULT result = loadXml(xml, nullptr, copy);
      // A load may succeed despite a changed letter, but one that fails must leave `copy` null.
      EXPECT_TRUE(succeeded(result) || !copy) << "a failed load returned an object";
      return result;
    });
  // JSON is loaded into an existing object, so each attempt gets a new one.
  if (query<IJSONObjectSerialize>(object) || query<IJSONArraySerialize>(object))
    expectTextDamageIsSurvived(
        savedJson(object), [&](std::u16string_view json) { return loadJson(json, nullptr, newOneLike(object).get()); });
}

}  // namespace vorn
