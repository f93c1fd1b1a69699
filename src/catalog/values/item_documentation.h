// The metadata documents of catalog items.
#pragma once

#include <string_view>

#include <vorn/collections.h>
#include <vorn/names.h>
#include <vorn/ref.h>

namespace vorn::catalog {

// Reads the item's document from the table of its catalog. Returns null if it has none, or if the item is gone. Throws
// on a failure.
Ref<IPropertySet> documentationOf(IName& workspace, std::u16string_view catalog, const Guid& item);

// Returns the document without its XML declaration, if it begins with one.
constexpr std::u16string_view withoutDeclaration(std::u16string_view xml) noexcept {
  const size_t end = xml.starts_with(u"<?") ? xml.find(u"?>") : xml.npos;
  return end == xml.npos ? xml : xml.substr(end + 2);
}

}  // namespace vorn::catalog
