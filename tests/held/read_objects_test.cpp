// A client may read blobs to their end, and change shapes and row objects without storing them. Nobody else notices.
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/record_sets.h>

#include "feature_edits/edited_classes.h"
#include "platform/values/variant.h"
#include "queries/towns.h"
#include "support/stream_bytes.h"

namespace vorn::stored {
namespace {

// Runs every test with both kinds of workspace. The usual pattern is to read an object, spoil it,
// and read the same data again by another route, which must show the original.
class ReadObjectsTest : public EditedClassesTest, public testing::WithParamInterface<Guid> {
 protected:
  // One park with three trees.
  ReadObjectsTest() : EditedClassesTest(GetParam()) {
    // The leading empty value stands for the ObjectID. All rows share key 1, so joining the park
    // with its trees gives three rows that draw on the same park.
    insert(parks, {{}, Variant(1), Variant(u"park"), Variant(streamOf("lake")), Variant(pointAt(7, 7))});
    for (int i = 0; i < 3; ++i)
      insert(trees, {{}, Variant(1), Variant(u"tree"), Variant(streamOf("leaf")), Variant(pointAt(8, 8))});
  }
  // Returns the row's shape and blobs, and then changes whatever the row allows.
  static std::string readAndChange(const Ref<IRow>& row) {
    std::string text;
    const auto fields = ask(*row, &IRow::get_Fields);
    for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i) {
      // Fetched before the field is overwritten, so the text returned is what the row held on
      // arrival. Integers are left out of the text.
      const Variant value = valueOf(row, i);
      if (const auto stream = objectIn<IStream>(value)) {
        char bytes[10];
        uint32_t read = 0;
        // Reading moves the stream's position to the end of these short blobs. If another row
        // shared the stream, its blob would read as empty.
        check(stream->Read(bytes, sizeof bytes, &read));
        text.append(bytes, read) += ' ';
      } else if (value.vt == VT_BSTR) {
        text += textOf(value) + ' ';
      }
      const Variant changed(u"changed");
      // The result is ignored because some rows refuse changes. Where the change is accepted it
      // stays in the row object, as nothing is stored here.
      if (value.vt == VT_BSTR) static_cast<void>(row->put_Value(i, &changed));
    }
    if (const auto feature = query<IFeature>(row)) {
      const auto shape = ask(*feature, &IFeature::get_Shape);
      text += std::to_string(static_cast<int>(boundsOf(shape).XMin)) + ' ';
      // The bounds are read first, then the shape is shifted. A shared shape would show at the
      // next reading, for example as 107 instead of 7.
      check(query<ITransform2D>(shape)->Move(vectorOf(100, 0).get()));
    }
    return text;
  }
  Ref<ITable> newClass(const char16_t* name) {
    return query<ITable>(
        newFeatureClass(workspace, name,
                        newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Park", vornFieldTypeInteger),
                                   newField(u"Note", vornFieldTypeString, 20), newField(u"Photo", vornFieldTypeBlob),
                                   newShapeField(u"Shape", vornGeometryPoint)})));
  }
  Ref<ITable> join(bool isForward) const { return join(parkTrees, isForward); }
  static Ref<ITable> join(const Ref<IRelationshipClass>& relation, bool isForward) {
    Ref<IRelQueryTable> joined;
    // An expectation and not an assertion, because an assertion cannot be used in a function that
    // returns a value.
    EXPECT_EQ(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                  ->Open(relation.get(), flag(isForward), nullptr, nullptr, nullptr, VARIANT_TRUE, VARIANT_FALSE,
                         joined.out()),
              S_OK)
        << lastError();
    return query<ITable>(joined);
  }

  // The order matters: the relation needs both classes, and the constructor's body inserts rows
  // only after all three members exist.
  const Ref<ITable> parks = newClass(u"Parks"), trees = newClass(u"Trees");
  const Ref<IRelationshipClass> parkTrees =
      newRelation(parks, trees, {.name = u"ParkTrees", .originPrimaryKey = u"Park", .originForeignKey = u"Park"});
};

TEST_P(ReadObjectsTest, JoinedRowsDoNotShareThem) {
  for (const bool isForward : {true, false}) {
    const auto joined = join(isForward);
    // The source's fields come first and the shape is the source's too: 7 for the park, 8 for a
    // tree.
    const std::string expected = isForward ? "park lake tree leaf 7 " : "tree leaf park lake 8 ";
    // Searches without recycling before and after one with it, so changes made to a recycled row
    // would be noticed in the last pass.
    for (const bool recycling : {false, true, false}) {
      const auto cursor = search(joined, {}, recycling);
      int count = 0;
      for (; const auto row = next(cursor); ++count) {
        EXPECT_EQ(readAndChange(row), expected) << isForward << recycling << count;
        const auto parts = query<IRelQueryRow>(row);
        // The joined row has just been read and changed. Its parts must still give the original
        // texts, blobs and shapes.
        EXPECT_EQ(readAndChange(ask(*parts, &IRelQueryRow::get_SourceRow)),
                  isForward ? "park lake 7 " : "tree leaf 8 ");
        EXPECT_EQ(readAndChange(ask(*parts, &IRelQueryRow::get_DestinationRow)),
                  isForward ? "tree leaf 8 " : "park lake 7 ");
      }
      EXPECT_EQ(count, 3);
    }
    // The forward join is not read by id, since it has no ObjectIDs. In the other direction id 1
    // is read again after its first row was changed.
    for (const int64_t id : isForward ? Oids{} : Oids{1, 2, 1}) EXPECT_EQ(readAndChange(getRow(joined, id)), expected);
  }
}

// Only the inner join of trees and their parks has ObjectIDs.
TEST_P(ReadObjectsTest, JoinedRowsDoNotShareTheRowsOfInnerJoins) {
  const auto signs = newClass(u"Signs");
  insert(signs, {{}, Variant(1), Variant(u"sign"), Variant(streamOf("text")), Variant(pointAt(9, 9))});
  for (const bool hasIds : {true, false})
    for (const bool isForward : {true, false}) {
      Ref<IRelationshipClass> relation;
      check(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
                ->Open(BString(u"SignTrees"), query<IObjectClass>(signs).get(), BString(u"Park"),
                       query<IObjectClass>(join(parkTrees, !hasIds)).get(), BString(u"Trees.Park"), BString(u"a"),
                       BString(u"b"), vornRelCardinalityOneToMany, relation.out()));
      const auto cursor = search(join(relation, isForward));
      int count = 0;
      for (; const auto row = next(cursor); ++count)
        for (int i = 0; i < 2; ++i)
          EXPECT_EQ(readAndChange(ask(*query<IRelQueryRow>(row),
                                      isForward ? &IRelQueryRow::get_DestinationRow : &IRelQueryRow::get_SourceRow)),
                    hasIds ? "tree leaf park lake 8 " : "park lake tree leaf 7 ")
              << isForward << count << i;
      EXPECT_EQ(count, 3);
    }
}

TEST_P(ReadObjectsTest, TheDeletedPartOfAHeldJoinedRowIsReadOnly) {
  // The join starts from the trees, so the park is the destination. The row is fetched before its
  // park is deleted.
  const auto row = next(search(join(false), {}, false));
  check(getRow(parks, 1)->Delete());
  // The part remains readable after the deletion, and the second reading must equal the first
  // despite the attempted changes.
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(readAndChange(ask(*query<IRelQueryRow>(row), &IRelQueryRow::get_DestinationRow)), "park lake 7 ");
}

TEST_P(ReadObjectsTest, RecordSetsKeepTheirOwn) {
  const auto set = create<IRecordSet2>(CLSID_RecordSet);
  check(query<IRecordSetInit>(set)->SetSourceTable(trees.get(), nullptr));
  // After this the set stands apart from the trees table. Its rows can be read and changed in
  // memory, but storing them fails.
  check(set->Detach());
  for (const bool recycling : {false, true, false}) {
    Ref<ICursor> cursor;
    check(set->Search(flag(recycling), cursor.out()));
    for (int i = 0; i < 3; ++i) {
      const auto row = next(cursor);
      EXPECT_EQ(readAndChange(row), "tree leaf 8 ") << recycling << i;
      EXPECT_EQ(row->Store(), E_FAIL);
    }
  }
}

TEST_P(ReadObjectsTest, ABlobOfARelatedRowIsReadFromItsStartForEachSource) {
  // A second kind of relation, through a table of pairs. All three trees visit the same park, as
  // they also share it through the key.
  const auto visits = newManyToMany(trees, parks, u"Visits", u"Tree", u"Visited");
  for (const auto& tree : rowsOf(trees))
    check(visits->CreateRelationship(query<IObject>(tree).get(), objectAt(parks, 1).get(), nullptr));
  for (const auto& relation : {parkTrees, visits}) {
    const auto pairs = enumerate(relation, rowsOf(trees));
    Ref<IRow> tree, park;
    for (int i = 0; i < 3; ++i) {
      ASSERT_TRUE(fetched(pairs->Next(tree.out(), park.out())));
      char bytes[10];
      uint32_t read = 0;
      // All three pairs lead to one park, and its blob is read to the end each time. Index 3 is
      // the photo.
      check(objectIn<IStream>(valueOf(park, 3))->Read(bytes, sizeof bytes, &read));
      EXPECT_EQ(std::string(bytes, read), "lake") << i;
    }
  }
}

// The parameters carry no names, so the index supplies them: 0 is the local workspace, 1 the
// folder.
INSTANTIATE_TEST_SUITE_P(, ReadObjectsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& each) { return each.index ? "Folder" : "Local"; });

}  // namespace
}  // namespace vorn::stored
