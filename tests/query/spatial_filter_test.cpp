// The settings that a spatial filter adds to a query filter.
#include <vorn/errors.h>

#include "platform/component.h"
#include "query/filters.h"

namespace vorn {
namespace {

// Each setting differs from its default, so that a copy or a persisted form that drops one can be
// told apart.
Ref<ISpatialFilter> townsWithin() {
  auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  EXPECT_EQ(filter->putref_Geometry(polygon(square(0, 0, 10)).get()), S_OK);
  EXPECT_EQ(filter->put_GeometryField(BString(u"Shape")), S_OK);
  EXPECT_EQ(filter->put_SpatialRel(vornSpatialRelWithin), S_OK);
  EXPECT_EQ(filter->put_SearchOrder(vornSearchOrderAttribute), S_OK);
  EXPECT_EQ(filter->put_WhereClause(BString(u"Population > 1000")), S_OK);
  // The filter stores the description even though its relation is Within and not the one that
  // everythingAtOnce describes in this way.
  EXPECT_EQ(filter->put_SpatialRelDescription(BString(u"T********")), S_OK);
  EXPECT_EQ(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(5, 7), S_OK);
  return filter;
}

TEST(SpatialFilterTest, ItIsAQueryFilterToo) {
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  EXPECT_EQ(get(filter, &ISpatialFilter::get_SpatialRel), vornSpatialRelUndefined);
  EXPECT_FALSE(get(filter, &ISpatialFilter::get_Geometry));
  // The sub-fields are set through one interface and extended through another. Both must work on
  // the same list, which is then read through either.
  EXPECT_EQ(query<IQueryFilter3>(filter)->put_SubFields(BString(u"Name")), S_OK);
  EXPECT_EQ(filter->AddField(BString(u"Shape")), S_OK);
  EXPECT_EQ(text(filter, &IQueryFilter::get_SubFields), u"Name, Shape");
  EXPECT_EQ(text(filter, &ISpatialFilter::get_SubFields), u"Name, Shape");
  Guid clsid;
  EXPECT_EQ(query<IPersist>(filter)->GetClassID(&clsid), S_OK);
  // The class id decides what is created when a saved filter is loaded. With that of the plain
  // query filter, the spatial settings would have nowhere to go.
  EXPECT_EQ(clsid, CLSID_SpatialFilter);
}

// A host's geometry that does not implement IRelationalOperator.
class Blob final : public Implements<Blob, IGeometry> {
 public:
  static constexpr ClassInfo about{.name = u"Blob"};
  // Each method fails, since the test needs only the object's identity and the interfaces it
  // offers.
  HRESULT get_GeometryType(vornGeometryType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_SpatialReference(ISpatialReference**) noexcept override { return E_NOTIMPL; }
  HRESULT putref_SpatialReference(ISpatialReference*) noexcept override { return E_NOTIMPL; }
  HRESULT get_IsEmpty(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT SetEmpty() noexcept override { return E_NOTIMPL; }
  HRESULT QueryEnvelope(IEnvelope*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Envelope(IEnvelope**) noexcept override { return E_NOTIMPL; }
  HRESULT Project(ISpatialReference*) noexcept override { return E_NOTIMPL; }
  HRESULT SnapToSpatialReference() noexcept override { return E_NOTIMPL; }
};

TEST(SpatialFilterTest, TheGeometryMustSupportRelationalOperators) {
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  const auto blob = make<Blob, IGeometry>();
  // The setter reports the geometry as invalid but has stored it nevertheless, so a caller that
  // ignores the error goes on with a filter that holds it.
  EXPECT_EQ(filter->SetGeometryEx(blob.get(), VARIANT_TRUE), error::InvalidFilterGeometry);
  EXPECT_EQ(takeErrorText(), u"The geometry property of the spatial filter is invalid.");
  Ref<IGeometry> held;
  EXPECT_EQ(filter->get_Geometry(held.out()), S_OK);
  EXPECT_EQ(held, blob) << "the filter keeps the rejected geometry";
  EXPECT_EQ(filter->SetGeometryEx(point(1, 2).get(), VARIANT_TRUE), S_OK);
  EXPECT_EQ(get(filter, &ISpatialFilter::get_FilterOwnsGeometry), VARIANT_TRUE);
  // Setting a geometry this way also resets the ownership that SetGeometryEx had recorded.
  EXPECT_EQ(filter->putref_Geometry(nullptr), S_OK);
  EXPECT_EQ(get(filter, &ISpatialFilter::get_FilterOwnsGeometry), VARIANT_FALSE);
}

TEST(SpatialFilterTest, CopiesShareTheGeometry) {
  const auto filter = townsWithin(), copy = cloneOf(filter);
  EXPECT_TRUE(equal(filter.get(), copy.get()));
  Ref<IGeometry> original, shared;
  EXPECT_EQ(filter->get_Geometry(original.out()), S_OK);
  EXPECT_EQ(copy->get_Geometry(shared.out()), S_OK);
  // Unlike the output spatial reference, the geometry is not cloned. A change made to it in place
  // is seen by both filters.
  EXPECT_EQ(shared, original);

  // From here on the copy lacks the description and owns a geometry object of its own. The filters
  // are still equal, because neither of these counts and geometries are compared by value.
  EXPECT_EQ(copy->put_SpatialRelDescription(nullptr), S_OK);
  EXPECT_EQ(copy->SetGeometryEx(clone(original).get(), VARIANT_TRUE), S_OK);
  EXPECT_TRUE(equal(filter.get(), copy.get()));
  // A side of 11 in place of 10 is enough to differ, and so is having no geometry at all.
  EXPECT_EQ(copy->putref_Geometry(polygon(square(0, 0, 11)).get()), S_OK);
  EXPECT_FALSE(equal(filter.get(), copy.get()));
  EXPECT_EQ(copy->putref_Geometry(nullptr), S_OK);
  EXPECT_FALSE(equal(filter.get(), copy.get()));
}

TEST(SpatialFilterTest, StreamsAndDocumentsOfEveryVersionReadBackEqual) {
  const auto filter = townsWithin();
  for (const int32_t version : kDocumentVersions) {
    SCOPED_TRACE(version);
    const auto fromStream = throughStream(filter.get(), version), fromXml = throughXml(filter.get(), version);
    ASSERT_TRUE(fromStream && fromXml);
    EXPECT_TRUE(equal(filter.get(), fromStream.get()));
    EXPECT_TRUE(equal(filter.get(), fromXml.get()));
    EXPECT_EQ(text(fromStream, &ISpatialFilter::get_SpatialRelDescription), u"T********");
    EXPECT_EQ(text(fromXml, &ISpatialFilter::get_SpatialRelDescription), u"T********");
    // The document of a plain query filter has the limit only from version 4 on, whereas that of a
    // spatial filter has it at each version tried here.
    EXPECT_EQ(offsetAndLimit(fromXml.get()), std::pair(5, 7)) << "every document holds the newest form";
  }
  expectDamageIsSurvived(filter.get());
}

TEST(SpatialFilterTest, ATruncatedStreamLeavesNothingOfTheOldCondition) {
  // The stream comes from a filter without any settings. A relation or geometry found after
  // loading can therefore only be left over from townsWithin.
  const auto stream = saved(create<ISpatialFilter>(CLSID_SpatialFilter).get());
  // As with the query filter, the lengths run from one byte short of the whole down to the bare
  // version number.
  for (uint64_t length = bytesLeft(stream.get()); length-- > sizeof(int16_t);) {
    ASSERT_EQ(stream->SetSize(length), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    const auto filter = townsWithin();
    ASSERT_LT(query<IPersistStream>(filter)->Load(stream.get()), 0) << length;
    // The load fails at every length, yet the old relation and geometry must be gone. A caller
    // that goes on regardless would otherwise search with a condition that is not in the stream.
    EXPECT_EQ(get(filter, &ISpatialFilter::get_SpatialRel), vornSpatialRelUndefined) << length;
    EXPECT_FALSE(get(filter, &ISpatialFilter::get_Geometry)) << length;
  }
}

TEST(SpatialFilterTest, TheRelationIsShownAfterTheSql) {
  const auto filter = townsWithin();
  const auto shown = [&] { return query<IQueryFilterText>(filter)->GetDisplayText(u"Towns", u"", u""); };
  // The offset of 5 and the limit of 7 come out in SQL order, limit first.
  const std::u16string sql = u"SQL: SELECT * FROM Towns WHERE Population > 1000 LIMIT 7 OFFSET 5";
  // The envelope is written as minimum X and Y, then maximum X and Y, with six decimals: the
  // square at (0, 0) with a side of 10 ends at (10, 10).
  EXPECT_EQ(shown(), sql +
                         u"\nSpatial Filter: vornSpatialRelWithin"
                         u"\nSearch Geometry Envelope: (0.000000, 0.000000, 10.000000, 10.000000)");
  // Without a relation the envelope is left out as well, although the filter still holds its
  // geometry.
  EXPECT_EQ(filter->put_SpatialRel(vornSpatialRelUndefined), S_OK);
  EXPECT_EQ(shown(), sql);
}

}  // namespace
}  // namespace vorn
