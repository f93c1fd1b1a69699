// The methods of IAttachmentManager that add, update and delete attachments.
#pragma once

#include <vorn/file_name_validator.h>

#include "relationships/attachments/manager/attachment_reads.h"

namespace vorn {

class AttachmentEdits : public EntryOf<AttachmentManager, AttachmentEdits, IAttachmentManager, AttachmentReads> {
 public:
  HRESULT AddAttachment(int64_t parentID, IAttachment* attachment, int64_t* newID) noexcept override;
  HRESULT AddAttachmentByGlobalID(BSTR parentGlobalID, IAttachment* attachment, int64_t* newID) noexcept override;
  HRESULT UpdateAttachment(IAttachment* attachment) noexcept override;
  HRESULT DeleteAttachment(int64_t id) noexcept override;
  HRESULT DeleteAttachmentOfObject(int64_t, int64_t id) noexcept override { return DeleteAttachment(id); }
  HRESULT DeleteAttachmentByGlobalID(BSTR globalID) noexcept override;
  HRESULT DeleteAttachmentsForObject(int64_t parentID) noexcept override;
  HRESULT DeleteAttachmentsForObjectByGlobalID(BSTR parentGlobalID) noexcept override;

 private:
  // `findParent` returns a row of the owning class. If the attachment's row cannot be written, `rowFailure` replaces
  // the table's own message, unless it is null.
  template <class FindParent>
  HRESULT add(IAttachment* attachment, int64_t* newID, const char16_t* rowFailure, FindParent findParent) noexcept;
  // Throws E_INVALIDARG unless the attachment's name is usable as a file name.
  void requireAcceptableName(IAttachment& attachment);
  HRESULT deleteAllOf(const AttachmentStorage& storage, IRow& parent);

  // Created on first use. A validator for the whole process would keep its library from being unloaded.
  Ref<IFileNameValidator> validator_;
};

}  // namespace vorn
