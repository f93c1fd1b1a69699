// Lists what enumerators and collections contain.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include <vorn/collections.h>
#include <vorn/schema.h>

#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {

// Returns the remaining items of an enumerator: objects, strings or numbers. Null has none.
template <class IEnum>
auto itemsOf(const Ref<IEnum>& enumerator) {
  using Item = decltype(ask(*enumerator, &IEnum::Next));
  const auto next = [&](Item& item) {
    if constexpr (requires { item.out(); })
      return enumerator->Next(item.out());
    else
      return enumerator->Next(&item);
  };
  std::vector<Item> items;
  for (Item item{}; enumerator && fetched(next(item));) items.push_back(item);
  return items;
}

// The same for strings, in UTF-8.
inline std::vector<std::string> stringsIn(const Ref<IEnumBSTR>& enumerator) {
  std::vector<std::string> strings;
  for (const BString& text : itemsOf(enumerator)) strings.push_back(toUtf8(text.view()));
  return strings;
}

// Returns the elements of a collection, such as ICatalogItems. Null has none.
template <class Collection, class Element = std::remove_pointer_t<typename Collection::Element>>
std::vector<Ref<Element>> elementsOf(const Ref<Collection>& collection) {
  std::vector<Ref<Element>> elements(collection ? ask(*collection, &Collection::get_Count) : 0);
  for (int32_t i = 0; auto& element : elements) check(collection->get_Element(i++, element.out()));
  return elements;
}
inline std::vector<Ref<IField>> elementsOf(const Ref<IFields>& fields) {
  std::vector<Ref<IField>> elements(ask(*fields, &IFields::get_FieldCount));
  for (int32_t i = 0; auto& element : elements) check(fields->get_Field(i++, element.out()));
  return elements;
}
inline std::vector<Ref<IIndex>> elementsOf(const Ref<IIndexes>& indexes) {
  std::vector<Ref<IIndex>> elements(ask(*indexes, &IIndexes::get_IndexCount));
  for (int32_t i = 0; auto& element : elements) check(indexes->get_Index(i++, element.out()));
  return elements;
}

template <class T>
std::vector<T> sorted(std::vector<T> items) {
  std::ranges::sort(items);
  return items;
}

}  // namespace vorn
