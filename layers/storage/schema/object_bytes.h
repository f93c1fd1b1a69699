// Stores objects in BLOB columns of the system tables, in their stream form.
#pragma once

#include <string_view>

#include <vorn/errors.h>
#include <vorn/streams.h>

#include "framework/streams/stream.h"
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

// Copies stored bytes into a new stream.
[[nodiscard]] inline Ref<IByteBufferStream> streamOf(std::string_view bytes) {
  Ref<IByteBufferStream> stream;
  check(create(CLSID_MemoryStream, stream));
  check(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
  return stream;
}

// Stored bytes that do not hold the expected object, because another program has changed them.
struct DamagedObject : Failure {
  explicit DamagedObject(const char16_t* message) : Failure(error::DatabaseError, message) {}
};

// Loads an object. Throws a DamagedObject with the message `damaged` if the bytes do not hold an I.
template <class I>
[[nodiscard]] Ref<I> objectOf(std::string_view bytes, const char16_t* damaged) {
  const auto stream = streamOf(bytes);
  Ref<I> object;
  const HRESULT result = read(stream.get(), object);
  if (result == E_OUTOFMEMORY) check(result);
  if (failed(result) || !object) throw DamagedObject(damaged);
  return object;
}

}  // namespace vorn::storage
