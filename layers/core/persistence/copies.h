// Copies objects by saving and loading them. The copy shares nothing with the original.
#pragma once

#include <initializer_list>
#include <string_view>

#include <vorn/unknown.h>

#include "framework/documents/document.h"

namespace vorn {

// The namespace of XML documents that the library writes for its own use. They must lose nothing, so it is the
// newest one.
inline constexpr const auto& c_xml_ns_vorn_classic = c_xml_ns_vorn;

// Clears the object's dirty flag. Returns E_INVALIDARG, and leaves `copy` alone, unless the object implements
// IPersistStream.
HRESULT CloneThroughStream(IUnknown* object, IUnknown** copy) noexcept;

// `options` names the serialization properties that are set to true while the object is written and read.
HRESULT CopyThroughXml(IUnknown* object, std::initializer_list<std::u16string_view> options, IUnknown** copy) noexcept;

}  // namespace vorn
