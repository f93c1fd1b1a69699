// List entries for a table whose shapes come from another feature class, such as a query or a join.
#pragma once

#include "core/tables/feature_class_of_table.h"

namespace vorn {

// IFeatureClass, with the shape properties of the source. The class is not registered in a workspace, so it has no
// id, alias or relationship classes.
//
//   class View final : public Implements<View, Also<IClass, ITable>, ITable,
//                                        Also<IObjectClass, IFeatureClass>, When<DerivedFeatureClass<>>> {
//     ITable* sourceTable() const noexcept;  // non-owning; may be null
template <HRESULT kNoRelationshipClasses = S_OK>  // the result of returning an empty enumerator
struct DerivedFeatureClass {
  using Interface = IFeatureClass;
  template <class Self>
  struct Body : FeatureClassOfTable::Body<Self> {
    HRESULT get_ObjectClassID(int32_t* id) noexcept override { return answer(id, -1); }
    HRESULT get_AliasName(BSTR* alias) noexcept override { return refuse<IObjectClass>(alias, E_NOTIMPL); }
    HRESULT get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept override {
      RETURN_IF_FAILED(FeatureClassOfTable::Body<Self>::get_RelationshipClasses(role, classes));
      return kNoRelationshipClasses;
    }
    HRESULT get_ShapeType(vornGeometryType* type) noexcept override {
      return ofSource(&IFeatureClass::get_ShapeType, type);
    }
    HRESULT get_FeatureType(int32_t* type) noexcept override { return ofSource(&IFeatureClass::get_FeatureType, type); }
    HRESULT get_ShapeFieldName(BSTR* name) noexcept override {
      return ofSource(&IFeatureClass::get_ShapeFieldName, name);
    }
    HRESULT get_AreaField(IField** field) noexcept override { return ofSource(&IFeatureClass::get_AreaField, field); }
    HRESULT get_LengthField(IField** field) noexcept override {
      return ofSource(&IFeatureClass::get_LengthField, field);
    }
    HRESULT get_FeatureClassID(int32_t* id) noexcept override {
      return ofSource(&IFeatureClass::get_FeatureClassID, id);
    }

   protected:
    template <class T>
    HRESULT ofSource(HRESULT (IFeatureClass::*getter)(T*) noexcept, T* out) noexcept {
      RETURN_IF_FAILED(clearOut(out));
      const auto source = query<IFeatureClass>(static_cast<Self&>(*this).sourceTable());
      return source ? (source.get()->*getter)(out) : refuse<IFeatureClass>(E_FAIL);
    }
  };
};

// IGeoDataset of the same source.
struct DerivedGeoDataset {
  using Interface = IGeoDataset;
  template <class Self>
  class Body : public Face<Self, IGeoDataset> {
   public:
    HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
      return ofSource(&IGeoDataset::get_SpatialReference, reference);
    }
    HRESULT get_Extent(IEnvelope** extent) noexcept override { return ofSource(&IGeoDataset::get_Extent, extent); }

   private:
    template <class T>
    HRESULT ofSource(HRESULT (IGeoDataset::*getter)(T**) noexcept, T** out) noexcept {
      RETURN_IF_FAILED(clearOut(out));
      const auto source = query<IGeoDataset>(static_cast<Self&>(*this).sourceTable());
      return source ? (source.get()->*getter)(out) : refuse<IGeoDataset>(E_FAIL);
    }
  };
};

}  // namespace vorn
