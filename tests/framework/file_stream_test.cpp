// Streams on files, and logs in the temporary directory.
#include "framework/files/file_stream.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <vorn/streams.h>

#include "framework/files/file_writer.h"
#include "framework/files/log_file.h"
#include "framework/files/private_files.h"
#include "framework/streams/stream.h"
#include "support/full_disk.h"

namespace vorn {
namespace {

// Opens through the class id, as a client would, and keeps just the result. The stream is released
// on return.
HRESULT openByClassId(const std::filesystem::path& path, FileStreamMode mode) {
  return create<IFileStream>(CLSID_FileStream)->Open(BString(path.u16string()), mode);
}

TEST(FileStream, MixesReadsWritesAndSeeks) {
  const Ref<IStream> stream = temporaryFileStream();
  ASSERT_EQ(QxStreamWrite(stream.get(), "abcdef", 6), S_OK);
  // Moves to position 1. Reading b and writing X over c leaves "def", and reading d leads to
  // position 4. Cutting the file to 5 bytes then gives "abXde".
  ASSERT_EQ(stream->Seek(-5, SeekFrom::End, nullptr), S_OK);
  EXPECT_EQ(readBlock<std::string>(stream.get(), 1), "b");
  ASSERT_EQ(QxStreamWrite(stream.get(), "X", 1), S_OK);
  EXPECT_EQ(bytesLeft(stream.get()), 3u);
  EXPECT_EQ(readBlock<std::string>(stream.get(), 1), "d");
  ASSERT_EQ(stream->SetSize(5), S_OK);

  Ref<IStream> copy;
  uint64_t copied = 0;
  ASSERT_EQ(CreateMemoryStream(copy.out()), S_OK);
  // CopyTo starts at the current position, so both streams must be rewound: this one before
  // copying, the copy before reading.
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  ASSERT_EQ(stream->CopyTo(copy.get(), UINT64_MAX, nullptr, &copied), S_OK);
  ASSERT_EQ(copy->Seek(0, SeekFrom::Start, nullptr), S_OK);
  EXPECT_EQ(readBlock<std::string>(copy.get(), copied), "abXde");
}

TEST(FileStream, CreatesOnlyNewPrivateFilesAndReadsOnlyRegularOnes) {
  const TemporaryDirectory directory;
  const auto file = directory.path() / "file", link = directory.path() / "link", pipe = directory.path() / "pipe";
  std::filesystem::create_symlink(file, link);
  // Opening a pipe for reading normally waits for a writer, so a stream that did not refuse it
  // could hang here.
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // The link points to a file that does not exist yet. Creation must not follow it, and the loop
  // below confirms that no file appeared at its target.
  EXPECT_EQ(openByClassId(link, FileStreamMode::Create), STG_E_WRITEFAULT);
  const auto memory = create<IFileByteStream>(CLSID_MemoryStream);
  for (const auto& path : {file, pipe, directory.path()}) {
    EXPECT_EQ(openByClassId(path, FileStreamMode::Read), STG_E_FILENOTFOUND) << path;
    EXPECT_EQ(memory->LoadFromFile(BString(path.u16string())), STG_E_FILENOTFOUND) << path;
  }
  EXPECT_EQ(openByClassId(file, FileStreamMode::Create), S_OK);
  EXPECT_TRUE(isPrivateFile(file));
  EXPECT_EQ(openByClassId(file, FileStreamMode::Create), STG_E_WRITEFAULT);
  EXPECT_EQ(QxStreamWrite(openFileStream(file, FileStreamMode::Read).get(), "a", 1), STG_E_WRITEFAULT);
}

TEST(FileStream, CommitKeepsFailingOnceBytesAreLost) {
  const Ref<IStream> stream = temporaryFileStream();
  // Succeeds because the bytes are still buffered. The lack of space shows only at Commit.
  ASSERT_EQ(QxStreamWrite(stream.get(), "more than fits", 14), S_OK);
  // The temporary FullDisk lives until the end of this full expression, so it covers the first
  // Commit but not the second. The second must fail all the same, since the lost bytes are not
  // coming back.
  const HRESULT result = (FullDisk(4), stream->Commit(0));
  EXPECT_EQ(result, STG_E_WRITEFAULT);
  EXPECT_EQ(stream->Commit(0), STG_E_WRITEFAULT);
}

TEST(LogFile, WritesThroughNoLink) {
  const TemporaryDirectory directory;
  const auto target = directory.path() / "target", log = std::filesystem::temp_directory_path() / "test.log";
  writeFile(target, "kept");
  // Tries a symbolic link, then a hard link, at the place of the log. Neither clearing nor writing
  // may reach the target.
  for (const bool isHard : {false, true}) {
    isHard ? std::filesystem::create_hard_link(target, log) : std::filesystem::create_symlink(target, log);
    LogFile planted("test.log");
    planted.clear();
    planted.write("line");
    EXPECT_EQ(readSmallFile(target, 100), "kept");
    // Frees the name, so that the next link can be created and the log below starts as a new file.
    std::filesystem::remove(log);
  }
  LogFile("test.log").write("one ");
  // A second LogFile for the same name appends to what the first one wrote.
  LogFile("test.log").write("two");
  EXPECT_EQ(readSmallFile(log, 100), "one two");
  EXPECT_TRUE(isPrivateFile(log));
  // Enlarges the log to 17 MiB, which is past its limit, so the next write starts it afresh
  // instead of appending.
  std::filesystem::resize_file(log, 17 << 20);
  LogFile("test.log").write("begins again");
  EXPECT_EQ(readSmallFile(log, 100), "begins again");
  std::filesystem::remove(log);
}

}  // namespace
}  // namespace vorn
