// A row object that a client holds while its table loses some fields and gains others.
#include "core/schema/field_lookup.h"
#include "feature_edits/edited_classes.h"
#include "framework/cloning/cloning.h"

namespace vorn::stored {
namespace {

// A test that drops a field reads its row first, so from then on the row's own field list and that
// of the table differ in length and order. An index taken from one of them may name another field
// in the other, which is why the helpers below go by name.
class HeldFieldsTest : public EditedClassesTest, public testing::WithParamInterface<Guid> {
 protected:
  HeldFieldsTest() : EditedClassesTest(GetParam()) {}

  // ASSERT_EQ only returns from this helper, so after a failed deletion the failure is reported
  // but the calling test runs on.
  static void drop(const Ref<ITable>& table, const char16_t* field) {
    ASSERT_EQ(table->DeleteField(fieldOf(table, field).get()), S_OK) << lastError();
  }
  // The index comes from the field list of this very row. That makes the lookup right both for a
  // held row with the old layout and for one that was read after the change.
  static Variant valueNamed(const Ref<IRow>& row, const char16_t* field) {
    return valueOf(row, fieldIndexOf(*ask(*row, &IRow::get_Fields), field));
  }
  static void set(const Ref<IRow>& row, const char16_t* field, const Variant& value) {
    setValue(row, fieldIndexOf(*ask(*row, &IRow::get_Fields), field), value);
  }
};

// Both ways of splitting run on a table of their own, because each pass drops and adds fields.
TEST_P(HeldFieldsTest, ASplitCopiesValuesByTheNamesOfTheirFields) {
  for (const bool keepsSource : {true, false}) {
    const auto pipes = features(keepsSource ? u"Pipes" : u"Drains", vornGeometryPolyline);
    check(pipes->AddField(newField(u"Shape_Length", vornFieldTypeDouble).get()));
    insert(pipes, {{}, u"code", u"ref", 2, 50, line({{0, 0}, {10, 0}})});
    // The held row has to be read before the fields change. It knows Code and Parent, which the
    // table is about to lose, and it never hears of Width.
    const auto pipe = query<IFeature>(getRow(pipes, 1));
    // Without Code and Parent the later fields move up: Ref goes from index 2 to 1 and Friend from
    // 4 to 2. A split that copied by position would put the held row's Ref, at 2, into Friend.
    drop(pipes, u"Code");
    drop(pipes, u"Parent");
    check(pipes->AddField(newField(u"Width", vornFieldTypeInteger).get()));
    // Width is filled through a second row object, so the 7 exists only in the table. The pieces
    // can get it only if the split also consults the stored row.
    const auto newer = getRow(pipes, 1);
    set(newer, u"Width", 7);
    check(newer->Store());

    const auto edit = query<IFeatureEdit3>(pipe);
    Ref<ISet> created;
    ASSERT_EQ(keepsSource ? edit->SplitWithAttributes(point(3, 0).get(), created.out())
                          : edit->Split(point(3, 0).get(), created.out()),
              S_OK)
        << lastError();
    double length = 0;
    const Rows pieces = rowsOf(pipes);
    // Two rows are expected from both methods: the undivided pipe must not remain beside its
    // pieces.
    EXPECT_EQ(pieces.size(), 2);
    for (const auto& piece : pieces) {
      EXPECT_TRUE(equalValues(valueNamed(piece, u"Ref"), Variant(u"ref")));
      EXPECT_TRUE(equalValues(valueNamed(piece, u"Friend"), Variant(50)));
      EXPECT_TRUE(equalValues(valueNamed(piece, u"Width"), Variant(7)));
      // The length field has to follow the new shape of each piece. A copy of the old value would
      // give 10 for both pieces.
      EXPECT_NEAR(valueNamed(piece, u"Shape_Length").dblVal, ask(*query<ICurve>(shapeOf(piece)), &ICurve::get_Length),
                  .001);
      length += valueNamed(piece, u"Shape_Length").dblVal;
    }
    // Cutting the line from (0, 0) to (10, 0) at (3, 0) gives lengths of 3 and 7, which add up to
    // 10 again.
    EXPECT_NEAR(length, 10, .001);
  }
}

TEST_P(HeldFieldsTest, ASplitKeepsTheValuesThatAQueryDefinitionLeavesOut) {
  const auto pipes = features(u"Pipes", vornGeometryPolyline);
  insert(pipes, {{}, u"code", u"ref", 2, 50, line({{0, 0}, {10, 0}})});
  // Read before the next change, so this object still says "code" when the table already says
  // "newer".
  const auto pipe = query<IFeature>(getRow(pipes, 1));
  const auto newer = getRow(pipes, 1);
  set(newer, u"Code", u"newer");
  check(newer->Store());

  const auto stored = query<IStoredClassImpl>(pipes);
  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(u"Pipes")));
  // Ref, Parent and Friend are left out on purpose: while the definition is set, a row read
  // through the table lacks them, yet the split has to carry their values over.
  check(definition->put_SubFields(BString(u"OBJECTID, Code, Shape")));
  ASSERT_EQ(stored->putref_QueryDefinition(definition.get()), S_OK) << lastError();
  Ref<ISet> created;
  ASSERT_EQ(query<IFeatureEdit3>(pipe)->SplitWithAttributes(point(3, 0).get(), created.out()), S_OK) << lastError();
  // The definition must go before the pieces are read, since the checks look for Ref, which it
  // hides.
  ASSERT_EQ(stored->putref_QueryDefinition(nullptr), S_OK);
  const Rows pieces = rowsOf(pipes);
  EXPECT_EQ(pieces.size(), 2);
  for (const auto& piece : pieces) {
    // The stored "newer" wins over the "code" in the held row that was split.
    EXPECT_TRUE(equalValues(valueNamed(piece, u"Code"), Variant(u"newer")));
    EXPECT_TRUE(equalValues(valueNamed(piece, u"Ref"), Variant(u"ref")));
  }
}

TEST_P(HeldFieldsTest, SeveralRowsAreMovedWithoutTheObjectIdsOfAQueryDefinition) {
  const auto poles = features(u"Poles", vornGeometryPoint);
  // The rows are read before the definition is set, so they still have their object ids.
  const Rows rows{place(poles, point(0, 0)), place(poles, point(1, 0))};
  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(u"Poles")));
  // With Shape alone, what the table returns cannot be matched to the rows of the set by an object
  // id field.
  check(definition->put_SubFields(BString(u"Shape")));
  check(query<IStoredClassImpl>(poles)->putref_QueryDefinition(definition.get()));
  // The row that the call is made on is also a member of the set, and it must be moved once only:
  // from (0, 0) to (10, 0), not to (20, 0).
  ASSERT_EQ(query<IFeatureEdit>(rows[0])->MoveRowSet(setOf(rows).get(), vectorOf(10, 0).get()), S_OK) << lastError();
  check(query<IStoredClassImpl>(poles)->putref_QueryDefinition(nullptr));
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 1))), (Points{{10, 0}}));
  EXPECT_EQ(pointsOf(shapeOf(getRow(poles, 2))), (Points{{11, 0}}));
}

TEST_P(HeldFieldsTest, ARowFindsItsSubtypeAndItsEqual) {
  const auto pipes = table(u"Pipes");
  const auto subtypes = query<IClassSubtypes>(pipes);
  check(subtypes->put_SubtypeFieldName(BString(u"Parent")));
  check(subtypes->AddSubtype(1, BString(u"Young")));
  check(subtypes->AddSubtype(2, BString(u"Old")));
  // Parent is 1 and Friend is 2, so that a mix-up shows. Once Code is gone, Friend has the index 3
  // that Parent has in the held row, and reading the subtype there would give 2 instead of 1.
  insert(pipes, {{}, u"code", u"ref", 1, 2});
  const auto pipe = getRow(pipes, 1);
  drop(pipes, u"Code");

  EXPECT_EQ(ask(*query<IRowSubtypes>(pipe), &IRowSubtypes::get_SubtypeCode), 1);
  ASSERT_EQ(query<IRowSubtypes>(pipe)->put_SubtypeCode(2), S_OK) << lastError();
  ASSERT_EQ(pipe->Store(), S_OK) << lastError();
  const auto stored = getRow(pipes, 1);
  EXPECT_TRUE(equalValues(valueNamed(stored, u"Parent"), Variant(2)));
  // Friend was 2 from the start and must not be touched when the new subtype is stored in Parent.
  EXPECT_TRUE(equalValues(valueNamed(stored, u"Friend"), Variant(2)));
  VARIANT_BOOL equal = VARIANT_FALSE;
  // The two objects have different field lists, as only the held one still has Code. They count as
  // equal all the same, since they stand for the same row.
  ASSERT_EQ(query<IRowCompare>(stored)->IsEqual(pipe.get(), &equal), S_OK) << lastError();
  EXPECT_TRUE(equal);
}

TEST_P(HeldFieldsTest, ARowIsNotStoredIfAllOfItsFieldsAreGone) {
  const auto trees = newTable(
      workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger)}));
  insert(trees, {{}, 1});
  const auto tree = getRow(trees, 1);
  // The table gets a field that the held row does not know, then loses the only one, apart from
  // the ID, that they share.
  check(trees->AddField(newField(u"Species", vornFieldTypeString).get()));
  drop(trees, u"Height");
  const auto session = query<IWorkspaceEdit>(workspace);
  check(session->StartEditing());
  set(tree, u"Height", 2);
  // Height can still be set in the held row, as its own list has the field. Only Store compares
  // with the table, finds no field left to write and fails.
  EXPECT_EQ(tree->Store(), error::FieldNotFound);
  // The failed Store must not spoil the session, which still has to end and save without an error.
  check(session->StopEditing(VARIANT_TRUE));
}

TEST_P(HeldFieldsTest, ARelationshipRowGuardsItsKeys) {
  const auto people = table(u"People"), lots = table(u"Lots");
  const auto owns = newRelation(people, lots,
                                {.name = u"Owns",
                                 .cardinality = vornRelCardinalityManyToMany,
                                 .isAttributed = true,
                                 .attributeFields = newFields({newField(u"Note", vornFieldTypeString, 9),
                                                               newField(u"FromKey", vornFieldTypeInteger),
                                                               newField(u"ToKey", vornFieldTypeInteger)}),
                                 .originPrimaryKey = u"OBJECTID",
                                 .destinationPrimaryKey = u"OBJECTID",
                                 .originForeignKey = u"FromKey",
                                 .destinationForeignKey = u"ToKey"});
  add(people);
  add(lots);
  check(owns->CreateRelationship(objectAt(people, 1).get(), objectAt(lots, 1).get(), Ref<IRelationship>().out()));
  const auto links = query<ITable>(owns);
  const auto link = getRow(links, 1);
  // Note is listed before both keys, so dropping it shifts them in the table while the held link
  // keeps its old indices. The guard must recognise the keys by the layout of the link.
  drop(links, u"Note");
  for (const char16_t* key : {u"FromKey", u"ToKey"}) {
    const Variant other(2);
    // The refusal comes from put_Value itself, before any Store.
    EXPECT_EQ(link->put_Value(fieldIndexOf(*ask(*link, &IRow::get_Fields), key), &other), error::ForeignKeyFixed);
  }
}

// The tests run once for each kind of workspace. The lambda names the runs, which would otherwise
// end in a bare number.
INSTANTIATE_TEST_SUITE_P(, HeldFieldsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& test) {
                           return test.param == CLSID_FolderWorkspaceFactory ? "Folder" : "Local";
                         });

}  // namespace
}  // namespace vorn::stored
