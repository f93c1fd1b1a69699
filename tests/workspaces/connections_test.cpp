// Connection strings, connection files and the passwords in them.
#include "workspaces/connections.h"

#include <gmock/gmock.h>

#include <fstream>

#include "core/workspace/connection_properties.h"
#include "framework/crypto/digest.h"
#include "platform/system/registry.h"
#include "support/file_content.h"

namespace vorn::stored {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// Holds a semicolon, which separates the properties of a connection string, and the word that
// revealsPassword looks for.
constexpr char kPassword[] = "correct horse; battery";

std::string connectionStringOf(const Ref<IWorkspaceName2>& name) {
  return toUtf8(ask(*name, &IWorkspaceName2::get_ConnectionString).view());
}

// The property is set as "Password" and read as "PASSWORD" in the tests, so they also rely on
// names that ignore case.
Ref<IWorkspaceName2> nameWithPassword(const std::string& database = "/a.db") {
  return nameFor("", connection({{u"DATABASE", wide(database)}, {u"Password", wide(kPassword)}}));
}

// Finds the password in UTF-8 and in UTF-16.
bool revealsPassword(std::string bytes) {
  // In UTF-16 each of these letters is followed or preceded by a zero byte. Without the zeros both
  // encodings give the same run of letters.
  std::erase(bytes, '\0');
  return bytes.find("horse") != bytes.npos;
}

// Uses another key file while it exists.
class OtherKey {
 public:
  explicit OtherKey(const std::string& file) { set(toUtf16(file)); }
  // Doesn't bring back an earlier setting, so objects of this class must not be nested: the end of
  // the inner one would also end the outer one.
  ~OtherKey() { set({}); }

 private:
  static void set(const std::u16string& file) {
    EXPECT_EQ(changeRegistry([&](Registry& registry) {
                registry.set(u"HKEY_CURRENT_USER\\Software\\VORN\\Security", u"KeyFile", file);
                return S_OK;
              }),
              S_OK);
  }
};

TEST(ConnectionStringTest, AnyNameAndValueSurvives) {
  // The names and values contain the characters of the syntax itself. Written without quotes, the
  // second property would be read as x followed by another DATABASE.
  const auto properties = connection({{u"DATABASE", u"/a b/ß.db"},
                                      {u"A=B", u"x;DATABASE=/evil.db"},
                                      {u"QUOTES", u"\"\"a\""},
                                      {u"SPACES", u" a "},
                                      {u"EMPTY", u""}});
  const auto copy = nameFor("");
  ASSERT_EQ(copy->put_ConnectionString(wide(connectionStringOf(nameFor("", properties)))), S_OK);
  EXPECT_TRUE(equal(propertiesOf(copy).get(), properties.get()));
  // A name that has only a path gives it as the DATABASE property.
  EXPECT_EQ(connectionStringOf(nameFor("/a.db")), "DATABASE=/a.db");
  EXPECT_EQ(connectionStringOf(nameFor("", connection({{u"PORT", 5151}}))), "PORT=5151");
}

TEST(ConnectionStringTest, AcceptsLooseSpellingAndRejectsMalformedStrings) {
  const auto name = nameFor("");
  ASSERT_EQ(name->put_ConnectionString(wide(" A = 1=2 ;; B = \"x\" ;")), S_OK);
  // Spaces around names and values are dropped and the empty part between the semicolons is
  // skipped. The first equals sign ends the name, so A is 1=2 and needs quotes when written, while
  // x loses the quotes it didn't need.
  EXPECT_EQ(connectionStringOf(name), "A=\"1=2\";B=x");
  // In turn: no equals sign, none in the first part, an open quote, a doubled quote that stands
  // for a character and so leaves the text open, and text after the closing quote of a value and
  // of a name.
  for (const char* malformed : {"A", "A;B=1", "A=\"1", "A=\"1\"\"", "A=\"1\"2", "\"A\"x=1"})
    EXPECT_EQ(name->put_ConnectionString(wide(malformed)), E_INVALIDARG) << malformed;
}

TEST(PasswordTest, IsNeverWrittenInTheClearAndReadsBack) {
  const auto name = nameWithPassword();
  for (const int32_t version : kDocumentVersions) {
    const auto stream = saved(name.get(), version);
    EXPECT_FALSE(revealsPassword(readBlock<std::string>(stream.get(), bytesLeft(stream.get())))) << version;
    EXPECT_EQ(propertyOf(throughStream(name.get(), version), u"PASSWORD"), kPassword) << version;
  }
  for (const std::string& written : {savedXml(name.get()), connectionStringOf(name), fileContent(pathOf(name))}) {
    // Finding the database shows that the form was really written. Otherwise an empty text would
    // pass the check for the password.
    EXPECT_THAT(written, HasSubstr("/a.db"));
    EXPECT_FALSE(revealsPassword(written)) << written;
  }
  EXPECT_EQ(propertyOf(throughXml(name.get()), u"PASSWORD"), kPassword);
  EXPECT_EQ(propertyOf(nameFor(pathOf(name)), u"PASSWORD"), kPassword);
  EXPECT_EQ(fs::status(registryPath().parent_path() / "secrets.key").permissions(), fs::perms(0600));

  // A number, or a text that already starts with the prefix, must be encrypted like any other
  // value. The pattern wants 20 characters after the prefix without a space, and "not encrypted"
  // has a space after three, so the plain text can't match. Reading back must restore the value
  // with its type.
  for (const Variant& unusual : {Variant(u""), Variant(1234), Variant(u"vorn-secret-1:not encrypted")}) {
    const auto properties = connection({{u"PASSWORD", unusual}});
    EXPECT_THAT(savedXml(nameFor("", properties).get()), testing::ContainsRegex("vorn-secret-1:[^ <]{20}"));
    EXPECT_TRUE(equal(propertiesOf(throughStream(nameFor("", properties).get())).get(), properties.get()));
  }
}

TEST(PasswordTest, ANameLoadsWithoutTheKeyAndKeepsThePasswordForItsOwner) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
  // A key of 32 bytes is usable but not the one that encrypted the password, whereas the second
  // key file doesn't exist at all.
  std::ofstream(folder.file("other.key")) << std::string(32, 'k');
  for (const char* key : {"other.key", "missing.key"}) {
    auto stream = saved(nameWithPassword(folder.file()).get());
    const auto loaded = create<IPersistStream>(CLSID_WorkspaceName);
    {
      // Ends with the block, so that the load after it uses the original key again.
      const OtherKey other(folder.file(key));
      ASSERT_EQ(loaded->Load(stream.get()), S_OK);
      EXPECT_NE(propertyOf(loaded, u"PASSWORD"), kPassword);
      EXPECT_EQ(opened(loaded), workspace);
      // Saves the name while the password can't be decrypted. The encrypted text has to be carried
      // along unchanged, or the owner couldn't read it from this stream later.
      stream = saved(loaded.get());
    }
    ASSERT_EQ(loaded->Load(stream.get()), S_OK);
    EXPECT_EQ(propertyOf(loaded, u"PASSWORD"), kPassword);
  }
}

TEST(PasswordTest, AnAlteredPasswordIsNotDecrypted) {
  const auto name = nameWithPassword();
  std::string text = connectionStringOf(name);
  char& inside = text[text.size() - 12];
  // Picks a letter that differs from the present one, so the text is altered whatever it was.
  inside = inside == 'A' ? 'B' : 'A';
  ASSERT_EQ(name->put_ConnectionString(wide(text)), S_OK);
  // The encrypted text itself comes back as the value; the string is still accepted.
  EXPECT_THAT(propertyOf(name, u"PASSWORD"), testing::StartsWith("vorn-secret-1:"));
}

TEST(PasswordTest, SavingFailsWithoutAUsableKey) {
  const Folder folder;
  std::ofstream(folder.file("short.key")) << "short";
  for (const char* key : {"short.key", "missing.key"}) {
    const OtherKey other(folder.file(key));
    Ref<IStream> stream;
    ASSERT_EQ(CreateMemoryStream(stream.out()), S_OK);
    // Saving has to fail as a whole here, since the alternatives would be a password in the clear
    // or one that is silently lost. The error names the key file.
    EXPECT_TRUE(failed(query<IPersistStream>(nameWithPassword())->Save(stream.get(), true)));
    EXPECT_THAT(lastError(), HasSubstr(key));
  }
}

TEST(ConnectionFileTest, IsPrivateNamedByItsDigestAndOpensTheWorkspace) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
  const auto name = nameWithPassword(folder.file());
  const fs::path file = pathOf(name);
  // Pins the digest to a known result, because another one would give every connection file a new
  // name.
  EXPECT_EQ(MD5HexDigest(u"password"), u"b023637e9ed60f4816d94013c63e96ee");
  // The string is built anew for this comparison, so the same password must encrypt to the same
  // text each time. With a random part in it, each call would lead to another file.
  EXPECT_EQ(file.filename(), toUtf8(MD5HexDigest(toUtf16(connectionStringOf(name)))) + ".xun");
  EXPECT_EQ(pathOf(nameWithPassword(folder.file())), file);
  EXPECT_NE(pathOf(nameWithPassword(folder.file("best.db"))), file);
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
  EXPECT_EQ(fs::status(file.parent_path()).permissions(), fs::perms(0700));
  EXPECT_EQ(opened(nameFor(file)), workspace);
}

TEST(ConnectionFileTest, APlantedFileIsNotUsed) {
  const Folder folder;
  const auto name = nameFor("", connection({{u"DATABASE", u"/mine.db"}}));
  const fs::path file = pathOf(name), directory = file.parent_path(), planted = folder.file("planted.xun");
  fs::copy_file(pathOf(nameFor("", connection({{u"DATABASE", u"/evil.db"}}))), planted);
  const std::string evil = fileContent(planted);

  fs::remove(file);
  // The name's file is now a link. Asking for the path must replace the link with a file of its
  // own and not write through it, so the target keeps its text.
  fs::create_symlink(planted, file);
  EXPECT_EQ(propertyOf(nameFor(pathOf(name)), u"DATABASE"), "/mine.db");
  EXPECT_EQ(fileContent(planted), evil) << "the link was followed";

  std::ofstream(file) << evil;
  // Now a regular file in the right place, but with other contents and writable by everyone. It
  // has to be written again before use.
  fs::permissions(file, fs::perms(0666));
  EXPECT_EQ(propertyOf(nameFor(pathOf(name)), u"DATABASE"), "/mine.db");

  // A directory that others can write to, or one that is a link, gives an empty path instead of a
  // file in it.
  fs::permissions(directory, fs::perms(0777));
  EXPECT_EQ(pathOf(name), "");
  fs::remove_all(directory);
  fs::create_directory_symlink(folder.file(""), directory);
  EXPECT_EQ(pathOf(name), "");
  // Removes the link and not the folder it leads to, so later tests can create a real directory
  // here.
  fs::remove(directory);
}

TEST(ConnectionFileTest, WriterKeepsAnExistingFileAndReaderRejectsOtherFiles) {
  const Folder folder;
  const auto writer = create<IConnectionFileWriter>(CLSID_LocalWorkspaceFactory);
  const auto properties = connection({{u"DATABASE", u"/a.db"}});
  const BString path = wide(folder.file("a.xun"));
  std::ofstream(folder.file("a.xun")) << "DATABASE=/b.db";
  Ref<IWorkspaceName> name;
  Ref<IWorkspace> none;
  EXPECT_EQ(writer->WriteConnectionFile(properties.get(), path, VARIANT_FALSE, name.out()), error::DatasetExists);
  // The text has the form of a connection string, but that alone doesn't make it a connection
  // file.
  EXPECT_EQ(query<IWorkspaceFactory>(writer)->OpenFromFile(path, 0, none.out()), error::WrongWorkspaceType);
  ASSERT_EQ(writer->WriteConnectionFile(properties.get(), path, VARIANT_TRUE, name.out()), S_OK);
  EXPECT_EQ(propertyOf(name, u"DATABASE"), "/a.db");
  // Only a.xun may remain in the folder after the overwrite.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.file("")), {}), 1) << "a draft is left";
}

}  // namespace
}  // namespace vorn::stored
