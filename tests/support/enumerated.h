// Lists what enumerators and collections contain.
#pragma once

#include <string>
#include <vector>

#include <vorn/collections.h>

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
template <class Collection>
auto elementsOf(const Ref<Collection>& collection) {
  std::vector<Ref<std::remove_pointer_t<typename Collection::Element>>> elements;
  for (int32_t i = 0, count = collection ? ask(*collection, &Collection::get_Count) : 0; i < count; ++i)
    check(collection->get_Element(i, elements.emplace_back().out()));
  return elements;
}

}  // namespace vorn
