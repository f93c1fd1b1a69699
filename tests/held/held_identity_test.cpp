// Row objects that a client copies to other tables, or holds while their keys or their whole table are replaced.
#include <vorn/edit_sessions.h>
#include <vorn/record_sets.h>

#include "feature_edits/edited_classes.h"
#include "framework/cloning/cloning.h"

namespace vorn::stored {
namespace {

// The extra field of tableWithGlobalIds comes right after Friend, the last of the usual fields.
constexpr int32_t kGlobalId = kFriend + 1;

// Both halves of an edit session are wrapped here: startOperation opens the session and then an
// operation, and save closes them in the opposite order. A test may end the operation in between,
// but has to start another before it calls save.
class HeldIdentityTest : public EditedClassesTest, public testing::WithParamInterface<Guid> {
 protected:
  HeldIdentityTest() : EditedClassesTest(GetParam()) {}

  Ref<ITable> tableWithGlobalIds(const char16_t* name) { return table(name, newField(u"GID", vornFieldTypeGlobalID)); }
  void startOperation() const {
    check(edit->StartEditing());
    check(edit->StartEditOperation());
  }
  void save() const {
    EXPECT_EQ(edit->StopEditOperation(), S_OK) << lastError();
    EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  }

  const Ref<IWorkspaceEdit> edit = query<IWorkspaceEdit>(workspace);
};

// InsertRow gives the copy new ids in the archive, but the row passed in still belongs to its own
// table. If the new ids were written into it, the next Store or Delete would hit another row or
// none.
TEST_P(HeldIdentityTest, RowsThatAreCopiedToAnotherTableKeepTheirIds) {
  for (const bool edits : {false, true}) {
    // Both passes share one workspace, so they need different table names.
    const auto trees = tableWithGlobalIds(edits ? u"Trees" : u"Shrubs"),
               archive = tableWithGlobalIds(edits ? u"OldTrees" : u"OldShrubs");
    for (int i = 0; i < 5; ++i) insert(trees, {{}, u"code"});
    if (edits) startOperation();
    const auto copies = openInsert(archive, false);
    const auto copy = [&](const Ref<IRow>& row) {
      // The ids are noted before the insertion, as the same object is compared with them
      // afterwards.
      const Variant id = valueOf(row, kId), globalId = valueOf(row, kGlobalId);
      EXPECT_EQ(copies->InsertRow(row.get(), nullptr), S_OK) << lastError();
      EXPECT_TRUE(equalValues(valueOf(row, kId), id));
      EXPECT_TRUE(equalValues(valueOf(row, kGlobalId), globalId));
    };
    const auto moved = update(trees, where(u"OBJECTID IN (2, 3)"));
    while (const auto row = next(moved)) {
      copy(row);
      // The row is deleted through the cursor right after it was copied, which works only if the
      // cursor still knows the row by its old id.
      EXPECT_EQ(moved->DeleteRow(), S_OK) << lastError();
    }
    const auto stored = getRow(trees, 5), created = createRow(trees, {{}, u"new"});
    copy(stored);
    setValue(stored, kCode, u"newer");
    EXPECT_EQ(stored->Store(), S_OK) << lastError();
    // The new row is copied both before its first Store and after it, then deleted, so it leaves
    // two copies but no tree.
    copy(created);
    EXPECT_EQ(created->Store(), S_OK) << lastError();
    copy(created);
    EXPECT_EQ(created->Delete(), S_OK) << lastError();
    if (edits) save();

    // Of the rows 1 to 5, 2 and 3 were deleted through the cursor, and the created row came and
    // went.
    EXPECT_EQ(sorted(oidsOf(search(trees))), (std::vector<int64_t>{1, 4, 5}));
    EXPECT_TRUE(equalValues(valueOf(getRow(trees, 5), kCode), Variant(u"newer")));
    // Two moved rows, one stored row and two copies of the created one make five.
    EXPECT_EQ(count(archive), 5);
  }
}

TEST_P(HeldIdentityTest, RowsOfARecordSetKeepTheirIdsToo) {
  const auto trees = table(u"Trees"), archive = table(u"OldTrees");
  for (int i = 0; i < 3; ++i) add(trees);
  // Without row 1 the trees have the ids 2 and 3, while the empty archive counts from 1. Ids
  // written back by the insertion would therefore show.
  check(getRow(trees, 1)->Delete());
  const auto set = create<IRecordSetInit>(CLSID_RecordSet);
  check(set->SetSourceTable(trees.get(), nullptr));
  check(query<IRecordSet2>(set)->Detach());
  // Each call opens a new cursor on the same detached record set, so a change to its rows would be
  // seen by the next call.
  const auto read = [&] {
    Ref<ICursor> rows;
    check(query<IRecordSet>(set)->Search(VARIANT_FALSE, rows.out()));
    return rows;
  };
  const std::vector<int64_t> before = oidsOf(read());
  const auto copies = openInsert(archive, false), rows = read();
  while (const auto row = next(rows)) {
    EXPECT_EQ(copies->InsertRow(row.get(), nullptr), S_OK) << lastError();
  }
  EXPECT_EQ(oidsOf(read()), before);
}

// A buffer, unlike a row, stands for no stored row yet, so here the new ids do have to be written
// back.
TEST_P(HeldIdentityTest, ABufferReceivesTheIdsOfEachNewRow) {
  const auto trees = tableWithGlobalIds(u"Trees");
  const auto buffer = newBuffer(trees, {{}, u"code", u"ref", 1, 2});
  // The field is dropped at the end of a pass, so the insertions meet a table that has lost none,
  // one and two fields, while the buffer keeps its first layout.
  for (const char16_t* dropped : {u"Code", u"Ref", u"Parent"}) {
    Variant id;
    ASSERT_EQ(openInsert(trees, false)->InsertRow(buffer.get(), id.out()), S_OK) << lastError();
    EXPECT_TRUE(equalValues(valueOf(buffer, kId), id));
    const auto stored = getRow(trees, id.lVal);
    // The buffer is read at the fixed index 5, but the table's GID moves from 5 to 4 and then 3,
    // so its index has to be looked up each time.
    EXPECT_TRUE(equalValues(valueOf(buffer, kGlobalId), valueOf(stored, indexOf(trees, u"GID"))));
    EXPECT_TRUE(equalValues(valueOf(stored, indexOf(trees, u"Friend")), Variant(2)));
    check(trees->DeleteField(fieldOf(trees, dropped).get()));
  }
}

TEST_P(HeldIdentityTest, ANewTableRefusesTheRowsOfADroppedOneWithItsName) {
  const auto old = table(u"Trees");
  add(old);
  const auto row = getRow(old, 1);
  setValue(row, kCode, u"old");
  check(query<IDataset>(old)->Delete());
  const auto newer = table(u"Trees");
  // The new table also gets a row 1. Name and object id thus both match the held row, and neither
  // can serve to tell the tables apart.
  add(newer);

  const auto set = setOf(Rows{row});
  const auto sets = query<ITableWrite>(newer);
  const auto rows = query<IClassRowWrite>(newer);
  EXPECT_EQ(sets->WriteSet(set.get()), E_INVALIDARG);
  EXPECT_EQ(sets->DeleteSet(set.get()), E_INVALIDARG);
  EXPECT_EQ(rows->WriteRow(row.get()), E_INVALIDARG);
  EXPECT_EQ(rows->DeleteRow(row.get()), E_INVALIDARG);
  // Row 1 is still there and its Code is still null, so none of the four calls deleted or
  // overwrote it.
  EXPECT_EQ(valueOf(getRow(newer, 1), kCode).vt, VT_NULL);
}

TEST_P(HeldIdentityTest, RelationshipsAreChangedByTheStoredKeys) {
  const auto owners = table(u"Owners"), pets = table(u"Pets");
  const Ref<IRelationshipClass> relations[] = {
      relate(u"Keeps", owners, pets, {.originKey = u"Friend"}),
      relate(u"Feeds", owners, pets, {.originKey = u"Friend", .destinationKey = u"Friend"})};
  for (const auto& each : {owners, pets}) insert(each, {{}, {}, {}, {}, 1});
  const auto owner = objectAt(owners, 1);
  auto pet = objectAt(pets, 1);
  // The lambda captures by reference, so it uses the pet that is read again later. It leaves no
  // relationships behind and can be run repeatedly.
  const auto relateAndSeparate = [&] {
    for (const auto& relation : relations) {
      EXPECT_EQ(relation->CreateRelationship(owner.get(), pet.get(), nullptr), S_OK) << lastError();
      // The held owner and a freshly read one must find the same pet, even when their values of
      // Friend differ.
      for (const auto& each : {query<IRow>(owner), getRow(owners, 1)}) {
        EXPECT_EQ(relatedIds(relation, each), Oids{1});
      }
      EXPECT_EQ(relation->DeleteRelationship(owner.get(), pet.get()), S_OK) << lastError();
      // Related once more, so that the next call has something to delete.
      EXPECT_EQ(relation->CreateRelationship(owner.get(), pet.get(), nullptr), S_OK) << lastError();
      EXPECT_EQ(relation->DeleteRelationshipsForObject(owner.get()), S_OK) << lastError();
      EXPECT_EQ(relatedIds(relation, getRow(owners, 1)), Oids());
    }
  };

  startOperation();
  for (const auto& object : {owner, pet}) {
    setValue(object, kFriend, 77);
    check(object->Store());
  }
  check(edit->StopEditOperation());
  // Undo puts the stored keys back to 1, but the two held objects still say 77.
  check(edit->UndoEditOperation());
  check(edit->StartEditOperation());
  EXPECT_EQ(relations[0]->CreateRelationship(owner.get(), pet.get(), nullptr),
            error::RowNotFound);  // it stores the pet
  // Only the pet is read again. The owner keeps its 77, so the relationships succeed only if the
  // stored 1 is used.
  pet = objectAt(pets, 1);
  relateAndSeparate();
  save();

  // A second workspace object on the same folder changes the keys to 55 without the knowledge of
  // the held objects.
  const auto elsewhere = openWorkspace(folder.file(), GetParam());
  for (const char16_t* name : {u"Owners", u"Pets"}) {
    const auto row = getRow(openTable(elsewhere, name), 1);
    setValue(row, kFriend, 55);
    check(row->Store());
  }
  relateAndSeparate();
}

TEST_P(HeldIdentityTest, AFeatureThatWasReadWithoutItsShapeCanBeStoredInALaterSession) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  for (int i = 0; i < 2; ++i) place(poles, point(1, 2));
  // The rows are read without Shape and before the session starts. Storing them must leave the
  // shape alone instead of clearing it.
  const Rows rows = rowsOf(poles, where(u"", u"OBJECTID, Code"));
  ASSERT_EQ(rows.size(), 2);
  startOperation();
  for (const auto& row : rows) setValue(row, kCode, u"new");
  // One row goes through its own Store and the other through WriteSet, as both ways must spare the
  // shape.
  EXPECT_EQ(rows[0]->Store(), S_OK) << lastError();
  EXPECT_EQ(query<ITableWrite>(poles)->WriteSet(setOf(Rows{rows[1]}).get()), S_OK) << lastError();
  save();
  for (const auto& row : rowsOf(poles)) {
    EXPECT_TRUE(equalValues(valueOf(row, kCode), Variant(u"new")));
    EXPECT_EQ(pointsOf(shapeOf(row)), (Points{{1, 2}}));
  }
}

INSTANTIATE_TEST_SUITE_P(, HeldIdentityTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& test) {
                           return test.param == CLSID_FolderWorkspaceFactory ? "Folder" : "Local";
                         });

class ReplacedTableTest : public EditedClassesTest {
 protected:
  ReplacedTableTest() : EditedClassesTest(CLSID_FolderWorkspaceFactory) {}
};

// The records of both tables' edits would have the same name.
TEST_F(ReplacedTableTest, ItsOldObjectDoesNotDisturbTheEditSession) {
  const auto edit = query<IWorkspaceEdit2>(workspace);
  const auto streets = table(u"Streets");
  add(streets);
  const auto write = [](const Ref<ITable>& written, const char16_t* code) {
    const auto row = getRow(written, 1);
    setValue(row, kCode, code);
    EXPECT_EQ(row->Store(), S_OK) << lastError();
  };
  int number = 0;
  for (const bool wasEdited : {false, true}) {
    // TreesA, then TreesB: the table of the first pass still exists in the second. The sum is an
    // int and has to be cast back to a character.
    const std::u16string name = u"Trees" + std::u16string(1, static_cast<char16_t>(u'A' + number++));
    const auto old = table(name.c_str());
    add(old);
    const auto held = getRow(old, 1);
    // Whatever is asked of the old table object or its held row must fail with TableNotFound, and
    // not reach the new table of the same name.
    const auto useOld = [&] {
      int64_t rows = 0;
      Ref<IRow> row;
      Ref<ICursor> cursor;
      Ref<IPropertySet> changes;
      EXPECT_EQ(old->RowCount(nullptr, &rows), error::TableNotFound);
      EXPECT_EQ(old->GetRow(1, row.out()), error::TableNotFound);
      EXPECT_EQ(old->Search(nullptr, VARIANT_FALSE, cursor.out()), error::TableNotFound);
      EXPECT_EQ(old->Update(nullptr, VARIANT_FALSE, cursor.out()), error::TableNotFound);
      EXPECT_EQ(old->Insert(VARIANT_FALSE, cursor.out()), error::TableNotFound);
      EXPECT_EQ(old->DeleteSearchedRows(nullptr), error::TableNotFound);
      EXPECT_EQ(held->Delete(), error::TableNotFound);
      EXPECT_EQ(query<IEditSessionChanges>(old)->GetChanges(vornEditDataChangesSession, VARIANT_TRUE, VARIANT_TRUE,
                                                            VARIANT_TRUE, changes.out()),
                error::TableNotFound);
    };
    check(edit->StartEditing());
    check(edit->StartEditOperation());
    // Streets is a bystander in the same operation: its edit shows whether undo, redo and saving
    // still work for other tables.
    write(streets, name.c_str());
    // Only in the second pass does the session already hold edits of the old table when that is
    // deleted.
    if (wasEdited) write(old, u"old");
    check(query<IDataset>(old)->Delete());
    const auto newer = table(name.c_str());
    add(newer);
    useOld();
    write(newer, u"new");
    // Asked again, because now the session has edits under this name, and they belong to the new
    // table.
    useOld();
    EXPECT_EQ(edit->StopEditOperation(), S_OK) << lastError();
    EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
    // Undoing the operation must not bring the old table back to life.
    useOld();
    EXPECT_EQ(edit->RedoEditOperation(), S_OK) << lastError();
    EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
    EXPECT_TRUE(equalValues(valueOf(getRow(newer, 1), kCode), Variant(u"new")));
    // After the redo and the save, Streets has the value of this pass.
    EXPECT_TRUE(equalValues(valueOf(getRow(streets, 1), kCode), Variant(name)));
  }
}

}  // namespace
}  // namespace vorn::stored
