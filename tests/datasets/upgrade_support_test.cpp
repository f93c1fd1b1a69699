// What datasets and workspaces report to the catalog, its upgrader and its dataset enumerator.
#include <gmock/gmock.h>

#include <vorn/back_end.h>
#include <vorn/catalog_datasets.h>
#include <vorn/class_membership.h>
#include <vorn/dataset_records.h>
#include <vorn/dataset_registration.h>
#include <vorn/edit_sessions.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/validation.h>
#include <vorn/workspace_extensions.h>

#include "catalog_files/files.h"
#include "core/names/object_classes.h"
#include "datasets/listed.h"
#include "framework/classes/uid_of.h"
#include "platform/values/guid_text.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

class UpgradeSupportTest : public testing::Test {
 protected:
  // The workspace lists only its top level, so the contents of the feature dataset are added. That
  // makes seven: Owners, Roads and the five datasets inside Roads.
  std::vector<Ref<IDataset>> everyDataset() const {
    std::vector<Ref<IDataset>> all = datasetsOf(workspace_);
    for (const auto& contained : contentsOf(query<IDataset>(roads_.dataset))) all.push_back(contained);
    return all;
  }
  HRESULT deleteSystemTable(const char16_t* name) const {
    return query<IWorkspaceContainedNames>(workspace_)->DeleteSystemTable(BString(name));
  }
  // The result converts to bool, as VARIANT_TRUE is -1 and not 1.
  bool isAtOrAbove(int32_t major, int32_t minor, int32_t bugfix) const {
    VARIANT_BOOL is = VARIANT_FALSE;
    EXPECT_EQ(query<IWorkspaceRelease>(workspace_)->IsAtOrAbove(major, minor, bugfix, &is), S_OK);
    return is;
  }

  // Members are initialized in this order, and each needs the ones before it: the file needs the
  // folder, and the datasets need the workspace. They are destroyed in reverse, so the folder goes
  // last.
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspaceOf(Kind::Older, folder_.file());
  const Roads roads_{workspace_};
  const Ref<ITable> owners_ = newTable(workspace_, u"Owners", memberFieldsWithoutShape());

 private:
  static Ref<IFields> memberFieldsWithoutShape() {
    return newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"ParentID", vornFieldTypeInteger)});
  }
};

TEST_F(UpgradeSupportTest, EveryDatasetKeepsTheUuidOfItsItem) {
  const auto datasets = everyDataset();
  ASSERT_EQ(datasets.size(), 7u);
  std::vector<Guid> uuids(datasets.size());
  for (size_t i = 0; i < datasets.size(); ++i) {
    SCOPED_TRACE(nameOf(datasets[i]));
    const auto registration = query<IDatasetRegistration>(datasets[i]);
    ASSERT_TRUE(registration);
    // A dataset without an item reports the null Guid and not an error.
    EXPECT_EQ(ask(*registration, &IDatasetRegistration::get_ItemUUID), Guid{});
    ASSERT_EQ(CoCreateGuid(&uuids[i]), S_OK);
    EXPECT_EQ(registration->put_ItemUUID(uuids[i]), S_OK) << lastError();
  }
  const auto theirs = openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory);
  for (size_t i = 0; i < datasets.size(); ++i) {
    const auto name = ask(*datasets[i], &IDataset::get_FullName);
    EXPECT_EQ(ask(*query<IDatasetRegistration>(ask(*name, &IName::Open)), &IDatasetRegistration::get_ItemUUID),
              uuids[i]);
  }

  // The registration object is kept across the rollback. It must report the earlier value
  // afterwards, so it may not hold on to what was set inside the transaction.
  const auto streets = query<IDatasetRegistration>(roads_.streets);
  const auto transactions = query<ITransactions>(workspace_);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  EXPECT_EQ(streets->put_ItemUUID(Guid{}), S_OK);
  EXPECT_EQ(ask(*streets, &IDatasetRegistration::get_ItemUUID), Guid{});
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_NE(ask(*streets, &IDatasetRegistration::get_ItemUUID), Guid{});

  // A table made with plain SQL has no registration that could store the value. The interface is
  // there all the same, and it is the call that fails.
  ASSERT_EQ(runSql(workspace_, u"CREATE TABLE Plain (Text TEXT)"), S_OK);
  EXPECT_EQ(query<IDatasetRegistration>(openTable(workspace_, u"Plain"))->put_ItemUUID(uuids[0]),
            error::ClassNotRegistered);
  // Fetched before the deletion, so that the call below reaches an object whose dataset is gone.
  const auto topology = query<IDatasetRegistration>(roads_.topology);
  ASSERT_EQ(roads_.topology->Delete(), S_OK);
  EXPECT_EQ(topology->put_ItemUUID(uuids[0]), error::DatasetNotFound);
}

TEST_F(UpgradeSupportTest, AFeatureDatasetListsWhatTheUpgraderReads) {
  Ref<IEnumRelationshipClass> related;
  ASSERT_EQ(query<IRelationshipClassContainer>(roads_.dataset)->get_RelationshipClasses(related.out()), S_OK);
  Ref<IRelationshipClass> relationshipClass;
  EXPECT_EQ(related->Next(relationshipClass.out()), S_OK);
  EXPECT_EQ(relationshipClass, roads_.relationshipClass);
  // The second call shows that there is just one relationship class.
  EXPECT_EQ(related->Next(relationshipClass.out()), S_FALSE);

  const auto topologies = query<ITopologyContainer>(roads_.dataset);
  EXPECT_EQ(ask(*topologies, &ITopologyContainer::get_TopologyCount), 1);
  Ref<IDataset> topology;
  EXPECT_EQ(topologies->get_Topology(0, topology.out()), S_OK);
  EXPECT_EQ(topology, roads_.topology);
  // Indexes start at 0, so with one topology the index 1 is already out of range.
  EXPECT_EQ(topologies->get_Topology(1, topology.out()), E_INVALIDARG);

  const auto classes = query<IPrivateClassContainer>(roads_.dataset);
  // The private classes are the four tables that the topology keeps for itself. Streets and
  // Junctions are not among them.
  EXPECT_THAT(stringsIn(ask(*classes, &IPrivateClassContainer::get_PrivateClassNames)),
              UnorderedElementsAre("T_1_DirtyAreas", "T_1_PolyErrors", "T_1_LineErrors", "T_1_PointErrors"));
  for (const auto& [name, expected] : {std::pair{u"t_1_lineerrors", VARIANT_TRUE}, {u"Streets", VARIANT_FALSE}}) {
    // Starts with the opposite of the expected answer, so that a call that succeeds without
    // writing a result is noticed. For Streets it starts as 1 and must become VARIANT_FALSE.
    VARIANT_BOOL isPrivate = !expected;
    EXPECT_EQ(classes->IsPrivateClass(BString(name), &isPrivate), S_OK);
    EXPECT_EQ(isPrivate, expected);
  }
  EXPECT_FALSE(ask(*query<ITopologyParticipation>(roads_.streets), &ITopologyParticipation::get_IsManaged));
}

TEST_F(UpgradeSupportTest, OnlyObsoleteSystemTablesCanBeDropped) {
  // In an older file the system tables are still in use and are refused just like the table of a
  // user. A name that doesn't exist gives a different error, so a caller can tell the two cases
  // apart.
  const std::pair<const char16_t*, HRESULT> inOlderFile[] = {{u"GDB_UserMetadata", error::NotSupported},
                                                             {u"vorn_ObjectClasses", error::NotSupported},
                                                             {u"Owners", error::NotSupported},
                                                             {u"GDB_ObjectClasses", error::TableNotFound},
                                                             {u"GDB_Items", error::TableNotFound}};
  for (const auto& [name, expected] : inOlderFile) EXPECT_EQ(deleteSystemTable(name), expected) << toUtf8(name);
  // An upgrade that is given up removes the tables of its catalog.
  Ref<ITable> items;
  ASSERT_EQ(query<IWorkspaceCatalogTables>(workspace_)
                ->CreateCatalogTable(BString(u"GDB_Items"), memberFields(vornGeometryPolygon).get(), items.out()),
            S_OK);
  EXPECT_EQ(deleteSystemTable(u"GDB_Items"), S_OK) << lastError();
  EXPECT_EQ(deleteSystemTable(u"GDB_Items"), error::TableNotFound);

  // This row makes the workspace count as release 3.0.0, and from then on the older system tables
  // are obsolete.
  ASSERT_EQ(runSql(workspace_, u"INSERT INTO vorn_CatalogRelease VALUES (3, 0, 0)"), S_OK);
  // The order matters: GDB_TopoRules is there twice, first to be dropped and then to be missing.
  // Even in a newer file, vorn_ObjectClasses and the tables of users must be refused. The first
  // name is in lower case because case must not matter.
  const std::pair<const char16_t*, HRESULT> inNewerFile[] = {{u"gdb_usermetadata", S_OK},
                                                             {u"GDB_RangeDomains", S_OK},  // a view
                                                             {u"GDB_TopoRules", S_OK},
                                                             {u"GDB_TopoRules", error::TableNotFound},
                                                             {u"vorn_ObjectClasses", error::NotSupported},
                                                             {u"Owners", error::NotSupported}};
  for (const auto& [name, expected] : inNewerFile) EXPECT_EQ(deleteSystemTable(name), expected) << toUtf8(name);
  // Owners can still be read, so the refused calls did not drop it.
  EXPECT_EQ(count(owners_), 0);
}

TEST_F(UpgradeSupportTest, TableNamesIncludeClassesInsideFeatureDatasets) {
  const auto listed = query<IWorkspaceTableNames>(workspace_);
  Ref<IEnumDatasetName> names;
  ASSERT_EQ(listed->GetDatasetNames(VARIANT_TRUE, names.out()), S_OK) << lastError();
  std::vector<std::string> found;
  for (const auto& name : itemsOf(names)) found.push_back(nameOf(name));
  // Owners comes first, and the classes inside Roads follow in alphabetical order, private ones
  // included. The feature dataset itself, the network, the topology and the relationship class are
  // not tables and must not appear.
  EXPECT_THAT(found, ElementsAre("Owners", "Junctions", "Streets", "T_1_DirtyAreas", "T_1_LineErrors",
                                 "T_1_PointErrors", "T_1_PolyErrors"));
  BString category;
  for (const auto& dataset : everyDataset()) {
    // The category comes from the type alone here, and it must match what the dataset says about
    // itself.
    EXPECT_EQ(listed->GetCategory(ask(*dataset, &IDataset::get_Type), VARIANT_FALSE, VARIANT_TRUE, category.out()),
              S_OK);
    EXPECT_EQ(category.view(), ask(*dataset, &IDataset::get_Category).view());
  }
  EXPECT_EQ(listed->GetCategory(vornDatasetType{99}, VARIANT_FALSE, VARIANT_TRUE, category.out()),
            error::InvalidDatasetType);

  Ref<IEnumExtensionDatasetRecord> catalogs;
  Ref<IExtensionDatasetRecord> catalog;
  // The call succeeds with an empty enumerator, so a caller can loop over the result without a
  // special case.
  ASSERT_EQ(query<IWorkspaceExtensionDatasets>(workspace_)->GetExtensionDatasets(vornDatasetType{25}, catalogs.out()),
            S_OK);
  EXPECT_EQ(catalogs->Next(catalog.out()), S_FALSE);
}

TEST_F(UpgradeSupportTest, AWorkspaceReportsItsEditsItsReleaseAndItsOptions) {
  const auto state = query<IWorkspaceEditState>(workspace_);
  const auto tables = query<IWorkspaceContainedNames>(workspace_);
  Ref<IDataset> dataset;
  // A missing table is no error here: S_FALSE says that nothing was found.
  EXPECT_EQ(tables->GetTableDataset(BString(u"Missing"), dataset.out()), S_FALSE);
  ASSERT_EQ(tables->GetTableDataset(BString(u"owners"), dataset.out()), S_OK);
  const auto edits = query<IDatasetEditImpl>(dataset);
  ASSERT_TRUE(edits);
  EXPECT_EQ(edits->Reserved6(), S_OK);
  // The first pass checks the state before editing, and the second starts an edit session.
  // Workspace and dataset must agree in both.
  for (const VARIANT_BOOL isEdited : {VARIANT_FALSE, VARIANT_TRUE}) {
    ASSERT_EQ(isEdited ? query<IWorkspaceEdit>(workspace_)->StartEditing() : S_OK, S_OK);
    EXPECT_EQ(ask(*state, &IWorkspaceEditState::get_IsBeingEdited), isEdited);
    EXPECT_EQ(ask(*edits, &IDatasetEdit::IsBeingEdited), isEdited);
  }
  ASSERT_EQ(query<IWorkspaceEdit>(workspace_)->StopEditing(VARIANT_FALSE), S_OK);

  EXPECT_TRUE(isAtOrAbove(2, 4, -1));  // what vertical segments need
  EXPECT_FALSE(isAtOrAbove(3, 0, -1));
  // Changes the release while the workspace is open. The answers below must follow at once, so the
  // release can't be remembered from the opening.
  ASSERT_EQ(runSql(workspace_, u"INSERT INTO vorn_CatalogRelease VALUES (3, 0, 0)"), S_OK);
  EXPECT_TRUE(isAtOrAbove(3, 0, 0));
  // The three numbers are compared in order: release 3.0.0 is at 3.0.0, but the third number keeps
  // it below 3.0.1.
  EXPECT_FALSE(isAtOrAbove(3, 0, 1));

  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  const Variant path(std::u16string(wide(folder_.file()).view())), isOn(1);
  ASSERT_EQ(properties->SetProperty(BString(u"DATABASE"), &path), S_OK);
  ASSERT_EQ(properties->SetProperty(BString(u"EnumSystemTables"), &isOn), S_OK);
  // Asks workspace_ and not the reopened one, and reads the value as an integer.
  const auto option = [&] {
    Variant value;
    EXPECT_EQ(query<IWorkspaceOptions>(workspace_)->GetOption(BString(u"EnumSystemTables"), value.out()), S_OK);
    return value.lVal;
  };
  EXPECT_EQ(option(), 0);
  Ref<IWorkspace> reopened;
  // Opening the same file again with the property turns the option on for workspace_ too, so both
  // references must share one state.
  ASSERT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->Open(properties.get(), 0, reopened.out()), S_OK);
  EXPECT_EQ(option(), 1);
  Variant value;
  // An unknown option is an error and not a default value.
  EXPECT_EQ(query<IWorkspaceOptions>(workspace_)->GetOption(BString(u"Other"), value.out()), E_INVALIDARG);
}

TEST_F(UpgradeSupportTest, ExtensionsAreFoundByTheirIds) {
  const auto lookup = query<IWorkspaceExtensionLookup>(workspace_);
  Ref<IWorkspaceExtension> found;
  ASSERT_EQ(lookup->FindExtension(uidOf(kRepresentationExtension).get(), found.out()), S_OK);
  Ref<IDataset> representation;
  // The extension is there although the file has no representation classes, so opening one fails
  // with an error about the dataset, not about the extension.
  EXPECT_EQ(query<IRepresentationExtension>(found)->OpenRepresentationClass(BString(u"Streets"), representation.out()),
            error::DatasetNotFound);
  const auto manager = query<IWorkspaceExtensionManager>(workspace_);
  // Each listed extension must be found by the id it reports, and as the same object, not a second
  // instance.
  for (int32_t i = 0; i < ask(*manager, &IWorkspaceExtensionManager::get_Count); ++i) {
    Ref<IWorkspaceExtension> listed;
    ASSERT_EQ(manager->get_Item(i, listed.out()), S_OK);
    EXPECT_EQ(lookup->FindExtension(ask(*listed, &IWorkspaceExtension::get_GUID).get(), found.out()), S_OK);
    EXPECT_EQ(found, listed);
  }
  // A valid id that belongs to no extension.
  EXPECT_EQ(lookup->FindExtension(uidOf(CLSID_PropertySet).get(), found.out()), E_INVALIDARG);
}

// What the library reads from system tables in an older file, it must find in the catalog of a newer one.
class NewerFileTest : public testing::TestWithParam<Kind> {
 protected:
  // The folder must be declared first, since the workspace is created in it and has to be closed
  // before it goes away.
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspaceOf(GetParam(), folder_.file());
  const Roads roads_{workspace_};
};
// No names are given, so the tests end in the index of the parameter: 0 is the older file and 1
// the newer one.
INSTANTIATE_TEST_SUITE_P(Files, NewerFileTest, testing::Values(Kind::Older, Kind::Newer));

TEST_P(NewerFileTest, IdsAndNamesOfDatasetsAreFound) {
  BString name;
  EXPECT_EQ(
      FdaCoreUtil::GetObjectClassName(workspace_.get(), ask(*roads_.streets, &IObjectClass::get_ObjectClassID), name),
      S_OK)
      << lastError();
  EXPECT_EQ(name.view(), u"Streets");
  // An id without a class gives S_FALSE, so callers must not take any success code to mean that
  // the name was set.
  EXPECT_EQ(FdaCoreUtil::GetObjectClassName(workspace_.get(), 999, name), S_FALSE);

  for (const auto& dataset : contentsOf(query<IDataset>(roads_.dataset))) {
    Ref<IUnknown> description;
    EXPECT_EQ(query<IDatasetRegistration>(dataset)->get_Description(description.out()), S_OK) << lastError();
    // The call succeeds for both kinds of file, but only the newer one has a data element to
    // return. Callers have to check the object and not just the result.
    EXPECT_EQ(query<IDataElement>(description) != nullptr, GetParam() == Kind::Newer);
  }
}

TEST_P(NewerFileTest, AttributeRulesAreStoredAndDeleted) {
  for (const char16_t* domain : {u"Low", u"High"}) addDomain(workspace_, newRange(domain, 1, 9));
  // The rules differ only in their domain. Subtype and field are the same, which makes the second
  // rule a replacement for the first.
  const auto newRule = [](const char16_t* domain) {
    auto rule = create<IAttributeRule>(CLSID_AttributeRule);
    check(rule->put_SubtypeCode(0));
    check(rule->put_FieldName(BString(u"ParentID")));
    check(rule->put_DomainName(BString(domain)));
    return rule;
  };
  // Reads the rules through a client that is opened for this call, so the answer comes from the
  // file and not from what roads_.streets remembers. The client is closed again before the rules
  // are changed further.
  const auto storedRules = [&] {
    std::vector<std::string> domains;
    const auto theirs = openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory);
    for (const auto& rule : itemsOf(ask(*query<IValidation>(openTable(theirs, u"Streets")), &IValidation::get_Rules)))
      domains.push_back(toUtf8(ask(*query<IAttributeRule>(rule), &IAttributeRule::get_DomainName).view()));
    return domains;
  };
  const auto validation = query<IValidation>(roads_.streets);
  ASSERT_EQ(validation->AddRule(newRule(u"Low").get()), S_OK) << lastError();
  EXPECT_THAT(storedRules(), ElementsAre("Low"));
  ASSERT_EQ(validation->AddRule(newRule(u"High").get()), S_OK) << lastError();
  // High has replaced Low, so a field has one domain for each subtype and AddRule does not collect
  // them.
  EXPECT_THAT(storedRules(), ElementsAre("High"));
  // The stored rule still uses High, so the domain can't be deleted.
  EXPECT_EQ(query<IWorkspaceDomains>(workspace_)->DeleteDomain(BString(u"High")), error::LockRefused);
  // Deletes by subtype, whatever the field; 0 is the subtype that newRule() sets.
  ASSERT_EQ(query<IValidationImpl>(roads_.streets)->DeleteSubtypeRules(0), S_OK) << lastError();
  EXPECT_THAT(storedRules(), ElementsAre());
}

TEST(ItemNamesTest, AnItemGivesTheNameOfItsDataset) {
  const Folder folder;
  const auto workspace = newWorkspaceOf(Kind::Newer, folder.file());
  const Roads roads{workspace};
  const auto source = query<IWorkspaceDescribedDatasets>(workspace);
  std::vector<Ref<IDataset>> datasets = contentsOf(query<IDataset>(roads.dataset));
  // The feature dataset is not part of its own contents, so it is added to be tested as well.
  datasets.push_back(query<IDataset>(roads.dataset));
  for (const auto& dataset : datasets) {
    SCOPED_TRACE(nameOf(dataset));
    Ref<ICatalogItem> item;
    // The path goes from the dataset to its UUID, from there to the catalog item, and from the
    // item to a name. Opening that name must lead back to the same object.
    ASSERT_EQ(catalogOf(workspace)->GetItem(
                  ask(*query<IDatasetRegistration>(dataset), &IDatasetRegistration::get_ItemUUID), item.out()),
              S_OK)
        << lastError();
    Ref<IDatasetName> name;
    ASSERT_EQ(source->CreateDatasetName(item.get(), name.out()), S_OK) << lastError();
    EXPECT_EQ(query<IDataset>(ask(*query<IName>(name), &IName::Open)), dataset);
  }
  Ref<IDatasetName> name;
  // The root folder is an item, too, but stands for no dataset, so no name can be made from it.
  EXPECT_EQ(source->CreateDatasetName(ask(*catalogOf(workspace), &ICatalogSearch::GetRootFolder).get(), name.out()),
            error::InvalidDatasetType);
}

}  // namespace
}  // namespace vorn
