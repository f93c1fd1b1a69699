// A sample object of every persistable class, for tests that cover them all.
#pragma once

#include <string>
#include <vector>

#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Throws if the class cannot be created.
template <class I>
Ref<I> made(const Guid& clsid) {
  Ref<I> object;
  check(create(clsid, object));
  return object;
}

// Returns an object of the class, filled with sample data if any is defined for it.
Ref<IUnknown> sampleOf(const Guid& clsid);

struct Sample {
  std::string name;
  Ref<IUnknown> object;
};
std::vector<Sample> classSamples();

}  // namespace vorn
