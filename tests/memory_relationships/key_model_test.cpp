// Every way of following a relationship class gives what a join in plain SQL gives, for every type of key.
#include <fmt/format.h>

#include <random>
#include <set>

#include <vorn/time_values.h>

#include "core/sql/sql_values.h"
#include "memory_relationships/parks.h"
#include "platform/system/locale.h"
#include "relationships/plain_sql.h"

namespace vorn::stored {
namespace {

// Each function returns the n-th of a few hundred keys. Some neighbours differ so little that rounding or formatting
// would make them equal.
Variant smallKey(int n) { return static_cast<int16_t>(n - 100); }
Variant integerKey(int n) { return n - 100; }
// Odd n count down from the largest value and even n up from the smallest: 1 and 3 give INT64_MAX
// and INT64_MAX - 1. As doubles, all the odd ones would round to 2^63.
Variant bigKey(int n) { return n % 2 ? INT64_MAX - n / 2 : INT64_MIN + n / 2; }
// An odd n gives the next float above the key of n - 1, so 2 and 3 differ in the last bit only.
Variant singleKey(int n) { return n % 2 ? std::nextafter(0.1f * (n - 1), 1e9f) : 0.1f * n; }
// Each even n shares its base with n + 1, which gets the next double above it. Half of the bases
// are tenths, the others powers with alternating signs, from about 4e-14 to 5e23 for n below 330.
Variant doubleKey(int n) {
  const double base = n % 8 < 4 ? 0.1 * (n / 2) : std::pow(-1.7, n / 2 - 60);
  return n % 2 ? std::nextafter(base, 1e300) : base;
}
// Two of three keys are the exact value of a single. The rest are computed in double precision: n
// = 3 gives about 0.3, which no single equals, so rounding the double to compare it would be
// wrong.
Variant singleAsDouble(int n) { return n % 3 ? double{singleKey(n).fltVal} : 0.1 * n; }
// Keys of the same parity lie one millisecond apart, as n / 2 is a whole number of milliseconds.
// In a negative date the fraction still counts forward from midnight, so -3000.25 means 6:00.
Variant dateKey(int n) { return Variant::ofDate((n % 2 ? 45000.5 : -3000.25) + n / 2 / 86'400'000.0); }
Variant dayKey(int n) { return Variant::ofDate(45000 + n); }
// Steps of 61 seconds change the minutes and the seconds: n = 1 is 00:01:01.
Variant timeKey(int n) { return Variant::ofDate(n * 61 / 86'400.0); }
Variant guidKey(int n) { return toUtf16(fmt::format("{{{:08X}-ABCD-4EF0-8000-00000000000A}}", n)); }
// n = 0 and n = 1 show the same clock time and differ only in their offset.
Variant timestampKey(int n) {
  const auto timestamp = create<ITimestampOffset>(CLSID_TimestampOffset);
  const std::string text = fmt::format("2024-05-06T07:08:09.{:03}+0{}:00", n / 2, n % 2);
  EXPECT_EQ(timestamp->put_Text(BString(toUtf16(text))), S_OK);
  return timestamp;
}
Variant stringKey(int n) {
  using namespace std::literals;
  // The texts with a null character need the s suffix. Without it they would end at the null, and
  // both would be "a".
  static const std::u16string kTexts[] = {u"",
                                          u" ",
                                          u"ab",
                                          u"AB",
                                          u"ab ",
                                          u"O'Brien",
                                          u"O''Brien",
                                          u"'",
                                          u"\"",
                                          u"%",
                                          u"\\",
                                          u"?1",
                                          u"a\0b"s,
                                          u"a\0c"s,
                                          u"Straße",
                                          u"STRASSE",
                                          u"\U0001F333",
                                          u"1.0",
                                          u"1",
                                          u"NULL",
                                          u"Code",
                                          u"x' OR '1'='1",
                                          u"') OR (1=1) --",
                                          u"'; DROP TABLE Trees; --",
                                          u"/*",
                                          u"Shape.area"};
  constexpr int kCount = std::size(kTexts);
  // Later keys get a number in front: n = 28 gives "1ab". Keys may repeat, as n = 18 and n = 26
  // both give "1".
  return n < kCount ? kTexts[n] : toUtf16(std::to_string(n / kCount)) + kTexts[n % kCount];
}
// The same number comes in several spellings: n = 102 gives "0002" and n = 103 gives " 3.0 ". But
// n = 100 gives "0 OR 1=1", which must neither count as 0 nor act as SQL.
Variant integerAsString(int n) {
  constexpr const char* kForms[] = {"{} OR 1=1", "{}", "{:04}", " {}.0 ", "{}"};
  return toUtf16(fmt::format(fmt::runtime(kForms[n % 5]), n - 100));
}
// Every third text has lower-case letters in places, which is why its case compares with NOCASE.
Variant guidAsString(int n) {
  const std::string text = toUtf8(view(guidKey(n).bstrVal));
  return toUtf16(n % 3 ? text : "{" + fmt::format("{:08x}-abcd-4EF0-8000-00000000000a", n) + "}");
}
Variant dayAsString(int n) { return toUtf16(sqlDate(dayKey(n).date, vornFieldTypeDateOnly)); }
// Odd n fall on noon, so they equal no key that is a whole day.
Variant halfDayKey(int n) { return Variant::ofDate(45000 + n / 2.0); }
Variant tenthKey(int n) { return n / 10.0; }
Variant tenthAsString(int n) { return toUtf16(fmt::to_string(n / 10.0)); }
Variant halfDayAsString(int n) {
  const std::string text = sqlDate(halfDayKey(n).date);
  return toUtf16(n % 4 ? text : text.substr(0, 10));  // without the time at midnight
}
Variant tenthSingle(int n) { return static_cast<float>(n / 10.0); }
// Every third text spells out the single's exact value: n = 3 gives 0.30000001192092896, the
// others the short form such as 0.1. The SQL for this case allows a difference of 0.001, far less
// than the 0.1 between keys.
Variant singleAsString(int n) {
  const float single = tenthSingle(n).fltVal;
  return toUtf16(n % 3 ? fmt::to_string(single) : fmt::format("{:.17g}", double{single}));
}

struct KeyColumn {
  vornFieldType type;
  Variant (*key)(int);
};
// A case that names one column uses it for both tables. In the equality, p is the origin, t the
// destination, and {} takes the name of the origin's key field.
struct KeyCase {
  const char* name;
  KeyColumn origin, destination = origin;
  const char* equality = "p.{} = t.Code";  // in SQL
};
// The column type and the function are independent: SmallIntegerAndDouble puts whole numbers into
// a double column. With ObjectIdAndInteger, the origin is related by its OBJECTID, and its Code
// values play no part.
const KeyCase kKeyCases[] = {
    {"SmallInteger", {vornFieldTypeSmallInteger, smallKey}},
    {"Integer", {vornFieldTypeInteger, integerKey}},
    {"BigInteger", {vornFieldTypeBigInteger, bigKey}},
    {"Single", {vornFieldTypeSingle, singleKey}},
    {"Double", {vornFieldTypeDouble, doubleKey}},
    {"String", {vornFieldTypeString, stringKey}},
    {"Date", {vornFieldTypeDate, dateKey}},
    {"DateOnly", {vornFieldTypeDateOnly, dayKey}},
    {"TimeOnly", {vornFieldTypeTimeOnly, timeKey}},
    {"TimestampOffset", {vornFieldTypeTimestampOffset, timestampKey}},
    {"Guid", {vornFieldTypeGUID, guidKey}},
    {"ObjectIdAndInteger", {vornFieldTypeOID, integerKey}, {vornFieldTypeInteger, integerKey}},
    {"SmallIntegerAndDouble", {vornFieldTypeSmallInteger, smallKey}, {vornFieldTypeDouble, integerKey}},
    {"SingleAndDouble", {vornFieldTypeSingle, singleKey}, {vornFieldTypeDouble, singleAsDouble}},
};
// A stored class refuses such keys.
const KeyCase kMixedKeyCases[] = {
    {"StringAndInteger", {vornFieldTypeString, integerAsString}, {vornFieldTypeInteger, integerKey}},
    {"StringAndDouble", {vornFieldTypeString, tenthAsString}, {vornFieldTypeDouble, tenthKey}},
    {"StringAndGuid",
     {vornFieldTypeString, guidAsString},
     {vornFieldTypeGUID, guidKey},
     "p.{} = t.Code COLLATE NOCASE"},
    {"StringAndDateOnly", {vornFieldTypeString, dayAsString}, {vornFieldTypeDateOnly, dayKey}},
    {"StringAndSingle",
     {vornFieldTypeString, singleAsString},
     {vornFieldTypeSingle, tenthSingle},
     "abs(p.{} - t.Code) < 0.001"},
    {"StringAndDate",
     {vornFieldTypeString, halfDayAsString},
     {vornFieldTypeDate, halfDayKey},
     "julianday(p.{}) = julianday(t.Code)"},
    {"DateAndDateOnly",
     {vornFieldTypeDate, halfDayKey},
     {vornFieldTypeDateOnly, dayKey},
     "julianday(p.{}) = julianday(t.Code)"},
};

struct ClassKind {
  const char* name;
  Ref<IRelationshipClass> (*make)(const Ref<ITable>& origin, const char16_t* originKey, const Ref<ITable>& destination);
};
// Adapts the order of the arguments to that of relateInWorkspace, so both fit ClassKind.
Ref<IRelationshipClass> inMemory(const Ref<ITable>& origin, const char16_t* key, const Ref<ITable>& destination) {
  return relate(origin, destination, key);
}
const ClassKind kInMemory{"Memory", inMemory}, kStored{"Stored", relateInWorkspace};

class RelationKeyModel : public testing::TestWithParam<std::tuple<ClassKind, KeyCase>> {
 protected:
  // German writes a decimal comma, so a key formatted by the user's locale would break the SQL or
  // match nothing.
  RelationKeyModel() { setUserLocale("de_DE"); }
  ~RelationKeyModel() override { setUserLocale(""); }

  // There are enough different keys for more than one batch of any size.
  Ref<ITable> fill(const char16_t* name, const KeyColumn& column) {
    // OBJECTID is not filled with keys, so a table for that case gets a plain integer Code.
    const auto table =
        newKeyedTable(workspace, name, column.type == vornFieldTypeOID ? vornFieldTypeInteger : column.type);
    std::vector<Variant> codes;
    // 450 draws from 330 keys repeat some and leave others out, which gives rows with several
    // partners and rows with none. About one row in 12 has a null key, which equals nothing in
    // SQL, not even another null.
    for (int i = 0; i < 450; ++i) codes.push_back(random() % 12 ? column.key(random() % 330) : Variant::null());
    addRows(table, codes);
    // Only odd ids change, so the same GUID can occur in both cases. The rows must exist by then.
    if (column.type == vornFieldTypeGUID)  // as another tool may store them
      check(workspace->ExecuteSQL(
          BString(u"UPDATE " + std::u16string(name) + u" SET Code = lower(Code) WHERE OBJECTID % 2")));
    return table;
  }

  // `joined` holds all pairs, with the id of the source first.
  void expectSameAs(const IdPairs& joined, const Ref<ITable>& sourceTable, vornRelRole role) {
    // Shuffling and leaving out up to 49 rows shows whether the results follow the given sources
    // instead of the whole table in its own order.
    Rows sources = rowsOf(sourceTable);
    std::ranges::shuffle(sources, random);
    sources.resize(sources.size() - random() % 50);

    IdPairs expected;
    Oids sourceOrder, sourcesWithPairs;
    std::set<int64_t> reached;
    const auto sourceIds = create<IFIDSet>(CLSID_FIDSet);
    for (const auto& source : sources) {
      const int64_t id = oidOf(source);
      check(sourceIds->Add(id));
      Oids related;
      // The binary search needs `joined` sorted by its first id, which the ORDER BY of the test
      // ensures.
      for (const auto& pair : std::ranges::equal_range(joined, id, {}, &IdPairs::value_type::first)) {
        expected.push_back(pair);
        sourceOrder.push_back(id);
        related.push_back(pair.second);
      }
      if (!related.empty()) sourcesWithPairs.push_back(id);
      reached.insert(related.begin(), related.end());
      // Only about one source in four is also looked up alone. This must stay below the collecting
      // above, or expected pairs would be missing.
      if (random() % 4) continue;
      EXPECT_EQ(relatedIds(relationship, source), related) << "of row " << id;
    }
    // Without this, two empty results would agree and prove nothing.
    ASSERT_GT(expected.size(), 100u);

    const auto sourcesOf = [](const IdPairs& pairs) {
      const auto ids = std::views::keys(pairs);
      return Oids(ids.begin(), ids.end());
    };
    // The order of partners within a source is left open, so pairs are compared sorted. The
    // sources must come in the order given, each repeated once per partner.
    for (const auto& enumerator :
         {enumerate(relationship, sources), enumerateInBatches(relationship, sources, originKey)}) {
      const IdPairs pairs = idPairsOf(enumerator);
      EXPECT_EQ(sorted(pairs), sorted(expected));
      EXPECT_EQ(sourcesOf(pairs), sourceOrder);
    }
    // With false, each source that has partners appears once. Any of its partners will do, as long
    // as the join has that pair.
    const IdPairs firsts = idPairsOf(enumerate(relationship, sources, nullptr, false));
    EXPECT_EQ(sourcesOf(firsts), sourcesWithPairs);
    EXPECT_TRUE(std::ranges::includes(joined, sorted(firsts)));

    // The set makes these ids distinct and ascending, so an object reached from several sources
    // must be returned once.
    const Oids reachedIds(reached.begin(), reached.end());
    EXPECT_EQ(relatedIds(relationship, sources), reachedIds);
    Ref<ICursor> byIds;
    ASSERT_EQ(query<IRelationshipClassObjectIds>(relationship)
                  ->QueryRelatedUsingObjectIDs(sourceIds.get(), role, nullptr, VARIANT_TRUE, byIds.out()),
              S_OK);
    EXPECT_EQ(sorted(oidsOf(byIds)), reachedIds);
  }

  // Members are destroyed in reverse order, so the relationship and the workspace go before the
  // folder that holds their file.
  Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  // The fixed seed gives each case the same data in every run. One more draw anywhere changes all
  // that follow.
  std::mt19937 random{13};
  Ref<IRelationshipClass> relationship;
  int32_t originKey = kCode;
};

TEST_P(RelationKeyModel, BothDirectionsEqualPlainSql) {
  const auto& [kind, keys] = GetParam();
  const auto parks = fill(u"Parks", keys.origin), trees = fill(u"Trees", keys.destination);
  const char16_t* key = keys.origin.type == vornFieldTypeOID ? u"OBJECTID" : u"Code";
  originKey = indexOf(parks, key);
  relationship = kind.make(parks, key, trees);
  ASSERT_TRUE(relationship);

  // The inner format puts the key's name into the equality, giving for example "p.OBJECTID =
  // t.Code". Sorting by both columns is what expectSameAs relies on.
  const auto join = [&](const char* columns) {
    return selectPairs(folder.file(), fmt::format("SELECT {} FROM Parks p JOIN Trees t ON {} ORDER BY 1, 2", columns,
                                                  fmt::format(fmt::runtime(keys.equality), toUtf8(key))));
  };
  expectSameAs(join("p.OBJECTID, t.OBJECTID"), parks, vornRelRoleOrigin);
  // The columns are swapped, as the source's id must come first.
  expectSameAs(join("t.OBJECTID, p.OBJECTID"), trees, vornRelRoleDestination);
}

// GoogleTest needs unique names of letters and digits, such as "MemoryBigInteger".
std::string nameOfCase(const testing::TestParamInfo<RelationKeyModel::ParamType>& test) {
  return std::string(std::get<0>(test.param).name) + std::get<1>(test.param).name;
}
INSTANTIATE_TEST_SUITE_P(, RelationKeyModel,
                         testing::Combine(testing::Values(kInMemory, kStored), testing::ValuesIn(kKeyCases)),
                         nameOfCase);
INSTANTIATE_TEST_SUITE_P(Mixed, RelationKeyModel,
                         testing::Combine(testing::Values(kInMemory), testing::ValuesIn(kMixedKeyCases)), nameOfCase);

}  // namespace
}  // namespace vorn::stored
