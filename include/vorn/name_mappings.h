// Name mappings: the datasets that a transfer takes from one workspace, and their names in the other.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumNameMapping;

struct INameMapping : IUnknown {
  static constexpr Guid iid{"D2341274-F981-4EAE-BC09-7D03AFABC947"};
  virtual HRESULT get_SourceName(IName** name) noexcept = 0;
  virtual HRESULT put_TargetName(BSTR name) noexcept = 0;
};

// CLSID_NameMappings. The same object implements INameMappingEdit.
struct IEnumNameMapping : IUnknown {
  static constexpr Guid iid{"36A4D970-F5D5-11D3-8120-00C04F686238"};
  virtual HRESULT Next(INameMapping** mapping) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
  // These two also find the members of a mapped feature dataset. S_FALSE and null if absent.
  virtual HRESULT FindByNameAndType(BSTR name, vornDatasetType type, INameMapping** mapping) noexcept = 0;
  virtual HRESULT FindByName(BSTR name, INameMapping** mapping) noexcept = 0;
};

namespace name_mappings {

struct Lookup : IUnknown {
  // Finds the mapping of the dataset with this class id. S_FALSE and null if absent.
  virtual HRESULT FindByClassID(int32_t classId, vornDatasetType type, INameMapping** mapping) noexcept = 0;
};

}  // namespace name_mappings

struct INameMappingEdit : Unused<name_mappings::Lookup, 4, 21> {
  static constexpr Guid iid{"015A0BFB-FB64-11D3-8121-00C04F686238"};
  // See ISyncDataOptionsImpl.
  virtual HRESULT put_SyncDataOptions(int64_t flags) noexcept = 0;
};

// Implemented by mappings that keep an object for the code that transfers the dataset.
struct INameMappingObject : Unused<IUnknown, 3, 24> {
  static constexpr Guid iid{"2CBA37A7-FAA2-11D3-8121-00C04F686238"};
  virtual HRESULT putref_ObjectRef(IUnknown* object) noexcept = 0;
};

}  // namespace vorn
