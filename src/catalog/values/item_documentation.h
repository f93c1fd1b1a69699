// The metadata documents of catalog items, and what else is read from their rows on demand.
#pragma once

#include <string_view>

#include <vorn/collections.h>
#include <vorn/geometry.h>
#include <vorn/names.h>
#include <vorn/ref.h>

namespace vorn::catalog {

// The columns that searches leave out. They are empty if the row has no such value, or is gone.
struct LateColumns {
  Variant documentation{}, itemInfo{};  // VT_ARRAY | VT_UI1
  Ref<IGeometry> shape{};
};
// Reads them from the table of the item's catalog. Throws on a failure.
LateColumns lateColumnsOf(IName& workspace, std::u16string_view catalog, const Guid& item);

// Returns the stored document. Throws on a failure.
Ref<IPropertySet> readDocument(const VARIANT& bytes);

// Returns the document without its XML declaration, if it begins with one.
constexpr std::u16string_view withoutDeclaration(std::u16string_view xml) noexcept {
  constexpr std::u16string_view kStart = u"<?xml";  // "<?xml-stylesheet" is another instruction
  const bool isDeclared = xml.starts_with(kStart) && xml.find_first_of(u" \t\r\n") == kStart.size();
  const size_t end = isDeclared ? xml.find(u"?>") : xml.npos;
  return end == xml.npos ? xml : xml.substr(end + 2);
}

}  // namespace vorn::catalog
