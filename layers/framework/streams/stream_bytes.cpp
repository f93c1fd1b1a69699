/*
 * Copies bytes between streams and strings, turning failed calls into exceptions.
 */
#include "framework/streams/stream_bytes.h"

#include "framework/streams/stream.h"

namespace vorn {

std::string readToEnd(IStream& stream) {
  constexpr size_t kLeast = 4096, kMost = INT32_MAX;
  std::string bytes;
  for (size_t size = 0;;) {
    // Grows when full, by doubling after the first step: 4096, 8192, 16384. The upper bound keeps
    // each request within 32 bits.
    if (size == bytes.size()) bytes.resize(size + std::clamp(size, kLeast, kMost));
    uint32_t count = 0;
    check(stream.Read(bytes.data() + size, static_cast<uint32_t>(bytes.size() - size), &count));
    // A larger count would move size past the buffer.
    if (count > bytes.size() - size) throw Failure(STG_E_READFAULT);
    // A short read just continues the loop; zero bytes mark the end.
    if (count == 0) {
      bytes.resize(size);
      return bytes;
    }
    size += count;
  }
}

void writeAll(IStream& stream, std::string_view bytes) {
  if (bytes.size() > UINT32_MAX) throw Failure(STG_E_WRITEFAULT);
  check(QxStreamWrite(&stream, bytes.data(), static_cast<uint32_t>(bytes.size())));
}

Ref<IByteBufferStream> memoryStreamOf(std::string_view bytes) {
  if (bytes.size() > UINT32_MAX) throw std::bad_alloc();
  Ref<IByteBufferStream> stream;
  check(create(CLSID_MemoryStream, stream));
  check(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
  return stream;
}

}  // namespace vorn
