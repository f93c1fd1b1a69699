// The methods of IStream, for test classes that need few of them.
#pragma once

#include "platform/component.h"

namespace vorn {

// An entry of an interface list, for IStream or an interface that extends it. The methods of IStream return E_NOTIMPL
// unless the class overrides them.
template <class I>
struct StubsOfStream {
  using Interface = I;
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT Write(const void*, uint32_t, uint32_t*) noexcept override { return E_NOTIMPL; }
    HRESULT Read(void*, uint32_t, uint32_t*) noexcept override { return E_NOTIMPL; }
    HRESULT Seek(int64_t, SeekFrom, uint64_t*) noexcept override { return E_NOTIMPL; }
    HRESULT SetSize(uint64_t) noexcept override { return E_NOTIMPL; }
    HRESULT CopyTo(IStream*, uint64_t, uint64_t*, uint64_t*) noexcept override { return E_NOTIMPL; }
    HRESULT Commit(uint32_t) noexcept override { return E_NOTIMPL; }
    HRESULT Revert() noexcept override { return E_NOTIMPL; }
    HRESULT LockRegion(uint64_t, uint64_t, uint32_t) noexcept override { return E_NOTIMPL; }
    HRESULT UnlockRegion(uint64_t, uint64_t, uint32_t) noexcept override { return E_NOTIMPL; }
    HRESULT Stat(StreamStatistics*, uint32_t) noexcept override { return E_NOTIMPL; }
    HRESULT Clone(IStream**) noexcept override { return E_NOTIMPL; }
  };
};
using StreamStubs = StubsOfStream<IStream>;

}  // namespace vorn
