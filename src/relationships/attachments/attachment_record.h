// The values that Attachment and AttachmentInfo share, which are all values of an attachment but its bytes.
#pragma once

#include <string>

#include <vorn/attachments.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

struct AttachmentRecord {
  // The roles that a record holds.
  static constexpr AttachmentFieldRole kRoles[] = {
      vornAttachmentName,           vornAttachmentContentType, vornAttachmentParentID,
      vornAttachmentParentGlobalID, vornAttachmentID,          vornAttachmentGlobalID,
      vornAttachmentSize,           vornAttachmentKeywords,    vornAttachmentExifInfo};

  // Both return E_INVALIDARG for any other role, and setRole also for a value of the wrong type. A failure changes
  // nothing.
  HRESULT getRole(AttachmentFieldRole role, VARIANT* value) const noexcept;
  HRESULT setRole(AttachmentFieldRole role, const VARIANT& value) noexcept;
  void resetRecord() noexcept { *this = {}; }

  int64_t id_ = -1;
  int64_t parentId_ = -1;
  int32_t size_ = 0;
  std::u16string globalId_;
  std::u16string parentGlobalId_;
  std::u16string name_;
  std::u16string contentType_;
  std::u16string keywords_;
  std::u16string exifInfo_;
};

// A list entry that holds the record and implements the accessors that IAttachment and IAttachmentInfo share.
template <class I>
struct WithAttachmentRecord {
  using Interface = I;
  template <class Self>
  struct Body : Face<Self, I>, AttachmentRecord {
    HRESULT get_AttachmentID(int64_t* id) noexcept override { return answer(id, id_); }
    HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
    HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
    HRESULT get_ContentType(BSTR* contentType) noexcept override { return answer(contentType, contentType_); }
    HRESULT put_ContentType(BSTR contentType) noexcept override { return keep(contentType_, contentType); }
    HRESULT get_Size(int32_t* size) noexcept override { return answer(size, size_); }
    HRESULT get_ParentGlobalID(BSTR* globalId) noexcept override { return answer(globalId, parentGlobalId_); }
  };
};

}  // namespace vorn
