// Names that the XML documents' writer and reader share.
#pragma once

#include <cstddef>

#include "framework/documents/document.h"

namespace vorn {

// The UTF-8 form of a constant.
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

// XML has no form for some characters, such as a zero. A text with one of them is marked by this
// attribute; in it they stand as \u0000, and a backslash stands doubled.
inline constexpr char kEscaped[] = "escaped";

// The XML schema's type for the values of a VARTYPE; null when there is none.
const char* xsdTypeOf(VARTYPE type) noexcept;
VARTYPE vartypeOf(const char* xsdType) noexcept;  // VT_EMPTY when unknown

}  // namespace vorn
