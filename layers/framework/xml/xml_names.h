// Names shared by the XML writer and reader.
#pragma once

#include <cstddef>

#include "framework/documents/document.h"

namespace vorn {

// Converts an ASCII UTF-16 constant to char at compile time.
template <size_t N>
struct NarrowText {
  char text[N];
  consteval NarrowText(const char16_t (&wide)[N]) {
    for (size_t i = 0; i < N; ++i) text[i] = static_cast<char>(wide[i]);
  }
  constexpr operator const char*() const noexcept { return text; }
};

inline constexpr NarrowText kXsd(c_xml_ns_xsd);
inline constexpr NarrowText kXsi(c_xml_ns_xsi);

// XML cannot represent some characters, such as NUL. An element that contains one is marked with this
// attribute. Its text spells such characters as \u0000 and doubles every backslash.
inline constexpr char kEscaped[] = "escaped";

// Like findXmlType in document.h, for a name as the parser reports it.
bool findXmlType(const char* name, Guid& clsid) noexcept;

// Returns the XML Schema type for a VARTYPE, or null if there is none.
const char* xsdTypeOf(VARTYPE type) noexcept;
VARTYPE vartypeOf(const char* xsdType) noexcept;  // VT_EMPTY when unknown

}  // namespace vorn
