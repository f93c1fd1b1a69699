#include "catalog/values/catalog_item.h"

#include <vorn/data_elements.h>
#include <vorn/errors.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>

#include "catalog/values/item_definition.h"
#include "catalog/values/item_documentation.h"
#include "catalog/values/stored_xml.h"
#include "catalog/values/visibility.h"
#include "core/catalog/catalog_tables.h"
#include "core/errors.h"
#include "core/schema/values.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "framework/text/upper_case.h"
#include "platform/or_throw.h"

namespace vorn {

const DocumentForm<CatalogItem> CatalogItem::documentForm = {
    DocumentForm<CatalogItem>::Element(u"IsLink", nullptr, &CatalogItem::isLink_, &CatalogItem::put_IsLink)
        .when([](const CatalogItem& item, const DocumentPlace&) { return item.isLinkKnown_; }),
};

Ref<ICatalogItem> catalog::newItem(ItemValues values) { return make<CatalogItem, ICatalogItem>(std::move(values)); }

HRESULT CatalogItem::Clone(ICatalogItem** copy) noexcept {
  return produce(copy, [&] {
    const auto item = make<CatalogItem, CatalogItem>(values_);
    item->changed_ = changed_;
    item->documentation_ = cloneOf(documentation_);
    return item;
  });
}

HRESULT CatalogItem::Deserialize(IXMLSerializeData* data) noexcept {
  element_ = nullptr;
  documentation_ = nullptr;
  return Implements::Deserialize(data);
}

// If the physical name is only the name in upper case, it is cleared here, and the catalog derives it from the new name
// when it stores the item. If the item was read without one of the two, an update compares the stored ones.
HRESULT CatalogItem::put_Name(BSTR name) noexcept {
  return guard([&] {
    if (!values_.physicalName.empty() && MerivalUtil::HaveSamePhysicalName(values_.physicalName, values_.name))
      check(put_PhysicalName(nullptr));
    return set(values_.name, name, catalog::NameColumn);
  });
}

HRESULT CatalogItem::put_Visible(VARIANT_BOOL visible) noexcept {
  RETURN_IF_FAILED(catalog::checkVisibilityChange<ICatalogItem>(values_.uuid));
  return put_VisibleValue(visible);
}

// The physical name is stored in upper case. It is usually the name, whose case is known.
HRESULT CatalogItem::get_CasedPhysicalName(BSTR* name) noexcept {
  return produce(name, [&] {
    if (values_.name.empty()) return BString();
    const bool isName =
        values_.physicalName.empty() || MerivalUtil::HaveSamePhysicalName(values_.physicalName, values_.name);
    return BString(isName ? values_.name : values_.physicalName);
  });
}

// An item gets its UUID once it was read or stored, so its row holds all of its values.
HRESULT CatalogItem::put_UUID(const Guid& uuid) noexcept {
  changed_ = 0;
  if (Variant stored; documentation_ && succeeded(get_DocumentationValue(&stored)))
    values_.documentation = std::move(stored);
  return store(values_.uuid, uuid);
}

// --- The definition --------------------------------------------------------------------------------

IUnknown& CatalogItem::readElement() {
  if (element_) return *element_;
  if (!values_.definition) throw Failure(error::ItemHasNoDefinition);
  try {
    element_ = catalog::readStoredObject(*values_.definition);
  } catch (const Failure& failure) {
    if (failure.result != E_FAIL && failure.result != error::XmlNotParsed) throw;
    const std::u16string_view name = MerivalUtil::GetUnQualifiedNameForServer(values_.physicalName);
    throw Failure(error::XmlNotParsed, u"physical name: " + std::u16string(name));
  }
  if (!element_) throw Failure(E_UNEXPECTED);
  catalog::completeDefinition(*element_, values_.objectId);
  return *element_;
}

HRESULT CatalogItem::get_DataElement(IUnknown** element) noexcept {
  return produce<ICatalogItem>(element, [&] { return Ref<IUnknown>(&readElement()); });
}

HRESULT CatalogItem::putref_DataElement(IUnknown* element) noexcept {
  if (!element) return S_OK;
  return attempt<ICatalogItem>([&] {
    catalog::ItemValues changed = values_;
    changed.known = 0;
    element_ = catalog::storeDefinition(*element, changed);
    std::swap(values_, changed);
    markChanged(std::exchange(values_.known, changed.known));
    isLinkKnown_ = false;
  });
}

HRESULT CatalogItem::GetFullDataElement(ITable* table, IUnknown** element) noexcept {
  return produce<ICatalogItem>(element, [&] { return catalog::fullDefinition(readElement(), table, values_.uuid); });
}

HRESULT CatalogItem::get_DefinitionValue(VARIANT* bytes) noexcept {
  static const Variant none;
  return catalog::lend(bytes, values_.definition ? *values_.definition : none);
}

HRESULT CatalogItem::get_Shape(IGeometry** shape) noexcept {
  return produce<ICatalogItem>(shape, [&] {
    const auto orNone = [](Ref<IGeometry> found) { return found ? std::optional(std::move(found)) : std::nullopt; };
    if (values_.known & catalog::ShapeColumn || !values_.definition) return orNone(values_.shape);
    // Searches leave the shape out, which was made from the definition. A damaged definition has none.
    Ref<IUnknown> element;
    checkExcept<error::XmlNotParsed>(get_DataElement(element.out()));
    return orNone(element ? catalog::footprintOf(*element) : nullptr);
  });
}

HRESULT CatalogItem::put_IsLink(VARIANT_BOOL isLink) noexcept {
  isLink_ = isLink;
  isLinkKnown_ = true;
  return S_OK;
}

HRESULT CatalogItem::get_IsLink(VARIANT_BOOL* isLink) noexcept {
  if (!isLinkKnown_) static_cast<void>(put_IsLink(flag(computeIsLink())));
  return answer(isLink, isLink_);
}

bool CatalogItem::computeIsLink() {
  bool isElsewhere = false;
  // An item whose definition cannot be read is no link.
  static_cast<void>(guard([&] {
    const BString path = ask(*queryOrThrow<IDataElement>(&readElement()), &IDataElement::get_CatalogPath);
    isElsewhere = !path.empty() && !values_.path.empty() && !FoldCaseEqual()(path.view(), values_.path);
  }));
  return isElsewhere;
}

// --- Documentation and item information ------------------------------------------------------------

void CatalogItem::readLate(catalog::ItemColumns column, bool mayBeOld) {
  if (!values_.workspace || values_.known & column) return;
  const bool isDocument = column == catalog::DocumentationColumn;
  Variant& value = isDocument ? values_.documentation : values_.itemInfo;
  Variant read = value;
  if (!mayBeOld || value.vt == VT_EMPTY)
    read = catalog::lateValueOf(values_, isDocument ? c_fnCatalogItemsDocumentation : c_fnCatalogItemsItemInfo, value);
  if (isDocument) documentation_ = read.isNull() ? nullptr : catalog::readDocument(read);
  value = std::move(read);
  values_.known |= column;
}

HRESULT CatalogItem::ReadLateColumns() noexcept {
  return guard([&] {
    for (const auto column : {catalog::DocumentationColumn, catalog::ItemInfoColumn}) readLate(column, true);
  });
}

HRESULT CatalogItem::StandForCopy(ICatalogItem* copy, IName* workspace, std::u16string_view catalogName) noexcept {
  return guard([&] {
    const catalog::ItemValues& stored = implementationOf<CatalogItem>(copy)->values_;
    const auto lastKnown = [](const Variant& value) { return value.isNull() ? Variant::null() : value; };
    Variant documentation = lastKnown(stored.documentation), itemInfo = lastKnown(stored.itemInfo);
    values_.catalog = catalogName;
    values_.workspace = workspace;
    if (!(values_.known & catalog::DocumentationColumn)) values_.documentation = std::move(documentation);
    values_.itemInfo = std::move(itemInfo);
    values_.known &= ~catalog::ItemInfoColumn;
  });
}

IPropertySet* CatalogItem::readDocumentation() {
  readLate(catalog::DocumentationColumn);
  return documentation_.get();
}

HRESULT CatalogItem::get_Documentation(IPropertySet** document) noexcept {
  return produce<ICatalogItem>(document, [&] { return Ref<IPropertySet>(readDocumentation()); });
}

HRESULT CatalogItem::putref_Documentation(IPropertySet* document) noexcept {
  return set(documentation_, Ref<IPropertySet>(document), catalog::DocumentationColumn);
}

HRESULT CatalogItem::get_DocumentationValue(VARIANT* bytes) noexcept {
  return produce(bytes, [&] { return catalog::storedDocument(readDocumentation()); });
}

// Bytes that another program has stored may have another form than this class gives them.
bool CatalogItem::isDocumentationEdited() noexcept {
  if (!documentation_) return false;
  bool isSame = false;
  static_cast<void>(guard([&] {
    if (values_.documentation.isNull()) return;
    const Variant present = catalog::storedDocument(documentation_.get());
    isSame = equalValues(present, values_.documentation) ||
             equalValues(present, catalog::storedDocument(catalog::readDocument(values_.documentation).get()));
  }));
  return !isSame;
}

const Variant& CatalogItem::readItemInfo() {
  readLate(catalog::ItemInfoColumn);
  return values_.itemInfo;
}

HRESULT CatalogItem::get_ItemInfo(IItemInfo** info) noexcept {
  return produce<ICatalogItem>(info, [&]() -> std::optional<Ref<IItemInfo>> {
    if (readItemInfo().isNull()) return std::nullopt;
    const auto read = createOrThrow<IItemInfoImpl>(CLSID_ItemInfo);
    check(read->LoadItemInformationXml(catalog::readStoredText(values_.itemInfo), VARIANT_TRUE));
    const auto info = queryOrThrow<IItemInfo>(read);
    // The item may have been renamed or moved since the information was stored.
    if (!values_.name.empty()) check(info->put_Name(BString(values_.name)));
    if (!values_.path.empty()) check(info->put_CatalogPath(BString(values_.path)));
    return info;
  });
}

HRESULT CatalogItem::putref_ItemInfo(IItemInfo* info) noexcept {
  if (!info) return E_POINTER;
  return attempt<ICatalogItem>([&] {
    BString xml;
    check(queryOrThrow<IItemInfoImpl>(info)->GetItemInformationXml(nullptr, VARIANT_FALSE, xml.out()));
    return set(values_.itemInfo, catalog::storedText(xml), catalog::ItemInfoColumn);
  });
}

HRESULT CatalogItem::get_ItemInfoValue(VARIANT* bytes) noexcept {
  RETURN_IF_FAILED(guard([&] { readItemInfo(); }));
  return catalog::lend(bytes, values_.itemInfo);
}

}  // namespace vorn
