// Attachments are files that belong to rows. Each is stored as one row of its class's attachment table, and the row
// that it belongs to is its parent. This header declares the objects that hold an attachment in memory.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IByteBufferStream;
struct IIntegerMap;
struct IJSONObject;
struct IJSONWriter;
struct IRow;
struct IRowBuffer;
struct ITable;

// Identifies a value of an attachment, and the field of the attachment table that stores it. The comments give the
// type that GetValue returns. SetValue also accepts narrower integers.
//
// A field-role map is an IIntegerMap from roles to field indexes, with -1 for an absent field. It has an entry for
// only one of the two parent roles, depending on how the table refers to parents.
enum AttachmentFieldRole : int32_t {
  vornAttachmentName = 0,            // VT_BSTR
  vornAttachmentData = 1,            // VT_UNKNOWN, an IByteBufferStream
  vornAttachmentContentType = 2,     // VT_BSTR
  vornAttachmentParentID = 3,        // VT_I8
  vornAttachmentParentGlobalID = 4,  // VT_BSTR
  vornAttachmentID = 5,              // VT_I8, the ObjectID of the attachment's own row
  vornAttachmentGlobalID = 6,        // VT_BSTR, the GlobalID of the attachment's own row
  vornAttachmentSize = 7,            // VT_I4, in bytes
  vornAttachmentKeywords = 8,        // VT_BSTR
  vornAttachmentExifInfo = 9,        // VT_BSTR
};

// How an attachment's bytes reach the receiver of a document.
enum vornTransportType : int32_t {
  vornTransportTypeEmbedded = 1,  // inside the document
  vornTransportTypeUrl = 2,       // in a file, whose URL is in the document
};

// One attachment with its bytes. The ids of a new object are -1.
struct IAttachment : IUnknown {
  static constexpr Guid iid{"475E3D30-5478-46C2-9547-09AA7076DCE6"};
  virtual HRESULT get_AttachmentID(int64_t* id) noexcept = 0;
  // Fails with error::NoGlobalIdField if the attachment has no GlobalID.
  virtual HRESULT get_GlobalID(BSTR* globalId) noexcept = 0;
  // If the attachment refers to its parent by GlobalID, each call searches the owning class. Returns -1 if there is
  // no such parent.
  virtual HRESULT get_ParentID(int64_t* id) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_ContentType(BSTR contentType) noexcept = 0;
  virtual HRESULT get_ContentType(BSTR* contentType) noexcept = 0;
  // The stored size. It is known even if the bytes were not read, and putref_Data does not change it.
  virtual HRESULT get_Size(int32_t* size) noexcept = 0;
  virtual HRESULT putref_Data(IByteBufferStream* data) noexcept = 0;
  virtual HRESULT get_Data(IByteBufferStream** data) noexcept = 0;  // null if there is none
  virtual HRESULT get_ParentGlobalID(BSTR* globalId) noexcept = 0;
  // Behaves like the role's getter. An unknown role gives E_INVALIDARG. After a failure `value` is unchanged.
  virtual HRESULT GetValue(AttachmentFieldRole role, VARIANT* value) noexcept = 0;
};

// The side of an attachment that the attachment manager and the web services use.
struct IAttachmentImpl : IUnknown {
  static constexpr Guid iid{"582D7710-4531-4D49-8F8F-C2A98D020262"};
  // Replaces all values with those of a row of the attachment table. A row without a content type, name, ObjectID or
  // parent key gives E_UNEXPECTED and leaves the attachment empty. The attachment keeps a reference to `owningClass`,
  // the table of the parents, which may be null.
  virtual HRESULT InitFromRow(IRow* row, IIntegerMap* fieldRoles, VARIANT_BOOL parentKeyIsGlobalID,
                              ITable* owningClass) noexcept = 0;
  virtual HRESULT put_AttachmentID(int64_t id) noexcept = 0;
  virtual HRESULT put_ParentID(int64_t id) noexcept = 0;
  virtual HRESULT put_Size(int32_t size) noexcept = 0;
  // Writes one unnamed JSON object. Embedded bytes are written in Base64. With vornTransportTypeUrl they are saved to
  // `filePath`, and `url` is written; both must be given. Any other transport type omits the bytes. An attachment
  // whose bytes are needed but absent gives E_POINTER. After a failure the object may be left open.
  virtual HRESULT ToJSON(vornTransportType transportType, BSTR filePath, BSTR url, BSTR parentGlobalIDFallback,
                         IJSONWriter* writer) noexcept = 0;
  // Copies a JSON object into a row of the attachment table; the attachment itself is not changed. "globalId" is
  // always required, and with `requireAll` so are the parent, content type, name and bytes: E_UNEXPECTED otherwise.
  // If the object has an "uploadId", the call takes ownership of *uploadedBytes, sets it to null, and ignores "data".
  // After a failure the row may be partly written.
  virtual HRESULT FromJSON(IJSONObject* json, VARIANT_BOOL requireAll, SAFEARRAY** uploadedBytes,
                           int64_t parentObjectID, IIntegerMap* fieldRoles, VARIANT_BOOL parentKeyIsGlobalID,
                           IRowBuffer* row) noexcept = 0;
  virtual HRESULT put_ParentGlobalID(BSTR globalId) noexcept = 0;
  virtual HRESULT put_GlobalID(BSTR globalId) noexcept = 0;
  // An unknown role or a value of the wrong type gives E_INVALIDARG.
  virtual HRESULT SetValue(AttachmentFieldRole role, const VARIANT* value) noexcept = 0;
};

// Describes an attachment without its bytes. Keywords and Exif information are saved in XML but not in streams.
struct IAttachmentInfo : IUnknown {
  static constexpr Guid iid{"74060067-8955-44DA-8653-C18F388893CE"};
  virtual HRESULT get_AttachmentID(int64_t* id) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_ParentID(int64_t* id) noexcept = 0;
  virtual HRESULT put_ParentID(int64_t id) noexcept = 0;
  virtual HRESULT get_ContentType(BSTR* contentType) noexcept = 0;
  virtual HRESULT put_ContentType(BSTR contentType) noexcept = 0;
  virtual HRESULT get_Size(int32_t* size) noexcept = 0;
  virtual HRESULT get_HasParentGlobalID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_GlobalID(BSTR* globalId) noexcept = 0;  // empty if there is none
  virtual HRESULT put_GlobalID(BSTR globalId) noexcept = 0;
  virtual HRESULT get_ParentGlobalID(BSTR* globalId) noexcept = 0;
  virtual HRESULT put_ParentGlobalID(BSTR globalId) noexcept = 0;
  // Both give E_INVALIDARG for the data and for an unknown role. SetValue also refuses the attachment id, the size,
  // and a value of the wrong type.
  virtual HRESULT SetValue(AttachmentFieldRole role, const VARIANT* value) noexcept = 0;
  virtual HRESULT GetValue(AttachmentFieldRole role, VARIANT* value) noexcept = 0;
};

struct IAttachmentInfoImpl : IUnknown {
  static constexpr Guid iid{"5BFA0105-DFD2-443D-8FBC-E29F749743A0"};
  // Replaces all values with the attachment's. This calls get_ParentID, and fails if the search for the parent does.
  virtual HRESULT InitFromAttachment(IAttachment* attachment) noexcept = 0;
};

// Carries an attachment's description with its bytes, or with the URL of a file that holds them.
struct IAttachmentData : IUnknown {
  static constexpr Guid iid{"289E0BC8-26F4-4391-8A4B-87D6E133DFF4"};
  // Both copy the array of bytes. Null means that there are none.
  virtual HRESULT get_Data(SAFEARRAY** bytes) noexcept = 0;
  virtual HRESULT put_Data(SAFEARRAY* bytes) noexcept = 0;
  virtual HRESULT get_AttachmentInfo(IAttachmentInfo** info) noexcept = 0;  // null if there is none
  virtual HRESULT putref_AttachmentInfo(IAttachmentInfo* info) noexcept = 0;
  virtual HRESULT get_URL(BSTR* url) noexcept = 0;
  virtual HRESULT put_URL(BSTR url) noexcept = 0;
  virtual HRESULT get_TransportType(vornTransportType* type) noexcept = 0;
  virtual HRESULT put_TransportType(vornTransportType type) noexcept = 0;
};

// Both methods replace all values. For an attachment without bytes they copy the description and return S_FALSE.
struct IAttachmentDataImpl : IUnknown {
  static constexpr Guid iid{"D91F4E20-AC0B-4FF7-82AF-75643C804E62"};
  virtual HRESULT InitFromAttachment(IAttachment* attachment) noexcept = 0;
  // With vornTransportTypeUrl, the bytes are saved to a file instead of being kept; a failed write gives E_FAIL. The
  // file is `filePath` with the extension of the content type or, failing that, of the attachment's name. The URL is
  // `urlPrefix` followed by the file's name, or the file's whole path if the prefix is empty.
  virtual HRESULT InitFromAttachmentToFile(IAttachment* attachment, vornTransportType transportType, BSTR filePath,
                                           BSTR urlPrefix) noexcept = 0;
};

}  // namespace vorn
