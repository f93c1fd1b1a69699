// Objects in the columns of the schema tables, in the form of their own streams.
#pragma once

#include <string_view>

#include <vorn/streams.h>

#include "framework/streams/stream.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

// The bytes must live until the statement ran.
template <class I>
[[nodiscard]] Ref<IByteBufferStream> bytesOf(const Ref<I>& object) {
  Ref<IByteBufferStream> stream;
  check(create(CLSID_MemoryStream, stream));
  check(write(stream.get(), object));
  return stream;
}
inline void bindBytes(Statement& statement, int index, IByteBufferStream& stream) {
  void* bytes = nullptr;
  uint32_t size = 0;
  check(stream.GetBuffer(&bytes, &size));
  statement.bindBlob(index, bytes, size);
}

// Raises DatabaseError with the text for what is no such object.
template <class I>
[[nodiscard]] Ref<I> objectOf(std::string_view bytes, const char16_t* damaged) {
  Ref<IByteBufferStream> stream;
  Ref<I> object;
  check(create(CLSID_MemoryStream, stream));
  check(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
  if (failed(read(stream.get(), object)) || !object) throw Failure(error::DatabaseError, damaged);
  return object;
}

}  // namespace vorn::storage
