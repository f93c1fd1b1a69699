// Parses and serializes the protocol buffer messages of contingent values. The functions throw Failure.
#pragma once

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/message_lite.h>

#include <vorn/streams.h>

#include "platform/answer.h"

namespace vorn {

template <class Message>
Message parse(IByteBufferStream& buffer) {
  const std::span<const char> bytes = ask(buffer, &IByteBufferStream::GetBuffer);
  Message message;
  if (bytes.size() > INT32_MAX || !message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size())))
    throw Failure(E_FAIL, u"The buffer does not contain valid contingent values.");
  return message;
}

// Returns the serialized size in bytes.
inline uint32_t sizeOf(const google::protobuf::MessageLite& message) {
  const size_t size = message.ByteSizeLong();
  if (size > INT32_MAX) throw Failure(E_OUTOFMEMORY);
  return static_cast<uint32_t>(size);
}

// The output is deterministic: it does not depend on the order of map entries in memory.
inline void serialize(const google::protobuf::MessageLite& message, void* data, uint32_t size) {
  // Here the protocol buffer library would end the process.
  if (const uint32_t needed = sizeOf(message); size < needed || (!data && needed))
    throw Failure(E_FAIL, u"The buffer is too small for the contingent values.");
  google::protobuf::io::ArrayOutputStream target(data, static_cast<int>(size));
  google::protobuf::io::CodedOutputStream stream(&target);
  stream.SetSerializationDeterministic(true);
  if (!message.SerializeToCodedStream(&stream)) throw Failure(E_FAIL);
}

}  // namespace vorn
