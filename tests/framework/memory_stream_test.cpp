// The memory stream, and access to its bytes as a buffer, an array and a file.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include <vorn/ref.h>
#include <vorn/streams.h>

#include "platform/answer.h"
#include "platform/values/variant.h"
#include "support/stream_stubs.h"

namespace vorn {
namespace {

// Takes nothing, without reporting a failure.
class FullStream final : public Implements<FullStream, StreamStubs> {
 public:
  static constexpr ClassInfo about{.name = u"FullStream"};
  HRESULT Write(const void*, uint32_t, uint32_t* written) noexcept override { return answer(written, 0); }
};

class MemoryStreamTest : public testing::Test {
 protected:
  void put(std::string_view text) {
    uint32_t written = 0;
    EXPECT_EQ(stream->Write(text.data(), static_cast<uint32_t>(text.size()), &written), S_OK);
    EXPECT_EQ(written, text.size());
  }
  // Returns all bytes from the start, whatever the position, and leaves the position unchanged. A
  // test can therefore call it between two reads or writes.
  std::string content() {
    void* data = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(stream->GetBuffer(&data, &size), S_OK);
    return {static_cast<const char*>(data), size};
  }

  const Ref<IByteBufferStream> stream = create<IByteBufferStream>(CLSID_MemoryStream);
};

TEST_F(MemoryStreamTest, ReadsAndWritesAtItsPosition) {
  put("abcdef");
  uint64_t position = 0;
  // Four back from the end of 6 bytes is position 2, so XY replaces cd and the read that follows
  // gets "ef". Reading fewer bytes than requested is still S_OK.
  EXPECT_EQ(stream->Seek(-4, SeekFrom::End, &position), S_OK);
  EXPECT_EQ(position, 2u);
  put("XY");
  EXPECT_EQ(content(), "abXYef");
  char buffer[8] = "";
  uint32_t read = 0;
  EXPECT_EQ(stream->Read(buffer, 8, &read), S_OK);
  EXPECT_EQ(std::string_view(buffer, read), "ef");
  // Would lead to -1, so it is refused and the position stays at 6. Moving past the end to 8 is
  // allowed: reading there gives nothing, and writing there extends the stream to 9 bytes.
  EXPECT_EQ(stream->Seek(-7, SeekFrom::Current, nullptr), E_INVALIDARG);
  EXPECT_EQ(stream->Seek(2, SeekFrom::Current, nullptr), S_OK);
  EXPECT_EQ(stream->Read(buffer, 8, &read), S_OK);
  EXPECT_EQ(read, 0u);
  put("!");
  EXPECT_EQ(content(), std::string("abXYef\0\0!", 9)) << "the gap is filled with zeros";
  EXPECT_EQ(stream->SetSize(2), S_OK);
  // The bytes gained by growing again must be zero, not the X and Y that were cut off.
  EXPECT_EQ(stream->SetSize(4), S_OK);
  EXPECT_EQ(content(), std::string("ab\0\0", 4));

  const auto copy = create<IStream>(CLSID_MemoryStream);
  uint64_t written = 0;
  // Copying begins at position 1 of 4, hence the 3 bytes below.
  EXPECT_EQ(stream->Seek(1, SeekFrom::Start, nullptr), S_OK);
  EXPECT_EQ(stream->CopyTo(copy.get(), UINT64_MAX, nullptr, &written), S_OK);
  StreamStatistics statistics{};
  EXPECT_EQ(copy->Stat(&statistics, 1), S_OK);
  EXPECT_EQ(written, 3u);
  EXPECT_EQ(statistics.size, 3u);
}

TEST_F(MemoryStreamTest, AnIncompleteCopyFails) {
  put("abcdef");
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  const auto full = make<FullStream, IStream>();
  // The target accepts no bytes but reports success, so CopyTo has to compare the counts and not
  // just look at the results.
  EXPECT_EQ(stream->CopyTo(full.get(), UINT64_MAX, nullptr, nullptr), STG_E_WRITEFAULT);
}

TEST_F(MemoryStreamTest, UsesTheCallersBufferUntilItGrows) {
  char memory[] = "rows";
  // With false the stream borrows the memory and writes straight into it. The fifth byte does not
  // fit, so the stream moves to a buffer of its own and the caller's text keeps its last state.
  ASSERT_EQ(stream->PutBuffer(memory, 4, false), S_OK);
  void* data = nullptr;
  uint32_t size = 0;
  ASSERT_EQ(stream->GetBuffer(&data, &size), S_OK);
  EXPECT_EQ(data, memory);
  put("R");
  EXPECT_STREQ(memory, "Rows");
  EXPECT_EQ(stream->Seek(0, SeekFrom::End, nullptr), S_OK);
  put("!");
  EXPECT_EQ(content(), "Rows!");
  EXPECT_STREQ(memory, "Rows");

  void* given = CoTaskMemAlloc(3);
  std::memcpy(given, "own", 3);
  // PutBuffer also rewinds the stream, which is why the O below replaces the first byte.
  ASSERT_EQ(stream->PutBuffer(given, 3, true), S_OK);  // the stream frees it; the sanitizer checks that
  put("O");
  EXPECT_EQ(content(), "Own");
}

TEST_F(MemoryStreamTest, ExportsAndImportsAByteArray) {
  put("abc");
  Variant bytes;
  const auto arrays = query<IByteArrayStream>(stream);
  ASSERT_EQ(arrays->ExportToVariant(&bytes), S_OK);
  EXPECT_EQ(elementsOf<char>(bytes).size(), 3u);
  // Changes the exported array, so that the import visibly replaces the stream's content.
  elementsOf<char>(bytes)[0] = 'A';
  ASSERT_EQ(arrays->ImportFromVariant(&bytes), S_OK);
  EXPECT_EQ(content(), "Abc");
  const Variant text(u"abc");
  EXPECT_EQ(arrays->ImportFromVariant(&text), E_INVALIDARG);
  // An empty array is valid input and empties the stream, whereas a string is refused.
  const Variant none = makeArray(VT_UI1, 0);
  EXPECT_EQ(arrays->ImportFromVariant(&none), S_OK);
  EXPECT_EQ(content(), "");
}

TEST_F(MemoryStreamTest, SavesToAndLoadsFromAFile) {
  const auto folder = std::filesystem::temp_directory_path() / "vorn-stream-test";
  std::filesystem::create_directories(folder);
  // The path mixes in backslashes, a space and a letter outside ASCII. The backslashes must act as
  // separators: saving fails further down once the folder is gone.
  const BString path(folder.u16string() + u"\\\\bytes \u00fc.bin");
  put("content");
  ASSERT_EQ(stream->SaveToFile(path), S_OK);
  // Makes the stream longer than the file, so loading must replace the content and not just
  // overwrite its beginning.
  put(" that grew");
  ASSERT_EQ(stream->LoadFromFile(path), S_OK);
  EXPECT_EQ(content(), "content");
  char first = 0;
  EXPECT_EQ(stream->Read(&first, 1, nullptr), S_OK);
  EXPECT_EQ(first, 'c') << "loading rewinds the stream";
  std::filesystem::remove_all(folder);

  EXPECT_EQ(stream->SaveToFile(path), STG_E_WRITEFAULT);
  EXPECT_EQ(stream->LoadFromFile(path), STG_E_FILENOTFOUND);
  EXPECT_TRUE(failed(stream->LoadFromFile(BString(u"/tmp")))) << "a directory cannot be loaded";
  // The failed loads must leave the previous content in place.
  EXPECT_EQ(content(), "content");
}

}  // namespace
}  // namespace vorn
