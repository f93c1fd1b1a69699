// Metadata documents: XML documents that are read and written by path (CLSID_XmlPropertySet).
//
// A path is an XPath expression below the root element, such as "idinfo/citation/title" or
// "eainfo/detailed[0]/attr[attrlabl = 'Height']". Unlike in XPath, numeric positions count from 0. Methods that read
// take a path that starts with "/" from the top of the document. Methods that write or delete always put the root's
// name and "/" in front, so for them "/title" is every title at any depth.
//
// The object also implements IPropertySet, where a name is a path and a value is an array with the values of all
// matches. A new object has no document, and most methods return E_UNEXPECTED until IPersistStreamInit::InitNew or
// Load, CreateDocument, LoadFromText or IClone::Assign gives it one.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// What an element holds. It is recorded in the element's attribute "VornPropertyType".
enum vornXmlPropertyType : int32_t {
  vornXmlText = 0,
  // The bytes of a file. Written from a path, and read as the path of a new temporary file, which the caller deletes.
  vornXmlBinaryEnclosure = 1,
  vornXmlLink = 2,           // only marks the element, and reads as VT_EMPTY
  vornXmlPicture = 3,        // written and read as an IPicture
  vornXmlImage = 4,          // like vornXmlBinaryEnclosure, but may also be written from an IStream
  vornXmlPictureStream = 5,  // the bytes of an image file, written and read as an IStream
};

enum vornXmlWriteMode : int32_t {
  vornXmlAddOrReplace = 0,      // writes every match, and creates the path if there is none
  vornXmlAddIfAbsent = 1,       // S_FALSE if there is a match
  vornXmlReplaceIfPresent = 2,  // S_FALSE if there is no match
  vornXmlAddDuplicate = 3,      // adds a new last element below every match of the path's parent
};

struct IXmlPropertySet : IUnknown {
  static constexpr Guid iid{"121BD4BC-2508-11D3-A641-0008C7D3AE50"};
  // Counts the matches; S_FALSE if there is none. A match counts once for each child up to its first child element,
  // so one that starts with text or a comment before other children counts more than once.
  virtual HRESULT CountX(BSTR path, int32_t* count) noexcept = 0;
  // Returns the paths and values of the elements whose attribute has this value, or any value if `value` is empty, as
  // two arrays of VARIANT. With `pathOnly`, embedded files get their temporary paths but are not written.
  virtual HRESULT GetXAttr(BSTR attribute, BSTR value, VARIANT_BOOL pathOnly, VARIANT* names,
                           VARIANT* values) noexcept = 0;
  // Writes a value; `type` is a vornXmlPropertyType and `mode` a vornXmlWriteMode. Numbers and dates get the same form
  // in every language: see IRowBuffer::put_Value. Synchronizers pass `markSync`: the elements that they create get the
  // attribute Sync="TRUE", and they overwrite only elements that still have it. Any other write removes the attribute,
  // so what a person wrote is kept. Predicates are dropped from the steps that are created. If the path then still has
  // no match, the result is E_FAIL. A failure leaves no new elements. A prefix is part of the name and not checked: if
  // it is new, declare it as well, for example with SetAttribute(".", "xmlns:gmd").
  virtual HRESULT SetPropertyX(BSTR path, const VARIANT* value, int32_t type, int32_t mode,
                               VARIANT_BOOL markSync) noexcept = 0;
  // Deletes every match; S_FALSE if there is none.
  virtual HRESULT DeletePropertyX(BSTR path) noexcept = 0;
  // Deletes the elements that GetXAttr finds, or their parents.
  virtual HRESULT DeletePropertyXAttr(BSTR attribute, BSTR value, VARIANT_BOOL removeParent) noexcept = 0;
  // Returns the first value as a string, or S_FALSE and null if there is no match.
  virtual HRESULT SimpleGetProperty(BSTR path, BSTR* text) noexcept = 0;
  // Writes `prefix`, which may be null, and the output of an XSLT style sheet to the file that `fileName` holds on
  // entry. The style sheet is a path or a file URL. It can read the files in and below its own folder; it cannot write
  // files or use the network. With a null style sheet, or a root named "html", the document itself is written; in the
  // second case `fileName` gets the extension ".htm". With `narrow`, the file is ASCII, with character references for
  // the other characters. Otherwise a prefix makes the whole file UTF-16LE; start it with U+FEFF to get a byte order
  // mark.
  virtual HRESULT TransformToHtml(BSTR styleSheet, BSTR prefix, VARIANT_BOOL narrow, BSTR* fileName) noexcept = 0;
  // Creating a document sets this flag, and editing does not. IPersistStream::IsDirty reports edits.
  virtual HRESULT get_IsDirty(VARIANT_BOOL* isDirty) noexcept = 0;
  // Like SetPropertyX, but sets an attribute of the elements and ignores the Sync attribute.
  virtual HRESULT SetAttribute(BSTR path, BSTR attribute, const VARIANT* value, int32_t mode) noexcept = 0;
  // Moves every embedded picture into a new file, and replaces its element by an "img" element that links to the file.
  // The files are named after `basePath`, with a number; if that is empty, they are temporary files. A file name in the
  // document decides only which usual extension of pictures a file gets. Returns the paths as an array of VARIANT, or
  // S_FALSE if there is no picture.
  virtual HRESULT SaveAttachments(BSTR basePath, VARIANT* paths) noexcept = 0;
  // Gives a loaded document the XML declaration and the creation stamps of a new one.
  virtual HRESULT InitExisting() noexcept = 0;
};

struct IXmlPropertySet2 : IXmlPropertySet {
  static constexpr Guid iid{"01700025-EF62-47E3-BD1E-7A47D0696541"};
  // Replaces the document by one that has only the XML declaration and an empty root.
  virtual HRESULT CreateDocument(BSTR rootName) noexcept = 0;
  // Deletes all comments from the document, then returns the XML of the document (empty path), of the root ("/") or of
  // the path's match. S_FALSE unless there is exactly one match.
  virtual HRESULT RemoveComments(BSTR path, BSTR* xml) noexcept = 0;
  // Returns error::XmlNotParsed, and keeps the current document, if the XML is malformed or declares entities. A
  // document type is kept, but nothing that it refers to is loaded.
  virtual HRESULT LoadFromText(BSTR xml) noexcept = 0;
  // Like DeletePropertyXAttr, but only among the matches of the path.
  virtual HRESULT DeleteAttributeMatch(BSTR path, BSTR attribute, BSTR value, VARIANT_BOOL removeParent) noexcept = 0;
  // Returns an array with the attribute of each match: VT_BSTR, or VT_NULL where it is absent. S_FALSE for no match.
  virtual HRESULT GetAttributeValues(BSTR path, BSTR attribute, VARIANT* values) noexcept = 0;
  // While this flag is set, writes with `markSync` also overwrite what a person wrote.
  virtual HRESULT put_SyncFlag(VARIANT_BOOL overwriteAll) noexcept = 0;
  virtual HRESULT get_SyncFlag(VARIANT_BOOL* overwriteAll) noexcept = 0;
};

// Walks and edits the nodes of a metadata document. A node is an opaque object that only these methods accept; any
// other object gives E_FAIL. A node stays valid while it is held, even after it is removed from the document. The
// children of a node include text and comments, and those of the document include the XML declaration.
struct IXmlPropertySetImpl : IUnknown {
  static constexpr Guid iid{"1E53DEAB-1808-4E27-9B6F-34BB746302D0"};
  // These three select from `context`, or from the document if it is null. The first two put the root's name in front
  // of a relative path, and return S_FALSE for an invalid one. No such node gives null and S_FALSE.
  virtual HRESULT CountNodes(IUnknown* context, BSTR path, int32_t* count) noexcept = 0;
  virtual HRESULT GetNodeAt(IUnknown* context, BSTR path, int32_t index, IUnknown** node) noexcept = 0;
  virtual HRESULT SelectSingleNode(IUnknown* context, BSTR expression, IUnknown** node) noexcept = 0;
  virtual HRESULT get_Document(IUnknown** document) noexcept = 0;    // null if there is none
  virtual HRESULT GetNode(BSTR path, IUnknown** node) noexcept = 0;  // S_FALSE unless there is exactly one match
  virtual HRESULT GetNodeName(IUnknown* node, BSTR* name) noexcept = 0;
  virtual HRESULT GetChildCount(IUnknown* node, int32_t* count) noexcept = 0;
  // Returns null if there is no such child: with S_OK if the node has no children at all, otherwise with S_FALSE.
  virtual HRESULT GetChild(IUnknown* node, int32_t index, IUnknown** child) noexcept = 0;
  virtual HRESULT GetChildByName(IUnknown* node, BSTR name, IUnknown** child) noexcept = 0;  // ignores case
  virtual HRESULT GetParent(IUnknown* node, IUnknown** parent) noexcept = 0;
  // These three read and write an element according to its vornXmlPropertyType.
  virtual HRESULT GetNodeValue(IUnknown* node, VARIANT* value) noexcept = 0;
  virtual HRESULT GetNodeText(IUnknown* node, BSTR* text) noexcept = 0;
  virtual HRESULT SetNodeValue(IUnknown* node, const VARIANT* value) noexcept = 0;
  // Inserts an element before the child at `index`, or appends it if there is no such child.
  virtual HRESULT CreateChild(IUnknown* parent, BSTR name, int32_t index, IUnknown** child) noexcept = 0;
  // Gives a child another index. Does nothing, and returns null, if `to` is -1, beyond the last child or `from`.
  virtual HRESULT MoveChild(IUnknown* parent, int32_t from, int32_t to, IUnknown** moved) noexcept = 0;
  virtual HRESULT MoveNode(IUnknown* node, int32_t offset, IUnknown** moved) noexcept = 0;
  virtual HRESULT RemoveChild(IUnknown* parent, int32_t index) noexcept = 0;
  virtual HRESULT RemoveNode(IUnknown* node) noexcept = 0;
  virtual HRESULT RemoveAllChildren(IUnknown* node) noexcept = 0;
  virtual HRESULT GetAttribute(IUnknown* node, BSTR name, VARIANT* value) noexcept = 0;  // VT_NULL if absent
  virtual HRESULT GetAttributeText(IUnknown* node, BSTR name, BSTR* text) noexcept = 0;  // empty if absent
  virtual HRESULT SetAttribute(IUnknown* node, BSTR name, const VARIANT* value) noexcept = 0;
  virtual HRESULT RemoveAttribute(IUnknown* node, BSTR name) noexcept = 0;
  virtual HRESULT GetPropertyType(IUnknown* node, int32_t* type) noexcept = 0;
  virtual HRESULT SetPropertyType(IUnknown* node, int32_t type) noexcept = 0;
  // Returns the attribute of the first match, or S_FALSE and null if there is no match.
  virtual HRESULT SimpleGetAttribute(BSTR path, BSTR name, BSTR* text) noexcept = 0;
  // Inserts the instruction before the root, unless the document has one with this target.
  virtual HRESULT AddProcessingInstruction(BSTR target, BSTR data) noexcept = 0;
  // The methods that return an index give -1 if there is no such child. Names and values are compared ignoring case.
  virtual HRESULT IndexOfChild(IUnknown* parent, IUnknown* child, int32_t* index) noexcept = 0;
  virtual HRESULT IndexInParent(IUnknown* node, int32_t* index) noexcept = 0;
  virtual HRESULT GetChildByAttribute(IUnknown* parent, BSTR attribute, BSTR value, IUnknown** child) noexcept = 0;
  virtual HRESULT FindChildByAttribute(IUnknown* parent, BSTR attribute, BSTR value, int32_t* index) noexcept = 0;
  virtual HRESULT FindChildByName(IUnknown* parent, BSTR name, int32_t* index) noexcept = 0;
  virtual HRESULT GetRootNode(IUnknown** root) noexcept = 0;
  // Moves a node, which may belong to another document. A null `reference` appends it. `inserted` may be null.
  virtual HRESULT InsertBefore(IUnknown* newChild, IUnknown* parent, IUnknown* reference,
                               IUnknown** inserted) noexcept = 0;
  virtual HRESULT get_RootName(BSTR* name) noexcept = 0;
  virtual HRESULT get_ReservedFlag(VARIANT_BOOL* reserved) noexcept = 0;
  virtual HRESULT get_ReservedText(BSTR* reserved) noexcept = 0;
  virtual HRESULT put_IsDirty(VARIANT_BOOL isDirty) noexcept = 0;
};

// Edits the metadata of an object that implements IMetadata (CLSID_XmlPropertySetEdit). The changes are stamped with
// the date and stored when another object is set, or when this one is released. The release cannot report a failure.
struct IXmlPropertySetEdit : IUnknown {
  static constexpr Guid iid{"B2676165-2396-11D3-A63E-0008C7D3AE50"};
  // Returns E_FAIL if the object has no XML metadata. If edits to the previous object cannot be stored, returns that
  // failure and keeps both that object and the edits.
  virtual HRESULT putref_Object(IUnknown* object) noexcept = 0;
  // Both return E_FAIL without an object. See IPropertySet::GetProperty and IXmlPropertySet::SetPropertyX.
  virtual HRESULT GetProperty(BSTR path, VARIANT* value) noexcept = 0;
  virtual HRESULT SetProperty(BSTR path, const VARIANT* value, int32_t type, int32_t mode) noexcept = 0;
};

struct IUID;

// Writes facts about a dataset into its metadata. Synchronizers are the classes of CATID_MetadataSynchronizers;
// metadata_sync.h shows how to add one. CLSID_MetadataSynchronizer implements this interface too, and passes each fact
// on to all enabled synchronizers.
struct IMetadataSynchronizer : IUnknown {
  static constexpr Guid iid{"6A07CA46-9575-4CFC-A0D4-F2C8F9D30569"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_ClassID(IUID** classId) noexcept = 0;
  // `name` identifies the fact, such as "MetadataDate". A synchronizer ignores the facts that it does not know.
  virtual HRESULT Update(IXmlPropertySet* document, BSTR name, const VARIANT* value) noexcept = 0;
};

}  // namespace vorn
