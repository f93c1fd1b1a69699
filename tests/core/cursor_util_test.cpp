// Narrowing searches down to known ids.
#include "core/cursor_util.h"

#include "interfaces/errors.h"
#include "query/filters.h"

namespace vorn {

TEST(CursorUtilTest, AnIdConditionIsAddedToAFiltersOwn) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  EXPECT_EQ(CursorUtil::AddIDWhereClause(filter.get(), u"ID IN (1,2)"), S_OK);
  EXPECT_EQ(text(filter, &IQueryFilter::get_WhereClause), u"ID IN (1,2)");
  EXPECT_EQ(filter->put_WhereClause(BString(u"a = 1 OR b = 2")), S_OK);
  Ref<IQueryFilter> clone;
  EXPECT_EQ(CursorUtil::CloneFilter(filter.get(), clone), S_OK);
  EXPECT_EQ(CursorUtil::AddIDWhereClause(clone.get(), u"ID IN (1,2)"), S_OK);
  EXPECT_EQ(text(clone, &IQueryFilter::get_WhereClause), u"(a = 1 OR b = 2) AND (ID IN (1,2))");
  EXPECT_EQ(text(filter, &IQueryFilter::get_WhereClause), u"a = 1 OR b = 2");
  EXPECT_EQ(filter->put_WhereClause(BString(u"a = 1) OR (b = 2")), S_OK);
  EXPECT_EQ(CursorUtil::AddIDWhereClause(filter.get(), u"ID IN (1,2)"), error::SqlWithComments);
}

TEST(CursorUtilTest, LongListsComeInParts) {
  MultiPartStringList list;
  EXPECT_TRUE(list.GetStringLists().empty());
  for (int i = 0; i < 2001; ++i) list.Add(u"'x'");
  ASSERT_EQ(list.GetStringLists().size(), 3u);
  EXPECT_EQ(list.GetStringLists()[1].size(), 3999u);
  EXPECT_EQ(list.GetStringLists()[2], u"'x'");
}

}  // namespace vorn
