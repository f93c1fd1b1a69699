// Stores and finds the attachments of one class. Each concern is an entry with its own file; see manager_entry.h.
#pragma once

#include <vorn/class_ids.h>

#include "relationships/attachments/manager/attachment_edits.h"
#include "relationships/attachments/manager/attachment_queries.h"
#include "relationships/attachments/manager/storage_admin.h"

namespace vorn {

class AttachmentManager final : public Implements<AttachmentManager, AttachmentEdits, StorageAdmin, StorageMaintenance,
                                                  AttachmentQueries, Extends<AttachmentManagerBase>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttachmentManager,
                                   .name = u"AttachmentManager",
                                   .errorSource = u"\"vorn.AttachmentManager\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};
};

}  // namespace vorn
