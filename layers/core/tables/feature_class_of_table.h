// The methods of IFeatureClass that follow from a class's ITable.
#pragma once

#include <vorn/errors.h>
#include <vorn/relationships.h>
#include <vorn/tables.h>

#include "framework/collections/enumerators.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// An entry of an interface list. The class implements ITable, and supplies get_ObjectClassID,
// get_AliasName, get_ShapeType, get_FeatureType and get_ShapeFieldName. Unless it overrides those
// getters too, it has no area field, length field, feature dataset or relationship classes.
//
//   class View final : public Implements<View, Also<IClass, ITable>, ITable,
//                                        Also<IObjectClass, IFeatureClass>, When<FeatureClassOfTable>> {
//     bool offers(const IFeatureClass*) const noexcept;  // whether it has a shape field
struct FeatureClassOfTable {
  using Interface = IFeatureClass;
  template <class Self>
  struct Body : Face<Self, IFeatureClass> {
    // IClass
    HRESULT FindField(BSTR name, int32_t* index) noexcept override { return asTable().FindField(name, index); }
    HRESULT get_Fields(IFields** fields) noexcept override { return asTable().get_Fields(fields); }
    HRESULT get_Indexes(IIndexes** indexes) noexcept override { return asTable().get_Indexes(indexes); }
    HRESULT AddField(IField* field) noexcept override { return asTable().AddField(field); }
    HRESULT DeleteField(IField* field) noexcept override { return asTable().DeleteField(field); }
    HRESULT AddIndex(IIndex* index) noexcept override { return asTable().AddIndex(index); }
    HRESULT DeleteIndex(IIndex* index) noexcept override { return asTable().DeleteIndex(index); }
    HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return asTable().get_HasOID(has); }
    HRESULT get_OIDFieldName(BSTR* name) noexcept override { return asTable().get_OIDFieldName(name); }
    HRESULT get_CLSID(IUID** clsid) noexcept override { return asTable().get_CLSID(clsid); }
    HRESULT get_EXTCLSID(IUID** clsid) noexcept override { return asTable().get_EXTCLSID(clsid); }
    HRESULT get_Extension(IUnknown** extension) noexcept override { return asTable().get_Extension(extension); }
    HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept override {
      return asTable().get_ExtensionProperties(properties);
    }

    // Defaults
    HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass** classes) noexcept override {
      return produce<IObjectClass>(classes,
                                   [] { return make<EmptyEnum<IEnumRelationshipClass>, IEnumRelationshipClass>(); });
    }
    HRESULT get_AreaField(IField** field) noexcept override { return clearOut(field); }
    HRESULT get_LengthField(IField** field) noexcept override { return clearOut(field); }
    HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override { return clearOut(dataset); }
    HRESULT get_FeatureClassID(int32_t* id) noexcept override { return this->get_ObjectClassID(id); }

    // Rows as features
    HRESULT CreateFeature(IFeature** feature) noexcept override {
      return convert<IRow>(feature, [&](IRow** row) { return self().CreateRow(row); });
    }
    HRESULT GetFeature(int64_t oid, IFeature** feature) noexcept override {
      return convert<IRow>(feature, [&](IRow** row) { return self().GetRow(oid, row); });
    }
    HRESULT GetFeatures(VARIANT oids, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override {
      return convert<ICursor>(cursor, [&](ICursor** rows) { return self().GetRows(oids, recycling, rows); });
    }
    HRESULT CreateFeatureBuffer(IFeatureBuffer** buffer) noexcept override {
      return convert<IRowBuffer>(buffer, [&](IRowBuffer** row) { return self().CreateRowBuffer(row); });
    }
    HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) noexcept override {
      return self().RowCount(filter, count);
    }
    HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override {
      return convert<ICursor>(cursor, [&](ICursor** rows) { return asTable().Search(filter, recycling, rows); });
    }
    HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override {
      return convert<ICursor>(cursor, [&](ICursor** rows) { return asTable().Update(filter, recycling, rows); });
    }
    HRESULT Insert(VARIANT_BOOL buffered, IFeatureCursor** cursor) noexcept override {
      return convert<ICursor>(cursor, [&](ICursor** rows) { return asTable().Insert(buffered, rows); });
    }
    HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                   ISelectionSet** selection) noexcept override {
      return asTable().Select(filter, type, option, container, selection);
    }

   private:
    // Calls through self() are not virtual. Names that both interfaces declare need asTable().
    Self& self() noexcept { return static_cast<Self&>(*this); }
    ITable& asTable() noexcept { return self(); }

    // Calls a table method that returns a From, and returns the same object as a To.
    template <class From, class To, class Get>
    static HRESULT convert(To** out, Get&& get) noexcept {
      RETURN_IF_FAILED(clearOut(out));
      Ref<From> object;
      const HRESULT result = get(object.out());
      if (failed(result) || !object) return result;
      *out = query<To>(object).detach();
      return *out ? result : refuse<ITable>(error::FeatureInterfaceMissing);
    }
  };
};

}  // namespace vorn
