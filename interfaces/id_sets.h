// Sets of object ids, and collections keyed by numbers.
#pragma once

#include "interfaces/class_ids.h"
#include "interfaces/unknown.h"

namespace vorn {

// S_FALSE and -1 at the end.
struct IEnumIDs : IUnknown {
  static constexpr Guid iid{"7D84B001-1521-11D2-89ED-006097AFF44E"};
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumIDs64 : IUnknown {
  static constexpr Guid iid{"878EB7D4-A421-41BB-A693-F2CC93BC3B77"};
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

// The set has a walk of its own besides the enumerators that it hands out; both go upwards.
struct IFIDSet : IUnknown {
  static constexpr Guid iid{"D79BDAF1-CAA8-11D2-B2BE-0000F878229E"};
  virtual HRESULT Add(int64_t id) noexcept = 0;
  virtual HRESULT Delete(int64_t id) noexcept = 0;
  virtual HRESULT Find(int64_t id, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Count(int64_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT get_IDs(IEnumIDs** ids) noexcept = 0;
};
struct IFIDSet64 : IUnknown {
  static constexpr Guid iid{"6BC5A056-95EA-4F9C-A4CC-BDB486EF91A1"};
  virtual HRESULT Add(int64_t id) noexcept = 0;
  virtual HRESULT Delete(int64_t id) noexcept = 0;
  virtual HRESULT Find(int64_t id, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT Next(int64_t* id) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Count(int64_t* count) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT get_IDs64(IEnumIDs64** ids) noexcept = 0;
  virtual HRESULT AddList(VARIANT ids) noexcept = 0;  // an array of VT_I4 or VT_I8; negative ones are passed over
};
struct IFIDSetOperator : IUnknown {
  static constexpr Guid iid{"ED3C0C61-0C11-49E1-9D71-F3D2CAFF085F"};
  virtual HRESULT Union(IFIDSet* other, IFIDSet** result) noexcept = 0;
  virtual HRESULT Intersect(IFIDSet* other, IFIDSet** result) noexcept = 0;
  virtual HRESULT Difference(IFIDSet* other, IFIDSet** result) noexcept = 0;  // what only this one has
  virtual HRESULT SymmetricDifference(IFIDSet* other, IFIDSet** result) noexcept = 0;
};

}  // namespace vorn
