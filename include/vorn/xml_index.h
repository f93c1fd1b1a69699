// Indexes on XML columns and the tags that they cover.
#pragma once

#include <vorn/schema.h>

namespace vorn {

// The data type that a tag's content is indexed as.
enum vornXMLIndexTagDataType : int32_t {
  vornXMLIndexTagDataTypeDouble = 0,
  vornXMLIndexTagDataTypeString = 1,
  vornXMLIndexTagDataTypeVarChar = 2,
};

// How the indexed tags are chosen.
enum vornXMLIndexType : int32_t {
  vornXMLIndexTypeAuto = 0,
  vornXMLIndexTypeAutoString = 1,
  vornXMLIndexTypeDefined = 2,
  vornXMLIndexTypeTemplate = 3,
};

struct IXMLIndexTag : IUnknown {
  static constexpr Guid iid{"8EDDBD6F-4EC7-488B-8E28-FE253E7E3965"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_DataType(vornXMLIndexTagDataType* type) noexcept = 0;
  virtual HRESULT put_DataType(vornXMLIndexTagDataType type) noexcept = 0;
  virtual HRESULT get_LocationAlias(int32_t* alias) noexcept = 0;
  virtual HRESULT put_LocationAlias(int32_t alias) noexcept = 0;
  virtual HRESULT get_Description(BSTR* description) noexcept = 0;
  virtual HRESULT put_Description(BSTR description) noexcept = 0;
};

struct IXMLIndexTags : IUnknown {
  static constexpr Guid iid{"22715D9C-B744-453B-84E2-7CBEA383A70F"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Tag(int32_t position, IXMLIndexTag** tag) noexcept = 0;
  virtual HRESULT FindTag(BSTR name, int32_t* position) noexcept = 0;  // exact match; -1 if none
  virtual HRESULT Add(IXMLIndexTag* tag) noexcept = 0;
  virtual HRESULT Remove(IXMLIndexTag* tag) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
};

// A named list of tags that several indexes can use. The list is never null: setting null makes it empty.
struct IXMLIndexTemplate : IUnknown {
  static constexpr Guid iid{"5C2B7178-119E-4D2D-BAD6-57769F9A2EEC"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_IncludedTags(IXMLIndexTags** tags) noexcept = 0;
  virtual HRESULT putref_IncludedTags(IXMLIndexTags* tags) noexcept = 0;
  virtual HRESULT get_ExcludedTags(IXMLIndexTags** tags) noexcept = 0;
  virtual HRESULT putref_ExcludedTags(IXMLIndexTags* tags) noexcept = 0;
  virtual HRESULT get_Description(BSTR* description) noexcept = 0;
  virtual HRESULT put_Description(BSTR description) noexcept = 0;
};

// The properties that an XML index has in addition to IIndex. Workspace files do not store them: they keep an ordinary
// index, which does not speed up searches by XPath.
struct IXMLIndex : IUnknown {
  static constexpr Guid iid{"5240CEAA-366D-42ED-97FE-61DFB3C20248"};
  virtual HRESULT get_XmlIndexType(vornXMLIndexType* type) noexcept = 0;
  virtual HRESULT get_IncludedTags(IXMLIndexTags** tags) noexcept = 0;
  virtual HRESULT get_ExcludedTags(IXMLIndexTags** tags) noexcept = 0;
  virtual HRESULT get_Description(BSTR* description) noexcept = 0;
};
struct IXMLIndexEdit : IXMLIndex {
  static constexpr Guid iid{"537FC360-CC9B-4671-B155-07D141FE8D99"};
  virtual HRESULT put_XmlIndexType(vornXMLIndexType type) noexcept = 0;
  virtual HRESULT putref_IncludedTags(IXMLIndexTags* tags) noexcept = 0;
  virtual HRESULT putref_ExcludedTags(IXMLIndexTags* tags) noexcept = 0;
  virtual HRESULT put_Description(BSTR description) noexcept = 0;
};

}  // namespace vorn
