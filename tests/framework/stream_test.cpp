// Values and objects written to a stream and read back, from damaged streams too.
#include "framework/streams/stream.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>

#include <vorn/collections.h>
#include <vorn/streams.h>

#include "framework/documents/document.h"
#include "framework/streams/stream_bytes.h"
#include "platform/component.h"
#include "platform/values/variant.h"
#include "support/stream_stubs.h"

namespace vorn {
namespace {

using std::literals::operator""sv;

Ref<IStream> newStream(std::string_view bytes = {}) {
  const auto stream = create<IByteBufferStream>(CLSID_MemoryStream);
  EXPECT_EQ(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())), S_OK);
  return stream;
}
std::string bytesOf(const Ref<IStream>& stream) {
  void* data = nullptr;
  uint32_t size = 0;
  EXPECT_EQ(query<IByteBufferStream>(stream)->GetBuffer(&data, &size), S_OK);
  return {static_cast<const char*>(data), size};
}
void rewind(const Ref<IStream>& stream) { EXPECT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK); }

template <class T>
Variant arrayOf(VARTYPE type, std::initializer_list<T> values) {
  Variant result = makeArray(type, values.size());
  std::copy(values.begin(), values.end(), elementsOf<T>(result).begin());
  return result;
}
Variant texts(std::initializer_list<const char16_t*> values) {
  Variant result = makeArray(VT_BSTR, values.size());
  std::ranges::transform(values, elementsOf<BSTR>(result).begin(), SysAllocString);
  return result;
}
Variant values(std::initializer_list<Variant> values) {
  Variant result = makeArray(VT_VARIANT, values.size());
  std::ranges::transform(values, elementsOf<VARIANT>(result).begin(), [](Variant value) { return value.detach(); });
  return result;
}

void put(const Ref<IPropertySet>& set, std::u16string_view name, const Variant& value) {
  EXPECT_EQ(set->SetProperty(BString(name), &value), S_OK);
}

constexpr std::u16string_view kText = u"gr\u00fc\0\u00dfe \U0001F30D"sv;

// One property for each kind of value.
Ref<IPropertySet> everything() {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  const auto inner = create<IPropertySet>(CLSID_PropertySet);
  const auto names = create<IStringArray>(CLSID_StringArray);
  EXPECT_EQ(names->Add(BString(u"first")), S_OK);
  put(inner, u"names", names);
  const Variant all[] = {
      Variant(),
      Variant::null(),
      int16_t{-2},
      int32_t{-70000},
      int64_t{1} << 40,
      0.1f,
      0.1,
      true,
      Variant::ofDate(45443.5),
      u"",
      kText,
      arrayOf<uint8_t>(VT_UI1, {1, 2, 3}),
      arrayOf<int64_t>(VT_I8, {-1}),
      makeArray(VT_R8, 0),
      texts({u"a", nullptr, u"ccc"}),
      values({int32_t{1}, u"two", values({3.0})}),
      inner,
      Ref<IUnknown>(),
  };
  char16_t name = u'a';
  for (const Variant& value : all) put(set, {&name, 1}, value), ++name;
  return set;
}

TEST(StreamTest, EveryValueTypeRoundTrips) {
  const auto written = everything();
  const auto stream = newStream();
  ASSERT_EQ(SaveObject(written.get(), stream.get(), false), S_OK);
  ASSERT_EQ(write(stream.get(), uint16_t{0xABCD}), S_OK);
  rewind(stream);
  Ref<IPropertySet> found;
  ASSERT_EQ(read(stream.get(), found), S_OK);
  uint16_t behind = 0;
  EXPECT_EQ(read(stream.get(), behind), S_OK);
  EXPECT_EQ(behind, 0xABCD) << "nothing more was read than was written";
  EXPECT_EQ(bytesLeft(stream.get()), 0u);

  // Saving the loaded values gives the same bytes again.
  const auto again = newStream();
  ASSERT_EQ(SaveObject(found.get(), again.get(), false), S_OK);
  std::string first = bytesOf(stream);
  first.resize(first.size() - 2);
  EXPECT_EQ(bytesOf(again), first);

  Variant value;
  EXPECT_EQ(found->GetProperty(BString(u"k"), &value), S_OK);
  EXPECT_EQ(view(value.bstrVal), kText);
}

TEST(StreamTest, AnObjectStartsWithItsClassIdAndFourBytes) {
  const auto stream = newStream();
  const auto names = create<IStringArray>(CLSID_StringArray);
  ASSERT_EQ(SaveObject(names.get(), stream.get(), false), S_OK);
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  Guid clsid;
  uint32_t unused = 0;
  ASSERT_EQ(read(stream.get(), clsid), S_OK);
  ASSERT_EQ(read(stream.get(), unused), S_OK);
  EXPECT_EQ(clsid, CLSID_StringArray);
  const auto other = create<IPersistStream>(CLSID_StringArray);
  EXPECT_EQ(other->Load(stream.get()), S_OK);
}

TEST(StreamTest, UnsupportedValuesAndClassesFail) {
  const auto stream = newStream();
  const auto set = create<ISet>(CLSID_Set);
  EXPECT_EQ(SaveObject(set.get(), stream.get(), false), E_NOINTERFACE);
  VARIANT reference{};
  reference.vt = VT_BYREF | VT_I4;
  EXPECT_EQ(write(stream.get(), reference), DISP_E_BADVARTYPE);
  EXPECT_EQ(bytesOf(stream), "");

  const auto load = [&](const Guid& clsid) {
    const auto damaged = newStream();
    EXPECT_EQ(write(damaged.get(), clsid), S_OK);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(write(damaged.get(), uint32_t{0}), S_OK);
    rewind(damaged);
    void* out = set.get();
    const HRESULT result = LoadObject(&out, IUnknown::iid, damaged.get());
    const auto loaded = Ref<IUnknown>::adopt(static_cast<IUnknown*>(out));
    EXPECT_EQ(bool(loaded), result == S_OK && clsid != Guid{});
    return result;
  };
  EXPECT_EQ(load(Guid{"5A9C1D10-0000-4000-8000-0000000000FF"}), REGDB_E_CLASSNOTREG);
  EXPECT_EQ(load(CLSID_Set), E_NOINTERFACE);
  EXPECT_EQ(load(Guid{}), S_OK);
  EXPECT_EQ(load(CLSID_PropertySet), S_OK) << "without properties";
}

TEST(StreamTest, EveryTruncatedStreamFails) {
  const auto stream = newStream();
  ASSERT_EQ(SaveObject(everything().get(), stream.get(), false), S_OK);
  const std::string bytes = bytesOf(stream);
  for (size_t length = 0; length < bytes.size(); ++length) {
    Ref<IPropertySet> found;
    EXPECT_EQ(read(newStream(bytes.substr(0, length)).get(), found), STG_E_READFAULT) << length;
    EXPECT_FALSE(found);
  }
}

TEST(StreamTest, DamagedBytesDoNotCrashTheReader) {
  const auto stream = newStream();
  ASSERT_EQ(SaveObject(everything().get(), stream.get(), false), S_OK);
  const std::string bytes = bytesOf(stream);
  for (size_t at = 0; at < bytes.size(); ++at)
    for (const char damage : {'\x00', '\x0C', '\x20', '\x7F', '\xFF'}) {
      std::string damaged = bytes;
      damaged[at] = damage;
      Ref<IPropertySet> found;
      static_cast<void>(read(newStream(damaged).get(), found));
    }
}

TEST(StreamTest, LengthsBeyondTheEndOfTheStreamFail) {
  const auto readsAs = [](auto&& value, std::initializer_list<uint32_t> start) {
    const auto stream = newStream();
    for (const uint32_t each : start) EXPECT_EQ(write(stream.get(), each), S_OK);
    rewind(stream);
    return read(stream.get(), value);
  };
  for (const uint32_t length : {0x10001u, 0x3FFFFFFFu, 0x7FFFFFFFu, 0x80000001u, 0xFFFFFFFFu}) {
    EXPECT_EQ(readsAs(std::u16string(), {length}), STG_E_READFAULT);
    EXPECT_EQ(readsAs(std::vector<double>(), {length & 0x7FFFFFFF}), E_FAIL);
    const auto array = [&](VARTYPE type) {
      const auto stream = newStream();
      EXPECT_EQ(write(stream.get(), VARTYPE(VT_ARRAY | type)), S_OK);
      EXPECT_EQ(write(stream.get(), length), S_OK);
      rewind(stream);
      Variant value(u"before");
      const HRESULT result = read(stream.get(), value);
      EXPECT_EQ(view(value.bstrVal), u"before");
      return result;
    };
    for (const VARTYPE type : {VT_UI1, VT_R8, VT_BSTR, VT_UNKNOWN, VT_VARIANT}) EXPECT_EQ(array(type), STG_E_READFAULT);
  }
}

// A host's stream that supports only Read, so its remaining size is unknown. It records the peak heap
// growth since its construction.
class Pipe final : public Implements<Pipe, StreamStubs> {
 public:
  static constexpr ClassInfo about{.name = u"Pipe"};
  explicit Pipe(const Ref<IStream>& source) : source_(source) { rewind(source); }
  HRESULT Read(void* data, uint32_t size, uint32_t* read) noexcept override {
    mostTaken = std::max(mostTaken, heapSize() - start_);
    const HRESULT result = source_->Read(data, size, read);
    *read += excess;
    return result;
  }

  int64_t mostTaken = 0;
  uint32_t excess = 0;  // how many bytes too many it reports

 private:
  static int64_t heapSize() noexcept { return mallinfo2().uordblks + mallinfo2().hblkhd; }
  const Ref<IStream> source_;
  const int64_t start_ = heapSize();
};

TEST(StreamTest, HugeCountsInAStreamOfUnknownSizeFailInLittleMemory) {
  const auto expectCheapFailure = [](auto value, uint32_t count, VARTYPE type = VT_EMPTY, int depth = 1) {
    const auto stream = newStream();
    for (; depth > 0; --depth) {
      if (type != VT_EMPTY) check(write(stream.get(), type));
      check(write(stream.get(), count));
    }
    const auto pipe = make<Pipe, Pipe>(stream);
    EXPECT_EQ(read(pipe.get(), value), STG_E_READFAULT) << type;
    EXPECT_LT(pipe->mostTaken, 1 << 20) << type;
  };
  constexpr uint32_t kMany = 2'000'000'000;
  expectCheapFailure(std::u16string(), kMany);
  expectCheapFailure(std::vector<double>(), kMany);
  expectCheapFailure(Variant(), kMany, VT_BSTR);
  for (const VARTYPE type : {VT_UI1, VT_R8, VT_BSTR, VT_UNKNOWN, VT_VARIANT})
    expectCheapFailure(Variant(), kMany, VT_ARRAY | type);
  expectCheapFailure(Variant(), 30'000, VT_ARRAY | VT_VARIANT, 150);  // small arrays, deeply nested
}

TEST(StreamTest, LongValuesAreReadCompletelyFromAPipe) {
  std::u16string text(300'001, u' '), textRead;
  std::ranges::generate(text, [next = 0]() mutable { return char16_t(next++ % 251); });
  const Variant bytes = makeArray(VT_UI1, text.size());
  std::ranges::copy(text, elementsOf<uint8_t>(bytes).begin());
  const auto stream = newStream();
  ASSERT_EQ(write(stream.get(), text), S_OK);
  ASSERT_EQ(write(stream.get(), bytes), S_OK);

  const auto pipe = make<Pipe, IStream>(stream);
  Variant bytesRead;
  EXPECT_EQ(read(pipe.get(), textRead), S_OK);
  EXPECT_EQ(read(pipe.get(), bytesRead), S_OK);
  EXPECT_TRUE(textRead == text);
  EXPECT_TRUE(std::ranges::equal(elementsOf<uint8_t>(bytesRead), text));
}

TEST(StreamTest, AStreamThatReportsTooManyBytesIsRefused) {
  const auto pipe = make<Pipe, Pipe>(memoryStreamOf("abc"));
  pipe->excess = UINT32_MAX - 3;
  EXPECT_EQ(guard([&] { readToEnd(*pipe); }), STG_E_READFAULT);
}

TEST(StreamTest, DeepNestingFailsBeforeTheStackOverflows) {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  put(set, u"self", set);
  EXPECT_EQ(SaveObject(set.get(), newStream().get(), false), E_FAIL);
  ASSERT_EQ(set->RemoveProperty(BString(u"self")), S_OK);

  const auto stream = newStream();
  for (int i = 0; i < 100'000; ++i) {
    ASSERT_EQ(write(stream.get(), VARTYPE(VT_ARRAY | VT_VARIANT)), S_OK);
    ASSERT_EQ(write(stream.get(), uint32_t{1}), S_OK);
  }
  rewind(stream);
  Variant value;
  EXPECT_EQ(read(stream.get(), value), E_FAIL);
}

TEST(StreamTest, AStreamStoresItsDocumentVersion) {
  Ref<IStream> stream;
  ASSERT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(QxStreamGetDocumentVersion(stream.get()), kNewestDocumentVersion);
  EXPECT_EQ(setStreamDocumentVersion(stream.get(), 3), S_OK);
  EXPECT_EQ(QxStreamGetDocumentVersion(stream.get()), 3);
}

}  // namespace
}  // namespace vorn
