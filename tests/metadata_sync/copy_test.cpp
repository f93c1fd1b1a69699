// The metadata of copied datasets, workspaces and files.
#include <vorn/file_name.h>

#include "core/workspace/connection_properties.h"
#include "metadata_sync/synchronizers.h"
#include "support/full_disk.h"

namespace vorn::documents {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

// The fixture holds one copy helper, and the tests judge a call by three things: its result code,
// the document stored for the target afterwards, and the facts that takeFacts hands over. The
// original's metadata is put into the target first, as if the copy had brought it along, and the
// helper then adapts it.
class MetadataCopyTest : public RecordedFactsTest {
 protected:
  // The text in more lands inside the Vorn element, after CreaDate, so a test can add a format or
  // a copy history there. The title stands outside Vorn and shows that the rest of a document
  // survives an update.
  static std::string originalXml(const std::string& more = "") {
    return "<metadata><Vorn><MetaID>1</MetaID><PublishedDocID>2</PublishedDocID><CreaDate>19990101</CreaDate>" + more +
           "</Vorn><title>Oaks</title></metadata>";
  }
  static Ref<IName> fileName(const std::string& path) {
    const auto name = made<IFileName>(CLSID_FileName);
    check(name->put_Path(bstr(path)));
    return query<IName>(name);
  }
  // Builds a workspace name from connection properties alone, with a null first argument to Init.
  // The factory matters as much as the string, because it decides how the same properties turn
  // into a location.
  static Ref<IWorkspaceName> connectionName(const Guid& factory, std::u16string_view connection) {
    const auto name = made<IWorkspaceNameImpl>(CLSID_WorkspaceName);
    check(name->Init(nullptr, fromConnectionString(connection).get(), made<IWorkspaceFactory>(factory).get()));
    return query<IWorkspaceName>(name);
  }
  // Gives one string for each copy element that has the attribute, so comparing whole lists also
  // checks the number of entries.
  static Strings history(const Document& document, const char* attribute) {
    return attributesOf(document, "Vorn/DataProperties/copyHistory/copy", attribute);
  }
  HRESULT update(const Ref<IName>& source, const Ref<IName>& target, bool keepIdentity = false) {
    return helper_->UpdateAfterCopy(source.get(), target.get(), flag(keepIdentity));
  }

  const Ref<ICopyHelper> helper_ = made<ICopyHelper>(CLSID_MetadataCopyHelper);
};

TEST_F(MetadataCopyTest, ACopiedDatasetGetsItsOwnIdentityUnlessItKeepsTheOldOne) {
  const stored::Roads roads(stored::newWorkspace(folder_.file()));
  // A format that is still the prompt "Required: choose a format" counts as no choice and
  // disappears with the old identity, while a real value such as 1.5 stays. With keepIdentity even
  // the prompt is left as it is.
  const struct {
    std::string format;
    bool keepIdentity;
    std::string formatAfter;
  } cases[] = {{"1.5", false, "1.5"},
               {"", false, "(none)"},
               {"Required: choose a format", false, "(none)"},
               {"Required: choose a format", true, "Required: choose a format"}};
  for (const auto& [format, keepIdentity, formatAfter] : cases) {
    // The document goes to the target, junctions. Streets never gets one in this test, so as the
    // source it contributes just its path to the history.
    storeDocument(roads.junctions,
                  documentOf(originalXml(format.empty() ? "" : "<TavlinFormat>" + format + "</TavlinFormat>")));
    ASSERT_EQ(update(fullName(roads.streets), fullName(roads.junctions), keepIdentity), S_OK) << lastError();
    const Document copy = storedDocument(roads.junctions);
    EXPECT_EQ(textOf(copy, "Vorn/TavlinFormat"), formatAfter);
    // The two values are joined, so a kept identity reads "1" + "2" = "12" and a removed one gives
    // "(none)" twice.
    EXPECT_EQ(textOf(copy, "Vorn/MetaID") + textOf(copy, "Vorn/PublishedDocID"), keepIdentity ? "12" : "(none)(none)");
    // A new identity takes its creation date from the moment of the copy. Comparing it with the
    // date in the history spares the test a look at the clock.
    EXPECT_EQ(textOf(copy, "Vorn/CreaDate"), keepIdentity ? "19990101" : history(copy, "date").at(0));
    EXPECT_THAT(history(copy, "source"), ElementsAre(folder_.file() + "/Streets"));
    EXPECT_THAT(history(copy, "dest"), ElementsAre(folder_.file() + "/Junctions"));
    // The time is written to the second and padded with two zeros to eight digits, for example
    // 14305900.
    EXPECT_THAT(history(copy, "time"), ElementsAre(MatchesRegex("[0-9]{6}00")));
    // The location is delivered even when the identity is kept, since the copy lies somewhere else
    // in either case.
    EXPECT_THAT(takeFacts(), ElementsAre("DatasetLocation=" + folder_.file() + "/Junctions"));
  }
}

TEST_F(MetadataCopyTest, ACopiedWorkspaceUpdatesEveryHistoryEntry) {
  const auto original = stored::newWorkspace(folder_.file("a.db")), copy = stored::newWorkspace(folder_.file("b.db"));
  // The stored history has two entries, one with a source and one without attributes. Both must
  // end up with the same source, which shows that the update fills existing entries and appends
  // none.
  storeDocument(
      copy,
      documentOf(originalXml("<DataProperties><copyHistory><copy source='x'/><copy/></copyHistory></DataProperties>")));
  ASSERT_EQ(update(fullName(original), fullName(copy)), S_OK) << lastError();
  EXPECT_EQ(history(storedDocument(copy), "source"), Strings(2, folder_.file("a.db")));
  // The source of a workspace may also be a plain file. Its extension .zip stays in the history,
  // unlike the .xml of a metadata file.
  ASSERT_EQ(update(fileName("/backup/a.zip"), fullName(copy)), S_OK);
  EXPECT_EQ(history(storedDocument(copy), "source"), Strings(2, "/backup/a.zip"));
  EXPECT_EQ(history(storedDocument(copy), "dest"), Strings(2, folder_.file("b.db")));
}

TEST_F(MetadataCopyTest, ANameWithoutAPathIsRecordedAsItsDatabaseAndNotAsADigestOfItsPassword) {
  const auto workspace = stored::newWorkspace(folder_.file());
  const auto roads = stored::newFeatureDataset(workspace, u"Roads");
  const auto connected =
      connectionName(CLSID_ServerWorkspaceFactory, u"USER=u;PASSWORD=secret;DATABASE=" + toUtf16(folder_.file()));
  const auto dataset = fullName(roads);
  // The dataset name now hangs below the connection, so its location has to be put together from
  // the DATABASE property and the name: the folder's file plus "/Roads".
  check(query<IDatasetName>(dataset)->putref_WorkspaceName(connected.get()));
  for (const auto& [name, path] :
       {std::pair{query<IName>(connected), folder_.file()}, {dataset, folder_.file() + "/Roads"}}) {
    // The same name serves as source and target, so both ends of the history must show the same
    // path. The test stores no document beforehand, and the update still leaves one entry.
    ASSERT_EQ(update(name, name), S_OK) << lastError();
    const Document copy = storedDocument(name);
    EXPECT_THAT(history(copy, "source"), ElementsAre(path));
    EXPECT_THAT(history(copy, "dest"), ElementsAre(path));
    EXPECT_THAT(takeFacts(), ElementsAre("DatasetLocation=" + path));
  }
  // remove returns true only if it deleted something, so this line proves that the path name leads
  // to an existing file and also clears that file away.
  EXPECT_TRUE(std::filesystem::remove(ask(*connected, &IWorkspaceName::get_PathName).str()));
}

TEST_F(MetadataCopyTest, ACopiedFileIsReplacedCompletelyOrNotAtAll) {
  // A folder of its own lets the directory loop below see nothing but the target and whatever a
  // failed update leaves behind.
  const Folder copies;
  const std::string path = putFile(copies.file("m.XML"), originalXml());
  {
    // The limit is the size of the old content, which is too little for the updated document with
    // its history. The block ends before the next update, which needs to write again.
    const FullDisk full(originalXml().size());
    EXPECT_EQ(update(fileName("/data/m.xml"), fileName(path)), E_FAIL);
  }
  EXPECT_THAT(lastError(), testing::HasSubstr(path));
  EXPECT_EQ(fileContent(path), originalXml());
  // A failed update must not leave a half-written or temporary file beside the target.
  for (const auto& entry : std::filesystem::directory_iterator(copies.file(""))) EXPECT_EQ(entry.path(), path);

  ASSERT_EQ(update(fileName("/data/m.xml"), fileName(path)), S_OK) << lastError();
  const Document copy = documentOf(fileContent(path));
  EXPECT_EQ(textOf(copy, "title") + textOf(copy, "Vorn/MetaID"), "Oaks(none)");
  // The history drops the extension in either case of letters: /data/m.xml becomes /data/m, and
  // m.XML becomes m.
  EXPECT_THAT(history(copy, "source"), ElementsAre("/data/m"));
  EXPECT_THAT(history(copy, "dest"), ElementsAre(copies.file("m")));

  // A UTF-16 file with a byte order mark and a line break after its root element must be readable
  // too.
  putFile(path, utf16Bytes(u"\uFEFF<metadata/>\r\n"));
  EXPECT_EQ(update(fileName("/data/m.xml"), fileName(path)), S_OK) << lastError();
}

TEST_F(MetadataCopyTest, LeavesAloneWhatIsNotACopyWithMetadata) {
  const auto workspace = stored::newWorkspace(folder_.file());
  const auto dataset = fullName(stored::newFeatureDataset(workspace, u"Roads"));
  const auto text = fileName(putFile(folder_.file("m.txt"), originalXml()));
  // S_FALSE means that there was nothing to do: the extension .txt rules the file out, although
  // its content is valid metadata. A pair that does not fit together, such as a dataset and a
  // workspace, is E_INVALIDARG instead.
  EXPECT_EQ(update(text, text), S_FALSE);
  EXPECT_EQ(update(dataset, made<IName>(CLSID_TableQueryName)), S_FALSE);
  EXPECT_EQ(update(nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(update(dataset, fullName(workspace)), E_INVALIDARG);
  EXPECT_EQ(update(fullName(workspace), text), E_INVALIDARG);
  EXPECT_TRUE(failed(update(text, fileName(folder_.file("missing.xml")))));
  // Broken XML in the target makes the update fail, and the file must keep its content byte for
  // byte. A second root element counts as broken as well.
  EXPECT_TRUE(failed(update(text, fileName(putFile(folder_.file("cut.xml"), "<metadata>")))));
  EXPECT_EQ(fileContent(folder_.file("cut.xml")), "<metadata>");
  EXPECT_EQ(update(text, fileName(putFile(folder_.file("two.xml"), "<metadata/><more/>"))), error::XmlNotParsed);
  EXPECT_EQ(fileContent(folder_.file("two.xml")), "<metadata/><more/>");
  EXPECT_EQ(takeFacts(), Strings{});
}

TEST_F(MetadataCopyTest, ANewIdentityComesWithTheLocationButNoPassword) {
  // The first row shows the fixed order of the parts, whatever their order in the connection, and
  // that SERVICE=2 wins over INSTANCE=1. In the second row INSTANCE steps in for the missing
  // SERVICE, the lower-case key server is not recognized, and a USER without a value is left out.
  // A local workspace reports just its database path.
  const struct {
    Guid factory;
    const char16_t* connection;
    std::string location;
  } cases[] = {
      {CLSID_ServerWorkspaceFactory, u"VERSION=v;USER=u;PASSWORD=secret;DATABASE=d;INSTANCE=1;SERVICE=2;SERVER=s",
       "Server=s; Service=2; Database=d; User=u; Version=v"},
      {CLSID_ServerWorkspaceFactory, u"server=s;INSTANCE=5151;USER=", "Service=5151"},
      {CLSID_LocalWorkspaceFactory, u"SERVER=s;DATABASE=/data/town.db", "/data/town.db"},
      {CLSID_FolderWorkspaceFactory, u"DATABASE=/data", ""},
  };
  for (const auto& [factory, connection, location] : cases) {
    const auto name = made<IDatasetName>(CLSID_TableName);
    check(name->putref_WorkspaceName(connectionName(factory, connection).get()));
    EXPECT_EQ(helper_->UpdateIdentity(documentOf(originalXml()).get(), nullptr, name.get()), S_OK);
    EXPECT_THAT(takeFacts(), ElementsAre("DatasetLocation=" + location));
  }
  const Document document = documentOf(originalXml());
  // Without a name the identity is still renewed, but there is no location to deliver, so no fact
  // arrives.
  EXPECT_EQ(helper_->UpdateIdentity(document.get(), nullptr, nullptr), S_OK);
  EXPECT_EQ(textOf(document, "Vorn/MetaID"), "(none)");
  EXPECT_NE(textOf(document, "Vorn/CreaDate"), "19990101");
  EXPECT_EQ(takeFacts(), Strings{});
  EXPECT_EQ(helper_->UpdateIdentity(nullptr, nullptr, nullptr), E_NOINTERFACE);
}

}  // namespace
}  // namespace vorn::documents
