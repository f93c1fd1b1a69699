// Metadata, native types and privileges, asked through the names of datasets.
#include <sys/stat.h>

#include <vorn/dataset_services.h>
#include <vorn/metadata.h>

#include "names/town.h"
#include "platform/component.h"
#include "support/other_process.h"

namespace vorn::named {
namespace {

// The folder must be declared before the town: members are built in this order, and the town's
// file lies in the folder. They are destroyed in reverse, so the town goes first.
class NameServicesTest : public testing::Test {
 protected:
  stored::Folder folder_;
  Town town_{stored::newOlderWorkspace(folder_.file())};
};

// Replaces the owner's metadata with a set that holds only a title. The result of SetMetadata is
// returned, not checked, because several tests expect a refusal.
template <class J>
HRESULT setTitle(const Ref<J>& owner, const std::string& title) {
  const auto metadata = made<IPropertySet>(CLSID_PropertySet);
  const Variant value(stored::wide(title));
  check(metadata->SetProperty(BString(u"Title"), &value));
  return query<IMetadata>(owner)->SetMetadata(metadata.get());
}

// The property must hold a string, since bstrVal is read without a look at the variant's type.
std::string stringProperty(IPropertySet& properties, const char16_t* name) {
  Variant value;
  check(properties.GetProperty(BString(name), value.out()));
  return toUtf8(view(value.bstrVal));
}

// An owner without stored metadata is expected to answer with a set that offers IXmlPropertySet.
// That case is read as an empty title, so the Title property is not asked for where it was not
// written.
template <class J>
std::string titleOf(const Ref<J>& owner) {
  const auto metadata = ask(*query<IMetadata>(owner), &IMetadata::GetMetadata);
  return query<IXmlPropertySet>(metadata) ? "" : stringProperty(*metadata, u"Title");
}

// Counts the stored rows of all owners together, which shows whether a rename adds a row or a
// deletion leaves one behind.
int64_t metadataRows(const Town& town) {
  int64_t count = 0;
  check(stored::openTable(town.workspace, u"GDB_UserMetadata")->RowCount(nullptr, &count));
  return count;
}

TEST_F(NameServicesTest, EachDatasetAndTheWorkspaceKeepTheirOwnMetadataInTheFile) {
  // A second table beside Owners shows that two datasets of the same type do not share their
  // metadata.
  stored::newTable(town_.workspace, u"duzizidudod", stored::newFields({stored::newField(u"ID", vornFieldTypeOID)}));
  auto names = town_.nameOfEachKind();
  names.push_back(town_.name(CLSID_TableName, u"duzizidudod"));
  ASSERT_EQ(setTitle(town_.workspaceName, "Town"), S_OK);
  for (const auto& name : names) {
    EXPECT_EQ(titleOf(name), "");
    EXPECT_EQ(ask(*query<IMetadataEdit>(name), &IMetadataEdit::CanEdit), VARIANT_TRUE);
    EXPECT_EQ(setTitle(name, "First"), S_OK);
    // The second title must replace the first. The titles are compared only in a later loop, after
    // all have been written, so a name that overwrote another's metadata would be noticed.
    EXPECT_EQ(setTitle(name, nameOf(name)), S_OK);
  }
  // Gives up the fixture's own references to the open workspace and its dataset, so that the
  // titles below are read through the names alone.
  town_.roads = nullptr;
  town_.workspace = nullptr;
  for (const auto& name : names) EXPECT_EQ(titleOf(name), nameOf(name));
  // Signs is a feature class in Roads, but its metadata is also found through a table name in
  // capitals without the feature dataset. Neither the letter case nor the class of the name object
  // matters for the lookup.
  EXPECT_EQ(titleOf(town_.name(CLSID_TableName, u"SIGNS")), "Signs");
  EXPECT_EQ(titleOf(town_.workspaceName), "Town");
}

TEST_F(NameServicesTest, MetadataFollowsARenameAndGoesWithADelete) {
  for (const auto& name : town_.nameOfEachKind()) {
    const std::string before = nameOf(name);
    const BString after = stored::wide(before + "2");
    check(setTitle(name, before));
    ASSERT_EQ(query<IDataset>(opened(name))->Rename(after), S_OK) << before;
    // A name object does not follow the rename of its dataset. It has to be given the new name,
    // such as Owners2, before it can find the metadata again.
    check(name->put_Name(after));
    EXPECT_EQ(titleOf(name), before);
    // The old name must come back because later steps rely on it: Traffic and Rules are looked up
    // in Roads, and the DROP TABLE below names Owners.
    check(query<IDataset>(opened(name))->Rename(stored::wide(before)));
  }
  // One row for each of the six kinds, so the renames moved rows and added none. Deleting Roads
  // takes the rows of Roads, Signs, Traffic and Rules, which leaves those of Owners and
  // ParkOwners.
  EXPECT_EQ(metadataRows(town_), 6);
  check(town_.roads->Delete());
  EXPECT_EQ(metadataRows(town_), 2);
  check(town_.workspace->ExecuteSQL(BString(u"DROP TABLE Owners")));  // also deletes the relationship class
  EXPECT_EQ(metadataRows(town_), 0);
}

TEST_F(NameServicesTest, MetadataThatCannotBeKeptIsRefused) {
  const auto owners = town_.name(CLSID_TableName, u"Owners"), plain = town_.name(CLSID_TableName, u"Plain");
  // A table made by plain SQL exists in the database but is not registered as a dataset, so there
  // is nothing its metadata could be attached to. A table that does not exist at all gives E_FAIL
  // instead.
  check(town_.workspace->ExecuteSQL(BString(u"CREATE TABLE Plain (a INTEGER)")));
  EXPECT_EQ(ask(*query<IMetadataEdit>(plain), &IMetadataEdit::CanEdit), VARIANT_FALSE);
  EXPECT_EQ(setTitle(plain, "Plain"), error::ClassNotRegistered);
  EXPECT_EQ(query<IMetadata>(plain)->SynchronizeMetadata(0, 0), error::ClassNotRegistered);
  EXPECT_EQ(query<IMetadata>(town_.name(CLSID_TableName, u"Missing"))->SynchronizeMetadata(0, 0), E_FAIL);

  check(setTitle(owners, "Owners"));
  // Puts two bytes that are no property set in place of the stored metadata. Reading must report
  // the damage and not pass it off as missing metadata.
  check(town_.workspace->ExecuteSQL(BString(u"UPDATE GDB_UserMetadata SET Properties = x'0102'")));
  EXPECT_EQ(query<IMetadata>(owners)->GetMetadata(Ref<IPropertySet>().out()), error::DatabaseError);

  // With the metadata table gone only metadata itself is refused. Rename and Delete normally
  // update that table too, and they must still succeed without it.
  stored::runAsOtherTool(folder_.file(), "DROP TABLE GDB_UserMetadata");
  EXPECT_EQ(setTitle(owners, "Owners"), error::NotSupported);
  EXPECT_EQ(query<IDataset>(opened(owners))->Rename(BString(u"People")), S_OK);
  EXPECT_EQ(town_.roads->Delete(), S_OK);
}

TEST_F(NameServicesTest, TheNativeTypeDescribesTheStoredDataset) {
  Strings kinds;
  for (const auto& name : town_.nameOfEachKind()) {
    const auto type = query<IPropertySet>(ask(*query<INativeTypeInfo>(name), &INativeTypeInfo::get_NativeType));
    kinds.push_back(stringProperty(*type, u"Kind"));
  }
  EXPECT_EQ(kinds, (Strings{"Table", "Feature Class", "Feature Dataset", "Geometric Network", "Topology",
                            "Relationship Class"}));
}

TEST_F(NameServicesTest, TheFirstRequestDecidesWhetherANameHasPrivileges) {
  const Town server(folder_.file("server.db"), CLSID_ServerWorkspaceFactory);
  const struct {
    const Guid& clsid;
    const char16_t* name;
    HRESULT inLocalWorkspace;
  } kCases[] = {{CLSID_TableName, u"Owners", error::WrongWorkspaceType},
                {CLSID_FeatureClassName, u"Parks", error::InvalidNameObject},
                {CLSID_FeatureDatasetName, u"Roads", error::WrongWorkspaceType}};
  for (const auto& each : kCases) {
    const auto late = town_.name(each.clsid, each.name), name = server.name(each.clsid, each.name);
    // This first request, made while the name is in a local workspace, settles the answer. Moving
    // the name to the server afterwards does not bring the interface.
    EXPECT_FALSE(query<ISQLPrivilege>(late));
    check(late->putref_WorkspaceName(server.workspaceName.get()));
    EXPECT_FALSE(query<ISQLPrivilege>(late));

    const auto privileges = query<ISQLPrivilege>(name);
    ASSERT_TRUE(privileges);
    EXPECT_EQ(ask(*privileges, &ISQLPrivilege::get_SQLPrivileges), 15);
    EXPECT_EQ(privileges->Grant(BString(u"guest"), vornSelectPrivilege, VARIANT_FALSE), error::NotSupported);
    EXPECT_EQ(privileges->Revoke(BString(u"guest"), vornSelectPrivilege), error::NotSupported);
    // The opposite move: the name was first asked on the server, so it keeps the interface in the
    // local workspace. The call itself then fails, with an error that depends on the class of the
    // name.
    check(name->putref_WorkspaceName(town_.workspaceName.get()));
    EXPECT_EQ(query<ISQLPrivilege>(name)->Revoke(nullptr, 0), each.inLocalWorkspace);
  }
}

TEST_F(NameServicesTest, ARelationshipClassNameNeedsATableForPrivileges) {
  const Town server(folder_.file("server.db"), CLSID_ServerWorkspaceFactory);
  // A table is expected where the cardinality is 3 or the class is attributed. Privileges need the
  // table and a server workspace as well, so the last row has the table but no privileges.
  const struct {
    const Town& town;
    int32_t cardinality;
    bool isAttributed, hasTable, hasPrivileges;
  } kCases[] = {{server, 2, false, false, false},
                {server, 3, false, true, true},
                {server, 1, true, true, true},
                {town_, 3, true, true, false}};
  for (const auto& each : kCases) {
    // A new name is made for each case, and its properties are set before the first query, because
    // the answer about privileges sticks once it has been given.
    const auto name = query<IRelationshipClassName>(each.town.name(CLSID_RelationshipClassName, u"ParkOwners"));
    check(name->put_Cardinality(each.cardinality));
    check(name->put_IsAttributed(flag(each.isAttributed)));
    EXPECT_EQ(query<ITableName>(name) != nullptr, each.hasTable);
    EXPECT_EQ(query<ISQLPrivilege>(name) != nullptr, each.hasPrivileges);
  }
}

TEST(ReadOnlyNameServicesTest, AReaderMayOnlySelectAndReadMetadata) {
  const stored::Folder folder;
  const auto name =
      Town(folder.file(), CLSID_ServerWorkspaceFactory).name(CLSID_TableName, u"Owners");  // closes the file again
  check(setTitle(name, "Owners"));
  // These modes let any user read the file and enter the folder, but not write. The title must be
  // stored before this.
  chmod(folder.file().c_str(), 0444);
  chmod(folder.file("").c_str(), 0755);
  const OtherProcess reader([&](int) {
    constexpr uid_t kNobody = 65534;  // root may write any file
    // Gives up root in the reader process only, and before the name is first used there. The
    // expression is 0 both when setuid succeeds and when the test does not run as root.
    EXPECT_EQ(geteuid() == 0 ? setuid(kNobody) : 0, 0);
    return guard([&] {
      EXPECT_EQ(ask(*query<ISQLPrivilege>(name), &ISQLPrivilege::get_SQLPrivileges), vornSelectPrivilege);
      EXPECT_EQ(ask(*query<IMetadataEdit>(name), &IMetadataEdit::CanEdit), VARIANT_FALSE);
      EXPECT_EQ(titleOf(name), "Owners");
      return setTitle(name, "Changed");
    });
  });
  EXPECT_EQ(reader.ask(0), error::ReadOnly);
}

// A workspace of another kind, with a choice of services. It is also its own name.
class ChosenServices final : public Implements<ChosenServices, IName, IWorkspaceName, IWorkspace,
                                               When<IWorkspaceMetadata>, When<IWorkspaceDatasetMetadata>> {
 public:
  static constexpr ClassInfo about{};
  // Both answers come from public flags, so a test can switch a service on between two calls and
  // the next query sees it.
  bool offers(const IWorkspaceMetadata*) const noexcept { return byKey; }
  bool offers(const IWorkspaceDatasetMetadata*) const noexcept { return byObject; }

  // The workspace is its own name, so opening it returns the same object. A failure code in
  // opening imitates a workspace that cannot be opened.
  HRESULT Open(IUnknown** out) noexcept override { return failed(opening) ? opening : answer(out, controlling()); }
  HRESULT get_IsBooleanOption(VARIANT_BOOL* option) noexcept override { return answer(option, true); }
  // Records the key it was asked with, such as "5 Roads:Signs", and succeeds without writing the
  // output.
  HRESULT GetMetadata(vornDatasetType type, BSTR name, IPropertySet**) noexcept override {
    calls.push_back(std::to_string(type) + " " + toUtf8(view(name)));
    return S_OK;
  }
  // Fails so that a name which stores by type and name is noticed. The overload that takes the
  // name object succeeds.
  HRESULT PutMetadata(vornDatasetType, BSTR, IPropertySet*) noexcept override { return E_UNEXPECTED; }
  HRESULT PutMetadata(IDatasetName*, IPropertySet*) noexcept override { return S_OK; }
  // Leaves the output alone, so a value the caller gets from CanEdit was set by the name object
  // and not here.
  HRESULT CanEditMetadata(IDatasetName*, VARIANT_BOOL*) noexcept override { return S_OK; }

  // The methods from here to ExecuteSQL are not needed by the tested names. A name that begins to
  // use one gets E_NOTIMPL.
  HRESULT put_NameString(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_PathName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_PathName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WorkspaceFactoryProgID(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_WorkspaceFactoryProgID(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_BrowseName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_BrowseName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory**) noexcept override { return E_NOTIMPL; }
  HRESULT put_ConnectionProperties(IPropertySet*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ConnectionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornWorkspaceType*) noexcept override { return E_NOTIMPL; }
  HRESULT QueryFactoryValue(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Datasets(vornDatasetType, IEnumDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT get_DatasetNames(vornDatasetType, IEnumDatasetName**) noexcept override { return E_NOTIMPL; }
  HRESULT ExecuteSQL(BSTR) noexcept override { return E_NOTIMPL; }

  HRESULT opening = S_OK;
  bool byKey = false, byObject = false;
  Strings calls;
};

TEST_F(NameServicesTest, NameClassesDifferWhereTheWorkspaceLacksAService) {
  // The rows are matched by index to nameOfEachKind, so a kind added or moved there needs the same
  // change here.
  const struct {
    HRESULT withoutService, setByObject, canEditByObject, nativeTypeIfClosed;
    const char* key;
  } kExpected[] = {{S_OK, S_OK, E_NOINTERFACE, E_FAIL, "10 Owners"},
                   {S_FALSE, S_OK, S_OK, error::NoPermission, "5 Roads:Signs"},
                   {S_OK, S_OK, E_NOINTERFACE, E_FAIL, "4 Roads"},
                   {S_OK, S_OK, E_NOINTERFACE, E_FAIL, "7 Traffic"},
                   {S_OK, S_OK, S_OK, error::NoPermission, "8 Rules"},
                   {S_OK, E_NOINTERFACE, E_NOINTERFACE, E_FAIL, "11 ParkOwners"}};
  for (size_t i = 0; i < std::size(kExpected); ++i) {
    const auto& expected = kExpected[i];
    SCOPED_TRACE(expected.key);
    const auto workspace = make<ChosenServices, ChosenServices>();
    // Must come before nameOfEachKind, which puts this workspace name into the names it makes.
    // Each round thus has new names and a new workspace without services.
    town_.workspaceName = workspace;
    const auto name = town_.nameOfEachKind()[i];
    const auto getMetadata = [&] { return query<IMetadata>(name)->GetMetadata(Ref<IPropertySet>().out()); };
    const auto getNativeType = [&] { return query<INativeTypeInfo>(name)->get_NativeType(Ref<IUnknown>().out()); };

    // With neither service on offer, reading still succeeds, with S_FALSE for the feature class,
    // while writing is refused for all six kinds.
    EXPECT_EQ(getMetadata(), expected.withoutService);
    EXPECT_EQ(getNativeType(), expected.withoutService);
    EXPECT_EQ(setTitle(name, ""), E_NOINTERFACE);

    workspace->byObject = true;
    VARIANT_BOOL canEdit = VARIANT_FALSE;
    EXPECT_EQ(setTitle(name, ""), expected.setByObject);
    EXPECT_EQ(query<IMetadataEdit>(name)->CanEdit(&canEdit), expected.canEditByObject);
    // The value is TRUE even for the kinds whose call has just returned E_NOINTERFACE, so it says
    // nothing unless the result is checked.
    EXPECT_EQ(canEdit, VARIANT_TRUE);

    workspace->byKey = true;
    // ParkOwners, refused a moment ago, gets through once the workspace offers the service by key
    // too. The keyed PutMetadata returns E_UNEXPECTED, so S_OK can only come from the other one.
    EXPECT_EQ(setTitle(name, ""), S_OK) << "the name object is preferred to the type and name";
    EXPECT_EQ(getMetadata(), S_OK);
    // Exactly one call is recorded, because the earlier getMetadata ran before the keyed service
    // was on offer. Only the feature class has its feature dataset in the key.
    EXPECT_EQ(workspace->calls, Strings{expected.key});

    workspace->opening = error::NoPermission;
    EXPECT_EQ(getMetadata(), error::NoPermission);
    // Only the feature class and the topology pass on the reason why the workspace did not open.
    // The others turn it into E_FAIL.
    EXPECT_EQ(getNativeType(), expected.nativeTypeIfClosed);
  }
}

}  // namespace
}  // namespace vorn::named
