// Reads and writes values, strings and objects in little-endian binary streams.
//
// Lengths and counts in a stream are untrusted: memory is allocated only as the data actually arrives.
#pragma once

#include <algorithm>
#include <concepts>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include <vorn/persistence.h>

#include "platform/failure.h"

namespace vorn {

// Transfer exactly `size` bytes. A short write gives STG_E_WRITEFAULT, a short read STG_E_READFAULT.
HRESULT QxStreamWrite(IStream* stream, const void* data, uint32_t size) noexcept;
HRESULT QxStreamRead(IStream* stream, void* data, uint32_t size) noexcept;
// Returns the number of bytes after the current position, or UINT64_MAX if the stream cannot report it.
uint64_t bytesLeft(IStream* stream) noexcept;

// Reads `count` elements into a string or vector. The container grows in steps, because a stream need not
// report its size. Throws if the stream is too short.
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

// Creates an empty, growable stream in memory.
HRESULT CreateMemoryStream(IStream** stream) noexcept;

// Selects the document version that objects write to a stream. New streams, and streams without this interface,
// use the newest version.
struct IVersionedStream : IUnknown {
  static constexpr Guid iid{"0E6B4C0A-53C7-4C5E-9B7B-6D1E2F3A9C41"};
  virtual HRESULT get_DocumentVersion(int32_t* version) noexcept = 0;
  virtual HRESULT put_DocumentVersion(int32_t version) noexcept = 0;
};
int32_t QxStreamGetDocumentVersion(IStream* stream) noexcept;
HRESULT setStreamDocumentVersion(IStream* stream, int32_t documentVersion) noexcept;
// Looks up a class's stream version for a document version. -1 means that the class cannot be written for it.
int16_t QxStreamGetSaveVersion(int32_t documentVersion, std::span<const int16_t> versions) noexcept;
// Reports an unsupported stream version in the error information and returns E_FAIL.
HRESULT refuseVersion() noexcept;

// There is a write and a read overload for every type of persisted member. A failed read leaves a value, string
// or array unchanged.
template <class T>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Guid>) HRESULT
    write(IStream* stream, const T& value)
noexcept { return QxStreamWrite(stream, &value, sizeof value); }
template <class T>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Guid>) HRESULT
    read(IStream* stream, T& value)
noexcept {
  std::conditional_t<std::is_same_v<T, bool>, uint8_t, T> read{};  // a byte above 1 is not a valid bool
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
  bool isPresent = false;
  std::u16string read;
  RETURN_IF_FAILED(vorn::read(stream, isPresent));
  if (isPresent) RETURN_IF_FAILED(vorn::read(stream, read));
  return guard([&] { text = isPresent ? T(read) : T(); });
}
HRESULT write(IStream* stream, const VARIANT& value) noexcept;
HRESULT read(IStream* stream, Variant& value) noexcept;
// An array is a count followed by the elements. A count that exceeds the rest of the stream gives E_FAIL.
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
// An array of objects is a count followed by the objects, which may be null.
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
