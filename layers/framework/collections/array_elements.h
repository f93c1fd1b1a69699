// Reads an IArray whose elements all implement one interface.
#pragma once

#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>

#include "platform/answer.h"

namespace vorn {

// Returns the elements in order; a null array has none. Throws `mismatch` for an element that does not implement I.
template <class I>
std::vector<Ref<I>> elementsAs(IArray* array, HRESULT mismatch = E_NOINTERFACE) {
  std::vector<Ref<I>> elements;
  for (int32_t i = 0, count = array ? ask(*array, &IArray::get_Count) : 0; i < count; ++i) {
    Ref<IUnknown> element;
    check(array->get_Element(i, element.out()));
    if (!elements.emplace_back(query<I>(element)))
      throw Failure(mismatch, u"An element of the array is of the wrong type.");
  }
  return elements;
}

}  // namespace vorn
