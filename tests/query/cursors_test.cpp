// The cursors that are created by class id, tested over stored tables.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include <vorn/cursors.h>

#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "storage/listeners.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// Gives the keys as variants, which lets one list mix numbers, dates and nulls. The other form
// that Setup takes is the string array made by texts.
Ref<IVariantArray> arrayOf(const std::vector<Variant>& values) {
  const auto array = create<IVariantArray>(CLSID_VariantArray);
  for (const Variant& value : values) EXPECT_EQ(array->Add(&value), S_OK);
  return array;
}

// The ObjectIDs equal the numbers, so the tests can name the rows they expect by number. The
// helpers build a cursor over a list of keys and collect the ids it finds.
class CursorsTest : public testing::Test {
 protected:
  // Rows numbered 1 to 300. Every tenth is named "ten", and the name of row 7 contains a quote.
  CursorsTest() {
    const auto cursor = openInsert(table);
    for (int32_t i = 1; i <= 300; ++i) {
      // The remaining names are one character each, U+4E00 plus the number, so they are unique and
      // lie outside ASCII.
      const Variant name(i == 7 ? u"O'Hara" : i % 10 ? std::u16string(1, char16_t(0x4E00 + i)) : u"ten");
      // Days follow the numbers as well: the key 45005 must find row 5.
      const Variant day = Variant::ofDate(45000 + i);
      EXPECT_EQ(cursor->InsertRow(newBuffer(table, {{}, i, name, day}).get(), nullptr), S_OK) << lastError();
    }
    EXPECT_EQ(cursor->Flush(), S_OK);
  }
  static Ref<IUnknown> texts(std::initializer_list<const char16_t*> list) {
    const auto result = create<IStringArray>(CLSID_StringArray);
    for (const char16_t* text : list) EXPECT_EQ(result->Add(BString(text)), S_OK);
    return result;
  }
  // The member cursor is set before Setup runs, so a test can also call a cursor whose Setup has
  // failed. The flag quote tells whether the keys are written as quoted texts or as bare numbers.
  HRESULT setUp(const Ref<IUnknown>& keys, const char16_t* field, bool quote, const char16_t* clause = u"") {
    const auto setup = create<IBatchedInQueryCursorImpl>(CLSID_BatchedInQueryCursorImpl);
    cursor = query<ICursor>(setup);
    return setup->Setup(table.get(), keys.get(), BString(field), flag(quote), VARIANT_TRUE, BString(u"Number"),
                        BString(clause));
  }
  Oids found(const Ref<IUnknown>& keys, const char16_t* field, bool quote, const char16_t* clause = u"") {
    EXPECT_EQ(setUp(keys, field, quote, clause), S_OK) << lastError();
    return oidsOf(cursor);
  }

  // The folder must be declared before the table, because the table's initialiser uses its path.
  // Members are also destroyed in reverse, so the table is released before the folder.
  const Folder folder;
  const Ref<ITable> table =
      newTable(newWorkspace(folder.file()), u"Things",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Number", vornFieldTypeInteger),
                          newField(u"Name", vornFieldTypeString, 20), newField(u"Day", vornFieldTypeDate)}));
  Ref<ICursor> cursor;
};

TEST_F(CursorsTest, FindTheRowsOfALongListOfKeys) {
  // Nulls and empty values match nothing. Each number is given twice, as an integer and as a
  // double, and must still yield its row once, even if the two stand in different parts of the
  // list.
  std::vector<Variant> many{Variant::null(), Variant()};
  for (int32_t i = 250; i > 0; --i) many.insert(many.end(), {i, static_cast<double>(i)});
  // The keys run downwards from 250. The ids are sorted first because the test does not fix the
  // order in which they come.
  Oids all = found(arrayOf(many), u"Number", false);
  std::ranges::sort(all);
  Oids expected(250);
  std::iota(expected.begin(), expected.end(), 1);
  EXPECT_EQ(all, expected);
  EXPECT_FALSE(next(cursor)) << "the cursor stays at its end";

  // The quote in the name must be escaped, and keys without a match add nothing.
  EXPECT_EQ(found(texts({u"O'Hara", u"", u"nobody"}), u"Name", true), Oids{7});
  EXPECT_EQ(found(arrayOf({Variant::ofDate(45005)}), u"Day", true), Oids{5});
  // The clause needs brackets of its own. Joined bare to the key condition, its OR would let in
  // row 11, whose name is not "ten".
  EXPECT_EQ(found(texts({u"ten"}), u"Name", true, u"Number = 10 OR Number = 11"), Oids{10});
  // An empty list of keys means no rows, not a search without a condition.
  EXPECT_EQ(found(texts({}), u"Name", true), Oids{});
}

TEST_F(CursorsTest, ALimitHoldsForAllKeysTogether) {
  std::vector<Variant> many(250);
  for (int32_t i = 0; i < 250; ++i) many[i] = i + 1;
  const auto setup = create<IBatchedInQueryCursorImpl>(CLSID_BatchedInQueryCursorImpl);
  // The filter sorts downwards, skips one row and takes three. Over all 250 keys that skips 250
  // and gives 249, 248 and 247; applying it to parts of the list would give other or more rows.
  ASSERT_EQ(setup->SetupWithFilter(table.get(), arrayOf(many).get(), BString(u"Number"), VARIANT_FALSE, VARIANT_TRUE,
                                   ordered(u"", u"ORDER BY Number DESC", 1, 3).get()),
            S_OK)
      << lastError();
  EXPECT_EQ(oidsOf(query<ICursor>(setup)), (Oids{249, 248, 247}));
}

TEST_F(CursorsTest, RefuseKeysThatWouldBeSql) {
  // Keys without quotes become part of the SQL, so a text must be a plain decimal number. Even a
  // leading space or a hexadecimal number is refused.
  for (const char16_t* key : {u"ABC", u"1) OR (1=1", u"1, 2", u"0x10", u" 1", u"--1"})
    EXPECT_EQ(setUp(texts({key}), u"Number", false), E_INVALIDARG);
  // Signs, fractions and exponents are allowed: 1.3e1 finds row 13, and -7 is valid but matches
  // nothing.
  EXPECT_EQ(found(texts({u"12", u"-7", u"1.3e1"}), u"Number", false), (Oids{12, 13}));
  // The field is checked in the same way, as it too becomes part of the SQL. An object that is not
  // a list of keys is refused next.
  EXPECT_EQ(setUp(texts({u"1"}), u"1=1 OR Number", false), E_INVALIDARG);
  EXPECT_EQ(setUp(create<IUnknown>(CLSID_Field), u"Number", false), E_INVALIDARG);
  Ref<IRow> row;
  // After a failed Setup the cursor reports an error. S_FALSE would look like a search that found
  // nothing.
  EXPECT_EQ(cursor->NextRow(row.out()), E_FAIL);
}

TEST_F(CursorsTest, ReportTheFailureOfALaterBatch) {
  std::vector<Variant> many(250);
  for (int32_t i = 0; i < 250; ++i) many[i] = i + 1;
  ASSERT_EQ(setUp(arrayOf(many), u"Number", false), S_OK);
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(next(cursor));
  // The table goes away after 100 of the 250 rows, so the cursor meets the failure when it has to
  // search for further keys.
  ASSERT_EQ(query<IDataset>(table)->Delete(), S_OK) << lastError();
  for (int i = 0; i < 2; ++i) {
    Ref<IRow> row;
    // Errors are negative, whereas the end of a cursor is S_FALSE, which is positive. The second
    // round checks that the failure does not turn into an end.
    EXPECT_LT(cursor->NextRow(row.out()), 0) << "a failure must not look like the end";
    EXPECT_FALSE(row);
  }
}

TEST_F(CursorsTest, DescribeASearchWithoutRows) {
  const auto setup = create<IEmptyCursorImpl>(CLSID_EmptyCursorImpl);
  const auto empty = query<ICursor>(setup);
  // For each of the table's four fields, places holds its position in the cursor, or -1 if it was
  // not asked for. "Name, Number" puts Name at 0 and Number at 1, which gives {-1, 1, 0, -1}.
  const struct {
    const char16_t* subFields;
    std::vector<int32_t> places;
  } cases[] = {
      {u"*", {0, 1, 2, 3}}, {u"", {0, 1, 2, 3}}, {u"Name, Number", {-1, 1, 0, -1}}, {u"Things.Name", {-1, -1, 0, -1}}};
  for (const auto& each : cases) {
    // The same object is set up again for each case, so nothing may remain of the fields before.
    ASSERT_EQ(setup->Setup(table.get(), BString(each.subFields)), S_OK) << lastError();
    Ref<IFields> fields;
    int32_t* map = nullptr;
    ASSERT_EQ(empty->get_Fields(fields.out()), S_OK);
    ASSERT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
    EXPECT_EQ(std::vector<int32_t>(map, map + 4), each.places);
    EXPECT_FALSE(next(empty));
  }
  EXPECT_EQ(setup->Setup(table.get(), BString(u"Name, Colour")), error::ColumnNotFound);
  // Things has no shape field, so the cursor does not offer the feature interface. The test below
  // covers the opposite case.
  EXPECT_FALSE(query<IFeatureCursor>(empty));
  EXPECT_EQ(empty->UpdateRow(nullptr), E_FAIL);
  EXPECT_EQ(empty->Flush(), S_FALSE);
}

TEST_F(CursorsTest, OfferFeatureMethodsForAFeatureClass) {
  const auto wells = query<ITable>(newFeatureClass(
      newWorkspace(folder.file("wells.db")), u"Wells",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)})));
  const auto empty = create<IEmptyCursorImpl>(CLSID_EmptyCursorImpl);
  // A null list of fields is accepted here, and the shape field is among those found below.
  ASSERT_EQ(empty->Setup(wells.get(), nullptr), S_OK);
  const auto batched = create<IBatchedInQueryCursorImpl>(CLSID_BatchedInQueryCursorImpl);
  ASSERT_EQ(batched->Setup(wells.get(), texts({u"1"}).get(), BString(u"OBJECTID"), VARIANT_FALSE, VARIANT_FALSE,
                           nullptr, nullptr),
            S_OK);
  // The table is empty, so the cursors that read are at their end at once and an insert cursor
  // refuses to read. The last member tells whether a refused deletion also leaves an error text.
  const struct {
    Ref<IUnknown> cursor;
    HRESULT next, refusal;
    bool isDescribed;
  } cases[] = {
      {empty, S_FALSE, E_FAIL, false},
      {batched, S_FALSE, E_FAIL, false},
      {search(wells), S_FALSE, error::CursorOperationNotSupported, true},
      {openInsert(wells), error::CursorOperationNotSupported, error::CursorOperationNotSupported, true},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const auto features = query<IFeatureCursor>(each.cursor);
    ASSERT_TRUE(features);
    int32_t index = -1;
    EXPECT_EQ(features->FindField(BString(u"Shape"), &index), S_OK);
    EXPECT_EQ(index, 1);
    EXPECT_TRUE(ask(*features, &IFeatureCursor::get_Fields));
    Ref<IFeature> feature;
    EXPECT_EQ(features->NextFeature(feature.out()), each.next);
    EXPECT_EQ(features->Flush(), S_FALSE);
    // Clears the error left by earlier calls, so that the text checked below can come only from
    // DeleteFeature.
    ASSERT_EQ(SetErrorInfo(0, nullptr), S_OK);
    EXPECT_EQ(features->DeleteFeature(), each.refusal);
    EXPECT_EQ(!lastError().empty(), each.isDescribed);
  }
}

// --- Object cursor ---------------------------------------------------------------------------------

class ObjectCursorTest : public testing::Test {
 protected:
  // The flag decides what the cursor can do. Without it the cursor inserts and refuses to read,
  // update or delete; with it the cursor reads, updates and deletes the rows of the clause, and
  // refuses to insert.
  Ref<ICursor> open(bool forUpdate, const char16_t* clause = u"") {
    const auto setup = create<IObjectCursorImpl>(CLSID_ObjectCursor);
    EXPECT_EQ(setup->Setup(table.get(), flag(forUpdate), where(clause).get()), S_OK) << lastError();
    return query<ICursor>(setup);
  }
  // Reads the row from the table on each call, so it shows what was stored and not what a row
  // object still holds.
  std::u16string nameOf(int64_t oid) { return std::u16string(view(valueOf(getRow(table, oid), 1).bstrVal)); }

  const Folder folder;
  const Ref<ITable> table =
      newTable(newWorkspace(folder.file()), u"Things",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 20),
                          newField(u"GlobalID", vornFieldTypeGlobalID)}));
};

TEST_F(ObjectCursorTest, InsertsObjects) {
  const auto cursor = open(false);
  const auto buffer = newBuffer(table, {{}, u"one"});
  Variant oid;
  ASSERT_EQ(cursor->InsertRow(buffer.get(), oid.out()), S_OK) << lastError();
  EXPECT_EQ(oid.vt, VT_I4);
  EXPECT_EQ(nameOf(oid.lVal), u"one");
  EXPECT_EQ(valueOf(buffer, 0).lVal, oid.lVal) << "the buffer receives the new ids";
  Ref<IRow> row;
  ASSERT_EQ(table->GetRow(oid.lVal, row.out()), S_OK);
  // The GlobalID is made during the insert and must be the same in the buffer and in the stored
  // row.
  EXPECT_TRUE(equalValues(valueOf(buffer, 2), valueOf(row, 2)));
  ASSERT_EQ(cursor->InsertRow(buffer.get(), oid.out()), S_OK) << "reusing the buffer inserts a second row";
  EXPECT_EQ(count(table), 2);

  EXPECT_EQ(cursor->NextRow(row.out()), error::CursorOperationNotSupported);
  EXPECT_EQ(cursor->UpdateRow(query<IRow>(buffer).get()), error::CursorOperationNotSupported);
  EXPECT_EQ(cursor->DeleteRow(), error::CursorOperationNotSupported);
  EXPECT_EQ(cursor->Flush(), S_OK);
}

TEST_F(ObjectCursorTest, MovesTheReplicaFlagFromTheBufferToTheRow) {
  Ref<IRowReplicaTracking> created;
  // The new row is not returned by InsertRow, so the listener catches it when the table reports
  // it.
  const RowListener listener(table, [&](char, IObject& row) { created = query<IRowReplicaTracking>(&row); });
  const auto buffer = newBuffer(table, {{}, u"one"});
  const auto tracking = query<IRowReplicaTracking>(buffer);
  EXPECT_EQ(tracking->MarkUnchanged(), S_OK);
  EXPECT_EQ(open(false)->InsertRow(buffer.get(), nullptr), S_OK);
  ASSERT_TRUE(created);
  EXPECT_TRUE(ask(*created, &IRowReplicaTracking::get_IsUnchanged));
  // The flag is moved and not copied. Otherwise a buffer used again would mark its next row as
  // well.
  EXPECT_FALSE(ask(*tracking, &IRowReplicaTracking::get_IsUnchanged));
}

TEST_F(ObjectCursorTest, KeepsTheIdsOfTheCaller) {
  const Variant globalId(u"{0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4}");
  const auto buffer = newBuffer(table, {{}, u"kept"});
  const auto ids = query<IRowBufferImpl>(buffer);
  // The ids are put through IRowBufferImpl, and InsertRowWithIDs keeps them. InsertRow would
  // assign new ones, as the reused buffer in InsertsObjects shows.
  ASSERT_EQ(ids->PutOID64(42), S_OK);
  ASSERT_EQ(ids->PutGuidValue(2, globalId.bstrVal), S_OK);
  const auto cursor = query<ICursorImpl>(open(false));
  ASSERT_EQ(cursor->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
  Ref<IRow> row;
  ASSERT_EQ(table->GetRow(42, row.out()), S_OK) << lastError();
  EXPECT_EQ(nameOf(42), u"kept");
  EXPECT_TRUE(equalValues(valueOf(row, 2), globalId));
  // The same buffer still carries id 42. The second insert must fail, neither replacing the row
  // nor storing it under another id.
  EXPECT_LT(cursor->InsertRowWithIDs(buffer.get()), 0) << "the id is taken";
  EXPECT_EQ(nameOf(42), u"kept");
  EXPECT_EQ(count(table), 1);
}

TEST_F(ObjectCursorTest, UpdatesAndDeletesTheCurrentRow) {
  for (const char16_t* name : {u"one", u"two", u"three"}) insert(table, {{}, name});
  // The clause leaves rows 1 and 2. Row 3 is there to show that the cursor stops in time and
  // leaves it alone.
  const auto cursor = open(true, u"OBJECTID < 3");
  EXPECT_EQ(cursor->DeleteRow(), E_FAIL) << "no row yet";
  const auto first = next(cursor);
  const Variant name(u"first");
  ASSERT_EQ(first->put_Value(1, &name), S_OK);
  EXPECT_EQ(cursor->UpdateRow(first.get()), S_OK) << lastError();
  EXPECT_EQ(nameOf(1), u"first");
  ASSERT_TRUE(next(cursor));
  // The cursor now stands on row 2, so updating with the object of row 1 is refused.
  EXPECT_EQ(cursor->UpdateRow(first.get()), E_FAIL) << "it is no longer the current row";
  EXPECT_EQ(cursor->DeleteRow(), S_OK) << lastError();
  // The deleted row stays the current one until the next call of NextRow, so a second deletion
  // gets an error of its own.
  EXPECT_EQ(cursor->DeleteRow(), error::FeatureDeleted);
  EXPECT_FALSE(next(cursor));
  EXPECT_EQ(oidsOf(search(table)), (Oids{1, 3}));
  EXPECT_EQ(cursor->InsertRow(newBuffer(table, {}).get(), nullptr), error::CursorOperationNotSupported);

  const auto state = query<ICursorImpl>(cursor);
  // The state can be set once, and the second call answers S_FALSE. DeleteRow then reports the
  // invalidated cursor and no longer the deleted row, so the state is checked first.
  EXPECT_EQ(state->SetState(1), S_OK);
  EXPECT_EQ(state->SetState(2), S_FALSE);
  EXPECT_EQ(cursor->DeleteRow(), error::CursorInvalidated);
}

}  // namespace
}  // namespace vorn
