// Moves the whole content of a stream to and from a string of bytes. The functions throw on a failure.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/streams.h>

namespace vorn {

// Reads from the current position to the end. The stream need not report its size.
std::string readToEnd(IStream& stream);
// Writes at the current position.
void writeAll(IStream& stream, std::string_view bytes);
// Returns a memory stream that holds a copy of the bytes and is positioned at its start.
Ref<IByteBufferStream> memoryStreamOf(std::string_view bytes);

}  // namespace vorn
