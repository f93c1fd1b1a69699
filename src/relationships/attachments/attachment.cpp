/*
 * Loads one attachment row into memory, serves and changes its values by role, and finds the
 * parent's ObjectID when the row holds only the parent's GlobalID. InitFromRow gets the field
 * indexes from readFieldIndexes, fills a separate record and moves it into the object as one of
 * its last steps, so a mandatory value that is missing leaves an empty object and not a
 * half-filled one. GetValue and SetValue handle the bytes themselves and leave most other roles to
 * the record. A parent search needs owningClass_, which InitFromRow sets.
 */
#include "relationships/attachments/attachment.h"

#include <vorn/errors.h>
#include <vorn/integer_map.h>
#include <vorn/query.h>
#include <vorn/rows.h>
#include <vorn/workspace.h>

#include "core/relationships/relation_key.h"
#include "core/tables/filters.h"

namespace vorn {

HRESULT Attachment::get_GlobalID(BSTR* globalId) noexcept {
  if (!globalId_.empty()) return answer(globalId, globalId_);
  // The output is cleared before the refusal, so the caller never frees a stale string. A null
  // pointer is accepted, because GetValue passes one to get just the error.
  if (globalId) *globalId = nullptr;
  return refuse<IWorkspace>(error::NoGlobalIdField);
}

HRESULT Attachment::get_ParentID(int64_t* id) noexcept {
  RETURN_IF_FAILED(answer(id, parentId_));
  // An ID of -1 means unknown. The ID that the search finds is not stored, so each call searches
  // again.
  if (parentId_ != -1 || !owningClass_) return S_OK;
  return attempt<IAttachment>([&] { *id = searchParent(); });
}

// The fields are looked up on each call, because the class's schema may change while the attachment is held.
int64_t Attachment::searchParent() const {
  const auto globalIds = query<IGlobalIDClass>(owningClass_);
  if (!globalIds) throw Failure(error::NoGlobalIdField);
  const KeyField field(*owningClass_, ask(*globalIds, &IGlobalIDClass::get_GlobalIDFieldName).view());
  const std::optional<RelationKey> key = field.keyOf(Variant(parentGlobalId_));
  // A GlobalID that gives no key cannot match a row, so the query is skipped.
  if (!key) return -1;

  const auto filter = newFilter(ask(*owningClass_, &ITable::get_OIDFieldName).view(), field.condition({&*key, 1}));
  Ref<ICursor> cursor;
  check(owningClass_->Search(filter.get(), VARIANT_FALSE, cursor.out()));
  Ref<IRow> parent;
  return fetchRow(*cursor, parent) ? ask(*parent, &IRow::get_OID) : -1;
}

HRESULT Attachment::putref_Data(IByteBufferStream* data) noexcept {
  data_ = data;
  return S_OK;
}

HRESULT Attachment::GetValue(AttachmentFieldRole role, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (role == vornAttachmentData) return answer(value, Variant(data_));
  // A missing GlobalID is reported as an error, not as an empty value.
  if (role == vornAttachmentGlobalID && globalId_.empty()) return get_GlobalID(nullptr);
  if (role != vornAttachmentParentID) return getRole(role, value);
  // The record alone would return the stored -1 here, without the search.
  int64_t parentId = -1;
  RETURN_IF_FAILED(get_ParentID(&parentId));
  return answer(value, Variant(parentId));
}

HRESULT Attachment::SetValue(AttachmentFieldRole role, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (role != vornAttachmentData) return setRole(role, *value);
  if (value->vt != VT_UNKNOWN) return E_INVALIDARG;
  return putref_Data(query<IByteBufferStream>(value->punkVal).get());
}

Attachment::FieldIndexes Attachment::readFieldIndexes(IIntegerMap& fieldRoles) {
  FieldIndexes fields;
  const auto read = [&](int32_t role) {
    int32_t index = -1;
    return fetched(fieldRoles.Get(role, &index)) ? std::optional(index) : std::nullopt;
  };
  for (int32_t role = 0; role < std::ssize(fields); ++role) fields[role] = read(role).value_or(-1);
  // The map may list the parent key under either role, and ParentID wins. With ParentID absent and
  // ParentGlobalID at 4, both become 4; with 3 and 4, both become 3.
  fields[vornAttachmentParentID] = read(vornAttachmentParentID).value_or(fields[vornAttachmentParentGlobalID]);
  fields[vornAttachmentParentGlobalID] = fields[vornAttachmentParentID];
  return fields;
}

void Attachment::throwMissingValue(const char16_t* message) {
  throwCalleeFailure(RaiseComError(E_UNEXPECTED, 0, message, IAttachmentImpl::iid));
}

HRESULT Attachment::InitFromRow(IRow* row, IIntegerMap* fieldRoles, VARIANT_BOOL parentKeyIsGlobalID,
                                ITable* owningClass) noexcept {
  if (!row || !fieldRoles) return E_POINTER;
  // This reference is taken before owningClass_ is released, so the table stays alive if both are
  // the same. With an ObjectID key it is null, which turns off the search in get_ParentID.
  const Ref<ITable> parents = parentKeyIsGlobalID ? owningClass : nullptr;
  resetRecord();
  data_ = nullptr;
  owningClass_ = nullptr;
  return guard([&] {
    const FieldIndexes fields = readFieldIndexes(*fieldRoles);
    const auto valueOf = [&](AttachmentFieldRole role) {
      Variant value;
      if (fields[role] != -1) check(row->get_Value(fields[role], value.out()));
      return value;
    };
    AttachmentRecord record;
    // Returns false if the field is absent or null, or holds a value of another type.
    const auto copy = [&](AttachmentFieldRole role) {
      const HRESULT result = record.setRole(role, valueOf(role));
      if (result != E_INVALIDARG) check(result);
      return result == S_OK;
    };
    // Both parent roles have the same index, so this choice decides only whether the value is
    // stored as a GlobalID or as an ObjectID.
    const auto parentKey = parentKeyIsGlobalID ? vornAttachmentParentGlobalID : vornAttachmentParentID;
    for (const auto role : {vornAttachmentContentType, vornAttachmentName, vornAttachmentID, parentKey})
      if (!copy(role)) throwMissingValue(u"Invalid row. Missing a mandatory value.");
    for (const auto role : {vornAttachmentSize, vornAttachmentGlobalID, vornAttachmentKeywords, vornAttachmentExifInfo})
      copy(role);
    if (const Variant data = valueOf(vornAttachmentData); data.vt == VT_UNKNOWN)
      data_ = query<IByteBufferStream>(data.punkVal);
    static_cast<AttachmentRecord&>(*this) = std::move(record);
    owningClass_ = parents;
  });
}

}  // namespace vorn
