// Workspaces: their files, their properties and their tables.
#include <thread>

#include "datasets/listed.h"
#include "storage/file_kinds.h"

namespace vorn {
namespace {

using namespace stored;

// Each call builds new field objects, so tables made from separate calls share none of them.
Ref<IFields> roadFields() {
  return newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolyline),
                    newField(u"Name", vornFieldTypeString, 40)});
}

// Each TEST_P body runs once for every parameter supplied by the instantiation at the end. The
// bodies here never read the parameter themselves.
class WorkspaceTest : public EachKindTest {};

TEST_P(WorkspaceTest, TablesPersistWhenTheFileIsReopened) {
  const Folder folder;
  const auto fields = roadFields();
  {
    // The inner scope releases the workspace and its tables. While they were alive, opening the
    // file again would return the same objects and prove nothing about what was stored.
    const auto workspace = newWorkspace(folder.file());
    const auto roads = newFeatureClass(workspace, u"Roads", fields);
    ASSERT_TRUE(roads);
    EXPECT_TRUE(newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)})));
  }
  const auto workspace = openWorkspace(folder.file());
  // The name is looked up in another letter case than it was created with.
  const auto roads = openTable(workspace, u"ROADS");
  ASSERT_TRUE(query<IFeatureClass>(roads));
  Ref<IFields> read;
  ASSERT_EQ(roads->get_Fields(read.out()), S_OK);
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(query<IClone>(read)->IsEqual(query<IClone>(fields).get(), &equal), S_OK);
  EXPECT_TRUE(equal);
  // Notes has no shape field, so its table does not offer the feature class interface.
  EXPECT_FALSE(query<IFeatureClass>(openTable(workspace, u"Notes")));
}

TEST_P(WorkspaceTest, ATableWithShapesHoldsFeatures) {
  const Folder folder;
  // This goes through CreateTable, not CreateFeatureClass, so the shape field alone makes the
  // table a feature class.
  const auto roads = query<IFeatureClass>(newTable(newWorkspace(folder.file()), u"Roads", roadFields()));
  ASSERT_TRUE(roads);
  EXPECT_EQ(ask(*roads, &IFeatureClass::get_FeatureType), 1);
  EXPECT_TRUE(ask(*roads, &IFeatureClass::CreateFeature));
}

TEST_P(WorkspaceTest, OpeningTwiceReturnsTheSameObject) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  // The path is spelled with an extra "./" here, so comparing the text of the paths would not find
  // the open workspace.
  EXPECT_EQ(openWorkspace(folder.file("./test.db")), workspace);
  // The kind of factory is part of a workspace's identity: the same file opened through another
  // one gives a separate object.
  EXPECT_NE(openWorkspace(folder.file(), CLSID_ScratchWorkspaceFactory), workspace);
  const auto table = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  EXPECT_EQ(openTable(workspace, u"notes"), table);
}

TEST_P(WorkspaceTest, EachKindReportsItsTypeFactoryAndProperties) {
  const Folder folder;
  // The returned reference is dropped at once. Only the file is needed, which each kind then opens
  // in turn.
  newWorkspace(folder.file());
  for (const auto& [kind, type] : {std::pair{CLSID_LocalWorkspaceFactory, vornLocalDatabaseWorkspace},
                                   {CLSID_ScratchWorkspaceFactory, vornLocalDatabaseWorkspace},
                                   {CLSID_FolderWorkspaceFactory, vornFileSystemWorkspace},
                                   {CLSID_ServerWorkspaceFactory, vornRemoteDatabaseWorkspace}}) {
    const auto workspace = openWorkspace(folder.file(), kind);
    EXPECT_EQ(ask(*workspace, &IWorkspace::get_Type), type);
    const auto factory = ask(*workspace, &IWorkspace::get_WorkspaceFactory);
    Guid id;
    EXPECT_EQ(query<IUIDGuid>(ask(*factory, &IWorkspaceFactory::GetClassID))->GetGuid(&id, nullptr), S_OK);
    EXPECT_EQ(id, kind);
    // The workspace's own connection properties must lead back to it. It is still held by the
    // loop, so the factory can return the same object.
    Ref<IWorkspace> again;
    EXPECT_EQ(factory->Open(ask(*workspace, &IWorkspace::get_ConnectionProperties).get(), 0, again.out()), S_OK);
    EXPECT_EQ(again, workspace);

    // If this property were supported without a value, callers would read it as a limit of zero ids.
    Ref<IWorkspaceProperty> longestList;
    ASSERT_EQ(query<IWorkspaceProperties>(workspace)->GetProperty(1, 8, longestList.out()), S_OK);
    EXPECT_FALSE(ask(*longestList, &IWorkspaceProperty::get_IsSupported));
    Ref<IWorkspaceProperty> keepsIds;
    ASSERT_EQ(query<IWorkspaceProperties>(workspace)->GetProperty(1, 7, keepsIds.out()), S_OK);
    EXPECT_TRUE(ask(*keepsIds, &IWorkspaceProperty::get_IsSupported));
    EXPECT_EQ(ask(*keepsIds, &IWorkspaceProperty::get_PropertyValue).boolVal, VARIANT_TRUE);
  }
}

TEST_P(WorkspaceTest, TablesAreListedRenamedAndDeleted) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto open = query<IWorkspaceOpen>(workspace);
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  const auto roads = query<ITable>(newFeatureClass(workspace, u"Roads", roadFields()));
  EXPECT_EQ(outline(datasetsOf(workspace)), "Notes Roads");
  EXPECT_EQ(outline(datasetsOf(workspace, vornDTFeatureClass)), "Roads");
  EXPECT_EQ(outline(datasetsOf(workspace, vornDTTable)), "Notes");
  EXPECT_EQ(outline(datasetsOf(workspace, vornDTRelationshipClass)), "");

  const auto dataset = query<IDataset>(roads);
  // This differs from the existing Notes only in letter case, which counts as a collision.
  EXPECT_EQ(dataset->Rename(BString(u"notes")), error::TableExists);
  EXPECT_EQ(dataset->Rename(BString(u"a b")), error::InvalidName);
  EXPECT_EQ(dataset->Rename(BString(u"Wege")), S_OK);
  // The new name differs from the table's present name only in letter case, so the check for
  // collisions must leave out the table itself.
  EXPECT_EQ(dataset->Rename(BString(u"WEGE")), S_OK);
  // The object that was open before both renames is still the one found under the new name.
  EXPECT_EQ(openTable(workspace, u"wege"), roads);
  Ref<ITable> none;
  EXPECT_EQ(open->OpenTable(BString(u"Roads"), none.out()), error::TableNotFound);
  EXPECT_EQ(outline(datasetsOf(workspace)), "Notes WEGE");

  EXPECT_EQ(dataset->Delete(), S_OK);
  EXPECT_EQ(dataset->Delete(), error::TableNotFound);
  EXPECT_EQ(open->OpenTable(BString(u"WEGE"), none.out()), error::TableNotFound);
  // A new table takes over the deleted one's name, but the old object does not become attached to
  // it: changing the schema through the old object still reports a missing table.
  const auto other = query<ITable>(newFeatureClass(workspace, u"WEGE", roadFields()));
  EXPECT_NE(other, roads);
  EXPECT_EQ(openTable(workspace, u"WEGE"), other);
  EXPECT_EQ(roads->AddField(newField(u"Number", vornFieldTypeInteger).get()), error::TableNotFound);
}

TEST_P(WorkspaceTest, NamesAreFoundAfterAnotherProgramHasRebuiltTheIndexes) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  // SQLite's built-in NOCASE folds only ASCII letters, so Ä and ä are different letters in an
  // index that the other program rebuilds. A lookup that relied on another order could miss an
  // entry, and the Delete below would fail.
  const char16_t* const names[] = {u"Bäche", u"BÄume", u"bÄnke", u"Bären", u"BÜhne"};
  for (const char16_t* name : names) newTable(workspace, name, newFields({newField(u"ID", vornFieldTypeOID)}));
  runAsOtherTool(folder.file(), "REINDEX");
  for (const char16_t* name : names)
    EXPECT_EQ(query<IDataset>(openTable(workspace, name))->Delete(), S_OK) << lastError();
}

TEST_P(WorkspaceTest, AbortingATransactionUndoesSchemaChanges) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto transactions = query<ITransactions>(workspace);
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // A second start is answered with S_FALSE, a success code, and does not nest: the single abort
  // below ends the transaction.
  EXPECT_EQ(transactions->StartTransaction(), S_FALSE);
  const auto roads = newFeatureClass(workspace, u"Roads", roadFields());
  // The same table is altered, renamed and deleted, and then its name is given to a new one. The
  // abort has to undo this whole chain for the object as well as for the file.
  EXPECT_EQ(notes->AddField(newField(u"Number", vornFieldTypeInteger).get()), S_OK);
  EXPECT_EQ(query<IDataset>(notes)->Rename(BString(u"Records")), S_OK);
  EXPECT_EQ(query<IDataset>(notes)->Delete(), S_OK);
  EXPECT_NE(newTable(workspace, u"Notes", newFields({newField(u"Other", vornFieldTypeString)})), notes);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);

  EXPECT_EQ(outline(datasetsOf(workspace)), "Notes");
  // The old object is valid again under its first name, and the object of the undone table is no
  // longer found there.
  EXPECT_EQ(openTable(workspace, u"Notes"), notes);
  EXPECT_FALSE(fieldOf(notes, u"Number"));
  // Failing HRESULTs are negative, so this accepts any error. No transaction is left to commit.
  EXPECT_LT(transactions->CommitTransaction(), 0);
  // The name is free again, since the creation of Roads was undone too.
  EXPECT_TRUE(newFeatureClass(workspace, u"Roads", roadFields()));
}

TEST_P(WorkspaceTest, AnIgnoredFailureDoesNotAppearInTheNextDescription) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto edit = query<IWorkspaceEdit>(workspace);
  // Clears what earlier calls may have left, so that the text read next comes from StopEditing
  // alone.
  static_cast<void>(lastError());
  ASSERT_EQ(edit->StopEditing(VARIANT_TRUE), E_UNEXPECTED);
  const std::string alone = lastError();
  EXPECT_NE(alone.find("No edit session is open."), std::string::npos) << alone;

  // The failure of OpenTable is deliberately left unread. The next description must equal the one
  // obtained without it, with nothing of the missing table mixed in.
  Ref<ITable> table;
  ASSERT_EQ(query<IWorkspaceOpen>(workspace)->OpenTable(BString(u"Nope"), table.out()), error::TableNotFound);
  ASSERT_EQ(edit->StopEditing(VARIANT_TRUE), E_UNEXPECTED);
  EXPECT_EQ(lastError(), alone);
}

TEST(WorkspaceFactoryTest, CreateTakesANameAndNoPath) {
  const Folder folder;
  std::filesystem::create_directory(folder.file("inner"));
  // Joining a directory with an absolute path in std::filesystem yields the absolute path alone,
  // so accepting this name would create a file outside the given directory.
  const std::string elsewhere = folder.file("absolute.db");
  for (const char* name : {"../up.db", elsewhere.c_str(), "..", ".", "a/b.db", "a\\b.db", ""})
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                  ->Create(wide(folder.file("inner")), wide(name), nullptr, 0, nullptr),
              E_INVALIDARG)
        << name;
  // The names are refused before anything is created, not cleaned up afterwards.
  EXPECT_TRUE(std::filesystem::is_empty(folder.file("inner")));
}

TEST(WorkspaceFactoryTest, AThreadGetsNoWorkspaceOfAnEarlierThread) {
  const Folder folder;
  newWorkspace(folder.file());
  // Outlives the first thread, so its workspace still exists when the second one opens the file.
  // This also rules out that a new object merely reuses the old one's address.
  Ref<IWorkspace> kept;
  std::thread([&] { kept = openWorkspace(folder.file()); }).join();
  // The system gives the id of a thread that has ended to the next one.
  std::thread([&] { EXPECT_NE(openWorkspace(folder.file()), kept); }).join();
}

TEST(WorkspaceFactoryTest, IsWorkspaceSetsNoErrorInformationForAMissingFile) {
  const Folder folder;
  static_cast<void>(lastError());
  // Starts as true, so that a call which leaves it alone is noticed.
  VARIANT_BOOL is = VARIANT_TRUE;
  // The folder is empty, as no workspace was created in it. A missing file is an ordinary answer
  // of "no", hence S_OK.
  ASSERT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->IsWorkspace(wide(folder.file()), &is), S_OK);
  EXPECT_FALSE(is);
  EXPECT_EQ(lastError(), "");
}

INSTANTIATE_FOR_EACH_KIND(WorkspaceTest);

}  // namespace
}  // namespace vorn
