// Restricting searches to given ObjectIDs.
#include "core/tables/cursor_util.h"

#include <vorn/errors.h>

#include "query/filters.h"
#include "storage/rows.h"

namespace vorn {

// The clauses are tested by the rows they select instead of by their text, so CreateIDWhereClause
// may change how it writes a condition as long as the same rows come back.
TEST(CursorUtilTest, RowsAreFoundByTheirIds) {
  const stored::Folder folder;
  const auto workspace = stored::newWorkspace(folder.file());
  const auto towns = stored::newTable(workspace, u"Towns",
                                      stored::newFields({stored::newField(u"TownID", vornFieldTypeOID),
                                                         stored::newField(u"Name", vornFieldTypeString, 20)}));
  const auto lists = stored::newTable(workspace, u"SelectedObjects",
                                      stored::newFields({stored::newField(u"SelectionID", vornFieldTypeInteger),
                                                         stored::newField(u"ObjectID", vornFieldTypeInteger)}));
  std::vector<int64_t> ids;
  for (const char16_t* name : {u"Aa", u"Bb", u"Cc", u"Dd"}) ids.push_back(stored::insert(towns, {Variant(), name}));
  // Selection 2 holds the first and third town, and selection 1 the fourth, so a clause that
  // ignored the selection number would return one row too many.
  for (const auto& [number, id] : {std::pair{1, ids[3]}, {2, ids[0]}, {2, ids[2]}})
    stored::insert(lists, {number, static_cast<int32_t>(id)});

  const auto found = [&](std::u16string_view clause, const char16_t* own = u"") {
    const auto filter = stored::where(own);
    EXPECT_EQ(CursorUtil::AddIDWhereClause(filter.get(), clause), S_OK);
    return stored::oidsOf(stored::search(towns, filter));
  };
  std::u16string clause;
  // No town has the ID 99. An ID without a row must simply find nothing instead of causing an
  // error.
  const int64_t wanted[] = {ids[1], ids[3], 99};
  EXPECT_EQ(CursorUtil::CreateIDWhereClause(towns.get(), wanted, clause), S_OK);
  EXPECT_EQ(found(clause), std::vector({ids[1], ids[3]}));
  // The filter's own clause allows Aa and Bb, the IDs allow Bb and Dd, so Bb remains. Without
  // parentheses AND would bind tighter than OR, and Aa would be found too.
  EXPECT_EQ(found(clause, u"Name = 'Aa' OR Name = 'Bb'"), std::vector({ids[1]}));
  EXPECT_EQ(CursorUtil::CreateIDWhereClause(towns.get(), lists.get(), u"ObjectID", u"SelectionID", 2, clause), S_OK);
  EXPECT_EQ(found(clause), std::vector({ids[0], ids[2]}));
  // The list table has integer fields but no OID field, so there is no column to restrict.
  EXPECT_EQ(CursorUtil::CreateIDWhereClause(lists.get(), wanted, clause), error::NoOidField);
}

TEST(CursorUtilTest, AnIdConditionIsCombinedWithTheWhereClause) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  EXPECT_EQ(CursorUtil::AddIDWhereClause(filter.get(), u"ID IN (1,2)"), S_OK);
  EXPECT_EQ(text(filter, &IQueryFilter::get_WhereClause), u"ID IN (1,2)");
  EXPECT_EQ(filter->put_WhereClause(BString(u"a = 1 OR b = 2")), S_OK);
  Ref<IQueryFilter> clone;
  // The condition is added to a clone, and the original must still show its own clause afterwards.
  EXPECT_EQ(CursorUtil::CloneFilter(filter.get(), clone), S_OK);
  EXPECT_EQ(CursorUtil::AddIDWhereClause(clone.get(), u"ID IN (1,2)"), S_OK);
  EXPECT_EQ(text(clone, &IQueryFilter::get_WhereClause), u"(a = 1 OR b = 2) AND (ID IN (1,2))");
  EXPECT_EQ(text(filter, &IQueryFilter::get_WhereClause), u"a = 1 OR b = 2");
  // The parentheses balance in number, but the first one closes something that was not opened.
  // Wrapped in another pair, the text would parse with a different meaning, so it is refused.
  EXPECT_EQ(filter->put_WhereClause(BString(u"a = 1) OR (b = 2")), S_OK);
  EXPECT_EQ(CursorUtil::AddIDWhereClause(filter.get(), u"ID IN (1,2)"), error::SqlWithComments);
}

TEST(CursorUtilTest, LongListsAreSplit) {
  MultiPartStringList list;
  EXPECT_TRUE(list.GetStringLists().empty());
  // A part holds 1000 entries: 1000 times three characters plus 999 commas make 3999. Entry 2001
  // therefore starts a third part.
  for (int i = 0; i < 2001; ++i) list.Add(u"'x'");
  ASSERT_EQ(list.GetStringLists().size(), 3u);
  EXPECT_EQ(list.GetStringLists()[1].size(), 3999u);
  EXPECT_EQ(list.GetStringLists()[2], u"'x'");
}

}  // namespace vorn
