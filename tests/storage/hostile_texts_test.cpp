// SQL injection: strings that would change a statement if they were pasted into it.
#include <functional>

#include "datasets/listed.h"

namespace vorn {
namespace {

using namespace stored;

// The texts try to close a string, a quoted name, a bracket or a comment, or look like parameters
// or a keyword. The one with a zero character needs an explicit length, as a constructor from the
// pointer alone would stop at that zero. Its 24 counts 23 characters and the literal's own
// terminator, so this text ends with a zero too.
const std::u16string kTexts[] = {
    u"'",
    u"'' '",
    u"x'; DROP TABLE Things; --",
    u"x\"; DROP TABLE Things; --",
    u"1); DELETE FROM Things; --",
    u"' OR 1 = 1 /*",
    u"*/ OR \"1\" = \"1\"",
    u"`]; [Things",
    u"?1 :a @b $c %s {} \\",
    u"select",
    {u"a\0b'; DROP TABLE Things", 24},
    u"\r\n;\t",
};

// Doubles each quote and puts quotes around the result. The step of 2 passes both the inserted
// quote and the original one; a smaller step would find the same quote again without end. A single
// ' grows to '' with `at` = 2, and the result is ''''.
std::u16string literal(std::u16string text) {
  for (size_t at = 0; (at = text.find(u'\'', at)) != text.npos; at += 2) text.insert(at, 1, u'\'');
  return u"'" + text + u"'";
}
// The narrow form of a path is UTF-8 on Linux, which makes the texts readable in messages.
std::string utf8(const std::u16string& text) { return std::filesystem::path(text).string(); }

// Builds just a description of an index on one field. A table changes when AddIndex or DeleteIndex
// receives it.
Ref<IIndex> newIndex(const BString& name, const Ref<IFieldEdit>& field) {
  const auto index = create<IIndexEdit>(CLSID_Index);
  EXPECT_EQ(index->put_Name(name), S_OK);
  EXPECT_EQ(index->putref_Fields(newFields({field}).get()), S_OK);
  return index;
}

// Gives each test its own file with two known rows. The members are initialized in the order of
// their declaration, before the constructor's body: the workspace needs the folder, and the table
// needs the workspace. Destruction runs in reverse, so the folder goes last.
class HostileTextsTest : public testing::Test {
 protected:
  HostileTextsTest() {
    insert(things, {{}, u"first", 1});
    insert(things, {{}, u"second", 2});
  }
  // Returns the name of every table and the second field of its rows, as one string.
  std::string everything() {
    // With just the two initial rows this gives "Things: first second". A lost table, an extra row
    // or a changed text alters the string, so comparing it before and after shows side effects. A
    // second field that isn't a string appears as "-".
    std::string all;
    for (const auto& dataset : datasetsOf(workspace)) {
      all += nameOf(dataset) + ":";
      const auto rows = search(query<ITable>(dataset));
      while (const auto row = next(rows))
        all += " " + utf8(valueOf(row, 1).vt == VT_BSTR ? std::u16string(view(valueOf(row, 1).bstrVal)) : u"-");
    }
    return all;
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<ITable> things =
      newTable(workspace, u"Things",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString),
                          newField(u"Number", vornFieldTypeInteger)}));
};

TEST_F(HostileTextsTest, AreStoredVerbatimAsValues) {
  // Each way must leave one more row that holds the text. Its Number is 3, which sets it apart
  // from the initial rows with 1 and 2.
  const std::function<void(const Variant&)> ways[] = {
      [&](const Variant& text) {
        insert(things, {{}, text, 3});
      },
      [&](const Variant& text) {
        EXPECT_EQ(createRow(things, {{}, text, 3})->Store(), S_OK) << lastError();
      },
      [&](const Variant& text) {
        // Stores an empty text first, so that the hostile one arrives through the update and not
        // through the insert.
        insert(things, {{}, u"", 3});
        const auto rows = update(things, where(u"Number = 3"));
        const auto row = next(rows);
        EXPECT_EQ(row->put_Value(1, &text), S_OK);
        EXPECT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
      },
      [&](const Variant& text) {
        insert(things, {{}, u"", 3});
        EXPECT_EQ(things->UpdateSearchedRows(where(u"Number = 3").get(), newBuffer(things, {{}, text}).get()), S_OK);
      },
      [&](const Variant& text) {
        // Here the text becomes part of the statement itself, so the caller has to quote it with
        // literal(). The other ways hand it over as a value.
        const std::u16string sql =
            u"INSERT INTO Things (Text, Number) VALUES (" + literal(std::u16string(view(text.bstrVal))) + u", 3)";
        EXPECT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError();
      },
  };
  const std::string before = everything();
  for (const auto& way : ways)
    for (const std::u16string& text : kTexts) {
      // The distance of `way` from the start of the array is its index, so a failure names both
      // the way and the text.
      SCOPED_TRACE(testing::Message() << "way " << &way - ways << ": " << utf8(text));
      way(text);
      // The search puts the same text into a clause as a quoted literal, which tests reading by it
      // as well as storing it.
      const auto found = next(search(things, where(u"Text = " + literal(text))));
      ASSERT_TRUE(found);
      EXPECT_EQ(view(valueOf(found, 1).bstrVal), text);
      // Removes the row again, so that each text starts from the same state. The comparison below
      // fails if this deletes too little or too much.
      EXPECT_EQ(things->DeleteSearchedRows(where(u"Text IN (" + literal(text) + u")").get()), S_OK);
      EXPECT_EQ(everything(), before);
    }
}

// Metadata may hold any string: aliases, defaults, and the names of domains, subtypes and indexes.
TEST_F(HostileTextsTest, AreStoredVerbatimAsMetadata) {
  const auto subtypes = query<IClassSubtypes>(things);
  // Set once before the loop, since each round adds and deletes just subtype 1 and leaves the
  // subtype field in place.
  ASSERT_EQ(subtypes->put_SubtypeFieldName(BString(u"Number")), S_OK);
  const std::string before = everything();
  for (const std::u16string& text : kTexts) {
    SCOPED_TRACE(utf8(text));
    const BString name(text);
    const Variant value(text);
    const auto field = newField(u"More", vornFieldTypeString);
    const auto domain = newCodes(u"", {value});
    // S_OK is 0, so the combined results equal S_OK only if each call returned it.
    EXPECT_EQ(domain->put_Name(name) | domain->put_Description(name) | domain->put_Owner(name), S_OK);
    EXPECT_EQ(field->put_AliasName(name) | field->putref_Domain(domain.get()) | field->put_DefaultValue(&value), S_OK);
    ASSERT_EQ(things->AddField(field.get()), S_OK) << lastError();
    EXPECT_EQ(subtypes->AddSubtype(1, name), S_OK);
    EXPECT_EQ(subtypes->put_DefaultValue(1, BString(u"Text"), &value), S_OK);
    EXPECT_EQ(subtypes->putref_Domain(1, BString(u"Text"), domain.get()), S_OK) << lastError();
    const auto index = newIndex(name, field);
    // A zero character is the one thing that makes an index name invalid here, and then deleting
    // must give the same error as adding. Aliases, defaults, subtypes and domains have to accept
    // that text too.
    const HRESULT indexed = text.find(u'\0') == text.npos ? S_OK : error::InvalidName;
    EXPECT_EQ(things->AddIndex(index.get()), indexed);
    EXPECT_EQ(things->DeleteIndex(index.get()), indexed);

    // Asks the table for the field again, because `field` is the description that the test filled
    // in itself and would prove nothing about storage.
    const auto stored = fieldOf(things, u"More");
    EXPECT_EQ(ask(*stored, &IField::get_AliasName).view(), text);
    EXPECT_EQ(view(ask(*stored, &IField::get_DefaultValue).bstrVal), text);
    BString subtype;
    Variant fallback;
    Ref<IDomain> used;
    EXPECT_EQ(subtypes->get_SubtypeName(1, subtype.out()), S_OK);
    EXPECT_EQ(subtypes->get_DefaultValue(1, BString(u"Text"), fallback.out()), S_OK);
    ASSERT_EQ(subtypes->get_Domain(1, BString(u"Text"), used.out()), S_OK);
    EXPECT_EQ(subtype.view(), text);
    EXPECT_EQ(view(fallback.bstrVal), text);
    EXPECT_EQ(ask(*used, &IDomain::get_Name).view(), text);

    // The subtype and the field both refer to the domain, so they go first and the domain last.
    // The next round reuses subtype 1 and the name More, which must be free again by then.
    EXPECT_EQ(subtypes->DeleteSubtype(1), S_OK);
    EXPECT_EQ(things->DeleteField(stored.get()), S_OK) << lastError();
    EXPECT_EQ(query<IWorkspaceDomains>(workspace)->DeleteDomain(name), S_OK) << lastError();
    EXPECT_EQ(everything(), before);
  }
}

TEST_F(HostileTextsTest, AreRejectedAsNamesAndClauses) {
  const auto id = newField(u"ID", vornFieldTypeOID);
  const auto number = newField(u"N", vornFieldTypeInteger);
  // Renames one shared field for each attempt. The field itself has to accept any name, so the
  // refusal must come from the table or workspace that receives the field.
  const auto called = [&](const BString& name) {
    EXPECT_EQ(number->put_Name(name), S_OK);
    return number;
  };
  const auto open = query<IWorkspaceOpen>(workspace);
  // Sets the prefix or postfix clause, whichever setter is passed. The filter must accept the
  // text, so that the error comes from RowCount, where the clause is used.
  const auto clause = [&](HRESULT (IQueryFilterDefinition2::*put)(BSTR) noexcept, const BString& text) {
    const auto filter = where(u"");
    EXPECT_EQ((query<IQueryFilterDefinition2>(filter).get()->*put)(text), S_OK);
    return filter;
  };
  // Things has no shape field, so the attempt with a spatial filter needs a feature class.
  const auto places =
      query<ITable>(newFeatureClass(workspace, u"Places", newFields({id, newShapeField(u"Shape", vornGeometryPoint)})));
  Ref<ITable> table;
  Ref<IFeatureClass> featureClass;
  Ref<ICursor> rows;
  int64_t count = 0;
  // Each way uses the text where a name or a clause belongs and returns the result of the call
  // that has to refuse it.
  const std::function<HRESULT(const BString&)> ways[] = {
      [&](const BString& name) { return open->OpenTable(name, table.out()); },
      [&](const BString& name) {
        return open->CreateTable(name, newFields({id}).get(), nullptr, nullptr, nullptr, table.out());
      },
      [&](const BString& name) {
        return open->CreateFeatureClass(name, newFields({id, newShapeField(u"Shape", vornGeometryPoint)}).get(),
                                        nullptr, nullptr, 1, nullptr, nullptr, featureClass.out());
      },
      [&](const BString& name) { return query<IDataset>(things)->Rename(name); },
      [&](const BString& name) {
        return open->CreateTable(BString(u"T"), newFields({called(name)}).get(), nullptr, nullptr, nullptr,
                                 table.out());
      },
      [&](const BString& name) { return open->OpenFeatureClass(name, featureClass.out()); },
      [&](const BString& name) { return things->AddField(called(name).get()); },
      [&](const BString& name) { return things->DeleteField(called(name).get()); },
      [&](const BString& name) { return things->AddIndex(newIndex(BString(u"I"), called(name)).get()); },
      [&](const BString& name) { return things->DeleteIndex(newIndex(name, id).get()); },
      [&](const BString& name) { return query<IClassSubtypes>(things)->putref_Domain(0, name, nullptr); },
      [&](const BString& name) {
        const auto filter = lying(vornSpatialRelIntersects, point(0, 0));
        EXPECT_EQ(query<ISpatialFilter>(filter)->put_GeometryField(name), S_OK);
        return places->RowCount(filter.get(), &count);
      },
      [&](const BString& name) { return query<IClassSubtypes>(things)->put_SubtypeFieldName(name); },
      [&](const BString& name) { return query<IWorkspaceDomains>(workspace)->DeleteDomain(name); },
      [&](const BString& name) {
        // Either step may refuse the field list: the setter at once, or the search that uses it.
        const auto filter = where(u"");
        const HRESULT taken = filter->put_SubFields(name);
        return failed(taken) ? taken : things->Search(filter.get(), VARIANT_TRUE, rows.out());
      },
      [&](const BString& name) { return things->RowCount(where(name.str()).get(), &count); },
      [&](const BString& name) { return things->DeleteSearchedRows(where(name.str()).get()); },
      [&](const BString& name) {
        return things->RowCount(clause(&IQueryFilterDefinition2::put_PostfixClause, name).get(), &count);
      },
      [&](const BString& name) {
        return things->RowCount(clause(&IQueryFilterDefinition2::put_PrefixClause, name).get(), &count);
      },
  };
  // Taken after Places was created, so the string covers that empty feature class too.
  const std::string before = everything();
  for (const auto& way : ways)
    for (const std::u16string& text : kTexts) {
      SCOPED_TRACE(testing::Message() << "way " << &way - ways << ": " << utf8(text));
      // A negative HRESULT is a failure. Which error it is doesn't matter here, but the file must
      // stay as it was.
      EXPECT_LT(way(BString(text)), 0);
      EXPECT_EQ(everything(), before);
    }
}

// A table created with SQL may have names that are valid only when quoted.
TEST_F(HostileTextsTest, TablesWithQuotedNamesAreUsable) {
  // This is the bare name as the methods take it. The next line holds the same name for use in
  // SQL, enclosed in double quotes with the inner ones doubled: "odd" becomes ""odd"".
  const std::u16string name = u"it's \"odd\"; DROP TABLE Things; --";
  const std::u16string quoted = u"\"it's \"\"odd\"\"; DROP TABLE Things; --\"";
  const std::u16string sql =
      u"CREATE TABLE " + quoted + u" (\"order\" INTEGER PRIMARY KEY, \"a \"\"b\"\"'); --\" TEXT)";
  ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError();
  const auto odd = openTable(workspace, name.c_str());
  ASSERT_TRUE(odd);
  // The column named order is an INTEGER PRIMARY KEY, for which SQLite picks 1 in an empty table.
  EXPECT_EQ(insert(odd, {{}, u"x"}), 1);
  // Clauses are SQL, so the caller quotes column names in them. The calls of newField and fieldOf
  // below take the same names bare.
  const auto rows = update(odd, where(u"\"order\" = 1", u"\"a \"\"b\"\"'); --\""));
  const auto row = next(rows);
  const Variant other(u"y");
  EXPECT_EQ(row->put_Value(1, &other), S_OK) << lastError();
  EXPECT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
  EXPECT_EQ(count(odd, where(u"\"a \"\"b\"\"'); --\" = 'y'")), 1);

  EXPECT_EQ(odd->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK) << lastError();
  // This index gets no name, unlike those from newIndex, and AddIndex has to accept that.
  const auto index = create<IIndexEdit>(CLSID_Index);
  EXPECT_EQ(index->putref_Fields(newFields({newField(u"a \"b\"'); --", vornFieldTypeString)}).get()), S_OK);
  EXPECT_EQ(odd->AddIndex(index.get()), S_OK) << lastError();
  EXPECT_LT(odd->DeleteIndex(newIndex(BString(u"vorn_RulesOfClass"), newField(u"More", vornFieldTypeInteger)).get()), 0)
      << "the index belongs to another table";
  // The index added above still covers this column, so deleting the field must cope with it.
  EXPECT_EQ(odd->DeleteField(fieldOf(odd, u"a \"b\"'); --").get()), S_OK) << lastError();
  EXPECT_EQ(odd->DeleteSearchedRows(nullptr), S_OK);
  // The same object then deletes the table, so it has to follow the new name.
  EXPECT_EQ(query<IDataset>(odd)->Rename(BString(u"Even")), S_OK) << lastError();
  EXPECT_EQ(query<IDataset>(odd)->Delete(), S_OK) << lastError();
  // Things is still there with its rows, although the odd table's name contains a statement that
  // drops it.
  EXPECT_EQ(everything(), "Things: first second");
}

}  // namespace
}  // namespace vorn
