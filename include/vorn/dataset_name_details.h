// What workspaces fill in when they list datasets, beyond the interfaces of dataset_names.h.
#pragma once

#include <vorn/dataset_names.h>

namespace vorn {

// The statistics of a dataset's file. Only names in a file system workspace implement this. They store the values
// in memory and never read the file.
struct IDatasetNameFileStat : IUnknown {
  static constexpr Guid iid{"49C5F97E-23D7-4E47-94A3-A2D300F2B50E"};
  // The kinds are 0 to 2, and their times start as -1. Any other kind is ignored and reads as 0.
  virtual HRESULT put_StatTime(int32_t kind, int32_t time) noexcept = 0;
  virtual HRESULT get_StatTime(int32_t kind, int32_t* time) noexcept = 0;
  virtual HRESULT put_StatSize(int32_t size) noexcept = 0;
  virtual HRESULT get_StatSize(int32_t* size) noexcept = 0;  // INT32_MAX if the size is larger, or negative
  virtual HRESULT put_StatAttributes(int32_t attributes) noexcept = 0;
  virtual HRESULT get_StatAttributes(int32_t* attributes) noexcept = 0;
};
struct IDatasetNameFileStat2 : IDatasetNameFileStat {
  static constexpr Guid iid{"9DB4594F-DC4B-457A-AE2E-FFEA8BD8D72E"};
  virtual HRESULT put_StatSize64(int64_t size) noexcept = 0;
  virtual HRESULT get_StatSize64(int64_t* size) noexcept = 0;
  virtual HRESULT Reserved() noexcept { return E_NOTIMPL; }
};

struct IFeatureDatasetNameImpl : IUnknown {
  static constexpr Guid iid{"3C5BBE8C-C9C3-11D1-AA7C-00C04FA33A15"};
  // A string and a flag that the name only stores and saves. Only VARIANT_TRUE sets the flag.
  virtual HRESULT get_StoredText(BSTR* text) noexcept = 0;
  virtual HRESULT put_StoredText(BSTR text) noexcept = 0;
  virtual HRESULT get_StoredFlag(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_StoredFlag(VARIANT_BOOL value) noexcept = 0;
  // The datasets that the workspace's extensions keep in this feature dataset.
  virtual HRESULT get_ExtensionDatasetNames(IEnumDatasetName** names) noexcept = 0;
};

}  // namespace vorn
