// Query filters: their settings, copies and persisted forms.
#include <vorn/id_sets.h>

#include "query/filters.h"

namespace vorn {
namespace {

// The where clause always goes through the setter here. ANewFilterFindsEverything creates its
// filter directly instead, so that it sees the defaults before any setter has run.
Ref<IQueryFilter3> newFilter(const char16_t* where = u"") {
  auto filter = create<IQueryFilter3>(CLSID_QueryFilter);
  EXPECT_EQ(filter->put_WhereClause(BString(where)), S_OK);
  return filter;
}
std::u16string subFields(const Ref<IQueryFilter3>& filter) { return text(filter, &IQueryFilter::get_SubFields); }

TEST(QueryFilterTest, ANewFilterFindsEverything) {
  const auto filter = create<IQueryFilter3>(CLSID_QueryFilter);
  EXPECT_EQ(subFields(filter), u"*");
  EXPECT_EQ(text(filter, &IQueryFilter::get_WhereClause), u"");
  EXPECT_EQ(get(filter, &IQueryFilter2::get_Resolution), 0);
  EXPECT_FALSE(get(filter, &IQueryFilterFIDSet::get_FIDSet));
  // An offset and a limit of -1 stand for none. Zero could not, because a limit of 0 is a real one
  // that TheSearchIsShownAsSql expects to see as LIMIT 0.
  EXPECT_EQ(offsetAndLimit(filter.get()), std::pair(-1, -1));
  Ref<IFilterDefs> definitions;
  ASSERT_EQ(query<IQueryFilterDefinition>(filter)->get_FilterDefs(definitions.out()), S_OK);
  // The count starts at -1 so that a call which succeeds without writing its result is noticed.
  int32_t count = -1;
  EXPECT_EQ(definitions->get_Count(&count), S_OK);
  EXPECT_EQ(count, 0);
}

// A list of "*" already covers every field, so adding a name to it succeeds and changes nothing.
// Only a list that names its fields can grow.
TEST(QueryFilterTest, FieldsAreAddedOnce) {
  const auto filter = newFilter();
  EXPECT_EQ(filter->AddField(BString(u"Name")), S_OK);
  EXPECT_EQ(subFields(filter), u"*");
  EXPECT_EQ(filter->put_SubFields(BString(u"Name")), S_OK);
  // Names are compared whole and without regard to case. Starting from Name, the list gains
  // Population, passes over NAME and population as already present, and still gains Pop, although
  // Population begins with it.
  for (const char16_t* name : {u"Population", u"NAME", u"population", u"Pop"})
    EXPECT_EQ(filter->AddField(BString(name)), S_OK);
  // A null name is no error, but S_FALSE tells the caller that nothing was added. A null list
  // further down is different: it puts "*" back.
  EXPECT_EQ(filter->AddField(nullptr), S_FALSE);
  EXPECT_EQ(subFields(filter), u"Name, Population, Pop");
  EXPECT_EQ(filter->put_SubFields(nullptr), S_OK);
  EXPECT_EQ(subFields(filter), u"*");
}

TEST(QueryFilterTest, AnOutputReferenceNeedsItsField) {
  const auto filter = newFilter();
  const auto utm = reference(kUtm32);
  Ref<ISpatialReference> held;
  // A reference without a field name is refused, and the getter after it shows that the filter did
  // not keep the reference.
  EXPECT_EQ(filter->putref_OutputSpatialReference(nullptr, utm.get()), E_INVALIDARG);
  EXPECT_EQ(filter->get_OutputSpatialReference(nullptr, held.out()), S_OK);
  EXPECT_FALSE(held);
  EXPECT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), utm.get()), S_OK);
  // The getter does not compare field names. It hands out the one reference held, whether it is
  // asked for Shape, for another field or for none.
  EXPECT_EQ(filter->get_OutputSpatialReference(BString(u"Other"), held.out()), S_OK);
  EXPECT_EQ(held, utm);
  // Clearing is the one case in which the setter takes a null field name.
  EXPECT_EQ(filter->putref_OutputSpatialReference(nullptr, nullptr), S_OK);
  EXPECT_EQ(filter->get_OutputSpatialReference(BString(u"Shape"), held.out()), S_OK);
  EXPECT_FALSE(held);
}

// A filter with settings that only the newest stream and document versions hold in full.
Ref<IQueryFilter3> fullFilter() {
  // The clause mixes both kinds of quotes, a less-than sign and letters outside ASCII, so that a
  // document must escape and encode it correctly to read back equal.
  auto filter = newFilter(u"Name = 'Öland' AND \"Größe\" < 5");
  EXPECT_EQ(filter->put_SubFields(BString(u"Name, Shape")), S_OK);
  EXPECT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kUtm32).get()), S_OK);
  EXPECT_EQ(filter->put_Resolution(0.0001), S_OK);
  const auto definition = query<IQueryFilterDefinition3>(filter);
  EXPECT_EQ(definition->put_PrefixClause(BString(u"DISTINCT")), S_OK);
  EXPECT_EQ(definition->put_PostfixClause(BString(u"ORDER BY Name")), S_OK);
  // The offset comes first, then the limit: this skips 20 rows and returns at most 10.
  EXPECT_EQ(definition->SetOffsetAndLimit(20, 10), S_OK);
  return filter;
}

TEST(QueryFilterTest, ACloneIsIndependent) {
  const auto filter = fullFilter();
  // fullFilter sets no options, so they are added here to see how a copy treats them.
  const auto options = create<IPropertySet>(CLSID_PropertySet);
  EXPECT_EQ(query<IQueryFilterOptions>(filter)->putref_Options(options.get()), S_OK);
  const auto copy = cloneOf(filter);
  EXPECT_TRUE(equal(filter.get(), copy.get()));
  EXPECT_EQ(offsetAndLimit(copy.get()), std::pair(20, 10));
  EXPECT_EQ(text(copy, &IQueryFilterDefinition2::get_PrefixClause), u"DISTINCT");
  Ref<ISpatialReference> reference;
  EXPECT_EQ(copy->get_OutputSpatialReference(nullptr, reference.out()), S_OK);
  Ref<ISpatialReference> original;
  EXPECT_EQ(filter->get_OutputSpatialReference(nullptr, original.out()), S_OK);
  EXPECT_TRUE(reference);
  // The copy gets its own spatial reference and, below, its own property set. Comparing the
  // objects matters because equal() has already passed and would pass for shared ones too. The
  // geometry of a spatial filter is shared instead.
  EXPECT_NE(reference, original);
  Ref<IPropertySet> copied;
  EXPECT_EQ(query<IQueryFilterOptions>(copy)->get_Options(copied.out()), S_OK);
  EXPECT_TRUE(copied);
  EXPECT_NE(copied, options);
}

// Assign is not a plain copy. A source without a where clause leaves the target's clause in place,
// while the sub-fields and the limit are overwritten even by defaults: "Name, Shape" becomes "*"
// and (20, 10) becomes (-1, -1).
TEST(QueryFilterTest, AnAssignedFilterKeepsWhatTheSourceLacks) {
  const auto target = fullFilter(), source = newFilter();
  ASSERT_EQ(query<IClone>(target)->Assign(query<IClone>(source).get()), S_OK);
  EXPECT_EQ(text(target, &IQueryFilter::get_WhereClause), u"Name = 'Öland' AND \"Größe\" < 5");
  EXPECT_EQ(subFields(target), u"*");
  EXPECT_EQ(offsetAndLimit(target.get()), std::pair(-1, -1));
  EXPECT_EQ(query<IClone>(target)->Assign(nullptr), E_INVALIDARG);
  // Both filters must be of the same class. A spatial filter is refused as the source and as the
  // target, with another code than a null source gets.
  const auto spatial = create<IClone>(CLSID_SpatialFilter);
  EXPECT_EQ(query<IClone>(target)->Assign(spatial.get()), E_FAIL);
  EXPECT_EQ(spatial->Assign(query<IClone>(target).get()), E_FAIL);
}

TEST(QueryFilterTest, IsEqualIgnoresThePostfixClauseAndTheLimit) {
  const auto filter = fullFilter();
  // Applies one change to a fresh clone, so that each setting is judged alone, and returns whether
  // the clone then counts as different.
  const auto differs = [&](auto change) {
    const auto copy = cloneOf(filter);
    EXPECT_EQ(change(copy), S_OK);
    return !equal(filter.get(), copy.get());
  };
  // Only the case of Name changes here, so the where clause is compared as text and not as SQL.
  EXPECT_TRUE(differs([](auto& copy) { return copy->put_WhereClause(BString(u"NAME = 'Öland' AND \"Größe\" < 5")); }));
  EXPECT_TRUE(differs([](auto& copy) { return copy->put_SubFields(BString(u"*")); }));
  EXPECT_TRUE(differs([](auto& copy) { return copy->put_Resolution(1); }));
  EXPECT_TRUE(differs([](auto& copy) { return copy->putref_OutputSpatialReference(nullptr, nullptr); }));
  EXPECT_FALSE(differs([](auto& copy) { return query<IQueryFilterDefinition3>(copy)->SetOffsetAndLimit(0, 1); }));
  EXPECT_FALSE(differs([](auto& copy) { return query<IQueryFilterDefinition>(copy)->put_PostfixClause(nullptr); }));
  EXPECT_FALSE(equal(newFilter().get(), create<IUnknown>(CLSID_SpatialFilter).get()));
}

// --- Persisted forms -----------------------------------------------------------------------------------

TEST(QueryFilterTest, StreamsAndDocumentsHoldTheSettingsOfTheirVersion) {
  const auto filter = fullFilter();
  for (const int32_t version : kDocumentVersions) {
    SCOPED_TRACE(version);
    // sincePrefix and sinceLimit are the first versions whose form holds the prefix clause and the
    // limit. Below them the copy must have the defaults. IsEqual ignores the postfix clause and
    // the limit, so both are read separately.
    const auto expect = [&](const Ref<IUnknown>& copy, int32_t sincePrefix, int32_t sinceLimit) {
      ASSERT_TRUE(copy);
      EXPECT_TRUE(equal(filter.get(), copy.get()));
      EXPECT_EQ(text(copy, &IQueryFilterDefinition::get_PostfixClause), version >= 2 ? u"ORDER BY Name" : u"");
      EXPECT_EQ(text(copy, &IQueryFilterDefinition2::get_PrefixClause), version >= sincePrefix ? u"DISTINCT" : u"");
      EXPECT_EQ(offsetAndLimit(copy.get()), version >= sinceLimit ? std::pair(20, 10) : std::pair(-1, -1));
    };
    // The two forms gain the limit at different versions: a stream for version 4 or 5 loses it,
    // while a document for the same version keeps it.
    expect(throughStream(filter.get(), version), 4, 6);
    expect(throughXml(filter.get(), version), 4, 4);
  }
}

TEST(QueryFilterTest, StreamVersionsBelowOneAreReadAsThree) {
  const auto filter = fullFilter();
  for (const int16_t version : {int16_t{0}, int16_t{-1}, int16_t{INT16_MIN}}) {
    const auto stream = saved(filter.get(), 2);
    // The saved stream stands at its start, so this replaces only the two-byte version number in
    // front and leaves the settings behind it as they were.
    ASSERT_EQ(write(stream.get(), version), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    const auto copy = newFilter();
    EXPECT_EQ(query<IPersistStream>(copy)->Load(stream.get()), S_OK);
    // Reading with the wrong layout would leave bytes over or run out of them, so an empty rest
    // shows that the right one was chosen.
    EXPECT_EQ(bytesLeft(stream.get()), 0u);
    EXPECT_TRUE(equal(filter.get(), copy.get()));
  }
}

TEST(QueryFilterTest, ATruncatedStreamLeavesNothingOfTheOldSearch) {
  const auto source = newFilter(u"a = 1");
  EXPECT_EQ(source->put_SubFields(BString(u"a")), S_OK);
  const auto stream = saved(source.get());
  // The length is compared before it is decremented. A stream of 10 bytes is thus tried with 9
  // down to 2: never complete, but always with its whole version number. As the lengths only fall,
  // one stream serves for all of them.
  for (uint64_t length = bytesLeft(stream.get()); length-- > sizeof(int16_t);) {
    SCOPED_TRACE(length);
    ASSERT_EQ(stream->SetSize(length), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    // Each pass needs a new filter, because the failed load before has already discarded the old
    // settings.
    const auto filter = fullFilter();
    ASSERT_LT(query<IPersistStream>(filter)->Load(stream.get()), 0);
    const std::u16string fields = subFields(filter), where = text(filter, &IQueryFilter::get_WhereClause);
    // A field may have been read before the stream ended or not, so both the new value and an
    // empty one are right. Only a value from fullFilter would be wrong.
    EXPECT_TRUE(fields.empty() || fields == u"a");
    EXPECT_TRUE(where.empty() || where == u"a = 1");
    EXPECT_EQ(get(filter, &IQueryFilter2::get_Resolution), 0);
    Ref<ISpatialReference> output;
    EXPECT_EQ(filter->get_OutputSpatialReference(nullptr, output.out()), S_OK);
    EXPECT_FALSE(output);
  }
}

TEST(QueryFilterTest, SurvivesDamagedInput) {
  const auto filter = fullFilter();
  expectDamageIsSurvived(filter.get());
  const auto stream = saved(filter.get());
  ASSERT_EQ(write(stream.get(), int16_t{6}), S_OK);
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  // An unknown version is refused before any setting is touched, so the filter stays as it was. A
  // stream that ends early has cleared the old settings by the time it fails.
  EXPECT_EQ(query<IPersistStream>(filter)->Load(stream.get()), E_FAIL);
  EXPECT_TRUE(equal(filter.get(), fullFilter().get()));
}

// --- Display text --------------------------------------------------------------------------------------

TEST(QueryFilterTest, TheSearchIsShownAsSql) {
  // The caller's fields are used only while the filter itself has "*", so x does not appear below.
  // The caller's where clause is joined to the filter's own with AND, each in brackets. If there
  // is only one, it stands without them.
  const auto show = [](auto& filter, const char16_t* tables, const char16_t* fields, const char16_t* where) {
    return query<IQueryFilterText>(filter)->GetDisplayText(tables, fields, where);
  };
  const auto filter = newFilter();
  EXPECT_EQ(show(filter, u"", u"a", u"b = 1"), u"");
  EXPECT_EQ(show(filter, u"Towns", u"", u""), u"SQL: SELECT * FROM Towns");
  EXPECT_EQ(show(filter, u"Towns", u"Name", u"a = 1"), u"SQL: SELECT Name FROM Towns WHERE a = 1");
  const auto full = fullFilter();
  EXPECT_EQ(full->put_WhereClause(BString(u"b = 2")), S_OK);
  EXPECT_EQ(show(full, u"Towns", u"x", u"a = 1"),
            u"SQL: SELECT DISTINCT Name, Shape FROM Towns WHERE (a = 1) AND (b = 2) ORDER BY Name LIMIT 10 OFFSET 20");
  // With a limit of 0 no row can follow, and the text leaves out the offset of 1.
  EXPECT_EQ(query<IQueryFilterDefinition3>(full)->SetOffsetAndLimit(1, 0), S_OK);
  EXPECT_EQ(show(full, u"Towns", u"x", u""),
            u"SQL: SELECT DISTINCT Name, Shape FROM Towns WHERE b = 2 ORDER BY Name LIMIT 0");
}

TEST(QueryFilterTest, FewerThanAHundredIdsAreListed) {
  const auto filter = newFilter();
  const auto ids = create<IFIDSet>(CLSID_FIDSet);
  // The filter holds this very set and no copy, so ids added to it afterwards appear in the text
  // without another call.
  EXPECT_EQ(query<IQueryFilterFIDSet>(filter)->putref_FIDSet(ids.get()), S_OK);
  const auto shown = [&] { return query<IQueryFilterText>(filter)->GetDisplayText({}, {}, {}); };
  EXPECT_EQ(shown(), u"\nFID Set:");
  // The ids are added from 99 down to 1, so that an ascending list cannot come from the order of
  // insertion.
  for (int64_t id = 99; id > 0; --id) EXPECT_EQ(ids->Add(id), S_OK);
  EXPECT_TRUE(shown().starts_with(u"\nFID Set: 1,2,3,")) << "in ascending order";
  EXPECT_TRUE(shown().ends_with(u",98,99"));
  // The hundredth id is the first that turns the list into a mere count.
  EXPECT_EQ(ids->Add(100), S_OK);
  EXPECT_EQ(shown(), u"\nFID Set: 100 rows");
}

}  // namespace
}  // namespace vorn
