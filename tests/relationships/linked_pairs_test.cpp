// Classes with a relationship table must find what a plain SQL join finds, for every type of key.
#include <fmt/format.h>

#include <random>
#include <set>

#include <vorn/time_values.h>

#include "platform/system/locale.h"
#include "relationships/plain_sql.h"

namespace vorn::stored {
namespace {

// Links rows of two classes at random through a relationship table, then requires pair
// enumeration, set lookup and single-object lookup to return what a direct SQL join returns.
// keyNumbered supplies the keys, newEnd fills a class with them, and expectJoin compares the
// answers from either end. The whole run repeats for each key type. The join works from the
// database file, so the links are committed before it runs.
constexpr int kObjects = 230, kLinks = 500;  // too many objects for the key list of one search

// Different numbers give different keys, which are as alike and as awkward to write in SQL as the type allows.
Variant keyNumbered(vornFieldType type, int number) {
  switch (type) {
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
      return number - 100;
    case vornFieldTypeBigInteger:
      // Doubles near 2^60 are 256 apart, so keys that passed through a double would collapse into
      // two values.
      return (int64_t{1} << 60) + number;
    case vornFieldTypeSingle:
      return 0.1f * static_cast<float>(number);
    case vornFieldTypeDouble:
      // 2^-56 is the gap between doubles at 0.1, so successive numbers give adjacent values that
      // need 17 digits in text.
      return 0.1 + number * 0x1p-56;
    case vornFieldTypeString:
      // Numbers 2 and 3 both end in ä1 and differ only in the case of the first letter, so a
      // comparison that ignores case would join too much.
      return toUtf16(fmt::format("{}'); --\"ä{}", number % 2 ? 'o' : 'O', number / 2));
    case vornFieldTypeDate:
      return Variant::ofDate(45000.5 + number / 86'400'000.0);
    case vornFieldTypeDateOnly:
      return Variant::ofDate(45000 + number);
    case vornFieldTypeTimeOnly:
      return Variant::ofDate(number / 86'400.0);
    case vornFieldTypeGUID:
      return toUtf16(fmt::format("{{abcdef00-0000-4000-a000-{:012x}}}", number));
    case vornFieldTypeTimestampOffset: {
      const auto timestamp = create<ITimestampOffset>(CLSID_TimestampOffset);
      check(timestamp->put_Text(
          BString(toUtf16(fmt::format("2024-05-06T07:{:02}:{:02}+02:00", number / 60, number % 60)))));
      return timestamp;
    }
    default:
      return {};  // the table assigns it
  }
}

class LinkedPairsTest : public testing::TestWithParam<vornFieldType> {
 protected:
  // German writes a decimal comma, so a key formatted with the user's locale would put 0,1 into
  // the SQL.
  LinkedPairsTest() { setUserLocale("de_DE"); }
  ~LinkedPairsTest() override { setUserLocale(""); }

  // Some keys are null, and some are shared by several rows.
  Ref<ITable> newEnd(const char16_t* name) {
    // Both layouts have two fields, so one insert below serves both. With an OID key the table
    // assigns Code, and the empty second value goes to Unused.
    const auto fields =
        GetParam() == vornFieldTypeOID
            ? newFields({newField(u"Code", vornFieldTypeOID), newField(u"Unused", vornFieldTypeInteger)})
            : newFields({newField(u"ID", vornFieldTypeOID), newField(u"Code", GetParam())});
    const auto table = newTable(workspace_, name, fields);
    // Row i = 20 gets a null key. Row i = 30 gets 30 / 2 + 1 = 16, the key that row i = 16 already
    // has.
    for (int i = 0; i < kObjects; ++i)
      insert(table, {{}, i % 20 ? keyNumbered(GetParam(), i % 30 ? i : i / 2 + 1) : Variant()});
    return table;
  }

  IdPairs joinedInSql(const char* columns) {
    const std::string sql =
        fmt::format("SELECT {} FROM A JOIN Links ON A.Code = ToA JOIN B ON B.Code = ToB ORDER BY 1, 2", columns);
    return selectPairs(folder_.file(), sql);
  }

  void expectJoin(const Ref<IRelationshipClass>& links, const Ref<ITable>& from, const IdPairs& expected) {
    const auto all = setOf(rowsOf(from));
    Ref<IRelClassEnumRowPairs> pairs;
    ASSERT_EQ(links->EnumRelatedPairs(all.get(), pairs.out()), S_OK) << lastError();
    EXPECT_EQ(sorted(idPairsOf(pairs)), expected);

    // The join may list a pair twice, but an object set holds each object once, so duplicates are
    // dropped here.
    std::map<int64_t, std::set<int64_t>> relatedTo;
    std::set<int64_t> relatedToAny;
    for (const auto& [source, related] : expected) relatedTo[source].insert(related), relatedToAny.insert(related);
    Ref<ISet> found;
    ASSERT_EQ(links->GetObjectsRelatedToObjectSet(all.get(), found.out()), S_OK) << lastError();
    EXPECT_EQ(sortedIds(found), Oids(relatedToAny.begin(), relatedToAny.end()));
    // Ids 1, 21, 41 and so on hold the null keys of the numbered types; relatedTo[id] is then an
    // empty set, so nothing may be found.
    for (int64_t id = 1; id <= kObjects; id += 10)
      EXPECT_EQ(relatedIds(links, objectAt(from, id)), Oids(relatedTo[id].begin(), relatedTo[id].end())) << id;
  }

  Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
};

TEST_P(LinkedPairsTest, BothDirectionsEqualTheJoin) {
  ASSERT_EQ(query<ITransactions>(workspace_)->StartTransaction(), S_OK);
  const auto a = newEnd(u"A"), b = newEnd(u"B");
  // Either choice needs a link table: one for its cardinality, the other because it is attributed.
  const bool isManyToMany = GetParam() % 2;
  const auto links =
      newRelation(workspace_, {.name = u"Links",
                               .originClass = u"A",
                               .destinationClass = u"B",
                               .cardinality = isManyToMany ? vornRelCardinalityManyToMany : vornRelCardinalityOneToMany,
                               .isAttributed = !isManyToMany,
                               .originPrimaryKey = u"Code",
                               .destinationPrimaryKey = u"Code",
                               .originForeignKey = u"ToA",
                               .destinationForeignKey = u"ToB"});
  ASSERT_TRUE(links);
  // The fixed seed repeats the same links for a type on every run.
  std::mt19937 random(GetParam());
  const int32_t code = indexOf(a, u"Code");
  for (int i = 0; i < kLinks; ++i) {
    const auto origin = objectAt(a, 1 + random() % kObjects), destination = objectAt(b, 1 + random() % kObjects);
    const bool lacksKey = valueOf(origin, code).isNull() || valueOf(destination, code).isNull();
    ASSERT_EQ(links->CreateRelationship(origin.get(), destination.get(), nullptr),
              lacksKey ? error::InvalidForeignKey : S_OK)
        << lastError();
  }
  // These link rows keep ToA but lose ToB, so they must vanish from the results of both
  // directions.
  ASSERT_EQ(runSql(workspace_, u"UPDATE Links SET ToB = NULL WHERE RID % 50 = 0"), S_OK);
  ASSERT_EQ(query<ITransactions>(workspace_)->CommitTransaction(), S_OK);

  const IdPairs forward = joinedInSql("A.rowid, B.rowid");
  // Guards against a comparison of nearly empty results: 500 * 3 / 4 = 375 pairs must be exceeded.
  ASSERT_GT(forward.size(), kLinks * 3u / 4);
  expectJoin(links, a, forward);
  expectJoin(links, b, joinedInSql("B.rowid, A.rowid"));
}

// A type added here needs a case in keyNumbered unless the table assigns its values; otherwise its
// keys stay empty and no link can be made.
INSTANTIATE_TEST_SUITE_P(KeyTypes, LinkedPairsTest,
                         testing::Values(vornFieldTypeOID, vornFieldTypeSmallInteger, vornFieldTypeInteger,
                                         vornFieldTypeBigInteger, vornFieldTypeSingle, vornFieldTypeDouble,
                                         vornFieldTypeString, vornFieldTypeDate, vornFieldTypeDateOnly,
                                         vornFieldTypeTimeOnly, vornFieldTypeTimestampOffset, vornFieldTypeGUID,
                                         vornFieldTypeGlobalID));

}  // namespace
}  // namespace vorn::stored
