// Reads the elements of a set or an array. The functions throw Failure.
#pragma once

#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>

#include "platform/answer.h"

namespace vorn {

// Returns the elements in order. The set is reset before and after it is read.
inline std::vector<Ref<IUnknown>> elementsOf(ISet& set) {
  std::vector<Ref<IUnknown>> elements;
  check(set.Reset());
  for (Ref<IUnknown> element; fetched(set.Next(element.out())) && element;) elements.push_back(std::move(element));
  check(set.Reset());
  return elements;
}

inline std::vector<Ref<IUnknown>> elementsOf(IArray& array) {
  std::vector<Ref<IUnknown>> elements;
  const int32_t count = ask(array, &IArray::get_Count);
  for (int32_t i = 0; i < count; ++i) check(array.get_Element(i, elements.emplace_back().out()));
  return elements;
}

// Returns the elements of an array as I; a null array has none. Throws `mismatch` for an element that does not
// implement I.
template <class I>
std::vector<Ref<I>> elementsAs(IArray* array, HRESULT mismatch = E_NOINTERFACE) {
  std::vector<Ref<I>> elements;
  if (!array) return elements;
  for (const Ref<IUnknown>& element : elementsOf(*array))
    if (!elements.emplace_back(query<I>(element)))
      throw Failure(mismatch, u"An element of the array is of the wrong type.");
  return elements;
}

}  // namespace vorn
