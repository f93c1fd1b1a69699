// One row of a catalog's table of items.
#pragma once

#include <vorn/class_ids.h>

#include "catalog/values/new_values.h"
#include "core/persistence/document_form.h"

namespace vorn {

class CatalogItem final
    : public Implements<CatalogItem, ICatalogItem, ICatalogItemImpl, XmlDocumented, catalog::ICatalogItemColumns> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogItem, .name = u"CatalogItem", .xmlType = u"CatalogItem"};
  static const DocumentForm<CatalogItem> documentForm;

  explicit CatalogItem(catalog::ItemValues values = {}) noexcept : values_(std::move(values)) {}

  HRESULT get_UUID(Guid* uuid) noexcept override { return answer(uuid, values_.uuid); }
  HRESULT put_UUID(const Guid& uuid) noexcept override;
  HRESULT get_ObjectID(int32_t* id) noexcept override { return answer(id, values_.objectId); }
  HRESULT put_ObjectID(int32_t id) noexcept override { return store(values_.objectId, id); }
  HRESULT get_Type(Guid* type) noexcept override { return answer(type, values_.type); }
  HRESULT put_Type(const Guid& type) noexcept override { return set(values_.type, type, catalog::TypeColumn); }
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, values_.name); }
  HRESULT put_Name(BSTR name) noexcept override;
  HRESULT get_PhysicalName(BSTR* name) noexcept override { return answer(name, values_.physicalName); }
  HRESULT put_PhysicalName(BSTR name) noexcept override {
    return set(values_.physicalName, name, catalog::PhysicalNameColumn);
  }
  HRESULT get_CasedPhysicalName(BSTR* name) noexcept override;
  HRESULT get_Path(BSTR* path) noexcept override { return answer(path, values_.path); }
  HRESULT put_Path(BSTR path) noexcept override { return set(values_.path, path, catalog::PathColumn); }
  HRESULT get_URL(BSTR* url) noexcept override { return answer(url, values_.url); }
  HRESULT put_URL(BSTR url) noexcept override { return set(values_.url, url, catalog::UrlColumn); }
  HRESULT get_DatasetSubtype1(int32_t* subtype) noexcept override { return answer(subtype, values_.subtype1); }
  HRESULT put_DatasetSubtype1(int32_t subtype) noexcept override {
    return set(values_.subtype1, subtype, catalog::Subtype1Column);
  }
  HRESULT get_DatasetSubtype2(int32_t* subtype) noexcept override { return answer(subtype, values_.subtype2); }
  HRESULT put_DatasetSubtype2(int32_t subtype) noexcept override {
    return set(values_.subtype2, subtype, catalog::Subtype2Column);
  }
  HRESULT get_DatasetInfo1(BSTR* info) noexcept override { return answer(info, values_.info1); }
  HRESULT put_DatasetInfo1(BSTR info) noexcept override { return set(values_.info1, info, catalog::Info1Column); }
  HRESULT get_DatasetInfo2(BSTR* info) noexcept override { return answer(info, values_.info2); }
  HRESULT put_DatasetInfo2(BSTR info) noexcept override { return set(values_.info2, info, catalog::Info2Column); }
  HRESULT get_Visible(VARIANT_BOOL* visible) noexcept override { return answer(visible, values_.isVisible); }
  HRESULT put_Visible(VARIANT_BOOL visible) noexcept override;
  HRESULT put_VisibleValue(VARIANT_BOOL visible) noexcept override {
    return set(values_.isVisible, visible != VARIANT_FALSE, catalog::PropertiesColumn);
  }

  HRESULT get_DataElement(IUnknown** element) noexcept override;
  HRESULT putref_DataElement(IUnknown* element) noexcept override;
  HRESULT putref_CachedDataElement(IUnknown* element) noexcept override { return store(element_, element); }
  HRESULT GetFullDataElement(ITable* table, IUnknown** element) noexcept override;
  HRESULT get_DefinitionValue(VARIANT* bytes) noexcept override;
  HRESULT get_Shape(IGeometry** shape) noexcept override;
  HRESULT get_IsLink(VARIANT_BOOL* isLink) noexcept override;
  HRESULT put_IsLink(VARIANT_BOOL isLink) noexcept override;

  HRESULT get_Documentation(IPropertySet** document) noexcept override;
  HRESULT putref_Documentation(IPropertySet* document) noexcept override;
  HRESULT get_DocumentationValue(VARIANT* bytes) noexcept override;
  HRESULT get_ItemInfo(IItemInfo** info) noexcept override;
  HRESULT putref_ItemInfo(IItemInfo* info) noexcept override;
  HRESULT get_ItemInfoValue(VARIANT* bytes) noexcept override;

  HRESULT get_KnownColumns(uint32_t* columns) noexcept override { return answer(columns, values_.known); }
  HRESULT get_ChangedColumns(uint32_t* columns) noexcept override {
    const bool isEdited = !(changed_ & catalog::DocumentationColumn) && isDocumentationEdited();
    return answer(columns, changed_ | (isEdited ? catalog::DocumentationColumn : 0u));
  }
  HRESULT ReadLateColumns() noexcept override;
  HRESULT StandForCopy(ICatalogItem* copy, IName* workspace, std::u16string_view catalogName) noexcept override;
  HRESULT Clone(ICatalogItem** copy) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;

 private:
  template <class T>
  HRESULT set(T& member, const T& value, catalog::ItemColumns column) {
    member = value;
    markChanged(column);
    return S_OK;
  }
  HRESULT set(std::u16string& member, BSTR text, catalog::ItemColumns column) noexcept {
    RETURN_IF_FAILED(keep(member, text));
    markChanged(column);
    return S_OK;
  }
  void markChanged(uint32_t columns) noexcept {
    values_.known |= columns;
    changed_ |= columns;
  }

  // These throw on a failure.
  IUnknown& readElement();            // from the definition, unless it was read before
  IPropertySet* readDocumentation();  // null if there is none
  const Variant& readItemInfo();
  void readLate(catalog::ItemColumns column, bool mayBeOld = false);  // the value of both, unless it is known
  bool computeIsLink();
  bool isDocumentationEdited() noexcept;  // a client may change the document that it got

  catalog::ItemValues values_;
  uint32_t changed_ = 0;             // see ICatalogItemColumns
  Ref<IUnknown> element_;            // the definition; null until it is needed
  Ref<IPropertySet> documentation_;  // null until it is needed
  VARIANT_BOOL isLink_ = VARIANT_FALSE;
  bool isLinkKnown_ = false;
};

}  // namespace vorn
