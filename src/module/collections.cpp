// The collection classes, one for each row of the table below.
#include <vorn/attachments.h>
#include <vorn/catalog.h>
#include <vorn/catalog_documentation.h>
#include <vorn/class_ids.h>
#include <vorn/item_info.h>
#include <vorn/workspace_records.h>

#include "core/schema/field_types.h"
#include "framework/collections/xml_array.h"

namespace vorn {
namespace {

// Field types are stored by name in XML and JSON, and by number in streams.
template <class Self, class IColl>
class FieldTypeArray : public XMLArray<Self, IColl> {
 public:
  static HRESULT SaveElement(IStream* stream, int32_t, vornFieldType type) noexcept { return write(stream, type); }
  static HRESULT LoadElement(IStream* stream, vornFieldType& type) noexcept { return read(stream, type); }

  static HRESULT WriteElementXML(IXMLSerializeData* data, vornFieldType type) noexcept {
    BString name;
    RETURN_IF_FAILED(answer(name.out(), MerivalUtil::FieldTypeToString(type)));
    return data->AddString(Self::elementName, name);
  }
  static HRESULT ReadElementXML(IXMLSerializeData* data, int32_t index, vornFieldType& type) noexcept {
    BString name;
    RETURN_IF_FAILED(data->GetString(index, name.out()));
    return MerivalUtil::StringToFieldType(name.view(), type);
  }

  static HRESULT WriteElementJSON(IPropertySet*, IJSONArray* json, vornFieldType type) noexcept {
    BString name;
    RETURN_IF_FAILED(answer(name.out(), MerivalUtil::FieldTypeToString(type)));
    return json->AddString(name);
  }
  static HRESULT ReadElementJSON(IPropertySet*, IJSONArray* json, int32_t index, vornFieldType& type) noexcept {
    BString name;
    VARIANT_BOOL found = VARIANT_FALSE;
    RETURN_IF_FAILED(json->GetAsString(index, name.out(), &found));
    return MerivalUtil::StringToFieldType(name.view(), type);
  }
};

}  // namespace

#define COLLECTION(Class, Template, Interface, className, element, since)                                       \
  class Class final : public Template<Class, Interface> {                                                       \
   public:                                                                                                      \
    static constexpr ClassInfo about{.clsid = CLSID_##Class, .name = className, .xmlType = u"ArrayOf" element}; \
    static constexpr BSTR arrayType = u"ArrayOf" element##_bstr, elementName = element##_bstr;                  \
    static constexpr int32_t minimumVersion = since;                                                            \
  };

// clang-format off
//         class                     kind                   interface                  class name               element                     since
COLLECTION(FieldArray,               XMLObjectArray,        IFieldArray,               u"ARRAY_INTERFACE",      u"Field",                   1)
COLLECTION(XMLCodedValues,           XMLObjectArray,        ICodedValues,              u"ARRAY_INTERFACE",      u"CodedValue",              1)
COLLECTION(RecordArray,              XMLObjectArray,        IRecordArray,              u"ARRAY_INTERFACE",      u"Record",                  1)
COLLECTION(FilterDefs,               XMLObjectArray,        IFilterDefs,               u"FilterDefs",           u"FilterDef",               2)
COLLECTION(WorkspaceFieldInfos,      XMLObjectArray,        IWorkspaceFieldInfos,      u"WorkspaceFieldInfos",  u"WorkspaceFieldInfo",      4)
COLLECTION(AttachmentInfoArray,      XMLObjectArray,        IAttachmentInfoArray,      u"ARRAY_INTERFACE",      u"AttachmentInfo",          4)
COLLECTION(AttachmentDataArray,      XMLObjectArray,        IAttachmentDataArray,      u"ARRAY_INTERFACE",      u"AttachmentData",          4)
COLLECTION(ItemInfos,                XMLObjectArray,        IItemInfos,                u"ItemInfos",            u"ItemInfo",                4)
COLLECTION(CatalogItems,             CatalogXMLObjectArray, ICatalogItems,             u"ARRAY_INTERFACE",      u"CatalogItem",             4)
COLLECTION(CatalogItemTypes,         CatalogXMLObjectArray, ICatalogItemTypes,         u"ARRAY_INTERFACE",      u"CatalogItemType",         4)
COLLECTION(CatalogRelationshipTypes, CatalogXMLObjectArray, ICatalogRelationshipTypes, u"ARRAY_INTERFACE",      u"CatalogRelationshipType", 4)
COLLECTION(CatalogRelationships,     CatalogXMLObjectArray, ICatalogRelationships,     u"ARRAY_INTERFACE",      u"CatalogRelationship",     4)
COLLECTION(DocMaps,                  CatalogXMLObjectArray, IDocMaps,                  u"ARRAY_INTERFACE",      u"DocMap",                  4)
COLLECTION(DocTypes,                 CatalogXMLObjectArray, IDocTypes,                 u"ARRAY_INTERFACE",      u"DocType",                 4)
COLLECTION(DocProps,                 CatalogXMLObjectArray, IDocProps,                 u"ARRAY_INTERFACE",      u"DocProp",                 4)
COLLECTION(Nodes,                    CatalogXMLObjectArray, INodes,                    u"ARRAY_INTERFACE",      u"Node",                    4)
COLLECTION(ArrayOfFieldType,         FieldTypeArray,        IArrayOfFieldType,         u"ArrayOfFieldType",     u"FieldType",               1)
// clang-format on

#undef COLLECTION

}  // namespace vorn
