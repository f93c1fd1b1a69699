// The metadata documents of catalog items, and how they are read from their rows on demand.
#pragma once

#include <vorn/collections.h>
#include <vorn/ref.h>

#include "catalog/values/new_values.h"

namespace vorn::catalog {

// Reads a column that searches leave out: VT_ARRAY | VT_UI1, or VT_NULL if the item has no such value. If the item was
// deleted, returns the last known value. Throws error::ItemNotFound if that is VT_EMPTY, because then nobody knows
// whether the item had one.
Variant lateValueOf(const ItemValues& item, const char16_t* column, const Variant& last);

// Returns the form in which a document is stored: VT_ARRAY | VT_UI1. Throws on a failure.
Variant storedDocument(IPropertySet* document);
// Returns the stored document. Throws on a failure.
Ref<IPropertySet> readDocument(const VARIANT& bytes);

}  // namespace vorn::catalog
