// Ordered collections of database objects. All have the same six methods.
//
// A collection is saved as its elements are: a stream or an XML document fails if one of them does not support it, and
// JSON leaves those out. IClone copies and compares the streams. Catalog objects, coded values and workspace field
// infos have none, so a collection of them cannot be cloned, and IsEqual always returns VARIANT_FALSE for it.
#pragma once

#include <vorn/query.h>
#include <vorn/records.h>
#include <vorn/schema.h>

namespace vorn {

struct IAttachmentData;
struct IAttachmentInfo;
struct ICatalogItem;
struct ICatalogItemType;
struct ICatalogRelationship;
struct ICatalogRelationshipType;
struct IDocMap;
struct IDocProp;
struct IDocType;
struct IItemInfo;
struct INode;
struct IWorkspaceFieldInfo;

template <class T>
struct ICollection : IUnknown {
  using Element = T;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Element(int32_t index, T* element) noexcept = 0;
  virtual HRESULT Remove(int32_t index) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT Add(T element) noexcept = 0;
  virtual HRESULT Insert(int32_t index, T element) noexcept = 0;  // index -1 appends
};

struct IFieldArray : ICollection<IField*> {
  static constexpr Guid iid{"114BCBB1-071F-48D6-A3CB-B8B8F8C43F6C"};
};
struct ICodedValues : ICollection<ICodedValue*> {
  static constexpr Guid iid{"5F7DEAA7-5FAA-47D9-A312-5F1A7457158A"};
};
struct IRecordArray : ICollection<IRecord*> {
  static constexpr Guid iid{"5CC3BC63-D6D3-4D98-A05B-30EEA9D23139"};
};
struct IFilterDefs : ICollection<IFilterDef*> {
  static constexpr Guid iid{"0FA04C6D-25BD-4FEE-B9E7-1146219B102D"};
};
struct IWorkspaceFieldInfos : ICollection<IWorkspaceFieldInfo*> {
  static constexpr Guid iid{"B1F7BEC6-D34B-45E3-B605-D6CB1EC937FF"};
};
struct IAttachmentInfoArray : ICollection<IAttachmentInfo*> {
  static constexpr Guid iid{"FC8174E2-F15E-4ABA-8C47-78CA3EBCB0B4"};
};
struct IAttachmentDataArray : ICollection<IAttachmentData*> {
  static constexpr Guid iid{"7D02063D-57A2-4607-9D78-753526030802"};
};
struct IItemInfos : ICollection<IItemInfo*> {
  static constexpr Guid iid{"2D9150AE-DDED-4D71-B672-26757CD882AF"};
};
struct ICatalogItems : ICollection<ICatalogItem*> {
  static constexpr Guid iid{"04B87065-2F68-4FFB-9DAF-932CFEF211ED"};
};
struct ICatalogItemTypes : ICollection<ICatalogItemType*> {
  static constexpr Guid iid{"D3C79373-E928-4E15-A2B5-22D6336B2973"};
};
struct ICatalogRelationshipTypes : ICollection<ICatalogRelationshipType*> {
  static constexpr Guid iid{"54EE9297-9068-4C8D-9C1C-EB273131BC54"};
};
struct ICatalogRelationships : ICollection<ICatalogRelationship*> {
  static constexpr Guid iid{"017C8D52-F4AA-4ABB-A57C-229DEE540294"};
};
struct IDocMaps : ICollection<IDocMap*> {
  static constexpr Guid iid{"25BBBAFC-8BC5-4008-A213-427B63EBBDDB"};
};
struct IDocTypes : ICollection<IDocType*> {
  static constexpr Guid iid{"38F3B03B-72C1-4A94-B5FB-3E6BABAC99F8"};
};
struct IDocProps : ICollection<IDocProp*> {
  static constexpr Guid iid{"6EE05CEF-50FF-4922-9D49-D8D16DC80E93"};
};
struct INodes : ICollection<INode*> {
  static constexpr Guid iid{"F9681A68-02DA-438B-A431-407913A82E97"};
};
struct IArrayOfFieldType : ICollection<vornFieldType> {
  static constexpr Guid iid{"F810B436-080B-4F41-A3D7-6237CB0BAA71"};
};

// Untyped access to the elements of any object collection.
struct IXMLObjectArrayImpl : IUnknown {
  static constexpr Guid iid{"87EDD101-3431-4518-823D-F62D10CCABF6"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Object(int32_t index, IUnknown** object) noexcept = 0;
  // Returns S_FALSE if the object is absent. Does not change IPersistStream::IsDirty.
  virtual HRESULT RemoveObject(IUnknown* object) noexcept = 0;
};

}  // namespace vorn
