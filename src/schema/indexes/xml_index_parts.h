// What the classes around XML indexes share.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/xml_index.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "resources/texts.h"
#include "schema/gp_value.h"

namespace vorn {

// Documents know XML indexes since this version.
inline constexpr int32_t kFirstXmlIndexVersion = 4;
inline const std::vector<int16_t> kXmlIndexStreamVersions = {kRefused, kRefused, kRefused, kRefused, 1};

// Holds a list of tags; null gives a new, empty one.
inline HRESULT keepTags(Ref<IXMLIndexTags>& target, IXMLIndexTags* tags) noexcept {
  if (!tags) return create(CLSID_XMLIndexTags, target);
  target = tags;
  return S_OK;
}

// Letter by letter; no text differs from an empty one.
inline bool sameText(const BString& a, const BString& b) noexcept {
  return (a == nullptr) == (b == nullptr) && a.view() == b.view();
}

// What the other one lacks isn't compared.
template <class I>
bool equalWhereHeld(const Ref<I>& others, const Ref<I>& own) noexcept {
  return !others || equalObjects(others.get(), own.get());
}

// An enumeration in documents. People write its names by hand: case doesn't matter, and what is no
// name changes nothing.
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
