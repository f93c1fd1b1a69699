// Stores objects in BLOB columns of the system tables, in their stream form.
#pragma once

#include <string_view>

#include <vorn/errors.h>
#include <vorn/streams.h>

#include "framework/streams/stream.h"
#include "framework/streams/stream_bytes.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

// Serializes the object. After bindBytes, keep the stream alive until the statement has run.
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

// A stored object that cannot be read, because another program has changed its bytes or its name.
struct DamagedObject : Failure {
  explicit DamagedObject(std::u16string message) : Failure(error::DatabaseError, std::move(message)) {}
};

// Loads an object. Throws a DamagedObject with the message `damaged` if the bytes do not hold an I.
template <class I>
[[nodiscard]] Ref<I> objectOf(std::string_view bytes, const char16_t* damaged) {
  Ref<I> object;
  if (!hasValue(read(memoryStreamOf(bytes).get(), object)) || !object) throw DamagedObject(damaged);
  return object;
}

}  // namespace vorn::storage
