// Searches, and cursors that stay open while others write.
#include <malloc.h>

#include <algorithm>
#include <functional>
#include <numeric>

#include <vorn/collection_classes.h>
#include <vorn/cursors.h>

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "platform/values/variant.h"
#include "storage/file_kinds.h"
#include "storage/rows.h"
#include "support/failing_memory.h"
#include "support/full_disk.h"

namespace vorn {
namespace {

using namespace stored;

// Ten rows of squares side by side, named a to e in turn. Row 10 has neither name nor shape.
class CursorTest : public EachKindTest {
 protected:
  CursorTest() {
    squares = query<ITable>(newFeatureClass(
        workspace, u"Squares",
        newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon),
                   newField(u"Name", vornFieldTypeString), newField(u"Size", vornFieldTypeInteger)})));
    for (int32_t i = 0; i < 10; ++i) {
      const std::u16string name(1, u'a' + i % 5);
      if (i < 9)
        insert(squares, {{}, polygon(square(10 * i, 0, 5)), name, 10 * i});
      else
        insert(squares, {{}, {}, {}, 10 * i});
    }
  }
  HRESULT execute(const char16_t* sql) { return workspace->ExecuteSQL(BString(sql)); }

  Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<ITable> squares;
};

TEST_P(CursorTest, SearchesHonourTheirFilter) {
  const auto strip = polygon({{3, -1}, {3, 1}, {32, 1}, {32, -1}});
  const struct {
    Ref<IQueryFilter> filter;
    Oids found;
  } cases[] = {
      {{}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
      {where(u"Name = 'b'"), {2, 7}},
      {where(u"Squares.\"Name\" IS NULL OR Size < 10"), {1, 10}},
      {where(u"Size > (SELECT MAX(Size) - 15 FROM Squares)"), {9, 10}},
      {ordered(u"Size < 50", u"ORDER BY Name DESC, Size"), {5, 4, 3, 2, 1}},
      {ordered(u"", u"ORDER BY Size DESC", 2, 3), {8, 7, 6}},
      {ordered(u"", u"", 8), {9, 10}},
      {ordered(u"", u"", -1, 0), {}},
      {among({9, 3, 77}), {3, 9}},
      {among({9, 3}, u"Size < 50"), {3}},
      {among({}), {}},
      {lying(vornSpatialRelIntersects, strip), {1, 2, 3, 4}},
      {lying(vornSpatialRelWithin, envelope(-1, -1, 16, 6)), {1, 2}},
      {lying(vornSpatialRelContains, point(42, 2)), {5}},
      {lying(vornSpatialRelIntersects, strip, u"Size > 5"), {2, 3, 4}},
      {lying(vornSpatialRelIntersects, strip, u"Size > 5", vornSearchOrderAttribute), {2, 3, 4}},
      {lying(vornSpatialRelIntersects, newGeometry(vornGeometryPolygon)), {}},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(oidsOf(search(squares, cases[i].filter)), cases[i].found);
    EXPECT_EQ(count(squares, cases[i].filter), std::ssize(cases[i].found));
  }
}

TEST_P(CursorTest, XmlFilterDefsAreEvaluatedAsXPath) {
  const auto documents = newTable(
      workspace, u"Documents", newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"X", vornFieldTypeXML)}));
  const auto withEntity = [](const std::string& value, int uses) {
    std::string text = "<!DOCTYPE a [<!ENTITY e '" + value + "'>]><a><c>";
    while (uses-- > 0) text += "&e;";
    return text + "</c></a>";
  };
  const std::vector<std::string> texts = {"<a><b n='1'/></a>",  "<a/>",
                                          "broken <",           "<a><b n='2'/></a>",
                                          withEntity("oak", 1), withEntity(std::string(50'000, 'x'), 40)};
  for (const std::string& text : texts) {
    Variant bytes = makeArray(VT_UI1, text.size());
    std::ranges::copy(text, elementsOf<uint8_t>(bytes).begin());
    insert(documents, {{}, bytes});
  }
  insert(documents, {});
  const auto find = [&](const char16_t* expression, Oids& oids) {
    const auto filter = where(u"");
    const auto condition = create<IXMLFilterDef>(CLSID_XMLFilterDef);
    EXPECT_EQ(condition->put_FieldName(BString(u"x")), S_OK);
    EXPECT_EQ(condition->put_Expression(BString(expression)), S_OK);
    Ref<IFilterDefs> conditions;
    EXPECT_EQ(query<IQueryFilterDefinition>(filter)->get_FilterDefs(conditions.out()), S_OK);
    EXPECT_EQ(conditions->Add(query<IFilterDef>(condition).get()), S_OK);
    Ref<ICursor> rows;
    HRESULT result = documents->Search(filter.get(), VARIANT_TRUE, rows.out());
    Ref<IRow> row;
    while (succeeded(result) && (result = rows->NextRow(row.out())) == S_OK) oids.push_back(oidOf(row));
    return result;
  };
  const auto found = [&](const char16_t* expression) {
    Oids oids;
    // Only the malformed expression may fail, and it returns no rows.
    EXPECT_TRUE(find(expression, oids) == S_FALSE || oids.empty()) << lastError();
    return oids;
  };
  EXPECT_EQ(found(u"/a/b"), (Oids{1, 4}));
  EXPECT_EQ(found(u"//b[@n = '2']"), (Oids{4}));
  EXPECT_EQ(found(u"count(//b) = 0"), (Oids{2, 5}));
  EXPECT_EQ(found(u"//c = 'oak'"), (Oids{5}));
  EXPECT_EQ(found(u"//c"), (Oids{5})) << "the entities of the other document expand to too much text";
  EXPECT_EQ(found(u"//b["), Oids());
  for (const char16_t* expression : {u"foo(/a)", u"$b = 1", u"p:b"}) {
    Oids oids;
    EXPECT_EQ(find(expression, oids), error::InvalidSql) << lastError();
  }
}

TEST_P(CursorTest, RowsHoldOnlyTheRequestedFields) {
  const auto rows = search(squares, where(u"OBJECTID = 2", u"Squares.Size, \"Name\""));
  const auto row = next(rows);
  EXPECT_EQ(valueOf(row, 0).vt, VT_EMPTY);
  EXPECT_EQ(valueOf(row, 1).vt, VT_EMPTY);
  EXPECT_EQ(view(valueOf(row, 2).bstrVal), u"b");
  EXPECT_EQ(valueOf(row, 3).lVal, 10);

  EXPECT_EQ(valueOf(next(search(squares, where(u"", u"Name, main.\"Squares\".*"))), 3).vt, VT_I4);
  for (const char16_t* unknown : {u"Name, Si*", u"Circles.*"}) {
    Ref<ICursor> none;
    EXPECT_EQ(squares->Search(where(u"", unknown).get(), VARIANT_TRUE, none.out()), error::ColumnNotFound);
  }

  const auto distinct = where(u"Name IS NOT NULL", u"Name");
  EXPECT_EQ(query<IQueryFilterDefinition2>(distinct)->put_PrefixClause(BString(u"distinct")), S_OK);
  EXPECT_EQ(count(squares, distinct), 5);
}

// For some of these calls, SQLite could read the index alone, in its order.
TEST_P(CursorTest, EveryCallFindsTheSameFirstRows) {
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(execute(u"CREATE INDEX SquaresByNameAndSize ON Squares (Name, Size)"), S_OK) << lastError();
  for (const auto& [first, expected] :
       {std::pair{ordered(u"", u"", 0, 3), 3}, std::pair{ordered(u"", u"LIMIT 3"), 3},
        std::pair{ordered(u"Size >= 0", u"", 0, 3), 3}, std::pair{ordered(u"", u"ORDER BY Size < 0 LIMIT 3"), 3},
        std::pair{ordered(u"Size < 0", u"LIMIT 3"), 0}}) {
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    const Oids found = oidsOf(search(squares, first));
    EXPECT_EQ(std::ssize(found), expected);
    EXPECT_EQ(squares->UpdateSearchedRows(first.get(), newBuffer(squares, {{}, {}, {}, 77}).get()), S_OK);
    EXPECT_EQ(oidsOf(search(squares, ordered(u"Size = 77", u"ORDER BY OBJECTID"))), found);
    EXPECT_EQ(squares->DeleteSearchedRows(first.get()), S_OK) << lastError();
    EXPECT_EQ(count(squares, where(u"Size = 77")), 0);
    EXPECT_EQ(count(squares), 10 - std::ssize(found));
    EXPECT_EQ(first->put_SubFields(BString(u"Name")), S_OK);
    EXPECT_EQ(count(squares, first), expected);
    ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  }
}

// The text of a filter must never change what the statement does.
TEST_P(CursorTest, ClausesCannotInjectSql) {
  const auto prefixed = [](const char16_t* prefix) {
    auto filter = where(u"");
    EXPECT_EQ(query<IQueryFilterDefinition2>(filter)->put_PrefixClause(BString(prefix)), S_OK);
    return filter;
  };
  const Ref<IQueryFilter> cases[] = {where(u"1 = 1; DROP TABLE Squares"),
                                     where(u"1 = 1) OR (1 = 1"),
                                     where(u"1 = 1 -- "),
                                     where(u"Name = 'b"),
                                     where(u"Missing = 1"),
                                     where(u"", u"Nothing"),
                                     where(u"", u"Other.Name"),
                                     where(u"", u"1 FROM Squares; --"),
                                     ordered(u"", u"UNION SELECT * FROM sqlite_schema"),
                                     ordered(u"", u"ORDER BY 1; DELETE FROM Squares"),
                                     ordered(u"Size = 10", u"OR 1 = 1"),
                                     ordered(u"", u", sqlite_schema"),
                                     prefixed(u"*,"),
                                     prefixed(u"DISTINCT 1,")};
  for (size_t i = 0; i < std::size(cases); ++i) {
    Ref<ICursor> cursor;
    EXPECT_TRUE(failed(squares->Search(cases[i].get(), VARIANT_TRUE, cursor.out()))) << i;
    EXPECT_FALSE(cursor);
    EXPECT_TRUE(failed(squares->DeleteSearchedRows(cases[i].get()))) << i;
  }
  // These SQLite functions would run an argument as code.
  for (const char16_t* call : {u"fts3_tokenizer('own', x'4141414141414141')", u"load_extension('libm.so.6', 'cos')"})
    EXPECT_TRUE(failed(squares->DeleteSearchedRows(where(std::u16string(call) + u" IS NOT 1").get())));
  EXPECT_EQ(count(squares), 10);
}

TEST_P(CursorTest, ALongClauseAppliesToEveryKindOfCall) {
  std::u16string clause = u"Name = 'b'";
  for (int i = 0; i < 900; ++i) clause += u" OR Size = -1";
  EXPECT_EQ(oidsOf(search(squares, where(clause))), (Oids{2, 7}));
  EXPECT_EQ(oidsOf(search(squares, among({1, 7}, clause.c_str()))), (Oids{7}));
  const auto sorted = among({1, 2, 7}, clause.c_str());
  check(query<IQueryFilterDefinition>(sorted)->put_PostfixClause(BString(u"ORDER BY Size DESC")));
  EXPECT_EQ(oidsOf(search(squares, sorted)), (Oids{7, 2}));
  const auto values = newBuffer(squares, {{}, {}, {}, 77});
  EXPECT_EQ(squares->UpdateSearchedRows(where(clause).get(), values.get()), S_OK) << lastError();
  EXPECT_EQ(oidsOf(search(squares, where(u"Size = 77"))), (Oids{2, 7}));
  EXPECT_EQ(squares->DeleteSearchedRows(where(clause).get()), S_OK) << lastError();
  EXPECT_EQ(count(squares), 8);
}

// --- Writing while a cursor is open --------------------------------------------------------------

Variant listOf(const std::vector<int32_t>& oids) {
  Variant list = makeArray(VT_I4, oids.size());
  std::ranges::copy(oids, elementsOf<int32_t>(list).begin());
  return list;
}

TEST_P(CursorTest, CursorsContinueAfterWrites) {
  const auto opened = [&](const Ref<IQueryFilter>& filter) {
    return [this, filter] { return search(squares, filter); };
  };
  const struct {
    std::function<Ref<ICursor>()> open;
    Oids rest;  // the rows after the first two, once row 4 is deleted
  } cases[] = {
      {opened({}), {3, 5, 6, 7, 8, 9, 10}},
      {opened(where(u"Size < 60")), {3, 5, 6}},
      {opened(ordered(u"", u"ORDER BY Size DESC")), {8, 7, 6, 5, 3, 2, 1}},
      {opened(ordered(u"", u"", 0, 5)), {3, 5}},
      {opened(among({1, 2, 4, 6})), {6}},
      {opened(lying(vornSpatialRelIntersects, envelope(0, 0, 50, 1))), {3, 5, 6}},
      {[&] {
         Ref<ICursor> rows;
         EXPECT_EQ(squares->GetRows(listOf({10, 9, 77, 4, 4, 7, 1}), VARIANT_TRUE, rows.out()), S_OK);
         return rows;
       },
       {7, 1}},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(i);
    const auto rows = cases[i].open();
    next(rows);
    next(rows);
    const auto transactions = query<ITransactions>(workspace);
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    ASSERT_EQ(squares->DeleteSearchedRows(where(u"OBJECTID = 4").get()), S_OK);
    insert(squares, {{}, polygon(square(0, 0, 100)), u"z", 1});
    EXPECT_EQ(oidsOf(rows), cases[i].rest);
    ASSERT_EQ(transactions->AbortTransaction(), S_OK);
    EXPECT_FALSE(next(rows));
    EXPECT_EQ(count(squares), 10);
  }
}

// SQLite can read these fields from the index alone, in its order.
TEST_P(CursorTest, ASearchOfIndexedFieldsContinuesAfterWrites) {
  ASSERT_EQ(execute(u"CREATE INDEX ByName ON Squares (Name)"), S_OK);
  const auto names = where(u"");
  ASSERT_EQ(names->put_SubFields(BString(u"OBJECTID, Name")), S_OK);
  const auto cursor = search(squares, names);
  Oids found;
  while (const auto row = next(cursor)) {
    found.push_back(oidOf(row));
    ASSERT_EQ(execute(u"UPDATE Squares SET Size = Size + 1"), S_OK);
  }
  EXPECT_EQ(found, (Oids{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
}

TEST_P(CursorTest, CursorsContinueAfterARollback) {
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  insert(squares, {{}, {}, u"new", 100});
  const auto all = search(squares), some = search(squares, where(u"Size > 0"));
  next(all);
  next(some);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(oidsOf(all), (Oids{2, 3, 4, 5, 6, 7, 8, 9, 10}));
  EXPECT_EQ(oidsOf(some), (Oids{3, 4, 5, 6, 7, 8, 9, 10}));
}

// The new row must not take the place of the deleted one, which a rollback returns.
TEST_P(CursorTest, ASearchForRowsWithoutObjectIdsReturnsNoOthersAfterARollback) {
  const auto marks = newTable(workspace, u"Marks", newFields({newField(u"N", vornFieldTypeInteger)}));
  for (const int32_t n : {1, 2, 3}) insert(marks, {n});
  const auto transactions = query<ITransactions>(workspace);
  const auto earlier = search(marks, where(u"N > 1"));
  next(earlier);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  ASSERT_EQ(marks->DeleteSearchedRows(where(u"N = 3").get()), S_OK);
  insert(marks, {30});
  const auto later = search(marks, where(u"N IN (1, 30)"));
  EXPECT_EQ(valueOf(next(later), 0).lVal, 1);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_FALSE(next(later));
  EXPECT_EQ(valueOf(next(earlier), 0).lVal, 3);
}

// Edit sessions update rows directly. In a transaction, that leaves the statements of some cursors open.
TEST_P(CursorTest, CursorsContinueDuringDirectUpdates) {
  constexpr int32_t kAdded = 1000;
  const auto updateDirectly = [&] {
    Ref<ICursor> rows;
    EXPECT_EQ(query<IStoredClassImpl>(squares)->UpdateSearch(nullptr, VARIANT_TRUE, rows.out()), S_OK);
    return rows;
  };
  const auto enlarge = [&](const Ref<ICursor>& rows, const Ref<IRow>& row) {
    setValue(row, 1, polygon(square(kAdded, 0, 5)));
    setValue(row, 3, valueOf(row, 3).lVal + kAdded);
    EXPECT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
  };
  ASSERT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
  struct {
    Ref<ICursor> rows;
    Oids expected;
  } open[] = {
      {search(squares), {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
      {search(squares, where(u"Size < 60")), {1, 2, 3, 4, 5, 6}},
      {search(squares, ordered(u"", u"ORDER BY Size DESC")), {10, 9, 8, 7, 6, 5, 4, 3, 2, 1}},
      {search(squares, lying(vornSpatialRelIntersects, envelope(0, 0, 50, 1))), {1, 2, 3, 4, 5, 6}},
  };
  for (const auto& each : open) EXPECT_EQ(oidOf(next(each.rows)), each.expected[0]);
  const auto updated = updateDirectly();
  enlarge(updated, next(updated));
  for (size_t i = 1; const auto row = next(updated); ++i) {
    enlarge(updated, row);
    if (i == 7) insert(squares, {{}, {}, u"new", 0});  // no open cursor returns this row
    for (const auto& [rows, expected] : open) {
      const auto read = next(rows);
      ASSERT_EQ(read != nullptr, i < expected.size());
      if (!read) continue;
      const int64_t id = expected[i];
      EXPECT_EQ(oidOf(read), id);
      EXPECT_EQ(valueOf(read, 3).lVal, 10 * (id - 1) + (id <= oidOf(row) ? kAdded : 0));
    }
  }
  for (const auto& each : open) EXPECT_FALSE(next(each.rows));
  EXPECT_EQ(count(squares, where(u"Size >= 1000")), 10);

  const auto rows = search(squares), again = updateDirectly();
  next(rows);
  enlarge(again, next(again));
  EXPECT_EQ(squares->AddField(newField(u"More", vornFieldTypeDouble).get()), S_OK) << lastError();
  EXPECT_EQ(oidOf(next(rows)), 2);
}

// In a transaction, updating its current row leaves the statement of a search open.
TEST_P(CursorTest, SearchesReturnEachRowOnceWhileTheirRowsChange) {
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(execute(u"CREATE INDEX SquaresBySize ON Squares (Size)"), S_OK) << lastError();
  const Ref<IQueryFilter> filters[] = {
      where(u"Size >= 0 AND Size < 60"),
      where(u"Size IN (0, 10, 20, 30, 40, 50)"),
      ordered(u"Size < 60", u"ORDER BY Size"),
      ordered(u"Size < 60", u"ORDER BY OBJECTID"),
      ordered(u"Size >= 0", u"ORDER BY Size", 0, 6),
      ordered(u"Size < 60", u"GROUP BY Size"),
      where(u"Size < 60 AND Size < (SELECT max(Other.Size) FROM Squares AS Other WHERE Other.OBJECTID <> "
            u"Squares.OBJECTID)"),
      lying(vornSpatialRelIntersects, envelope(0, 0, 50, 1)),
  };
  for (size_t i = 0; i < std::size(filters); ++i) {
    for (const int32_t change : {1, 25, 1000}) {
      SCOPED_TRACE(testing::Message() << i << ", " << change);
      ASSERT_EQ(transactions->StartTransaction(), S_OK);
      const auto rows = search(squares, filters[i]);
      Oids found;
      while (const auto row = next(rows)) {
        found.push_back(oidOf(row));
        setValue(row, 3, valueOf(row, 3).lVal + change);
        ASSERT_EQ(row->Store(), S_OK) << lastError();
        if (found.size() != 3) continue;
        const auto later = getRow(squares, 5);  // no longer matches, but has been found
        setValue(later, 3, 2000);
        ASSERT_EQ(later->Store(), S_OK) << lastError();
      }
      EXPECT_EQ(found, (Oids{1, 2, 3, 4, 5, 6}));
      ASSERT_EQ(transactions->AbortTransaction(), S_OK);
    }
  }
}

// Otherwise, taking jobs one by one from a queue would read the whole queue for each of them.
TEST_P(CursorTest, StoringAFoundRowDoesNotReadTheOthers) {
  const auto jobs =
      newTable(workspace, u"Jobs",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Done", vornFieldTypeInteger)}));
  ASSERT_EQ(
      execute(u"INSERT INTO Jobs (Done) WITH RECURSIVE number (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number "
              u"WHERE n < 100000) SELECT 0 FROM number"),
      S_OK);
  ASSERT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
  for (int i = 0; i < 3; ++i) {
    const auto open = search(jobs, where(u"Done = 0"));
    const auto job = next(open);
    const size_t before = mallinfo2().uordblks;
    setValue(job, 1, 1);
    ASSERT_EQ(job->Store(), S_OK) << lastError();
    if (i) {  // the first Store prepares its statements
      EXPECT_LT(mallinfo2().uordblks, before + 100'000);
    }
  }
}

TEST_P(CursorTest, AFirstPageAmongIdsTestsNoLaterRows) {
  const auto jobs = newTable(workspace, u"Jobs", newFields({newField(u"ID", vornFieldTypeOID)}));
  for (int i = 0; i < 4; ++i) insert(jobs, {{}});
  const auto page = [](int32_t size, const char16_t* order = u"") {
    auto filter = among({1, 2, 4}, u"abs(-9223372036854775804 - ID) > 0");  // overflows for the ID 4
    const auto definition = query<IQueryFilterDefinition3>(filter);
    EXPECT_EQ(definition->put_PostfixClause(BString(order)), S_OK);
    EXPECT_EQ(definition->SetOffsetAndLimit(0, size), S_OK);
    return filter;
  };
  for (const char16_t* order : {u"", u"ORDER BY ID", u"order by Jobs.[id] asc"}) {
    EXPECT_EQ(oidsOf(search(jobs, page(2, order))), (Oids{1, 2})) << toUtf8(order);
    EXPECT_EQ(count(jobs, page(2, order)), 2) << toUtf8(order);
  }
  EXPECT_EQ(oidsOf(search(jobs, page(-1, u"ORDER BY \"ID\" LIMIT 2"))), (Oids{1, 2}));
  int64_t number = 0;
  EXPECT_EQ(jobs->RowCount(page(3).get(), &number), error::InvalidSql);
  for (const char16_t* order : {u"ORDER BY ID DESC", u"ORDER BY ID % 2, ID"})  // the last row could come first
    EXPECT_EQ(jobs->RowCount(page(2, order).get(), &number), error::InvalidSql) << toUtf8(order);
}

// A search reads the spatial index in several batches.
TEST_P(CursorTest, AWideWindowFindsEachFeatureOnceWhileFeaturesChange) {
  constexpr int32_t kPoints = 6000;
  const auto points = query<ITable>(
      newFeatureClass(workspace, u"Points",
                      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                                 newField(u"Number", vornFieldTypeInteger)})));
  const auto writer = openInsert(points);
  for (int32_t i = 0; i < kPoints; ++i)
    ASSERT_EQ(writer->InsertRow(newBuffer(points, {{}, point(i * 7919 % kPoints, 0), i}).get(), nullptr), S_OK);
  ASSERT_EQ(writer->Flush(), S_OK) << lastError();
  const auto within = [](const char16_t* clause = u"") {
    return lying(vornSpatialRelIntersects, envelope(-1, -1, kPoints, 1), clause);
  };
  Oids all(kPoints);
  std::iota(all.begin(), all.end(), 1);

  EXPECT_EQ(sorted(oidsOf(search(points, within()))), all);
  const auto inOrder = within();
  ASSERT_EQ(query<IQueryFilterDefinition>(inOrder)->put_PostfixClause(BString(u"ORDER BY OBJECTID")), S_OK);
  EXPECT_EQ(oidsOf(search(points, inOrder)), all);
  for (const char16_t* clause : {u"Number = 5990", u"Number = '5990'", u"Number IN (5990, -5)"})
    EXPECT_EQ(oidsOf(search(points, within(clause))), Oids{5991}) << toUtf8(clause);

  // Pages keep their order although the spatial index changes.
  Oids paged;
  for (int32_t page = 0; page < kPoints; page += 1000) {
    const auto filter = within();
    ASSERT_EQ(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(page, 1000), S_OK);
    for (const int64_t oid : oidsOf(search(points, filter))) paged.push_back(oid);
    const auto moved = getRow(points, paged.back());
    setValue(moved, 1, point(page, 0));
    ASSERT_EQ(moved->Store(), S_OK) << lastError();
  }
  EXPECT_EQ(paged, all);

  // A page can be written although finding it does not take the whole window.
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  const auto firstPage = within();
  ASSERT_EQ(query<IQueryFilterDefinition3>(firstPage)->SetOffsetAndLimit(0, 10), S_OK);
  ASSERT_EQ(points->UpdateSearchedRows(firstPage.get(), newBuffer(points, {{}, point(-9, -9), {}}).get()), S_OK)
      << lastError();
  ASSERT_EQ(points->DeleteSearchedRows(firstPage.get()), S_OK) << lastError();
  EXPECT_EQ(count(points, within()), kPoints - 20);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);

  // The window holds more features than the set has ids.
  const Oids some(all.begin(), all.begin() + 5000);
  const auto amongSome = among(some, within(u"Number IN (SELECT Number FROM Points)"));
  EXPECT_EQ(count(points, amongSome), std::ssize(some));

  const auto change = [&](const Ref<IQueryFilter>& filter, const Oids& expected, size_t written) {
    for (const bool isInTransaction : {false, true}) {
      SCOPED_TRACE(written);
      if (isInTransaction) {
        ASSERT_EQ(transactions->StartTransaction(), S_OK);
      }
      const auto rows = search(points, filter, false);
      Oids found;
      while (const auto row = next(rows)) {
        found.push_back(oidOf(row));
        if (found.size() != written) continue;
        setValue(row, 1, point(5, 0));
        ASSERT_EQ(row->Store(), S_OK) << lastError();
        insert(points, {{}, point(5, 0), -1});
      }
      EXPECT_EQ(sorted(found), expected);
      if (isInTransaction) {
        ASSERT_EQ(transactions->AbortTransaction(), S_OK);
      } else {
        ASSERT_EQ(execute(u"DELETE FROM Points WHERE Number = -1"), S_OK) << lastError();
      }
    }
  };
  for (const size_t written : {1, 256, 257, 5000}) {
    change(within(), all, written);
    change(amongSome, some, written);
  }
}

// A caller that still holds a rolled-back row must not reach another row through its ObjectID.
TEST_P(CursorTest, ObjectIdsOfRolledBackRowsAreNotReused) {
  const auto transactions = query<ITransactions>(workspace);
  const auto edit = query<IWorkspaceEdit>(workspace);
  const auto elsewhere = openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Squares");
  const auto start = [&] { return transactions->StartTransaction(); };
  const auto abort = [&] { return transactions->AbortTransaction(); };
  const auto operate = [&] { return edit->StartEditing() | edit->StartEditOperation(); };
  const struct {
    std::function<HRESULT()> start, undo;
    Ref<ITable> next;  // the table that inserts after the rollback
  } cases[] = {
      {start, abort, squares},
      {start, abort, elsewhere},
      {operate, [&] { return edit->AbortEditOperation() | edit->StopEditing(VARIANT_TRUE); }, elsewhere},
      {operate, [&] { return edit->StopEditOperation() | edit->UndoEditOperation(); }, squares},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    ASSERT_EQ(each.start(), S_OK);
    const int64_t undone = insert(squares, {{}, {}, u"undone"});
    ASSERT_EQ(execute(u"INSERT INTO Squares (Name) VALUES ('undone too')"), S_OK);
    const auto rows = update(squares, where(u"Name LIKE 'undone%'"));
    next(rows);
    ASSERT_EQ(each.undo(), S_OK);
    EXPECT_GT(insert(each.next, {{}, {}, u"other"}), undone + 1);
    EXPECT_TRUE(failed(rows->DeleteRow()));
    EXPECT_FALSE(next(rows));
  }
  EXPECT_EQ(count(squares), 10 + std::ssize(cases));
}

TEST_P(CursorTest, ANewRowWithoutAnObjectIdIsNotMistakenForADeletedOne) {
  const auto lists = newTable(workspace, u"Lists", newFields({newField(u"List", vornFieldTypeInteger)}));
  for (const int32_t list : {1, 1, 1}) insert(lists, {list});
  const auto rows = update(lists, where(u"List = 1"));
  next(rows);
  ASSERT_EQ(execute(u"DELETE FROM Lists"), S_OK);
  for (const int32_t list : {2, 2, 2}) insert(lists, {list});
  EXPECT_EQ(rows->DeleteRow(), error::RowNotFound);
  EXPECT_FALSE(next(rows));
  EXPECT_EQ(count(lists), 3);
}

// Such rows have no rowid from which a cursor could resume.
TEST_P(CursorTest, ViewsAndTablesWithOtherKeysAreReadCompletely) {
  ASSERT_EQ(execute(u"CREATE VIEW Large AS SELECT Size FROM Squares WHERE Size >= 70"), S_OK);
  ASSERT_EQ(execute(u"CREATE TABLE Keyed (Size INTEGER PRIMARY KEY) WITHOUT ROWID"), S_OK);
  ASSERT_EQ(execute(u"CREATE TABLE Pairs (Size INTEGER, Other INTEGER, PRIMARY KEY (Size, Other))"), S_OK);
  ASSERT_EQ(execute(u"INSERT INTO Keyed SELECT Size FROM Large"), S_OK);
  ASSERT_EQ(execute(u"INSERT INTO Pairs SELECT Size, 1 FROM Large"), S_OK);
  for (const char16_t* name : {u"Large", u"Keyed", u"Pairs"}) {
    SCOPED_TRACE(toUtf8(name));
    const auto table = openTable(workspace, name);
    EXPECT_FALSE(ask(*table, &ITable::get_HasOID));
    for (const auto& filter : {Ref<IQueryFilter>(), where(u"Size > 0")}) {
      const auto rows = search(table, filter);
      ASSERT_TRUE(rows);
      std::vector<int32_t> sizes;
      while (const auto row = next(rows)) {
        sizes.push_back(valueOf(row, 0).lVal);
        insert(squares, {});
      }
      EXPECT_EQ(sizes, (std::vector{70, 80, 90}));
    }
  }
  Ref<ICursor> rows;
  EXPECT_EQ(openTable(workspace, u"Large")->Search(among({1}).get(), VARIANT_FALSE, rows.out()), error::NoOidField);
}

TEST_P(CursorTest, DeletingATableInvalidatesItsWriteCursors) {
  const auto objects = create<IObjectCursorImpl>(CLSID_ObjectCursor);
  ASSERT_EQ(objects->Setup(squares.get(), VARIANT_TRUE, nullptr), S_OK);
  const Ref<ICursor> updating[] = {update(squares), query<ICursor>(objects)};
  for (const auto& rows : updating) next(rows);
  const auto inserting = openInsert(squares);
  const auto buffer = newBuffer(squares, {});
  ASSERT_EQ(query<IDataset>(squares)->Delete(), S_OK);
  const auto other = newTable(workspace, u"Squares", fieldsOf(squares));
  insert(other, {});
  for (const auto& rows : updating) EXPECT_EQ(rows->DeleteRow(), error::CursorInvalidated);
  EXPECT_EQ(inserting->InsertRow(buffer.get(), nullptr), error::CursorInvalidated);
  EXPECT_EQ(count(other), 1);
}

TEST_P(CursorTest, DistinctResultsSurviveDeletingTheRows) {
  ASSERT_EQ(execute(u"DELETE FROM Squares WHERE Name IS NULL"), S_OK);
  std::vector<Ref<ICursor>> cursors;
  for (const auto& names : {where(u"", u"Name"), where(u"Size >= 0", u"Name")}) {
    ASSERT_EQ(query<IQueryFilterDefinition2>(names)->put_PrefixClause(BString(u"DISTINCT")), S_OK);
    EXPECT_EQ(view(valueOf(next(cursors.emplace_back(search(squares, names))), 2).bstrVal), u"a");
  }
  ASSERT_EQ(squares->DeleteSearchedRows(nullptr), S_OK);
  for (const auto& rows : cursors) {
    std::u16string found;
    while (const auto row = next(rows)) found += view(valueOf(row, 2).bstrVal);
    EXPECT_EQ(found, u"bcde");
  }
}

TEST_P(CursorTest, SchemaChangesInvalidateOnlyAffectedCursors) {
  const auto whole = search(squares), names = search(squares, where(u"", u"OBJECTID, Name"));
  next(whole);
  next(names);
  ASSERT_EQ(squares->AddField(newField(u"More", vornFieldTypeDouble).get()), S_OK);
  EXPECT_EQ(oidOf(next(whole)), 2);
  EXPECT_EQ(oidOf(next(names)), 2);

  Ref<IFields> fields;
  Ref<IField> size;
  ASSERT_EQ(squares->get_Fields(fields.out()), S_OK);
  ASSERT_EQ(fields->get_Field(3, size.out()), S_OK);
  ASSERT_EQ(squares->DeleteField(size.get()), S_OK);
  EXPECT_EQ(oidOf(next(names)), 3);
  Ref<IRow> row;
  EXPECT_EQ(whole->NextRow(row.out()), error::CursorInvalidated);

  // A new table with the same name does not revive the cursor.
  const auto copy = newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString)});
  ASSERT_EQ(query<IDataset>(squares)->Delete(), S_OK);
  const auto other = newTable(workspace, u"Squares", copy);
  for (int i = 0; i < 5; ++i) insert(other, {{}, u"other"});
  EXPECT_EQ(names->NextRow(row.out()), error::CursorInvalidated);
  EXPECT_EQ(names->NextRow(row.out()), error::CursorInvalidated);
  EXPECT_FALSE(row);
}

// --- Cursors that write ----------------------------------------------------------------------------

TEST_P(CursorTest, AnInsertCursorWritesFieldsThatAreAddedLater) {
  const Ref<ICursor> cursors[] = {openInsert(squares, false), openInsert(squares, true)};
  for (const auto& rows : cursors)
    ASSERT_EQ(rows->InsertRow(newBuffer(squares, {{}, {}, u"before"}).get(), nullptr), S_OK);
  ASSERT_EQ(squares->AddField(newField(u"More", vornFieldTypeDouble).get()), S_OK);
  for (const auto& rows : cursors)
    ASSERT_EQ(rows->InsertRow(newBuffer(squares, {{}, {}, u"after", {}, 12.5}).get(), nullptr), S_OK) << lastError();
  cursors[1]->Flush();
  EXPECT_EQ(count(squares, where(u"More = 12.5")), 2);
}

TEST_P(CursorTest, RowsAreUpdatedAndDeletedDuringAScan) {
  for (const auto& filter : {Ref<IQueryFilter>(), where(u"Size < 1000")}) {
    const auto rows = update(squares, filter);
    while (const auto row = next(rows)) {
      const Variant size(valueOf(row, 3).lVal + 1);
      ASSERT_EQ(row->put_Value(3, &size), S_OK);
      ASSERT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
      insert(squares, {{}, {}, u"copy", 2000});  // the open cursor does not return this row
    }
  }
  EXPECT_EQ(count(squares, where(u"Size % 10 = 2")), 10);
  EXPECT_EQ(count(squares, where(u"Size = 2000")), 20);

  const auto rows = update(squares, where(u"Name = 'copy'", u"Name"));
  while (next(rows)) ASSERT_EQ(rows->DeleteRow(), S_OK) << lastError();
  EXPECT_EQ(count(squares), 10);
  EXPECT_TRUE(failed(rows->DeleteRow()));
}

TEST_P(CursorTest, EachKindOfCursorRejectsUnsupportedMethods) {
  const auto reading = search(squares), inserting = openInsert(squares);
  const auto row = next(reading);
  Ref<IRow> none;
  EXPECT_EQ(reading->UpdateRow(row.get()), error::CursorOperationNotSupported);
  EXPECT_EQ(reading->DeleteRow(), error::CursorOperationNotSupported);
  EXPECT_EQ(reading->InsertRow(row.get(), nullptr), error::CursorOperationNotSupported);
  EXPECT_EQ(reading->Flush(), S_FALSE);
  EXPECT_EQ(inserting->NextRow(none.out()), error::CursorOperationNotSupported);
  EXPECT_EQ(inserting->UpdateRow(row.get()), error::CursorOperationNotSupported);
  EXPECT_EQ(inserting->DeleteRow(), error::CursorOperationNotSupported);
}

TEST_P(CursorTest, TablesWithoutObjectIdsAreWrittenToo) {
  const auto notes = newTable(workspace, u"Notes",
                              newFields({newField(u"A", vornFieldTypeInteger), newField(u"B", vornFieldTypeString)}));
  for (int32_t i = 0; i < 5; ++i) insert(notes, {i, u"old"});
  Ref<IRow> row;
  ASSERT_EQ(notes->CreateRow(row.out()), S_OK);
  const Variant five(int32_t{5}), changed(u"new");
  ASSERT_EQ(row->put_Value(0, &five), S_OK);
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(row->Store(), error::NoOidField);
  EXPECT_EQ(notes->GetRow(1, row.out()), error::NoOidField);

  const auto rows = update(notes, where(u"A > 2"));
  for (int i = 0; const auto each = next(rows); ++i) {
    if (i == 1) {
      EXPECT_EQ(rows->DeleteRow(), S_OK) << lastError();
      continue;
    }
    EXPECT_EQ(each->put_Value(1, &changed), S_OK);
    EXPECT_EQ(rows->UpdateRow(each.get()), S_OK) << lastError();
  }
  EXPECT_EQ(count(notes, where(u"B = 'old' AND A < 3")), 3);
  EXPECT_EQ(count(notes, where(u"B = 'new' AND A IN (3, 5)")), 2);
  EXPECT_EQ(count(notes), 5);
}

TEST_P(CursorTest, AnInsertCursorWithIdsKeepsTheGivenObjectIds) {
  Ref<ICursor> rows;
  ASSERT_EQ(query<IStoredClassImpl>(squares)->CreateInsertCursorWithIDs(VARIANT_TRUE, rows.out()), S_OK);
  const auto buffer = newBuffer(squares, {{}, {}, u"kept"});
  const int64_t far = int64_t{1} << 40;
  for (const int64_t oid : {int64_t{500}, far, int64_t{3}, int64_t{501}}) {
    ASSERT_EQ(query<IRowBufferImpl>(buffer)->PutOID64(oid), S_OK);
    Variant given;
    const HRESULT inserted = rows->InsertRow(buffer.get(), given.out());
    EXPECT_EQ(succeeded(inserted), oid != 3) << oid;  // row 3 already exists
    EXPECT_EQ(given.vt, oid == 3 ? VT_EMPTY : oid == far ? VT_I8 : VT_I4);
  }
  EXPECT_EQ(rows->Flush(), S_OK);
  EXPECT_EQ(rows->Flush(), S_FALSE);
  EXPECT_EQ(oidsOf(search(squares, where(u"Name = 'kept'"))), (Oids{500, 501, far}));
}

// --- Failures ----------------------------------------------------------------------------------------

TEST_P(CursorTest, AFullDiskLosesNothingThatWasStored) {
  const auto rows = openInsert(squares);
  const auto buffer = newBuffer(squares, {{}, {}, std::u16string(1000, u'x')});
  ASSERT_EQ(rows->InsertRow(buffer.get(), nullptr), S_OK);
  ASSERT_EQ(rows->Flush(), S_OK);
  Variant lost;
  {
    const FullDisk full(std::filesystem::file_size(folder.file() + "-wal") + 100'000);
    HRESULT inserted = rows->InsertRow(buffer.get(), lost.out());
    for (int i = 0; i < 10000 && succeeded(inserted); ++i) inserted = rows->InsertRow(buffer.get(), nullptr);
    const HRESULT flushed = rows->Flush();
    EXPECT_TRUE(failed(inserted) || failed(flushed));
    EXPECT_TRUE(failed(flushed)) << "Flush must report the loss of rows that were accepted earlier";
    EXPECT_EQ(count(squares), 11);
  }
  EXPECT_EQ(rows->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(rows->Flush(), S_OK) << lastError();
  EXPECT_EQ(count(squares), 12);
  EXPECT_EQ(count(squares, among({lost.lVal})), 0) << "ObjectIDs are not reused";
}

// SQLite may roll back all rows of the batch because of one for which there is not enough memory.
TEST_P(CursorTest, FlushReportsRowsThatWereLostForALackOfMemory) {
  const auto buffer = newBuffer(squares, {{}, polygon(square(0, 0, 1)), u"x"});
  int losses = 0;
  for (int allowed = 0; allowed < 60; ++allowed) {
    const auto rows = openInsert(squares);
    const int64_t before = count(squares);
    int accepted = 0;
    for (int i = 0; i < 20; ++i) {
      std::optional<FailingCalls> memory;
      if (i == 10) memory.emplace(Resource::ProcessMemory, allowed);
      accepted += rows->InsertRow(buffer.get(), nullptr) == S_OK;
    }
    const bool isFlushed = succeeded(rows->Flush());
    EXPECT_EQ(count(squares) - before, isFlushed ? accepted : 0) << allowed;
    losses += !isFlushed;
  }
  EXPECT_GT(losses, 0);
}

TEST_P(CursorTest, RunningOutOfMemoryLeavesNoExtraRows) {
  const auto buffer = newBuffer(squares, {{}, polygon(square(0, 0, 1)), u"once"});
  for (const bool buffered : {false, true}) {
    const auto rows = openInsert(squares, buffered);
    EXPECT_EQ(withFailingMemory([&] { return rows->InsertRow(buffer.get(), nullptr); }), S_OK);
  }
  EXPECT_EQ(count(squares, where(u"Name = 'once'")), 2);

  Ref<IRow> row;
  ASSERT_EQ(squares->CreateRow(row.out()), S_OK);
  const Variant name(u"stored");
  ASSERT_EQ(row->put_Value(2, &name), S_OK);
  EXPECT_EQ(withFailingMemory([&] { return row->Store(); }), S_OK);
  EXPECT_EQ(count(squares, where(u"Name = 'stored'")), 1);

  const auto all = search(squares, {}, false);
  const auto some = search(squares, where(u"Size < 50"));
  for (const auto& cursor : {all, some}) {
    next(cursor);
    insert(squares, {{}, {}, u"parks them"});
    EXPECT_EQ(withFailingMemory([&] {
                Ref<IRow> next;
                return cursor->NextRow(next.out());
              }),
              S_OK);
  }
}

TEST_P(CursorTest, ALongScanTakesNoMoreMemoryThanAShortOne) {
  constexpr int32_t kRows = 40000;
  const auto lines = newTable(workspace, u"Lines", newFields({newField(u"Text", vornFieldTypeString)}));
  const auto writer = openInsert(lines);
  const auto buffer = newBuffer(lines, {std::u16string(250, u'x')});
  for (int32_t i = 0; i < kRows; ++i) ASSERT_EQ(writer->InsertRow(buffer.get(), nullptr), S_OK);
  ASSERT_EQ(writer->Flush(), S_OK);

  for (const bool recycling : {true, false}) {
    const auto rows = search(lines, {}, recycling);
    size_t before = 0;
    for (int32_t i = 0; const auto row = next(rows); ++i)
      if (i == kRows / 2) before = mallinfo2().uordblks;  // SQLite's page cache is full by then
    EXPECT_LT(mallinfo2().uordblks, before + 100'000);
  }
}

INSTANTIATE_FOR_EACH_KIND(CursorTest);

}  // namespace
}  // namespace vorn
