// Enumerators that their creator fills and then passes on. Every Next returns S_FALSE at the end.
#pragma once

#include <vorn/dataset_names.h>

namespace vorn {

// CLSID_NamesEnumerator.
struct IEnumName : IUnknown {
  static constexpr Guid iid{"EF237A51-CB69-11D2-9F26-00C04F6BC69E"};
  virtual HRESULT Next(IName** name) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumNameEdit : IUnknown {
  static constexpr Guid iid{"FDAFAD91-67FE-11D4-8155-00C04F686238"};
  virtual HRESULT Add(IName* name) noexcept = 0;
  // Removes the first occurrence of the object; S_FALSE if there is none. The position does not move.
  virtual HRESULT Remove(IName* name) noexcept = 0;
  // Removes the name that Next returned last, without skipping the following one. S_FALSE if there is none.
  virtual HRESULT RemoveCurrent() noexcept = 0;
};

// CLSID_AggregateDatasetEnumImpl and CLSID_AggregateDatasetNameEnumImpl join enumerations, in the order of Add.
// Null is ignored. If one of them fails, Next returns the failure, and the following call goes on with the next one.
struct IAggregateDatasetEnumImpl : IUnknown {
  static constexpr Guid iid{"30564A50-7173-457C-A3E9-8A1CA50CBA7E"};
  virtual HRESULT Add(IEnumDataset* datasets) noexcept = 0;
};
struct IAggregateDatasetNameEnumImpl : IUnknown {
  static constexpr Guid iid{"EC61D260-DC52-4AB9-ADAB-2B8763A6F307"};
  virtual HRESULT Add(IEnumDatasetName* names) noexcept = 0;
};

// CLSID_FeatureClassContainerEnumImpl, which also implements IEnumDataset. Next returns E_FAIL before Init.
struct IEnumFeatureClass : IUnknown {
  static constexpr Guid iid{"AC80ABB0-E0ED-4A6C-8244-B9E4C8C659E0"};
  virtual HRESULT Next(IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};
struct IFeatureClassContainerEnumImpl : IUnknown {
  static constexpr Guid iid{"1F587B7B-01B8-411A-AF58-F9B9CDC6B376"};
  // The container is queried for IFeatureClassContainer. With `isDirect` it must be a pointer to that interface.
  virtual HRESULT Init(VARIANT_BOOL isDirect, IUnknown* container) noexcept = 0;
};

// CLSID_ObjectClassContainerEnumImpl, which also implements IEnumDataset. Next returns E_FAIL before Init.
struct IEnumObjectClass : IUnknown {
  static constexpr Guid iid{"34FACB6D-D642-4E7E-9F15-EFB6706F83EA"};
  virtual HRESULT Next(IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};
struct IObjectClassContainerEnumImpl : IUnknown {
  static constexpr Guid iid{"99054BFA-F9FF-4D7F-94AA-6B4321319C79"};
  // Returns E_POINTER unless the container implements IObjectClassContainer.
  virtual HRESULT Init(IUnknown* container) noexcept = 0;
};

// CLSID_EnumDatasetType.
struct IEnumDatasetType : IUnknown {
  static constexpr Guid iid{"2E365940-F9D4-4EAC-9A8C-F7D27874299C"};
  virtual HRESULT Next(vornDatasetType* type) noexcept = 0;  // leaves `type` unchanged at the end
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumDatasetTypeImpl : IUnknown {
  static constexpr Guid iid{"8FA03EB9-8D5E-4ECD-AE23-84ACFDBD9D2B"};
  virtual HRESULT Add(vornDatasetType type) noexcept = 0;
};

// CLSID_SchemaLockEnumImpl.
struct IEnumSchemaLockInfo : IUnknown {
  static constexpr Guid iid{"24804BBF-435A-4F74-9A66-8239B62AB49E"};
  virtual HRESULT Next(ISchemaLockInfo** lock) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumSchemaLockInfoImpl : IUnknown {
  static constexpr Guid iid{"FFDB99DF-CCA3-44F0-81FD-F268E09B09AA"};
  virtual HRESULT AddLockInfo(vornSchemaLock type, BSTR tableName, BSTR userName) noexcept = 0;
  virtual HRESULT Add(ISchemaLockInfo* lock) noexcept = 0;  // null is ignored
  // Resets `locks` and adds all of its items, or none after a failure. Null is ignored.
  virtual HRESULT AddEnum(IEnumSchemaLockInfo* locks) noexcept = 0;
};

}  // namespace vorn
