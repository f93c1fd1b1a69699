// Values, texts and objects in a binary stream, little-endian.
//
// What is read is never believed: whatever a length or a count says, memory is taken only as the
// stream fills it.
#pragma once

#include <algorithm>
#include <concepts>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Blocks. A short read is a failure.
HRESULT QxStreamWrite(IStream* stream, const void* data, uint32_t size) noexcept;
HRESULT QxStreamRead(IStream* stream, void* data, uint32_t size) noexcept;
// Bytes between the position and the end; the most there can be when the stream doesn't say.
uint64_t bytesLeft(IStream* stream) noexcept;

// So many elements of a text or a vector. Room grows with what really comes, since a stream needn't
// tell what it has. Raises when it ends too early.
template <class Elements>
Elements readBlock(IStream* stream, size_t count) {
  constexpr size_t kSize = sizeof(typename Elements::value_type), kLeast = 512 / kSize, kMost = INT32_MAX / kSize;
  Elements elements;
  for (size_t have = 0; have < count; have = elements.size()) {
    const size_t more = std::min(count - have, std::clamp(have, kLeast, kMost));
    elements.resize(have + more);
    check(QxStreamRead(stream, elements.data() + have, static_cast<uint32_t>(more * kSize)));
  }
  return elements;
}

// An object with its class id, so that it can be made again; null is written and read as null.
// The form starts with the 16-byte class id and 4 unused bytes, then the object's own stream. An
// object that documents of the stream's version can't hold is left out: null is written.
HRESULT SaveObject(IUnknown* object, IStream* stream, int32_t clearDirty) noexcept;
HRESULT LoadObject(void** out, const Guid& iid, IStream* stream, IUnknown* outer = nullptr) noexcept;

// Growable, in memory.
HRESULT CreateMemoryStream(IStream** stream) noexcept;

// Streams are written for a document version; a new one, and one that doesn't know, for the newest.
struct IVersionedStream : IUnknown {
  static constexpr Guid iid{"0E6B4C0A-53C7-4C5E-9B7B-6D1E2F3A9C41"};
  virtual HRESULT get_DocumentVersion(int32_t* version) noexcept = 0;
  virtual HRESULT put_DocumentVersion(int32_t version) noexcept = 0;
};
int32_t QxStreamGetDocumentVersion(IStream* stream) noexcept;
HRESULT setStreamDocumentVersion(IStream* stream, int32_t documentVersion) noexcept;
// What a class writes for a document version, from its table; -1: the class can't be written for it.
int16_t QxStreamGetSaveVersion(int32_t documentVersion, std::span<const int16_t> versions) noexcept;
// What reading an object answers that a newer release wrote: E_FAIL, and why.
HRESULT refuseVersion() noexcept;

// One pair of calls for every type that a persisted member may have. A value, text or array that
// can't be read stays as it was.
template <class T>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Guid>) HRESULT
    write(IStream* stream, const T& value)
noexcept { return QxStreamWrite(stream, &value, sizeof value); }
template <class T>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Guid>) HRESULT
    read(IStream* stream, T& value)
noexcept {
  std::conditional_t<std::is_same_v<T, bool>, uint8_t, T> read{};  // any other byte would be no bool
  RETURN_IF_FAILED(QxStreamRead(stream, &read, sizeof read));
  value = static_cast<T>(read);
  return S_OK;
}
HRESULT write(IStream* stream, std::u16string_view text) noexcept;
HRESULT read(IStream* stream, std::u16string& text) noexcept;
template <std::same_as<BString> T>
HRESULT write(IStream* stream, const T& text) noexcept {
  RETURN_IF_FAILED(write(stream, text != nullptr));
  return text ? write(stream, text.view()) : S_OK;
}
template <std::same_as<BString> T>
HRESULT read(IStream* stream, T& text) noexcept {
  bool isThere = false;
  std::u16string read;
  RETURN_IF_FAILED(vorn::read(stream, isThere));
  if (isThere) RETURN_IF_FAILED(vorn::read(stream, read));
  text = isThere ? T(read) : T();
  return isThere && !text ? E_OUTOFMEMORY : S_OK;
}
HRESULT write(IStream* stream, const VARIANT& value) noexcept;
HRESULT read(IStream* stream, Variant& value) noexcept;
// A count, then the elements. What can't be there any more is not believed.
template <class T>
requires std::is_arithmetic_v<T> HRESULT write(IStream* stream, const std::vector<T>& values)
noexcept {
  RETURN_IF_FAILED(write(stream, static_cast<int32_t>(values.size())));
  return QxStreamWrite(stream, values.data(), static_cast<uint32_t>(values.size() * sizeof(T)));
}
template <class T>
requires std::is_arithmetic_v<T> HRESULT read(IStream* stream, std::vector<T>& values)
noexcept {
  int32_t count = 0;
  RETURN_IF_FAILED(read(stream, count));
  if (count > 0 && static_cast<uint64_t>(count) > bytesLeft(stream) / sizeof(T)) return E_FAIL;
  return guard([&] { values = readBlock<std::vector<T>>(stream, std::max(count, 0)); });
}
template <class I>
HRESULT write(IStream* stream, const Ref<I>& object, int32_t clearDirty = false) noexcept {
  return SaveObject(object.get(), stream, clearDirty);
}
template <class I>
HRESULT read(IStream* stream, Ref<I>& object) noexcept {
  return LoadObject(reinterpret_cast<void**>(object.out()), I::iid, stream);
}
// Null among them. Room grows with the objects that are really there.
template <class I>
HRESULT write(IStream* stream, const std::vector<Ref<I>>& objects, int32_t clearDirty = false) noexcept {
  RETURN_IF_FAILED(write(stream, static_cast<int32_t>(objects.size())));
  for (const Ref<I>& object : objects) RETURN_IF_FAILED(write(stream, object, clearDirty));
  return S_OK;
}
template <class I>
HRESULT read(IStream* stream, std::vector<Ref<I>>& objects) noexcept {
  int32_t count = 0;
  RETURN_IF_FAILED(read(stream, count));
  if (count < 0) return E_INVALIDARG;
  return guard([&] {
    std::vector<Ref<I>> loaded;
    for (; count > 0; --count) check(read(stream, loaded.emplace_back()));
    objects = std::move(loaded);
  });
}

}  // namespace vorn
