// One object of every class that can be written and read, for whoever tests them all.
#pragma once

#include <string>
#include <vector>

#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Raises when the class can't be made.
template <class I>
Ref<I> made(const Guid& clsid) {
  Ref<I> object;
  check(create(clsid, object));
  return object;
}

// An object of the class, filled when it is known with what.
Ref<IUnknown> sampleOf(const Guid& clsid);

struct Sample {
  std::string name;
  Ref<IUnknown> object;
};
std::vector<Sample> classSamples();

}  // namespace vorn
