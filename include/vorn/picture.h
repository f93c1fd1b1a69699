// A picture that keeps the bytes of its image file. It is never decoded or drawn.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IPicture : Unused<IUnknown, 3, 14> {
  static constexpr Guid iid{"7BF80980-BF32-101A-8BBB-00AA00300CAB"};
  // Writes the image file's bytes at the stream's position. `memoryCopy` has no effect. `size` may be null.
  virtual HRESULT SaveAsFile(IStream* stream, int32_t memoryCopy, int32_t* size) noexcept = 0;
};

// Reads a BMP, GIF, JPEG, PNG or ICO file of `size` bytes from the stream's position; 0 reads to the end. Returns
// E_FAIL if the bytes do not start like one of these. `runMode` has no effect.
extern "C" HRESULT OleLoadPicture(IStream* stream, int32_t size, int32_t runMode, const Guid& iid,
                                  void** picture) noexcept;

}  // namespace vorn
