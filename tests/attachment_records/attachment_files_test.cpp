// The checks of file names, and the writer of the files that attachments are saved to.
#include <sys/stat.h>
#include <unistd.h>

#include <vorn/file_name_validator.h>

#include "attachment_records/records.h"
#include "support/full_disk.h"

namespace vorn::stored::records {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using testing::ElementsAre;

HRESULT save(std::string_view bytes, const std::string& path) { return streamOf(bytes)->SaveToFile(wide(path)); }

TEST(FileNameValidatorTest, RefusesNamesThatCouldLeaveADirectory) {
  const auto validator = made<IFileNameValidator>(CLSID_FileNameValidator);
  const auto accepts = [&](const std::u16string& name) {
    // 1 is neither VARIANT_TRUE, which is -1, nor VARIANT_FALSE, so a call that succeeds without
    // setting its result fails the accepted names.
    VARIANT_BOOL acceptable = 1;
    check(validator->IsAcceptable(BString(name), &acceptable));
    return acceptable == VARIANT_TRUE;
  };
  for (const auto& name : {u""s, u"oak.jpg"s, u"O'Neil's \"Eiche\" ä.png"s, u"wait...what.txt"s, u".profile"s})
    EXPECT_TRUE(accepts(name)) << toUtf8(name);
  // The s suffix keeps the whole length, so a\0b is tested as three characters with a null in the
  // middle, not as the name a.
  for (const auto& name : {u"."s, u".."s, u"../a"s, u"/etc"s, u"a\\b"s, u"a\0b"s, u"a\r\nb"s, u"a\x7F"s, u"a\x85"s})
    EXPECT_FALSE(accepts(name)) << toUtf8(name);
}

TEST(FileWriterTest, ReplacesALinkInsteadOfFollowingIt) {
  const Folder folder;
  ASSERT_EQ(save("secret", folder.file("victim")), S_OK);
  fs::create_symlink(folder.file("victim"), folder.file("link"));
  // Opening this path for writing would follow the link and put the bytes into victim, so the link
  // itself has to give way to a new file.
  ASSERT_EQ(save("new", folder.file("link")), S_OK);
  EXPECT_EQ(fileContent(folder.file("victim")), "secret");
  EXPECT_EQ(fileContent(folder.file("link")), "new");
}

TEST(FileWriterTest, ANewFileFollowsTheUmaskAndAReplacedOneKeepsItsMode) {
  const Folder folder;
  const std::string path = folder.file(std::string(255, 'n').c_str());  // the longest name that is allowed
  // With this umask a new file gets 0666 & ~022, which is 0644. The umask belongs to the whole
  // process, so the checks before its restoration are EXPECT: a failed ASSERT would return early
  // and leave it changed.
  const mode_t old = umask(022);
  EXPECT_EQ(save("a", path), S_OK);
  EXPECT_EQ(fs::status(path).permissions(), fs::perms{0644});
  fs::permissions(path, fs::perms{0600});
  EXPECT_EQ(save("b", path), S_OK);
  EXPECT_EQ(fs::status(path).permissions(), fs::perms{0600});
  umask(old);
}

TEST(FileWriterTest, AReplacedFileKeepsItsOwnerAndGroup) {
  const Folder folder;
  const std::string path = folder.file("shared");
  ASSERT_EQ(save("a", path), S_OK);
  if (chown(path.c_str(), 1234, 5678) != 0) GTEST_SKIP() << "only root can give a file away";
  fs::permissions(path, fs::perms{0640});
  ASSERT_EQ(save("b", path), S_OK);
  struct stat status {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, 1234u);
  EXPECT_EQ(status.st_gid, 5678u);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
}

TEST(FileWriterTest, AFailedWriteLeavesEverythingAsItWas) {
  const Folder folder;
  ASSERT_EQ(save("old", folder.file("file")), S_OK);
  ASSERT_EQ(mkfifo(folder.file("pipe").c_str(), 0600), 0);
  fs::create_directory(folder.file("sub"));
  // The last path has a null right after the name of the existing file. Code that took it for a C
  // string would stop there and overwrite the old content.
  for (const std::string& path : {folder.file("pipe"), folder.file("sub"), folder.file("file") + "\0.jpg"s})
    EXPECT_EQ(save("new", path), STG_E_WRITEFAULT) << path;

  // The temporary left of the comma lives until the end of the full expression, so it covers the
  // save and is gone before the files are read below.
  const HRESULT result = (FullDisk(4), save("more than fits", folder.file("file")));
  EXPECT_EQ(result, STG_E_WRITEFAULT);

  EXPECT_EQ(fileContent(folder.file("file")), "old");
  EXPECT_TRUE(fs::is_fifo(folder.file("pipe")));
  // A temporary file left behind by one of the failed saves would show up here as a fourth name.
  EXPECT_THAT(filesIn(folder), ElementsAre("file", "pipe", "sub"));
}

}  // namespace
}  // namespace vorn::stored::records
