// A stream in memory. It can also wrap a buffer that it does not own, such as a row's array of values.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include <vorn/streams.h>

#include "framework/documents/document.h"
#include "framework/files/file_stream.h"
#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/streams/stream.h"
#include "framework/streams/stream_statistics.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Keeps the bytes in one contiguous block that is either owned, and then comes from malloc, or
// borrowed from a caller. Each write or resize goes through reserve, and each replacement of the
// contents through setBuffer. size_ never exceeds capacity_, but position_ may lie beyond size_.
class MemoryStream final
    : public Implements<MemoryStream, IByteBufferStream, Also<IFileByteStream, IByteBufferStream>,
                        Also<IStream, IByteBufferStream>, Also<ISequentialStream, IByteBufferStream>, IByteArrayStream,
                        IVersionedStream> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_MemoryStream, .name = u"MemoryStream"};

  // Frees an owned buffer and leaves a borrowed one alone.
  ~MemoryStream() override { setBuffer(nullptr, 0, false); }

  HRESULT Read(void* data, uint32_t size, uint32_t* read) noexcept override {
    if (!data) return E_POINTER;
    // At or past the end this is 0, and the call still succeeds, so callers must look at the
    // count.
    const uint32_t count = std::min(size, left());
    if (count) std::memcpy(data, data_ + position_, count);
    position_ += count;
    if (read) *read = count;
    return S_OK;
  }
  HRESULT Write(const void* data, uint32_t size, uint32_t* written) noexcept override {
    if (written) *written = 0;
    if (!size) return S_OK;
    if (!data) return E_POINTER;
    // Seek keeps the position within INT64_MAX, so this sum can't wrap. reserve runs before any
    // member changes, so a failed write leaves the contents and position as they were.
    const uint64_t end = position_ + size;
    RETURN_IF_FAILED(reserve(end));
    // A seek past the end leaves a gap, which must not expose uninitialized memory. With size 4
    // and position 10, writing 2 bytes zeroes bytes 4 to 9 and makes the size 12.
    if (position_ > size_) std::memset(data_ + size_, 0, position_ - size_);
    std::memcpy(data_ + position_, data, size);
    position_ = end;
    size_ = std::max(size_, static_cast<uint32_t>(end));
    if (written) *written = size;
    return S_OK;
  }
  HRESULT Seek(int64_t move, SeekFrom from, uint64_t* position) noexcept override {
    const uint64_t start = from == SeekFrom::Start ? 0 : from == SeekFrom::Current ? position_ : size_;
    // A negative result wraps to a huge unsigned number: 3 plus -5 becomes 2^64 - 2, which the
    // next check refuses.
    const uint64_t target = start + move;
    if (target > INT64_MAX) return E_INVALIDARG;  // before the start
    position_ = target;
    if (position) *position = target;
    return S_OK;
  }
  HRESULT SetSize(uint64_t size) noexcept override {
    // Shrinking keeps the capacity and the position. Reads from a position beyond the new end
    // return nothing.
    RETURN_IF_FAILED(reserve(size));
    if (size > size_) std::memset(data_ + size_, 0, size - size_);
    size_ = static_cast<uint32_t>(size);
    return S_OK;
  }
  HRESULT CopyTo(IStream* target, uint64_t size, uint64_t* read, uint64_t* written) noexcept override {
    if (!target) return E_POINTER;
    const uint32_t count = std::min<uint64_t>(size, left());
    const HRESULT result = QxStreamWrite(target, data_ + position_, count);
    // The position advances by the bytes offered even if the target fails, in which case the
    // written count is 0.
    position_ += count;
    if (read) *read = count;
    if (written) *written = succeeded(result) ? count : 0;
    return result;
  }
  HRESULT Commit(uint32_t) noexcept override { return S_OK; }
  HRESULT Revert() noexcept override { return E_NOTIMPL; }
  HRESULT LockRegion(uint64_t, uint64_t, uint32_t) noexcept override { return E_NOTIMPL; }
  HRESULT UnlockRegion(uint64_t, uint64_t, uint32_t) noexcept override { return E_NOTIMPL; }
  HRESULT Stat(StreamStatistics* statistics, uint32_t) noexcept override {
    if (!statistics) return E_POINTER;
    *statistics = statisticsOfStream(size_);
    return S_OK;
  }
  HRESULT Clone(IStream**) noexcept override { return E_NOTIMPL; }

  HRESULT get_Size(uint32_t* size) noexcept override { return answer(size, size_); }
  HRESULT Reserved15() noexcept override { return E_NOTIMPL; }
  HRESULT SaveToFile(BSTR path) noexcept override {
    const std::string_view content(reinterpret_cast<const char*>(data_), size_);
    return attempt<IFileByteStream>([&] { writeFile(nativePath(view(path)), content); });
  }
  HRESULT LoadFromFile(BSTR path) noexcept override {
    return attempt<IFileByteStream>([&] {
      const Ref<IStream> file = openFileStream(nativePath(view(path)), FileStreamMode::Read);
      // If the file can't report its size, this is UINT64_MAX, which import refuses. import also
      // checks the range before it calls the lambda, so the size fits the 32-bit parameter there.
      const uint64_t size = bytesLeft(file.get());
      check(import(size, [&](char* data) { return succeeded(QxStreamRead(file.get(), data, size)); }));
    });
  }

  HRESULT PutBuffer(void* data, uint32_t size, int32_t takeOver) noexcept override {
    if (!data && size) return E_POINTER;
    // A buffer that is taken over must come from malloc, because it is later passed to realloc or
    // free. A borrowed one must stay valid while the stream uses it, and writes that fit change it
    // in place.
    setBuffer(data, size, takeOver != 0);
    return S_OK;
  }
  HRESULT ImportFromMemory(const void* data, uint32_t size) noexcept override {
    if (!data && size) return E_POINTER;
    // The copy is finished before the old buffer is freed, so the source may lie inside this
    // stream's own buffer.
    return import(size, [&](char* target) { return !size || std::memcpy(target, data, size); });
  }
  HRESULT GetBuffer(void** data, uint32_t* size) noexcept override {
    // The stream keeps ownership. The pointer becomes stale when a write or resize reallocates the
    // buffer or the contents are replaced.
    if (!data || !size) return E_POINTER;
    *data = data_;
    *size = size_;
    return S_OK;
  }

  HRESULT ExportToVariant(VARIANT* bytes) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes));
    // Exports everything from the first byte, whatever the position.
    SAFEARRAY* array = SafeArrayCreateVector(VT_UI1, 0, size_);
    if (!array) return E_OUTOFMEMORY;
    if (size_) std::memcpy(array->data, data_, size_);
    bytes->vt = VT_ARRAY | VT_UI1;
    bytes->parray = array;
    return S_OK;
  }
  HRESULT ImportFromVariant(const VARIANT* bytes) noexcept override {
    if (!bytes || bytes->vt != (VT_ARRAY | VT_UI1)) return E_INVALIDARG;
    return bytes->parray ? ImportFromMemory(bytes->parray->data, bytes->parray->count) : SetSize(0);
  }

  HRESULT get_DocumentVersion(int32_t* version) noexcept override { return answer(version, documentVersion_); }
  HRESULT put_DocumentVersion(int32_t version) noexcept override { return store(documentVersion_, version); }

 private:
  uint32_t left() const noexcept { return position_ < size_ ? size_ - static_cast<uint32_t>(position_) : 0; }

  // Ensures a capacity of `size` bytes. A borrowed buffer that is too small is copied into an owned one.
  HRESULT reserve(uint64_t size) noexcept {
    if (size <= capacity_) return S_OK;
    if (size > UINT32_MAX) return E_OUTOFMEMORY;
    // Doubling keeps many small writes cheap. From a capacity of 100, a need of 101 gives 200 and
    // a need of 500 gives exactly 500. The product is computed in 64 bits so that it can't
    // overflow.
    const uint32_t capacity = std::clamp<uint64_t>(uint64_t{capacity_} * 2, size, UINT32_MAX);
    // A borrowed block must not reach realloc, so null makes it allocate a new one. On failure the
    // old block is still intact.
    void* grown = std::realloc(owned_ ? data_ : nullptr, capacity);
    if (!grown) return E_OUTOFMEMORY;
    if (!owned_ && size_) std::memcpy(grown, data_, size_);
    data_ = static_cast<uint8_t*>(grown);
    capacity_ = capacity;
    owned_ = true;
    return S_OK;
  }
  // Replaces the contents with the bytes that `fill` writes. If `fill` fails, the old contents remain.
  template <class Fill>
  HRESULT import(uint64_t size, Fill&& fill) noexcept {
    if (size > UINT32_MAX) return E_OUTOFMEMORY;
    // malloc(0) may return null, which would look like a lack of memory.
    char* data = static_cast<char*>(std::malloc(std::max<uint64_t>(size, 1)));
    if (!data) return E_OUTOFMEMORY;
    if (!fill(data)) {
      std::free(data);
      return STG_E_READFAULT;
    }
    setBuffer(data, static_cast<uint32_t>(size), true);
    return S_OK;
  }
  void setBuffer(void* data, uint32_t size, bool owned) noexcept {
    // Passing the current buffer again must not free it.
    if (owned_ && data != data_) std::free(data_);
    data_ = static_cast<uint8_t*>(data);
    size_ = capacity_ = size;
    owned_ = owned;
    position_ = 0;
  }

  uint8_t* data_ = nullptr;
  uint32_t size_ = 0;
  uint32_t capacity_ = 0;
  // Whether data_ is to be freed here.
  bool owned_ = false;
  // 64 bits wide because a seek may go beyond what the buffer can hold.
  uint64_t position_ = 0;
  int32_t documentVersion_ = kNewestDocumentVersion;
};

HRESULT CreateMemoryStream(IStream** stream) noexcept {
  return produce(stream, [] { return make<MemoryStream, IByteBufferStream>(); });
}

}  // namespace vorn
