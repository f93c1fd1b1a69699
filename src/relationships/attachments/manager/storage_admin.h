// The entries that open, create, upgrade and remove the attachment storage of a class.
#pragma once

#include "relationships/attachments/manager/manager_entry.h"

namespace vorn {

class StorageAdmin : public AttachmentManagerEntry<StorageAdmin, IAttachmentStorageAdmin> {
 public:
  HRESULT OpenAttachmentStorage(IUnknown* owningClass) noexcept override;
  HRESULT HasAttachments(IUnknown* owningClass, VARIANT_BOOL* has) noexcept override;
  HRESULT DeleteAttachmentStorage(IUnknown* owningClass) noexcept override;
  HRESULT CreateAttachmentStorage(IUnknown* owningClass) noexcept override;
  HRESULT get_ContentTypeFieldIndex(int32_t* out) noexcept override { return indexOf(vornAttachmentContentType, out); }
  HRESULT get_NameFieldIndex(int32_t* out) noexcept override { return indexOf(vornAttachmentName, out); }
  HRESULT get_DataFieldIndex(int32_t* out) noexcept override { return indexOf(vornAttachmentData, out); }
  HRESULT get_ParentKeyFieldIndex(int32_t* out) noexcept override;
  HRESULT get_AttachmentIDFieldIndex(int32_t* out) noexcept override { return indexOf(vornAttachmentID, out); }
  HRESULT get_GlobalIDFieldIndex(int32_t* out) noexcept override { return indexOf(vornAttachmentGlobalID, out); }
  HRESULT get_SizeFieldIndex(int32_t* out) noexcept override { return indexOf(vornAttachmentSize, out); }
  HRESULT get_ParentKeyIsGlobalID(VARIANT_BOOL* is) noexcept override;
  HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept override;

 private:
  HRESULT indexOf(AttachmentFieldRole role, int32_t* index) noexcept;
};

class StorageMaintenance : public AttachmentManagerEntry<StorageMaintenance, IAttachmentStorageAdminImpl> {
 public:
  HRESULT RemoveAttachmentStorage(IUnknown* owningClass, VARIANT_BOOL keepTable) noexcept override;
  HRESULT AddKeywordsAndExifInfoFields() noexcept override;
  HRESULT RemoveKeywordsAndExifInfoFields() noexcept override;
  HRESULT ResetAttachmentTableSetting() noexcept override;

 private:
  // Runs `change` on the attachment table as one atomic change, under the table's exclusive schema lock.
  template <class Change>
  HRESULT changeFields(Change change) noexcept;
};

}  // namespace vorn
