// The queries that the web services run on attachments.
#pragma once

#include "relationships/attachments/manager/manager_entry.h"

namespace vorn {

class AttachmentQueries : public AttachmentManagerEntry<AttachmentQueries, IAttachmentManagerImpl> {
 public:
  HRESULT QueryAttachments(IFIDSet* parentIDs, IStringArray* parentGlobalIDs, BSTR parentWhere, BSTR attachmentWhere,
                           IStringArray* contentTypes, BSTR sizeRange, BSTR keywords, BSTR globalIDs,
                           int32_t resultOffset, int32_t resultRecordCount, int32_t maxRecordCount,
                           IAttachmentInfoArray** infos) noexcept override;
  HRESULT get_FieldRoleMap(IIntegerMap** fieldRoles) noexcept override;
  HRESULT SelectAttachmentsOfParents(IFIDSet* parentIDs, ISelectionSet** selection) noexcept override;
  HRESULT GetFieldOfRole(AttachmentFieldRole role, IField** field) noexcept override;
};

}  // namespace vorn
