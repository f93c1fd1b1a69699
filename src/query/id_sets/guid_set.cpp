// A set of GlobalIDs.
#include <set>

#include <vorn/id_sets.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "framework/text/delimited_list.h"
#include "platform/values/guid_text.h"

namespace vorn {

class GUIDSetCOMWrapper final
    : public Implements<GUIDSetCOMWrapper, IGUIDSet, Cloned, Streamed, Also<IPersist, IPersistStream>,
                        SinceDocumentVersion<0>, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GUIDSet, .name = u"GUIDSetCOMWrapper", .xmlType = u"GUIDSet"};
  static const StreamForm<GUIDSetCOMWrapper> streamForm;
  static const DocumentForm<GUIDSetCOMWrapper> documentForm;

  HRESULT copyTo(GUIDSetCOMWrapper& target) {
    assignAll(Assignment{target.ids_, ids_});
    target.dirty_ = true;
    return S_OK;
  }
  bool isEqual(const GUIDSetCOMWrapper& other) const noexcept { return ids_ == other.ids_; }

  HRESULT Add(const Guid& id) noexcept override {
    return guard([&] { dirty_ |= ids_.insert(id).second; });
  }
  HRESULT Delete(const Guid& id) noexcept override {
    if (!ids_.erase(id)) return S_FALSE;
    dirty_ = true;
    return S_OK;
  }
  HRESULT Find(const Guid& id, VARIANT_BOOL* found) noexcept override { return answer(found, ids_.contains(id)); }
  HRESULT Next(Guid* id) noexcept override {
    RETURN_IF_FAILED(clearOut(id));
    const auto next = started_ ? ids_.upper_bound(last_) : ids_.begin();
    if (next == ids_.end()) return S_FALSE;
    started_ = true;
    *id = last_ = *next;
    return S_OK;
  }
  HRESULT Reset() noexcept override {
    started_ = false;
    return S_OK;
  }
  HRESULT Count(int64_t* count) noexcept override { return answer(count, ids_.size()); }
  HRESULT RemoveAll() noexcept override {
    ids_.clear();
    dirty_ = true;
    return S_OK;
  }

 private:
  HRESULT save(IStream* stream) const noexcept;
  HRESULT load(IStream* stream) noexcept;
  HRESULT writeIds(const DocumentPlace& place, const ElementName& name) const noexcept;
  HRESULT readIds(const DocumentPlace& place, const ElementName& name) noexcept;

  std::set<Guid> ids_;
  bool started_ = false;
  Guid last_;
};

const StreamForm<GUIDSetCOMWrapper> GUIDSetCOMWrapper::streamForm({1}, {{std::mem_fn(&GUIDSetCOMWrapper::save),
                                                                         std::mem_fn(&GUIDSetCOMWrapper::load)}});

HRESULT GUIDSetCOMWrapper::save(IStream* stream) const noexcept {
  RETURN_IF_FAILED(write(stream, static_cast<int64_t>(ids_.size())));
  for (const Guid& id : ids_) RETURN_IF_FAILED(write(stream, id));
  return S_OK;
}

HRESULT GUIDSetCOMWrapper::load(IStream* stream) noexcept {
  return guard([&] {
    std::set<Guid> ids;
    int64_t count = 0;
    for (check(read(stream, count)); count > 0; --count) {
      Guid id;
      check(read(stream, id));
      ids.insert(ids.end(), id);
    }
    ids_ = std::move(ids);
  });
}

const DocumentForm<GUIDSetCOMWrapper> GUIDSetCOMWrapper::documentForm = {
    {u"IDs", nullptr, std::mem_fn(&GUIDSetCOMWrapper::writeIds), std::mem_fn(&GUIDSetCOMWrapper::readIds)},
};

HRESULT GUIDSetCOMWrapper::writeIds(const DocumentPlace& place, const ElementName& name) const noexcept {
  return guard([&] {
    std::u16string text;
    for (const Guid& id : ids_) text.append(text.empty() ? u"" : u" ").append(FormatGuidString(id));
    return place.put(name, text);
  });
}

HRESULT GUIDSetCOMWrapper::readIds(const DocumentPlace& place, const ElementName& name) noexcept {
  BString text;
  bool found = false;
  RETURN_IF_FAILED(place.get(name, text, found));
  return guard([&] {
    std::set<Guid> ids;
    for (const std::u16string_view item : DelimitedList(text.view(), u' ')) {
      Guid id;
      check(VORN_CLSIDFromString(item, id));
      ids.insert(id);
    }
    if (found) ids_ = std::move(ids);
  });
}

}  // namespace vorn
