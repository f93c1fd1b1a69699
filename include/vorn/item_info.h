// The descriptive record of a catalog item, with its thumbnail and documentation. All three classes can be saved to
// streams and as XML, from document version 4 on.
#pragma once

#include <vorn/ref.h>

namespace vorn {

struct IEnvelope;
struct IJSONObject;
struct IPropertySet;
struct ISpatialReference;
struct IStringArray;

// A link to a file, the file's bytes, or both. The link is never opened.
struct ILinkedData : IUnknown {
  virtual HRESULT get_URL(BSTR* url) noexcept = 0;
  virtual HRESULT put_URL(BSTR url) noexcept = 0;                    // a thumbnail refuses null with E_INVALIDARG
  virtual HRESULT get_EmbeddedData(SAFEARRAY** bytes) noexcept = 0;  // a copy, or null if there are no bytes
  // Copies `*bytes`. A null array, or one that is not of VT_UI1, is ignored.
  virtual HRESULT put_EmbeddedData(SAFEARRAY** bytes) noexcept = 0;
};
struct IThumbnailInfo : ILinkedData {
  static constexpr Guid iid{"553E8170-17F7-4F05-BFEF-BE392BC0A3C8"};
};
struct IDocumentationInfo : ILinkedData {
  static constexpr Guid iid{"0FFC5219-9896-48A1-A79F-B5697790C987"};
};

// A number for the host's own use. It is not saved.
struct IThumbnailInfoImpl : IUnknown {
  static constexpr Guid iid{"1001DCBA-AEE2-4A00-BC37-9E40220C92D6"};
  virtual HRESULT get_ReservedValue(int16_t* value) noexcept = 0;
  virtual HRESULT put_ReservedValue(int16_t value) noexcept = 0;
};

// An object that is not set reads as null with S_OK. Unless noted, setters give E_INVALIDARG for a null string and
// E_POINTER for a null object. Loading from a stream or XML first empties the string arrays that the item holds.
struct IItemInfo : IUnknown {
  static constexpr Guid iid{"506A8D89-C3AF-4C4B-8F03-8F83B36B5329"};
  virtual HRESULT get_Name(BSTR* text) noexcept = 0;
  virtual HRESULT put_Name(BSTR text) noexcept = 0;
  virtual HRESULT get_GUID(BSTR* text) noexcept = 0;
  virtual HRESULT put_GUID(BSTR text) noexcept = 0;
  virtual HRESULT get_Type(BSTR* text) noexcept = 0;
  virtual HRESULT put_Type(BSTR text) noexcept = 0;
  virtual HRESULT get_TypeKeywords(IStringArray** value) noexcept = 0;
  virtual HRESULT putref_TypeKeywords(IStringArray* value) noexcept = 0;
  // The setter keeps a copy, or nothing if the array cannot be saved to a stream.
  virtual HRESULT get_TypeInfo(IStringArray** value) noexcept = 0;
  virtual HRESULT put_TypeInfo(IStringArray* value) noexcept = 0;
  virtual HRESULT get_CatalogPath(BSTR* text) noexcept = 0;
  virtual HRESULT put_CatalogPath(BSTR text) noexcept = 0;
  // An empty title reads as the name. If the type id starts with "egdb_", the name loses its qualifiers.
  virtual HRESULT get_Title(BSTR* text) noexcept = 0;
  virtual HRESULT put_Title(BSTR text) noexcept = 0;
  virtual HRESULT get_Description(BSTR* text) noexcept = 0;
  virtual HRESULT put_Description(BSTR text) noexcept = 0;
  virtual HRESULT get_Tags(IStringArray** value) noexcept = 0;
  virtual HRESULT putref_Tags(IStringArray* value) noexcept = 0;
  virtual HRESULT get_Snippet(BSTR* text) noexcept = 0;
  virtual HRESULT put_Snippet(BSTR text) noexcept = 0;
  virtual HRESULT get_Url(BSTR* text) noexcept = 0;
  virtual HRESULT put_Url(BSTR text) noexcept = 0;
  // A date or a string. VT_EMPTY gives E_INVALIDARG.
  virtual HRESULT get_DataLastModifiedTime(VARIANT* time) noexcept = 0;
  virtual HRESULT put_DataLastModifiedTime(const VARIANT* time) noexcept = 0;
  // Both methods copy the envelope.
  virtual HRESULT get_Extent(IEnvelope** value) noexcept = 0;
  virtual HRESULT put_Extent(IEnvelope* value) noexcept = 0;
  // These two setters accept null.
  virtual HRESULT get_SpatialReference(ISpatialReference** value) noexcept = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* value) noexcept = 0;
  virtual HRESULT get_ThumbnailInfo(IThumbnailInfo** value) noexcept = 0;
  virtual HRESULT putref_ThumbnailInfo(IThumbnailInfo* value) noexcept = 0;
  virtual HRESULT get_DocumentationInfo(IDocumentationInfo** value) noexcept = 0;
  virtual HRESULT putref_DocumentationInfo(IDocumentationInfo* value) noexcept = 0;
  // The terms of use.
  virtual HRESULT get_AccessInformation(BSTR* text) noexcept = 0;
  virtual HRESULT put_AccessInformation(BSTR text) noexcept = 0;
  // The setter accepts null.
  virtual HRESULT get_ItemProperties(IPropertySet** value) noexcept = 0;
  virtual HRESULT putref_ItemProperties(IPropertySet* value) noexcept = 0;
};

struct IItemInfo2 : IItemInfo {
  static constexpr Guid iid{"9D3C440D-837E-4D7B-AB0D-60E8A4542000"};
  virtual HRESULT get_Credits(BSTR* text) noexcept = 0;
  virtual HRESULT put_Credits(BSTR text) noexcept = 0;
  virtual HRESULT get_MinScale(double* value) noexcept = 0;
  virtual HRESULT put_MinScale(double value) noexcept = 0;
  virtual HRESULT get_MaxScale(double* value) noexcept = 0;
  virtual HRESULT put_MaxScale(double value) noexcept = 0;
  // Returns the text that was loaded for the spatial reference, or else the name of the spatial reference.
  virtual HRESULT get_SpatialReferenceText(BSTR* text) noexcept = 0;
};

// An item as strings and numbers. Lists are separated by commas, which cannot be escaped, and flags are "TRUE" or
// "FALSE".
struct ItemInfoRecord {
  BString catalogPath, name, typeID, type, typeKeywords, typeInfo, title, description, tags, snippet, url;
  BString dataLastModifiedTime, dataCreationTime;  // empty unless the item holds the time as a string
  double xmin = 0, ymin = 0, xmax = 0, ymax = 0;   // all 0 without an extent
  double minScale = 0, maxScale = 0;
  BString thumbnail;         // a path or link
  BString spatialReference;  // "name; code; definition", of which only the code is read, or just a name
  BString accessInformation, credits, culture, isContainer, guid, propNames, propValues, workspaceID, physicalPath;
  BString browseDialogOnly;
  int64_t size = 0;
};

// Exchanges an item in the formats of docs/item-information.md. Reading merges into the item and does not mark it
// dirty. A malformed document changes nothing.
struct IItemInfoImpl : IUnknown {
  static constexpr Guid iid{"3C0BEE38-3036-4909-A1B5-36FD883D6346"};
  // The record's thumbnail becomes the thumbnail's URL and is not opened. Pass it to LoadThumbnail to get the picture.
  virtual HRESULT SetFromRecord(const ItemInfoRecord* record) noexcept = 0;
  // A property with a comma in its name or value is left out, which gives S_FALSE.
  virtual HRESULT GetRecord(ItemInfoRecord* record) noexcept = 0;
  // Also reads the thumbnail, but only from within the document's folder. A reference to anywhere else is kept as the
  // thumbnail's URL, and gives S_FALSE, as does a picture that cannot be read.
  virtual HRESULT LoadItemInformationFile(BSTR path) noexcept = 0;
  // Writes the thumbnail's bytes to "thumbnail/thumbnail.png" beside the document. Returns S_FALSE if the document was
  // saved but the picture was not. Each file is replaced completely or not at all.
  virtual HRESULT SaveItemInformationFile(BSTR path) noexcept = 0;
  // With VARIANT_TRUE, the thumbnail's reference becomes its URL and nothing is opened. Otherwise the reference is
  // passed to LoadThumbnail, so the text must be trusted.
  virtual HRESULT LoadItemInformationXml(BSTR text, VARIANT_BOOL keepReference) noexcept = 0;
  // A path that is not empty is written in place of the thumbnail's URL. `saveThumbnail` calls SaveThumbnail with it,
  // and ignores the result. Fails if a property holds an object that has no XML form.
  virtual HRESULT GetItemInformationXml(BSTR thumbnailPath, VARIANT_BOOL saveThumbnail, BSTR* text) noexcept = 0;
  virtual HRESULT ReadFromJSON(IJSONObject* json) noexcept = 0;  // values of the wrong type count as missing
  virtual HRESULT WriteToJSON(IJSONObject** json) noexcept = 0;
  // Takes the thumbnail's bytes from a regular file or an http or https link, up to 64 MB. A missing file gives S_OK,
  // an empty or unreadable one S_FALSE, and a failed download E_FAIL; none of them changes the item. The
  // URL becomes "thumbnail/" and the file's name, which for a download is "thumbnail.png" or "thumbnail.jpg".
  virtual HRESULT LoadThumbnail(BSTR reference) noexcept = 0;
  // Does nothing without a thumbnail. Returns S_FALSE for an empty path, and E_FAIL if there are no bytes or they
  // cannot be written.
  virtual HRESULT SaveThumbnail(BSTR path) noexcept = 0;
  // The string setters from here on give E_FAIL for a null or empty string.
  virtual HRESULT get_WorkspaceID(BSTR* text) noexcept = 0;
  virtual HRESULT put_WorkspaceID(BSTR text) noexcept = 0;
  virtual HRESULT get_IsContainer(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_IsContainer(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_TypeID(BSTR* text) noexcept = 0;
  virtual HRESULT put_TypeID(BSTR text) noexcept = 0;
  virtual HRESULT get_PhysicalPath(BSTR* text) noexcept = 0;
  virtual HRESULT put_PhysicalPath(BSTR text) noexcept = 0;
  virtual HRESULT get_BrowseDialogOnly(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_BrowseDialogOnly(VARIANT_BOOL value) noexcept = 0;
  // Such as "en-US". If there is none, the getter stores the user's. It gives E_FAIL for a null pointer.
  virtual HRESULT get_Culture(BSTR* text) noexcept = 0;
  virtual HRESULT put_Culture(BSTR text) noexcept = 0;
  virtual HRESULT get_Size(int64_t* value) noexcept = 0;
  virtual HRESULT put_Size(int64_t value) noexcept = 0;
  virtual HRESULT get_DataCreationTime(VARIANT* time) noexcept = 0;
  virtual HRESULT put_DataCreationTime(const VARIANT* time) noexcept = 0;
};

}  // namespace vorn
