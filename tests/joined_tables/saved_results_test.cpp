// The results of joins and queries, saved as tables.
#include <vorn/query_definitions.h>
#include <vorn/record_sets.h>
#include <vorn/table_sort.h>
#include <vorn/time_values.h>
#include <vorn/value_transformers.h>

#include "joined_tables/joins.h"
#include "platform/values/variant.h"

namespace vorn::stored {
namespace {

// Sets each field that a client can set, and returns the names of the others.
std::string fillNewRow(const Ref<ITable>& table) {
  // The field's type picks the value: a braced GUID, the text "x" or the number 7. The names of
  // read-only fields come back in field order, each followed by a space, so a caller expects "ID
  // GlobalID " with a space at its end.
  Ref<IRow> row;
  check(table->CreateRow(row.out()));
  const auto fields = fieldsOf(table);
  std::string readOnly;
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i) {
    Ref<IField> field;
    check(fields->get_Field(i, field.out()));
    const vornFieldType type = ask(*field, &IField::get_Type);
    const Variant value = type == vornFieldTypeGUID     ? Variant(u"{2D0398F9-F7EE-4ABF-A48C-5E4FA05F3E45}")
                          : type == vornFieldTypeString ? Variant(u"x")
                                                        : Variant(7);
    // A read-only field is named instead of set, so the result shows which fields of the copy are
    // still ids and which have become plain values.
    if (!ask(*field, &IField::get_Editable))
      readOnly += toUtf8(ask(*field, &IField::get_Name).view()) + ' ';
    else
      EXPECT_EQ(row->put_Value(i, &value), S_OK) << lastError();
  }
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  // A second row is stored with nothing set, so the table must also accept a row whose fields were
  // all left alone.
  Ref<IRow> empty;
  check(table->CreateRow(empty.out()));
  EXPECT_EQ(empty->Store(), S_OK) << lastError();
  return readOnly;
}

Ref<ITable> openQuery(const Ref<IWorkspace>& source, const char16_t* fields, const char16_t* tables,
                      const char16_t* where) {
  // The table is opened under the name "Result" from a query definition. A failure is recorded
  // with EXPECT, because GoogleTest's ASSERT macros cannot be used in a function that returns a
  // value, and the caller then gets whatever OpenQueryTable left in the reference.
  const auto definition = ask(*query<IWorkspaceOpen>(source), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(tables)));
  check(definition->put_SubFields(BString(fields)));
  check(definition->put_WhereClause(BString(where)));
  Ref<ITable> result;
  EXPECT_EQ(query<IWorkspaceQueryTable>(source)->OpenQueryTable(BString(u"Result"), definition.get(), result.out()),
            S_OK)
      << lastError();
  return result;
}

// Appends 1, 2, 3 and so on to the rows.
std::string numbered(const std::string& rows) {
  // Rows are separated by ';', so a number goes in before each of these and one more after the
  // loop for the last row: "a;b" becomes "a,1;b,2". This is how a copy reads if it has the rows of
  // its source in the same order and a new id as its last field. A ';' inside a value would be
  // counted as the end of a row.
  std::string result;
  int number = 0;
  for (const char c : rows) {
    if (c == ';') result += ',' + std::to_string(++number);
    result += c;
  }
  return result + ',' + std::to_string(++number);
}

// In the copy, the ObjectIDs and GlobalIDs of the joined table are ordinary values.
TEST(SavedResults, KeepTheIdsOfOtherTablesAndTakeNewRows) {
  Folder folder;
  const auto source = newWorkspace(folder.file("source.db"));
  const auto newTableOf = [&](const char16_t* name, std::initializer_list<const char16_t*> values) {
    // The inserts give no ID and no GlobalID, so both are left to the workspace.
    const auto table =
        newTable(source, name,
                 newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 10),
                            newField(u"GlobalID", vornFieldTypeGlobalID)}));
    for (const char16_t* value : values) insert(table, {{}, value});
    return table;
  };
  // Both orders of Ann match the same customer, so the ids of that customer appear twice in a
  // result. Eve has no customer, so in an outer join the ids from Customers are null. Neither
  // would be possible in a real id field. Bob has no order and appears in no result.
  const auto customers = newTableOf(u"Customers", {u"Ann", u"Bob"});
  const auto orders = newTableOf(u"Orders", {u"Ann", u"Ann", u"Eve"});
  const auto related = relate(customers, orders, u"Name", u"Name");
  const auto select = [&](const char16_t* fields, const char16_t* tables, const char16_t* where = u"") {
    return openQuery(source, fields, tables, where);
  };
  // This is both the expected list of read-only fields, with the space that fillNewRow adds, and
  // the mark by which the loop below knows that the rows of the copy have one more value.
  constexpr char kNewId[] = "OBJECTID ";  // a field that only the copy has
  constexpr char16_t kOuter[] = u"Orders LEFT JOIN Customers ON Orders.Name = Customers.Name";
  const struct {
    const char* what;
    Ref<ITable> table;
    // What fillNewRow must return for the copy. The joins and the aggregates keep the ids of
    // Orders as read-only fields, while ids from Customers and the results of MAX can be set like
    // other values.
    std::string readOnly;
  } results[] = {
      {"outer query", select(u"*", kOuter), kNewId},
      {"query with one GlobalID", select(u"Orders.ID, Customers.GlobalID", kOuter), kNewId},
      {"inner query", select(u"*", u"Orders, Customers", u"Orders.Name = Customers.Name"), kNewId},
      {"aggregates", select(u"ID, GlobalID, MAX(GlobalID) AS Latest, MAX(ID) AS Last", u"Orders"), "ID GlobalID "},
      {"outer join", openJoin(related, {.isLeftOuter = true}), "Orders_ID Orders_GlobalID "},
      {"inner join", openJoin(related), "Orders_ID Orders_GlobalID "},
      {"inner join in memory", openJoin(related, {.staysInMemory = true}), "Orders_ID Orders_GlobalID "},
  };
  // The number runs on through both workspaces. With seven results the first file is target0.db
  // with Copy1 to Copy7, and the second is target7.db with Copy8 to Copy14.
  int number = 0;
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory}) {
    const auto target = newWorkspace(folder.file(("target" + std::to_string(number) + ".db").c_str()), kind);
    for (const auto& [what, table, readOnly] : results) {
      SCOPED_TRACE(what);
      const auto set = create<IRecordSetInit>(CLSID_RecordSet);
      check(set->SetSourceTable(table.get(), nullptr));
      Ref<ITable> copy;
      const BString name(u"Copy" + toUtf16(std::to_string(++number)));
      // ASSERT ends the test here, since the lines below read the copy.
      ASSERT_EQ(query<IRecordSet2>(set)->SaveAsTable(target.get(), name, copy.out()), S_OK) << lastError();
      // The rows are compared before fillNewRow adds two more to the copy. The source is searched
      // without a filter, just as the record set was given none.
      EXPECT_EQ(rowsOf(search(copy)), readOnly == kNewId ? numbered(rowsOf(search(table))) : rowsOf(search(table)));
      EXPECT_EQ(fillNewRow(copy), readOnly);
    }
  }
}

std::vector<int64_t> numbersIn(const Ref<ICursor>& rows, int32_t field) {
  // A value that is not a whole number, such as null, becomes -1, so it shows up in the comparison
  // instead of vanishing. Sorting makes the result independent of the order in which a join
  // returns its rows.
  std::vector<int64_t> numbers;
  while (const auto row = next(rows)) numbers.push_back(wholeNumberOf(valueOf(row, field)).value_or(-1));
  return sorted(numbers);
}

// Several rows of a result show the same species, whose id exceeds 32 bits.
TEST(SavedResults, KeepRepeatedAndLargeIds) {
  // Cut to 32 bits, the id of the oak would become 5,000,000,001 - 4,294,967,296 = 705,032,705, so
  // a loss on the way to a copy changes the number found.
  constexpr int64_t kOak = 5'000'000'001, kYew = 7;
  Folder folder;
  const auto source = newWorkspace(folder.file("source.db"));
  const auto species = newTable(
      source, u"Species", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Code", vornFieldTypeInteger)}));
  const auto trees = newTable(
      source, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Species", vornFieldTypeInteger)}));
  // An ordinary insert leaves the id to the workspace. Here each buffer is given its id first, and
  // InsertRowWithIDs then stores the row under it.
  const auto cursor = openInsert(species);
  for (const auto& [id, code] : {std::pair(kOak, 1), std::pair(kYew, 2)}) {
    const auto buffer = newBuffer(species, {{}, code});
    check(query<IRowBufferImpl>(buffer)->PutOID64(id));
    check(query<ICursorImpl>(cursor)->InsertRowWithIDs(buffer.get()));
  }
  check(cursor->Flush());
  // The codes 1, 2, 1 make two oaks and one yew. A join thus shows the id of the oak twice, which
  // a unique id field could not hold.
  for (const int code : {1, 2, 1}) insert(trees, {{}, code});
  const auto related = relate(species, trees, u"Code", u"Species");
  constexpr char16_t kTables[] = u"Species, Trees", kJoined[] = u"Species.Code = Trees.Species";
  const struct {
    const char* what;
    Ref<ITable> table;
    // The position of the species id in the source, its copy and the detached set. It is 1 in the
    // last case, where Species is the one field taken from Trees and comes before the fields of
    // the joined table.
    int32_t field = 0;
    // The expected ids in ascending order, as numbersIn returns them: 7 for the one yew, then the
    // large id for each of the two oaks. The aggregate has a single row with the greater id.
    std::vector<int64_t> ids{kYew, kOak, kOak};
  } results[] = {
      {"query", openQuery(source, u"*", kTables, kJoined)},
      {"query with another name", openQuery(source, u"Species.ID AS Nr, Trees.ID", kTables, kJoined)},
      {"aggregate", openQuery(source, u"MAX(ID) AS Last", u"Species", u""), 0, {kOak}},
      {"species with their trees", openJoin(related, {.isForward = true})},
      {"the same in memory", openJoin(related, {.isForward = true, .staysInMemory = true})},
      {"trees without ids", openJoin(related, {.sourceFilter = where(u"", u"Species")}), 1},
  };
  int number = 0;
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    const auto target = newWorkspace(folder.file(("target" + std::to_string(number) + ".db").c_str()), kind);
    for (const auto& [what, table, field, ids] : results) {
      SCOPED_TRACE(what);
      // The source is checked first, so that a wrong id in a join or query is not mistaken for a
      // fault in saving.
      EXPECT_EQ(numbersIn(search(table), field), ids);
      const auto set = create<IRecordSet2>(CLSID_RecordSet);
      check(query<IRecordSetInit>(set)->SetSourceTable(table.get(), nullptr));
      Ref<ITable> copy;
      const BString name(u"Copy" + toUtf16(std::to_string(++number)));
      ASSERT_EQ(set->SaveAsTable(target.get(), name, copy.out()), S_OK) << lastError();
      EXPECT_EQ(numbersIn(search(copy), field), ids);
      EXPECT_TRUE(ask(*copy, &ITable::get_HasOID)) << "a copy can be edited";
      // After Detach the set itself is searched again, and it must still give the same ids in the
      // same field, repeated ones included.
      ASSERT_EQ(set->Detach(), S_OK) << lastError();
      Ref<ICursor> rows;
      check(set->Search(VARIANT_TRUE, rows.out()));
      EXPECT_EQ(numbersIn(rows, field), ids);
    }
  }
}

// Searches and all copies find the same sub-fields, wherever the tables are and are joined.
template <class Files>
void expectSubFields(const Files& files, bool staysInMemory) {
  // Files is a test fixture with the members relationship and folder. Being a template, the
  // function serves both OneFile and Forest, which need no common base for it.
  const auto joined = openJoin(files.relationship, {.staysInMemory = staysInMemory});
  // A record set can be filled from the joined table with a filter, or from an open cursor with
  // the fields and the filter handed over beside it. In the second case the search itself is
  // unfiltered, so the set alone has to apply the sub-fields.
  const auto setOf = [&](const Ref<IQueryFilter>& filter, bool overCursor) {
    const auto set = create<IRecordSetInit>(CLSID_RecordSet);
    if (overCursor)
      check(query<IRecordSetInitImpl>(set)->SetSourceCursorWithFilter(search(joined).get(), fieldsOf(joined).get(),
                                                                      filter.get()));
    else
      check(set->SetSourceTable(joined.get(), filter.get()));
    return query<IRecordSet2>(set);
  };
  // OneFile calls this function twice with one folder, so each call needs a file name of its own.
  const auto target = newWorkspace(files.folder.file(staysInMemory ? "memory.db" : "database.db"));
  // A search ignores such names, but a copy would lack the fields for good.
  for (const char16_t* wrong : {u"Height, Hieght", u"Trees.Hieght, Height", u"Height, Family, Naem", u"Height, Note"}) {
    Ref<ITable> copy;
    // Height is spelled correctly somewhere in each list, so the search still returns 10 for the
    // first tree, at the position that Height has in the joined table.
    EXPECT_EQ(valueOf(next(search(joined, where(u"", wrong))), 1).dblVal, 10) << toUtf8(wrong);
    for (const bool overCursor : {false, true})
      EXPECT_EQ(setOf(where(u"", wrong), overCursor)->SaveAsTable(target.get(), BString(u"Wrong"), copy.out()),
                error::ColumnNotFound)
          << toUtf8(wrong);
  }
  const auto sort = create<ITableSort>(CLSID_TableSort);
  check(sort->putref_Table(joined.get()));
  // The name is written in capitals here and as Height elsewhere, so field names must match
  // regardless of case.
  check(sort->put_Fields(BString(u"Family, HEIGHT")));
  check(sort->put_Ascending(BString(u"HEIGHT"), VARIANT_FALSE));
  EXPECT_EQ(sort->Sort(nullptr), S_OK) << lastError();
  // Tree 2 has no family and null sorts first. Trees 4 and 1 are both beeches, and the descending
  // height puts 40 before 10.
  EXPECT_EQ(oidsOf(ask(*sort, &ITableSort::get_Rows)), (std::vector<int64_t>{2, 4, 1}));

  int number = 0;
  // The same two fields are written as plain names, with their tables in another case, and in
  // quotes. Each spelling must lead to the same rows and the same copy.
  for (const char16_t* right : {u"Height, Family", u"Trees.Height, species.family", u"\"Trees\".\"Height\", FAMILY"}) {
    const auto row = next(search(joined, where(u"Height > 35", right)));
    EXPECT_EQ(valueOf(row, 1).dblVal, 40);
    // Rows of a search keep the positions of the joined table: Family is still field 7 although
    // two fields were asked for. A copy, in contrast, has just the chosen fields and the id.
    EXPECT_EQ(textOf(valueOf(row, 7)), "Beech");
    for (const bool overCursor : {false, true}) {
      Ref<ITable> copy;
      const BString name(u"Copy" + toUtf16(std::to_string(++number)));
      ASSERT_EQ(setOf(where(u"", right), overCursor)->SaveAsTable(target.get(), name, copy.out()), S_OK) << lastError();
      // The id of Trees was not asked for, yet the copy has it, and its field names are made of
      // table and field.
      EXPECT_EQ(fieldNamesOf(fieldsOf(copy)), "Trees_OBJECTID,Trees_Height,Species_Family");
      EXPECT_EQ(rowsOf(search(copy)), "1,10,Beech;2,20,null;4,40,Beech");
    }
  }
}

TEST_F(OneFile, SubFieldsOfAJoinAreFoundOrRefused) {
  // The tables are joined once by the database and once in memory, and both must treat the names
  // alike.
  for (const bool staysInMemory : {false, true}) expectSubFields(*this, staysInMemory);
}
TEST_F(Forest, SubFieldsOfAJoinAreFoundOrRefused) { expectSubFields(*this, false); }

// Several trees share a row of Parks, whose times must be converted for each of them.
TEST(SavedResults, HaveEachTimeConvertedOnce) {
  Folder folder;
  const auto file = newWorkspace(folder.file("source.db"));
  const auto parks = newTable(file, u"Parks",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Code", vornFieldTypeInteger),
                                         newField(u"Opened", vornFieldTypeDate)}));
  const auto trees = newTable(file, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Park", vornFieldTypeInteger),
                                         newField(u"Planted", vornFieldTypeDate)}));
  // One park with date 100 is joined to three trees, so its date is read three times per search.
  insert(parks, {{}, 1, Variant::ofDate(100)});
  for (const double day : {200, 300, 400}) insert(trees, {{}, 1, Variant::ofDate(day)});
  // The transformer receives utc and then tokyo, and the expected values below are the stored ones
  // moved from the first to the second.
  const auto utc = create<ITimeReference>(CLSID_TimeReference), tokyo = create<ITimeReference>(CLSID_TimeReference);
  check(tokyo->put_TimeZoneName(BString(u"Asia/Tokyo")));
  for (const bool staysInMemory : {false, true}) {
    const auto joined = openJoin(relate(parks, trees, u"Code", u"Park"), {.staysInMemory = staysInMemory});
    const auto transformer = create<ITimeValueTransformer>(CLSID_TimeValueTransformer);
    // Both joined tables have a date to convert, one in the rows of the trees and one in the
    // shared row of the park, so the names include their tables.
    check(transformer->SetTimeFields(BString(u"Trees.Planted"), BString(u"Parks.Opened"), utc.get(), tokyo.get(),
                                     nullptr));
    const auto init = create<IRecordSetInit>(CLSID_RecordSet);
    check(init->SetSourceTable(joined.get(), nullptr));
    // The transformer is attached before the first search, so the rows read below have passed
    // through it.
    check(query<IRecordSetInitImpl>(init)->AttachListener(transformer.get()));
    const auto set = query<IRecordSet2>(init);
    const auto expectConverted = [](const Ref<ICursor>& rows) {
      for (const double day : {200, 300, 400}) {
        const auto row = next(rows);
        ASSERT_TRUE(row);
        // Tokyo is nine hours ahead of UTC, and 9 / 24 of a day is 0.375. Trees come first with
        // three fields, so Planted is field 2 and Parks.Opened is field 5.
        EXPECT_EQ(valueOf(row, 2).date, day + 0.375);
        // If the shared row were converted again for each tree, the dates would climb from 100.375
        // to 100.75 and 101.125.
        EXPECT_EQ(valueOf(row, 5).date, 100.375);
      }
    };
    Ref<ICursor> rows;
    for (const VARIANT_BOOL recycling : {VARIANT_FALSE, VARIANT_TRUE}) {
      check(set->Search(recycling, rows.out()));
      expectConverted(rows);
    }
    Ref<ITable> copy;
    // The copies go into the source file itself, under another name in each round of the loop.
    ASSERT_EQ(set->SaveAsTable(file.get(), BString(staysInMemory ? u"B" : u"A"), copy.out()), S_OK) << lastError();
    expectConverted(search(copy));
    // The detached set must return times that are converted once: neither the stored ones nor ones
    // moved by another nine hours.
    check(set->Detach());
    check(set->Search(VARIANT_TRUE, rows.out()));
    expectConverted(rows);
  }
}

}  // namespace
}  // namespace vorn::stored
