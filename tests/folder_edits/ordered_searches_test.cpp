/*
 * Checks that a search with an ORDER BY clause returns the same rows in the same order while edits
 * are pending as it does once they are saved. The main test fills a table with values of many
 * types, edits it, keeps the results of random searches, saves, and runs the same filters again on
 * the stored rows. The others cover distinct values, cursors that stay open while a transaction is
 * aborted or another client writes, and orders that are refused while edits are pending.
 */
#include <algorithm>
#include <random>

#include "folder_edits/folder_edits.h"
#include "support/field_values.h"

namespace vorn {
namespace {

using namespace stored;

struct Column {
  const char16_t* name;
  vornFieldType type;
  std::vector<Variant> values;
};

std::vector<Column> everyOrderedType() {
  const auto date = [](double days) { return Variant::ofDate(days); };
  // Several values sort differently under different rules. U+FF2F precedes U+1F333 by code point
  // but follows it by UTF-16 unit, as the latter starts with D83C. The date -1.75 is later than
  // -1.25, because the fraction counts forward from midnight: 18:00 against 06:00 on the same day.
  // The last Stamp has the earliest local time, 06:08:09, but is the latest instant, 17:08:09 UTC.
  return {
      {u"Small", vornFieldTypeSmallInteger, numbers<int16_t>(-7)},
      {u"Whole", vornFieldTypeInteger, numbers<int32_t>(-7)},
      {u"Big", vornFieldTypeBigInteger, numbers<int64_t>(-7)},
      {u"Rough", vornFieldTypeSingle, numbers<float>(52.524f)},
      {u"Fine", vornFieldTypeDouble, numbers<double>(52.524)},
      {u"Name",
       vornFieldTypeString,
       {Variant::null(), u"", u"oak", u"Oak", u"oaks", u"\u00E9rable", u"\u00C9rable", u"\uFF2F", u"\U0001F333"}},
      {u"Seen", vornFieldTypeDate, {Variant::null(), date(-1.75), date(-1.25), date(0), date(45000.5), date(3000000)}},
      {u"OnDay", vornFieldTypeDateOnly, {Variant::null(), date(-2), date(0), date(45000)}},
      {u"AtTime", vornFieldTypeTimeOnly, {Variant::null(), date(0), date(0.25), date(0.75)}},
      {u"Stamp",
       vornFieldTypeTimestampOffset,
       {Variant::null(), moment(u"2024-05-06T07:08:09+02:00"), moment(u"2024-05-06T07:08:09Z"),
        moment(u"2024-05-06T06:08:09-11:00")}},
      {u"Tag",
       vornFieldTypeGUID,
       {Variant::null(), u"{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}", u"{0cb01cb3-9f0b-11d0-bec7-00805f7c4268}"}},
  };
}

TEST(OrderedSearchesTest, ReturnRowsInTheOrderThatTheyHaveOnceTheEditsAreSaved) {
  std::mt19937 random(1);
  const auto pick = [&](size_t count) { return static_cast<int32_t>(random() % count); };
  const std::vector<Column> columns = everyOrderedType();
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  check(fields->AddField(newField(u"OBJECTID", vornFieldTypeOID).get()));
  for (const auto& [name, type, values] : columns)
    check(fields->AddField(newField(name, type, type == vornFieldTypeString ? 40 : 0).get()));
  const auto anyValue = [&](int32_t column) { return columns[column].values[pick(columns[column].values.size())]; };

  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto things = newTable(workspace, u"Things", fields);
  for (const char16_t* column : {u"Whole", u"Name", u"Seen"})
    check(
        workspace->ExecuteSQL(BString(u"CREATE INDEX By" + std::u16string(column) + u" ON Things (" + column + u")")));
  const auto add = [&] {
    // The first value is left unset for OBJECTID, so columns[i] is field i + 1 of the table, here
    // and in setValue below.
    std::vector<Variant> values(1);
    for (size_t i = 0; i < columns.size(); ++i) values.push_back(anyValue(static_cast<int32_t>(i)));
    insert(things, values);
  };
  for (int i = 0; i < 150; ++i) add();
  check(editOf(workspace)->StartEditing());
  // Steps of one to four ids leave many stored rows untouched, so results mix stored and edited
  // rows. A deleted row is replaced by a new one, which keeps the total at 150.
  for (int64_t id = 1; id < 150; id += 1 + pick(4)) {
    const auto row = getRow(things, id);
    if (pick(5) == 0) {
      check(row->Delete());
      add();
      continue;
    }
    for (int i = 0; i < 4; ++i) {
      const int32_t column = pick(columns.size());
      setValue(row, column + 1, anyValue(column));
    }
    ASSERT_EQ(row->Store(), S_OK) << lastError();
  }

  struct Search {
    Ref<IQueryFilter> filter;
    std::u16string orderOfEqualRows;
    Oids found;
  };
  std::vector<Search> searches;
  for (int i = 0; i < 300; ++i) {
    std::u16string order, direction;
    for (int keys = pick(4); keys > 0; --keys) {
      constexpr const char16_t* kCollations[] = {u"", u"", u" COLLATE NOCASE", u" collate case"};
      constexpr const char16_t* kDirections[] = {u"", u" ASC", u" desc"};
      direction = kDirections[pick(3)];
      order += (order.empty() ? u"ORDER BY " : u", ") + std::u16string(columns[pick(columns.size())].name) +
               kCollations[pick(4)] + direction;
    }
    // A search without keys always asks for a page, and its rows are expected by OBJECTID.
    const bool isPage = order.empty() || pick(2);
    const auto filter = ordered(pick(2) ? u"" : u"Whole > 0 OR Name = 'oak'", order.c_str(), isPage ? pick(150) : -1,
                                isPage ? pick(40) : -1);
    // Tag alone leaves out OBJECTID and often the columns of the order, yet the search must still
    // sort by them.
    if (pick(2)) check(filter->put_SubFields(BString(u"Tag")));
    // Rows that are equal in all keys are expected by OBJECTID, in the direction of the last key:
    // "ORDER BY Name, Whole desc" is later completed with ", OBJECTID desc".
    searches.push_back({filter, (order.empty() ? u"ORDER BY OBJECTID" : u", OBJECTID") + direction,
                        oidsOf(search(things, filter, pick(2)))});
    EXPECT_EQ(count(things, filter), std::ssize(searches.back().found));
  }
  ASSERT_EQ(editOf(workspace)->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  for (const auto& [filter, orderOfEqualRows, found] : searches) {
    const auto definition = query<IQueryFilterDefinition>(filter);
    const std::u16string order = ask(*definition, &IQueryFilterDefinition::get_PostfixClause).str();
    // The added key leaves no ties, so the stored rows have just one right order to compare with.
    check(definition->put_PostfixClause(BString(order + orderOfEqualRows)));
    check(filter->put_SubFields(nullptr));
    EXPECT_EQ(found, oidsOf(search(things, filter))) << toUtf8(order);
  }
}

TEST(OrderedSearchesTest, SortDistinctValues) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = plantTrees(workspace, 6);
  check(editOf(workspace)->StartEditing());
  // Rows 2 and 5 now share a height, so the six rows hold at most five distinct values.
  setHeights(trees, among({2, 5}), 199);
  setHeights(trees, among({3}), -1);
  const auto filter = ordered(u"", u"ORDER BY Height DESC");
  check(filter->put_SubFields(BString(u"Height")));
  check(query<IQueryFilterDefinition2>(filter)->put_PrefixClause(BString(u"DISTINCT")));
  const auto read = [&](int32_t offset, int32_t limit) {
    check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(offset, limit));
    std::vector<int32_t> heights;
    const auto found = search(trees, filter);
    for (Ref<IRow> row; fetchRow(*found, row);) heights.push_back(valueOf(row, kHeight).lVal);
    return heights;
  };
  // An offset of 3 leaves at most two values, so the last page runs short of its limit of 9.
  const auto all = read(-1, -1), first = read(0, 1), last = read(3, 9);
  ASSERT_EQ(editOf(workspace)->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(all, read(-1, -1));
  EXPECT_EQ(first, read(0, 1));
  EXPECT_EQ(last, read(3, 9));
}

// The cursor has read the edited row ahead, because it merges two searches.
TEST(OrderedSearchesTest, ReturnNoValueThatWasRolledBack) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = plantTrees(workspace, 3);
  check(editOf(workspace)->StartEditing());
  setHeights(trees, among({2}), 33);
  const auto found = search(trees, ordered(u"", u"ORDER BY OBJECTID"), false);
  check(query<ITransactions>(workspace)->StartTransaction());
  setHeights(trees, among({2}), 99);
  // Fetching row 1 inside the transaction also reads row 2, which holds 99 at that moment. After
  // the abort the cursor must return 33, the edit made before the transaction.
  EXPECT_EQ(oidOf(next(found)), 1);
  check(query<ITransactions>(workspace)->AbortTransaction());
  EXPECT_EQ(valueOf(next(found), kHeight).lVal, 33);
}

// While the cursor returns an edited row, it has already read the stored row behind it.
TEST(OrderedSearchesTest, ReturnNoRowAsItWasBeforeAnotherClientChangedIt) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = plantTrees(workspace, 4);
  check(editOf(workspace)->StartEditing());
  setHeights(trees, among({1, 3}), 33);
  const auto found = search(trees, ordered(u"", u"ORDER BY OBJECTID"));
  const auto elsewhere = openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Trees");
  EXPECT_EQ(oidOf(next(found)), 1);
  // Row 2 has been read but not yet returned, and must now be skipped. Row 4 is in the same
  // position below, and must come back with its new height.
  deleteRows(elsewhere, among({2}));
  EXPECT_EQ(oidOf(next(found)), 3);
  setHeights(elsewhere, among({4}), 99);
  EXPECT_EQ(valueOf(next(found), kHeight).lVal, 99);
  EXPECT_EQ(next(found), nullptr);
}

TEST(OrderedSearchesTest, RefuseOrdersThatPendingEditsCannotFollow) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = plantTrees(workspace, 3);
  check(trees->AddField(newField(u"Planted", vornFieldTypeTimestampOffset).get()));
  check(editOf(workspace)->StartEditing());
  // Without pending edits the orders in the list work; one edited row is enough for them to be
  // refused. An unknown column or an incomplete clause fails in both passes.
  for (const bool isEdited : {false, true}) {
    if (isEdited) setHeights(trees, among({1}), 9);
    EXPECT_EQ(trees->Search(ordered(u"", u"ORDER BY Heigth").get(), VARIANT_TRUE, Ref<ICursor>().out()),
              error::ColumnNotFound);
    EXPECT_EQ(trees->Search(ordered(u"", u"ORDER").get(), VARIANT_TRUE, Ref<ICursor>().out()), error::InvalidSql);
    for (const char16_t* order : {u"-Trees.Height", u"Species COLLATE RTRIM", u"Height DESC NULLS LAST", u"4", u"Shape",
                                  u"lower(Species)", u"Planted"}) {
      const auto filter = ordered(u"", (u"ORDER BY Species, " + std::u16string(order)).c_str());
      // This offset is what rules out Planted: the first test orders edited rows by a column of
      // the same type without one.
      check(query<IQueryFilter3>(filter)->putref_OutputTimeOffset(create<ITimeOffset>(CLSID_TimeOffset).get()));
      EXPECT_EQ(trees->Search(filter.get(), VARIANT_TRUE, Ref<ICursor>().out()), isEdited ? error::NotSupported : S_OK)
          << toUtf8(order);
      // Any message contains the empty string, so the text is only really checked in the pass with
      // edits.
      EXPECT_THAT(lastError(), testing::HasSubstr(isEdited ? "cannot be ordered by " + toUtf8(order) : ""));
    }
  }
}

}  // namespace
}  // namespace vorn
