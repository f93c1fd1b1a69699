// Helpers that turn data elements into strings.
#pragma once

#include <vorn/data_elements.h>

#include "datasets/listed.h"
#include "framework/collections/elements.h"
#include "framework/text/display_text.h"

namespace vorn::stored {

// `getter` reads an array of the element's interface I.
template <class Element, class I>
std::vector<Ref<Element>> partsOf(const Ref<IDataElement>& element, HRESULT (I::*getter)(IArray**) noexcept) {
  // An element without the interface gives an empty list, just like one whose array is empty.
  // Callers that care must check the size.
  const auto part = query<I>(element);
  return part ? elementsAs<Element>(ask(*part, getter).get()) : std::vector<Ref<Element>>();
}

template <class I>
std::string textOf(const Ref<IDataElement>& element, HRESULT (I::*getter)(BSTR*) noexcept) {
  // The fixed text keeps a missing interface apart from a property that is empty.
  const auto part = query<I>(element);
  return part ? toUtf8(ask(*part, getter).view()) : "no interface";
}

template <class I>
std::string namesIn(const Ref<IDataElement>& element, HRESULT (I::*getter)(IStringArray**) noexcept) {
  // The element must have the interface, because the result of the query is dereferenced at once.
  // A null array, however, counts as one without names.
  const auto names = ask(*query<I>(element), getter);
  std::string text;
  for (int32_t i = 0, count = names ? ask(*names, &IStringArray::get_Count) : 0; i < count; ++i) {
    BString name;
    check(names->get_Element(i, name.out()));
    text += (i ? " " : "") + toUtf8(name.view());
  }
  return text;
}

// For example "1 Main: Width in Widths, default 12; 2 Side:".
inline std::string subtypesOf(const Ref<IDataElement>& element) {
  std::string text;
  for (const auto& subtype : partsOf<ISubtypeDescription>(element, &IDataElementSubtypes::get_Subtypes)) {
    // A subtype without a name still shows its code and colon, as in "0 :".
    text += (text.empty() ? "" : "; ") + std::to_string(ask(*subtype, &ISubtypeDescription::get_SubtypeCode)) + " " +
            toUtf8(ask(*subtype, &ISubtypeDescription::get_SubtypeName).view()) + ":";
    // The field infos belong to a second interface of the subtype. Each is appended after a space,
    // without any other separator between fields.
    const auto infos = ask(*query<ISubtypeFieldInfos>(subtype), &ISubtypeFieldInfos::get_FieldInfos);
    for (const auto& info : elementsAs<ISubtypeFieldInfo>(infos.get())) {
      const Variant value = ask(*info, &ISubtypeFieldInfo::get_DefaultValue);
      text += " " + toUtf8(ask(*info, &ISubtypeFieldInfo::get_FieldName).view()) + " in " +
              toUtf8(ask(*info, &ISubtypeFieldInfo::get_DomainName).view());
      // An empty variant means that there is no default. A field without a domain would end in "in
      // " with nothing after it.
      if (value.vt != VT_EMPTY) text += ", default " + toUtf8(VariantToString(value));
    }
  }
  return text;
}

// For example "Roads(Junctions Streets)".
inline std::string outlineOf(const Ref<IDataElement>& element) {
  // The function calls itself for each child, so every level adds its own parentheses, while an
  // element without children is just its name.
  std::string text = textOf(element, &IDataElement::get_Name), contents;
  for (const auto& child : partsOf<IDataElement>(element, &IDataElement::get_Children))
    contents += (contents.empty() ? "" : " ") + outlineOf(child);
  return contents.empty() ? text : text + "(" + contents + ")";
}

}  // namespace vorn::stored
