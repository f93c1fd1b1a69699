// Creates the attachment table and the relationship class of a class. All functions throw Failure.
#pragma once

#include "core/relationships/attachment_fields.h"
#include "relationships/attachments/manager/attachment_storage.h"

namespace vorn {

struct AttachmentField {
  const char16_t* name;
  vornFieldType type;
  int32_t length = 0;
  bool isNullable = false;

  Ref<IFieldEdit> create() const;
};

inline constexpr AttachmentField kOptionalAttachmentFields[] = {
    {.name = c_fnAttachmentTableKeywords, .type = vornFieldTypeString, .length = 2048, .isNullable = true},
    {.name = c_fnAttachmentTableExifInfo, .type = vornFieldTypeString, .length = INT32_MAX, .isNullable = true},
};

bool hasAttachmentStorage(IUnknown& objectClass);
// Takes the result of UserIsOwner. Throws error::NotOwner for S_FALSE.
void requireOwnership(HRESULT userIsOwner);

// Returns null if the class already has storage. After a failure nothing has been created.
std::shared_ptr<AttachmentStorage> createAttachmentStorage(ITable& owner);

}  // namespace vorn
