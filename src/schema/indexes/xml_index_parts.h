// The common code of the XML index classes.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/xml_index.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "resources/texts.h"
#include "schema/gp_value.h"

namespace vorn {

// The first document version that can hold XML indexes.
inline constexpr int32_t kFirstXmlIndexVersion = 4;
inline const StreamVersions kXmlIndexStreamVersions = {
    {.fromDocument = 0, .version = StreamVersions::kWriteInvalidMarker},
    {.fromDocument = kFirstXmlIndexVersion, .version = 1}};

// Stores the tag list, or a new empty list if it is null.
inline HRESULT keepTags(Ref<IXMLIndexTags>& target, IXMLIndexTags* tags) noexcept {
  if (!tags) return create(CLSID_XMLIndexTags, target);
  target = tags;
  return S_OK;
}

// Compares exactly. A null string differs from an empty one.
inline bool sameString(const BString& a, const BString& b) noexcept {
  return (a == nullptr) == (b == nullptr) && a.view() == b.view();
}

// Compares two members. If the other object's member is null, they count as equal.
template <class I>
bool equalIfPresent(const Ref<I>& others, const Ref<I>& own) noexcept {
  return !others || equalObjects(others.get(), own.get());
}

// An enumeration element for XML that may be written by hand: names are matched ignoring case, and an
// unknown name leaves the member unchanged.
template <class Self, class E>
typename DocumentForm<Self>::Element enumeration(const char16_t* xml, NamedValues values, E Self::*member) {
  return {xml, nullptr,
          [=](const Self& self, const DocumentPlace& place, const ElementName& name) {
            const char16_t* text = nameOf(values, self.*member);
            return place.put(name, std::u16string_view(text ? text : u""));
          },
          [=](Self& self, const DocumentPlace& place, const ElementName& name) {
            BString text;
            bool found = false;
            RETURN_IF_FAILED(place.get(name, text, found));
            int32_t value = 0;
            if (found && valueOf(values, text.view(), value, LetterCase::Ignored)) self.*member = static_cast<E>(value);
            return S_OK;
          }};
}

}  // namespace vorn
