/*
 * Compares the ids and rows of a table sort with orders worked out beforehand, with the work done
 * in the workspace's database or in memory. A test usually builds a table, gives the sort its
 * source and keys, calls run, which also checks where the sorting happened, and then reads the
 * sorted cursor. For workspaces of other kinds, OtherTable aggregates a wrapped table and reports
 * an OtherWorkspace, whose answers come from a Dialect. ListCursor, Comparer and Tracker play the
 * host's part: they supply rows, decide keys, and receive progress or cancel.
 */
#include <cmath>
#include <random>

#include <vorn/edit_sessions.h>
#include <vorn/joined_tables.h>
#include <vorn/progress.h>
#include <vorn/workspace_dialect.h>
#include <vorn/write_counts.h>

#include "core/schema/field_lookup.h"
#include "framework/events/event_log.h"
#include "framework/text/text.h"
#include "platform/system/locale.h"
#include "sorting/sorts.h"
#include "support/field_values.h"
#include "support/overlay.h"
#include "support/slots.h"

namespace vorn {
namespace {

using namespace stored;
using enum Place;

// --- Stand-ins for what hosts and other kinds of workspace supply --------------------------------

struct Dialect {
  // The defaults describe a plain local workspace, so a case spells out just what differs.
  // OtherWorkspace hands these values out unchanged.
  Guid factory = CLSID_LocalWorkspaceFactory;
  bool option = false;
  int32_t level = 0, rules = 0;
};

// A real workspace that claims to be of another kind.
class OtherWorkspace final
    : public Implements<OtherWorkspace, IWorkspace, IWorkspaceFactory, IWorkspaceSortRules, IWorkspaceSyntaxOption,
                        IWorkspaceSyntaxLevel, Extends<Forwarding<IWorkspace>>> {
 public:
  static constexpr ClassInfo about{.name = u"OtherWorkspace"};
  OtherWorkspace(Ref<IWorkspace> inner, Dialect dialect) : Implements(std::move(inner)), dialect_(dialect) {}

  // The workspace is its own factory, so whoever asks for the factory and then for its class gets
  // the class id chosen in the dialect.
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** out) noexcept override { return answer(out, this); }
  HRESULT GetClassID(IUID** out) noexcept override {
    const auto uid = create<IUID>(CLSID_UID);
    RETURN_IF_FAILED(query<IUIDGuid>(uid)->SetGuid(dialect_.factory, 0));
    return answer(out, uid);
  }
  using Unknown::GetClassID;
  HRESULT get_RuleSet(vornSortRuleSet* out) noexcept override { return answer(out, dialect_.rules); }
  HRESULT get_Option(VARIANT_BOOL* out) noexcept override { return answer(out, dialect_.option); }
  HRESULT get_Level(int32_t* out) noexcept override { return answer(out, dialect_.level); }

  // The methods from here on refuse to answer. A sort that came to depend on one of them would get
  // a failure instead of a plausible value.
  HRESULT get_ConnectionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Datasets(vornDatasetType, IEnumDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT get_DatasetNames(vornDatasetType, IEnumDatasetName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_PathName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornWorkspaceType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_IsBooleanOption(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT ExecuteSQL(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WorkspaceType(vornWorkspaceType*) noexcept override { return E_NOTIMPL; }
  HRESULT IsWorkspace(BSTR, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Create(BSTR, BSTR, IPropertySet*, int32_t, IName**) noexcept override { return E_NOTIMPL; }
  HRESULT Open(IPropertySet*, int32_t, IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenFromFile(BSTR, int32_t, IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT ReadConnectionPropertiesFromFile(BSTR, IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT QueryValue(int32_t, IUnknown**) noexcept override { return E_NOTIMPL; }

 private:
  const Dialect dialect_;
};

// A joined table of which only the kind of join matters.
struct JoinStubs {
  using Interface = IRelQueryTableImpl;
  // The methods here refuse, and OtherTable itself answers get_IsDatabaseJoin, the one question
  // that these tests put to a join.
  template <class Self>
  struct Body : Face<Self, IRelQueryTableImpl> {
    HRESULT Init(IRelationshipClass*, VARIANT_BOOL, IQueryFilter*, ISelectionSet*, BSTR, VARIANT_BOOL, VARIANT_BOOL,
                 VARIANT_BOOL) noexcept override {
      return E_NOTIMPL;
    }
    HRESULT get_SourceQueryFilter(IQueryFilter**) noexcept override { return E_NOTIMPL; }
    HRESULT putref_SourceQueryFilter(IQueryFilter*) noexcept override { return E_NOTIMPL; }
    HRESULT GetSourceRelationshipClasses(int32_t, IEnumRelationshipClass**) noexcept override { return E_NOTIMPL; }
    HRESULT putref_Factory(IRelQueryTableFactoryImpl*) noexcept override { return E_NOTIMPL; }
    HRESULT SearchSourceSelection(ISelectionSet*, IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override {
      return E_NOTIMPL;
    }
    HRESULT SelectSourceSelection(ISelectionSet*, IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                                  ISelectionSet**) noexcept override {
      return E_NOTIMPL;
    }
    HRESULT get_SourceWorkspace(IWorkspace**) noexcept override { return E_NOTIMPL; }
    HRESULT get_DestinationWorkspace(IWorkspace**) noexcept override { return E_NOTIMPL; }
    HRESULT FindFieldOwner(BSTR, VARIANT_BOOL*, ITable**) noexcept override { return E_NOTIMPL; }
  };
};

// Aggregates a wrapped table, reports an OtherWorkspace, and can claim to be a join.
class OtherTable final
    : public Implements<OtherTable, DatasetDefaults<>, When<JoinStubs>, Extends<Forwarding<Unknown>>> {
 public:
  static constexpr ClassInfo about{.name = u"OtherTable"};
  // The base is initialized first, so inner_ already holds the wrapped table when wrapped is set
  // from it. The workspace is stored before aggregation, after which the wrapped table answers as
  // part of this object.
  OtherTable(const Ref<ITable>& table, Dialect dialect)
      : Implements(wrap(table)), wrapped(static_cast<WrappedTable*>(inner_.get())) {
    workspace_ = make<OtherWorkspace, IWorkspace>(ask(*query<IDataset>(table), &IDataset::get_Workspace), dialect);
    wrapped->aggregateInto(controlling());
  }
  // The join interface is offered while joinsInDatabase holds a value. That is also the
  // precondition for the dereference in get_IsDatabaseJoin.
  bool offers(const IRelQueryTableImpl*) const noexcept { return joinsInDatabase.has_value(); }
  HRESULT get_IsDatabaseJoin(VARIANT_BOOL* out) noexcept override { return answer(out, *joinsInDatabase); }
  HRESULT get_Workspace(IWorkspace** out) noexcept override { return answer(out, workspace_); }
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_FullName(IName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornDatasetType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR*) noexcept override { return E_NOTIMPL; }

  const Ref<WrappedTable> wrapped;
  // Empty means that the table is no join, true that the database does the joining, and false that
  // it does not. A test sets it after construction and before the sort looks at the table.
  std::optional<bool> joinsInDatabase;

 private:
  Ref<IWorkspace> workspace_;
};

class ListCursor final : public Implements<ListCursor, ReadingCursor> {
 public:
  static constexpr ClassInfo about{.name = u"ListCursor"};
  ListCursor(Ref<IFields> fields, std::vector<Ref<IRow>> rows) : fields_(std::move(fields)), rows_(std::move(rows)) {}
  IFields* fields() const noexcept { return fields_.get(); }
  // Past the last row the index stays where it is, so further calls go on returning null.
  Ref<IRow> nextRow() { return next_ < rows_.size() ? rows_[next_++] : nullptr; }

 private:
  const Ref<IFields> fields_;
  const std::vector<Ref<IRow>> rows_;
  size_t next_ = 0;
};

class Comparer final : public Implements<Comparer, ITableSortComparer> {
 public:
  static constexpr ClassInfo about{.name = u"Comparer"};
  // A test replaces this function between sorts, which lets one comparer object stay attached to
  // the sort.
  std::function<HRESULT(const VARIANT&, const VARIANT&, int32_t, int32_t, int32_t&)> compare;
  HRESULT Compare(VARIANT a, VARIANT b, int32_t field, int32_t key, int32_t* result) noexcept override {
    return compare(a, b, field, key, *result);
  }
};

class Tracker final : public Implements<Tracker, ITrackCancel, IProgressRange> {
 public:
  static constexpr ClassInfo about{.name = u"Tracker"};
  using Range = std::pair<int32_t, int32_t>;
  // The starting range of 7 to 9 is one that the sort would hardly choose itself, so a test can
  // tell whether it was put back.
  Range range{7, 9}, rangeWhileSorting;
  int rowsLeft = 0;

  // The tracker is also its own progress display, so the range that the sort sets ends up in this
  // object.
  HRESULT get_Progressor(IUnknown** out) noexcept override { return answer(out, controlling()); }
  // The range is noted on each call because the sort puts the old one back before it returns. With
  // rowsLeft = 0 the first call already cancels; with 250 the first 250 calls let the sort go on.
  HRESULT Continue(VARIANT_BOOL*) noexcept override {
    rangeWhileSorting = range;
    return rowsLeft-- > 0 ? S_OK : S_FALSE;
  }
  HRESULT get_Minimum(int32_t* out) noexcept override { return answer(out, range.first); }
  HRESULT get_Maximum(int32_t* out) noexcept override { return answer(out, range.second); }
  HRESULT put_Minimum(int32_t step) noexcept override { return answer(&range.first, step); }
  HRESULT put_Maximum(int32_t step) noexcept override { return answer(&range.second, step); }
};

// --- Tests ---------------------------------------------------------------------------------------

class TableSortTest : public TreesTest {
 protected:
  // Creates a table of an ObjectID and one field, with a row for each value.
  Ref<ITable> column(const Ref<IFieldEdit>& field, const std::vector<Variant>& values) {
    // The counter gives each table its own name, so one test can create several in the same
    // workspace.
    const auto table = newTable(workspace, (u"Table" + toUtf16(std::to_string(++tables_))).c_str(),
                                newFields({newField(u"ID", vornFieldTypeOID), field}));
    // The ObjectID is left empty for the table to assign. The expected lists count on ids 1, 2, 3
    // and so on in the order of the values.
    for (const Variant& value : values) insert(table, {{}, value});
    return table;
  }
  // The trees from the highest to the lowest.
  static Ref<ITableSort2> highestFirst(const Ref<ITable>& table, Place place) {
    const auto sort = newSort(table, u"Height", place);
    // The field is listed as Height and addressed as HEIGHT, so the tests that use this helper
    // also rely on names matching without regard to case.
    EXPECT_EQ(sort->put_Ascending(BString(u"HEIGHT"), VARIANT_FALSE), S_OK);
    return sort;
  }
  static Oids countdown(int64_t from, int64_t to = 1) {
    // Both ends are included: countdown(5, 3) is 5, 4, 3.
    const Oids up = range(to, from);
    return {up.rbegin(), up.rend()};
  }

 private:
  int tables_ = 0;
};

TEST_F(TableSortTest, BothSortsEqualAStableSortUnderTheirOwnComparison) {
  struct Item {
    int64_t oid;
    std::optional<std::u16string> name;
    std::optional<double> size;
  };
  const auto table = newTable(workspace, u"Items",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString),
                                         newField(u"Size", vornFieldTypeDouble)}));
  // The fixed seed gives the same 300 rows in each run.
  std::mt19937 random(12);
  std::vector<Item> items;
  for (int i = 0; i < 300; ++i) {
    Item item{};
    // About one name in eight stays null. The others have 0 to 4 characters from a small alphabet,
    // so equal names, names that differ in case alone and empty names all turn up.
    if (random() % 8) item.name.emplace();
    for (int length = random() % 5; item.name && length > 0; --length) *item.name += u"aAb\u00E4Z '"[random() % 7];
    // Sizes run from -2 to 2 in steps of a half, which makes ties common enough to reach the last
    // key.
    if (random() % 8) item.size = (static_cast<int>(random() % 9) - 4) / 2.0;
    item.oid = insert(table, {{}, item.name ? *item.name : Variant::null(), item.size ? *item.size : Variant::null()});
    // One row in ten is deleted again, so the ids have gaps and a position cannot pass for an id.
    if (i % 10 == 3)
      ASSERT_EQ(getRow(table, item.oid)->Delete(), S_OK);
    else
      items.push_back(item);
  }

  // The four bits of the number choose the place, the direction, case sensitivity and the number
  // of characters compared, which gives 16 combinations.
  for (int variation = 0; variation < 16; ++variation) {
    const Place place = variation & 1 ? Memory : Database;
    const bool ascending = variation & 2, withCase = variation & 4;
    const size_t characters = variation & 8 ? 2 : 0;
    const auto compareNames = [&](const Item& a, const Item& b) {
      // A null name counts as less than any other name: 0 - 1 is negative if just the first is
      // missing, and two nulls are equal.
      if (!a.name || !b.name) return int(a.name.has_value()) - int(b.name.has_value());
      // Names have at most four characters, so 9 stands for the whole name, which the sort itself
      // expresses as 0.
      const std::u16string x = a.name->substr(0, characters ? characters : 9);
      const std::u16string y = b.name->substr(0, characters ? characters : 9);
      // The two places do not compare text alike. Memory follows the user's locale, while the
      // database goes by code units or folded case, so the model has to switch with the place.
      if (place == Memory) return Locale::of(LOCALE_USER_DEFAULT).compare(x, y, !withCase);
      return withCase ? x.compare(y) : MerivalUtil::CompareFoldCase(x, y);
    };
    std::vector<Item> model = items;
    std::ranges::stable_sort(model, [&](const Item& a, const Item& b) {
      const int order = compareNames(a, b);
      // A difference in names decides, turned round for a descending key. Otherwise the larger
      // size comes first, and since an empty optional is less than a number, null sizes come last.
      // Items are in id order, so the stable sort settles the remaining ties by id.
      return order ? (order < 0) == ascending : a.size > b.size;
    });
    Oids expected;
    for (const Item& item : model) expected.push_back(item.oid);

    // Only the memory sort breaks ties by itself.
    const auto sort = newSort(table, place == Memory ? u"name , Size" : u"name , Size,ID", place);
    // The setters spell the names differently from the list, which also has a space before the
    // comma. Neither may keep a setting from finding its key.
    ASSERT_EQ(sort->put_Ascending(BString(u"NAME"), flag(ascending)), S_OK);
    ASSERT_EQ(sort->put_CaseSensitive(BString(u"Name"), flag(withCase)), S_OK);
    ASSERT_EQ(sort->put_SortCharacters(BString(u"Name"), static_cast<int32_t>(characters)), S_OK);
    ASSERT_EQ(sort->put_Ascending(BString(u"Size"), VARIANT_FALSE), S_OK);
    EXPECT_EQ(run(sort, place), expected) << variation;
    EXPECT_EQ(oidsOf(rowsOf(sort)), expected) << variation;
  }
}

TEST_F(TableSortTest, EveryTypeHasTheSameOrderInBothPlaces) {
  // The two long strings differ in the character after the first 3000, so a sort that compared a
  // shortened key would see them as equal.
  const std::u16string longText(3000, u'\u4E2D');
  // The values are given as greatest, least, middle.
  const std::pair<vornFieldType, std::vector<Variant>> cases[] = {
      {vornFieldTypeSmallInteger, {int16_t{256}, int16_t{-3}, int16_t{1}}},
      {vornFieldTypeBigInteger, {(int64_t{1} << 52) + 1, -(int64_t{1} << 40), int64_t{1} << 52}},
      {vornFieldTypeSingle, {0.5f, -2.5f, -0.25f}},
      {vornFieldTypeDate, {Variant::ofDate(45000), Variant::ofDate(-1.25), Variant::ofDate(-1.75)}},
      {vornFieldTypeString, {longText + u"b", u"", longText + u"a"}},
      {vornFieldTypeTimestampOffset,
       {moment(u"2024-05-06T07:00:00-02:00"), moment(u"2024-05-06T09:00:00+05:00"),
        moment(u"2024-05-06T08:00:00+00:00")}},
  };
  // The pair is copied because a null is appended to its values. It becomes row 4 and must come
  // first.
  for (auto [type, values] : cases) {
    values.push_back(Variant::null());
    const auto table = column(newField(u"Item", type), values);
    for (const Place place : {Database, Memory}) {
      // Timestamps with an offset are sorted in memory even if the database is allowed. They order
      // by instant: 07:00-02:00 is 09:00 UTC and the greatest, while 09:00+05:00 is 04:00 UTC and
      // the least.
      const Place expected = type == vornFieldTypeTimestampOffset ? Memory : place;
      // Row 1 holds the greatest value, row 2 the least and row 3 the middle one. The date case
      // shows why this is not plain number order: the fraction of a negative date counts forward
      // from midnight, so -1.75 is 18:00 and later than -1.25, 06:00 on the same day.
      EXPECT_EQ(run(newSort(table, u"Item", place), expected), (Oids{4, 2, 3, 1})) << type << ' ' << int(place);
    }
  }
}

TEST_F(TableSortTest, DescriptionsReplaceCodesExactlyAndCannotChangeTheSql) {
  // The first two values are codes, and the third is not.
  const std::pair<vornFieldType, std::vector<Variant>> cases[] = {
      {vornFieldTypeInteger, {1, 2, 3}},
      {vornFieldTypeSingle, {0.1f, 0.2f, 0.3f}},
      {vornFieldTypeDouble, {1.00000001, 1.00000002, 1.00000003}},
      {vornFieldTypeDate, {Variant::ofDate(45000.25), Variant::ofDate(45000.5), Variant::ofDate(45001)}},
      {vornFieldTypeString, {u"1' OR 1=1 --", u"2';", u"3"}},
  };
  for (const auto& [type, values] : cases) {
    const std::u16string name = u"Code" + toUtf16(std::to_string(type));
    // The descriptions contain quotes, a semicolon and comment marks, which would end a literal or
    // cut off the statement if they reached the SQL as they are. Their order, o before z, is the
    // reverse of the order of the codes.
    const auto field = newCodedField(workspace, name.c_str(), type,
                                     {{values[0], u"z' END; DROP TABLE x --"}, {values[1], u"o'clock \"/*"}});
    const auto table = column(field, {values[0], values[1], values[2], Variant::null()});
    for (const Place place : {Database, Memory}) {
      const auto sort = newSort(table, name.c_str(), place);
      ASSERT_EQ(sort->put_SortByDescription(BString(name), VARIANT_TRUE), S_OK);
      // The null comes first, then the value without a description, then o'clock for row 2 and z'
      // for row 1. Sorting by the codes themselves would give 4, 1, 2, 3.
      EXPECT_EQ(run(sort, place), (Oids{4, 3, 2, 1})) << type << ' ' << int(place);
    }
  }
}

TEST_F(TableSortTest, ACodeThatTheFieldCannotHoldDescribesNoRow) {
  workspace = newOlderWorkspace(folder.file("older.db"));  // a catalog refuses such codes
  // The field holds integers, so the code 4.6 matches no row. If it were rounded to 5, row 1 would
  // be described as "a" and come first; instead 5 is "z" and 6 is "m", so row 2 leads.
  const auto table =
      column(newCodedField(workspace, u"Code", vornFieldTypeInteger, {{4.6, u"a"}, {5.0, u"z"}, {6.0, u"m"}}), {5, 6});
  for (const Place place : {Database, Memory}) {
    const auto sort = newSort(table, u"Code", place);
    ASSERT_EQ(sort->put_SortByDescription(BString(u"Code"), VARIANT_TRUE), S_OK);
    EXPECT_EQ(run(sort, place), (Oids{2, 1})) << int(place);
  }
}

// The database would compare every row with every code.
TEST_F(TableSortTest, ManyDescriptionsAreLookedUpInMemory) {
  std::vector<std::pair<Variant, std::u16string>> codes;
  // The descriptions fall as the codes rise: 1 becomes 8999, 500 becomes 8500 and 1001 becomes
  // 7999. Rows 2, 3, 1 are therefore in order of description, not of code.
  for (int32_t code = 1; code <= 1001; ++code) codes.emplace_back(code, toUtf16(std::to_string(9000 - code)));
  const auto table = column(newCodedField(workspace, u"Code", vornFieldTypeInteger, codes), {1, 1001, 500});
  const auto sort = newSort(table, u"Code");
  ASSERT_EQ(sort->put_SortByDescription(BString(u"Code"), VARIANT_TRUE), S_OK);
  // The sort was allowed to use the database, but 1001 codes are too many for it.
  EXPECT_EQ(run(sort, Memory), (Oids{2, 3, 1}));
}

TEST_F(TableSortTest, ACursorIsSortedInMemoryWithNaNAfterAllNumbers) {
  const std::vector<Variant> values{NAN * 1.0, 0.0, HUGE_VAL, -NAN * 1.0, -0.0, Variant::null(), -HUGE_VAL};
  // The stored zeros serve to give seven rows with ids. The values to be sorted are set on the
  // fetched rows and are not written back.
  const auto table = column(newField(u"Size", vornFieldTypeDouble), std::vector<Variant>(7, 0.0));
  std::vector<Ref<IRow>> rows;
  // The rows are handed over from id 7 down to 1, so equal values come out by rising id only if
  // the sort orders them itself.
  for (const int64_t oid : countdown(7)) {
    rows.push_back(getRow(table, oid));
    setValue(rows.back(), 1, values[oid - 1]);  // the database does not store NaN
  }
  const auto sort = newSort(table, u"Size");
  ASSERT_EQ(sort->putref_Cursor(make<ListCursor, ICursor>(fieldsOf(table), rows).get()), S_OK);
  // Null comes first, then minus infinity. Zero and minus zero are equal and go by id, as do the
  // two NaN values after infinity, whatever their sign.
  EXPECT_EQ(run(sort, Memory), (Oids{6, 7, 2, 5, 3, 1, 4}));

  ASSERT_EQ(sort->putref_Cursor(search(table, where(u"", u"Size")).get()), S_OK);
  EXPECT_EQ(sort->Sort(nullptr), E_FAIL);  // the rows lack their ObjectIDs
}

TEST_F(TableSortTest, TheKindOfWorkspaceDecidesTheClauseAndARejectedSearchFallsBackToMemory) {
  // Without regard to case the descending order is C, b, a, which is rows 2, 3, 1. By code unit it
  // would be b, a, C, so the result also shows that the case setting took effect.
  const auto table = column(newField(u"Name", vornFieldTypeString), {u"a", u"C", u"b"});
  const Guid levelled{"2057FE25-E199-4F2A-934F-063DAE799BDB"};
  const struct {
    Dialect dialect;
    const char* clause;  // null if the database is not asked
    std::optional<bool> joinsInDatabase = {};
  } cases[] = {
      {{}, "ORDER BY NAME COLLATE NOCASE DESC, ID COLLATE NOCASE"},
      {{}, "ORDER BY NAME COLLATE NOCASE DESC, ID COLLATE NOCASE", true},
      {{}, nullptr, false},
      {{CLSID_ServerWorkspaceFactory}, "ORDER BY UPPER(Name) DESC, ID"},
      {{CLSID_FolderWorkspaceFactory}, nullptr},
      {{CLSID_PersonalWorkspaceFactory}, "ORDER BY UPPER(Name) DESC, \"ID\""},
      {{CLSID_PersonalWorkspaceFactory, true}, nullptr},
      {{levelled, true, 2}, "ORDER BY UPPER(Name) DESC, ID"},
      {{levelled, true, 1}, nullptr},
  };
  for (const auto& each : cases) {
    // The index of the case is added to failure messages, since most cases have no name of their
    // own.
    SCOPED_TRACE(&each - cases);
    // The dialect is fixed at construction, but the kind of join is set on the next line, so the
    // object is kept by its own class and not as an interface.
    const auto other = make<OtherTable, OtherTable>(table, each.dialect);
    other->joinsInDatabase = each.joinsInDatabase;
    const auto sort = newSort(other->wrapped->table(), u"NAME,ID");
    ASSERT_EQ(sort->put_Ascending(BString(u"Name"), VARIANT_FALSE), S_OK);
    for (const char16_t* name : {u"Name", u"ID"})
      ASSERT_EQ(sort->put_CaseSensitive(BString(name), VARIANT_FALSE), S_OK);
    // This asks before sorting whether the database can do it. A null clause converts to false.
    EXPECT_EQ(ask(*query<ITableSortImpl>(sort), &ITableSortImpl::get_CanSortInDatabase), flag(each.clause));
    EXPECT_EQ(run(sort, each.clause ? Database : Memory), (Oids{2, 3, 1}));
    if (!each.clause) continue;
    // The search that carries the clause is the first call on the wrapped table. Its failure must
    // not reach the caller, and the sort in memory must give the same ids.
    other->wrapped->failCall(1);
    EXPECT_EQ(run(sort, Memory), (Oids{2, 3, 1}));
    // The newest log entry belongs to the fallback and quotes the rejected clause, which is how
    // the test sees the exact SQL for each dialect.
    const EventLog::Entry entry = EventLog::getEntries().back();
    EXPECT_EQ(toUtf8(entry.name), "OrderByFailed");
    EXPECT_EQ(toUtf8(entry.text), each.clause);
  }
}

TEST_F(TableSortTest, ServerAndPersonalWorkspacesSortInTheirDatabase) {
  // These workspaces are created with their own factories, so the clause really runs there. The
  // previous test merely claims the kinds on top of a local workspace.
  for (const Guid& factory : {CLSID_ServerWorkspaceFactory, CLSID_PersonalWorkspaceFactory}) {
    const auto words =
        newTable(newWorkspace(folder.file(factory == CLSID_ServerWorkspaceFactory ? "a.db" : "b.db"), factory),
                 u"Words", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Word", vornFieldTypeString)}));
    for (const char16_t* word : {u"b", u"C", u"a"}) insert(words, {{}, word});
    const auto sort = newSort(words, u"Word");
    ASSERT_EQ(sort->put_CaseSensitive(BString(u"Word"), VARIANT_FALSE), S_OK);
    // Ignoring case, the words run a, b, C. By code unit C would come first and the result would
    // be 2, 3, 1.
    EXPECT_EQ(run(sort, Database), (Oids{3, 1, 2}));
  }
}

TEST_F(TableSortTest, AMemorySortFollowsTheWorkspacesRules) {
  // Row 5 separates the two ways of comparing. By locale the umlaut stands next to a and before
  // ab, but its code unit is greater than those of the other letters, so it comes last among the
  // names. The capital B moves with the case setting.
  const auto table = column(newField(u"Name", vornFieldTypeString), {u"ab", Variant::null(), u"B", u"a", u"\u00E4"});
  const std::tuple<int32_t, bool, Oids> cases[] = {{0, true, {2, 4, 5, 1, 3}},
                                                   {vornSortNullsLast, true, {4, 5, 1, 3, 2}},
                                                   {vornSortNullsLastByCodeUnit, true, {3, 4, 1, 5, 2}},
                                                   {vornSortNullsLastByCodeUnit, false, {4, 1, 3, 5, 2}}};
  for (const auto& [rules, withCase, expected] : cases) {
    const auto other = make<OtherTable, OtherTable>(table, Dialect{.rules = rules});
    const auto sort = newSort(other->wrapped->table(), u"Name", Memory);
    // The setting is left alone for the cases that respect case, so they also check that this is
    // what a sort does by default.
    ASSERT_EQ(withCase ? S_OK : sort->put_CaseSensitive(BString(u"Name"), VARIANT_FALSE), S_OK);
    EXPECT_EQ(run(sort, Memory), expected) << rules;
  }
}

TEST_F(TableSortTest, AComparerDecidesTheKeysThatItWantsTo) {
  const auto table = column(newField(u"Size", vornFieldTypeInteger), {-3, 2, Variant::null(), 3, -1});
  const auto comparer = make<Comparer, Comparer>();
  const auto sort = newSort(table, u"Size");
  ASSERT_EQ(sort->put_Ascending(BString(u"Size"), VARIANT_FALSE), S_OK);
  ASSERT_EQ(sort->putref_Comparer(comparer.get()), S_OK);

  // This comparer succeeds without touching the result, which leaves the key to the usual
  // comparison: 3, 2, -1, -3 and then the null.
  comparer->compare = [](auto&&...) { return S_OK; };
  EXPECT_EQ(run(sort, Memory), (Oids{4, 2, 5, 1, 3}));
  comparer->compare = [](const VARIANT& a, const VARIANT& b, int32_t field, int32_t key, int32_t& result) {
    // Key 0 is Size, the field at index 1. The second key is one that the sort adds itself, the
    // ObjectID at index 0, to break ties.
    EXPECT_EQ(field, key == 0 ? 1 : 0);
    // Row 3 holds a null, yet the comparer is given integers alone, so nulls are placed without
    // asking it.
    EXPECT_EQ(a.vt, VT_I4);
    // Setting the result to 0 is not the same as leaving it alone. It declares -3 and 3 equal, and
    // the added ObjectID key then puts row 1 before row 4, where the usual comparison would put 3
    // first.
    if (key == 0) result = std::clamp(std::abs(a.lVal) - std::abs(b.lVal), -1, 1);
    return S_OK;
  };
  EXPECT_EQ(run(sort, Memory), (Oids{1, 4, 2, 5, 3}));
  comparer->compare = [](auto&&...) { return E_NOTIMPL; };
  // A failure of the comparer ends the sort and comes out with its own code, even where that code
  // is E_NOTIMPL.
  EXPECT_EQ(sort->Sort(nullptr), E_NOTIMPL);
}

TEST_F(TableSortTest, CancellingRestoresTheProgressRangeAndFailsUntilTheNextSort) {
  plant(250);
  const auto sort = highestFirst(trees, Memory);
  const auto tracker = make<Tracker, Tracker>();
  // The tracker starts with no rows left, so the sort is cancelled the first time it asks.
  EXPECT_EQ(sort->Sort(tracker.get()), E_ABORT);
  EXPECT_EQ(tracker->rangeWhileSorting, Tracker::Range(0, 2));
  EXPECT_EQ(tracker->range, Tracker::Range(7, 9));
  Ref<ICursor> rows;
  // The cancelled sort is remembered: reading rows repeats E_ABORT instead of giving an incomplete
  // result.
  EXPECT_EQ(sort->get_Rows(rows.out()), E_ABORT);
  // For 250 rows the sort may ask at most 250 times, or this run would be cancelled as well.
  tracker->rowsLeft = 250;
  EXPECT_EQ(sort->Sort(tracker.get()), S_OK);
  EXPECT_EQ(oidsOf(rowsOf(sort)), countdown(250));
}

TEST_F(TableSortTest, ASelectionIsSortedAsAWholeEvenIfItsSearchesAreBatched) {
  plant(1100);
  // These wrappers change what the selection's table reports, such as a limit of 300 ids in a
  // list. The sort itself is set up with the plain table and then takes the selection as its
  // source.
  const auto limited = wrap(trees, {.idListLimit = 300})->table();
  const auto joined = wrap(trees, {.isVirtual = true})->table();
  const struct {
    Guid kind;
    vornSelectionType type;
    Ref<ITable> table;
    // A lowest height of 20 selects 1081 trees, which need four lists of up to 300 ids. A lowest
    // height of 1090 selects 11, few enough for the cases that hold rows.
    int lowest;
    Place place;
  } cases[] = {{CLSID_Selection, vornSelectionTypeIDs, trees, 20, Database},
               {CLSID_Selection, vornSelectionTypeRows, trees, 1090, Memory},
               {CLSID_Selection, vornSelectionTypeIDs, joined, 20, Database},
               {CLSID_FileSelection, vornSelectionTypeIDs, trees, 20, Database},
               {CLSID_FileSelection, vornSelectionTypeRows, trees, 1090, Database},
               {CLSID_FIDSetSelection, vornSelectionTypeIDs, trees, 20, Database},
               {CLSID_FIDSetSelection, vornSelectionTypeRows, trees, 1090, Memory},
               {CLSID_FIDSetSelection, vornSelectionTypeIDs, wrap(trees)->table(), 20, Database},
               {CLSID_FIDSetSelection, vornSelectionTypeIDs, limited, 20, Database},
               {CLSID_FIDSetSelection, vornSelectionTypeGlobalIDs, trees, 20, Database}};
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const auto selection =
        select(each.kind, where(u"Height >= " + toUtf16(std::to_string(each.lowest))), each.type, each.table);
    const auto sort = highestFirst(trees, Database);
    ASSERT_EQ(sort->putref_SelectionSet(selection.get()), S_OK);
    // If each batch were sorted by itself and the results joined, the heights would start again
    // from the top at each batch. An unbroken countdown rules that out.
    EXPECT_EQ(run(sort, each.place), countdown(1100, each.lowest));
    EXPECT_EQ(oidsOf(rowsOf(sort)), countdown(1100, each.lowest));
  }
}

TEST_F(TableSortTest, ASelectionWithTooManyIdListsForOneStatementIsSortedInMemory) {
  plant(1100);
  // With one id to a list, the 1100 trees need 1100 lists, too many to combine in one statement.
  const auto limited = wrap(trees, {.idListLimit = 1})->table();
  const auto sort = highestFirst(trees, Database);
  ASSERT_EQ(sort->putref_SelectionSet(select(CLSID_FIDSetSelection, {}, vornSelectionTypeIDs, limited).get()), S_OK);
  EXPECT_EQ(run(sort, Memory), countdown(1100));
}

TEST_F(TableSortTest, ADirectionBelongsToTheNameAsItIsListed) {
  plant(3);
  for (const Place place : {Database, Memory}) {
    const auto sort = newSort(trees, u"\"Height\"", place);
    // The direction is given under the same quoted spelling as in the field list. If it did not
    // find its key, the heights would rise as 1, 2, 3.
    ASSERT_EQ(sort->put_Ascending(BString(u"\"Height\""), VARIANT_FALSE), S_OK);
    EXPECT_EQ(run(sort, place), countdown(3));
  }
}

TEST_F(TableSortTest, AFiltersShapeAndIdSetChooseTheRows) {
  plant(400);
  // The two conditions cut off different ends: the envelope leaves out trees 1 to 50, and the id
  // set leaves out those after 300. Both have to take effect to give 300 down to 51.
  const auto filter = among(range(1, 300), lying(vornSpatialRelIntersects, envelope(0.505, 49, 10, 51)));
  for (const Place place : {Memory, Database}) {
    const auto sort = highestFirst(trees, place);
    ASSERT_EQ(sort->putref_QueryFilter(filter.get()), S_OK);
    EXPECT_EQ(run(sort, place), countdown(300, 51));
    EXPECT_EQ(oidsOf(rowsOf(sort)), countdown(300, 51));
  }
}

TEST_F(TableSortTest, TheFilterChoosesRowsAndFieldsAndItsLimitAppliesOnce) {
  plant(400);
  for (const Place place : {Database, Memory}) {
    // The filter has its own order, skips 20 rows and takes 250, while the sort has another order.
    // The SubFields name Kind alone, so the sort key is a field that the caller did not ask for.
    const auto filter = ordered(u"Height > 100", u"ORDER BY Kind", 20, 250);
    ASSERT_EQ(filter->put_SubFields(BString(u"Kind")), S_OK);
    const auto sort = highestFirst(trees, place);
    ASSERT_EQ(sort->putref_QueryFilter(filter.get()), S_OK);
    // The two places apply the limit at different points. The database skips 400 to 381 after
    // sorting and keeps 380 to 131. In memory the filter's own order comes first, so 101 to 120
    // are skipped, 121 to 370 are taken, and those are then sorted.
    const Oids expected = place == Database ? countdown(380, 131) : countdown(370, 121);
    ASSERT_EQ(sort->Sort(nullptr), S_OK);
    EXPECT_EQ(oidsOf(rowsOf(sort)), expected);
    EXPECT_EQ(idsOf(sort), expected);
    const auto first = next(rowsOf(sort));
    EXPECT_EQ(valueOf(first, kKind).vt, VT_I4);
    // Sorting by Height must not add it to the rows, so its value stays empty. The check of the
    // filter below makes sure that the caller's object was not changed to achieve the sort.
    EXPECT_EQ(valueOf(first, kHeight).vt, VT_EMPTY);
    EXPECT_EQ(ask(*filter, &IQueryFilter::get_SubFields).str(), u"Kind");
  }
}

TEST_F(TableSortTest, TheSortedCursorFetchesInBatchesAndSkipsDeletedRows) {
  plant(350);
  const auto plain = wrap(trees), limited = wrap(trees, {.idListLimit = 300});
  const auto byList = highestFirst(plain->table(), Memory), byArray = highestFirst(limited->table(), Memory);
  // Both sorts finish before the deletion, so their lists of ids still name the deleted trees when
  // the rows are read.
  for (const auto& sort : {byList, byArray}) run(sort, Memory);
  ASSERT_EQ(trees->DeleteSearchedRows(where(u"Height BETWEEN 141 AND 260 OR Height < 5").get()), S_OK);
  Oids expected = countdown(350, 5);
  // Trees 141 to 260 are a gap long enough to affect whole stretches of the sorted ids, and 1 to 4
  // are missing at the very end. Neither may stop the cursor early.
  std::erase_if(expected, [](int64_t oid) { return oid >= 141 && oid <= 260; });

  // The searches made for the sort itself are forgotten, so the counts below cover reading the
  // rows.
  plain->searches.clear();
  const auto rows = rowsOf(byList);
  EXPECT_EQ(ask(*query<IFeatureCursor>(rows), &IFeatureCursor::get_Fields), ask(*rows, &ICursor::get_Fields));
  // Getting the cursor and its fields has cost one search so far. Reading all the rows brings the
  // total to four, far from one search for each row.
  EXPECT_EQ(plain->searches.size(), 1u);
  EXPECT_EQ(oidsOf(rows), expected);
  EXPECT_EQ(plain->searches.size(), 4u);
  EXPECT_EQ(plain->arrayFetches, 0);
  EXPECT_EQ(rows->DeleteRow(), error::CursorOperationNotSupported);
  EXPECT_EQ(oidsOf(rowsOf(byArray)), expected);
  // The limit of 300 ids makes this cursor fetch by an array of ids, where the other used searches
  // with lists.
  EXPECT_EQ(limited->arrayFetches, 4);
}

TEST_F(TableSortTest, SortedRowsAreCurrentWhenTheyAreReturned) {
  plant(300);
  const auto sort = highestFirst(trees, Memory);
  ASSERT_EQ(sort->Sort(nullptr), S_OK) << lastError();
  const auto rows = rowsOf(sort);
  // Reading the first row lets the cursor fetch rows ahead, so the changes that follow may concern
  // rows that it already holds.
  EXPECT_EQ(oidOf(next(rows)), 300);
  ASSERT_EQ(trees->DeleteSearchedRows(among({299, 297}).get()), S_OK);
  // The change goes through SQL and not through the table object, and the cursor still has to
  // notice it.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Kind = 77")), S_OK);
  const auto second = next(rows);
  EXPECT_EQ(oidOf(second), 298);
  EXPECT_EQ(valueOf(second, kKind).lVal, 77);
  // Tree 297 was deleted while the cursor was open, so 296 follows 298 directly.
  EXPECT_EQ(oidsOf(rows), countdown(296));
}

TEST_F(TableSortTest, SortedRowsAreCurrentEvenIfTheTableDoesNotCountItsWrites) {
  plant(6);
  // Hides the write counts of the table, so the cursor must find out in some other way that the
  // rows it holds are out of date.
  const Without<ITableWriteCounts> limited(trees);
  const auto session = create<IEditSession>(CLSID_EditSession);
  ASSERT_EQ(session->SetTable(trees.get()), S_OK) << lastError();
  ASSERT_EQ(session->StartEditing(), S_OK) << lastError();
  // The same steps run through an edit session and then on the table itself. The second pass does
  // not depend on what became of tree 5 in the first, since 5 is deleted and skipped either way.
  for (const auto& table : {query<ITable>(session), trees}) {
    const auto sort = highestFirst(table, Memory);
    ASSERT_EQ(sort->Sort(nullptr), S_OK) << lastError();
    const auto rows = rowsOf(sort);
    EXPECT_EQ(oidOf(next(rows)), 6);
    const auto others = update(table, among({3, 5}));
    while (const auto other = next(others)) {
      setValue(other, kKind, 77);
      // One loop tries both kinds of write: tree 5 is deleted, and tree 3 gets the new Kind. The
      // open cursor must then go from 6 to 4 and show 77 on 3.
      check(oidOf(other) == 5 ? others->DeleteRow() : others->UpdateRow(other.get()));
    }
    EXPECT_EQ(oidOf(next(rows)), 4);
    EXPECT_EQ(valueOf(next(rows), kKind).lVal, 77);
    EXPECT_EQ(oidsOf(rows), countdown(2));
  }
}

TEST_F(TableSortTest, TheIdsIncludeARowWhoseDeletionWasTakenBack) {
  plant(3);
  const auto sort = highestFirst(trees, Database);
  const auto transactions = query<ITransactions>(workspace);
  check(transactions->StartTransaction());
  check(getRow(trees, 2)->Delete());
  // Within the transaction tree 2 is gone, so the sort gives 3 and 1.
  EXPECT_EQ(run(sort, Database), (Oids{3, 1}));
  check(transactions->AbortTransaction());
  // There is no second call of Sort. After a sort in the database the ids reflect the table at the
  // time they are asked for, so tree 2 is back in its place.
  EXPECT_EQ(idsOf(sort), countdown(3));
}

TEST_F(TableSortTest, TheNextSourceDoesNotChangeTheLastResult) {
  plant(5);
  const auto others = column(newField(u"Height", vornFieldTypeInteger), {7});
  for (const Place place : {Database, Memory}) {
    const auto sort = highestFirst(trees, place);
    ASSERT_EQ(sort->putref_SelectionSet(select(CLSID_FIDSetSelection, where(u"Height > 2")).get()), S_OK);
    ASSERT_EQ(sort->Sort(nullptr), S_OK) << lastError();
    // The new table has its own Height field, so a result that followed the sort's current source
    // would read from the wrong table without failing.
    ASSERT_EQ(sort->putref_Table(others.get()), S_OK);
    EXPECT_EQ(oidsOf(rowsOf(sort)), countdown(5, 3)) << int(place);
    EXPECT_EQ(idsOf(sort), countdown(5, 3)) << int(place);
  }
}

TEST_F(TableSortTest, SortedRowsCanBeReadAfterAFieldWasDeleted) {
  plant(200);
  for (const Place place : {Database, Memory}) {
    const auto sort = highestFirst(trees, place);
    ASSERT_EQ(sort->Sort(nullptr), S_OK);
    // The field deleted in the first pass no longer exists in the second, so each pass removes a
    // different one. Neither is the sort key.
    const auto field = place == Database ? u"Kind" : u"Note";
    ASSERT_EQ(trees->DeleteField(fieldNamed(*ask(*trees, &ITable::get_Fields), field).get()), S_OK) << lastError();
    EXPECT_EQ(oidsOf(rowsOf(sort)), countdown(200));
  }
}

TEST_F(TableSortTest, AnEmptyResultStillHasFields) {
  const auto sort = newSort(column(newField(u"Size", vornFieldTypeInteger), {}), u"Size", Memory);
  // Without rows there is no first row to take the fields from, so the cursor needs another source
  // for them.
  EXPECT_EQ(run(sort, Memory), Oids{});
  const auto rows = rowsOf(sort);
  int32_t index = -1;
  EXPECT_EQ(rows->FindField(BString(u"Size"), &index), S_OK);
  EXPECT_EQ(index, 1);
  EXPECT_FALSE(next(rows));
  // The table has no shape field, so its sorted cursor does not offer the feature interface.
  EXPECT_FALSE(query<IFeatureCursor>(rows));
}

TEST_F(TableSortTest, AFailingTableNeverGivesAShortResult) {
  plant(4);
  const auto wrapped = wrap(trees);
  for (const Place place : {Database, Memory}) {
    // The first call is the search, whose failure a database sort survives.
    for (int call = place == Database ? 2 : 1;; ++call) {
      const auto sort = highestFirst(wrapped->table(), place);
      // Each round makes a later call on the table fail, so the failure moves step by step through
      // the sort, the ids and the rows.
      wrapped->failCall(call);
      const HRESULT result = guard([&] {
        check(sort->Sort(nullptr));
        EXPECT_EQ(idsOf(sort), countdown(4));
        const auto rows = rowsOf(sort);
        Oids oids;
        for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) oids.push_back(oidOf(row));
        EXPECT_EQ(oids, countdown(4));
      });
      // If the planned failure took place, its own code must come out. Otherwise the run has to
      // succeed with the complete lists.
      EXPECT_EQ(result, wrapped->hasFailed() ? WrappedTable::kFailure : S_OK) << call;
      // The loop ends with the first round in which the planned call was not reached, which means
      // that the earlier ones have been tried.
      if (wrapped->hasFailed()) continue;
      // Guards the test itself: if the table were hardly called, the loop would end early and
      // prove little.
      EXPECT_GT(call, 3);
      break;
    }
  }
}

TEST_F(TableSortTest, SourcesReplaceEachOtherAndBadSettingsFail) {
  plant(3);
  const auto sort = create<ITableSort2>(CLSID_TableSort);
  Ref<ICursor> rows;
  EXPECT_EQ(sort->Sort(nullptr), E_FAIL);
  EXPECT_EQ(sort->get_Rows(rows.out()), E_FAIL);
  // The table has no ObjectID field, without which the sort could not name its rows, so it is
  // refused when it is set.
  EXPECT_EQ(
      sort->putref_Table(newTable(workspace, u"Notes", newFields({newField(u"Note", vornFieldTypeString)})).get()),
      E_FAIL);

  const auto selection = select(CLSID_FIDSetSelection, where(u"Height > 1"));
  // The selection replaces the cursor, and setting a null table afterwards does not clear the
  // selection. The sort further down shows this by giving trees 2 and 3.
  ASSERT_EQ(sort->putref_Cursor(search(trees).get()), S_OK);
  ASSERT_EQ(sort->putref_SelectionSet(selection.get()), S_OK);
  EXPECT_EQ(sort->putref_Table(nullptr), S_OK);
  // The setter accepts each of these lists, and the mistake comes out in Sort. A direction is set
  // through put_Ascending, so DESC in the list counts as an error.
  for (const char16_t* fields : {u"", u"Height,", u"Missing", u"Height DESC"}) {
    ASSERT_EQ(sort->put_Fields(BString(fields)), S_OK);
    EXPECT_EQ(sort->Sort(nullptr), E_FAIL);
    EXPECT_EQ(sort->get_Rows(rows.out()), E_FAIL);
  }
  ASSERT_EQ(sort->put_Fields(BString(u"Height")), S_OK);
  EXPECT_EQ(run(sort, Database), (Oids{2, 3}));
  // The result has two ids, so 2 is the first index past the end. The id is set to -1 even though
  // the call fails, so a caller that ignores the result does not see an old value.
  for (const int32_t index : {-1, 2}) {
    int64_t oid = 0;
    EXPECT_EQ(sort->get_IDByIndex(index, &oid), E_FAIL);
    EXPECT_EQ(oid, -1);
  }
  // Unlike the null table above, a real one replaces the selection, and tree 1 is back.
  ASSERT_EQ(sort->putref_Table(trees.get()), S_OK);
  EXPECT_EQ(run(sort, Database), (Oids{1, 2, 3}));
}

// Callers reach an interface's methods by their position in the virtual table. A method added or
// moved before one of these would shift it, and a caller built separately would then call the
// wrong one.
TEST(SortSlotsTest, MethodsOfOtherComponentsAreInTheirSlots) {
  EXPECT_EQ(slotOf(&IRelQueryTableImpl::get_IsDatabaseJoin), 12u);
  EXPECT_EQ(slotOf(&IWorkspaceSyntaxOption::get_Option), 5u);
}

}  // namespace
}  // namespace vorn
