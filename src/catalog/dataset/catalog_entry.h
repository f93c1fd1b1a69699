// The base of the entries in the interface list of CatalogDataset.
#pragma once

#include <vorn/catalog_internals.h>

#include "platform/component.h"

namespace vorn {

class CatalogDataset;

namespace catalog {

// The methods of an entry are defined in source files that include catalog_dataset.h.
template <class Entry, class I>
class CatalogEntry : public EntryOf<CatalogDataset, Entry, I> {
 protected:
  CatalogDataset& catalog() noexcept { return static_cast<CatalogDataset&>(*this); }
};

}  // namespace catalog
}  // namespace vorn
