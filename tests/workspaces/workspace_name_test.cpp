/*
 * Tests workspace names: how they find their factory and workspace, what their stream and XML
 * forms keep, and how they compare, change and compact workspaces. The tests build names with the
 * shared helpers, pass them through a saved form where needed and check the copy by its properties
 * or by the workspace it opens. A minimal factory stands in where a name has to cope with one that
 * is not installed or offers nothing beyond the basic interface.
 */
#include <gmock/gmock.h>

#include <vorn/dataset_services.h>

#include "core/workspace/connection_properties.h"
#include "platform/component.h"
#include "platform/system/registry.h"
#include "storage/rows.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

using testing::HasSubstr;
using testing::Not;

// A factory with none of the optional interfaces, and no ProgID.
class PlainFactory final : public Implements<PlainFactory, IWorkspaceFactory> {
 public:
  static constexpr ClassInfo about{.name = u"PlainFactory"};
  static constexpr Guid kId{"5A9C1D10-0000-4000-8000-0000000000F1"};
  HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept override { return answer(type, 1); }
  // Names store this ID when they are saved, and the test of a factory that isn't installed looks
  // for it in the stream.
  HRESULT GetClassID(IUID** clsid) noexcept override {
    const auto id = create<IUID>(CLSID_UID);
    RETURN_IF_FAILED(query<IUIDGuid>(id)->SetGuid(kId, 0));
    return answer(clsid, id);
  }
  HRESULT IsWorkspace(BSTR, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Create(BSTR, BSTR, IPropertySet*, int32_t, IName**) noexcept override { return E_NOTIMPL; }
  HRESULT Open(IPropertySet*, int32_t, IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenFromFile(BSTR, int32_t, IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT ReadConnectionPropertiesFromFile(BSTR, IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT QueryValue(int32_t, IUnknown**) noexcept override { return E_NOTIMPL; }
};

// The path is null, so the name has nothing but its properties and the plain factory, which it
// must keep alive itself.
Ref<IWorkspaceName2> plainName(const Ref<IPropertySet>& properties) {
  const auto name = create<IWorkspaceNameImpl>(CLSID_WorkspaceName);
  EXPECT_EQ(name->Init(nullptr, properties.get(), make<PlainFactory, IWorkspaceFactory>().get()), S_OK);
  return query<IWorkspaceName2>(name);
}

TEST(WorkspaceNameTest, OpensAfterStreamAndXmlUnderEveryFactory) {
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ScratchWorkspaceFactory, CLSID_FolderWorkspaceFactory,
                           CLSID_ServerWorkspaceFactory}) {
    const Folder folder;
    Ref<IName> name;
    // The file name holds quotes, a semicolon, a space and a letter beyond ASCII, which SQL, XML,
    // connection strings or text conversion could each trip over.
    ASSERT_EQ(
        create<IWorkspaceFactory>(kind)->Create(wide(folder.file("")), wide("it's ß;\".db"), nullptr, 0, name.out()),
        S_OK);
    // Stays open through the loop, so that opening a copy can be compared with this very object.
    const auto workspace = openWorkspace(folder.file("it's ß;\".db"), kind);
    for (const auto& copy : {Ref<IUnknown>(name), throughStream(name.get()), throughXml(name.get())}) {
      ASSERT_TRUE(copy);
      EXPECT_EQ(opened(copy), workspace);
      EXPECT_EQ(ask(*query<IWorkspaceName>(copy), &IWorkspaceName::get_Type), ask(*workspace, &IWorkspace::get_Type));
      propertiesOf(copy);  // from now on the name opens by its properties
      EXPECT_EQ(opened(copy), workspace);
    }
  }
}

TEST(WorkspaceNameTest, PropertiesTakePrecedenceAndThePathDoesNotMoveTheWorkspace) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
  // The path and the DATABASE property disagree on purpose: the name must open the one in the
  // property.
  const auto name = nameFor(folder.file("other.db"), connection({{u"DATABASE", wide(folder.file())}}));
  EXPECT_EQ(opened(name), workspace);
  EXPECT_EQ(ask(*workspace, &IWorkspace::get_PathName).view(), wide(folder.file()).view());

  Ref<IUnknown> none;
  // Setting the path discards the properties, so the name now leads to a file that doesn't exist,
  // for opening as well as for metadata.
  ASSERT_EQ(name->put_PathName(wide(folder.file("other.db"))), S_OK);
  EXPECT_EQ(query<IName>(name)->Open(none.out()), error::DatasetNotFound) << "the properties are dropped";
  EXPECT_EQ(query<IMetadata>(name)->SetMetadata(connection({}).get()), error::DatasetNotFound);
  // Without a path or properties there is nothing to look for, which is an invalid argument and
  // not a missing dataset.
  EXPECT_EQ(query<IName>(nameFor(""))->Open(none.out()), E_INVALIDARG);
}

TEST(WorkspaceNameTest, ForwardsMetadataToTheWorkspace) {
  const Folder folder;
  newWorkspace(folder.file());
  const auto name = query<IMetadata>(nameFor(folder.file()));
  const auto metadata = connection({{u"Title", u"Streets"}});
  EXPECT_TRUE(ask(*query<IMetadataEdit>(name), &IMetadataEdit::CanEdit));
  ASSERT_EQ(name->SetMetadata(metadata.get()), S_OK);
  // Read through a second name, so the metadata must have reached the workspace and not just the
  // first name.
  EXPECT_TRUE(equal(ask(*query<IMetadata>(nameFor(folder.file())), &IMetadata::GetMetadata).get(), metadata.get()));
}

TEST(WorkspaceNameTest, InitSharesThePropertiesButTheAccessorsCopyThem) {
  const auto given = connection({{u"USER", u"ann"}});
  // The first name holds the given set itself, and the second gets it through the accessor, which
  // copies.
  const auto shared = nameFor("", given), copied = nameFor("");
  ASSERT_EQ(copied->put_ConnectionProperties(given.get()), S_OK);
  // This removes USER from a copy that the getter made. The next line removes it from the given
  // set, which the first name shares. So USER is gone from the first name and still "ann" in the
  // second.
  ASSERT_EQ(propertiesOf(copied)->RemoveProperty(BString(u"USER")), S_OK);
  ASSERT_EQ(given->RemoveProperty(BString(u"USER")), S_OK);
  EXPECT_EQ(propertyOf(shared, u"USER"), "-");
  EXPECT_EQ(propertyOf(copied, u"USER"), "ann");
}

TEST(WorkspaceNameTest, WithoutAFactoryMostMethodsFail) {
  const auto name = create<IWorkspaceName2>(CLSID_WorkspaceName);
  Ref<IUnknown> object;
  Ref<IPropertySet> properties;
  BString text;
  EXPECT_EQ(pathOf(name), "");
  // The path can be set and read without a factory; the calls below need one.
  ASSERT_EQ(name->put_PathName(wide("/a.db")), S_OK);
  EXPECT_EQ(query<IName>(name)->Open(object.out()), E_FAIL);
  EXPECT_EQ(name->get_WorkspaceFactoryProgID(text.out()), E_FAIL);
  EXPECT_EQ(name->get_ConnectionProperties(properties.out()), E_FAIL);
  EXPECT_EQ(name->get_ConnectionString(text.out()), E_FAIL);
  EXPECT_EQ(name->put_ConnectionString(wide("A=1")), E_FAIL);
  EXPECT_EQ(name->QueryFactoryValue(object.out()), E_FAIL);
  // Differs from the error for a factory that is there but can't compact, which is NotSupported.
  EXPECT_EQ(query<IDatabaseCompact>(name)->Compact(), E_UNEXPECTED);
  EXPECT_EQ(query<IWorkspaceNameImpl>(name)->Init(nullptr, nullptr, nullptr), E_INVALIDARG);
}

TEST(WorkspaceNameTest, ProgIdSelectsTheFactory) {
  const auto name = create<IWorkspaceName>(CLSID_WorkspaceName);
  // The versioned ProgID, the one without a version in any case, and the class ID in braces select
  // the same factory, and it reads back in the first form.
  for (const char16_t* progId : {u"vornStorage.ServerWorkspaceFactory.1", u"VORNSTORAGE.serverworkspacefactory",
                                 u"{D9B4FA40-D6D9-11D1-AA81-00C04FA33A15}"}) {
    ASSERT_EQ(name->put_WorkspaceFactoryProgID(BString(progId)), S_OK);
    EXPECT_EQ(ask(*name, &IWorkspaceName::get_WorkspaceFactoryProgID).view(), u"vornStorage.ServerWorkspaceFactory.1");
    EXPECT_EQ(ask(*name, &IWorkspaceName::get_Type), vornRemoteDatabaseWorkspace);
  }
  // An unknown ProgID leaves the former factory in place, as the category below shows. Compare the
  // case further down, where the class exists but isn't a factory: there the name ends up without
  // one.
  EXPECT_EQ(name->put_WorkspaceFactoryProgID(BString(u"No.Such")), CO_E_CLASSSTRING);
  const auto description = query<IPropertySet>(ask(*name, &IWorkspaceName::QueryFactoryValue));
  EXPECT_EQ(stringProperty(*description, u"CATEGORY"), u"Remote Database") << "the factory is kept";

  // A registered ProgID, but not of a factory.
  const std::u16string key = u"HKEY_CLASSES_ROOT\\Test.Set";
  ASSERT_EQ(changeRegistry([&](Registry& registry) {
              registry.set(key + u"\\CLSID", {}, u"{588E5A11-D09B-11D1-AA7C-00C04FA33A15}");
              return S_OK;
            }),
            S_OK);
  Ref<IWorkspaceFactory> factory;
  EXPECT_EQ(name->put_WorkspaceFactoryProgID(BString(u"Test.Set")), E_NOINTERFACE);
  EXPECT_EQ(name->get_WorkspaceFactory(factory.out()), E_FAIL);
  // Takes the test's entry out of the registry again, so that other tests don't find it.
  EXPECT_EQ(changeRegistry([&](Registry& registry) { return registry.remove(key) ? S_OK : E_FAIL; }), S_OK);
}

TEST(WorkspaceNameTest, FlagsOmitPropertiesFromBothForms) {
  // VARIANT_TRUE is -1, and a flag of 1 has no effect by itself: {1, 1, 1} keeps all five
  // properties. Once a flag is -1, a 1 for the version or the marker counts as well: {1, 1, -1}
  // omits v, n and t, but keeps u and p, as credentials are omitted only for -1.
  const struct {
    VARIANT_BOOL credentials, version, marker;
    const char* stored;
  } cases[] = {{0, 0, 0, "upvnt"}, {-1, 0, 0, "--vnt"}, {0, -1, 0, "up-nt"}, {0, 0, -1, "upv--"},
               {1, 1, 1, "upvnt"}, {1, 1, -1, "up---"}, {-1, 0, 1, "--v--"}};
  const auto summary = [](const Ref<IUnknown>& name) {
    std::string all;
    // Each value is one letter and a missing property gives "-", so the result has five places in
    // this order, and "up-nt" means that only the version is missing.
    for (const auto* key : {u"USER", u"PASSWORD", u"VERSION", u"HISTORICAL_NAME", u"HISTORICAL_TIMESTAMP"})
      all += propertyOf(name, key);
    return all;
  };
  for (const auto& each : cases) {
    const auto name = query<IWorkspaceNameImpl>(nameFor("", connection({{u"USER", u"u"},
                                                                        {u"PASSWORD", u"p"},
                                                                        {u"VERSION", u"v"},
                                                                        {u"HISTORICAL_NAME", u"n"},
                                                                        {u"HISTORICAL_TIMESTAMP", u"t"}})));
    ASSERT_EQ(name->put_DontPersistCredentials(each.credentials), S_OK);
    ASSERT_EQ(name->put_DontPersistVersion(each.version), S_OK);
    ASSERT_EQ(name->put_DontPersistHistoricalMarker(each.marker), S_OK);
    EXPECT_EQ(summary(throughStream(name.get())), each.stored);
    EXPECT_EQ(summary(throughXml(name.get())), each.stored);
    // The flags act on the saved forms; the name itself still has every property.
    EXPECT_EQ(summary(name), "upvnt");
  }
}

TEST(WorkspaceNameTest, SurvivesDamagedForms) {
  const auto name = nameFor("/data/a.db", connection({{u"USER", u"ann"}, {u"PASSWORD", u"secret"}}));
  // First makes sure that the intact forms can be read, without which the damage test would say
  // little.
  expectEveryFormReadsBack(name.get());
  expectDamageIsSurvived(name.get());
}

TEST(WorkspaceNameTest, KeepsTheClassIdOfAFactoryThatIsNotInstalled) {
  Ref<IUnknown> name = plainName(nullptr);
  // The first round saves the ID from a live factory. The second saves a name that was itself
  // loaded without one, so the ID must survive although no factory could be created from it.
  for (int times = 0; times < 2; ++times) {
    Ref<IStream> stream;
    ASSERT_EQ(CreateMemoryStream(stream.out()), S_OK);
    ASSERT_EQ(query<IPersistStream>(name)->Save(stream.get(), true), S_OK);
    // The class ID starts 20 bytes before the end: 16 for the ID and 4 that follow it.
    ASSERT_EQ(stream->Seek(-20, SeekFrom::End, nullptr), S_OK);
    Guid stored;
    ASSERT_EQ(read(stream.get(), stored), S_OK);
    EXPECT_EQ(stored, PlainFactory::kId);

    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    // Starts with a working path and factory, to show that loading replaces them. S_FALSE reports
    // a load that found no factory, and the name must then fail to open and not fall back on the
    // old one.
    name = nameFor("/old.db");
    EXPECT_EQ(query<IPersistStream>(name)->Load(stream.get()), S_FALSE);
    Ref<IUnknown> none;
    EXPECT_EQ(query<IName>(name)->Open(none.out()), E_FAIL);
  }
  EXPECT_TRUE(throughXml(name.get()));
}

TEST(WorkspaceNameTest, XmlOmitsEmptyMembersAndNeedsAKnownType) {
  const auto name = nameFor("/a.db");
  // The leading ">" and the trailing "</" belong to the enclosing element, so nothing may stand
  // before the path or after the type.
  EXPECT_THAT(savedXml(name.get()),
              HasSubstr("><PathName>/a.db</PathName>"
                        "<WorkspaceFactoryProgID>vornStorage.ServerWorkspaceFactory.1</WorkspaceFactoryProgID>"
                        "<WorkspaceType>vornRemoteDatabaseWorkspace</WorkspaceType></"));
  EXPECT_THAT(savedXml(name.get()), Not(HasSubstr("NameString")));
  // Saving accepts a type without a known name, but loading refuses the whole object.
  ASSERT_EQ(query<IWorkspaceNameImpl>(name)->put_Type(7), S_OK);
  Ref<IUnknown> copy;
  EXPECT_EQ(loadXml(savedXml(name.get()), nullptr, copy), error::InvalidRestParameter);
}

// Returns a letter for each result that is true: the whole connection, database, user, version.
std::string compared(const Ref<IWorkspaceName>& a, const Ref<IWorkspaceName>& b) {
  VARIANT_BOOL same[4];
  const auto comparison = query<IWorkspaceNameCompareImpl>(a);
  EXPECT_EQ(comparison->IsSameConnection(b.get(), &same[0]), S_OK);
  EXPECT_EQ(comparison->CompareConnection(b.get(), &same[1], &same[2], &same[3]), S_OK);
  // The letters are in the order in which the two calls filled the array.
  std::string letters = "cduv";
  for (int i = 0; i < 4; ++i)
    if (!same[i]) letters[i] = '-';
  return letters;
}

TEST(WorkspaceNameTest, ComparesConnections) {
  const Folder folder;
  newWorkspace(folder.file());
  // A link to the file counts as the same database, as the comparison goes by the file and not by
  // the spelling of its path.
  std::filesystem::create_symlink(folder.file(), folder.file("link.db"));
  const auto name = nameFor(folder.file());
  const Variant database = wide(folder.file());
  EXPECT_EQ(compared(name, nameFor(folder.file("link.db"))), "cduv");
  EXPECT_EQ(compared(name, nameFor(folder.file("other.db"))), "--uv");
  // A differing user makes the connection differ too, while database and version are still judged
  // one by one.
  EXPECT_EQ(compared(name, nameFor("", connection({{u"DATABASE", database}, {u"USER", u"ann"}}))), "-d-v");
  EXPECT_EQ(compared(name, nameFor("", connection({{u"DATABASE", database}, {u"VERSION", u"draft"}}))), "-du-");
  EXPECT_EQ(compared(plainName(connection({{u"DATABASE", database}})), name), "cduv");
  // The plain factory can't tell the parts apart: equal properties give four matches, and a single
  // difference gives none, although the database is the same.
  EXPECT_EQ(compared(plainName(connection({{u"DATABASE", database}, {u"USER", u"ann"}})), name), "----");
}

TEST(WorkspaceNameTest, OptionalFactoryInterfacesMayBeMissing) {
  const auto name = plainName(connection({{u"DATABASE", u"/a.db"}}));
  // Even with properties there is no path to report, because this factory can't supply one.
  EXPECT_EQ(pathOf(name), "");
  EXPECT_FALSE(ask(*query<IDatabaseCompact>(name), &IDatabaseCompact::get_CanCompact));
  EXPECT_EQ(query<IDatabaseCompact>(name)->Compact(), error::NotSupported);
}

TEST(WorkspaceNameTest, ChangeVersionActsOnlyOnANameOfTheOldWorkspace) {
  const Folder folder;
  const auto before = newWorkspace(folder.file("old.db")), after = newWorkspace(folder.file("new.db"));
  const auto oldName = [&](const Guid& kind = CLSID_LocalWorkspaceFactory) {
    return nameFor(folder.file("old.db"), connection({{u"DATABASE", wide(folder.file("old.db"))}}), kind);
  };
  // Returns whether DATABASE now differs from the old workspace's file. The call itself succeeds
  // even when it changes nothing.
  const auto changes = [&](const Ref<IWorkspaceName>& name, IUnknown* from, IUnknown* to) {
    EXPECT_EQ(query<INameChangeVersionImpl>(name)->ChangeVersion(from, to), S_OK);
    return propertyOf(name, u"DATABASE") != folder.file("old.db");
  };
  const auto name = oldName();
  // The name points to the old workspace, not to the one given as the source, so it stays as it
  // is. The refused calls must leave it unchanged, since the loop below uses it again.
  EXPECT_FALSE(changes(name, after.get(), after.get()));
  EXPECT_FALSE(changes(name, name.get(), after.get())) << "not a dataset";
  EXPECT_FALSE(changes(name, before.get(), name.get())) << "not a dataset";
  // The path matches, but a name under another factory isn't a name of that workspace.
  EXPECT_FALSE(changes(oldName(CLSID_ScratchWorkspaceFactory), before.get(), after.get()));
  // One name has both path and properties and the other just the path; both have to follow.
  for (const auto& each : {name, nameFor(folder.file("old.db"), nullptr, CLSID_LocalWorkspaceFactory)}) {
    EXPECT_TRUE(changes(each, before.get(), after.get()));
    EXPECT_EQ(opened(each), after);
    // False here means that the name points to the old file again, not that the call did nothing.
    EXPECT_FALSE(changes(each, after.get(), before.get())) << "moved back";
  }
}

TEST(WorkspaceNameTest, CompactShrinksTheFileAndKeepsTheRows) {
  const Folder folder;
  const auto compact = query<IDatabaseCompact>(nameFor(folder.file(), nullptr, CLSID_LocalWorkspaceFactory));
  const auto workspace = newWorkspace(folder.file());
  // The assertion leaves only this lambda on failure, so the test goes on with the statements that
  // follow.
  const auto run = [&](const char16_t* sql) { ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError(); };
  run(u"CREATE TABLE Notes (N INTEGER, Body BLOB)");
  run(u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 40) "
      u"INSERT INTO Notes SELECT i, zeroblob(100000) FROM n");
  // The 40 bodies take about 4,000,000 bytes and the 3 that remain about 300,000. Deleting rows
  // doesn't shrink an SQLite file by default, so the limit of 1,500,000 below is met only if the
  // compaction gave the space back.
  run(u"DELETE FROM Notes WHERE N <= 37");
  // Both tables are opened before the compaction and read after it, so they must keep working
  // across it.
  const auto notes = openTable(workspace, u"Notes");
  const auto trees = newTable(
      workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)}));
  const auto spot = create<IPoint>(CLSID_Point);
  ASSERT_EQ(spot->PutCoords(3, 4), S_OK);
  insert(trees, {Variant(), spot});

  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // Refused while a transaction is open, and allowed again once it has ended.
  EXPECT_EQ(compact->Compact(), E_UNEXPECTED);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);

  EXPECT_TRUE(ask(*compact, &IDatabaseCompact::get_CanCompact));
  ASSERT_EQ(compact->Compact(), S_OK) << lastError();

  // Counts the write-ahead log as well, or data that merely moved there would look like space
  // saved.
  EXPECT_LT(std::filesystem::file_size(folder.file()) + std::filesystem::file_size(folder.file("test.db-wal")),
            1500000u);
  std::vector<int32_t> numbers;
  Ref<IRow> row;
  for (const auto all = search(notes); fetched(all->NextRow(row.out()));) numbers.push_back(valueOf(row, 0).lVal);
  EXPECT_EQ(numbers, (std::vector{38, 39, 40}));
  // A spatial search has to find the point after the compaction too, not just a plain read of the
  // rows.
  EXPECT_EQ(search(trees, lying(vornSpatialRelIntersects, query<IGeometry>(spot)))->NextRow(row.out()), S_OK);
}

}  // namespace
}  // namespace vorn::stored
