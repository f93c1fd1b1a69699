// Messages of contingent values as bytes.
#pragma once

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/message_lite.h>

#include <vorn/streams.h>

#include "core/errors.h"
#include "platform/failure.h"

namespace vorn {

template <class Message>
Message parse(IByteBufferStream& buffer) {
  void* data = nullptr;
  uint32_t size = 0;
  check(buffer.GetBuffer(&data, &size));
  Message message;
  if (size > INT32_MAX || !message.ParseFromArray(data, static_cast<int>(size)))
    throw Failure(refuse<IByteBufferStream>(E_FAIL, u"The bytes hold no contingent values."));
  return message;
}

// The bytes that a message needs.
inline uint32_t sizeOf(const google::protobuf::MessageLite& message) {
  const size_t size = message.ByteSizeLong();
  if (size > INT32_MAX) throw Failure(E_OUTOFMEMORY);
  return static_cast<uint32_t>(size);
}

// Equal messages give equal bytes, in whatever order they hold their maps.
inline void serialize(const google::protobuf::MessageLite& message, void* data, uint32_t size) {
  google::protobuf::io::ArrayOutputStream target(data, static_cast<int>(size));
  google::protobuf::io::CodedOutputStream stream(&target);
  stream.SetSerializationDeterministic(true);
  if (!message.SerializeToCodedStream(&stream)) throw Failure(E_FAIL);
}

}  // namespace vorn
