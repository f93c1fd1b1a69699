// Files, streams and pictures inside a metadata document.
#include <random>

#include <vorn/file_stream.h>
#include <vorn/picture.h>

#include "metadata_documents/documents.h"
#include "support/full_disk.h"

namespace vorn::documents {
namespace {

namespace fs = std::filesystem;

std::string randomBytes(size_t size) {
  std::string bytes(size, 0);
  // The size is the seed, so a given size yields the same bytes in each run and a failure can be
  // repeated.
  std::minstd_rand random(size);
  for (char& each : bytes) each = static_cast<char>(random() >> 8);
  return bytes;
}

Ref<IPicture> pictureOf(std::string_view bytes) {
  Ref<IPicture> picture;
  // The result is dropped on purpose: on failure the picture stays null, and callers test for
  // that.
  static_cast<void>(
      OleLoadPicture(memoryStreamOf(bytes).get(), 0, true, IPicture::iid, reinterpret_cast<void**>(picture.out())));
  return picture;
}

// Returns the bytes behind the first value at the path: a file, a stream or a picture.
std::string bytesAt(const Document& document, const char* path) {
  const Variant values = get(document, path);
  // Refers into the array, so `values` has to outlive it.
  const VARIANT& value = elementsOf<VARIANT>(values)[0];
  if (value.vt == VT_BSTR) return fileContent(toUtf8(view(value.bstrVal)));
  if (const auto stream = query<IStream>(value.punkVal)) return readToEnd(*stream);
  // A picture cannot be read directly. It is written to a stream, which is then rewound.
  const Ref<IStream> stream = memoryStreamOf({});
  check(query<IPicture>(value.punkVal)->SaveAsFile(stream.get(), true, nullptr));
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  return readToEnd(*stream);
}

TEST(MetadataEmbeddedTest, AFileSurvivesSavingAndLoading) {
  const Folder folder;
  // 57 bytes fill one line of 76 Base64 characters and 58 begin a second one. 8 << 20 bytes become
  // 11184812 characters, which is beyond the default limit.
  for (const size_t size : {0, 57, 58, 8 << 20}) {  // libxml2 reads at most 10 million characters by default
    const std::string bytes = randomBytes(size);
    const Document document = documentOf("<m/>"), loaded = withoutDocument();
    ASSERT_EQ(set(document, "file", bstr(putFile(folder.file("data.bin"), bytes)), vornXmlBinaryEnclosure), S_OK);
    ASSERT_EQ(loadBytes(loaded, savedBytes(document)), S_OK);
    // Compares inside EXPECT_TRUE so that a failure does not print megabytes of data.
    EXPECT_TRUE(bytesAt(loaded, "file[@OriginalFileName='data.bin'][@VornPropertyType='Base64']") == bytes) << size;
  }
}

TEST(MetadataEmbeddedTest, ObjectsAreEmbeddedFromTheirStartInLinesOf76Characters) {
  // The Base64 form of "BM" followed by 55 zero bytes: the first three bytes give "Qk0A" and the
  // other 54 give 72 times 'A'. A 58th byte adds "AA==".
  const std::string line = "Qk0A" + std::string(72, 'A') + "\r\n";
  for (const auto type : {vornXmlPicture, vornXmlImage, vornXmlPictureStream}) {
    for (const auto& [size, text] : {std::pair{57, line}, {58, line + "AA=="}}) {
      const std::string bytes = "BM" + std::string(size - 2, '\0');
      const Ref<IStream> stream = memoryStreamOf(bytes);
      // The stream is left in the middle, and embedding must still take it from its first byte.
      check(stream->Seek(5, SeekFrom::Start, nullptr));
      const Document document = documentOf("<m/>");
      ASSERT_EQ(set(document, "p", type == vornXmlPicture ? Variant(pictureOf(bytes)) : Variant(stream), type), S_OK);
      EXPECT_EQ(bytesAt(document, "p"), bytes);
      EXPECT_EQ(strings(document, "//*").size(), type == vornXmlImage ? 2u : 1u);
      const Variant plain(u"Text");
      // Once the value is marked as plain text, reading returns the stored characters instead of
      // decoding them, which makes the line breaks visible.
      check(document->SetAttribute(bstr("p"), bstr("VornPropertyType"), &plain, vornXmlAddOrReplace));
      EXPECT_EQ(strings(document, "p"), Strings{text});
    }
  }
  EXPECT_FALSE(pictureOf("not an image"));
}

TEST(MetadataEmbeddedTest, AValueThatCannotBeEmbeddedLeavesTheOldOne) {
  const Folder folder;
  // This file stream has not been opened on a file, so reading from it fails.
  const Variant stream(memoryStreamOf("x")), unreadable(made<IStream>(CLSID_FileStream));
  const struct {
    Variant value;
    vornXmlPropertyType type;
    HRESULT result;
  } cases[] = {{bstr(folder.file("missing")), vornXmlBinaryEnclosure, STG_E_FILENOTFOUND},
               {unreadable, vornXmlImage, E_UNEXPECTED},
               {stream, vornXmlBinaryEnclosure, E_INVALIDARG},
               {stream, vornXmlPicture, E_INVALIDARG},
               {u"text", vornXmlPictureStream, E_INVALIDARG},
               {int32_t{1}, vornXmlImage, E_INVALIDARG}};
  const Document document = documentOf("<m><a Sync='TRUE'>old</a></m>");
  for (const auto& [value, type, result] : cases)
    for (const char* path : {"a", "new"}) EXPECT_EQ(set(document, path, value, type), result) << type;
  // The element exists, so nothing is to be added and the missing file is not reported as an
  // error.
  EXPECT_EQ(set(document, "a", cases[0].value, vornXmlImage, vornXmlAddIfAbsent), S_FALSE);
  EXPECT_EQ(rootXml(document), "<m><a Sync='TRUE'>old</a></m>");

  // For a link the given value is ignored. The text stays, the Sync mark goes, and reading then
  // gives an empty value.
  EXPECT_EQ(set(document, "a", u"ignored", vornXmlLink), S_OK);
  EXPECT_EQ(rootXml(document), "<m><a VornPropertyType='Link'>old</a></m>");
  EXPECT_EQ(strings(document, "a"), Strings{"(0)"});
}

TEST(MetadataEmbeddedTest, ReadingNeverOverwritesAFileThatTheDocumentNames) {
  // The file lies in the temporary folder itself, under the name that the documents below ask for.
  const std::string victim = putFile(fs::temp_directory_path() / "victim.txt", "mine");
  const auto named = [](const std::string& name) {
    return documentOf("<m><f VornPropertyType='Base64' OriginalFileName='" + name + "'>YWJj</f></m>");
  };
  std::set<fs::path> paths;
  // The name is given plain, as an absolute path and with parent folders in both styles of
  // separator. Just its last part may be used.
  for (const std::string& name : Strings{"victim.txt", victim, "../../victim.txt", "..\\..\\victim.txt"}) {
    const fs::path path = strings(named(name), "f").at(0);
    EXPECT_EQ(path.filename(), "victim.txt");
    EXPECT_EQ(fileContent(path), "abc");
    // The extracted file can be read and written by its owner alone.
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    // Each read makes a file of its own although the names agree. canonical resolves links, so two
    // paths to one file would be noticed.
    EXPECT_TRUE(paths.insert(fs::canonical(path)).second);
  }
  EXPECT_EQ(fileContent(victim), "mine");
  // The last part of this name is "..", which cannot name a file.
  EXPECT_EQ(named("a/..")->SimpleGetProperty(bstr("f"), BString().out()), E_FAIL);

  Variant names, values;
  ASSERT_EQ(named("a.txt")->GetXAttr(bstr("VornPropertyType"), nullptr, VARIANT_TRUE, names.out(), values.out()), S_OK);
  EXPECT_THAT(stringsOf(values).at(0), testing::EndsWith("/a.txt"));
  // GetXAttr returns the path without writing the file.
  EXPECT_FALSE(fs::exists(stringsOf(values).at(0)));
}

// The contents of a to d decode to the digits 1 to 4, so a saved file tells which element it came
// from. The element e has a type that SaveAttachments leaves alone.
constexpr char kPictures[] = R"(<m><a VornPropertyType="Picture">MQ==</a><b VornPropertyType="Picture">Mg==</b>
    <c VornPropertyType="PictureX">Mw==</c><d VornPropertyType="Image" OriginalFileName="../photo.png">NA==</d>
    <e VornPropertyType="Base64">NQ==</e></m>)";

TEST(MetadataEmbeddedTest, SaveAttachmentsMovesThePicturesToNewFiles) {
  const Folder folder;
  // The link points to nothing, but its name is taken: the jpg file gets the number 1, and writing
  // through the link would create "elsewhere".
  fs::create_symlink(folder.file("elsewhere"), folder.file("doc0.jpg"));
  const Document document = documentOf(kPictures);
  Variant paths;
  ASSERT_EQ(document->SaveAttachments(bstr(folder.file("") + "\\doc.htm"), paths.out()), S_OK);
  // Numbers count separately for each extension. The two bmp files get 0 and 1, the jpg skips the
  // occupied 0, and the png starts at 0. Of the name "../photo.png" just the extension is used.
  const Strings expected{folder.file("doc0.bmp"), folder.file("doc1.bmp"), folder.file("doc1.jpg"),
                         folder.file("doc0.png")};
  ASSERT_EQ(stringsOf(paths), expected);
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(fileContent(expected[i]), std::to_string(i + 1));
  EXPECT_FALSE(fs::exists(folder.file("elsewhere")));
  // The pictures are replaced by img elements at the end of the root, behind the untouched e.
  EXPECT_EQ(strings(document, "/m"), (Strings{"e", "img", "img", "img", "img"}));
  EXPECT_THAT(rootXml(document),
              testing::EndsWith("<img OriginalFileName='../photo.png' OriginalName='d' src='file:///" + expected[3] +
                                "'/></m>"));
  // The pictures have become links, so a second call finds nothing to save.
  EXPECT_EQ(document->SaveAttachments(nullptr, paths.out()), S_FALSE);

  // A link leads to its file, whatever the name of its folder is and even if the path was relative.
  const std::string odd = folder.file("50% of #1?");
  fs::create_directory(odd);
  const Document oddlyPlaced = documentOf("<m><a VornPropertyType='Picture'>MQ==</a></m>");
  ASSERT_EQ(oddlyPlaced->SaveAttachments(bstr(fs::relative(odd).string() + "/a"), paths.out()), S_OK);
  EXPECT_THAT(rootXml(oddlyPlaced), testing::HasSubstr("src='file:///" + fs::current_path().string()));
  EXPECT_THAT(rootXml(oddlyPlaced), testing::HasSubstr("/50%25 of %231%3F/a0.bmp'"));

  // The extension comes from the document, and one that is not for a picture must not reach the
  // disk, so the file falls back to bmp.
  const Document hostile = documentOf("<m><a VornPropertyType='Image' OriginalFileName='a.png.php'>MQ==</a></m>");
  ASSERT_EQ(hostile->SaveAttachments(bstr(folder.file("page.htm")), paths.out()), S_OK);
  EXPECT_EQ(stringsOf(paths), Strings{folder.file("page0.bmp")});

  // Without a page name the files are still written, to a place that the returned paths tell.
  ASSERT_EQ(documentOf(kPictures)->SaveAttachments(nullptr, paths.out()), S_OK);
  EXPECT_EQ(fileContent(stringsOf(paths).at(3)), "4");
}

TEST(MetadataEmbeddedTest, AFullDiskLosesNeitherPicturesNorTheOldPage) {
  const Folder folder;
  const Document document = documentOf(kPictures);
  const std::string before = savedBytes(document);
  BString page = bstr(putFile(folder.file("page.htm"), "old page"));
  HRESULT attachments, html;
  {
    // The disk is full just within this block, so the checks afterwards run under normal
    // conditions.
    const FullDisk full(0);
    attachments = document->SaveAttachments(page, Variant().out());
    BSTR name = page;
    html = document->TransformToHtml(nullptr, nullptr, VARIANT_FALSE, &name);
  }
  EXPECT_EQ(attachments, STG_E_WRITEFAULT);
  EXPECT_EQ(html, STG_E_WRITEFAULT);
  // The pictures must still be in the document, since their files could not be written.
  EXPECT_EQ(savedBytes(document), before);
  EXPECT_EQ(fileContent(folder.file("page.htm")), "old page");
  // The old page is the one entry left, so the failed calls leave no partial files behind.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.file("")), {}), 1);
}

}  // namespace
}  // namespace vorn::documents
