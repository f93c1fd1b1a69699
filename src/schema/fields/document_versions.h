#pragma once

#include <vorn/serialize.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Implements IDocumentVersionSupport for fields, which documents of every version but 0 can hold.
struct EveryDocumentVersion {
  using Interface = IDocumentVersionSupport;
  template <class Self>
  struct Body : Face<Self, IDocumentVersionSupport> {
    HRESULT IsSupportedAtVersion(int32_t version, VARIANT_BOOL* supported) noexcept override {
      return answer(supported, version != 0);
    }
    // There is no substitute, and the value stays as it is.
    HRESULT ConvertToSupportedObject(int32_t, IUnknown** object) noexcept override { return object ? S_OK : E_POINTER; }
  };
};

}  // namespace vorn
