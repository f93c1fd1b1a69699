// Saving an object, and loading it again: as XML, as JSON, or in a binary stream.
//
//   std::string xml;
//   if (failed(saveXml(field.get(), u"Field", nullptr, xml))) ...
//   Ref<IUnknown> copy;
//   if (failed(loadXml(xml, nullptr, copy))) ...
//
// An object that does not support a form gives E_NOINTERFACE. Loading validates its input.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>

namespace vorn {

struct IPropertySet;  // options, which may be null; see collections.h

// Writes the object as an XML element of the given name, in UTF-8. The property "DocumentNamespace" selects an older
// version of the format.
HRESULT saveXml(IUnknown* object, std::u16string_view elementName, IPropertySet* properties, std::string& xml) noexcept;
// Creates the object that the root element's type names. For malformed XML the error information gives the line and
// column.
HRESULT loadXml(std::string_view xml, IPropertySet* properties, Ref<IUnknown>& object) noexcept;

// JSON does not name the class, so loadJson fills an object that the caller created. After a failure that object may
// be partly loaded.
HRESULT saveJson(IUnknown* object, IPropertySet* options, std::u16string& json) noexcept;
HRESULT loadJson(std::u16string_view json, IPropertySet* options, IUnknown* object) noexcept;

// Write and read at the stream's current position; CLSID_MemoryStream (streams.h) is a stream in memory. The object
// may be null. A nonzero `clearDirty` marks it as saved. The format is the 16-byte class id, 4 unused bytes, then the
// object's own data. An object that the stream's document version does not support is replaced by the result of its
// ConvertToSupportedObject, which may be null. `outer` is null unless the loaded object is to be aggregated.
HRESULT SaveObject(IUnknown* object, IStream* stream, int32_t clearDirty) noexcept;
HRESULT LoadObject(void** out, const Guid& iid, IStream* stream, IUnknown* outer = nullptr) noexcept;

}  // namespace vorn
