// A map from integers to integers.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IIntegerMap : IUnknown {
  static constexpr Guid iid{"800359D7-4173-41CC-B851-E3D83FB5E322"};
  // Replaces the key's value if it has one.
  virtual HRESULT Put(int32_t key, int32_t value) noexcept = 0;
  // For a key that was never stored, returns S_FALSE and leaves `value` unchanged.
  virtual HRESULT Get(int32_t key, int32_t* value) noexcept = 0;
};

inline constexpr Guid CLSID_IntegerMap{"CB514577-E6B1-4A76-B321-8A26A37C5CAE"};

}  // namespace vorn
