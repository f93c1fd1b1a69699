// Name mappings: the datasets that a transfer takes from one workspace, and their names in another. They only plan the
// transfer: making or changing them changes no dataset.
//
//   CLSID_DataTransfer makes the mappings for a list of datasets, with everything that belongs to those.
//   CLSID_NameMappings is the list of mappings. It can also be filled by hand.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumName;
struct IEnumNameMapping;

namespace name_mappings {

struct Names : IUnknown {
  virtual HRESULT get_SourceName(IName** name) noexcept = 0;
  virtual HRESULT put_TargetName(BSTR name) noexcept = 0;
  virtual HRESULT get_TargetName(BSTR* name) noexcept = 0;  // the name of the source until another one is set
};

}  // namespace name_mappings

struct INameMapping : Unused<name_mappings::Names, 6, 8> {
  static constexpr Guid iid{"D2341274-F981-4EAE-BC09-7D03AFABC947"};
  // The mappings of the datasets in a feature dataset; S_OK and null for any other dataset.
  virtual HRESULT get_Members(IEnumNameMapping** members) noexcept = 0;
};

// The object to which IReplicaFilterDescriptionEditImpl::putref_DatasetObjectRef assigned the dataset. The same object
// implements INameMapping.
struct INameMappingObject : Unused<IUnknown, 3, 24> {
  static constexpr Guid iid{"2CBA37A7-FAA2-11D3-8121-00C04F686238"};
  virtual HRESULT putref_ObjectRef(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectRef(IUnknown** object) noexcept = 0;
};

// Implemented by CLSID_NameMappings, and by the members of a mapping. Next may be called while mappings are added or
// removed. The lookups also find the members of feature datasets. They use the names and types that the name objects
// had when they were added, ignore case, and return S_FALSE and null if the dataset is not mapped.
struct IEnumNameMapping : IUnknown {
  static constexpr Guid iid{"36A4D970-F5D5-11D3-8120-00C04F686238"};
  virtual HRESULT Next(INameMapping** mapping) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT FindByNameAndType(BSTR name, vornDatasetType type, INameMapping** mapping) noexcept = 0;
  virtual HRESULT FindByName(BSTR name, INameMapping** mapping) noexcept = 0;
};

namespace name_mappings {

struct Lookup : IUnknown {
  // Finds the mapping of the table or feature class with this ObjectClassID.
  virtual HRESULT FindByClassID(int32_t classId, vornDatasetType type, INameMapping** mapping) noexcept = 0;
};
struct Edit : Lookup {
  // Like Add, but a feature dataset gets no members.
  virtual HRESULT AddWithoutContents(IName* name) noexcept = 0;
  // Maps a dataset, and the contents of a feature dataset as its members. Returns S_FALSE if it is mapped already. Pass
  // -1 for an unknown class id.
  virtual HRESULT Add(IName* name, int32_t classId) noexcept = 0;
  // Completes the mappings of datasets in this workspace: adds the classes that a mapped relationship class, topology
  // or network connects, and then the relationship classes between mapped classes.
  virtual HRESULT AddRelated(IUnknown* workspace) noexcept = 0;
  // Removes a mapping or a member of one. S_FALSE if it is neither.
  virtual HRESULT Remove(INameMapping* mapping) noexcept = 0;
};
struct Model : Unused<Edit, 8, 13> {
  // A vornReplicaModelType. The restricted model has no topologies and networks, so Add leaves out those of a feature
  // dataset. Set it first.
  virtual HRESULT put_ModelType(int32_t type) noexcept = 0;
};

}  // namespace name_mappings

// The same object implements IEnumNameMapping.
struct INameMappingEdit : Unused<name_mappings::Model, 15, 21> {
  static constexpr Guid iid{"015A0BFB-FB64-11D3-8121-00C04F686238"};
  // Can be read through ISyncDataOptionsImpl.
  virtual HRESULT put_SyncDataOptions(int64_t flags) noexcept = 0;
};
inline constexpr Guid CLSID_NameMappings{"9C37DDDD-04DD-11D4-8126-00C04F686238"};

// --- Making the mappings -------------------------------------------------------------------------

struct IDataTransfer : IUnknown {
  static constexpr Guid iid{"9B6B1AD3-E0E7-11D3-8118-00C04F686238"};
  // Maps the datasets, the contents of feature datasets and what INameMappingEdit::AddRelated adds. `conflicts` tells
  // whether some names were taken in the target workspace, so that their datasets got another one, such as "Roads_1".
  virtual HRESULT GenerateNameMappings(IEnumName* names, IName* targetWorkspaceName, IEnumNameMapping** mappings,
                                       VARIANT_BOOL* conflicts) noexcept = 0;
};

namespace name_mappings {

// The numbered options concern the copying of the data. The mappings do not depend on them.
struct NameOptions : Unused<IUnknown, 3, 4> {
  virtual HRESULT put_CopyOption1(VARIANT_BOOL) noexcept { return S_OK; }
  virtual HRESULT put_CopyOption2(VARIANT_BOOL) noexcept { return S_OK; }
  // VARIANT_FALSE keeps the names of the source, for datasets that exist in the target workspace. True at first.
  virtual HRESULT put_FindsFreeNames(VARIANT_BOOL finds) noexcept = 0;
};
struct ContentOptions : Unused<NameOptions, 8, 10> {
  virtual HRESULT put_ModelType(int32_t type) noexcept = 0;  // see INameMappingEdit
  virtual HRESULT put_CopyOption3(VARIANT_BOOL) noexcept { return S_OK; }
  virtual HRESULT put_AddsRelated(VARIANT_BOOL adds) noexcept = 0;  // whether to call AddRelated; true at first
};

}  // namespace name_mappings

// CLSID_DataTransfer also implements ISyncDataOptionsImpl, whose flags the mappings receive.
struct IDataTransferOptions : Unused<name_mappings::ContentOptions, 14, 19> {
  static constexpr Guid iid{"585B5619-934E-4D33-9F35-F0E337E6A48A"};
  virtual HRESULT put_CopyOption4(VARIANT_BOOL) noexcept { return S_OK; }
  virtual HRESULT put_CopyOption5(VARIANT_BOOL) noexcept { return S_OK; }
};
inline constexpr Guid CLSID_DataTransfer{"5F0A6DA5-E0E7-11D3-8118-00C04F686238"};

}  // namespace vorn
