// Writing objects to XML and JSON documents, and reading them back.
//
// An object serializes itself through IXMLSerialize, IJSONObjectSerialize or IJSONArraySerialize. The caller
// passes it the element, object or array to write to or read from.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IPropertySet;  // options; see collections.h

// An XML element that is being written or read. Children are found by name, in any order.
struct IXMLSerializeData : IUnknown {
  static constexpr Guid iid{"B94A19A8-1D2C-4B7B-9C8A-5E3F0E1C7A11"};
  virtual HRESULT get_TypeName(BSTR* name) noexcept = 0;
  virtual HRESULT get_TypeNamespaceURI(BSTR* uri) noexcept = 0;
  virtual HRESULT put_TypeName(BSTR name) noexcept = 0;
  virtual HRESULT put_TypeNamespaceURI(BSTR uri) noexcept = 0;
  virtual HRESULT get_Properties(IPropertySet** properties) noexcept = 0;  // of the whole document
  virtual HRESULT SetFlag(BSTR name, VARIANT_BOOL value) noexcept = 0;     // for the rest of this element
  virtual HRESULT Find(BSTR name, int32_t* index) noexcept = 0;            // S_OK only if the child exists
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;                  // 0 after a failure

  virtual HRESULT GetString(int32_t index, BSTR* value) noexcept = 0;
  virtual HRESULT GetBoolean(int32_t index, VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT GetByte(int32_t index, uint8_t* value) noexcept = 0;
  virtual HRESULT GetShort(int32_t index, int16_t* value) noexcept = 0;
  virtual HRESULT GetInteger(int32_t index, int32_t* value) noexcept = 0;
  virtual HRESULT GetFloat(int32_t index, float* value) noexcept = 0;
  virtual HRESULT GetDouble(int32_t index, double* value) noexcept = 0;
  virtual HRESULT GetByteArray(int32_t index, SAFEARRAY** bytes) noexcept = 0;
  // Creates the object that a child describes. The child's own type is used if it has one, otherwise the given
  // type.
  virtual HRESULT GetObject(int32_t index, BSTR typeNamespace, BSTR typeName, IUnknown** object) noexcept = 0;
  virtual HRESULT GetDate(int32_t index, double* date) noexcept = 0;
  virtual HRESULT GetVariant(int32_t index, VARIANT* value) noexcept = 0;  // has the VARTYPE that was written

  virtual HRESULT AddString(BSTR name, BSTR value) noexcept = 0;
  virtual HRESULT AddBoolean(BSTR name, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT AddByte(BSTR name, uint8_t value) noexcept = 0;
  virtual HRESULT AddShort(BSTR name, int16_t value) noexcept = 0;
  virtual HRESULT AddInteger(BSTR name, int32_t value) noexcept = 0;
  virtual HRESULT AddFloat(BSTR name, float value) noexcept = 0;
  virtual HRESULT AddDouble(BSTR name, double value) noexcept = 0;
  virtual HRESULT AddByteArray(BSTR name, SAFEARRAY* bytes) noexcept = 0;
  virtual HRESULT AddObject(BSTR name, IUnknown* object) noexcept = 0;  // `object` may be null
  virtual HRESULT AddDate(BSTR name, double date) noexcept = 0;
  virtual HRESULT AddVariant(BSTR name, const VARIANT* value) noexcept = 0;

  // Returns whether a flag is set on this element or an enclosing one, or as a property of the document.
  virtual HRESULT GetFlag(BSTR name, VARIANT_BOOL* value) noexcept = 0;
  // Returns the namespace, which identifies the document's version.
  virtual HRESULT get_DocumentNamespaceURI(BSTR* uri) noexcept = 0;
};

// Adds 64-bit integers to IXMLSerializeData. The same object implements both.
struct IXMLSerializeData64 : IUnknown {
  static constexpr Guid iid{"E9A0F087-F1F7-455B-9489-FF34E16B9CC7"};
  virtual HRESULT GetLong64(int32_t index, int64_t* value) noexcept = 0;
  virtual HRESULT AddLong64(BSTR name, int64_t value) noexcept = 0;
};

// Implemented by objects that can be written as an XML element. If Deserialize fails, the object may be partly
// loaded.
struct IXMLSerialize : IUnknown {
  static constexpr Guid iid{"C8545045-6615-48E3-AF27-52A0E5FC35E2"};
  virtual HRESULT Serialize(IXMLSerializeData* data) noexcept = 0;
  virtual HRESULT Deserialize(IXMLSerializeData* data) noexcept = 0;
};

struct IJSONObject;
struct IJSONArray;

struct IJSONObjectSerialize : IUnknown {
  static constexpr Guid iid{"6D7E3A0F-78EA-4859-AA1B-0D9245E9128C"};
  virtual HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept = 0;
  virtual HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept = 0;
};

struct IJSONArraySerialize : IUnknown {
  static constexpr Guid iid{"66A3C6D2-10EB-49AD-8B57-1F9D238DE55E"};
  virtual HRESULT ToJSON(IPropertySet* options, IJSONArray* json) noexcept = 0;
  virtual HRESULT FromJSON(IPropertySet* options, IJSONArray* json) noexcept = 0;
};

// A marker interface of JSON objects, which hosts query before they pass one on to be filled or read.
struct IJSONMembers : IUnknown {
  static constexpr Guid iid{"912E9E23-2730-4194-AF50-2ED87FB62289"};
};

// A JSON object. Members keep their insertion order. For an absent member, the TryGet methods return S_OK, set
// `found` to false and leave the value untouched. They treat a JSON null the same way, except where noted. A value
// of the wrong type is a failure.
struct IJSONObject : IJSONMembers {
  static constexpr Guid iid{"EEA70515-FA6B-4DEE-AB79-D7935BF3A838"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT GetName(int32_t index, BSTR* name) noexcept = 0;
  virtual HRESULT TryGetAsArray(BSTR name, IJSONArray** value, VARIANT_BOOL* found) noexcept = 0;
  // For a JSON null, `found` is true and `value` is null.
  virtual HRESULT TryGetAsObject(BSTR name, IJSONObject** value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT TryGetAsVariant(BSTR name, VARIANT* value, VARIANT_BOOL* found) noexcept = 0;  // JSON null is VT_NULL
  virtual HRESULT TryGetSerializable(BSTR name, IPropertySet* options, BSTR typeName, IUnknown** value,
                                     VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT TryGetAsBoolean(BSTR name, VARIANT_BOOL* value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT TryGetAsLong(BSTR name, int32_t* value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT TryGetAsLong64(BSTR name, int64_t* value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT TryGetAsDouble(BSTR name, double* value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT Parse(BSTR text) noexcept = 0;  // replaces the members
  virtual HRESULT ToText(BSTR* text) noexcept = 0;
  virtual HRESULT PutNewArray(BSTR name, IJSONArray** value) noexcept = 0;
  virtual HRESULT TryGetAsString(BSTR name, BSTR* value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT PutLong64(BSTR name, int64_t value) noexcept = 0;
  virtual HRESULT PutSerializable(BSTR name, IPropertySet* options, IJSONObjectSerialize* value) noexcept = 0;
  virtual HRESULT PutSerializableArray(BSTR name, IPropertySet* options, IJSONArraySerialize* value) noexcept = 0;
  virtual HRESULT PutBoolean(BSTR name, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT PutLong(BSTR name, int32_t value) noexcept = 0;
  virtual HRESULT PutDouble(BSTR name, double value) noexcept = 0;
  virtual HRESULT PutString(BSTR name, BSTR value) noexcept = 0;
  virtual HRESULT PutNull(BSTR name) noexcept = 0;
  virtual HRESULT PutVariant(BSTR name, const VARIANT* value) noexcept = 0;  // dates as milliseconds since 1970
  virtual HRESULT PutObject(BSTR name, IJSONObject* value) noexcept = 0;
};

struct IJSONArray : IUnknown {
  static constexpr Guid iid{"4ABE3BC0-6D3C-4FBA-9C55-C9AC7C32D9B1"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT GetValue(int32_t index, VARIANT* value) noexcept = 0;
  virtual HRESULT GetAsObject(int32_t index, IJSONObject** value) noexcept = 0;
  virtual HRESULT GetAsArray(int32_t index, IJSONArray** value) noexcept = 0;
  virtual HRESULT GetAsString(int32_t index, BSTR* value, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT GetSerializable(IPropertySet* options, int32_t index, IUnknown** value,
                                  VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT GetSerializableOfType(IPropertySet* options, int32_t index, BSTR typeName, IUnknown** value,
                                        VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT GetSerializableArray(IPropertySet* options, int32_t index, BSTR typeName, IUnknown** value,
                                       VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT AddNewObject(IJSONObject** value) noexcept = 0;
  virtual HRESULT AddNewArray(IJSONArray** value) noexcept = 0;
  virtual HRESULT AddString(BSTR value) noexcept = 0;
  virtual HRESULT AddVariant(const VARIANT* value) noexcept = 0;
  virtual HRESULT AddSerializable(IPropertySet* options, IJSONObjectSerialize* value) noexcept = 0;
  virtual HRESULT AddSerializableArray(IPropertySet* options, IJSONArraySerialize* value) noexcept = 0;
  virtual HRESULT Parse(BSTR text) noexcept = 0;  // replaces the elements
  virtual HRESULT ToText(BSTR* text) noexcept = 0;
};

// Writes JSON sequentially, for documents that are too large to hold as objects. Members of an object need a name;
// the root and the elements of an array have none.
struct IJSONWriter : IUnknown {
  static constexpr Guid iid{"5D543160-39BD-4DE5-8F53-9D9E8F09A426"};
  virtual HRESULT Init() noexcept = 0;                        // starts an empty document
  virtual HRESULT GetOutput(SAFEARRAY** bytes) noexcept = 0;  // the whole document, in UTF-8
  virtual HRESULT get_FormattedOutput(VARIANT_BOOL* formatted) noexcept = 0;
  virtual HRESULT put_FormattedOutput(VARIANT_BOOL formatted) noexcept = 0;  // with line breaks
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT StartObject(BSTR name) noexcept = 0;
  virtual HRESULT EndObject() noexcept = 0;
  virtual HRESULT StartArray(BSTR name) noexcept = 0;
  virtual HRESULT EndArray() noexcept = 0;
  virtual HRESULT WriteNull(BSTR name) noexcept = 0;
  virtual HRESULT WriteString(BSTR name, BSTR value) noexcept = 0;
  virtual HRESULT WriteBoolean(BSTR name, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT WriteVariant(BSTR name, const VARIANT* value) noexcept = 0;
  virtual HRESULT WriteDate(BSTR name, double date, VARIANT_BOOL asNumber) noexcept = 0;
  virtual HRESULT WriteInteger(BSTR name, int32_t value) noexcept = 0;
  virtual HRESULT WriteFloat(BSTR name, float value) noexcept = 0;
  virtual HRESULT WriteDouble(BSTR name, double value) noexcept = 0;
  virtual HRESULT WriteStringElement(BSTR value) noexcept = 0;
  virtual HRESULT WriteBooleanElement(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT WriteIntegerElement(int32_t value) noexcept = 0;
  virtual HRESULT WriteFloatElement(float value) noexcept = 0;
  virtual HRESULT WriteDoubleElement(double value) noexcept = 0;
  virtual HRESULT WriteDateElement(double date, VARIANT_BOOL asNumber) noexcept = 0;  // milliseconds since 1970
  virtual HRESULT WriteNullElement() noexcept = 0;
  virtual HRESULT WriteVariantElement(const VARIANT* value) noexcept = 0;
  virtual HRESULT Reserved29() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved30() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved31() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved32() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved33() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved34() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved35() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved36() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved37() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved38() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved39() noexcept { return E_NOTIMPL; }
  virtual HRESULT WriteLong64(BSTR name, int64_t value) noexcept = 0;
};

inline constexpr Guid CLSID_JSONObject{"DB25E387-8D9F-4D79-B1DF-8F65694465F0"};
inline constexpr Guid CLSID_JSONArray{"7F763998-814E-45BD-9EBD-28CDA2A10FC6"};
inline constexpr Guid CLSID_JSONWriter{"BEC303DC-37AE-4EB3-92F5-397E5B6E7509"};

// Reports whether an object can be saved in a given document version. Older versions lack the newer classes.
struct IDocumentVersionSupport : IUnknown {
  static constexpr Guid iid{"C9E7A782-3DDC-411F-8A66-908C579F123D"};
  virtual HRESULT IsSupportedAtVersion(int32_t documentVersion, VARIANT_BOOL* supported) noexcept = 0;
  virtual HRESULT ConvertToSupportedObject(int32_t documentVersion, IUnknown** object) noexcept = 0;
};

struct IXMLVersionSupport : IUnknown {
  static constexpr Guid iid{"72CA65B9-13DE-48B7-8443-717B69B72A99"};
  virtual HRESULT get_MinNamespaceSupported(BSTR* uri) noexcept = 0;
};

}  // namespace vorn
