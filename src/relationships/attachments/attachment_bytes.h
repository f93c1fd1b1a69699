// Helpers for the bytes of an attachment, which are a stream in rows and an array in documents.
#pragma once

#include <vorn/streams.h>

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

// Returns a copy of the stream's bytes as VT_ARRAY | VT_UI1. Throws on failure.
inline Variant byteArrayOf(IByteBufferStream& data) {
  const auto array = queryOrThrow<IByteArrayStream>(&data);
  return ask(*array, &IByteArrayStream::ExportToVariant);
}

// Takes ownership of an array of bytes, which may be null.
inline Variant adoptByteArray(SAFEARRAY* array) noexcept {
  Variant bytes;
  bytes.vt = VT_ARRAY | VT_UI1;
  bytes.parray = array;
  return bytes;
}

}  // namespace vorn
