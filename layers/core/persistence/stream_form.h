// How a class is written to a stream and read back, as a table of its members.
//
//   class GeometryDef final : public Implements<GeometryDef, ..., Streamed, ...> {
//     static const StreamForm<GeometryDef> streamForm;  // members in the order of the stream
//
// The entry of the interface list brings the operations along; a class with an odd form overrides
// them. Reading sets the members as they stand.
#pragma once

#include <functional>
#include <initializer_list>
#include <vector>

#include "framework/streams/stream.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Where a class can't be written for a document version: nothing is written, or a mark that every
// reader refuses.
inline constexpr int16_t kNothing = -1, kRefused = -2;

template <class Self>
class StreamForm {
 public:
  class Item {
   public:
    template <class T, class Holder>
    Item(T Holder::*member)  // of the class itself or of a base
        : write_([member](const Self& self, IStream* stream, [[maybe_unused]] int32_t clearDirty) {
            if constexpr (requires { write(stream, self.*member, clearDirty); })
              return write(stream, self.*member, clearDirty);
            else
              return write(stream, self.*member);
          }),
          read_([member](Self& self, IStream* stream) { return read(stream, self.*member); }) {}
    // For a member that has a way of its own.
    Item(std::function<HRESULT(const Self&, IStream*)> write, std::function<HRESULT(Self&, IStream*)> read)
        : write_(
              [write = std::move(write)](const Self& self, IStream* stream, int32_t) { return write(self, stream); }),
          read_(std::move(read)) {}
    // For one that is only read in a way of its own.
    Item reading(std::function<HRESULT(Self&, IStream*)> read) && {
      read_ = std::move(read);
      return std::move(*this);
    }
    Item since(int16_t version) && {
      since_ = version;
      return std::move(*this);
    }
    // For a member that only some versions have.
    Item in(bool (*versions)(int16_t version)) && {
      in_ = versions;
      return std::move(*this);
    }
    Item when(bool (*condition)(const Self&)) && {
      when_ = condition;
      return std::move(*this);
    }

   private:
    friend class StreamForm;
    bool present(const Self& self, int16_t version) const {
      return version >= since_ && (!in_ || in_(version)) && (!when_ || when_(self));
    }
    std::function<HRESULT(const Self&, IStream*, int32_t clearDirty)> write_;
    std::function<HRESULT(Self&, IStream*)> read_;
    int16_t since_ = INT16_MIN;
    bool (*in_)(int16_t version) = nullptr;
    bool (*when_)(const Self&) = nullptr;
  };

  // `versions`: what is written for each document version; the largest is the newest that can be read,
  // `oldest` the oldest.
  StreamForm(std::vector<int16_t> versions, std::initializer_list<Item> items, int16_t oldest = 0)
      : versions_(std::move(versions)), items_(items), oldest_(oldest) {
    for (int16_t version : versions_) newest_ = std::max(newest_, version);
  }

  HRESULT save(const Self& self, IStream* stream, int32_t clearDirty = false) const noexcept {
    const int16_t version = QxStreamGetSaveVersion(QxStreamGetDocumentVersion(stream), versions_);
    if (version == kNothing) return S_OK;
    if (version == kRefused) return write(stream, int16_t{-1});
    RETURN_IF_FAILED(write(stream, version));
    for (const Item& item : items_)
      if (item.present(self, version)) RETURN_IF_FAILED(item.write_(self, stream, clearDirty));
    return S_OK;
  }
  HRESULT load(Self& self, IStream* stream) const noexcept {
    int16_t version = 0;
    RETURN_IF_FAILED(read(stream, version));
    if (version < oldest_ || version > newest_) return refuseVersion();
    for (const Item& item : items_)
      if (item.present(self, version)) RETURN_IF_FAILED(item.read_(self, stream));
    return S_OK;
  }

 private:
  std::vector<int16_t> versions_;
  std::vector<Item> items_;
  int16_t oldest_;
  int16_t newest_ = 0;
};

// IPersistStream by Self::streamForm. Setters set `dirty_`.
struct Streamed {
  using Interface = IPersistStream;
  template <class Self>
  class Body : public Face<Self, IPersistStream> {
   public:
    HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, Self::about.clsid); }
    HRESULT IsDirty() noexcept override { return dirty_ ? S_OK : S_FALSE; }
    HRESULT Load(IStream* stream) noexcept override {
      if (!stream) return E_POINTER;
      RETURN_IF_FAILED(Self::streamForm.load(static_cast<Self&>(*this), stream));
      dirty_ = false;
      return S_OK;
    }
    HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
      if (!stream) return E_POINTER;
      RETURN_IF_FAILED(Self::streamForm.save(static_cast<const Self&>(*this), stream, clearDirty));
      if (clearDirty) dirty_ = false;
      return S_OK;
    }
    HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }

   protected:
    // What setters do: the member changes, and there is something to save.
    template <class T, class U>
    HRESULT set(T& member, const U& value) noexcept {
      member = value;
      dirty_ = true;
      return S_OK;
    }
    HRESULT set(std::u16string& member, BSTR text) noexcept {
      RETURN_IF_FAILED(keep(member, text));
      dirty_ = true;
      return S_OK;
    }
    bool dirty_ = false;
  };
};

}  // namespace vorn
