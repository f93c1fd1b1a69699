// The attachment manager (CLSID_AttachmentManager) stores and finds the attachments of one class, the owning class.
//
//   admin->CreateAttachmentStorage(trees);   // once; afterwards OpenAttachmentStorage
//   manager->AddAttachment(treeId, photo, &id);
//
// The storage is an attachment table and a composite relationship class from the owning class to that table, so
// deleting a row also deletes its attachments.
#pragma once

#include <vorn/attachments.h>

namespace vorn {

struct IAttachmentInfoArray;
struct IField;
struct IFIDSet;
struct ILongLongArray;  // CLSID_LongLongArray (long_long_array.h)
struct IRelationshipClass;
struct ISelectionSet;
struct IStringArray;

namespace error {
// The workspace cannot store attachments. The code has no message.
inline constexpr HRESULT AttachmentsNotSupported = static_cast<HRESULT>(0x80040366);
}  // namespace error

struct IEnumAttachment : IUnknown {
  static constexpr Guid iid{"034AA24A-5FC6-476F-8CA2-8374733D71C5"};
  virtual HRESULT Reset() noexcept = 0;
  // Returns S_FALSE at the end. Only the first attachments, about 16 MB of data, are read before the first call. Each
  // of the others is read when its turn comes. If it was deleted before, the result is error::RowNotFound, and the next
  // call continues after it. So delete attachments only after reading them.
  virtual HRESULT Next(IAttachment** attachment) noexcept = 0;
};

// Methods give E_UNEXPECTED until the storage is opened or created. A method that changes attachments either succeeds
// completely or changes nothing. With `infoOnly`, the bytes are not read and the attachments have no data. Lists skip
// ids that do not exist. Using GlobalIDs on a table that has none gives error::NoGlobalIdField.
struct IAttachmentManager : IUnknown {
  static constexpr Guid iid{"52067577-796D-421A-8502-8F10D4EBD1FE"};
  // Content type, name and data are required, and the name must be usable as a file name: E_INVALIDARG otherwise.
  // `attachment` is not changed. `newID` may be null. An unknown parent gives error::RowNotFound. If attachments refer
  // to their parents by ObjectID, those above 2^31 give error::ValueTypeMismatch.
  virtual HRESULT AddAttachment(int64_t parentID, IAttachment* attachment, int64_t* newID) noexcept = 0;
  virtual HRESULT GetAttachmentsByParentIDs(ILongLongArray* parentIDs, VARIANT_BOOL infoOnly,
                                            IEnumAttachment** attachments) noexcept = 0;
  virtual HRESULT GetAttachmentsByAttachmentIDs(ILongLongArray* ids, VARIANT_BOOL infoOnly,
                                                IEnumAttachment** attachments) noexcept = 0;
  // Overwrites the stored attachment that has the same id. An empty string clears its field, but without data the
  // stored bytes are kept. Returns S_FALSE if there is no content type, name or data. An unknown id or a different
  // parent gives E_INVALIDARG.
  virtual HRESULT UpdateAttachment(IAttachment* attachment) noexcept = 0;
  virtual HRESULT DeleteAttachment(int64_t id) noexcept = 0;                  // error::RowNotFound
  virtual HRESULT DeleteAttachmentsForObject(int64_t parentID) noexcept = 0;  // error::RowNotFound
  // Whether the attachment table has a GlobalID field. False until the storage is opened.
  virtual HRESULT get_HasGlobalID(VARIANT_BOOL* has) noexcept = 0;
  // Like AddAttachment, but an unknown parent gives E_FAIL.
  virtual HRESULT AddAttachmentByGlobalID(BSTR parentGlobalID, IAttachment* attachment, int64_t* newID) noexcept = 0;
  // `parentIDs` must implement IFIDSet (E_INVALIDARG).
  virtual HRESULT GetAttachmentsByParentIDSet(IUnknown* parentIDs, VARIANT_BOOL infoOnly,
                                              IEnumAttachment** attachments) noexcept = 0;
  // Takes the GlobalIDs of the attachments, not those of their parents.
  virtual HRESULT GetAttachmentsByGlobalIDs(IStringArray* globalIDs, VARIANT_BOOL infoOnly,
                                            IEnumAttachment** attachments) noexcept = 0;
  virtual HRESULT DeleteAttachmentByGlobalID(BSTR globalID) noexcept = 0;                  // error::RowNotFound
  virtual HRESULT DeleteAttachmentsForObjectByGlobalID(BSTR parentGlobalID) noexcept = 0;  // error::RowNotFound
  // The same as DeleteAttachment: `parentID` is ignored.
  virtual HRESULT DeleteAttachmentOfObject(int64_t parentID, int64_t id) noexcept = 0;
};

// Finds, creates and deletes the storage. The manager keeps a reference to the owning class.
struct IAttachmentStorageAdmin : IUnknown {
  static constexpr Guid iid{"912D2FA1-E8AC-4A19-8D79-6EEAB3D29E30"};
  // Opens the first relationship class from the class whose destination has the fields of an attachment table, whoever
  // created it. Gives E_INVALIDARG if there is none. After a failure the manager is closed.
  virtual HRESULT OpenAttachmentStorage(IUnknown* owningClass) noexcept = 0;
  virtual HRESULT HasAttachments(IUnknown* owningClass, VARIANT_BOOL* has) noexcept = 0;
  // Deletes all attachments with their table, and closes the manager. The storage of this class must be open:
  // E_UNEXPECTED if none is, and E_INVALIDARG if another is. Returns S_FALSE if the class has no storage.
  virtual HRESULT DeleteAttachmentStorage(IUnknown* owningClass) noexcept = 0;
  // Creates and opens the table NAME__ATTACH and the relationship class NAME__ATTACHREL, with shorter names if the
  // table's is taken or invalid. If the class has a GlobalID field, attachments refer to their parents by GlobalID and
  // have one themselves. A failure creates nothing. If the class already has storage, the result is S_FALSE and the
  // manager is closed.
  virtual HRESULT CreateAttachmentStorage(IUnknown* owningClass) noexcept = 0;
  // Indexes in the attachment table. They are -1 for an absent field, and while the manager is closed.
  virtual HRESULT get_ContentTypeFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_NameFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_DataFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_ParentKeyFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_AttachmentIDFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_GlobalIDFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_SizeFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_ParentKeyIsGlobalID(VARIANT_BOOL* is) noexcept = 0;
  virtual HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept = 0;  // E_UNEXPECTED if closed
};

struct IAttachmentStorageAdminImpl : IUnknown {
  static constexpr Guid iid{"1693F335-B000-4E70-ADC0-2E0B30E4F443"};
  // Like DeleteAttachmentStorage. With `keepTable`, the attachment table remains as an ordinary table.
  virtual HRESULT RemoveAttachmentStorage(IUnknown* owningClass, VARIANT_BOOL keepTable) noexcept = 0;
  // Both may be repeated, and change both fields or neither. They need the exclusive schema lock of the attachment
  // table (error::LockRefused), and give E_POINTER while the manager is closed.
  virtual HRESULT AddKeywordsAndExifInfoFields() noexcept = 0;
  virtual HRESULT RemoveKeywordsAndExifInfoFields() noexcept = 0;
  // Does nothing unless the attachment table implements IAttachmentTableSetting.
  virtual HRESULT ResetAttachmentTableSetting() noexcept = 0;
};

// The side of the manager that the web services use.
struct IAttachmentManagerImpl : IUnknown {
  static constexpr Guid iid{"CB46951D-036D-44E0-BE86-56559074406D"};
  // Returns one page of the attachments that meet all conditions, ordered by parent id and then by attachment id. An
  // empty list or string is no condition, but the lists must not be null (E_INVALIDARG). Fails with E_ABORT if the
  // search takes more than about five seconds, which a far page among a million attachments can do.
  //   parentIDs, parentGlobalIDs    The parent must be in each of these lists.
  //   parentWhere, attachmentWhere  Where clauses for the owning class and for the attachment table.
  //   contentTypes                  The attachment's content type must equal one of them. There are no wildcards.
  //   sizeRange                     "least" or "least,most", in bytes and inclusive. Anything else gives E_INVALIDARG.
  //   keywords                      Separated by commas. One of them must be a substring of the attachment's keywords,
  //                                 ignoring case. Gives error::FieldNotFound if the table has no keywords field.
  //   globalIDs                     The GlobalIDs of attachments, separated by commas.
  //   resultOffset                  The number of attachments to skip.
  //   resultRecordCount             The size of the page. It is maxRecordCount if it is below 1 or above that.
  virtual HRESULT QueryAttachments(IFIDSet* parentIDs, IStringArray* parentGlobalIDs, BSTR parentWhere,
                                   BSTR attachmentWhere, IStringArray* contentTypes, BSTR sizeRange, BSTR keywords,
                                   BSTR globalIDs, int32_t resultOffset, int32_t resultRecordCount,
                                   int32_t maxRecordCount, IAttachmentInfoArray** infos) noexcept = 0;
  // Returns the manager's own map; see AttachmentFieldRole. Do not modify it.
  virtual HRESULT get_FieldRoleMap(IIntegerMap** fieldRoles) noexcept = 0;
  // Returns a selection of rows of the attachment table.
  virtual HRESULT SelectAttachmentsOfParents(IFIDSet* parentIDs, ISelectionSet** selection) noexcept = 0;
  // Gives error::FieldNotFound if the attachment table has no field for the role.
  virtual HRESULT GetFieldOfRole(AttachmentFieldRole role, IField** field) noexcept = 0;
};

}  // namespace vorn
