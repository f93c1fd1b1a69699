// Which files and links an item reads and writes.
#include <sys/inotify.h>
#include <sys/stat.h>

#include <vorn/downloader.h>

#include "item_info/items.h"
#include "item_info/web_server.h"
#include "support/full_disk.h"

namespace vorn::item_test {
namespace {

// The status line continues what WebServer puts in front. The empty body and the closed connection
// let the client go on to the new link at once.
std::string redirectTo(const std::string& link) {
  return "302 Found\r\nConnection: close\r\nContent-Length: 0\r\nLocation: " + link + "\r\n\r\n";
}

// The document is item/item.xml. The secret is in a folder whose name starts like the document's.
class ThumbnailFilesTest : public testing::Test {
 protected:
  ThumbnailFilesTest() {
    writeTo(secret, "secret");
    fs::create_directory(folder);
    // The watch starts after the file has been written, so that the fixture's own opening is not
    // counted.
    EXPECT_GE(inotify_add_watch(watch_, secret.c_str(), IN_OPEN), 0);
  }
  ~ThumbnailFilesTest() override { close(watch_); }

  // The descriptor does not block, so without an event the read fails at once and the answer is
  // false. A watch on a file reports no name, so one plain event structure is large enough.
  // Reading takes the event off the queue.
  bool secretWasOpened() const {
    inotify_event event;
    return ::read(watch_, &event, sizeof event) > 0;
  }
  HRESULT save(const Item& item) const { return item.impl->SaveItemInformationFile(wide(document)); }
  HRESULT load(const Item& item) const { return item.impl->LoadItemInformationFile(wide(document)); }

  // Members are initialized in this order: the paths build on root, and the server needs the path
  // of the secret for its /file redirect.
  const TemporaryDirectory root;
  const fs::path folder = root.path() / "item", document = folder / "item.xml",
                 picture = folder / "thumbnail/thumbnail.png", secret = root.path() / "item2/secret.png";
  // Answers without a Content-Length end when the server closes the connection. /cut promises 9
  // bytes and sends 4, /nowhere redirects without a target, and /large is one byte over the limit
  // of 100 that the download test sets.
  const WebServer server{{{"/a.PNG", "200 OK\r\n\r\npicture"},
                          {"/moved", redirectTo("/a.PNG")},
                          {"/loop", redirectTo("/loop")},
                          {"/file", redirectTo("file://" + secret.native())},
                          {"/nowhere", "302 Found\r\n\r\ntext"},
                          {"/missing", "404 Not Found\r\n\r\ntext"},
                          {"/cut", "200 OK\r\nContent-Length: 9\r\n\r\ntext"},
                          {"/large", "200 OK\r\n\r\n" + std::string(101, 'x')}}};

 private:
  const int watch_ = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
};

TEST_F(ThumbnailFilesTest, EverySaveWritesThePictureBesideTheDocument) {
  // The folder is still empty, so it can be removed; the first save has to create it again.
  fs::remove(folder);
  const Item item;
  for (const std::string bytes : {"first", "second"}) {
    item.setPicture(bytes);
    ASSERT_EQ(save(item), S_OK);
    EXPECT_EQ(contentOf(picture), bytes);
    EXPECT_THAT(contentOf(document), HasSubstr("<thumbnail>thumbnail/thumbnail.png<"));
    // After this load the thumbnail has a relative URL. The second round shows that a save still
    // writes the new bytes and does not take the link as a sign that the file is up to date.
    ASSERT_EQ(load(item), S_OK);
    EXPECT_EQ(item.pictureUrl(), "thumbnail/thumbnail.png");
  }
  // Without bytes the save keeps the reference and leaves the file as it is, so the load below
  // still finds "second".
  item.setPicture("");
  ASSERT_EQ(save(item), S_OK);
  EXPECT_THAT(contentOf(document), HasSubstr("<thumbnail>thumbnail/thumbnail.png<"));

  // The document names no thumbnail, yet the load finds the picture in its usual place beside it.
  writeTo(document, documentWith(""));
  ASSERT_EQ(load(item), S_OK);
  EXPECT_EQ(item.picture(), "second");
}

TEST_F(ThumbnailFilesTest, AFullDiskLeavesTheOldFiles) {
  const Item item;
  item.setPicture("old");
  ASSERT_EQ(save(item), S_OK);
  const std::string before = contentOf(document);
  item.setPicture(std::string(5000, 'x'));
  check(item.info->put_Name(u"new"_bstr));
  // The limit holds for the one action and ends on return, so the checks can use the disk
  // normally.
  const auto withSpace = [](rlim_t bytes, auto&& action) {
    const FullDisk disk(bytes);
    return action();
  };
  // 100 bytes do not even hold the document, so the save fails and the old document stays.
  EXPECT_EQ(withSpace(100, [&] { return save(item); }), STG_E_WRITEFAULT);
  EXPECT_EQ(contentOf(document), before);
  // 4000 bytes hold the document but not the picture of 5000. The save reports S_FALSE, and the
  // old picture stays whole.
  EXPECT_EQ(withSpace(4000, [&] { return save(item); }), S_FALSE);
  EXPECT_EQ(withSpace(4000, [&] { return item.impl->SaveThumbnail(wide(picture)); }), E_FAIL);
  EXPECT_EQ(contentOf(picture), "old");
  // The three entries are the document, the thumbnail folder and the picture, so the failed writes
  // left no temporary file behind.
  EXPECT_EQ(std::distance(fs::recursive_directory_iterator(folder), {}), 3);
}

TEST_F(ThumbnailFilesTest, CatalogTextAndRecordsKeepTheirReferenceAndOpenNothing) {
  for (const std::string& reference : {secret.native(), server.link("/a.PNG")}) {
    const Item item;
    EXPECT_EQ(item.impl->LoadItemInformationXml(wide(documentWithThumbnail(reference)), VARIANT_TRUE), S_OK);
    EXPECT_EQ(item.picture(), "");
    EXPECT_THAT(item.text(), HasSubstr("<thumbnail>" + reference + "<"));
    // An external entity would make the parser itself open the file or the link, so a document
    // that declares one must be refused.
    const std::string entity =
        "<!DOCTYPE a [<!ENTITY e SYSTEM '" + reference + "'>]>" + documentWith("<name>&e;</name>");
    EXPECT_LT(item.impl->LoadItemInformationXml(wide(entity), VARIANT_TRUE), 0);

    const ItemInfoRecord record{.thumbnail = wide(reference)};
    const Item fromRecord;
    EXPECT_EQ(fromRecord.impl->SetFromRecord(&record), S_OK);
    EXPECT_EQ(fromRecord.pictureUrl(), reference);
  }
  EXPECT_FALSE(secretWasOpened());
  EXPECT_EQ(server.connections(), 0);
}

TEST_F(ThumbnailFilesTest, ADocumentFileReadsOnlyWithinItsFolder) {
  fs::create_symlink(secret, folder / "link.png");
  // The thumbnail folder is now a link to the folder of the secret. That tests reading through it,
  // and below also saving through it.
  fs::create_symlink(secret.parent_path(), folder / "thumbnail");
  // Opening a pipe for reading normally blocks until a writer comes, so a load that opened it
  // carelessly would hang here.
  mkfifo((folder / "pipe").c_str(), 0600);
  // The references leave the folder by an absolute path, by .. with either slash, and through
  // linked files and folders. The last two are not files at all.
  const std::string references[] = {secret,     "../item2/secret.png", "..\\item2\\secret.png",
                                    "link.png", "missing/../link.png", "thumbnail/secret.png",
                                    "pipe",     server.link("/a.PNG")};
  for (const std::string& reference : references) {
    const Item item;
    writeTo(document, documentWithThumbnail(reference));
    // A refused picture gives S_FALSE, and the rest of the document is still read.
    EXPECT_EQ(load(item), S_FALSE) << reference;
    EXPECT_EQ(item.picture(), "") << reference;
    EXPECT_EQ(textOf(*item.info, &IItemInfo::get_Name), "Trees");
  }
  EXPECT_FALSE(secretWasOpened());
  EXPECT_EQ(server.connections(), 0);

  const Item item;
  item.setPicture("bytes");
  EXPECT_EQ(save(item), S_FALSE);
  // Following the linked folder would have put the picture beside the secret.
  EXPECT_FALSE(fs::exists(secret.parent_path() / "thumbnail.png"));
}

TEST_F(ThumbnailFilesTest, TheCallerCanImportAnyRegularFile) {
  const Item item;
  writeTo(folder / "empty", "");
  writeTo(folder / "huge", "x");
  // Growing the file by resizing makes it one byte larger than 64 MiB without writing that much
  // data.
  fs::resize_file(folder / "huge", (64 << 20) + 1);
  for (const fs::path& path : {folder / "empty", folder / "huge", folder, fs::path("/dev/zero")})
    EXPECT_EQ(item.impl->LoadThumbnail(wide(path)), S_FALSE) << path;
  // A missing file is no error, unlike the unusable ones above, but it brings no thumbnail either.
  EXPECT_EQ(item.impl->LoadThumbnail(wide(folder / "missing")), S_OK);
  EXPECT_FALSE(item.thumbnail());

  // With VARIANT_FALSE the caller lets the item open the reference, even an absolute path. The
  // stored URL then keeps just the file name below thumbnail/.
  EXPECT_EQ(item.impl->LoadItemInformationXml(wide(documentWithThumbnail(secret)), VARIANT_FALSE), S_OK);
  EXPECT_TRUE(secretWasOpened());
  EXPECT_EQ(item.pictureUrl(), "thumbnail/secret.png");
  EXPECT_FALSE(item.isDirty());

  BString text;
  // Given a path and VARIANT_TRUE, the call writes the picture there, creating the folder, and
  // names that path in the text.
  ASSERT_EQ(item.impl->GetItemInformationXml(wide(picture), VARIANT_TRUE, text.out()), S_OK);
  EXPECT_THAT(toUtf8(text.view()), HasSubstr("<thumbnail>" + picture.native() + "<"));
  EXPECT_EQ(contentOf(picture), "secret");
}

TEST_F(ThumbnailFilesTest, TheCallerCanImportALink) {
  const Item item;
  EXPECT_EQ(item.impl->LoadThumbnail(wide(server.link("/missing"))), E_FAIL);
  EXPECT_FALSE(item.thumbnail());
  // The extension comes from the link as given and in lower case. /moved has none and gets .jpg,
  // although it leads to /a.PNG.
  for (const auto& [path, extension] : {std::pair{"/a.PNG", ".png"}, {"/moved", ".jpg"}}) {
    ASSERT_EQ(item.impl->LoadThumbnail(wide(server.link(path))), S_OK);
    EXPECT_EQ(item.picture(), "picture");
    EXPECT_EQ(item.pictureUrl(), std::string("thumbnail/thumbnail") + extension);
  }
}

TEST_F(ThumbnailFilesTest, AFailedDownloadLeavesTheOldFile) {
  // This server exists to be counted: an ftp redirect that was followed would show as a
  // connection.
  const WebServer otherProtocol({});
  const WebServer redirecting({{"/ftp", redirectTo("ftp://" + otherProtocol.host() + "/a")}});
  const auto downloader = made<IDownloader>(CLSID_Downloader);
  writeTo(picture, "old");
  const auto expectFailure = [&](const std::string& link, const char* reason) {
    EXPECT_EQ(downloader->Download(wide(link), wide(picture)), E_FAIL) << link;
    EXPECT_THAT(toUtf8(takeErrorText()), HasSubstr(reason)) << link;
  };
  // The generous time limit keeps slow runs from failing with the wrong reason. It is cut to 50
  // further down, where /silent never gets an answer.
  check(downloader->SetLimits(100, 20'000));
  expectFailure("file://" + secret.native(), "protocol");
  expectFailure(server.link("/file"), "protocol");
  expectFailure(redirecting.link("/ftp"), "protocol");
  expectFailure(server.link("/loop"), "redirects");
  expectFailure(server.link("/nowhere"), "302");
  expectFailure(server.link("/missing"), "404");
  expectFailure(server.link("/cut"), "partial");
  expectFailure(server.link("/large"), "size");
  check(downloader->SetLimits(100, 50));
  expectFailure(server.link("/silent"), "Timeout");
  EXPECT_EQ(contentOf(picture), "old");
  EXPECT_FALSE(secretWasOpened());
  EXPECT_EQ(otherProtocol.connections(), 0);
}

}  // namespace
}  // namespace vorn::item_test
