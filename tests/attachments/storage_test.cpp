// Creating, opening, upgrading and removing the attachment storage of a class.
#include <optional>

#include <vorn/dataset_creation.h>
#include <vorn/integer_map.h>

#include "attachments/overlays.h"
#include "catalog_files/files.h"
#include "platform/values/variant.h"

namespace vorn::stored::attached {
namespace {

using testing::ElementsAre;

// Describes each field as "name type length", with "?" if it is nullable. Only strings have a length.
Names layoutOf(const Ref<ITable>& table) {
  // For example, "ContentType 4 150" is a string of at most 150 characters that must not be null,
  // and "Data 8?" is a nullable field without a length.
  Names layout;
  for (const auto& field : elementsOf(fieldsOf(table))) {
    const vornFieldType type = ask(*field, &IField::get_Type);
    layout.push_back(toUtf8(ask(*field, &IField::get_Name).view()) + ' ' + std::to_string(type) +
                     (type == vornFieldTypeString ? ' ' + std::to_string(ask(*field, &IField::get_Length)) : "") +
                     (ask(*field, &IField::get_IsNullable) ? "?" : ""));
  }
  return layout;
}

// Returns the map's entry for each role, or -9 if it has none.
std::vector<int32_t> rolesOf(const Manager& manager) {
  const auto map = ask(*manager.service, &IAttachmentManagerImpl::get_FieldRoleMap);
  // The starting value -9 stays where the map has no entry. That differs from an entry of -1,
  // which stands for a known role whose field the table lacks.
  std::vector<int32_t> indexes(10, -9);
  for (int32_t role = 0; role < 10; ++role) check(map->Get(role, &indexes[role]));
  return indexes;
}

// Asks a manager that has nothing open, so the answer depends on the table alone.
bool hasStorage(const Ref<ITable>& table) {
  VARIANT_BOOL has = VARIANT_FALSE;
  check(Manager().admin->HasAttachments(table.get(), &has));
  return has;
}

// Whether an index starts with this field.
bool isIndexed(const Ref<ITable>& table, std::u16string_view field) {
  // Only the first field of an index counts, since an index that has the field in a later place
  // does not help a lookup by it alone.
  for (const auto& index : elementsOf(ask(*table, &ITable::get_Indexes)))
    if (stored::namesOf(ask(*index, &IIndex::get_Fields)).at(0) == field) return true;
  return false;
}

TEST(AttachmentStorageTest, ParentsWithGlobalIdsAreKeyedByThem) {
  const Trees t(Keys::GlobalIds);
  // The list has the tables first and the relationship classes after them, each group by name.
  EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees", "Trees__ATTACH", "Trees__ATTACHREL"));
  EXPECT_THAT(layoutOf(t.table()), ElementsAre("AttachmentID 6", "ParentGlobalID 10", "ContentType 4 150", "Name 4 250",
                                               "Size 1", "Data 8?", "GlobalID 11"));
  // The manager that created the storage and one that opened it afterwards must agree on
  // everything.
  for (const Manager& manager : {t.manager, Manager(t.trees)}) {
    using A = IAttachmentStorageAdmin;
    std::vector<int32_t> indexes;
    for (const auto getter :
         {&A::get_AttachmentIDFieldIndex, &A::get_ParentKeyFieldIndex, &A::get_ContentTypeFieldIndex,
          &A::get_NameFieldIndex, &A::get_SizeFieldIndex, &A::get_DataFieldIndex, &A::get_GlobalIDFieldIndex})
      indexes.push_back(ask(*manager.admin, getter));
    EXPECT_THAT(indexes, ElementsAre(0, 1, 2, 3, 4, 5, 6));
    // The position is the role and the value is the index of its field: role 0 is Name at 3, role
    // 1 is Data at 5. The table is keyed by global ids, so the role of the parent's object id has
    // no entry. The last two roles are the optional keywords and EXIF fields, which are not there
    // yet.
    EXPECT_THAT(rolesOf(manager), ElementsAre(3, 5, 2, -9, 1, 0, 6, 4, -1, -1));
    EXPECT_TRUE(ask(*manager.admin, &A::get_ParentKeyIsGlobalID));
    EXPECT_TRUE(ask(*manager.files, &IAttachmentManager::get_HasGlobalID));
  }
  const auto related =
      query<IRelationshipClass3>(ask(*t.manager.admin, &IAttachmentStorageAdmin::get_RelationshipClass));
  EXPECT_EQ(ask(*related, &IRelationshipClass::get_OriginPrimaryKey).view(), u"Uid");
  EXPECT_EQ(ask(*related, &IRelationshipClass::get_ForwardPathLabel).view(), u"attachment");
  EXPECT_EQ(ask(*related, &IRelationshipClass::get_BackwardPathLabel).view(), u"object");
  EXPECT_TRUE(ask(*related, &IRelationshipClass::get_IsComposite));
  EXPECT_TRUE(ask(*related, &IRelationshipClass3::get_RelatesAttachments));

  // Without these indexes, every lookup by GlobalID would scan its table.
  EXPECT_TRUE(isIndexed(t.trees, u"Uid"));
  EXPECT_TRUE(isIndexed(t.table(), u"GlobalID"));
}

TEST(AttachmentStorageTest, GlobalIdsThatAreAddedLaterAreIndexed) {
  const Trees t(Keys::ObjectIds);
  for (const auto& table : {t.trees, t.table()}) {
    // Neither table has a GlobalID field so far, so the index must be made by AddField itself and
    // not only when a table is created.
    check(table->AddField(newField(u"Uid", vornFieldTypeGlobalID).get()));
    EXPECT_TRUE(isIndexed(table, u"Uid"));
  }
}

TEST(AttachmentStorageTest, AnOrdinaryRelationshipClassWithTheRightFieldsIsAStorage) {
  // Runs once with the foreign key in Files alone, and once with a separate table of links.
  for (const bool hasLinks : {false, true}) {
    SCOPED_TRACE(hasLinks);
    const BareTrees t;
    // The names differ in case from those of a created storage, and the fields are in another
    // order with DATA at 0. The manager must therefore find fields by name, ignoring case, and not
    // by position.
    const auto files =
        newTable(t.workspace, u"Files",
                 newFields({newField(u"DATA", vornFieldTypeBlob), newField(u"ID", vornFieldTypeOID),
                            newField(u"name", vornFieldTypeString, 40),
                            newField(u"ContentType", vornFieldTypeString, 40), newField(u"Size", vornFieldTypeInteger),
                            newField(u"Tree", vornFieldTypeInteger), newField(u"Uid", vornFieldTypeGlobalID)}));
    newRelation(t.workspace, {.name = u"TreeFiles",
                              .originClass = u"Trees",
                              .destinationClass = u"Files",
                              .isAttributed = hasLinks,
                              .originPrimaryKey = u"ID",
                              .destinationPrimaryKey = hasLinks ? u"ID" : u"",
                              .originForeignKey = u"Tree",
                              .destinationForeignKey = hasLinks ? u"File" : u""});
    EXPECT_TRUE(isIndexed(t.trees, u"Uid") && isIndexed(files, u"Uid"));
    EXPECT_EQ(t.createStorage(), S_FALSE) << "a second storage would be hidden by the first";

    const Manager manager(t.trees);
    EXPECT_EQ(manager.maintenance->AddKeywordsAndExifInfoFields(), S_OK) << lastError();
    // Added in the order a, c, b, so the query below shows that sorting by parent works here, too.
    const int64_t a = manager.add(1, newFile(u"a")), c = manager.add(3, newFile(u"c"));
    manager.add(2, newFile(u"b"));
    // The second argument asks for the information only, so the attachment comes without its
    // content.
    EXPECT_EQ(textOf(manager.of({1}, true).at(0), vornAttachmentData), "(no stream)");
    EXPECT_THAT(namesOf(manager.query({})), ElementsAre("a", "b", "c"));
    {
      // The inner block ends the listener before the table is changed and deleted below. Deleting
      // by attachment and deleting by parent must both hand over a row that still has its content,
      // so field 0 is an object and not empty.
      std::vector<VARTYPE> data;
      const RowListener listener(files, [&](char, IObject& row) { data.push_back(valueOf(Ref(&row), 0).vt); });
      EXPECT_EQ(manager->DeleteAttachment(a), S_OK) << lastError();
      EXPECT_EQ(manager->DeleteAttachmentsForObject(2), S_OK) << lastError();
      EXPECT_THAT(data, ElementsAre(VT_UNKNOWN, VT_UNKNOWN));
    }

    // Attachment c now has no parent. Reading it by its id is refused with or without the content,
    // instead of returning an attachment that belongs to nothing.
    t.run(u"UPDATE Files SET Tree = NULL");
    for (const VARIANT_BOOL infoOnly : {VARIANT_FALSE, VARIANT_TRUE})
      EXPECT_EQ(manager->GetAttachmentsByAttachmentIDs(idArray({c}).get(), infoOnly, Ref<IEnumAttachment>().out()),
                E_UNEXPECTED);
    // Removing the storage deletes Files and leaves Trees. Deleting Trees instead removes the
    // relationship class but leaves Files, unlike the table of a created storage, which goes with
    // its class.
    if (hasLinks)
      EXPECT_EQ(manager.admin->DeleteAttachmentStorage(t.trees.get()), S_OK) << lastError();
    else
      EXPECT_EQ(query<IDataset>(t.trees)->Delete(), S_OK) << lastError();
    EXPECT_THAT(datasetsOf(t.workspace), ElementsAre(hasLinks ? "Trees" : "Files"));
  }
}

TEST(AttachmentStorageTest, OtherParentsAreKeyedByObjectId) {
  const Trees t(Keys::ObjectIds);
  EXPECT_THAT(layoutOf(t.table()), ElementsAre("AttachmentID 6", "ParentObjectID 1", "ContentType 4 150", "Name 4 250",
                                               "Size 1", "Data 8?"));
  // The mirror image of the layout with global ids: role 3 now has the parent key at 1, and role 4
  // has no entry. Role 6 is -1, because the table has no GlobalID field.
  EXPECT_THAT(rolesOf(Manager(t.trees)), ElementsAre(3, 5, 2, 1, -9, 0, -1, 4, -1, -1));
  EXPECT_FALSE(ask(*t.manager.admin, &IAttachmentStorageAdmin::get_ParentKeyIsGlobalID));
  EXPECT_FALSE(ask(*t.manager.files, &IAttachmentManager::get_HasGlobalID));
  Ref<IField> field;
  EXPECT_EQ(t.manager.service->GetFieldOfRole(vornAttachmentParentID, field.out()), S_OK);
  EXPECT_EQ(field, fieldOf(t.table(), u"ParentObjectID"));
  // A role without an entry, a role whose field is absent and a number that is no role all give
  // the same error.
  for (const auto role : {vornAttachmentParentGlobalID, vornAttachmentKeywords, AttachmentFieldRole{77}})
    EXPECT_EQ(t.manager.service->GetFieldOfRole(role, field.out()), error::FieldNotFound);

  // The second creation reports that there is nothing to do, and adds no dataset to the existing
  // three.
  EXPECT_EQ(t.createStorage(), S_FALSE);
  EXPECT_EQ(datasetsOf(t.workspace).size(), 3u);
}

TEST(AttachmentStorageTest, AFailedOpenClosesTheManager) {
  const Trees t;
  const auto bushes = newTrees(t.workspace, Keys::ObjectIds, u"Bushes");
  const BString name(u"Neighbours"), key(u"ID");
  const RelationshipClassDefinition unrelated{.name = name,
                                              .origin = query<IObjectClass>(bushes).get(),
                                              .destination = query<IObjectClass>(t.trees).get(),
                                              .originPrimaryKey = key,
                                              .originForeignKey = key};
  // Bushes thus is the origin of a relationship class, but one that leads to ordinary trees. Being
  // related to some table must not count as having a storage.
  check(query<IWorkspaceDatasetCreation>(t.workspace)
            ->CreateRelationshipClass(nullptr, &unrelated, Ref<IRelationshipClass>().out()));

  EXPECT_FALSE(hasStorage(bushes));
  // The manager was open on Trees until here. The failed call must not leave it there, or the
  // calls below would change the attachments of the wrong class.
  EXPECT_EQ(t.manager.admin->OpenAttachmentStorage(bushes.get()), E_INVALIDARG);
  EXPECT_EQ(lastError(), "The table doesn't have attachment storage setup.");
  EXPECT_EQ(t.manager.admin->OpenAttachmentStorage(t.workspace.get()), E_INVALIDARG);

  // On a closed manager the indexes are -1 and most calls give E_UNEXPECTED. The two maintenance
  // calls differ: adding the fields gives E_POINTER, and resetting the setting succeeds without
  // doing anything.
  EXPECT_EQ(ask(*t.manager.admin, &IAttachmentStorageAdmin::get_ParentKeyFieldIndex), -1);
  EXPECT_EQ(t.manager->AddAttachment(1, newFile(u"a").get(), nullptr), E_UNEXPECTED);
  EXPECT_EQ(t.manager->GetAttachmentsByParentIDs(idArray({1}).get(), 0, Ref<IEnumAttachment>().out()), E_UNEXPECTED);
  EXPECT_EQ(t.manager->DeleteAttachment(1), E_UNEXPECTED);
  EXPECT_EQ(t.manager.admin->DeleteAttachmentStorage(t.trees.get()), E_UNEXPECTED);
  EXPECT_EQ(t.manager.maintenance->AddKeywordsAndExifInfoFields(), E_POINTER);
  EXPECT_EQ(t.manager.maintenance->ResetAttachmentTableSetting(), S_OK);
}

TEST(AttachmentStorageTest, OnlyARefusedNameIsShortened) {
  // The short name is no longer than that of the class where this is possible: LongName loses four
  // letters for "__AT" and becomes Long__AT. The third try gives up another letter for the id of
  // the class. Elm is too short to be cut and stays whole. An error that is not about the name,
  // such as DatabaseError, ends the attempts at once.
  const struct {
    const char16_t* owner;
    std::vector<HRESULT> refusals;
    Names tried;  // # is the id of the class
    HRESULT result;
  } kCases[] = {
      {u"LongName", {error::InvalidName}, {"LongName__ATTACH", "Long__AT"}, S_OK},
      {u"LongName", {error::TableExists, error::TableExists}, {"LongName__ATTACH", "Long__AT", "Lon#__AT"}, S_OK},
      {u"Elm", {error::TableExists, error::InvalidName}, {"Elm__ATTACH", "Elm__AT", "Elm#__AT"}, S_OK},
      {u"Elm", std::vector(3, error::InvalidName), {"Elm__ATTACH", "Elm__AT", "Elm#__AT"}, error::InvalidName},
      {u"LongName", {error::DatabaseError}, {"LongName__ATTACH"}, error::DatabaseError},
  };
  // Each case is copied, because the # in its names is replaced by the id that the class gets in
  // this workspace.
  for (auto [name, refusals, tried, result] : kCases) {
    const BareTrees t;
    const auto owner = newTrees(t.workspace, Keys::ObjectIds, name);
    const int32_t id = ask(*query<IObjectClass>(owner), &IObjectClass::get_ObjectClassID);
    for (std::string& each : tried)
      if (const size_t at = each.find('#'); at != each.npos) each.replace(at, 1, std::to_string(id));
    TableCreation creation(t.workspace);
    // Has to be set before the creation, which asks for the table once for every name it tries.
    creation.refusals = refusals;
    EXPECT_EQ(t.manager.admin->CreateAttachmentStorage(owner.get()), result);
    EXPECT_EQ(creation.names, tried);
    if (failed(result)) continue;
    const auto related = query<IDataset>(ask(*t.manager.admin, &IAttachmentStorageAdmin::get_RelationshipClass));
    // The relationship class is named after the table that was finally created, with the last
    // letter changed: Long__AT gives Long__AR.
    EXPECT_EQ(toUtf8(ask(*related, &IDataset::get_Name).view()), tried.back().substr(0, tried.back().size() - 1) + 'R');
  }
}

TEST(AttachmentStorageTest, UnsuitableClassesAreRefused) {
  struct Views : Overlay<IWorkspaceViews> {
    using Overlay::Overlay;
    HRESULT IsView(BSTR, VARIANT_BOOL* is) noexcept override { return answer(is, true); }
  };
  const BareTrees t(Keys::GlobalIds, CLSID_ServerWorkspaceFactory);
  // A table made with plain SQL is not registered as a class, so there is no class id that a
  // relationship class could refer to.
  t.run(u"CREATE TABLE Plain (ID INTEGER PRIMARY KEY)");
  const auto keyless = newTable(t.workspace, u"Keyless", newFields({newField(u"Height", vornFieldTypeDouble)}));
  EXPECT_EQ(t.manager.admin->CreateAttachmentStorage(keyless.get()), error::NoOidField);
  EXPECT_EQ(t.manager.admin->CreateAttachmentStorage(openTable(t.workspace, u"Plain").get()),
            error::ClassNotRegistered);
  // The overlay is a temporary on the left of a comma, so it lives until the end of this
  // statement: createStorage sees a view, and the next line does not. The same holds for the
  // hidden interface below.
  EXPECT_EQ((Views(t.workspace), t.createStorage()), error::NotOnViews);
  EXPECT_EQ((Without<IWorkspaceProperties>(t.workspace), t.createStorage()), error::AttachmentsNotSupported);
  // The part before the dot is taken for the owner, so this table belongs to Ann and not to the
  // connected user.
  t.run(u"CREATE TABLE \"Ann.Trees\" (ID INTEGER PRIMARY KEY)");
  EXPECT_EQ(t.manager.admin->CreateAttachmentStorage(openTable(t.workspace, u"Ann.Trees").get()), error::NotOwner);
  t.run(u"DROP TABLE \"Ann.Trees\"");
  // None of the refused attempts may leave a table or a relationship class behind.
  EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Keyless", "Plain", "Trees"));
  // The same class is accepted once the overlays are gone, so the refusals above came from them.
  EXPECT_EQ(t.createStorage(), S_OK) << lastError();
}

TEST(AttachmentStorageTest, VersioningDecidesThePrivilegesAndTheInheritedSettings) {
  struct Privileges : Overlay<IWorkspaceSQLPrivilege> {
    using Overlay::Overlay;
    HRESULT Grant(IDatasetName*, BSTR, int32_t, VARIANT_BOOL) noexcept override { return E_NOTIMPL; }
    HRESULT Revoke(IDatasetName*, BSTR, int32_t) noexcept override { return E_NOTIMPL; }
    HRESULT GetPrivileges(IDatasetName*, int32_t* out) noexcept override { return answer(out, granted); }
    // Records the target and then fails. The creation is still expected to succeed, so privileges
    // that cannot be copied do not undo it.
    HRESULT CopyPrivileges(BSTR, BSTR to) noexcept override { return copiedTo = view(to), E_FAIL; }
    int32_t granted = 0;
    std::u16string copiedTo;
  };
  struct Versioning : Overlay<IVersionedObject> {
    using Overlay::Overlay;
    HRESULT get_Version(IVersion**) noexcept override { return E_NOTIMPL; }
    HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* is) noexcept override { return answer(is, isRegistered); }
    bool isRegistered = false;
  };
  // Without versioning, the value 4 is enough and 1 is not. With versioning, 7 has the bits 1, 2
  // and 4 but is refused, while 14 has the bits 2, 4 and 8 and passes. So bit 8 is needed as well,
  // and bit 1 in neither case.
  const struct {
    bool isVersioned;
    int32_t granted;
    HRESULT result;
  } kCases[] = {{false, 1, error::NoPermission}, {false, 4, S_OK}, {true, 7, error::NoPermission}, {true, 14, S_OK}};
  for (const auto& [isVersioned, granted, result] : kCases) {
    const BareTrees t;
    Privileges privileges(t.workspace);
    TableCreation creation(t.workspace);
    Versioning versioning(t.trees);
    const Archiving ofTrees(t.trees);
    // Optional, because the table it is put on comes into being only in the middle of
    // createStorage.
    std::optional<Archiving> ofAttachments;
    privileges.granted = granted;
    versioning.isRegistered = isVersioned;
    // Puts the overlay on the table as soon as it exists, so that it catches the settings that
    // createStorage makes afterwards.
    creation.onCreated = [&](const Ref<ITable>& table) { ofAttachments.emplace(table); };
    EXPECT_EQ(t.createStorage(), result) << granted;
    // After a refusal ofAttachments may be empty, and must not be read.
    if (failed(result)) continue;
    EXPECT_EQ(privileges.copiedTo, u"Trees__ATTACH");
    // The parent always reports archiving here. The new table inherits it only if the parent is
    // not versioned.
    EXPECT_EQ(ofAttachments->enablings, isVersioned ? 0 : 1);
  }
}

TEST(AttachmentStorageTest, TheCatalogHoldsTheRelationshipClassInItsRootFolder) {
  const Folder folder;
  const auto workspace = newWorkspaceOf(Kind::Newer, folder.file());
  const auto trees = newTrees(workspace, Keys::GlobalIds);
  ASSERT_EQ(Manager().admin->CreateAttachmentStorage(trees.get()), S_OK) << lastError();
  const auto catalog = catalogOf(workspace);
  // Both paths have a single backslash and so lie directly below the root. Each item is looked up
  // with its own type, so an item of the wrong type would not be found.
  for (const auto& [type, path] :
       {std::pair{kTableItemType, u"\\Trees__ATTACH"}, {kRelationshipClassItemType, u"\\Trees__ATTACHREL"}})
    EXPECT_EQ(catalog->GetItemByPath(type, BString(path), Ref<ICatalogItem>().out()), S_OK) << lastError();
}

TEST(AttachmentStorageTest, SettingsOfAnotherBackEndReachTheTable) {
  struct Inherited : Overlay<IInheritedClassSetting> {
    using Overlay::Overlay;
    HRESULT get_IsEnabled(VARIANT_BOOL* is) noexcept override { return answer(is, isEnabled); }
    HRESULT Enable(int32_t) noexcept override { return isEnabled = true, S_OK; }
    bool isEnabled = false;
  };
  struct Setting : Overlay<IAttachmentTableSetting> {
    using Overlay::Overlay;
    // Only the value 0 gives S_FALSE. The expectation below thus shows two things at once: the
    // reset passes 0, and it hands the table's answer back unchanged.
    HRESULT put_Setting(int32_t value) noexcept override { return value == 0 ? S_FALSE : E_FAIL; }
  };
  for (const bool isEnabled : {false, true}) {
    const BareTrees t;
    TableCreation creation(t.workspace);
    Inherited ofTrees(t.trees);
    std::optional<Inherited> ofAttachments;
    ofTrees.isEnabled = isEnabled;
    // The setting has to be copied after the table is created, so the overlay must be in place by
    // then.
    creation.onCreated = [&](const Ref<ITable>& table) { ofAttachments.emplace(table); };
    ASSERT_EQ(t.createStorage(), S_OK);
    EXPECT_EQ(ofAttachments->isEnabled, isEnabled);
    EXPECT_EQ((Setting(t.table()), t.manager.maintenance->ResetAttachmentTableSetting()), S_FALSE);
  }
}

TEST(AttachmentStorageTest, OptionalFieldsComeAndGoForEveryManager) {
  const Trees t;
  // Opened before the fields change, so this manager has to notice what the first one does to the
  // shared table.
  const Manager other(t.trees);
  // The table has no field for keywords yet, so they are dropped without an error. They do not
  // reappear when the field is added later.
  const int64_t old = other.add(1, with(newFile(u"old"), vornAttachmentKeywords, u"lost"));
  // The second round finds the fields in place and must succeed without adding them again. The
  // removal below is repeated for the same reason.
  for (int time = 0; time < 2; ++time) ASSERT_EQ(t.manager.maintenance->AddKeywordsAndExifInfoFields(), S_OK);
  const Names layout = layoutOf(t.table());
  // Skips the seven fields of the plain layout.
  EXPECT_THAT(Names(layout.begin() + 7, layout.end()), ElementsAre("Keywords 4 2048?", "ExifInfo 4 2147483647?"));
  EXPECT_THAT(rolesOf(t.manager), ElementsAre(3, 5, 2, -9, 1, 0, 6, 4, 7, 8));

  // Stored through the older manager and read through both, so neither may keep working with the
  // field indexes from before.
  other.add(2, with(with(newFile(u"new"), vornAttachmentKeywords, u"bark"), vornAttachmentExifInfo, u"f/8"));
  EXPECT_EQ(textOf(t.manager.of({2}, true).at(0), vornAttachmentKeywords), "bark");
  EXPECT_EQ(textOf(other.of({2}, true).at(0), vornAttachmentExifInfo), "f/8");
  EXPECT_EQ(textOf(other.get(old), vornAttachmentKeywords), "");

  for (int time = 0; time < 2; ++time) ASSERT_EQ(t.manager.maintenance->RemoveKeywordsAndExifInfoFields(), S_OK);
  EXPECT_THAT(rolesOf(t.manager), ElementsAre(3, 5, 2, -9, 1, 0, 6, 4, -1, -1));
  EXPECT_THAT(namesOf(other.of({1, 2}, true)), testing::UnorderedElementsAre("old", "new"));
}

TEST(AttachmentStorageTest, FieldsThatAnotherConnectionChangedAreSeenByTheNextCall) {
  const Trees t;
  // The keywords are set in memory while no field can hold them. The update below writes them once
  // the other connection has added the field.
  const auto file = with(t.manager.get(t.manager.add(1, newFile(u"a"))), vornAttachmentKeywords, u"bark");
  const Manager elsewhere(openTable(openWorkspace(t.folder.file(), CLSID_ScratchWorkspaceFactory), u"Trees"));
  check(elsewhere.maintenance->AddKeywordsAndExifInfoFields());
  EXPECT_EQ(t.manager->UpdateAttachment(file.get()), S_OK);
  EXPECT_EQ(textOf(elsewhere.of({1}).at(0), vornAttachmentKeywords), "bark");
  check(elsewhere.maintenance->RemoveKeywordsAndExifInfoFields());
  // The query must not name the columns that have just been removed, or it would fail.
  EXPECT_THAT(namesOf(t.manager.query({})), ElementsAre("a"));
}

TEST(AttachmentStorageTest, ChangingFieldsTakesTheSchemaLockAndReleasesIt) {
  const Trees t;
  const auto elsewhere =
      query<ISchemaLock>(openTable(openWorkspace(t.folder.file(), CLSID_ScratchWorkspaceFactory), u"Trees__ATTACH"));
  // An exclusive lock on the attachment table alone blocks both calls below. Deleting Trees is
  // affected because it would have to delete that table, too.
  ASSERT_EQ(elsewhere->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK);
  EXPECT_EQ(t.manager.maintenance->AddKeywordsAndExifInfoFields(), error::LockRefused);
  EXPECT_EQ(query<IDataset>(t.trees)->Delete(), error::LockRefused);
  ASSERT_EQ(elsewhere->ChangeSchemaLock(vornSharedSchemaLock), S_OK);
  EXPECT_EQ(t.manager.maintenance->AddKeywordsAndExifInfoFields(), S_OK);
  // Another connection can get the exclusive lock again only if the manager has given up its own
  // after adding the fields.
  EXPECT_EQ(elsewhere->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK);
}

TEST(AttachmentStorageTest, OnlyTheOwningClassesStorageIsDeleted) {
  const Trees t;
  const auto bushes = newTrees(t.workspace, Keys::ObjectIds, u"Bushes");
  // Bushes has no storage yet, so there is nothing to delete, although the manager is open on
  // Trees.
  EXPECT_EQ(t.manager.admin->DeleteAttachmentStorage(bushes.get()), S_FALSE);
  ASSERT_EQ(Manager().admin->CreateAttachmentStorage(bushes.get()), S_OK);
  t.manager.add(1, newFile(u"a"));
  // Now Bushes has a storage, but not the one this manager is open on. The call is refused, and
  // neither storage is touched.
  EXPECT_EQ(t.manager.admin->DeleteAttachmentStorage(bushes.get()), E_INVALIDARG);
  EXPECT_EQ(t.manager.of({1}).size(), 1u);

  EXPECT_EQ(t.manager.admin->DeleteAttachmentStorage(t.trees.get()), S_OK);
  EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Bushes", "Bushes__ATTACH", "Trees", "Bushes__ATTACHREL"));
  EXPECT_FALSE(hasStorage(t.trees));
  // Deleting the storage also closes the manager.
  EXPECT_EQ(t.manager->DeleteAttachment(1), E_UNEXPECTED);
}

TEST(AttachmentStorageTest, RemovalCanKeepTheTable) {
  const Trees t;
  // Opened on the first storage, and keeps referring to it after it has been replaced.
  const Manager outdated(t.trees);
  t.manager.add(1, newFile(u"a"));
  // The flag keeps the table with its rows. Only the relationship class goes, and with it the link
  // to Trees.
  EXPECT_EQ(t.manager.maintenance->RemoveAttachmentStorage(t.trees.get(), VARIANT_TRUE), S_OK) << lastError();
  EXPECT_FALSE(hasStorage(t.trees));
  // The kept table still has the name Trees__ATTACH, so the new storage takes the short one: Trees
  // loses four letters and gives T__AT.
  ASSERT_EQ(t.createStorage(), S_OK) << lastError();
  // Trees has a storage again, but not the one this manager knew. It must not delete the new one
  // by mistake.
  EXPECT_EQ(outdated.admin->DeleteAttachmentStorage(t.trees.get()), E_UNEXPECTED);
  EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("T__AT", "Trees", "Trees__ATTACH", "T__AR"));
  ASSERT_EQ(query<IDataset>(t.trees)->Delete(), S_OK);
  // Deleting Trees takes only the new storage. The kept table no longer belongs to the class and
  // still has its row.
  EXPECT_EQ(count(t.table()), 1);
}

TEST(AttachmentStorageTest, AttachmentsFollowARenamedClassAndGoWithADeletedOne) {
  for (const bool withSql : {false, true}) {
    const Trees t;
    t.manager.add(1, newFile(u"a"));
    ASSERT_EQ(query<IDataset>(t.trees)->Rename(BString(u"Plants")), S_OK);
    ASSERT_EQ(query<IDataset>(t.table())->Rename(BString(u"Photos")), S_OK);
    // The manager was opened under the old names and has to go on working after both tables are
    // renamed.
    t.manager.add(1, newFile(u"b"));
    EXPECT_THAT(namesOf(Manager(t.trees).of({1}, true)), ElementsAre("a", "b"));
    // The new class gets the old name Trees, but not the attachments, so a storage must not be
    // found by the name of its class.
    EXPECT_FALSE(hasStorage(newTrees(t.workspace, Keys::GlobalIds)));

    // Plain SQL has to clean up as thoroughly as Delete does. Only the new, unrelated Trees may
    // remain.
    EXPECT_EQ(withSql ? t.workspace->ExecuteSQL(BString(u"DROP TABLE Plants")) : query<IDataset>(t.trees)->Delete(),
              S_OK);
    EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees"));
    EXPECT_EQ(t.manager->AddAttachment(1, newFile(u"c").get(), nullptr), error::TableNotFound);
    // A class with the deleted one's name must not be mistaken for it by objects that still refer
    // to the old class.
    newTable(t.workspace, u"Plants", newFields({newField(u"ID", vornFieldTypeOID)}));
    EXPECT_EQ(t.createStorage(), error::TableNotFound) << "the new table is another one";
  }
}

TEST(AttachmentStorageTest, AttachmentsGoWithTheFeatureDatasetOfTheirClass) {
  const BareTrees t;
  Ref<IFeatureDataset> park;
  check(query<IWorkspaceOpen>(t.workspace)->CreateFeatureDataset(BString(u"Park"), nullptr, park.out()));
  const auto fields = newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)});
  Ref<IFeatureClass> benches;
  check(park->CreateFeatureClass(BString(u"Benches"), fields.get(), nullptr, nullptr, 1, nullptr, nullptr,
                                 benches.out()));
  ASSERT_EQ(t.manager.admin->CreateAttachmentStorage(benches.get()), S_OK) << lastError();
  // The manager is open on the storage of the benches now, so the attachment goes there and not to
  // the trees.
  t.manager.add(insert(query<ITable>(benches), {}), newFile(u"a"));
  // Deletes the class only indirectly, by way of its container. The attachment table and the
  // relationship class must still go along.
  ASSERT_EQ(query<IDataset>(park)->Delete(), S_OK) << lastError();
  EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees"));
}

TEST(AttachmentStorageTest, AQueryDefinitionNarrowsTheTable) {
  // The indexes of Name and Data in the layout without optional fields.
  constexpr int32_t kName = 3, kData = 5;
  const Trees t;
  const int64_t id = t.manager.add(1, newFile(u"a"));
  // An ordinary class has no definition, while the attachment table below returns one that can be
  // changed.
  EXPECT_FALSE(ask(*query<IStoredClassImpl>(t.trees), &IStoredClassImpl::get_QueryDefinition));
  const auto table = t.table();
  const auto stored = query<IStoredClassImpl>(table);
  const auto definition = ask(*stored, &IStoredClassImpl::get_QueryDefinition);
  // The field names are matched regardless of case. The call on the next line puts the changed
  // definition into effect.
  check(definition->put_SubFields(BString(u"attachmentid, name")));
  ASSERT_EQ(stored->putref_QueryDefinition(definition.get()), S_OK);
  Ref<ICursor> byId;
  Variant ids = makeArray(VT_I8, 1);
  elementsOf<int64_t>(ids)[0] = id;
  check(table->GetRows(ids, VARIANT_FALSE, byId.out()));
  // A single row, rows by id, a search and a search that asks for Data explicitly must all leave
  // it out. The fields keep their positions, so Name is still at 3 and Data is empty at 5.
  for (const auto& row :
       {getRow(table, id), next(byId), next(search(table)), next(search(table, where(u"", u"Name,Data")))}) {
    EXPECT_EQ(valueOf(row, kName).vt, VT_BSTR);
    EXPECT_EQ(valueOf(row, kData).vt, VT_EMPTY);
  }

  {
    // Sinks still get the data, and storing a row without it keeps it.
    std::vector<VARTYPE> data;
    const RowListener listener(table, [&](char, IObject& row) { data.push_back(valueOf(Ref(&row), kData).vt); });
    const auto row = getRow(table, id);
    setValue(row, kName, u"b");
    check(row->Store());
    // Without a filter this updates every row from a buffer that has no data. An empty Data must
    // mean "unchanged" here, not "set to null".
    check(table->UpdateSearchedRows(nullptr, query<IRowBuffer>(row).get()));
    t.manager.add(2, newFile(u"c"));
    // Takes attachment c along. With the store, the update and the add, that makes four events,
    // and each must carry the content.
    check(getRow(t.trees, 2)->Delete());
    EXPECT_THAT(data, ElementsAre(VT_UNKNOWN, VT_UNKNOWN, VT_UNKNOWN, VT_UNKNOWN));
  }

  check(definition->put_WhereClause(BString(u"Size > 5")));
  // A definition may leave out fields but not rows, so adding a condition to it is refused.
  EXPECT_EQ(stored->putref_QueryDefinition(definition.get()), error::NotSupported);
  EXPECT_EQ(stored->putref_QueryDefinition(nullptr), S_OK);
  // Without a definition the content is visible again, and the two writes above have not changed
  // it.
  EXPECT_EQ(textOf(t.manager.get(id), vornAttachmentData), "abc");
}

}  // namespace
}  // namespace vorn::stored::attached
