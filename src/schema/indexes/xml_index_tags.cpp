// The tags that an XML index includes or excludes, in order.
#include <algorithm>

#include "platform/values/text_literal.h"
#include "schema/indexes/xml_index_parts.h"

namespace vorn {

// Keeps an ordered list of tags that is searched by name, edited by object and persisted as a
// whole. No entry may be null, since searching and comparing use the entries directly; Add, assign
// and the XML reader each keep nulls out. Cloning and XML reading build a new list and then
// replace the old one, whereas stream reading appends through Add. As a geoprocessing value the
// list has no text form, so most of those methods answer E_NOTIMPL.
class XMLIndexTags final
    : public Implements<XMLIndexTags, IXMLIndexTags, ClonedAs<IXMLIndexTags>, XmlDocumented,
                        SinceXmlNamespace<kFirstXmlIndexVersion>, Streamed, Also<IPersist, IPersistStream>, IGPValue,
                        Undescribed, SinceDocumentVersion<kFirstXmlIndexVersion>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLIndexTags,
                                   .name = u"XMLIndexTags",
                                   .errorSource = u"ERROR_PROGID",
                                   .helpFile = u"ERROR_HELPFILE",
                                   .xmlType = u"XmlIndexTags"};
  static const StreamForm<XMLIndexTags> streamForm;
  static const DocumentForm<XMLIndexTags> documentForm;

  // Copies each tag, so later changes to the source's tags do not show here. The copies replace
  // tags_ only when all are made, so a failure leaves the old list.
  HRESULT assign(IXMLIndexTags& source) {
    std::vector<Ref<IXMLIndexTag>> copies;
    const int32_t count = ask(source, &IXMLIndexTags::get_Count);
    for (int32_t i = 0; i < count; ++i) {
      Ref<IXMLIndexTag> tag;
      check(source.get_Tag(i, tag.out()));
      // emplace_back returns the new entry, so this tests the clone itself and keeps a null one
      // out of the list.
      if (!copies.emplace_back(cloneOf(tag))) return E_POINTER;
    }
    tags_ = std::move(copies);
    return S_OK;
  }
  // Compares position by position, so the same tags in another order are unequal: (a, b) differs
  // from (b, a).
  bool isEqual(IXMLIndexTags& other) {
    // Equal counts also ensure that each position used below exists in both lists.
    if (ask(other, &IXMLIndexTags::get_Count) != std::ssize(tags_)) return false;
    for (int32_t i = 0; i < std::ssize(tags_); ++i) {
      Ref<IXMLIndexTag> tag;
      check(other.get_Tag(i, tag.out()));
      if (!equalObjects(tags_[i].get(), tag.get())) return false;
    }
    return true;
  }

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, tags_.size()); }
  HRESULT get_Tag(int32_t position, IXMLIndexTag** tag) noexcept override {
    // Cleared before the range check, so a refused position leaves the caller with null. With two
    // tags, only 0 and 1 are accepted.
    RETURN_IF_FAILED(clearOut(tag));
    if (position < 0 || position >= std::ssize(tags_)) return refuse<IXMLIndexTags>(error::IndexOutOfRange);
    return answer(tag, tags_[position]);
  }
  // Finds the first tag with exactly this name. If the third tag matches, the position is 2; if
  // none does, it is -1 and the call still succeeds.
  HRESULT FindTag(BSTR name, int32_t* position) noexcept override {
    return guard([&] {
      // Keeps null apart from empty text, because sameString does: a null name finds only a tag
      // whose name is null.
      const BString wanted = name ? BString(view(name)) : BString();
      const auto found = std::ranges::find_if(
          tags_, [&](const Ref<IXMLIndexTag>& tag) { return sameString(ask(*tag, &IXMLIndexTag::get_Name), wanted); });
      return answer(position, found == tags_.end() ? -1 : found - tags_.begin());
    });
  }
  // Stores the caller's object itself, not a copy, and accepts the same tag twice. Null is ignored
  // without an error. The guard is needed because growing the vector can throw, and this method is
  // noexcept.
  HRESULT Add(IXMLIndexTag* tag) noexcept override {
    return guard([&] {
      if (tag) tags_.emplace_back(tag);
    });
  }
  // Matches by object identity, so an equal tag that is another object is not removed. If the tag
  // was added twice, only its first entry goes. A null or unknown tag changes nothing and still
  // succeeds.
  HRESULT Remove(IXMLIndexTag* tag) noexcept override {
    const auto found =
        std::ranges::find_if(tags_, [&](const auto& each) { return tag && sameObject(each.get(), tag); });
    if (found != tags_.end()) tags_.erase(found);
    return S_OK;
  }
  HRESULT RemoveAll() noexcept override {
    tags_.clear();
    return S_OK;
  }

  HRESULT get_DataType(IGPDataType**) noexcept override { return E_NOTIMPL; }
  // Reports on the tags, so it can still answer false right after Empty.
  HRESULT TestEmpty(VARIANT_BOOL* empty) noexcept override { return answer(empty, tags_.empty()); }
  HRESULT Empty() noexcept override { return S_OK; }  // there is no text to clear; the tags stay
  HRESULT GetText(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT SetText(BSTR, IGPMessage**) noexcept override { return E_NOTIMPL; }
  HRESULT SerializeJSONObject(IPropertySet*, IJSONObject*) noexcept override { return E_NOTIMPL; }
  HRESULT DeserializeJSONObject(IPropertySet*, IJSONObject*) noexcept override { return E_NOTIMPL; }

 private:
  // Writes one element per tag, all with the same name, and stops at the first failure. An empty
  // list writes none.
  HRESULT writeTags(const DocumentPlace& place, const ElementName& name) const noexcept {
    for (const auto& tag : tags_) RETURN_IF_FAILED(place.put(name, tag.get()));
    return S_OK;
  }
  // Reads the elements by position, because they share one name and a lookup by name could not
  // tell them apart.
  HRESULT readTags(const DocumentPlace& place, const ElementName&) noexcept {
    return guard([&] {
      int32_t count = 0;
      check(place.xml()->get_Count(&count));
      std::vector<Ref<IXMLIndexTag>> tags;
      for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> object;
        check(place.xml()->GetObject(i, BString(c_xml_ns_vorn), u"XmlIndexTag"_bstr, object.out()));
        // Objects that are not tags are skipped, which also keeps null out of the list.
        if (auto tag = query<IXMLIndexTag>(object)) tags.push_back(std::move(tag));
      }
      tags_ = std::move(tags);
    });
  }

  std::vector<Ref<IXMLIndexTag>> tags_;  // never null
};

const StreamForm<XMLIndexTags> XMLIndexTags::streamForm(
    kXmlIndexStreamVersions,
    {
        StreamForm<XMLIndexTags>::Item(&XMLIndexTags::tags_).reading([](XMLIndexTags& self, IStream* stream) {
          // Read into a separate list first, so a failed read adds nothing. Passing the entries
          // through Add leaves out null ones. A list of two tags that reads three ends up with
          // five.
          std::vector<Ref<IXMLIndexTag>> tags;
          RETURN_IF_FAILED(read(stream, tags));
          for (const auto& tag : tags) RETURN_IF_FAILED(self.Add(tag.get()));  // appended to the existing tags
          return S_OK;
        }),
    });

const DocumentForm<XMLIndexTags> XMLIndexTags::documentForm = {
    {u"XmlIndexTag", nullptr, std::mem_fn(&XMLIndexTags::writeTags), std::mem_fn(&XMLIndexTags::readTags)},
};

}  // namespace vorn
