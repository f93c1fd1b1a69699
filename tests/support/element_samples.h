// Filled data elements.
#pragma once

#include <vorn/data_elements.h>
#include <vorn/ref.h>

namespace vorn {

// Returns an object of the class. It is filled if it is a data element or a part of one.
Ref<IUnknown> elementSample(const Guid& clsid);

}  // namespace vorn
