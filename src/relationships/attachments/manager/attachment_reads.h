// The methods of IAttachmentManager that read attachments. AttachmentEdits adds the others.
#pragma once

#include "relationships/attachments/manager/manager_entry.h"

namespace vorn {

class AttachmentReads : public AttachmentManagerEntry<AttachmentReads, IAttachmentManager> {
 public:
  HRESULT get_HasGlobalID(VARIANT_BOOL* has) noexcept override;
  HRESULT GetAttachmentsByParentIDs(ILongLongArray* parentIDs, VARIANT_BOOL infoOnly,
                                    IEnumAttachment** attachments) noexcept override;
  HRESULT GetAttachmentsByParentIDSet(IUnknown* parentIDs, VARIANT_BOOL infoOnly,
                                      IEnumAttachment** attachments) noexcept override;
  HRESULT GetAttachmentsByAttachmentIDs(ILongLongArray* ids, VARIANT_BOOL infoOnly,
                                        IEnumAttachment** attachments) noexcept override;
  HRESULT GetAttachmentsByGlobalIDs(IStringArray* globalIDs, VARIANT_BOOL infoOnly,
                                    IEnumAttachment** attachments) noexcept override;
};

}  // namespace vorn
