// Rows that left their table in a record set, a document or a copy, and are appended to a table of the same fields.
#include <vorn/field_checker.h>

#include "record_set_forms/forms.h"
#include "serializers/documents.h"

namespace vorn::stored {
namespace {

// Standard SQL reserves some of these names, and others have signs, but every workspace accepts them.
Ref<ITable> visitsIn(const Ref<IWorkspace>& workspace) {
  const auto fields =
      newFields({newField(u"ID", vornFieldTypeOID), newField(u"Date", vornFieldTypeDate),
                 newField(u"Time", vornFieldTypeTimeOnly), newField(u"Size", vornFieldTypeDouble),
                 newField(u"Level", vornFieldTypeInteger), newField(u"Zone", vornFieldTypeString, 10),
                 newField(u"Value", vornFieldTypeBigInteger), newField(u"User", vornFieldTypeString, 10),
                 newField(u"Fläche_m²", vornFieldTypeDouble), newField(u"Preis_€", vornFieldTypeDouble)});
  const auto table = newTable(workspace, u"Visits", fields);
  // The empty first value leaves the ID to the table. 45000.5 is a noon and 0.25 is six o'clock,
  // so a lost time or date would show, and 1 << 40 does not fit into 32 bits.
  insert(table,
         {{}, Variant::ofDate(45000.5), Variant::ofDate(0.25), 2.5, 3, u"north", int64_t{1} << 40, u"Ann", 7.5, 9.99});
  return table;
}

// Reads one cursor to its end and inserts each row object as it is, so the target has to match the
// fields by itself. A refused row is reported, and the others still follow.
void append(const Ref<ICursor>& rows, const Ref<ITable>& table) {
  const auto cursor = openInsert(table);
  while (const auto row = next(rows)) EXPECT_EQ(cursor->InsertRow(row.get(), Variant().out()), S_OK) << lastError();
  // Accepts any success code, not just S_OK.
  EXPECT_TRUE(succeeded(cursor->Flush())) << lastError();
}

// A row that is inserted again gets a new id, so ids cannot be compared.
Snapshot withoutIds(Snapshot rows) {
  for (auto& row : rows) row.erase(u"ID");
  return rows;
}

TEST_F(RecordSetFormsTest, RowsReturnToTheirTableWithAllValues) {
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    // Data1 differs between the kinds, which gives each its own file in the test's folder.
    const auto file = newWorkspace(folder.file(("kind" + std::to_string(kind.Data1) + ".db").c_str()), kind);
    const auto table = visitsIn(file);
    const Snapshot expected = withoutIds(snapshotOf(table));
    // All copies have to be complete before the table is emptied below. `set` still reads from the
    // table, so it serves only as the source of the written forms and is not tested itself.
    const auto set = recordSetOf(table), detached = recordSetOf(table), loaded = emptyRecordSet(),
               streamed = emptyRecordSet();
    check(detached->Detach());
    check(readElement(loaded, elementOf(set)));
    check(loadStream(streamed, streamOf(set)));
    const std::string json = jsonOf(set);
    const std::pair<const char*, Ref<IRecordSet2>> forms[] = {
        {"detached", detached},
        {"XML", loaded},
        {"stream", streamed},
        {"JSON", JsonInput(json).set},
        {"JSON with the table's fields", JsonInput(json, ask(*table, &ITable::get_Fields)).set}};
    for (const auto& [form, copy] : forms) {
      SCOPED_TRACE(form);
      // Emptied for each form, so the rows found afterwards are those that this form returned.
      check(table->DeleteSearchedRows(nullptr));
      Ref<ICursor> rows;
      check(copy->Search(VARIANT_TRUE, rows.out()));
      append(rows, table);
      EXPECT_TRUE(sameRows(snapshotOf(table), expected));
    }
  }
}

// Data of other programs have such fields beside the ObjectID.
TEST_F(RecordSetFormsTest, FieldsWithTheUsualNamesOfIdsKeepThem) {
  const auto table = newTable(workspace, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"FID", vornFieldTypeInteger),
                                         newField(u"OID", vornFieldTypeInteger)}));
  // 71 and 5 differ from the ids that the rows of the copy get, so a value replaced by an id would
  // be noticed.
  insert(table, {{}, 71, 5});
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    const auto target = newWorkspace(folder.file(("target" + std::to_string(kind.Data1) + ".db").c_str()), kind);
    Ref<ITable> copy;
    ASSERT_EQ(recordSetOf(table)->SaveAsTable(target.get(), BString(u"Copy"), copy.out()), S_OK) << lastError();
    append(search(table), copy);
    const Snapshot::value_type row{{u"FID", 71}, {u"OID", 5}};
    // The first row comes from SaveAsTable and the second from the append, and both ways must keep
    // the two values.
    EXPECT_TRUE(sameRows(snapshotOf(copy), {row, row}));
  }
}

TEST_F(RecordSetFormsTest, AFieldCheckerKeepsTheNamesThatTheTargetAccepts) {
  const auto table = visitsIn(workspace);
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  const auto target = newWorkspace(folder.file("target.db"));
  check(checker->putref_InputWorkspace(workspace.get()));
  check(checker->putref_ValidateWorkspace(target.get()));
  Ref<IEnumFieldError> errors;
  Ref<IFields> fields;
  ASSERT_EQ(checker->Validate(ask(*table, &ITable::get_Fields).get(), errors.out(), fields.out()), S_OK);
  // Null means that the checker found nothing to report, even for the reserved names and those
  // with signs.
  EXPECT_FALSE(errors);
  const auto copy = newTable(target, u"Copy", fields);
  // Fields are matched by name, so a name changed by the checker would lose its values here.
  append(search(table), copy);
  EXPECT_TRUE(sameRows(snapshotOf(copy), snapshotOf(table)));
}

// The fields of a saved join have other names than those of the join. One that keeps its name says nothing about them.
TEST_F(RecordSetFormsTest, TheRowsOfAJoinReturnToItsCopyAndBack) {
  const auto source =
      newTable(scratch, u"Joined",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"T.Name", vornFieldTypeString),
                          newField(u"max(N)", vornFieldTypeInteger), newField(u"max_N_", vornFieldTypeInteger)}));
  // Made valid, max(N) would become max_N_, but that name is taken, so the copy calls it max_N_1.
  // The values 7 and 8 differ to show a mix-up: matching by the valid name alone would put 7 into
  // max_N_.
  const Snapshot::value_type original{{u"T_Name", u"Oak"}, {u"max(N)", 7}, {u"max_N_", 8}},
      row{{u"T_Name", u"Oak"}, {u"max_N_1", 7}, {u"max_N_", 8}};
  const auto file = newWorkspace(folder.file("folder.db"), CLSID_FolderWorkspaceFactory);
  for (const auto& target : {workspace, file}) {
    // The pass before left four rows in the source, so each target starts again with one.
    check(source->DeleteSearchedRows(nullptr));
    insert(source, {{}, u"Oak", 7, 8});
    Ref<ITable> saved;
    ASSERT_EQ(recordSetOf(source)->SaveAsTable(target.get(), BString(u"Saved"), saved.out()), S_OK) << lastError();
    append(search(source), saved);
    const auto session = query<IWorkspaceEdit>(target);
    // Rows are also appended within an edit session, where they must be matched in the same way as
    // outside.
    check(session->StartEditing());
    append(search(source), saved);
    check(session->StopEditing(VARIANT_TRUE));
    // One row was saved and two were appended, once outside the session and once within it.
    EXPECT_TRUE(sameRows(withoutIds(snapshotOf(saved)), {row, row, row}));
    append(search(saved), source);
    // The source's own row and the three from the copy. Here the names are matched the other way,
    // from max_N_1 back to max(N).
    EXPECT_TRUE(sameRows(withoutIds(snapshotOf(source)), {original, original, original, original}));
  }
  // The source lies in scratch and not in the test's own folder, so the test deletes it.
  check(query<IDataset>(source)->Delete());
}

TEST_F(RecordSetFormsTest, ARowWithoutAnyFieldOfTheTableIsRefused) {
  const auto source = seededTable(scratch, u"Joined", {.rows = 1, .hasJoinedNames = true});
  const auto file = newWorkspace(folder.file("folder.db"), CLSID_FolderWorkspaceFactory);
  for (const auto& target : {workspace, file}) {
    // The field Small resembles the source's T.Small, but a part of a name is not a match.
    const auto other = newTable(target, u"Other",
                                newFields({newField(u"ID", vornFieldTypeOID), newField(u"Small", vornFieldTypeString),
                                           newShapeField(u"Place", vornGeometryPolygon)}));  // every class has a shape
    const auto rows = search(source);
    const auto row = next(rows);
    const auto session = query<IWorkspaceEdit>(target);
    // The first pass inserts without an edit session and the second within one. Both must refuse
    // the row with the same error.
    for (const bool isEditing : {false, true}) {
      if (isEditing) check(session->StartEditing());
      const auto cursor = openInsert(other);
      EXPECT_EQ(cursor->InsertRow(row.get(), Variant().out()), error::FieldNotFound);
      // The message lists the names of the row's fields, so that a user can see what was not
      // matched.
      EXPECT_NE(lastError().find("T.Small, T.Whole"), std::string::npos);
      EXPECT_EQ(snapshotOf(other).size(), 0u);
    }
    // Ends the session without saving, before the next target is tried.
    check(session->StopEditing(VARIANT_FALSE));
  }
  check(query<IDataset>(source)->Delete());
}

// Fields are matched by name, whatever their order, in memory and in the record set's own table.
TEST_F(RecordSetFormsTest, ARecordSetTakesTheRowsOfAnyTable) {
  const auto id = newField(u"ID", vornFieldTypeOID), width = newField(u"Width", vornFieldTypeDouble),
             height = newField(u"Height", vornFieldTypeDouble), note = newField(u"Note", vornFieldTypeString);
  // South has the fields in another order and one more, Note. Copying by position would put its
  // heights into other fields.
  const auto north = newTable(workspace, u"North", newFields({id, width, height})),
             south = newTable(workspace, u"South", newFields({height, note, width, id}));
  insert(north, {{}, 1.0, 100.0});
  insert(south, {200.0, u"low", 2.0, {}});
  const auto features = seededTable(workspace, u"Features"),
             joined = seededTable(scratch, u"Joined", {.hasShape = false, .hasJoinedNames = true});
  // Six rows stay within the limit of 2000 but exceed that of 3, so the second pass covers the
  // set's own table.
  for (const int32_t limit : {2000, 3}) {
    SCOPED_TRACE(limit);
    const auto setFor = [&](const Ref<ITable>& table) {
      const auto set = emptyRecordSet(limit);
      // A clone, because the next call changes the names in the fields it is given, and those of
      // the table must stay.
      const auto fields = cloneOf(ask(*table, &ITable::get_Fields));
      check(query<IRecordsetImpl>(set)->InitFromFields(fields.get(), nullptr));  // gives them valid names
      return set;
    };
    const auto mixed = setFor(north);
    const auto cursor = ask(*query<IRecordSetInit>(mixed), &IRecordSetInit::Insert);
    Snapshot expected;
    for (int i = 0; i < 6; ++i) {
      // Rows of both tables alternate in one cursor, so the match found for one table must not be
      // reused for the other. Even passes take north with 1 and 100, odd ones south with 2 and
      // 200.
      ASSERT_EQ(cursor->InsertRow(next(search(i % 2 ? south : north)).get(), nullptr), S_OK) << lastError();
      expected.push_back({{u"Width", i % 2 ? 2.0 : 1.0}, {u"Height", i % 2 ? 200.0 : 100.0}});
    }
    // The features have neither a Width nor a Height. The refused row must leave no trace: the set
    // has just the six rows below.
    EXPECT_EQ(cursor->InsertRow(next(search(features)).get(), nullptr), error::FieldNotFound);
    check(cursor->Flush());
    EXPECT_TRUE(sameRows(snapshotOf(mixed), expected));

    for (const auto& table : {features, joined}) {
      const auto set = setFor(table);
      const auto copying = ask(*query<IRecordSetInit>(set), &IRecordSetInit::Insert);
      for (const auto rows = search(table); const auto row = next(rows);)
        ASSERT_EQ(copying->InsertRow(row.get(), nullptr), S_OK) << lastError();
      check(copying->Flush());
      Snapshot all = snapshotOf(table);
      // The set may number its rows anew, so the id is left out. The joined table has it under
      // another name.
      for (auto& row : all) row.erase(table == joined ? u"T_OBJECTID" : u"OBJECTID");
      EXPECT_TRUE(sameRows(snapshotOf(set), all));
    }
  }
  check(query<IDataset>(joined)->Delete());
}

// A class has only one shape, whatever its name, and may have nothing else.
TEST_F(RecordSetFormsTest, AShapeReturnsUnderAnotherName) {
  const auto features = seededTable(workspace, u"Things", {.rows = 5});
  Snapshot expected;
  // The shapes are expected under the name that the target gives them.
  for (const auto& row : snapshotOf(features)) expected.push_back({{u"Place", row.at(u"Shape")}});
  const auto file = newWorkspace(folder.file("folder.db"), CLSID_FolderWorkspaceFactory);
  for (const auto& target : {workspace, file}) {
    const auto shapes =
        newTable(target, u"Shapes",
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Place", vornGeometryPolygon)}));
    // The target has nothing but its id and the shape, so the shape alone must be enough for a row
    // to be taken.
    append(search(features), shapes);
    EXPECT_TRUE(sameRows(snapshotOf(shapes), expected));
    const auto lots =
        newTable(target, u"Lots",
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon),
                            newField(u"Owner", vornFieldTypeString)}));
    append(search(features), lots);
    // Owner has no counterpart in the features, yet all five rows are taken because the shape
    // matches.
    EXPECT_EQ(count(lots), 5) << "other attributes";
  }
}

// A record set is detached with valid names, but its transformers know the original ones.
TEST_F(RecordSetFormsTest, TimesAreShiftedUnderTheirOldNames) {
  const auto table = newTable(scratch, u"Visits",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"T.Seen", vornFieldTypeDate)}));
  insert(table, {{}, Variant::ofDate(45000)});
  const auto utc = create<ITimeReference>(CLSID_TimeReference), tokyo = create<ITimeReference>(CLSID_TimeReference);
  check(tokyo->put_TimeZoneName(BString(u"Asia/Tokyo")));
  const auto transformer = create<ITimeValueTransformer>(CLSID_TimeValueTransformer);
  // Names the field as the source does, with the dot, although the set's rows have it as T_Seen.
  check(transformer->SetTimeFields(BString(u"T.Seen"), nullptr, utc.get(), tokyo.get(), nullptr));
  const auto set = recordSetOf(table);
  check(query<IRecordSetInitImpl>(set)->AttachListener(transformer.get()));
  const Snapshot expected(1, {{u"T_Seen", Variant::ofDate(45000 + 9 / 24.0)}});
  // The shift of nine hours already applies when the set is read over its source.
  EXPECT_TRUE(sameRows(snapshotOf(set), expected));
  check(set->Detach());
  // After the detach the times must be the same: neither left unshifted because the field has a
  // new name, nor shifted twice.
  EXPECT_TRUE(sameRows(snapshotOf(set), expected));
  check(query<IDataset>(table)->Delete());
}

}  // namespace
}  // namespace vorn::stored
