// Data elements: the descriptions of datasets that the catalog stores as the definitions of its items.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IArray;

// The description of any dataset. It is a plain value: changing it does not change the dataset.
struct IDataElement : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"E2C87DF0-33D9-4A47-9B67-FA54B2FD7966"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  // The dataset's place in the catalog, with backslashes between the names.
  virtual HRESULT get_CatalogPath(BSTR* path) noexcept = 0;
  virtual HRESULT put_CatalogPath(BSTR path) noexcept = 0;
};

// The data element of a topology. The id is -1 until it is set.
struct ITopologyDefinition : IUnknown {
  static constexpr Guid iid{"E7CB1457-60F6-4D07-836C-ABF5E21EA12F"};
  virtual HRESULT put_TopologyID(int32_t id) noexcept = 0;
  virtual HRESULT get_TopologyID(int32_t* id) noexcept = 0;
};
inline constexpr Guid CLSID_TopologyDataElement{"ACC4637D-D5E0-47D5-ABCD-9F25AB326E6F"};

// The data element of a relationship class. The values are those of IRelationshipClass.
struct IRelationshipDefinition : IUnknown {
  static constexpr Guid iid{"DA5F6014-AFE5-4F1B-9E9C-BA117CD4E594"};
  virtual HRESULT get_Cardinality(int32_t* cardinality) noexcept = 0;
  virtual HRESULT get_Notification(int32_t* notification) noexcept = 0;
  virtual HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept = 0;
  virtual HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept = 0;
};

// The domain that a subtype assigns to a field.
struct ISubtypeFieldInfo : IUnknown {
  static constexpr Guid iid{"8D4E27B1-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_DomainName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DomainName(BSTR name) noexcept = 0;
};
inline constexpr Guid CLSID_SubtypeFieldInfo{"F5351B60-2A69-4789-B36C-672FF6297718"};

// The field settings of one subtype. The array is read and written as a whole; null means empty.
struct ISubtypeFieldInfos : IUnknown {
  static constexpr Guid iid{"8D4E27B2-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_FieldInfos(IArray** infos) noexcept = 0;
  virtual HRESULT putref_FieldInfos(IArray* infos) noexcept = 0;
};

// The subtypes in a class's description. The array is read and written as a whole; null means empty.
struct IDataElementSubtypes : IUnknown {
  static constexpr Guid iid{"8D4E27B3-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_Subtypes(IArray** subtypes) noexcept = 0;
  virtual HRESULT putref_Subtypes(IArray* subtypes) noexcept = 0;
};

}  // namespace vorn
