/*
 * Gives access to an attachment's values by role, converting between VARIANT and the record's
 * plain members. Both accessors first ask one shared mapping for a member pointer, so a string
 * role is added in a single place. Roles without such a pointer go through a chain of numeric
 * cases, one in each accessor, and whatever is left there is refused.
 */
#include "relationships/attachments/attachment_record.h"

#include "platform/values/variant.h"

namespace vorn {
namespace {

// Returns null if the role is not a string.
std::u16string AttachmentRecord::*stringMemberOf(AttachmentFieldRole role) noexcept {
  switch (role) {
    case vornAttachmentName:
      return &AttachmentRecord::name_;
    case vornAttachmentContentType:
      return &AttachmentRecord::contentType_;
    case vornAttachmentParentGlobalID:
      return &AttachmentRecord::parentGlobalId_;
    case vornAttachmentGlobalID:
      return &AttachmentRecord::globalId_;
    case vornAttachmentKeywords:
      return &AttachmentRecord::keywords_;
    case vornAttachmentExifInfo:
      return &AttachmentRecord::exifInfo_;
    default:
      return nullptr;
  }
}

}  // namespace

HRESULT AttachmentRecord::getRole(AttachmentFieldRole role, VARIANT* value) const noexcept {
  if (!value) return E_POINTER;
  Variant found;
  if (const auto member = stringMemberOf(role)) {
    // Whatever the copy throws becomes an HRESULT here, as nothing may leave a noexcept method.
    RETURN_IF_FAILED(guard([&] { found = this->*member; }));
  } else if (role == vornAttachmentID) {
    found = id_;
  } else if (role == vornAttachmentParentID) {
    found = parentId_;
  } else if (role == vornAttachmentSize) {
    found = size_;
  } else {
    return E_INVALIDARG;
  }
  *value = found.detach();
  return S_OK;
}

HRESULT AttachmentRecord::setRole(AttachmentFieldRole role, const VARIANT& value) noexcept {
  if (const auto member = stringMemberOf(role))
    return value.vt == VT_BSTR ? keep(this->*member, value.bstrVal) : E_INVALIDARG;
  const std::optional<int64_t> number = wholeNumberOf(value);
  if (!number) return E_INVALIDARG;
  // A VT_I8 is refused for the size, even if it holds 5, because size_ has only 32 bits.
  if (role == vornAttachmentID)
    id_ = *number;
  else if (role == vornAttachmentParentID)
    parentId_ = *number;
  else if (role == vornAttachmentSize && value.vt != VT_I8)
    size_ = static_cast<int32_t>(*number);
  else
    return E_INVALIDARG;
  return S_OK;
}

}  // namespace vorn
