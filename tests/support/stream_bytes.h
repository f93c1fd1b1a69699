#pragma once

#include <string>
#include <string_view>

#include <vorn/class_ids.h>
#include <vorn/streams.h>

#include "platform/or_throw.h"

namespace vorn {

// Returns a new stream that holds the bytes. Its position is at their start.
inline Ref<IByteBufferStream> streamOf(std::string_view bytes) {
  const auto stream = createOrThrow<IByteBufferStream>(CLSID_MemoryStream);
  check(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  return stream;
}
inline std::string bytesOf(const Ref<IByteBufferStream>& stream) {
  if (!stream) return "(no stream)";
  void* data = nullptr;
  uint32_t size = 0;
  check(stream->GetBuffer(&data, &size));
  return {static_cast<const char*>(data), size};
}

}  // namespace vorn
