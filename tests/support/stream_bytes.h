/*
 * Converts between byte strings and memory streams.
 */
#pragma once

#include <string>
#include <string_view>

#include <vorn/streams.h>

#include "framework/streams/stream_bytes.h"
#include "platform/failure.h"

namespace vorn {

inline Ref<IByteBufferStream> streamOf(std::string_view bytes) { return memoryStreamOf(bytes); }
inline std::string bytesOf(const Ref<IByteBufferStream>& stream) {
  // A missing stream yields a readable text, so a comparison fails instead of dereferencing null.
  if (!stream) return "(no stream)";
  void* data = nullptr;
  uint32_t size = 0;
  check(stream->GetBuffer(&data, &size));
  // Copies the bytes, so the result outlives the stream.
  return {static_cast<const char*>(data), size};
}

}  // namespace vorn
