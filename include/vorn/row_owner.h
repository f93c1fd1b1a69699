// Optional interfaces that a row queries on its table, its workspace and its spatial reference.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IGeometry;
struct IObject;
struct ISpatialReference;
struct ITable;
struct WKSEnvelope;

// The shape-related services of a feature class. An index is -1 if there is no such field.
struct IFeatureClassImpl : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"E73D68E0-37A3-11D2-B28F-0000F878229E"};
  virtual HRESULT OnShapeWritten(const WKSEnvelope* extent) noexcept = 0;
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_ShapeFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_AreaFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_LengthFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
  virtual HRESULT FindTransformation(ISpatialReference* from, ISpatialReference* to, int32_t* direction,
                                     IUnknown** transformation, int32_t* kind) noexcept = 0;
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
};

// Implemented by the extension of a class that accepts points as well as its own geometry type.
struct IAcceptsPoints : IUnknown {
  static constexpr Guid iid{"2A6C7E0B-94D3-4F58-8B1E-6D0F35A9C271"};
  virtual HRESULT get_AcceptsPoints(VARIANT_BOOL* accepts) noexcept = 0;
};

// Collects the area that must be redrawn.
struct IRedrawArea : Unused<IUnknown, 3, 4> {
  virtual HRESULT AddGeometry(IGeometry* geometry) noexcept = 0;
};
struct IRedrawAreaHolder : IUnknown {
  static constexpr Guid iid{"0817A846-CD02-11D2-9F32-00C04F6BDF0C"};
  virtual HRESULT putref_RedrawArea(IRedrawArea* area) noexcept = 0;
  virtual HRESULT get_RedrawArea(IRedrawArea** area) noexcept = 0;
};

// --- Storing -------------------------------------------------------------------------------------

// Is notified of rows that are stored by IRowImpl::StoreWithClassCallA or StoreWithClassCallB.
struct IClassObjectStore : IUnknown {
  static constexpr Guid iid{"47978B09-D10B-11D2-9F34-00C04F6BDF0C"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT OnStoringA(IObject* object, void* argument) noexcept = 0;
  virtual HRESULT OnStoringB(IObject* object, void* argument) noexcept = 0;
};

// A class that can belong to a topology. The topology may suppress the class's notifications of changed rows.
struct IClassStoreNoticeFilter : IUnknown {
  static constexpr Guid iid{"FB93B289-790E-42B6-9DD3-8F0C0728DA9F"};
  virtual HRESULT get_Topology(IUnknown** topology) noexcept = 0;
  virtual HRESULT get_IsInTopology(VARIANT_BOOL* in) noexcept = 0;
  virtual HRESULT get_Weight(double* weight) noexcept = 0;
  virtual HRESULT get_XYRank(int32_t* rank) noexcept = 0;
  virtual HRESULT get_ZRank(int32_t* rank) noexcept = 0;
  virtual HRESULT get_EventsValidate(VARIANT_BOOL* validate) noexcept = 0;
};
struct IStoreNoticeFilterState : Unused<IUnknown, 3, 11> {
  static constexpr Guid iid{"DF74B7C6-022C-4F0D-BCB1-B2A1969A9BE0"};
  virtual HRESULT get_SkipsChangeNotices(VARIANT_BOOL* skips) noexcept = 0;
};

// A row buffer that is destined for a table other than the one that created it.
struct IBufferTargetClass : Unused<IUnknown, 3, 7> {
  static constexpr Guid iid{"C57614A2-E548-40EE-A16F-72D0B43C10D2"};
  virtual HRESULT get_TargetClass(ITable** table) noexcept = 0;
};

// --- Preparing shapes for storage ----------------------------------------------------------------

// Marks a workspace to which release checks do not apply.
struct IWorkspaceWithoutRelease : IUnknown {
  static constexpr Guid iid{"209B2A41-2440-4B23-93E5-37F58F2D54CB"};
};

struct IMCapability : IUnknown {
  static constexpr Guid iid{"ED4E18DD-EE33-11D3-9FEF-00C04F6BC724"};
  virtual HRESULT get_HasM(VARIANT_BOOL* has) noexcept = 0;
};

}  // namespace vorn
