// Topologies: groups of feature classes of one feature dataset whose shapes are meant to fit together.
//
// A topology implements IDataset, IGeoDataset, IFeatureClassContainer (its member classes) and the interfaces
// below. With the id n, it owns the private feature classes T_n_DirtyAreas, T_n_PolyErrors, T_n_LineErrors and
// T_n_PointErrors. They open by name, but listings leave them out.
#pragma once

#include <vorn/containers.h>

namespace vorn {

struct IWorkspaceTopologyOpen : IUnknown {
  static constexpr Guid iid{"EA103F9F-8226-4D62-AFD8-A9AEAD2A3BE3"};
  // Opens the topology in whichever feature dataset it is. Fails with error::DatasetNotFound.
  virtual HRESULT OpenTopology(BSTR name, IDataset** topology) noexcept = 0;
};

struct ITopologyIdentity : IUnknown {
  static constexpr Guid iid{"C08348E2-5AC1-4D88-A2D0-B675317BB6CD"};
  virtual HRESULT get_ID(int32_t* id) noexcept = 0;
};

struct ITopologyErrorTables : IUnknown {
  static constexpr Guid iid{"F619203C-E3B3-4382-8404-52F75FDBC114"};
  // Opens the class of point, polyline or polygon errors. Returns E_INVALIDARG for any other type.
  virtual HRESULT GetErrorTable(vornGeometryType type, IFeatureClass** table) noexcept = 0;
};

struct ITopologyStateSource : IUnknown {
  static constexpr Guid iid{"BEC70D6D-952A-43FA-8DC5-02FA0F250785"};
  // Returns the object whose IDatasetFlags apply to the topology. For a stored topology this is its feature dataset.
  virtual HRESULT get_StateObject(IUnknown** object) noexcept = 0;
};

// A workspace file has no versions, so its datasets do not implement this.
struct IDatasetFlags : IUnknown {
  static constexpr Guid iid{"C09BDE0F-52E7-4AFE-8AE2-09E533CCAC14"};
  // Whether the dataset takes part in reconciling and posting versions.
  virtual HRESULT get_Flag(VARIANT_BOOL* flag) noexcept = 0;
};

}  // namespace vorn
