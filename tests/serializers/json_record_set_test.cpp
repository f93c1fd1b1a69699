// Record sets written to JSON and read back.
#include <gmock/gmock.h>

#include "platform/component.h"
#include "serializers/documents.h"

namespace vorn::stored {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

Variant propertyOf(const Ref<IPropertySet>& properties, const char16_t* name) {
  Variant value;
  // The out pointer writes into the local Variant, so the result of GetProperty is checked before
  // the value is handed on.
  check(properties->GetProperty(BString(name), value.out()));
  return value;
}

// A document with one field named F, up to its rows.
std::string oneField(const std::string& type) {
  // The text stops after the colon of "rows", so the caller adds the array and the closing brace:
  // oneField("Integer") + "[[1.5]]}" is a complete document with one row.
  return R"({"fields":[{"name":"F","type":"vornFieldType)" + type + R"("}],"rows":)";
}

// A host's implementation of IRecordSet, which has none of the library's other interfaces.
class HostRecordSet final : public Implements<HostRecordSet, IRecordSet> {
 public:
  static constexpr ClassInfo about{.name = u"HostRecordSet"};
  explicit HostRecordSet(Ref<ITable> table) : table_(std::move(table)) {}
  HRESULT get_Fields(IFields** fields) noexcept override { return table_->get_Fields(fields); }
  // A record set has no filter of its own to pass on, so the null filter makes the search run over
  // the whole table.
  HRESULT Search(VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return table_->Search(nullptr, recycling, cursor);
  }

 private:
  const Ref<ITable> table_;
};

class JsonRecordSetTest : public testing::Test {
 protected:
  // GoogleTest constructs the fixture anew for each test, so a test asks for its own workspace
  // before its body starts. The last test depends on finding no datasets left in it.
  const Ref<IWorkspace> workspace = scratchWorkspace();
};

TEST_F(JsonRecordSetTest, SeededTablesSurviveOnBothSidesOfTheMemoryLimit) {
  // The limit is 2000 rows: 1999 and 2000 must stay in memory and 2001 must not, while 0 covers a
  // document whose rows array is empty.
  for (const int rows : {0, 1999, 2000, 2001})
    for (const bool isJoin : {false, true}) {
      SCOPED_TRACE(testing::Message() << rows << " rows, join " << isJoin);
      // The joined variant is also the one without an ObjectID, so reading back has to work for
      // rows that have no identifier.
      const auto table =
          seededTable(workspace, u"Things", {.rows = rows, .hasObjectId = !isJoin, .hasJoinedNames = isJoin});
      const JsonInput read(jsonOf(recordSetOf(table)));
      ASSERT_TRUE(sameRows(read.rows(), snapshotOf(table)));
      EXPECT_EQ(isInMemory(read.set), rows <= 2000);
      // The property's value is itself a property set, which maps a field's name in the document
      // to its original name, here T_Name to T.Name. The lookup of T_Name is skipped for a plain
      // table, because the left side of the || already decides.
      const auto names = query<IPropertySet>(propertyOf(read.properties, u"FieldNameMap").punkVal);
      EXPECT_TRUE(!isJoin || equalValues(propertyOf(names, u"T_Name"), Variant(u"T.Name")));
      // The next pass creates a table named Things again in the same workspace, so this one has to
      // go first.
      check(query<IDataset>(table)->Delete());
    }
}

TEST_F(JsonRecordSetTest, WritesARecordSetThatAHostImplements) {
  const auto table = seededTable(workspace, u"Things");
  // Through this wrapper the writer gets nothing but get_Fields and Search, so it must manage
  // without asking for the other interfaces of a record set.
  EXPECT_TRUE(sameRows(JsonInput(jsonOf(make<HostRecordSet, IRecordSet>(table))).rows(), snapshotOf(table)));
}

TEST_F(JsonRecordSetTest, ExtremeValuesKeepTheirTextAndValue) {
  // The rows are compared as text, so they are spelled exactly as the writer spells them. They
  // include both ends of the 64-bit range, an ObjectID beyond 32 bits, the smallest positive
  // double, and infinities and NaN as strings because JSON has no numbers for them. An empty
  // string and null stay distinct.
  const std::pair<const char*, const char*> cases[] = {
      {"BigInteger", "[[9223372036854775807],[-9223372036854775808]]"},
      {"OID", "[[5000000000]]"},
      {"Double", R"([["INF"],["-INF"],["NaN"],[5e-324],[0.1]])"},
      {"Single", R"([["INF"],[3.4028235e+38],[0.1]])"},
      {"Date", "[[-2209226400001],[1714979289123]]"},
      {"String", R"([[""],[null],["\u0000😀"]])"},
      {"Blob", R"([[""],[null],["AP8="]])"},
      {"Raster", R"([[null],["AP8="]])"},
  };
  for (const auto& [type, rows] : cases) {
    const JsonInput read(oneField(type) + rows + "}");
    ASSERT_EQ(read.result, S_OK) << type << lastError();
    // Matching the end of the document proves two things: the rows come back character for
    // character, and they are the last member written.
    EXPECT_THAT(jsonOf(read.set), EndsWith(std::string("\"rows\":") + rows + "}"));

    // This document has rows but no fields, so the reader depends on the fields passed beside it.
    // They come from the first result, and both ways must write the same document.
    const JsonInput rowsFirst(std::string("{\"rows\":") + rows + '}', ask(*read.set, &IRecordSet::get_Fields));
    ASSERT_EQ(rowsFirst.result, S_OK) << type << lastError();
    EXPECT_EQ(jsonOf(rowsFirst.set), jsonOf(read.set));
  }
}

TEST_F(JsonRecordSetTest, ReportsThatTheLimitCutTheRowsShort) {
  const auto set = recordSetOf(seededTable(workspace, u"Things", {.rows = 3}));
  // The table has three rows. A limit of 2 drops one, so LimitExceeded is true; a limit of 3 is
  // reached but drops nothing, so it is false.
  for (const int32_t limit : {2, 3}) {
    check(query<IRecordSetInit>(set)->put_MaxRecordCount(limit));
    const JsonInput read(jsonOf(set));
    EXPECT_EQ(std::ssize(read.rows()), limit);
    EXPECT_TRUE(equalValues(propertyOf(read.properties, u"LimitExceeded"), Variant(limit == 2)));
  }
}

TEST_F(JsonRecordSetTest, ProjectsAndDensifiesCopiesOfTheShapes) {
  // The rows of a record set in memory are live objects, so a change to their shapes would last.
  const auto set = JsonInput(jsonOf(recordSetOf(seededTable(workspace, u"Things")))).set;
  // The text before any conversion is the reference for the end of the test, where the same set is
  // written again.
  const std::string before = jsonOf(set);
  const Snapshot original = snapshotOf(set);
  const auto options = create<IGeometryResultOptions>(CLSID_GeometryResultOptions);
  check(options->put_DensifyGeometries(VARIANT_TRUE));
  check(options->put_MaximumSegmentLength(0.5));
  // A maximum segment length of 0.5 adds vertices, which shows as more than 500 extra characters
  // of output.
  EXPECT_GT(jsonOf(set, propertySetOf(u"GeometryResultOptions", options)).size(), before.size() + 500);

  const JsonOutput out;
  int32_t count = 0;
  // This second conversion projects to spatial reference 4326 while writing, again from the same
  // live rows.
  ASSERT_EQ(
      out.serializer->WriteRecordSetEx3(nullptr, set.get(), nullptr, VARIANT_FALSE, &count, reference(4326).get()),
      S_OK);
  EXPECT_EQ(count, 10);
  for (const auto& row : JsonInput(out.text()).rows()) {
    // A row may lack a shape, and a null value has no geometry to query.
    if (row.at(u"Shape").isNull()) continue;
    const auto shape = query<IGeometry>(row.at(u"Shape").punkVal);
    EXPECT_EQ(ask(*ask(*shape, &IGeometry::get_SpatialReference), &ISpatialReference::get_FactoryCode), 4326u);
    // The factory code alone would also pass if the shape were merely relabelled, so the
    // coordinates are checked too: after projection a curve starts near x = 9.
    EXPECT_NEAR(ask(*ask(*query<ICurve>(shape), &ICurve::get_StartPoint), &IPoint::get_X), 9, 0.1);
  }

  // Had either write worked on the shapes themselves, the added vertices or the new coordinates
  // would show up here.
  EXPECT_EQ(jsonOf(set), before);
  const Snapshot after = snapshotOf(set);
  EXPECT_TRUE(sameRows(after, original));
  for (const auto& row : after)
    if (const Variant& shape = row.at(u"Shape"); !shape.isNull()) {
      EXPECT_TRUE(ask(*query<IGeometry>(shape.punkVal), &IGeometry::get_SpatialReference));
    }
}

TEST_F(JsonRecordSetTest, OmitsGeometryAndAddsTheCallersMembers) {
  // One row and two fields are selected, so with the geometry left out the rows must shrink to
  // exactly [[3]].
  const auto set = recordSetOf(seededTable(workspace, u"Things"), where(u"OBJECTID = 3", u"OBJECTID,Shape"));
  const auto members = create<IJSONObject>(CLSID_JSONObject);
  const JsonOutput out;
  // Both calls share one output and one JSON object. The refused call comes first, so the text
  // checked afterwards also shows that it left nothing behind.
  const auto write = [&](const char16_t* json) {
    check(members->Parse(BString(json)));
    return out.serializer->WriteRecordSetEx4(nullptr, set.get(), nullptr, VARIANT_TRUE, nullptr, nullptr,
                                             members.get());
  };
  // The document writes a member named rows itself, so a caller's member of that name is refused
  // rather than written twice.
  EXPECT_EQ(write(uR"({"rows":1})"), E_INVALIDARG);
  ASSERT_EQ(write(uR"({"page":[1]})"), S_OK);
  EXPECT_THAT(out.text(), AllOf(testing::StartsWith(R"({"page":[1],"fields":[)"), EndsWith(R"("rows":[[3]]})")));

  const JsonOutput converted;
  // The converter is told to drop the geometry by a WriteGeometry property instead of an argument.
  // The Shape field must then vanish from the field list as well as from the rows.
  EXPECT_EQ(create<IJSONConverterGdb>(CLSID_JSONConverterGdb)
                ->WriteRecordSet(converted.writer.get(), nullptr, propertySetOf(u"WriteGeometry", false).get(), nullptr,
                                 set.get(), nullptr, VARIANT_FALSE),
            S_OK);
  EXPECT_THAT(converted.text(), AllOf(Not(HasSubstr("Shape")), EndsWith(R"("rows":[[3]]})")));
}

TEST_F(JsonRecordSetTest, AFailedWriteYieldsNoDocument) {
  const auto table = newTable(workspace, u"Texts", newFields({newField(u"F", vornFieldTypeString, 9)}));
  insert(table, {u"fine"});
  // A lone high surrogate is not valid UTF-16 and has no UTF-8 form. It stands in the second row,
  // so the failure comes when the document has already been begun.
  insert(table, {u"\xD800"});
  const auto set = create<IRecordSetInitImpl>(CLSID_RecordSet);
  check(set->SetSourceCursor(search(table).get(), fieldsOf(table).get()));
  const JsonOutput out;
  EXPECT_EQ(out.front->WriteObject(set.get(), nullptr), E_INVALIDARG);
  SAFEARRAY* bytes = nullptr;
  // After the failed write the writer refuses to give out its bytes, so a caller cannot take half
  // a document for a whole one.
  EXPECT_EQ(out.writer->GetOutput(&bytes), E_UNEXPECTED);
}

TEST_F(JsonRecordSetTest, TheCallersFieldsAreMatchedByNameOrElseByPosition) {
  const auto fields = newFields({newField(u"B", vornFieldTypeDouble), newField(u"A", vornFieldTypeString, 5)});
  // The names differ in case and order from the caller's fields, and x matches none of them. For
  // the row ["t",0,7], a goes to A, the 0 of x is dropped, and b goes to B, where the integer 7
  // becomes 7.0.
  const std::string described =
      R"("fields":[{"name":"a","type":"vornFieldTypeString"},)"
      R"({"name":"x","type":"vornFieldTypeDate"},{"name":"b","type":"vornFieldTypeInteger"}])";
  const std::string rows = R"("rows":[["t",0,7]])";
  const Snapshot expected = {{{u"A", u"t"}, {u"B", 7.0}}};
  // The fields may come before the rows or after them. The third document has no fields, so its
  // values go by position: 7 to B and "t" to A.
  for (const std::string& members :
       {described + ',' + rows, rows + ',' + described, std::string(R"("rows":[[7,"t"]])")}) {
    EXPECT_TRUE(sameRows(JsonInput('{' + members + '}', fields).rows(), expected)) << members;

    // The converter takes a document that is already parsed, and it must match the fields by the
    // same rules as the reader of text.
    const auto json = create<IJSONObject>(CLSID_JSONObject);
    check(json->Parse(BString(toUtf16('{' + members + '}'))));
    Ref<IRecordSet> set;
    ASSERT_EQ(create<IJSONConverterGdb>(CLSID_JSONConverterGdb)
                  ->ToRecordSet(json.get(), fields.get(), nullptr, set.out(), nullptr),
              S_OK);
    EXPECT_TRUE(sameRows(snapshotOf(query<IRecordSet2>(set)), expected)) << members;
  }
}

TEST_F(JsonRecordSetTest, RefusesInvalidDocuments) {
  std::string wide = R"({"rows":[],"fields":[)";
  // These are 4096 fields, and the first case appends one more, so 4097 fields are too many.
  for (int i = 0; i < 4096; ++i) wide += R"({"name":"F"},)";
  // The expected codes tell the kinds of failure apart. Broken syntax or a row of the wrong shape
  // gives E_INVALIDARG, while a well-formed value that its field cannot hold gives
  // ValueTypeMismatch, such as 32768, one more than a small integer's greatest value. The run of
  // 100,000 brackets checks that deep nesting is refused without exhausting the stack.
  const std::pair<std::string, HRESULT> cases[] = {
      {wide + R"({"name":"F"}]})", E_FAIL},
      {"[]", DISP_E_TYPEMISMATCH},
      {R"({"rows":[]})", error::MissingJsonParameter},
      {R"({"fields":[]})", error::MissingJsonParameter},
      {R"({"fields":[{}],"rows":[]})", E_INVALIDARG},
      {R"({"fields":[null],"rows":[]})", E_INVALIDARG},
      {R"({"a":)" + std::string(100'000, '['), E_INVALIDARG},
      {oneField("Integer") + "[]} x", E_INVALIDARG},
      {oneField("Integer") + "[1]}", E_INVALIDARG},
      {oneField("Integer") + "[[]]}", E_INVALIDARG},
      {oneField("Integer") + "[[1,2]]}", E_INVALIDARG},
      {oneField("Integer") + "[[1.5]]}", error::ValueTypeMismatch},
      {oneField("Integer") + "[[true]]}", error::ValueTypeMismatch},
      {oneField("SmallInteger") + "[[32768]]}", error::ValueTypeMismatch},
      {oneField("BigInteger") + "[[9223372036854775808]]}", error::ValueTypeMismatch},
      {oneField("Single") + "[[1e39]]}", error::ValueTypeMismatch},
      {oneField("Date") + "[[9.9e14]]}", error::ValueTypeMismatch},
      {oneField("String") + "[[{}]]}", error::ValueTypeMismatch},
      {oneField("Blob") + R"([["*"]]})", error::ValueTypeMismatch},
  };
  for (const auto& [json, result] : cases) EXPECT_EQ(JsonInput(json).result, result) << json.substr(0, 100);

  // A service may answer with an error object instead of a record set, and its message has to
  // reach the caller.
  EXPECT_EQ(JsonInput(R"({"error":{"code":400,"message":"No such layer"}})").result, E_FAIL);
  EXPECT_THAT(lastError(), HasSubstr("No such layer"));
  EXPECT_EQ(JsonInput('{' + std::string(100'000, '\n') + '?').result, E_INVALIDARG);
  EXPECT_THAT(lastError(), AllOf(HasSubstr("line 100001"), testing::SizeIs(testing::Lt(1000u))));
}

TEST_F(JsonRecordSetTest, SurvivesDamage) {
  const std::string json = jsonOf(recordSetOf(seededTable(workspace, u"Things", {.rows = 2})));
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    // The remainder is less than the size, so at least the last character is missing and the
    // document cannot be complete.
    EXPECT_EQ(JsonInput(json.substr(0, random() % json.size())).result, E_INVALIDARG);
    std::string changed = json;
    // Odd passes change a character anywhere, and even passes change one of the last 600, which
    // gives the end of the document more hits than chance would.
    changed[json.size() - 1 - random() % (i % 2 ? json.size() : 600)] = "09-e.\"[]{},x"[random() % 12];
    // One changed character can leave a valid document, so success is allowed, but the rows must
    // still be readable and no more than the two written.
    if (const JsonInput read(changed); read.set) {
      EXPECT_LE(read.rows().size(), 2u);
    }
  }
}

TEST_F(JsonRecordSetTest, ADocumentThatBreaksOffAfterTheSpillLeavesNoTable) {
  std::string json = oneField("Integer") + "[";
  // 2500 rows exceed the 2000 that stay in memory, so a table already holds rows when the text
  // ends after a comma.
  for (int i = 0; i < 2500; ++i) json += "[1],";
  EXPECT_EQ(JsonInput(json).result, E_INVALIDARG);
  Ref<IEnumDataset> tables;
  Ref<IDataset> table;
  check(workspace->get_Datasets(vornDTAny, tables.out()));
  // S_FALSE from the first call of Next means that the enumeration is empty, so the table made for
  // the rows was removed.
  EXPECT_EQ(tables->Next(table.out()), S_FALSE);
}

}  // namespace
}  // namespace vorn::stored
