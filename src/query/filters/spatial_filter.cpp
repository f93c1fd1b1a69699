#include "query/filters/spatial_filter.h"

#include <fmt/format.h>

#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "query/filters/filter_names.h"

namespace vorn {

// A geometry without IRelationalOperator is an error, but the filter keeps it so that callers can inspect it.
HRESULT SpatialFilter::SetGeometryEx(IGeometry* geometry, VARIANT_BOOL owns) noexcept {
  geometry_ = geometry;
  filterOwnsGeometry_ = owns;
  if (geometry && !query<IRelationalOperator>(geometry)) return refuse<ISpatialFilter>(error::InvalidFilterGeometry);
  return S_OK;
}

// The geometry is shared: searches only read it, and it may be large.
HRESULT SpatialFilter::copyTo(QueryFilter& target) noexcept {
  return guard([&] {
    std::u16string description = spatialRelDescription_, fieldName = geometryFieldName_;
    check(withoutReason(QueryFilter::copyTo(target)));  // the last step that can fail
    auto& filter = static_cast<SpatialFilter&>(target);
    filter.searchOrder_ = searchOrder_;
    filter.spatialRel_ = spatialRel_;
    filter.spatialRelDescription_ = std::move(description);
    filter.geometry_ = geometry_;
    filter.geometryFieldName_ = std::move(fieldName);
    filter.filterOwnsGeometry_ = filterOwnsGeometry_;
  });
}

HRESULT SpatialFilter::compare(QueryFilter& other, bool& equal) noexcept {
  const auto& filter = static_cast<SpatialFilter&>(other);
  RETURN_IF_FAILED(withoutReason(QueryFilter::compare(other, equal)));
  equal = equal && spatialRel_ == filter.spatialRel_ && geometryFieldName_ == filter.geometryFieldName_ &&
          searchOrder_ == filter.searchOrder_;
  return equal ? withoutReason(compareObjects(geometry_.get(), filter.geometry_.get(), equal)) : S_OK;
}

// --- Persisted forms -----------------------------------------------------------------------------------

const StreamForm<SpatialFilter> SpatialFilter::streamForm(
    {1}, {
             {[](const SpatialFilter& self, IStream* stream) { return QueryFilter::streamForm.save(self, stream); },
              [](SpatialFilter& self, IStream* stream) { return self.loadQueryFilter(stream); }},
             &SpatialFilter::searchOrder_,
             &SpatialFilter::spatialRel_,
             &SpatialFilter::spatialRelDescription_,
             &SpatialFilter::geometry_,
             &SpatialFilter::geometryFieldName_,
             &SpatialFilter::filterOwnsGeometry_,
         });

// Clears the spatial condition first, so that a truncated stream does not combine the old one with a new where clause.
HRESULT SpatialFilter::loadQueryFilter(IStream* stream) noexcept {
  searchOrder_ = vornSearchOrderSpatial;
  spatialRel_ = vornSpatialRelUndefined;
  spatialRelDescription_.clear();
  geometry_ = nullptr;
  geometryFieldName_.clear();
  filterOwnsGeometry_ = VARIANT_FALSE;
  return QueryFilter::streamForm.load(*this, stream);
}

const DocumentForm<SpatialFilter> SpatialFilter::documentForm = {
    {u"SearchOrder", nullptr, kSearchOrderNames, &SpatialFilter::searchOrder_, &SpatialFilter::put_SearchOrder},
    {u"SpatialRel", nullptr, kSpatialRelNames, &SpatialFilter::spatialRel_, &SpatialFilter::put_SpatialRel},
    {u"SpatialRelDescription", nullptr, &SpatialFilter::spatialRelDescription_},
    {u"FilterGeometry", nullptr, u"FilterGeometry", &SpatialFilter::geometry_},
    {u"GeometryFieldName", nullptr, &SpatialFilter::geometryFieldName_},
    {u"FilterOwnsGeometry", nullptr, &SpatialFilter::filterOwnsGeometry_},
};

// Writes all of the query filter's elements, whatever the document version.
HRESULT SpatialFilter::Serialize(IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  return guard([&] {
    check(data->put_TypeName(BString(about.xmlType)));
    check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
    check(QueryFilter::documentForm.save(*this, DocumentPlace(data).newest()));
    return documentForm.save(*this, DocumentPlace(data));
  });
}

HRESULT SpatialFilter::Deserialize(IXMLSerializeData* data) noexcept {
  RETURN_IF_FAILED(QueryFilter::Deserialize(data));
  return documentForm.load(*this, DocumentPlace(data));
}

// --- Display text --------------------------------------------------------------------------------------

std::u16string SpatialFilter::GetDisplayText(std::u16string_view tables, std::u16string_view subFields,
                                             std::u16string_view whereClause) noexcept {
  std::u16string text = QueryFilter::GetDisplayText(tables, subFields, whereClause);
  if (spatialRel_ == vornSpatialRelUndefined || !geometry_) return text;
  static_cast<void>(guard([&] {
    const char16_t* relation = nameOf(kSpatialRelNames, spatialRel_);
    text.append(u"\nSpatial Filter: ").append(relation ? relation : u"");
    Ref<IEnvelope> envelope;
    check(geometry_->get_Envelope(envelope.out()));
    double x[2], y[2];
    check(envelope->get_XMin(&x[0]));
    check(envelope->get_YMin(&y[0]));
    check(envelope->get_XMax(&x[1]));
    check(envelope->get_YMax(&y[1]));
    text += toUtf16(fmt::format("\nSearch Geometry Envelope: ({:f}, {:f}, {:f}, {:f})", x[0], y[0], x[1], y[1]));
  }));
  return text;
}

std::u16string SpatialFilter::GetQueryDefDisplayText(IQueryDefinition* definition) noexcept {
  BString tables, subFields, whereClause;
  if (definition) {
    static_cast<void>(definition->get_Tables(tables.out()));
    static_cast<void>(definition->get_SubFields(subFields.out()));
    static_cast<void>(definition->get_WhereClause(whereClause.out()));
  }
  return GetDisplayText(tables.view(), subFields.view(), whereClause.view());
}

}  // namespace vorn
