// General containers: property sets, arrays, sets and ids.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

// Named values. Names are case-insensitive. Reading or removing an absent name fails with error::PropertyNotFound.
// The methods for several properties take and return two parallel arrays: the names as VT_ARRAY | VT_BSTR, and the
// values as VT_ARRAY | VT_VARIANT.
struct IPropertySet : IUnknown {
  static constexpr Guid iid{"F0BA6ABC-8E9F-11D0-B4AB-0000F8037368"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT GetProperty(BSTR name, VARIANT* value) noexcept = 0;
  virtual HRESULT GetProperties(const VARIANT* names, VARIANT* values) noexcept = 0;
  virtual HRESULT GetAllProperties(VARIANT* names, VARIANT* values) noexcept = 0;
  virtual HRESULT SetProperty(BSTR name, const VARIANT* value) noexcept = 0;
  virtual HRESULT SetProperties(const VARIANT* names, const VARIANT* values) noexcept = 0;
  virtual HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT RemoveProperty(BSTR name) noexcept = 0;
};
inline constexpr Guid CLSID_PropertySet{"588E5A11-D09B-11D1-AA7C-00C04FA33A15"};

struct IArray : IUnknown {
  static constexpr Guid iid{"AAFB54D9-AAF8-11D2-87F3-0000F8751720"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Element(int32_t index, IUnknown** element) noexcept = 0;
  virtual HRESULT Add(IUnknown* element) noexcept = 0;
  virtual HRESULT Remove(int32_t index) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
};
// Sets the type name of the elements in serialized documents.
struct IArrayElementType : IUnknown {
  static constexpr Guid iid{"E262A50C-4526-4589-BF4A-4F8D35F91E8F"};
  virtual HRESULT put_TypeName(BSTR name) noexcept = 0;
  virtual HRESULT put_TypeNamespaceURI(BSTR uri) noexcept = 0;
};
inline constexpr Guid CLSID_Array{"8F2B6061-AB00-11D2-87F4-0000F8751720"};

struct IStringArray : IUnknown {
  static constexpr Guid iid{"206216C9-7253-4A4D-92DD-60329FD9D792"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Element(int32_t index, BSTR* element) noexcept = 0;
  virtual HRESULT Add(BSTR element) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
};
inline constexpr Guid CLSID_StringArray{"A7F92065-36CE-47B6-A463-4763DA947CC2"};
inline constexpr Guid CLSID_StringList{"E141C7AF-1C30-4B67-99A1-2DDD2FF2C04D"};  // the same class

struct IVariantArray : IUnknown {
  static constexpr Guid iid{"3A10189D-0377-4DDF-8C05-A2672AF6A403"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Element(int32_t index, VARIANT* element) noexcept = 0;
  virtual HRESULT put_Element(int32_t index, const VARIANT* element) noexcept = 0;
  virtual HRESULT Remove(int32_t index) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT Add(const VARIANT* element) noexcept = 0;
  virtual HRESULT Insert(int32_t index, const VARIANT* element) noexcept = 0;  // index -1 appends
};

struct ILongArray : IUnknown {
  static constexpr Guid iid{"54F9FFB6-E91F-11D2-9F81-00C04F8ECE27"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT Reserved4() noexcept = 0;
  virtual HRESULT Reserved5() noexcept = 0;
  virtual HRESULT get_Element(int32_t index, int32_t* element) noexcept = 0;
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Add(int32_t) noexcept { return E_NOTIMPL; }  // read-only arrays do not implement it
};
inline constexpr Guid CLSID_LongArray{"98BFB808-E91F-11D2-9F81-00C04F8ECE27"};
inline constexpr Guid CLSID_VariantArray{"762F0474-ECA2-475B-99F4-26678D79436E"};

// A set of distinct strings, which are returned in sorted order.
struct IStringSet : IUnknown {
  static constexpr Guid iid{"1D311178-4DFF-4345-89DA-DB6D6D6A192F"};
  virtual HRESULT Add(BSTR text) noexcept = 0;
};
struct IStringSetExport : IUnknown {
  static constexpr Guid iid{"1BC26CF9-0694-4328-A175-BD2AAC63DF6E"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT ToArray(SAFEARRAY** texts) noexcept = 0;  // an array of BSTR, owned by the caller
};
inline constexpr Guid CLSID_StringSet{"D9400043-2BF0-427B-8BB3-0F9E473E6557"};

// A set of objects, compared by identity and kept in insertion order. Members may be removed during enumeration.
struct ISet : IUnknown {
  static constexpr Guid iid{"33848E02-983B-11D1-8463-0000F875B9C6"};
  virtual HRESULT Add(IUnknown* member) noexcept = 0;
  virtual HRESULT Remove(IUnknown* member) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT Find(IUnknown* member, VARIANT_BOOL* found) noexcept = 0;
  virtual HRESULT Next(IUnknown** member) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
};
inline constexpr Guid CLSID_Set{"33848E03-983B-11D1-8463-0000F875B9C6"};

// A GUID wrapped in an object.
struct IUID : IUnknown {
  static constexpr Guid iid{"1714D59B-FB22-11D1-94A2-080009EEBECB"};
  virtual HRESULT get_SubType(int32_t* subtype) noexcept = 0;
  virtual HRESULT put_SubType(int32_t subtype) noexcept = 0;
  virtual HRESULT Reserved(Slot<5>) noexcept { return E_NOTIMPL; }
  virtual HRESULT Clear() noexcept = 0;
  virtual HRESULT get_Value(VARIANT* value) noexcept = 0;        // the GUID as a string in braces
  virtual HRESULT put_Value(const VARIANT* value) noexcept = 0;  // the same, or a ProgID
  virtual HRESULT Generate() noexcept = 0;
  virtual HRESULT Reserved(Slot<10>) noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved(Slot<11>) noexcept { return E_NOTIMPL; }
  virtual HRESULT Compare(IUID* other, VARIANT_BOOL* equal) noexcept = 0;
};
struct IUIDGuid : IUnknown {
  static constexpr Guid iid{"3B916CDD-E139-11D2-9F38-00C04F6BC61A"};
  virtual HRESULT SetGuid(const Guid& id, int32_t subtype) noexcept = 0;
  virtual HRESULT GetGuid(Guid* id, int32_t* subtype) noexcept = 0;
};
inline constexpr Guid CLSID_UID{"78FF7FA1-FB2F-11D1-94A2-080009EEBECB"};

struct IEnumBSTR : IUnknown {
  static constexpr Guid iid{"18A45BA8-1266-11D1-86AD-0000F8751720"};
  virtual HRESULT Next(BSTR* text) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

}  // namespace vorn
