// Makes the item information of a dataset from its name, its data element and its metadata.
#include <vorn/collections.h>
#include <vorn/data_elements.h>
#include <vorn/dataset_names.h>
#include <vorn/dataset_services.h>
#include <vorn/geometry.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>
#include <vorn/workspace.h>

#include "core/catalog/catalog.h"
#include "framework/text/utf8.h"
#include "framework/xml_tree/xml_tree.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The elements of a metadata document that describe its dataset, by their ISO 19115 names.
constexpr struct {
  const char* path;
  HRESULT (IItemInfo2::*put)(BSTR) noexcept;
} kDescribedBy[] = {
    {"/*/dataIdInfo/idCitation/resTitle", &IItemInfo2::put_Title},
    {"/*/dataIdInfo/idAbs", &IItemInfo2::put_Description},
    {"/*/dataIdInfo/idPurp", &IItemInfo2::put_Snippet},
    {"/*/dataIdInfo/idCredit", &IItemInfo2::put_Credits},
    {"/*/dataIdInfo/resConst/Consts/useLimit", &IItemInfo2::put_AccessInformation},
};

void addMetadata(IItemInfo2& info, IPropertySet* metadata) {
  const auto document = query<IXmlPropertySetImpl>(metadata);
  const Ref<IUnknown> handle = document ? ask(*document, &IXmlPropertySetImpl::get_Document) : nullptr;
  const XmlNode top = XmlNode::ofHandle(handle.get());
  if (!top) return;
  for (const auto& [path, put] : kDescribedBy) {
    const std::vector<XmlNode> found = selectFrom(top, path);
    const std::string text = found.empty() ? std::string() : found.front().text();
    if (!text.empty()) check((info.*put)(BString(toUtf16(text))));
  }
  const auto tags = createOrThrow<IStringArray>(CLSID_StringArray);
  for (const XmlNode keyword : selectFrom(top, "/*/dataIdInfo/descKeys/keyword"))
    if (const std::string text = keyword.text(); !text.empty()) check(tags->Add(BString(toUtf16(text))));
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
