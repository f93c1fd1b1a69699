// Serializers for objects that do not serialize themselves.
#pragma once

#include <vorn/serialize.h>

namespace vorn {

struct IExternalSerializer : IUnknown {
  static constexpr Guid iid{"E760E960-F144-4B30-930B-5F8056E4E305"};
  // With the option "Name", the object is written as a member of that name. `options` may be null.
  virtual HRESULT WriteObject(IUnknown* object, IPropertySet* options) noexcept = 0;
  virtual HRESULT get_Writer(IUnknown** writer) noexcept = 0;
  virtual HRESULT Init(IUnknown* writer, IPropertySet* options) noexcept = 0;  // both may be null
};

// A serializer whose writer is an IJSONWriter.
struct IJSONSerializer : IExternalSerializer {
  static constexpr Guid iid{"AB718CDF-0C06-4D18-9AA4-A6C54B2BC28C"};
};

}  // namespace vorn
