// Makes the item information of a dataset from its name, its data element and its metadata.
#include <vorn/collections.h>
#include <vorn/data_elements.h>
#include <vorn/dataset_names.h>
#include <vorn/dataset_services.h>
#include <vorn/geometry.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>
#include <vorn/workspace.h>

#include "core/workspace/catalog.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// The elements of a metadata document that describe its dataset, by their ISO 19115 names.
constexpr struct {
  const char16_t* path;
  HRESULT (IItemInfo2::*put)(BSTR) noexcept;
} kDescribedBy[] = {
    {u"dataIdInfo/idCitation/resTitle", &IItemInfo2::put_Title},
    {u"dataIdInfo/idAbs", &IItemInfo2::put_Description},
    {u"dataIdInfo/idPurp", &IItemInfo2::put_Snippet},
    {u"dataIdInfo/idCredit", &IItemInfo2::put_Credits},
    {u"dataIdInfo/resConst/Consts/useLimit", &IItemInfo2::put_AccessInformation},
};
constexpr char16_t kKeywordPath[] = u"dataIdInfo/descKeys/keyword";

void addMetadata(IItemInfo2& info, IPropertySet* metadata) {
  const auto document = query<IXmlPropertySet>(metadata);
  if (!document) return;
  for (const auto& [path, put] : kDescribedBy) {
    BString text;
    check(document->SimpleGetProperty(BString(path), text.out()));
    if (!text.empty()) check((info.*put)(text));
  }
  Variant keywords;
  check(metadata->GetProperty(BString(kKeywordPath), keywords.out()));
  const auto tags = createOrThrow<IStringArray>(CLSID_StringArray);
  for (const VARIANT& keyword : elementsOf<VARIANT>(keywords))
    if (keyword.vt == VT_BSTR && !view(keyword.bstrVal).empty()) check(tags->Add(keyword.bstrVal));
  check(info.putref_Tags(tags.get()));
}

Ref<IItemInfo2> newItemInfo(const BString& name, vornDatasetType type, IWorkspaceName* workspace) {
  const auto info = createOrThrow<IItemInfo2>(CLSID_ItemInfo);
  check(info->put_Name(BString(name.view())));
  const std::u16string_view typeName = GdbCatalogUtil::CatalogTypeName(type);
  if (typeName.empty()) return info;
  check(info->put_Type(BString(typeName)));
  // The names of datasets on a server are qualified. This prefix shortens them in titles.
  std::u16string typeId(
      workspace && ask(*workspace, &IWorkspaceName::get_Type) == vornRemoteDatabaseWorkspace ? u"egdb_" : u"gdb_");
  for (const char16_t c : typeName)
    if (c != u' ') typeId += c >= u'A' && c <= u'Z' ? char16_t(c | 0x20) : c;
  check(queryOrThrow<IItemInfoImpl>(info)->put_TypeID(BString(typeId)));
  return info;
}

}  // namespace

class ItemInfoFactory final : public Implements<ItemInfoFactory, IItemInfoFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ItemInfoFactory, .name = u"ItemInfoFactory"};

  HRESULT CreateFromName(IDatasetName* name, int16_t withMetadata, IItemInfo** info) noexcept override {
    return produce<IItemInfoFactory>(info, [&] {
      if (!name) throw Failure(E_POINTER);
      const auto created = newItemInfo(ask(*name, &IDatasetName::get_Name), ask(*name, &IDatasetName::get_Type),
                                       ask(*name, &IDatasetName::get_WorkspaceName).get());
      const auto documented = withMetadata ? query<IMetadata>(name) : nullptr;
      if (documented) addMetadata(*created, ask(*documented, &IMetadata::GetMetadata).get());
      return Ref<IItemInfo>(created.get());
    });
  }

  HRESULT CreateFromElement(IWorkspaceName* workspace, IDataElement* element, IItemInfo** info) noexcept override {
    return produce<IItemInfoFactory>(info, [&] {
      if (!element) throw Failure(E_POINTER);
      const auto dataset = query<IDatasetElement>(element);
      const auto created =
          newItemInfo(ask(*element, &IDataElement::get_Name),
                      dataset ? ask(*dataset, &IDatasetElement::get_DatasetType) : vornDTAny, workspace);
      check(created->put_CatalogPath(BString(ask(*element, &IDataElement::get_CatalogPath).view())));
      if (const auto placed = query<IGeoDatasetElement>(element)) {
        if (const auto extent = ask(*placed, &IGeoDatasetElement::get_Extent)) check(created->put_Extent(extent.get()));
        check(created->putref_SpatialReference(ask(*placed, &IGeoDatasetElement::get_SpatialReference).get()));
      }
      if (const auto documented = query<IMetadata>(element))
        addMetadata(*created, ask(*documented, &IMetadata::GetMetadata).get());
      return Ref<IItemInfo>(created.get());
    });
  }
};

}  // namespace vorn
