// Writing and reading XML sequentially, for documents that are too large to hold in memory.
//
// Documents are in UTF-8. The writer and the serializer accept only this library's own attribute lists, namespace
// declarations, writers and readers; any other implementation gives E_INVALIDARG.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IPropertySet;

// The customary prefixes of the library's own namespace and of the two XML Schema namespaces.
inline constexpr char16_t c_bstr_xml_nsprefix_vorn[] = u"vorn";
inline constexpr char16_t c_bstr_xml_nsprefix_xsd[] = u"xs";
inline constexpr char16_t c_bstr_xml_nsprefix_xsi[] = u"xsi";

// The attributes of a start tag, in order. One list may be used for many elements.
struct IXMLAttributes : IUnknown {
  static constexpr Guid iid{"3E23A49E-9F66-42D5-9982-5E3E5C0821E0"};
  // `uri` may be null. Adding an attribute again replaces its value. An invalid name, or a value with a character
  // that XML cannot represent, gives E_INVALIDARG.
  virtual HRESULT AddAttribute(BSTR name, BSTR uri, BSTR value) noexcept = 0;
};

// The namespace declarations of a start tag.
struct IXMLNamespaces : IUnknown {
  static constexpr Guid iid{"032B72DC-E0FB-4BB1-8626-1797E25A72A0"};
  // An empty prefix declares the default namespace. Adding a prefix again replaces its namespace.
  virtual HRESULT AddNamespace(BSTR prefix, BSTR uri) noexcept = 0;
};

// Named options, which objects see through IXMLSerializeData::GetFlag.
struct IXMLFlags : IUnknown {
  static constexpr Guid iid{"647F4C09-3699-4868-A74C-108122A968DC"};
  virtual HRESULT SetFlag(BSTR name, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT GetFlag(BSTR name, VARIANT_BOOL* value) noexcept = 0;  // false and S_FALSE if it was never set
};

// Writes a document to a stream. Output is buffered while an element is open, and the stream is complete as soon as
// the root element has ended. A call that is refused writes nothing; once the stream has failed, every later call
// fails too. A call that is out of order gives E_UNEXPECTED.
struct IXMLWriter : IUnknown {
  static constexpr Guid iid{"5F50E520-1278-4C7A-937C-AE5874548431"};
  // Starts a new document at the stream's current position.
  virtual HRESULT SetStream(IStream* stream) noexcept = 0;
  // All arguments but the name may be null. A namespace without a prefix in scope is declared automatically. With
  // `isEmpty`, the element is ended at once.
  virtual HRESULT StartElement(BSTR name, BSTR uri, IXMLAttributes* attributes, IXMLNamespaces* namespaces,
                               VARIANT_BOOL isEmpty) noexcept = 0;
  virtual HRESULT WriteDeclaration() noexcept = 0;  // <?xml ... ?>
  virtual HRESULT WriteLineBreak() noexcept = 0;
  virtual HRESULT EndElement() noexcept = 0;
  // Any string is read back unchanged, if it is the first content of its element. Later content with a character
  // that XML cannot represent gives E_INVALIDARG.
  virtual HRESULT WriteText(BSTR text) noexcept = 0;
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved13() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
  virtual HRESULT WriteBytes(SAFEARRAY* bytes) noexcept = 0;  // in Base64
  // Writes a number, date, string or byte array; null and empty values have no text. An element that has no content
  // and no xsi attribute yet also gets xsi:type or xsi:nil, so that the value is read back with its VARTYPE.
  virtual HRESULT WriteValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT Reserved17() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved18() noexcept { return E_NOTIMPL; }
  // Passes the buffered output to the stream. Open elements stay open.
  virtual HRESULT Flush() noexcept = 0;
  virtual HRESULT Reserved20() noexcept { return E_NOTIMPL; }
  // Returns the prefix in scope for a namespace, which is empty for the default namespace, or E_FAIL.
  virtual HRESULT LookupPrefix(BSTR uri, BSTR* prefix) noexcept = 0;
};

// Reads a document from a stream, forward only. The reader is positioned on a current element, or after the last
// child of the element that it has entered; there, methods that need an element give E_UNEXPECTED. The content of an
// element can be read once: as text or value, by entering it, or through IXMLSerializer.
//
// Malformed XML gives error::XmlNotParsed when the reader reaches the damage, and on every later move. Document
// types, excessive nesting and excessive numbers of attributes or names count as malformed.
struct IXMLReader : IUnknown {
  static constexpr Guid iid{"D405F844-8057-4DF4-B2DA-DF25DEDEBF4C"};
  // Starts at the stream's current position and moves to the root element. The document must fill the rest of the
  // stream.
  virtual HRESULT SetStream(IStream* stream) noexcept = 0;
  virtual HRESULT get_LocalName(BSTR* name) noexcept = 0;
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;  // includes the text of all descendants
  // Converts the text by the element's xsi:type. Without a type it gives a string, or VT_EMPTY if there is no text.
  virtual HRESULT get_Value(VARIANT* value) noexcept = 0;
  virtual HRESULT get_AttributeCount(int32_t* count) noexcept = 0;  // without namespace declarations
  virtual HRESULT GetAttribute(int32_t index, BSTR* localName, BSTR* value) noexcept = 0;
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasElement(VARIANT_BOOL* hasElement) noexcept = 0;  // whether there is a current element
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
  // Moves to the next sibling, or returns S_FALSE.
  virtual HRESULT NextElement() noexcept = 0;
  // Moves to the first child of the current element. It also succeeds if there is none; see get_HasElement.
  virtual HRESULT EnterElement() noexcept = 0;
  // Skips the remaining children, and makes the entered element the current one again.
  virtual HRESULT LeaveElement() noexcept = 0;
};

// Implemented by objects that write and read their element piece by piece. `properties`, `flags`, `name` and `uri`
// may be null.
struct IXMLObjectElement : IUnknown {
  static constexpr Guid iid{"77D57DDA-E1E3-459A-91D1-192126BC344A"};
  virtual HRESULT WriteXMLElement(IXMLWriter* writer, IPropertySet* properties, IXMLFlags* flags, BSTR name,
                                  BSTR uri) noexcept = 0;
  // Reads the reader's current element, which is still the current one afterwards.
  virtual HRESULT ReadXMLElement(IXMLReader* reader, IPropertySet* properties, IXMLFlags* flags) noexcept = 0;
};

// Writes and reads one object as one element, through its IXMLObjectElement or else its IXMLSerialize.
struct IXMLSerializer : IUnknown {
  static constexpr Guid iid{"DEA199D0-371C-4955-844C-B67705E1EDB2"};
  // Without a name, the element is named after the object's type. A null object needs a name.
  virtual HRESULT WriteObject(IXMLWriter* writer, IPropertySet* properties, IXMLFlags* flags, BSTR name, BSTR uri,
                              IUnknown* object) noexcept = 0;
  // Creates the object that the current element's type names, or else its name. A nil element gives null. The reader
  // stays on that element.
  virtual HRESULT ReadObject(IXMLReader* reader, IPropertySet* properties, IXMLFlags* flags,
                             IUnknown** object) noexcept = 0;
};

// The bytes of a document in memory. The object also implements IStream. Loading replaces the bytes without parsing
// them, and moves the position to the start; the other methods ignore the position.
struct IXMLStream : IUnknown {
  static constexpr Guid iid{"498A5F91-65D1-4A25-AD2B-462E7DF8B358"};
  // Stores the text as UTF-8. If its declaration names an encoding, that name becomes "UTF-8".
  virtual HRESULT LoadFromText(BSTR text) noexcept = 0;
  virtual HRESULT LoadFromFile(BSTR path) noexcept = 0;
  virtual HRESULT LoadFromBytes(const VARIANT* bytes) noexcept = 0;  // VT_ARRAY | VT_UI1
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;                 // without a byte order mark
  virtual HRESULT SaveToFile(BSTR path) noexcept = 0;                // replaces the file completely or not at all
  virtual HRESULT get_Bytes(VARIANT* bytes) noexcept = 0;
};

inline constexpr Guid CLSID_XMLAttributes{"176EDC78-13AD-474C-9F42-083D86FFBA33"};
inline constexpr Guid CLSID_XMLFlags{"23D488E6-6C77-47E8-948B-CCEEE3589CA2"};
inline constexpr Guid CLSID_XMLNamespaces{"95547DD2-8871-498B-918B-CF10EAF50F63"};
inline constexpr Guid CLSID_XMLReader{"B853965E-FD52-4ED2-80C2-F0E27A2C6E8A"};
inline constexpr Guid CLSID_XMLSerializer{"4FE5C28E-35E6-403F-8431-E16B1F99AE4E"};
inline constexpr Guid CLSID_XMLStream{"DB2CDE6F-A264-4129-A4CE-99F9A47F1830"};
inline constexpr Guid CLSID_XMLWriter{"105A5345-85F8-4B27-A1D2-5D2262C6D27E"};

}  // namespace vorn
