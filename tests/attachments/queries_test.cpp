// The conditions and the paging of QueryAttachments.
#include "attachments/trees.h"

namespace vorn::stored::attached {
namespace {

// The ids of the attachments are not in the order of their parents.
struct Album : Trees {
  // Listed by parent, the names read a, b, c, d, e with the sizes 1 to 5, while the order of
  // adding is e, a, c, b, d. A result in the order of the ids would therefore show up as a
  // scrambled string.
  explicit Album(Keys keys) : Trees(keys) {
    // Must come before the first add, because keywords are dropped while the table has no field
    // for them.
    check(manager.maintenance->AddKeywordsAndExifInfoFields());
    manager.add(3, with(newFile(u"e", "55555", u"text/plain"), vornAttachmentKeywords, u"100%"));
    manager.add(1, with(newFile(u"a", "1"), vornAttachmentKeywords, u"Bark, root"));
    manager.add(2, with(newFile(u"c", "333", u"image/jpeg"), vornAttachmentKeywords, u"gärtner's leaf"));
    manager.add(1, newFile(u"b", "22", u"image/jpeg"));
    manager.add(2, with(newFile(u"d", "4444"), vornAttachmentKeywords, u"bark"));
  }

  // Returns the names in a row, or the error code.
  std::string outcomeOf(const Question& question) const {
    std::vector<Ref<IAttachmentInfo>> found;
    // An error becomes its decimal code, so that one table of cases can expect names as well as
    // failures.
    if (const HRESULT result = manager.query(question, found); failed(result)) return std::to_string(result);
    std::string names;
    for (const std::string& name : namesOf(found)) names += name;
    return names;
  }
  void expect(std::initializer_list<std::pair<Question, std::string>> cases) const {
    // The comma after the message raises the counter only once the message is built, so the first
    // case is number 0.
    for (int i = 0; const auto& [question, outcome] : cases)
      EXPECT_EQ(outcomeOf(question), outcome) << "case " << i, ++i;
  }
};

TEST(QueryAttachmentsTest, PagesAreOrderedByParentAndBounded) {
  for (const Keys keys : kAllKeys) {
    const Album album(keys);
    // A negative offset counts as 0, and a count of 0 sets no limit, so `most` alone cuts the
    // third case to "abc". The smaller of count and most wins: 50 and 2 give "ab". A negative
    // `most` gives an empty page. In the last case, offset plus count would overflow 32 bits if
    // they were simply added.
    album.expect({{{}, "abcde"},
                  {{.offset = 1, .count = 2}, "bc"},
                  {{.offset = -5, .count = 0, .most = 3}, "abc"},
                  {{.count = 50, .most = 2}, "ab"},
                  {{.offset = 5}, ""},
                  {{.most = -1}, ""},
                  {{.offset = 2, .count = INT32_MAX, .most = INT32_MAX}, "cde"}});
    // The first attachment of tree 2 is c, whose content "333" gives the size 3.
    const auto info = album.manager.query({.parents = {2}}).at(0);
    EXPECT_EQ(ask(*info, &IAttachmentInfo::get_ParentID), 2);
    EXPECT_EQ(ask(*info, &IAttachmentInfo::get_Size), 3);
    EXPECT_EQ(textOf(info, vornAttachmentKeywords), "gärtner's leaf");
  }
}

// Otherwise every page would take as long as reading all attachments.
TEST(QueryAttachmentsTest, AFirstPageTestsNoAttachmentsOfLaterParents) {
  for (const Keys keys : kAllKeys) {
    // For the id 1 the difference is -9223372036854775808, whose absolute value does not fit into
    // 64 bits. That id belongs to e, which was added first but is listed last.
    const BString failsForE = u"abs(-9223372036854775807 - AttachmentID) > 0";  // overflows for the id 1
    // Trees 1 and 2 fill the first two pages, so e is not tested. Without a count the query
    // reaches e and fails. The last case shows the opposite need: as long as the page is not full,
    // the search has to go on to the last parent.
    Album(keys).expect({{{.where = failsForE, .count = 2}, "ab"},
                        {{.where = failsForE, .offset = 1, .count = 1}, "b"},
                        {{.where = failsForE}, std::to_string(error::InvalidSql)},
                        {{.where = u"Name = 'e'", .count = 1}, "e"}});
  }
}

TEST(QueryAttachmentsTest, PagesAreCompleteIfMostParentsHaveNoAttachments) {
  const Trees trees(Keys::ObjectIds);
  // Adds the trees 4 to 5000 to the three that exist.
  trees.run(
      u"INSERT INTO Trees (Kind) WITH RECURSIVE number (n) AS (SELECT 4 UNION ALL SELECT n + 1 FROM number WHERE n < "
      u"5000) SELECT 'oak' FROM number");
  // Gives one attachment to each of the trees 3001 to 5000, that is 2000 in all. They are inserted
  // from the last tree to the first, so that the attachment ids run against the order of the
  // parents.
  trees.run(
      u"INSERT INTO Trees__ATTACH (ParentObjectID, ContentType, Name, Data, Size) "
      u"SELECT ID, 'text/plain', 'a', x'00', 1 FROM Trees WHERE ID > 3000 ORDER BY ID DESC");
  // The first 3000 trees yield nothing and must not shorten a page. Offset 1500 starts at tree
  // 4501, and offset 1999 leaves the single attachment of tree 5000.
  for (const int32_t offset : {0, 1500, 1999}) {
    const auto page = trees.manager.query({.offset = offset, .count = 10});
    ASSERT_EQ(std::ssize(page), std::min(10, 2000 - offset));
    for (int32_t i = offset; const auto& info : page) EXPECT_EQ(ask(*info, &IAttachmentInfo::get_ParentID), 3001 + i++);
  }
}

TEST(QueryAttachmentsTest, AnAttachmentIsListedOnceIfParentsShareAGlobalId) {
  const Trees trees(Keys::GlobalIds);
  // The copy has the same Uid as tree 1, so a plain join by Uid would match attachment a with two
  // parents. The repeated entry would take up a place in the page of three.
  trees.run(u"INSERT INTO Trees (Kind, Uid) SELECT Kind, Uid FROM Trees WHERE ID = 1");
  trees.manager.add(1, newFile(u"a"));
  trees.manager.add(3, newFile(u"b"));
  EXPECT_EQ(namesOf(trees.manager.query({.count = 3})), (Names{"a", "b"}));
}

TEST(QueryAttachmentsTest, EveryConditionNarrowsTheResult) {
  const Album album(Keys::GlobalIds);
  const auto all = album.manager.query({});
  // Takes the position in the listed order: 0 is a, and 4 is e.
  const auto idOf = [&](int i) { return ask(*all.at(i), &IAttachmentInfo::get_GlobalID).str(); };
  // Values within one list are alternatives, while different conditions must all hold: the parents
  // 1 and 2 combined with the global ids of 2 and 3 leave only tree 2. One size is a minimum, two
  // are a range that includes both ends. Keywords match parts of the text in either case, also
  // beyond ASCII. In the last case the parents leave a to d, the sizes a and c, and the content
  // type only a.
  album.expect(
      {{{.parents = {3, 1}}, "abe"},
       {{.parentGlobalIds = {album.globalIdOf(3), withoutBraces(album.globalIdOf(2))}}, "cde"},
       {{.parents = {1, 2}, .parentGlobalIds = {album.globalIdOf(2), album.globalIdOf(3)}}, "cd"},
       {{.parentWhere = u"Kind = 'elm' OR Kind = 'ash'"}, "cde"},
       {{.where = u"Name > 'c'"}, "de"},
       {{.contentTypes = {u"image/jpeg", u"text/plain"}}, "bce"},
       {{.sizes = u"4"}, "de"},
       {{.sizes = u" 2 , 3"}, "bc"},
       {{.keywords = u"BARK"}, "ad"},
       {{.keywords = u"root, GÄRTNER'S"}, "ac"},
       {{.globalIds = idOf(4) + u", " + withoutBraces(inLowerCase(idOf(0))).str()}, "ae"},
       {{.parents = {1, 2}, .contentTypes = {u"image/png"}, .where = u"Size = 1 OR Size = 3", .keywords = u"bark,leaf"},
        "a"}});

  const Album plain(Keys::ObjectIds);
  // The constructor of Album has added these fields, and the keyword condition is to meet a table
  // without them.
  check(plain.manager.maintenance->RemoveKeywordsAndExifInfoFields());
  plain.expect({{{.parentGlobalIds = {album.globalIdOf(1)}}, std::to_string(error::NoGlobalIdField)},
                {{.globalIds = idOf(0)}, std::to_string(error::NoGlobalIdField)},
                {{.keywords = u"bark"}, std::to_string(error::FieldNotFound)}});
}

TEST(QueryAttachmentsTest, HostileStringsCannotWidenTheResult) {
  const Album album(Keys::GlobalIds);
  const std::string escaping = std::to_string(error::SqlWithComments), invalid = std::to_string(E_INVALIDARG);
  // Pasted between parentheses, the first clause would become (1 = 1) OR (1 = 1) and cancel the
  // parent condition, so unbalanced clauses are refused. A balanced OR is allowed, but stays
  // within its own condition and finds only a and b. The wildcards % and _ are searched for
  // literally: only e has "100%" among its keywords. Sizes must be one or two numbers that are not
  // negative and fit the integer type.
  album.expect({{{.parents = {1}, .parentWhere = u"1 = 1) OR (1 = 1"}, escaping},
                {{.parentGlobalIds = {album.globalIdOf(1)}, .parentWhere = u"1 = 1) OR (1 = 1"}, escaping},
                {{.parents = {1}, .where = u"1 = 1) OR (1 = 1"}, escaping},
                {{.where = u"1 = 1 --", .sizes = u"9"}, escaping},
                {{.where = u"1 = 1; DROP TABLE Trees"}, escaping},
                {{.parents = {1}, .where = u"1 = 0 OR 1 = 1"}, "ab"},
                {{.contentTypes = {u"x') OR ('1'='1", u"' OR ''='"}}, ""},
                {{.keywords = u"')) >= 0 OR (('"}, ""},
                {{.keywords = u"%"}, "e"},
                {{.keywords = u"_"}, ""},
                {{.globalIds = u"x' OR '1'='1"}, ""},
                {{.sizes = u"9 OR 1"}, invalid},
                {{.sizes = u"1,2,3"}, invalid},
                {{.sizes = u"-1"}, invalid},
                {{.sizes = u"99999999999999999999"}, invalid}});
}

// The clauses come from the clients of a web service.
TEST(QueryAttachmentsTest, AnEndlessClauseIsStopped) {
  const Album album(Keys::GlobalIds);
  std::vector<Ref<IAttachmentInfo>> found;
  // UNION ALL keeps returning the row 1 without end, and max needs all rows before it can answer,
  // so the call can only return because it is interrupted.
  EXPECT_EQ(album.manager.query({.where = u"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) "
                                          "SELECT max(i) FROM n) > 0"},
                                found),
            E_ABORT);
}

}  // namespace
}  // namespace vorn::stored::attached
