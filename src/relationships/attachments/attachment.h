// One row of an attachment table in memory. attachment_json.cpp has its JSON form.
#pragma once

#include <array>

#include <vorn/class_ids.h>
#include <vorn/streams.h>
#include <vorn/tables.h>

#include "relationships/attachments/attachment_record.h"

namespace vorn {

class Attachment final : public Implements<Attachment, WithAttachmentRecord<IAttachment>, IAttachmentImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Attachment,
                                   .name = u"Attachment",
                                   .errorSource = u"\"vorn.Attachment\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};

  HRESULT get_GlobalID(BSTR* globalId) noexcept override;
  HRESULT get_ParentID(int64_t* id) noexcept override;
  HRESULT putref_Data(IByteBufferStream* data) noexcept override;
  HRESULT get_Data(IByteBufferStream** data) noexcept override { return answer(data, data_); }
  HRESULT GetValue(AttachmentFieldRole role, VARIANT* value) noexcept override;

  HRESULT InitFromRow(IRow* row, IIntegerMap* fieldRoles, VARIANT_BOOL parentKeyIsGlobalID,
                      ITable* owningClass) noexcept override;
  HRESULT put_AttachmentID(int64_t id) noexcept override { return setRole(vornAttachmentID, Variant(id)); }
  HRESULT put_ParentID(int64_t id) noexcept override { return setRole(vornAttachmentParentID, Variant(id)); }
  HRESULT put_Size(int32_t size) noexcept override { return setRole(vornAttachmentSize, Variant(size)); }
  HRESULT ToJSON(vornTransportType transportType, BSTR filePath, BSTR url, BSTR parentGlobalIDFallback,
                 IJSONWriter* writer) noexcept override;
  HRESULT FromJSON(IJSONObject* json, VARIANT_BOOL requireAll, SAFEARRAY** uploadedBytes, int64_t parentObjectID,
                   IIntegerMap* fieldRoles, VARIANT_BOOL parentKeyIsGlobalID, IRowBuffer* row) noexcept override;
  HRESULT put_ParentGlobalID(BSTR globalId) noexcept override { return keep(parentGlobalId_, globalId); }
  HRESULT put_GlobalID(BSTR globalId) noexcept override { return keep(globalId_, globalId); }
  HRESULT SetValue(AttachmentFieldRole role, const VARIANT* value) noexcept override;

 private:
  // Field indexes by role, with -1 for an absent field. Both parent roles give the parent key field.
  using FieldIndexes = std::array<int32_t, vornAttachmentExifInfo + 1>;

  // These throw on failure.
  static FieldIndexes readFieldIndexes(IIntegerMap& fieldRoles);
  int64_t searchParent() const;
  // Throws E_UNEXPECTED, with `message` as the error description.
  [[noreturn]] void throwMissingValue(const char16_t* message);

  Ref<IByteBufferStream> data_;
  Ref<ITable> owningClass_;  // set only if the parent key is a GlobalID
};

}  // namespace vorn
