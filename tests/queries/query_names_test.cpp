/*
 * Checks the name objects that describe a query without running it: a dataset name, the name of a
 * workspace and a query definition. Typically a test builds a name with nameOf, sends it through a
 * stream and opens the loaded copy with rowsNamed, so saving, loading and opening are checked
 * together by the rows that come out. Other tests cover names that are incomplete, were written in
 * an older format or contain unwanted SQL.
 */
#include <vorn/query_definitions.h>

#include "platform/component.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

// Adds builders for names to the tables of Towns. The static helpers need no workspace of the
// fixture, because a name carries the name of its own.
struct QueryNames : Towns {
  // Each step goes through check, so a test does not go on with a half-filled name. The class is a
  // parameter because table and feature query names share these interfaces.
  Ref<IQueryName2> nameOf(const Texts& texts, const Guid& clsid = CLSID_TableQueryName) {
    const auto name = create<IQueryName2>(clsid);
    check(query<IDatasetName>(name)->put_Name(BString(u"Found")));
    check(query<IDatasetName>(name)->putref_WorkspaceName(workspaceName().get()));
    check(name->putref_QueryDef(define(texts).get()));
    return name;
  }
  static std::string rowsNamed(const Ref<IUnknown>& name) {
    return rowsOf(search(query<ITable>(ask(*query<IName>(name), &IName::Open))));
  }
  // Saving leaves the stream at its end. Without the Seek, a Load from the returned stream would
  // find nothing to read.
  static Ref<IStream> bodyOf(const Ref<IQueryName2>& name) {
    Ref<IStream> stream;
    check(CreateMemoryStream(stream.out()));
    check(query<IPersistStream>(name)->Save(stream.get(), true));
    check(stream->Seek(0, SeekFrom::Start, nullptr));
    return stream;
  }
};

// A definition without IClone.
class Uncopyable final : public Implements<Uncopyable, IQueryDefinition> {
 public:
  // The methods below all fail with E_NOTIMPL, so the E_NOINTERFACE expected when this class is
  // set as a query can only stem from the missing interface.
  static constexpr ClassInfo about{.name = u"Uncopyable"};
  HRESULT get_Tables(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_Tables(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_SubFields(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_SubFields(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WhereClause(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_WhereClause(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT Evaluate(ICursor**) noexcept override { return E_NOTIMPL; }
};

TEST_F(QueryNames, TheNameOfAResultOpensItAgainAfterLoading) {
  // The condition on North leaves Elm alone. Selecting a shape turns the result from a table into
  // a feature class, and the name must report that type before it is opened.
  for (const auto& [fields, type, rows] : {std::tuple{u"Towns.Name, Rank", vornDTTable, "Elm,7"},
                                           std::tuple{u"Rank, Shape", vornDTFeatureClass, "7,shape"}}) {
    const auto result = query<IDataset>(openQuery({kTownsWithLands, fields, u"Lands.Name = 'North'"}));
    const auto name = ask(*result, &IDataset::get_FullName);
    const auto loaded = throughStream(name.get());
    EXPECT_EQ(ask(*query<IDatasetName>(loaded), &IDatasetName::get_Type), type);
    EXPECT_EQ(rowsNamed(loaded), rows);
    // Null for the plain table, so the check runs for the second case only. The query says Shape,
    // but in a join the field is called Towns.Shape.
    if (const auto features = query<IFeatureClassName>(loaded)) {
      EXPECT_EQ(ask(*features, &IFeatureClassName::get_ShapeFieldName).view(), u"Towns.Shape");
    }
    expectDamageIsSurvived(name.get());
  }
}

TEST_F(QueryNames, KeepEveryClause) {
  // The clauses must come apart again where they were joined. The third case has ' ORDER BY '
  // inside a string literal, which must not be taken for the start of the postfix. The last one
  // has no field list: it selects all columns, yet the text must come back empty, not as "*".
  for (const auto& [texts, rows] :
       {std::pair{Texts{u"Towns", u"Land, COUNT(*)", u"(Land > 0)", u"", u" GROUP BY Land ORDER BY Land"}, "1,1;2,2"},
        std::pair{Texts{u"Towns", u"Name", u"", u"all", u"ORDER BY Name DESC LIMIT 1"}, "Oak"},
        std::pair{Texts{u"Towns", u"Land", u"Land > 1 AND Name <> ' ORDER BY '", u"DISTINCT", u""}, "2"},
        std::pair{Texts{u"Towns", u"", u"Land = 1", u"DISTINCT", u"LIMIT 5"}, "2,Elm,1,shape"}}) {
    // Two round trips show that a loaded name can itself be saved without loss.
    const auto loaded = throughStream(throughStream(nameOf(texts).get()).get());
    EXPECT_EQ(rowsNamed(loaded), rows);
    const auto definition = query<IQueryDefinition2>(ask(*query<IQueryName2>(loaded), &IQueryName::get_QueryDef));
    EXPECT_EQ(ask(*definition, &IQueryDefinition::get_SubFields).view(), texts.fields);
  }
  // These would be read as other queries.
  for (const Texts& texts :
       {Texts{u"Towns", u"*", u"Land = 1 --", u"", u"LIMIT 1"}, Texts{u"Towns", u"*", u"(1", u"", u"LIMIT 1"},
        Texts{u"Towns", u"*", u"Land = 1", u"", u"OR 1"}, Texts{u"Towns", u"Name", u"", u"Land,"}}) {
    // Put one after another, these clauses would change their meaning. "--" would hide LIMIT 1,
    // "(1" would draw it into the parenthesis, "OR 1" would extend the condition, and the prefix
    // "Land," would become another field. Save has to refuse them, since a loaded name could not
    // tell the difference.
    Ref<IStream> stream;
    check(CreateMemoryStream(stream.out()));
    EXPECT_EQ(query<IPersistStream>(nameOf(texts))->Save(stream.get(), true), error::InvalidSql);
  }
}

TEST_F(QueryNames, TheQueryThatWasSetLastIsOpenedAndSaved) {
  const auto name = nameOf({u"Lands", u"Name"});
  // Loads into a name that already has a query. The loaded one, on Rank, must replace the one on
  // Name both for saving and for get_QueryDef.
  ASSERT_EQ(query<IPersistStream>(name)->Load(bodyOf(nameOf({u"Lands", u"Rank"})).get()), S_OK);
  EXPECT_EQ(rowsNamed(throughStream(name.get())), "7;9");
  EXPECT_EQ(ask(*ask(*name, &IQueryName::get_QueryDef), &IQueryDefinition::get_SubFields).view(), u"Rank");

  // Now the other way round: a query that is set after loading replaces the loaded one.
  const auto loaded = query<IQueryName2>(throughStream(name.get()));
  const auto definition = define({u"Lands", u"OID"});
  ASSERT_EQ(loaded->putref_QueryDef(definition.get()), S_OK);
  check(definition->put_SubFields(BString(u"Name")));  // the name holds a clone
  // A definition that cannot be cloned is refused, and the query set before stays in place: the
  // rows below are still the OIDs 1 and 2.
  EXPECT_EQ(loaded->putref_QueryDef(make<Uncopyable, IQueryDefinition>().get()), E_NOINTERFACE);
  EXPECT_EQ(rowsNamed(loaded), "1;2");

  // Null is accepted and clears the query. The name then hands out an empty definition, not null.
  ASSERT_EQ(loaded->putref_QueryDef(nullptr), S_OK);
  EXPECT_EQ(ask(*ask(*loaded, &IQueryName::get_QueryDef), &IQueryDefinition::get_Tables).view(), u"");
}

TEST_F(QueryNames, NeedAWorkspaceThatOpens) {
  // Neither a missing workspace name nor one without any settings is enough to open the query.
  // Without a usable workspace there is also no definition to hand out, so get_QueryDef gives
  // null.
  const auto name = create<IQueryName2>(CLSID_TableQueryName);
  Ref<IUnknown> table;
  EXPECT_EQ(query<IName>(name)->Open(table.out()), error::QueryNotReady);
  check(query<IDatasetName>(name)->putref_WorkspaceName(create<IWorkspaceName>(CLSID_WorkspaceName).get()));
  EXPECT_EQ(query<IName>(name)->Open(table.out()), error::QueryNotReady);
  EXPECT_FALSE(ask(*name, &IQueryName::get_QueryDef));
}

// Only the query table factory can derive ObjectIDs from a key, so the workspace's own result must not be returned.
TEST_F(QueryNames, AKeyOrALocalCopyIsNotOpenedDirectly) {
  // The query selects just Rank, so a result opened directly has no ObjectIDs. HasOID therefore
  // shows that the table was made by the factory.
  const auto keyed = nameOf({u"Lands", u"Rank"}), copied = nameOf({u"Lands", u"Rank"});
  check(keyed->put_PrimaryKey(BString(u"Rank")));
  check(copied->put_CopyLocally(VARIANT_TRUE));
  for (const auto& name : {keyed, copied})
    EXPECT_TRUE(ask(*query<ITable>(ask(*query<IName>(name), &IName::Open)), &IClass::get_HasOID));
}

TEST_F(QueryNames, Version1HasNoKeyButHasTheFeatureValues) {
  Ref<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  // Writes the old format by hand, so the order of the writes matters: the version, three texts,
  // the workspace name, then fields, tables, condition and shape field, and last the two numbers.
  // The fields come before the tables, unlike in Texts.
  check(write(stream.get(), int16_t{1}));
  for (const std::u16string_view text : {u"Old", u"", u""}) check(write(stream.get(), text));
  check(write(stream.get(), workspaceName()));
  for (const std::u16string_view text : {u"Name", u"Towns", u"Land = 1", u"Outline"}) check(write(stream.get(), text));
  for (const int32_t number : {4, 11}) check(write(stream.get(), number));
  check(stream->Seek(0, SeekFrom::Start, nullptr));

  const auto name = nameOf({u"Lands"}, CLSID_FeatureQueryName);
  // Version 1 stores no key, so loading must leave this one as it is.
  check(name->put_PrimaryKey(BString(u"Kept")));
  ASSERT_EQ(query<IPersistStream>(name)->Load(stream.get()), S_OK);
  EXPECT_EQ(ask(*name, &IQueryName2::get_PrimaryKey).view(), u"Kept");
  const auto features = query<IFeatureClassName>(name);
  // Towns has no field called Outline, so this value can only come from the stream. The same goes
  // for the polygon type, as Towns holds points.
  EXPECT_EQ(ask(*features, &IFeatureClassName::get_ShapeFieldName).view(), u"Outline");
  EXPECT_EQ(ask(*features, &IFeatureClassName::get_ShapeType), vornGeometryPolygon);
  EXPECT_EQ(ask(*features, &IFeatureClassName::get_FeatureType), 11);
  EXPECT_EQ(rowsOf(ask(*ask(*name, &IQueryName::get_QueryDef), &IQueryDefinition::Evaluate)), "Elm");
}

TEST_F(QueryNames, SqlInALoadedNameChangesNothing) {
  // The path lies in the test's own folder, so the last check can see whether ATTACH has created a
  // file. The string must outlive the loop, because Texts keeps a bare pointer to its characters.
  const std::u16string other = u"Lands; ATTACH '" + wide(folder.file("other.db")).str() + u"' AS other";
  for (const Texts& texts :
       {Texts{u"Lands; DELETE FROM Lands"}, Texts{other.c_str()}, Texts{u"Lands", u"1; DROP TABLE Lands; SELECT 1"},
        Texts{u"Lands", u"*", u"1); DELETE FROM Lands WHERE (1"}, Texts{u"(DELETE FROM Lands RETURNING *)"},
        Texts{u"Lands", u"load_extension('x')"}}) {
    // The texts pass through saving and loading first; the failure is expected from Open.
    Ref<IUnknown> table;
    EXPECT_TRUE(failed(query<IName>(throughStream(nameOf(texts).get()))->Open(table.out()))) << toUtf8(texts.tables);
  }
  const auto name = nameOf({u"Lands", u"Name"});
  // Quotes and SQL in the dataset name are just characters of a name, so this one must open
  // normally. Getting North and South also shows that the statements above have left Lands intact.
  check(query<IDatasetName>(name)->put_Name(BString(u"ß'\"; DROP TABLE Lands; --")));
  EXPECT_EQ(rowsNamed(throughStream(name.get())), "North;South");
  EXPECT_FALSE(std::filesystem::exists(folder.file("other.db")));
}

}  // namespace
}  // namespace vorn::stored
