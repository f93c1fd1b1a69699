#include "framework/cloning/stream_clone.h"

#include <algorithm>
#include <cstring>

#include "framework/streams/stream.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Saves the object with its class id to a new stream and rewinds the stream. The dirty flag is unchanged.
HRESULT saveToMemory(IUnknown* object, Ref<IStream>& stream) noexcept {
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(SaveObject(object, stream.get(), false));
  return stream->Seek(0, SeekFrom::Start, nullptr);
}

bool sameBytes(IStream* left, IStream* right) noexcept {
  uint64_t rest = bytesLeft(left);
  if (rest != bytesLeft(right)) return false;
  for (char a[4096], b[sizeof a]; rest;) {
    const auto size = static_cast<uint32_t>(std::min<uint64_t>(rest, sizeof a));
    if (failed(QxStreamRead(left, a, size)) || failed(QxStreamRead(right, b, size)) || std::memcmp(a, b, size))
      return false;
    rest -= size;
  }
  return true;
}

}  // namespace

HRESULT cloneThroughStream(IClone* object, IClone** clone) noexcept {
  if (!clone) return E_INVALIDARG;
  *clone = nullptr;
  if (!query<IPersistStream>(object)) return E_FAIL;
  Ref<IStream> stream;
  RETURN_IF_FAILED(saveToMemory(object, stream));
  Ref<IClone> copy;
  RETURN_IF_FAILED(read(stream.get(), copy));
  return answer(clone, copy);
}

HRESULT assignThroughStream(IClone* object, IClone* source) noexcept {
  if (!source) return E_INVALIDARG;
  const auto persisted = query<IPersistStream>(object);
  if (!persisted) return E_FAIL;
  Ref<IStream> stream;
  RETURN_IF_FAILED(saveToMemory(source, stream));
  struct {
    Guid clsid;
    uint32_t unused;
  } header;
  RETURN_IF_FAILED(QxStreamRead(stream.get(), &header, sizeof header));
  Guid clsid;
  RETURN_IF_FAILED(persisted->GetClassID(&clsid));
  return clsid == header.clsid ? persisted->Load(stream.get()) : E_FAIL;
}

HRESULT compareThroughStream(IClone* object, IClone* other, VARIANT_BOOL* equal) noexcept {
  return produce(equal, [&] {
    Ref<IStream> left, right;
    return other && hasValue(saveToMemory(object, left)) && hasValue(saveToMemory(other, right)) &&
           sameBytes(left.get(), right.get());
  });
}

HRESULT compareIdentity(IClone* object, IClone* other, VARIANT_BOOL* identical) noexcept {
  const bool same = other && sameObject(object, other);
  RETURN_IF_FAILED(answer(identical, same));
  return same ? S_OK : S_FALSE;
}

}  // namespace vorn
