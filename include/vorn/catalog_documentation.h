// Where the properties of documentation are found in documents of different types. A catalog stores none of these
// records: hosts exchange them as XML.
#pragma once

#include <vorn/collections.h>
#include <vorn/schema.h>

namespace vorn {

struct IUID;

// Unless noted, getters of objects return S_OK and null if there is none, and null removes an object.

// A type of documents (CLSID_DocType).
struct IDocType : IUnknown {
  static constexpr Guid iid{"C61534F8-C2ED-4D38-BCE1-82FB0B6C1738"};
  virtual HRESULT get_ID(IUID** id) noexcept = 0;
  virtual HRESULT putref_ID(IUID* id) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_XmlSchema(BSTR* schema) noexcept = 0;
  virtual HRESULT put_XmlSchema(BSTR schema) noexcept = 0;
  virtual HRESULT get_Stylesheets(IStringArray** sheets) noexcept = 0;
  virtual HRESULT putref_Stylesheets(IStringArray* sheets) noexcept = 0;
};

// A property, such as the title (CLSID_DocProp).
struct IDocProp : IUnknown {
  static constexpr Guid iid{"840403E5-0F1C-404F-B59D-6479DD693D9B"};
  virtual HRESULT get_ID(IUID** id) noexcept = 0;
  virtual HRESULT putref_ID(IUID* id) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_FieldType(vornFieldType* type) noexcept = 0;
  virtual HRESULT put_FieldType(vornFieldType type) noexcept = 0;
};

// The place of a property in documents of one type (CLSID_DocMap).
struct IDocMap : IUnknown {
  static constexpr Guid iid{"A845D2B2-DE0A-46C9-A6F6-23A5798E3B58"};
  virtual HRESULT get_ID(IUID** id) noexcept = 0;
  virtual HRESULT putref_ID(IUID* id) noexcept = 0;
  virtual HRESULT get_DocTypeID(IUID** id) noexcept = 0;
  virtual HRESULT putref_DocTypeID(IUID* id) noexcept = 0;
  virtual HRESULT get_DocPropID(IUID** id) noexcept = 0;
  virtual HRESULT putref_DocPropID(IUID* id) noexcept = 0;
  virtual HRESULT get_XmlElementPath(BSTR* path) noexcept = 0;
  virtual HRESULT put_XmlElementPath(BSTR path) noexcept = 0;
};

}  // namespace vorn
