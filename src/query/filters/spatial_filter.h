// A query filter that also requires a spatial relation between each row's shape and a geometry.
#pragma once

#include <string>

#include <vorn/geometry.h>

#include "query/filters/query_filter.h"

namespace vorn {

class SpatialFilter final : public Implements<SpatialFilter, ISpatialFilter, Extends<QueryFilter>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SpatialFilter,
                                   .name = u"SpatialFilter",
                                   .errorSource = QueryFilter::about.errorSource,
                                   .helpFile = QueryFilter::about.helpFile,
                                   .xmlType = u"SpatialFilter"};
  static const StreamForm<SpatialFilter> streamForm;
  static const DocumentForm<SpatialFilter> documentForm;
  HRESULT copyTo(QueryFilter& target) noexcept override;
  HRESULT compare(QueryFilter& other, bool& equal) noexcept override;

  HRESULT get_SubFields(BSTR* fields) noexcept override { return QueryFilter::get_SubFields(fields); }
  HRESULT put_SubFields(BSTR fields) noexcept override { return QueryFilter::put_SubFields(fields); }
  HRESULT AddField(BSTR name) noexcept override { return QueryFilter::AddField(name); }
  HRESULT get_WhereClause(BSTR* clause) noexcept override { return QueryFilter::get_WhereClause(clause); }
  HRESULT put_WhereClause(BSTR clause) noexcept override { return QueryFilter::put_WhereClause(clause); }
  HRESULT get_OutputSpatialReference(BSTR fieldName, ISpatialReference** reference) noexcept override {
    return QueryFilter::get_OutputSpatialReference(fieldName, reference);
  }
  HRESULT putref_OutputSpatialReference(BSTR fieldName, ISpatialReference* reference) noexcept override {
    return QueryFilter::putref_OutputSpatialReference(fieldName, reference);
  }

  HRESULT get_SearchOrder(vornSearchOrder* order) noexcept override { return answer(order, searchOrder_); }
  HRESULT put_SearchOrder(vornSearchOrder order) noexcept override { return store(searchOrder_, order); }
  HRESULT get_SpatialRel(vornSpatialRelEnum* relation) noexcept override { return answer(relation, spatialRel_); }
  HRESULT put_SpatialRel(vornSpatialRelEnum relation) noexcept override { return store(spatialRel_, relation); }
  HRESULT get_Geometry(IGeometry** geometry) noexcept override { return answer(geometry, geometry_); }
  HRESULT putref_Geometry(IGeometry* geometry) noexcept override { return SetGeometryEx(geometry, VARIANT_FALSE); }
  HRESULT SetGeometryEx(IGeometry* geometry, VARIANT_BOOL owns) noexcept override;
  HRESULT get_FilterOwnsGeometry(VARIANT_BOOL* owns) noexcept override { return answer(owns, filterOwnsGeometry_); }
  HRESULT get_GeometryField(BSTR* name) noexcept override { return answer(name, geometryFieldName_); }
  HRESULT put_GeometryField(BSTR name) noexcept override { return keep(geometryFieldName_, name); }
  HRESULT get_SpatialRelDescription(BSTR* description) noexcept override {
    return answer(description, spatialRelDescription_);
  }
  HRESULT put_SpatialRelDescription(BSTR description) noexcept override {
    return keep(spatialRelDescription_, description);
  }

  HRESULT Load(IStream* stream) noexcept override { return stream ? streamForm.load(*this, stream) : E_POINTER; }
  HRESULT Save(IStream* stream, int32_t) noexcept override {
    return stream ? streamForm.save(*this, stream) : E_POINTER;
  }
  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;

  std::u16string GetDisplayText(std::u16string_view tables, std::u16string_view subFields,
                                std::u16string_view whereClause) noexcept override;
  std::u16string GetQueryDefDisplayText(IQueryDefinition* definition) noexcept override;

 private:
  HRESULT loadQueryFilter(IStream* stream) noexcept;

  vornSearchOrder searchOrder_ = vornSearchOrderSpatial;
  vornSpatialRelEnum spatialRel_ = vornSpatialRelUndefined;
  std::u16string spatialRelDescription_;
  Ref<IGeometry> geometry_;
  std::u16string geometryFieldName_;
  VARIANT_BOOL filterOwnsGeometry_ = VARIANT_FALSE;  // informational: the filter always holds a reference
};

}  // namespace vorn
