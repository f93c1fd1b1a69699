// The conditions that a filter carries beside its where clause.
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "query/filters.h"

namespace vorn {

// A host's implementation of a list of values.
class TestValues final : public Implements<TestValues, IFilterValues, Cloned, Streamed> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"0B7E64C1-52A9-4D0F-8E13-6C9A5F7D2B01"}, .name = u"TestValues"};
  static const StreamForm<TestValues> streamForm;
  // Copies the same single field that isEqual compares and streamForm lists. A new field has to go
  // into all three, or copies would lose it or still compare equal without it.
  HRESULT copyTo(TestValues& target) noexcept {
    target.value = value;
    return S_OK;
  }
  bool isEqual(const TestValues& other) const noexcept { return value == other.value; }
  int32_t value = 0;
};
const StreamForm<TestValues> TestValues::streamForm({1}, {&TestValues::value});

namespace {

// Each call makes a new object with the same content, so two results are equal without being the
// same object. The expression contains a less-than sign, which XML text has to escape, so the
// round trip through XML covers escaping too.
Ref<IXMLFilterDef> xmlDef() {
  auto definition = create<IXMLFilterDef>(CLSID_XMLFilterDef);
  EXPECT_EQ(definition->put_FieldName(BString(u"Notes")), S_OK);
  EXPECT_EQ(definition->put_Expression(BString(u"//town[@name < 'M']")), S_OK);
  return definition;
}

// Fills one list and both texts, which is enough for Clone to succeed; a definition with none of
// them set is refused.
Ref<IRecursiveCTEFilterDef> recursiveDef() {
  auto definition = create<IRecursiveCTEFilterDef>(CLSID_RecursiveCTEFilterDef);
  const auto list = create<IStringArray>(CLSID_StringArray);
  EXPECT_EQ(list->Add(BString(u"ParentID")), S_OK);
  EXPECT_EQ(definition->SetList(1, list.get()), S_OK);
  EXPECT_EQ(definition->put_Text1(BString(u"anchor")), S_OK);
  EXPECT_EQ(definition->put_Text2(BString(u"member")), S_OK);
  return definition;
}

// Adds to the list that the filter hands out and does not put it back, so it relies on
// get_FilterDefs giving the live list. Taking IUnknown lets definitions with different interfaces
// be mixed.
Ref<IQueryFilter3> filterWith(std::initializer_list<Ref<IUnknown>> definitions) {
  auto filter = create<IQueryFilter3>(CLSID_QueryFilter);
  Ref<IFilterDefs> list;
  EXPECT_EQ(query<IQueryFilterDefinition>(filter)->get_FilterDefs(list.out()), S_OK);
  for (const auto& definition : definitions) EXPECT_EQ(list->Add(query<IFilterDef>(definition).get()), S_OK);
  return filter;
}
// Expects exactly one definition in the list and returns it. The checks are not fatal ones because
// gtest allows its ASSERT macros only in functions that return void.
Ref<IFilterDef> onlyDefOf(const Ref<IUnknown>& filter) {
  Ref<IFilterDefs> list;
  EXPECT_EQ(query<IQueryFilterDefinition>(filter)->get_FilterDefs(list.out()), S_OK);
  int32_t count = 0;
  EXPECT_EQ(list->get_Count(&count), S_OK);
  EXPECT_EQ(count, 1);
  Ref<IFilterDef> definition;
  EXPECT_EQ(list->get_Element(0, definition.out()), S_OK);
  return definition;
}

TEST(FilterDefsTest, AnXmlDefinitionIsClonedAndPersisted) {
  const auto definition = xmlDef();
  for (const auto& copy :
       {throughStream(definition.get()), throughXml(definition.get()), Ref<IUnknown>(cloneOf(definition))}) {
    EXPECT_TRUE(equal(definition.get(), copy.get()));
    EXPECT_EQ(text(copy, &IXMLFilterDef::get_Expression), u"//town[@name < 'M']");
  }
  expectDamageIsSurvived(definition.get());
  const auto versions = query<IDocumentVersionSupport>(definition);
  EXPECT_FALSE(ask(versions, &IDocumentVersionSupport::IsSupportedAtVersion, 1));
  EXPECT_TRUE(ask(versions, &IDocumentVersionSupport::IsSupportedAtVersion, 2));
  EXPECT_EQ(query<IClone>(definition)->Assign(create<IClone>(CLSID_QueryFilter).get()), E_POINTER);

  // The saved stream is positioned at its start, so the write replaces the leading version and
  // leaves the rest intact. A refusal of 0 or 2 is therefore due to the version alone.
  for (const int16_t version : {0, 2}) {
    const auto stream = saved(definition.get());
    ASSERT_EQ(write(stream.get(), version), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    EXPECT_EQ(query<IPersistStream>(definition)->Load(stream.get()), E_FAIL);
  }
}

TEST(FilterDefsTest, FieldValuesAreClonedAndPersisted) {
  // TestValues belongs to this test, so its class id has to be mapped to a maker before the first
  // create, and the map has to last until the copies have been read.
  static constexpr ClassRow kRows[] = {{u"TestValues", TestValues::about.clsid, classMaker<TestValues>}};
  const ObjectMap map(kRows);
  const auto definition = create<IFieldValuesFilterDef>(CLSID_FieldValuesFilterDef);
  EXPECT_EQ(definition->put_FieldName(BString(u"Kind")), S_OK);
  const auto values = create<IFilterValues>(TestValues::about.clsid);
  implementationOf<TestValues>(values.get())->value = 7;
  EXPECT_EQ(definition->putref_Values(values.get()), S_OK);

  const auto copy = cloneOf(definition);
  EXPECT_TRUE(equal(definition.get(), copy.get()));
  EXPECT_TRUE(equal(definition.get(), throughStream(definition.get()).get()));
  // The definition refers to this very object while the copy has its own, so changing 7 to 8
  // affects one side only. With a shared object both would see 8 and remain equal.
  implementationOf<TestValues>(values.get())->value = 8;
  EXPECT_FALSE(equal(definition.get(), copy.get()));
  // Null is accepted here, and a definition without values must not equal one that still has them.
  EXPECT_EQ(copy->putref_Values(nullptr), S_OK);
  EXPECT_FALSE(equal(definition.get(), copy.get()));
}

TEST(FilterDefsTest, ARecursiveDefinitionIsCopiedOnlyWhenComplete) {
  const auto definition = recursiveDef(), copy = cloneOf(definition);
  const auto areEqual = [&] { return ask(query<IClone>(definition), &IClone::IsEqual, query<IClone>(copy).get()); };
  EXPECT_TRUE(areEqual());
  EXPECT_EQ(copy->put_Text2(BString(u"other")), S_OK);
  EXPECT_FALSE(areEqual());

  EXPECT_EQ(copy->put_Text1(BString(u"")), E_INVALIDARG);
  EXPECT_EQ(copy->SetList(1, nullptr), E_POINTER);
  EXPECT_EQ(copy->SetList(0, create<IStringArray>(CLSID_StringArray).get()), E_INVALIDARG);
  const auto incomplete = create<IRecursiveCTEFilterDef>(CLSID_RecursiveCTEFilterDef);
  Ref<IClone> none;
  // The bare definition cannot be cloned, and a filter that holds it must pass on the same error
  // instead of giving a copy that lacks it.
  EXPECT_EQ(query<IClone>(incomplete)->Clone(none.out()), E_POINTER);
  EXPECT_EQ(query<IClone>(filterWith({incomplete}))->Clone(none.out()), E_POINTER);
  EXPECT_FALSE(none);
}

TEST(FilterDefsTest, AFilterClonesPersistsAndShowsItsDefinitions) {
  const auto filter = filterWith({xmlDef()});
  const auto copy = cloneOf(filter);
  // This compares the references, so the copy must hold a different object; equal content is
  // checked next.
  EXPECT_NE(onlyDefOf(copy), onlyDefOf(filter));
  for (const auto& each : {Ref<IUnknown>(copy), throughStream(filter.get()), throughXml(filter.get())})
    EXPECT_TRUE(equal(onlyDefOf(filter).get(), onlyDefOf(each).get()));
  EXPECT_TRUE(cloneOf(filterWith({recursiveDef()})));

  // A field values definition with nothing set can be added too, and it falls to the text for
  // unknown definitions.
  const auto all = filterWith({xmlDef(), recursiveDef(), create<IUnknown>(CLSID_FieldValuesFilterDef)});
  EXPECT_EQ(query<IQueryFilterText>(all)->GetQueryDefDisplayText(nullptr),
            u"\nXPath field: Notes expression: //town[@name < 'M']"
            u"\nRecursive Common Table Expression Filter"
            u"\nUnknown filter definition");
}

// Streams of version 2 hold a count and then the definitions, some of which may be null.
TEST(FilterDefsTest, SingleDefinitionsOfOldStreamsAreRead) {
  Ref<IStream> stream;
  ASSERT_EQ(CreateMemoryStream(stream.out()), S_OK);
  // A failed ASSERT leaves only this lambda, not the test.
  const auto put = [&](const auto& value) { ASSERT_EQ(write(stream.get(), value), S_OK); };
  put(int16_t{2});
  for (const char16_t* member : {u"*", u"a = 1", u""}) put(std::u16string_view(member));
  put(Ref<IUnknown>());
  put(0.5);
  put(Ref<IUnknown>());
  put(std::u16string_view(u"ORDER BY a"));
  // The count includes the null: 2 stands for the null and the XML definition. Only the latter
  // ends up in the list, so onlyDefOf finds one.
  put(int32_t{2});
  put(Ref<IUnknown>());
  put(xmlDef());
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);

  // Two definitions are there beforehand, so Load has to empty the list first; otherwise onlyDefOf
  // would count three instead of one.
  const auto filter = filterWith({recursiveDef(), recursiveDef()});
  Ref<IFilterDefs> list, after;
  EXPECT_EQ(query<IQueryFilterDefinition>(filter)->get_FilterDefs(list.out()), S_OK);
  ASSERT_EQ(query<IPersistStream>(filter)->Load(stream.get()), S_OK);
  EXPECT_EQ(bytesLeft(stream.get()), 0u);
  EXPECT_EQ(query<IQueryFilterDefinition>(filter)->get_FilterDefs(after.out()), S_OK);
  EXPECT_EQ(after, list) << "the existing list is refilled";
  EXPECT_TRUE(equal(onlyDefOf(filter).get(), xmlDef().get()));
  EXPECT_EQ(text(filter, &IQueryFilterDefinition::get_PostfixClause), u"ORDER BY a");
}

}  // namespace
}  // namespace vorn
