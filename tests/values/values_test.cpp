// Values of every field type at their limits, through every way in and out of the library. What was stored comes back
// equal.
#include <fmt/format.h>
#include <unicode/timezone.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <limits>

#include <vorn/bulk_load.h>

#include "framework/streams/stream_bytes.h"
#include "platform/system/locale.h"
#include "record_set_forms/forms.h"
#include "record_sets/record_set_fixture.h"
#include "relationships/relations.h"
#include "serializers/documents.h"
#include "support/field_values.h"
#include "support/persisted.h"

namespace vorn::stored {
namespace {

// The name serves as a field name and, in some tests, as the name of a table or the start of one,
// so it must be unique among the cases and valid for both.
struct Case {
  const char16_t* name;
  vornFieldType type;
  std::vector<Variant> values;
};

// Puts a null in front of the given days, so that every date list also covers the missing value.
std::vector<Variant> dates(std::initializer_list<double> days) {
  std::vector<Variant> all{Variant::null()};
  for (const double day : days) all.push_back(Variant::ofDate(day));
  return all;
}
// Takes a view with its length, since the bytes may contain zeros. The three bytes in cases() need
// the explicit 3, because a plain literal would end at its zero.
Variant blob(std::string_view bytes) { return memoryStreamOf(bytes); }

// Days are counted from 1899-12-30, which is day 0. Dividing milliseconds by kMilliseconds gives
// the fraction of a day: 47107123 becomes 13:05:07.123, and 86399999 the last millisecond before
// midnight.
constexpr double kFirstOfYear1 = -693593, kLastOf9999 = 2958465, kMilliseconds = 86'400'000;

// Below day 0 the fraction still counts forwards within the day, so -36522.25 is 06:00 on
// 1800-01-01, not 18:00 on the day before. The value 3000000 lies beyond the year 9999. A new list
// with more than nine values would need more rows in RowsComeBackFromEveryForm.
std::vector<Case> cases() {
  return {
      {u"Small", vornFieldTypeSmallInteger, numbers<int16_t>(-7)},
      {u"Whole", vornFieldTypeInteger, numbers<int32_t>(-7)},
      {u"Big", vornFieldTypeBigInteger, numbers<int64_t>(-7)},
      {u"Rough", vornFieldTypeSingle, numbers<float>(52.524f)},
      {u"Fine", vornFieldTypeDouble, numbers<double>(52.524)},
      {u"Name",
       vornFieldTypeString,
       {u"", Variant::null(), u" 1,5 ", u"52.524", u"<a b='c'> & \"d\"", u"stra\u00DFe \U0001F30D"}},
      {u"Seen", vornFieldTypeDate,
       dates({0, 0.5, 45000.75, -36522.25, kFirstOfYear1, kLastOf9999 + 0.75, 3000000,
              45443 + 47107123 / kMilliseconds})},
      {u"OnDay", vornFieldTypeDateOnly, dates({0, 45000, kFirstOfYear1, kLastOf9999})},
      {u"AtTime", vornFieldTypeTimeOnly, dates({0, 0.75, 47107123 / kMilliseconds, 86399999 / kMilliseconds})},
      {u"Stamp",
       vornFieldTypeTimestampOffset,
       {Variant::null(), moment(u"0100-01-02T00:00:00-11:30"), moment(u"9999-12-31T23:59:59.125Z")}},
      {u"Tag", vornFieldTypeGUID, {Variant::null(), u"{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}"}},
      {u"Bytes", vornFieldTypeBlob, {Variant::null(), blob(""), blob(std::string_view("a\0\xFF", 3))}},
  };
}

// Only strings get a length. 40 characters are enough for the longest text in cases().
Ref<IFieldEdit> fieldOf(const Case& example) {
  return newField(example.name, example.type, example.type == vornFieldTypeString ? 40 : 0);
}

// A failed conversion is recorded as a test failure, but the result is returned all the same, so
// the caller's comparison still runs.
Variant converted(const Variant& value, VARTYPE type) {
  Variant result;
  EXPECT_EQ(VariantChangeTypeEx(&result, &value, LOCALE_USER_DEFAULT, 0, type), S_OK);
  return result;
}

struct Place {
  const char *language, *timeZone;
};
class ValuesTest : public testing::TestWithParam<Place> {
 protected:
  // The members are initialised before this body runs, so the workspace is created under the
  // previous locale and time zone, and only its use falls under those of the parameter.
  ValuesTest() {
    setUserLocale(GetParam().language);
    useTimeZone(GetParam().timeZone);
  }
  // Locale and time zone belong to the whole process. Without this reset, later tests such as
  // TimesOfDay would run under the settings of the last place.
  ~ValuesTest() override {
    setUserLocale("");
    useTimeZone("UTC");
  }
  // The C library and ICU each keep a time zone of their own, so both are set. The C library takes
  // up the changed TZ with tzset, and adoptDefault takes ownership of the new zone object.
  static void useTimeZone(const char* name) {
    setenv("TZ", name, 1);
    tzset();
    icu::TimeZone::adoptDefault(icu::TimeZone::createTimeZone(name));
  }

  // The folder must be declared before the workspace, whose initialiser asks it for a path.
  // Members are destroyed in reverse order, so the workspace lets go of its file while the folder
  // object still exists.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
};
// The second place differs in both respects: German has a decimal comma, and Kathmandu is 5 hours
// and 45 minutes ahead of UTC, so a shift by local time shows up in dates as well as in times.
INSTANTIATE_TEST_SUITE_P(Places, ValuesTest, testing::Values(Place{"en_US", "UTC"}, Place{"de_DE", "Asia/Kathmandu"}));

// The table has one field for each case, and its rows hold the first values of all of them, the second, and so on.
TEST_P(ValuesTest, RowsComeBackFromEveryForm) {
  const std::vector<Case> all = cases();
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  // The object ID comes first, so the case at position k is field k + 1 of the table.
  check(fields->AddField(newField(u"OBJECTID", vornFieldTypeOID).get()));
  for (const Case& each : all) check(fields->AddField(fieldOf(each).get()));
  const auto table = newTable(workspace, u"Things", fields);
  Snapshot given;
  // Nine rows reach every one of the nine dates of `Seen`, a null and eight days. Shorter lists
  // start again from the front: the six strings of `Name` fill rows 0 to 5, and row 6 has the
  // first one again.
  for (size_t i = 0; i < 9; ++i) {
    // The one empty value at the front stands for the object ID, which the table assigns.
    std::vector<Variant> values(1);
    for (const Case& each : all) values.push_back(each.values[i % each.values.size()]);
    given.emplace_back();
    for (size_t field = 0; field < all.size(); ++field) given.back()[all[field].name] = values[field + 1];
    // Rows with an odd index go in through insert and the others through CreateRow and Store, so
    // both ways of writing must give rows that read back alike.
    if (i % 2)
      insert(table, values);
    else
      EXPECT_EQ(createRow(table, values)->Store(), S_OK) << lastError();
  }
  const auto set = recordSetOf(table);
  const std::pair<const char*, std::function<Snapshot()>> ways[] = {
      {"cursor", [&] { return snapshotOf(table); }},
      {"GetRow",
       [&] {
         Ref<ICursor> rows;
         Variant ids = makeArray(VT_I4, given.size());
         // This relies on the new table numbering its rows from 1 in the order of insertion, so
         // the nine rows have the IDs 1 to 9.
         for (size_t i = 0; i < given.size(); ++i) elementsOf<int32_t>(ids)[i] = static_cast<int32_t>(i + 1);
         check(table->GetRows(ids, VARIANT_FALSE, rows.out()));
         return snapshotOf(rows);
       }},
      {"SQL",
       [&] {
         // The copy is created from the same fields, because SELECT * matches columns by position
         // and not by name.
         const auto copy = newTable(workspace, u"Copy", fields);
         check(workspace->ExecuteSQL(BString(u"INSERT INTO Copy SELECT * FROM Things")));
         return snapshotOf(copy);
       }},
      {"SaveAsTable",
       [&] {
         Ref<ITable> copy;
         check(set->SaveAsTable(workspace.get(), BString(u"Saved"), copy.out()));
         return snapshotOf(copy);
       }},
      {"XML",
       [&] {
         const auto read = emptyRecordSet();
         check(readElement(read, elementOf(set)));
         return snapshotOf(read);
       }},
      {"JSON", [&] { return JsonInput(jsonOf(set)).rows(); }},
      {"stream",
       [&] {
         const auto read = emptyRecordSet();
         check(loadStream(read, streamOf(set)));
         return snapshotOf(read);
       }},
      {"AMF",
       [&] {
         // Writing must succeed, and that is all this entry can show: the rows it returns are the
         // expected ones themselves.
         const AmfOutput out;
         check(out.front->WriteObject(set.get(), nullptr));
         return given;  // the library does not read this format
       }},
  };
  for (const auto& [name, way] : ways) {
    Snapshot rows;
    // A way that fails leaves `rows` empty. Both expectations then report it under its name, and
    // the remaining ways still run.
    EXPECT_EQ(guard([&] { rows = way(); }), S_OK) << name << ": " << lastError();
    EXPECT_TRUE(sameRows(rows, given)) << name;
  }
}

TEST_P(ValuesTest, DefaultValuesAndDomainsComeBack) {
  for (const Case& each : cases()) {
    for (size_t i = 0; i < each.values.size(); ++i) {
      const Variant& value = each.values[i];
      if (value.isNull()) continue;
      SCOPED_TRACE(testing::Message() << toUtf8(each.name) << " " << i);
      const auto field = fieldOf(each);
      check(field->put_DefaultValue(&value));
      // Timestamps, GUIDs, blobs and the empty string get no domain and are tested as default
      // values only. Strings get a list of codes but no range.
      const bool isCode = each.type != vornFieldTypeTimestampOffset && each.type != vornFieldTypeGUID &&
                          each.type != vornFieldTypeBlob && (value.vt != VT_BSTR || !view(value.bstrVal).empty());
      const bool isOrdered = isCode && each.type != vornFieldTypeString;
      // Every value gets its own table and domain, numbered by its position: the day 0.5 of `Seen`
      // is at index 2 and leads to the table Seen2 with the domain CodesSeen2.
      const std::u16string number = toUtf16(std::to_string(i)), name = each.name + number;
      if (isCode) check(field->putref_Domain(newCodes((u"Codes" + name).c_str(), {value}, each.type).get()));

      const auto table = newTable(workspace, name.c_str(), newFields({newField(u"ID", vornFieldTypeOID), field}));
      // Membership is tested with the value as the row returns it, not as it was given, so the
      // domain must agree with what storage made of the value.
      const auto stored = valueOf(getRow(table, insert(table, {{}, value})), 1);
      const auto kept = fieldIn(fieldsOf(table), 1);
      // The field as the table keeps it is tested first, then its copies through XML, JSON and the
      // stream. A loss in the table itself thus shows up apart from a loss in one of the formats.
      for (const Ref<IUnknown>& form :
           {Ref<IUnknown>(kept), throughXml(kept.get()), throughJson(kept.get()), throughStream(kept.get())}) {
        const auto copy = query<IField>(form);
        ASSERT_TRUE(copy) << lastError();
        Variant given;
        EXPECT_EQ(copy->get_DefaultValue(given.out()), S_OK);
        EXPECT_TRUE(equalValues(given, value)) << "type " << given.vt;
        VARIANT_BOOL isMember = VARIANT_FALSE;
        const auto domain = isCode ? ask(*copy, &IField::get_Domain) : nullptr;
        EXPECT_TRUE(!isCode || (domain && domain->MemberOf(&stored, &isMember) == S_OK && isMember));
      }
      // One bound is the value, and the other one beyond it.
      for (const bool isLowest : {true, false}) {
        // The condition does not depend on the bound, so break skips both ranges at once.
        if (!isOrdered || each.type == vornFieldTypeTimeOnly) break;
        // For the day 0.5 the ranges run from 0.5 to infinity and from minus infinity to 0.5. The
        // value lies on a bound each time, so bounds must count as inside. The infinite bound must
        // survive JSON too, which has no number for it.
        const Variant beyond(isLowest ? std::numeric_limits<double>::infinity()
                                      : -std::numeric_limits<double>::infinity());
        const auto range = newRange(u"Range", isLowest ? value : beyond, isLowest ? beyond : value, each.type);
        for (const Ref<IUnknown>& form :
             {throughXml(range.get()), throughJson(range.get()), throughStream(range.get())}) {
          VARIANT_BOOL isMember = VARIANT_FALSE;
          EXPECT_TRUE(form && equal(form.get(), range.get())) << isLowest;
          EXPECT_TRUE(form && query<IDomain>(form)->MemberOf(&stored, &isMember) == S_OK && isMember) << isLowest;
        }
      }
    }
  }
}

TEST(TimesOfDay, DoNotBecomeMidnightInJson) {
  const auto field = newField(u"At", vornFieldTypeTimeOnly);
  // This is 0.4 milliseconds before midnight. Rounded to whole milliseconds it would become
  // 24:00:00.000, which reads as the start of a day, so the expected result stays at 23:59:59.999.
  const auto given = Variant::ofDate(1 - 0.4 / kMilliseconds);
  check(field->put_DefaultValue(&given));
  const auto copy = query<IField>(throughJson(field.get()));
  ASSERT_TRUE(copy);
  EXPECT_TRUE(equalValues(ask(*copy, &IField::get_DefaultValue), Variant::ofDate(86399999 / kMilliseconds)));
}

// What a program writes into a text field means the same when it is read on another system.
TEST_P(ValuesTest, StringsHoldTheSameValueEverywhere) {
  const auto texts = newTable(workspace, u"Texts",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"V", vornFieldTypeString, 40)}));
  for (const Case& each : cases()) {
    // A string would pass through unchanged and prove nothing. Timestamps and blobs do not accept
    // strings, as InsertRowConvertsValuesLikePutValue shows.
    if (each.type == vornFieldTypeString || each.type == vornFieldTypeTimestampOffset || each.type == vornFieldTypeBlob)
      continue;
    const auto table = newTable(workspace, each.name, newFields({newField(u"ID", vornFieldTypeOID), fieldOf(each)}));
    for (const Variant& value : each.values) {
      // The value is turned into text under the locale of the test's parameter, as it goes into
      // the string field.
      const Variant text = valueOf(getRow(texts, insert(texts, {{}, value})), 1);
      // The text is read back under a third locale that neither place uses. The locale is restored
      // before the next value is written, or that one would be written and read under the same
      // settings.
      setUserLocale("tr_TR");
      const Variant back = valueOf(getRow(table, insert(table, {{}, text})), 1);
      setUserLocale(GetParam().language);
      EXPECT_TRUE(equalValues(back, value)) << toUtf8(each.name) << " " << toUtf8(view(text.bstrVal));
    }
  }
}

TEST_P(ValuesTest, StringsAreReadInFormsWithOneMeaning) {
  const bool isGerman = GetParam().language == std::string_view("de_DE");
  // An empty value marks a text that must be refused. The checks below tell it by VT_EMPTY, so no
  // accepted text may have an empty result.
  const Variant refused;
  // Day 45443 is 2024-05-31. The form with T and Z must give exactly this midnight in Kathmandu
  // too, without the shift of 5:45 hours to local time.
  const auto day = Variant::ofDate(45443);
  // A comma counts as a decimal separator only where the locale has it: 1,5 is 1.5 in German and
  // refused in English. Grouped numbers are refused in both, as are dates whose day, month or year
  // depends on the reader. A time alone falls on day 0, so 18:00 is 0.75.
  const struct {
    VARTYPE type;
    const char16_t* text;
    Variant expected;
  } cases[] = {
      {VT_R8, u"52.524", 52.524},
      {VT_R8, u"0.125", 0.125},
      {VT_R8, u"1,5", isGerman ? Variant(1.5) : refused},
      {VT_R8, u"1,234", isGerman ? Variant(1.234) : refused},
      {VT_R8, u"1,234.5", refused},
      {VT_R8, u"1.234,5", refused},
      {VT_I4, u"1.234.567", refused},
      {VT_I4, u"1 234", refused},
      {VT_DATE, u"2024-05-31", day},
      {VT_DATE, u"2024-05-31T00:00:00Z", day},
      {VT_DATE, u"2024-05-31 18:00", Variant::ofDate(45443.75)},
      {VT_DATE, u"18:00:00.000", Variant::ofDate(0.75)},
      {VT_DATE, u"05/06/2024", refused},
      {VT_DATE, u"31.05.2024", refused},
      {VT_DATE, u"05-06-07", refused},
  };
  for (const auto& [type, text, expected] : cases) {
    const Variant given(text);
    Variant read;
    const HRESULT result = VariantChangeTypeEx(&read, &given, LOCALE_USER_DEFAULT, 0, type);
    EXPECT_EQ(result == S_OK, expected.vt != VT_EMPTY) << toUtf8(text);
    // The expected value is brought to the type under test first, so that types are not what
    // differs. A refused text ends the condition before that conversion is tried.
    EXPECT_TRUE(result != S_OK || equalValues(read, converted(expected, type))) << toUtf8(text);
  }
}

// --- Rows of other tables --------------------------------------------------------------------------------

class WorkspaceKindTest : public testing::TestWithParam<Guid> {
 protected:
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file("kind"), GetParam());
};
INSTANTIATE_TEST_SUITE_P(Kinds, WorkspaceKindTest,
                         testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory));

TEST_P(WorkspaceKindTest, InsertRowConvertsValuesLikePutValue) {
  // The time is minute 785 of the day, which is 13:05, and the day is 2024-05-31.
  constexpr double kDay = 45443, kTime = 785 / 1440.0;
  const char16_t* const guid = u"{ABCDEFAB-CDEF-ABCD-EFAB-CDEFABCDEFAB}";
  // Entries that are refused leave `stored` empty. Times within 0.4 milliseconds of a whole second
  // snap to it, while the logger's .123456 and .9994 stay. Below day 0 this needs care: -3 plus
  // 0.4 milliseconds means day -2 shortly before its end, as the fraction counts forwards, so it
  // rounds to the midnight of day -1.
  const struct {
    vornFieldType from;
    Variant given;
    vornFieldType to;
    HRESULT expected;
    Variant stored;
  } cases[] = {
      {vornFieldTypeInteger, {}, vornFieldTypeInteger, S_OK, Variant::null()},
      {vornFieldTypeDate, {}, vornFieldTypeString, S_OK, Variant::null()},
      {vornFieldTypeString, u"decade", vornFieldTypeGUID, error::FieldError},
      {vornFieldTypeInteger, 5, vornFieldTypeGUID, error::FieldError},
      {vornFieldTypeString, u"", vornFieldTypeGUID, S_OK, Variant::null()},
      {vornFieldTypeString, u"abcdefab-cdef-abcd-efab-cdefabcdefab", vornFieldTypeGUID, S_OK, guid},
      {vornFieldTypeString, u"2024-05-06T07:08:09+02:00", vornFieldTypeTimestampOffset, E_INVALIDARG},
      {vornFieldTypeDate, Variant::ofDate(kDay), vornFieldTypeTimestampOffset, E_INVALIDARG},
      {vornFieldTypeString, u"text", vornFieldTypeBlob, E_INVALIDARG},
      {vornFieldTypeString, u"soon", vornFieldTypeDate, error::ValueTypeMismatch},
      {vornFieldTypeDate, Variant::ofDate(kDay), vornFieldTypeString, S_OK, u"2024-05-31"},
      {vornFieldTypeTimeOnly, Variant::ofDate(0), vornFieldTypeString, S_OK, u"00:00:00"},
      {vornFieldTypeDate, Variant::ofDate(kDay + kTime), vornFieldTypeTimeOnly, S_OK, Variant::ofDate(kTime)},
      {vornFieldTypeDate, Variant::ofDate(kDay + 1 - 1e-11), vornFieldTypeDateOnly, S_OK, Variant::ofDate(kDay + 1)},
      // Times that are not quite a whole second, because they were computed.
      {vornFieldTypeDate, Variant::ofDate(kDay + kTime - 0.4 / kMilliseconds), vornFieldTypeDate, S_OK,
       Variant::ofDate(kDay + kTime)},
      {vornFieldTypeDate, Variant::ofDate(kDay + 1 - 0.4 / kMilliseconds), vornFieldTypeDateOnly, S_OK,
       Variant::ofDate(kDay + 1)},
      {vornFieldTypeDate, Variant::ofDate(-2 - kTime - 0.4 / kMilliseconds), vornFieldTypeDate, S_OK,
       Variant::ofDate(-2 - kTime)},
      {vornFieldTypeDate, Variant::ofDate(-3 + 0.4 / kMilliseconds), vornFieldTypeDate, S_OK, Variant::ofDate(-1)},
      {vornFieldTypeTimeOnly, Variant::ofDate(kTime + 0.4 / kMilliseconds), vornFieldTypeTimeOnly, S_OK,
       Variant::ofDate(kTime)},
      {vornFieldTypeDate, Variant::ofDate(kDay + kTime - 0.4 / kMilliseconds), vornFieldTypeString, S_OK,
       u"2024-05-31 13:05:00"},
      // Those of a GPS logger.
      {vornFieldTypeDate, u"2024-05-31 08:00:00.123456", vornFieldTypeString, S_OK, u"2024-05-31 08:00:00.123456"},
      {vornFieldTypeDate, u"2024-05-31 08:00:00.9994", vornFieldTypeString, S_OK, u"2024-05-31 08:00:00.9994"},
  };
  int tables = 0;
  for (const auto& [from, given, to, expected, stored] : cases) {
    const std::u16string number = toUtf16(std::to_string(++tables));
    SCOPED_TRACE(toUtf8(number));
    const auto tableOf = [&](const char16_t* name, vornFieldType type) {
      return newTable(workspace, (name + number).c_str(),
                      newFields({newField(u"ID", vornFieldTypeOID), newField(u"V", type)}));
    };
    const auto source = tableOf(u"From", from), target = tableOf(u"To", to);
    // The source row holds the value as its own field type has stored it, while put_Value below
    // gets the value as given. Both must lead to the same result in the target.
    const auto row = getRow(source, insert(source, {{}, given}));
    // The second pass runs in an edit session on the same target table, and the rows of the first
    // pass stay there.
    for (const bool isEditing : {false, true}) {
      if (isEditing) check(query<IWorkspaceEdit>(workspace)->StartEditing());
      Ref<IRow> own;
      check(target->CreateRow(own.out()));
      EXPECT_EQ(own->put_Value(1, &given), expected);
      // After a refusal the row is not stored, so it adds nothing to the count below.
      if (expected == S_OK) {
        check(own->Store());
        EXPECT_TRUE(equalValues(valueOf(own, 1), stored));
      }
      Variant oid;
      EXPECT_EQ(openInsert(target)->InsertRow(row.get(), oid.out()), expected) << lastError();
      const auto cursor = search(target, nullptr);
      int count = 0;
      for (; const auto found = next(cursor); ++count) EXPECT_TRUE(equalValues(valueOf(found, 1), stored));
      // Each pass adds one row by Store and one by InsertRow, so there are two rows after the
      // first pass and four after the second. A refused value must leave the table empty.
      EXPECT_EQ(count, expected == S_OK ? 2 + 2 * isEditing : 0);
    }
    check(query<IWorkspaceEdit>(workspace)->StopEditing(VARIANT_TRUE));
    if (to != vornFieldTypeGUID) continue;
    // The GUIDs are put into lower case behind the library's back, and must still be read in the
    // upper-case form. For the entries with a null, lower(V) stays null, and for refused ones
    // there are no rows to visit.
    check(workspace->ExecuteSQL(BString(u"UPDATE To" + number + u" SET V = lower(V)")));
    for (const auto cursor = search(target, nullptr); const auto found = next(cursor);)
      EXPECT_TRUE(equalValues(valueOf(found, 1), stored));
  }
}

// Each departure is 15 minutes after the last one. By evening, the sum of the steps is some microseconds off.
TEST_P(WorkspaceKindTest, ATimetableThatWasAddedUpIsFoundAgain) {
  const auto newTimes = [&](const char16_t* name) {
    return newTable(workspace, name,
                    newFields({newField(u"ID", vornFieldTypeOID), newField(u"Leaves", vornFieldTypeDate)}));
  };
  const auto trips = newTimes(u"Trips"), reservations = newTimes(u"Reservations");
  // The relation joins the two tables on the time itself. A trip is stored from the computed
  // number and its reservation from exact text, so they meet only if both end up as the same
  // stored value.
  const auto reserved = newRelation(trips, reservations,
                                    {.name = u"TripReservations",
                                     .cardinality = vornRelCardinalityOneToMany,
                                     .originPrimaryKey = u"Leaves",
                                     .originForeignKey = u"Leaves"});
  check(query<IWorkspaceEdit>(workspace)->StartEditing());
  const char* const days[] = {"05-31", "06-01", "06-02"};
  double time = 45443;
  // `time` is deliberately added up and not computed from `minutes`, which stays exact. The loop
  // makes 96 departures a day for three days.
  for (int minutes = 0; minutes < 3 * 1440; minutes += 15, time += 15.0 / 1440) {
    const std::string text =
        fmt::format("2024-{} {:02}:{:02}:00", days[minutes / 1440], minutes / 60 % 24, minutes % 60);
    SCOPED_TRACE(text);
    const auto trip = createRow(trips, {{}, Variant::ofDate(time)});
    ASSERT_EQ(trip->Store(), S_OK) << lastError();
    const int64_t reservation = insert(reservations, {{}, toUtf16(text)});
    const auto found = next(search(trips, where(u"Leaves = '" + toUtf16(text) + u"'"), false));
    ASSERT_TRUE(found);
    VARIANT_BOOL isEqual = VARIANT_FALSE;
    // The trip in memory is compared with the row that the query found, so after Store the object
    // itself must hold the value that the table has, not the number it was given.
    EXPECT_EQ(query<IRowCompare>(trip)->IsEqual(found.get(), &isEqual), S_OK) << lastError();
    EXPECT_TRUE(isEqual);
    EXPECT_EQ(relatedIds(reserved, trip), Oids{reservation});
  }
  check(query<IWorkspaceEdit>(workspace)->StopEditing(VARIANT_TRUE));
  // The pattern matches the stored text, so no departure may keep a fraction of a second. The
  // three midnights count as well, so they must be stored with their time.
  EXPECT_EQ(count(trips, where(u"Leaves LIKE '%:00'")), 3 * 96);
}

TEST_P(WorkspaceKindTest, ExistingRowsGetAValueForANewFieldThatIsNotNullable) {
  const auto table = newTable(workspace, u"Things", newFields({newField(u"ID", vornFieldTypeOID)}));
  const int64_t oid = insert(table, {{}});
  // Without a default value the existing row gets 0 or an empty string, depending on the type. For
  // a blob without one the field is refused.
  const struct {
    vornFieldType type;
    Variant defaultValue, expected;  // an empty one: the field is refused
  } cases[] = {{vornFieldTypeInteger, 7, 7},
               {vornFieldTypeDouble, {}, 0.0},
               {vornFieldTypeString, {}, u""},
               {vornFieldTypeTimeOnly, Variant::ofDate(0.75), Variant::ofDate(0.75)},
               {vornFieldTypeBlob, {}, {}}};
  // Counts the fields that the table should have, starting with the ID, and so it is also the
  // index of the next one. It goes up only after an accepted field, and the last check thus shows
  // that a refused one was not added.
  int fields = 1;
  for (const auto& [type, defaultValue, expected] : cases) {
    SCOPED_TRACE(type);
    const auto field = newField((u"F" + toUtf16(std::to_string(type))).c_str(), type);
    check(field->put_IsNullable(VARIANT_FALSE));
    if (!defaultValue.isNull()) check(field->put_DefaultValue(&defaultValue));
    EXPECT_EQ(table->AddField(field.get()), expected.isNull() ? error::FieldNotNullable : S_OK) << lastError();
    if (!expected.isNull()) {
      EXPECT_TRUE(equalValues(valueOf(getRow(table, oid), fields++), expected));
    }
    EXPECT_EQ(ask(*fieldsOf(table), &IFields::get_FieldCount), fields);
  }
}

// --- What cannot be stored -------------------------------------------------------------------------------

TEST_P(WorkspaceKindTest, EveryWayToWriteRefusesWhatCannotBeStored) {
  const auto name = newField(u"Name", vornFieldTypeString, 3);
  check(name->put_IsNullable(VARIANT_FALSE));
  const auto things = newTable(
      workspace, u"Things", newFields({newField(u"ID", vornFieldTypeOID), name, newField(u"N", vornFieldTypeDouble)}));
  const int64_t valid = insert(things, {{}, u"abc", 1.0});
  // A folder workspace records its edits in another table.
  check(query<IWorkspaceEdit>(workspace)->StartEditing());
  // The name may have three characters and must not be missing. The number 1234 is refused for its
  // length too, because it becomes a text of four characters.
  const struct {
    std::vector<Variant> values;
    HRESULT expected;
  } cases[] = {
      {{{}, {}, 1.0}, error::FieldNotNullable},
      {{{}, u"abcd", 1.0}, error::FieldError},
      {{{}, u"abc", std::nan("")}, error::ValueTypeMismatch},
      {{{}, 1234, 1.0}, error::FieldError},
  };
  const auto loading = query<ITableLoadMode>(things);
  for (const auto& [values, expected] : cases) {
    SCOPED_TRACE(&values - &cases[0].values);
    EXPECT_EQ(createRow(things, values)->Store(), expected);
    EXPECT_NE(lastError(), "");
    for (const bool isLoading : {false, true}) {
      // Load mode is switched on only in the local workspace. The folder workspace still runs the
      // second pass, with the other kind of insert cursor alone.
      const bool loads = isLoading && GetParam() == CLSID_LocalWorkspaceFactory;
      if (loads) check(loading->put_LoadMode(VARIANT_TRUE));
      Variant oid;
      EXPECT_EQ(openInsert(things, isLoading)->InsertRow(newBuffer(things, values).get(), oid.out()), expected);
      // Load mode is switched off again at once, so the next case starts with plain Store under
      // the usual conditions.
      if (loads) check(loading->put_LoadMode(VARIANT_FALSE));
    }
    // The case that leaves the name out has no value to set on an existing row.
    if (values[1].vt == VT_EMPTY) continue;
    const auto row = getRow(things, valid);
    // Setting the values succeeds, and the refusal comes from Store. The valid row is read anew
    // for each case, so a bad value from one case does not reach the next.
    for (const int32_t field : {1, 2}) setValue(row, field, values[field]);
    EXPECT_EQ(row->Store(), expected);
  }
  EXPECT_EQ(count(things), 1);
  check(query<IWorkspaceEdit>(workspace)->StopEditing(VARIANT_TRUE));

  // Values that another program has stored stay as they are until they change.
  check(workspace->ExecuteSQL(BString(u"UPDATE Things SET Name = 'abcdef'")));
  check(query<IWorkspaceEdit>(workspace)->StartEditing());
  const auto row = getRow(things, valid);
  setValue(row, 2, 2.0);
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  check(query<IWorkspaceEdit>(workspace)->StopEditing(VARIANT_TRUE));
  EXPECT_TRUE(equalValues(valueOf(getRow(things, valid), 2), Variant(2.0)));
}

// SQLite takes a type that it doesn't know for a numeric one, and converts the strings that look like numbers.
TEST_P(WorkspaceKindTest, RefusesStringsThatAColumnCannotKeep) {
  check(workspace->ExecuteSQL(BString(u"CREATE TABLE Towns (ID INTEGER PRIMARY KEY, Code STRING, Note TEXT(9))")));
  const auto towns = openTable(workspace, u"Towns");
  // What counts is whether the text would come back unchanged. 1067 survives as a number, but
  // 01067 would lose its zero, 1e5 would become 100000 and 5.0 would become 5. The 20 digits
  // exceed a 64-bit integer and would lose precision. 0x10 and 5 oaks do not look like numbers to
  // SQLite and stay text.
  const struct {
    const char16_t* text;
    bool isKept;
  } cases[] = {{u"Dresden", true}, {u"", true},     {u"1067", true}, {u"0x10", true}, {u"5 oaks", true},
               {u"01067", false},  {u"1e5", false}, {u"5.0", false}, {u" 5", false},  {u"12345678901234567890", false},
               {u"5.25", true}};
  for (const auto& [text, isKept] : cases) {
    SCOPED_TRACE(toUtf8(text));
    const HRESULT expected = isKept ? S_OK : error::FieldError;
    const auto row = createRow(towns, {{}, text, text});
    EXPECT_EQ(row->Store(), expected);
    if (isKept) {
      const auto stored = getRow(towns, oidOf(row));
      for (const int32_t field : {1, 2}) EXPECT_TRUE(equalValues(valueOf(stored, field), Variant(text)));
    } else {
      // The message must name the type of the column. The code alone is not enough, since a string
      // that is too long gives FieldError as well.
      EXPECT_NE(lastError().find("STRING"), std::string::npos) << lastError();
    }
    // Here only Code is filled and Note stays empty, so the result depends on the STRING column
    // alone.
    EXPECT_EQ(openInsert(towns)->InsertRow(newBuffer(towns, {{}, text}).get(), nullptr), expected);
  }
  const auto kept = std::ranges::count_if(cases, [](const auto& each) { return each.isKept; });
  // Each kept text was written twice, by Store and by InsertRow. Six of the eleven texts are kept,
  // so twelve rows are expected, and none from a refused one.
  EXPECT_EQ(count(towns), 2 * kept);
}

}  // namespace
}  // namespace vorn::stored
