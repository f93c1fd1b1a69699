// Factories that a workspace uses to list its relationship classes, topologies and geometric networks.
//
// An enumerator reads its whole list when it is created, from the catalog, a schema cache or the system tables, and
// does not see later changes. `featureDataset` must have a workspace name that opens; null returns E_POINTER.
// `category` becomes the category of every name. An enumerator of datasets keeps the workspace open, and skips
// datasets that fail to open.
#pragma once

#include <vorn/dataset_names.h>

namespace vorn {

// The enumerators also implement IEnumRelationshipClass. They leave out the relationship classes that a workspace
// extension reports as private.
struct IRelationshipClassEnumFactoryImpl : IUnknown {
  static constexpr Guid iid{"91FD57F4-B35D-4C50-AA78-CA7E484F4777"};
  virtual HRESULT CreateNameEnumForFeatureDataset(IDatasetName* featureDataset, BSTR category,
                                                  IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT CreateDatasetEnumForFeatureDataset(IDatasetName* featureDataset, BSTR category,
                                                     IEnumDataset** datasets) noexcept = 0;
  // Lists the relationship classes outside any feature dataset, or all of them if `allLevels` is true. Their names
  // carry no feature dataset name.
  virtual HRESULT CreateNameEnumForWorkspace(IUnknown* workspace, BSTR category, VARIANT_BOOL allLevels,
                                             IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT CreateDatasetEnumForWorkspace(IUnknown* workspace, BSTR category, VARIANT_BOOL allLevels,
                                                IEnumDataset** datasets) noexcept = 0;
};

// The list is always empty in a workspace of type vornFileSystemWorkspace.
struct ITopologyEnumFactoryImpl : IUnknown {
  static constexpr Guid iid{"EFA9A5C1-BC00-4230-8F3C-86DB6AAA64FE"};
  virtual HRESULT CreateNameEnum(IDatasetName* featureDataset, BSTR category, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT CreateDatasetEnum(IDatasetName* featureDataset, BSTR category, IEnumDataset** datasets) noexcept = 0;
};

// The list is always empty in a workspace of type vornFileSystemWorkspace.
struct IGeometricNetworkEnumFactoryImpl : IUnknown {
  static constexpr Guid iid{"94B354B1-79C4-46E4-81A5-F91167540740"};
  virtual HRESULT CreateNameEnum(IDatasetName* featureDataset, BSTR category, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT CreateDatasetEnum(IDatasetName* featureDataset, BSTR category, IEnumDataset** datasets) noexcept = 0;
};

}  // namespace vorn
