// Describes a class's stream format as a table of its members.
//
//   class GeometryDef final : public Implements<GeometryDef, ..., Streamed, ...> {
//     static const StreamForm<GeometryDef> streamForm;  // members in the order of the stream
//
// The list entry Streamed implements IPersistStream from the table; a class with an unusual format
// overrides those methods. Loading assigns the members directly, without calling the setters.
#pragma once

#include <functional>
#include <initializer_list>
#include <vector>

#include "framework/streams/stream.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Says which version of its stream format a class writes for each document version.
//
//   {1}                                                                     // always version 1
//   {{.fromDocument = 1, .version = 2}, {.fromDocument = 8, .version = 3}}  // nothing for document version 0
class StreamVersions {
 public:
  // Pseudo versions for documents that cannot hold the class.
  static constexpr int16_t kWriteNothing = -1;
  static constexpr int16_t kWriteInvalidMarker = -2;  // only the version number -1, which Load rejects

  struct Step {
    // A sequential document version, 0 to 10. QxStreamGetSaveVersion maps the versions that are named
    // after releases onto these: 208 counts as 6, 300 as 7, 310 as 8, 400 as 10.
    int32_t fromDocument;
    int16_t version;
  };

  StreamVersions(int16_t version) : byDocument_{version} {}
  // The steps are in ascending order. Nothing is written for documents older than the first step.
  StreamVersions(std::initializer_list<Step> steps) {
    for (const Step& step : steps) {
      byDocument_.resize(step.fromDocument, byDocument_.empty() ? kWriteNothing : byDocument_.back());
      byDocument_.push_back(step.version);
    }
  }

  int16_t forStream(IStream* stream) const noexcept {
    return QxStreamGetSaveVersion(QxStreamGetDocumentVersion(stream), byDocument_);
  }
  int16_t newest() const noexcept { return byDocument_.back(); }

 private:
  std::vector<int16_t> byDocument_;  // indexed by sequential document version
};

template <class Self>
class StreamForm {
 public:
  class Item {
   public:
    template <class T, class Holder>
    Item(T Holder::*member)  // a member of the class or of a base
        : write_([member](const Self& self, IStream* stream, [[maybe_unused]] int32_t clearDirty) {
            if constexpr (requires { write(stream, self.*member, clearDirty); })
              return write(stream, self.*member, clearDirty);
            else
              return write(stream, self.*member);
          }),
          read_([member](Self& self, IStream* stream) { return read(stream, self.*member); }) {}
    // An item with custom write and read functions, which may throw.
    Item(std::function<HRESULT(const Self&, IStream*)> write, std::function<HRESULT(Self&, IStream*)> read)
        : write_(
              [write = std::move(write)](const Self& self, IStream* stream, int32_t) { return write(self, stream); }),
          read_(std::move(read)) {}
    // Replaces the read function only.
    Item reading(std::function<HRESULT(Self&, IStream*)> read) && {
      read_ = std::move(read);
      return std::move(*this);
    }
    // The item exists from this stream version on.
    Item since(int16_t version) && {
      since_ = version;
      return std::move(*this);
    }
    // The item exists only in the stream versions that the predicate accepts.
    Item in(bool (*versions)(int16_t version)) && {
      in_ = versions;
      return std::move(*this);
    }
    // The item exists only if the condition holds. When loading, it sees the items read so far.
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

  // `load` accepts the stream versions from `oldest` up to the newest one that is written.
  StreamForm(StreamVersions versions, std::initializer_list<Item> items, int16_t oldest = 0)
      : versions_(std::move(versions)), items_(items), oldest_(oldest) {}

  // False if the stream's document version cannot hold the class: `save` then succeeds without the members.
  bool canSaveTo(IStream* stream) const noexcept { return versions_.forStream(stream) >= 0; }

  HRESULT save(const Self& self, IStream* stream, int32_t clearDirty = false) const noexcept {
    const int16_t version = versions_.forStream(stream);
    if (version == StreamVersions::kWriteNothing) return S_OK;
    if (version == StreamVersions::kWriteInvalidMarker) return write(stream, int16_t{-1});
    return guard([&] {
      RETURN_IF_FAILED(write(stream, version));
      for (const Item& item : items_)
        if (item.present(self, version)) RETURN_IF_FAILED(item.write_(self, stream, clearDirty));
      return S_OK;
    });
  }
  HRESULT load(Self& self, IStream* stream) const noexcept {
    int16_t version = 0;
    RETURN_IF_FAILED(read(stream, version));
    if (version < oldest_ || version > versions_.newest()) return refuseVersion();
    return guard([&] {
      for (const Item& item : items_)
        if (item.present(self, version)) RETURN_IF_FAILED(item.read_(self, stream));
      return S_OK;
    });
  }

 private:
  StreamVersions versions_;
  std::vector<Item> items_;
  int16_t oldest_;
};

// Implements IPersistStream from Self::streamForm. The class's setters must set `dirty_`.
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
      if (clearDirty && Self::streamForm.canSaveTo(stream)) dirty_ = false;
      return S_OK;
    }
    HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }

   protected:
    // For setters: assigns the member and marks the object dirty.
    template <class T, class U>
    HRESULT set(T& member, const U& value) noexcept {
      return guard([&] {
        member = value;
        dirty_ = true;
      });
    }
    template <class String>
    requires requires(String& member, BSTR text) { keep(member, text); }
    HRESULT set(String& member, BSTR text) noexcept {
      RETURN_IF_FAILED(keep(member, text));
      dirty_ = true;
      return S_OK;
    }
    bool dirty_ = false;
  };
};

}  // namespace vorn
