// The set of ObjectIDs that filters, selections and cursors exchange.
#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "core/tables/id_set.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/values/variant.h"
#include "query/id_sets/id_enumerator.h"

namespace vorn {

class FIDSetCOMWrapper final
    : public Implements<FIDSetCOMWrapper, IFIDSet, IFIDSetOperator, IFIDSet64, Cloned, Streamed,
                        Also<IPersist, IPersistStream>, SinceDocumentVersion<0>, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FIDSet, .name = u"FIDSetCOMWrapper", .xmlType = u"FIDSet"};
  static const StreamForm<FIDSetCOMWrapper> streamForm;
  static const DocumentForm<FIDSetCOMWrapper> documentForm;
  FIDSetCOMWrapper() = default;
  explicit FIDSetCOMWrapper(IdSet ids) : ids_(std::move(ids)) {}
  const IdSet& ids() const noexcept { return ids_; }

  HRESULT copyTo(FIDSetCOMWrapper& target) {
    assignAll(Assignment{target.ids_, ids_});
    target.dirty_ = true;
    return S_OK;
  }
  bool isEqual(const FIDSetCOMWrapper& other) const noexcept { return ids_ == other.ids_; }

  HRESULT Add(int64_t id) noexcept override {
    return guard([&] { dirty_ |= ids_.add(id); });
  }
  HRESULT Delete(int64_t id) noexcept override {
    if (!ids_.remove(id)) return S_FALSE;
    dirty_ = true;
    return S_OK;
  }
  HRESULT Find(int64_t id, VARIANT_BOOL* found) noexcept override { return answer(found, ids_.contains(id)); }
  HRESULT Next(int64_t* id) noexcept override { return nextOf(walk_, id); }
  HRESULT Reset() noexcept override {
    walk_ = {};
    return S_OK;
  }
  HRESULT Count(int64_t* count) noexcept override { return answer(count, ids_.count()); }
  HRESULT RemoveAll() noexcept override {
    ids_.clear();
    dirty_ = true;
    return S_OK;
  }
  HRESULT get_IDs(IEnumIDs** ids) noexcept override { return enumerate(ids); }
  HRESULT get_IDs64(IEnumIDs64** ids) noexcept override { return enumerate(ids); }
  HRESULT AddList(VARIANT ids) noexcept override;

  HRESULT Union(IFIDSet* other, IFIDSet** result) noexcept override { return combine(vornSetUnion, other, result); }
  HRESULT Intersect(IFIDSet* other, IFIDSet** result) noexcept override {
    return combine(vornSetIntersection, other, result);
  }
  HRESULT Difference(IFIDSet* other, IFIDSet** result) noexcept override {
    return combine(vornSetDifference, other, result);
  }
  HRESULT SymmetricDifference(IFIDSet* other, IFIDSet** result) noexcept override {
    return combine(vornSetSymmetricDifference, other, result);
  }

  // Sets the id to -1 and returns S_FALSE at the end.
  HRESULT nextOf(IdWalk& walk, int64_t* id) const noexcept {
    if (!id) return E_POINTER;
    if (walk.next(ids_, *id)) return S_OK;
    *id = -1;
    return S_FALSE;
  }

 private:
  template <class I>
  HRESULT enumerate(I** ids) noexcept;
  HRESULT combine(vornSetOperation operation, IFIDSet* other, IFIDSet** result) noexcept;
  HRESULT writeIds(const DocumentPlace& place, const ElementName& name) const noexcept;
  HRESULT readIds(const DocumentPlace& place, const ElementName& name) noexcept;

  IdSet ids_;
  IdWalk walk_;
};

template <class I>
HRESULT FIDSetCOMWrapper::enumerate(I** ids) noexcept {
  return produce(ids, [&] {
    const auto step = [this, owner = Ref<IFIDSet>(this)](IdWalk& walk, int64_t* id) { return nextOf(walk, id); };
    return makeIdEnumerator<I>([] { return IdWalk(); }, step);
  });
}

HRESULT FIDSetCOMWrapper::AddList(VARIANT ids) noexcept {
  if (ids.vt != (VT_ARRAY | VT_I4) && ids.vt != (VT_ARRAY | VT_I8)) return E_INVALIDARG;
  return guard([&] {
    const auto add = [&](auto id) {
      if (id >= 0) dirty_ |= ids_.add(id);
    };
    for (const int32_t id : elementsOf<int32_t>(ids)) add(id);
    for (const int64_t id : elementsOf<int64_t>(ids)) add(id);
  });
}

// A set of another class is read through its enumerator.
HRESULT FIDSetCOMWrapper::combine(vornSetOperation operation, IFIDSet* other, IFIDSet** result) noexcept {
  if (!other) return E_POINTER;
  return produce(result, [&] {
    const auto* same = implementationOf<FIDSetCOMWrapper>(other);
    IdSet read;
    if (!same) {
      Ref<IEnumIDs> ids;
      check(other->get_IDs(ids.out()));
      for (int64_t id = 0; fetched(ids->Next(&id));) read.add(id);
    }
    return make<FIDSetCOMWrapper, IFIDSet>(ids_.combined(operation, same ? same->ids_ : read));
  });
}

// --- Persisted forms -----------------------------------------------------------------------------------

const StreamForm<FIDSetCOMWrapper> FIDSetCOMWrapper::streamForm({1}, {&FIDSetCOMWrapper::ids_});

const DocumentForm<FIDSetCOMWrapper> FIDSetCOMWrapper::documentForm = {
    {u"IDs", nullptr, std::mem_fn(&FIDSetCOMWrapper::writeIds), std::mem_fn(&FIDSetCOMWrapper::readIds)},
};

// Separates the ids by spaces, because an element for each would make the document ten times as long.
HRESULT FIDSetCOMWrapper::writeIds(const DocumentPlace& place, const ElementName& name) const noexcept {
  return guard([&] {
    std::string text;
    IdWalk walk;
    for (int64_t id = 0; walk.next(ids_, id); text += ' ') appendValue(text, id);
    return place.put(name, toUtf16(trimmed(text)));
  });
}

HRESULT FIDSetCOMWrapper::readIds(const DocumentPlace& place, const ElementName& name) noexcept {
  BString text;
  bool found = false;
  RETURN_IF_FAILED(place.get(name, text, found));
  return guard([&] {
    const std::string ids = toUtf8(text.view());
    IdSet read;
    for (std::string_view rest = trimmed(ids); !rest.empty();) {
      const size_t end = std::min(rest.find_first_of(" \t\r\n"), rest.size());
      int64_t id = 0;
      check(readValue(rest.substr(0, end), id));
      read.add(id);
      rest = trimmed(rest.substr(end));
    }
    if (found) ids_ = std::move(read);
  });
}

}  // namespace vorn
