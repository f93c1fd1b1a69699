/*
 * Adds, updates and deletes rows of the attachment table. Both ways to add share one template that
 * takes the parent lookup as a callable; it checks the attachment, opens an atomic change, fills
 * the row, sets the parent key, stores the row and commits last. An update compares the new values
 * with the stored row and refuses to move it to another parent. Deletion searches with a filter,
 * for a single row or for all rows of a parent. Helpers throw, and the guard around each operation
 * turns that into an HRESULT.
 */
#include "relationships/attachments/manager/attachment_edits.h"

#include <vorn/errors.h>
#include <vorn/streams.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/schema/guid_braces.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/atomic_change.h"
#include "relationships/attachments/manager/attachment_filters.h"
#include "relationships/attachments/manager/attachment_manager.h"

namespace vorn {
namespace {

// The strings that a client sets. The last two have a field only in some tables.
constexpr AttachmentFieldRole kEditableStrings[] = {vornAttachmentContentType, vornAttachmentName,
                                                    vornAttachmentKeywords, vornAttachmentExifInfo};

// A value that is not a string, such as an empty variant, reads as an empty string.
std::u16string stringOfRole(IAttachment& attachment, AttachmentFieldRole role) {
  Variant value;
  check(attachment.GetValue(role, value.out()));
  return std::u16string(value.vt == VT_BSTR ? view(value.bstrVal) : u"");
}

// Sets the row's strings, and its data and size if there is data. With `stored`, strings that equal its own are
// skipped, so that sinks see only real changes.
void writeValues(const AttachmentStorage& storage, IAttachment& attachment, IAttachment* stored, IRow& row) {
  const auto put = [&](AttachmentFieldRole role, const Variant& value) {
    check(row.put_Value(storage.field(role), &value));
  };
  for (const AttachmentFieldRole role : kEditableStrings) {
    // A negative index means that this table has no field for the role, so the client's value is
    // dropped.
    if (storage.field(role) < 0) continue;
    const std::u16string text = stringOfRole(attachment, role);
    if (stored && text == stringOfRole(*stored, role)) continue;
    const Variant value(text);
    // A failed allocation shows only as a null string, which must not reach the row as if it were
    // a value.
    if (!value.bstrVal) throw std::bad_alloc();
    put(role, value);
  }
  // The data is not compared with `stored`: if the client supplies any, it is written again
  // together with its size. The size comes from the stream, not from the attachment's own size
  // value, so the two fields agree.
  if (const auto data = ask(attachment, &IAttachment::get_Data)) {
    put(vornAttachmentData, data);
    put(vornAttachmentSize, int64_t{ask(*data, &IByteBufferStream::get_Size)});
  }
}

// Relating a stored row would write its data a second time, so the key is set before the row is first stored.
void writeParentKey(const AttachmentStorage& storage, IRow& parent, IRow& row) {
  const Variant key = keyFieldAt(storage.relationshipClass(), vornRelRoleOrigin).valueIn(parent);
  // Without a key the stored row could not be found from its parent, so the addition fails before
  // anything is stored.
  if (key.isNull()) throw Failure(error::InvalidForeignKey);
  check(row.put_Value(storage.field(storage.parentRole()), &key));
}

// A relationship class with a table of its own does not find a row by its parent key alone.
void insertLinkRow(const AttachmentStorage& storage, IRow& parent, IRow& row) {
  // Without such a table, the parent key in the row is the whole relationship and nothing is left
  // to insert.
  if (!query<ITable>(&storage.relationshipClass())) return;
  check(storage.relationshipClass().CreateRelationship(queryOrThrow<IObject>(&parent).get(),
                                                       queryOrThrow<IObject>(&row).get(), Ref<IRelationship>().out()));
}

// An attachment that names no parent stays where it is.
bool namesAnotherParent(const AttachmentStorage& storage, IAttachment& attachment, IAttachment& stored) {
  // The parent is compared by the kind of id that serves as key. GlobalIDs are compared without
  // regard to case and after braces are added, so that ab12 and {AB12} would name the same parent.
  if (storage.parentKeyIsGlobalId()) {
    const BString parent = ask(attachment, &IAttachment::get_ParentGlobalID);
    return !parent.empty() && !FoldCaseEqual()(GDBReplicationUtil::EnsureGuidBraces(parent.view()),
                                               ask(stored, &IAttachment::get_ParentGlobalID).view());
  }
  const int64_t parent = ask(attachment, &IAttachment::get_ParentID);
  // Ids below 1 count as naming no parent, which covers the record's default of -1.
  return parent >= 1 && parent != ask(stored, &IAttachment::get_ParentID);
}

Ref<IRow> rowWithId(ITable& table, int64_t id) {
  Ref<IRow> row;
  check(table.GetRow(id, row.out()));
  return row;
}

// Throws `ifMissing` if no row matches.
Ref<IRow> rowMatching(ITable& table, const Ref<IQueryFilter>& filter, HRESULT ifMissing) {
  const Ref<ICursor> rows = searchTable(table, filter);
  Ref<IRow> row;
  // Only the first match is used, even if the filter selects several rows.
  if (!fetchRow(*rows, row)) throw Failure(ifMissing);
  return row;
}

Ref<IRow> rowWithGlobalId(ITable& table, BSTR globalId, std::u16string_view subFields, HRESULT ifMissing) {
  const std::u16string wanted[] = {std::u16string(view(globalId))};
  return rowMatching(table, newFilter(subFields, globalIdCondition(table, wanted)), ifMissing);
}

// The row has only its ObjectID and the key of the relationship class.
Ref<IRow> parentWithGlobalId(const AttachmentStorage& storage, BSTR globalId, HRESULT ifMissing) {
  return rowWithGlobalId(storage.owner(), globalId, parentKeyFields(storage.relationshipClass()), ifMissing);
}

}  // namespace

void AttachmentEdits::requireAcceptableName(IAttachment& attachment) {
  // If no validator can be created, the call fails instead of letting an unchecked name through.
  if (!validator_ && !hasValue(create(CLSID_FileNameValidator, validator_))) throw Failure(E_FAIL);
  VARIANT_BOOL isAcceptable = VARIANT_FALSE;
  check(validator_->IsAcceptable(ask(attachment, &IAttachment::get_Name), &isAcceptable));
  if (!isAcceptable) throw Failure(E_INVALIDARG, u"The attachment's name cannot be used as a file name.");
}

// --- Adding ----------------------------------------------------------------------------------------

template <class FindParent>
HRESULT AttachmentEdits::add(IAttachment* attachment, int64_t* newID, const char16_t* rowFailure,
                             FindParent findParent) noexcept {
  if (!attachment) return E_INVALIDARG;
  return guard([&] {
    // Reset before the first step that can fail, so a caller who ignores the HRESULT does not take
    // an old id for the new one.
    if (newID) *newID = -1;
    const auto storage = manager().requireStorage();
    requireAcceptableName(*attachment);
    if (ask(*attachment, &IAttachment::get_ContentType).empty() || ask(*attachment, &IAttachment::get_Name).empty() ||
        !ask(*attachment, &IAttachment::get_Data))
      return manager().report(E_INVALIDARG,
                              u"Missing mandatory field in attachment (contentType, name, data are mandatory)");

    AtomicChange change(&storage->workspace());  // also keeps other connections from deleting the parent meanwhile
    // A failure to find the parent leaves through the outer guard with its own error, and none of
    // the messages below replaces it.
    const Ref<IRow> parent = findParent(*storage);
    Ref<IRow> row;
    // Failures are collected in two results because they are reported differently: `written` for
    // creating, filling and storing the row, `related` for tying it to its parent.
    HRESULT written = guard([&] {
      check(storage->table().CreateRow(row.out()));
      storage->refresh();  // another process may have changed the fields before the change began
      writeValues(*storage, *attachment, nullptr, *row);
    });
    if (succeeded(written)) {
      // The result of Store is kept in `written` and not checked, because a throw would end up in
      // `related`. If Store fails, `related` still succeeds and control reaches the row failure
      // below. The link row comes last, since it refers to a stored row.
      const HRESULT related = guard([&] {
        writeParentKey(*storage, *parent, *row);
        written = row->Store();
        if (succeeded(written)) insertLinkRow(*storage, *parent, *row);
      });
      if (failed(related)) return manager().report(related, u"Unable to associate attachment to object.");
    }
    if (failed(written)) return rowFailure ? manager().report(written, rowFailure) : written;
    // The id is read before the commit, so that a failure here still abandons the addition. The
    // caller sees it only after the commit. Each earlier return leaves the change uncommitted.
    const int64_t id = ask(*row, &IRow::get_OID);
    change.commit();
    if (newID) *newID = id;
    return S_OK;
  });
}

HRESULT AttachmentEdits::AddAttachment(int64_t parentID, IAttachment* attachment, int64_t* newID) noexcept {
  return add(attachment, newID, nullptr,
             [&](const AttachmentStorage& storage) { return rowWithId(storage.owner(), parentID); });
}

// An unknown parent is reported as E_FAIL here, whereas deleting by the parent's GlobalID reports
// error::RowNotFound.
HRESULT AttachmentEdits::AddAttachmentByGlobalID(BSTR parentGlobalID, IAttachment* attachment,
                                                 int64_t* newID) noexcept {
  return add(attachment, newID, u"Unable to create attachment row.",
             [&](const AttachmentStorage& storage) { return parentWithGlobalId(storage, parentGlobalID, E_FAIL); });
}

// --- Updating --------------------------------------------------------------------------------------

HRESULT AttachmentEdits::UpdateAttachment(IAttachment* attachment) noexcept {
  if (!attachment) return E_POINTER;
  return guard([&] {
    const auto storage = manager().requireStorage();
    const int64_t id = ask(*attachment, &IAttachment::get_AttachmentID);
    if (id < 0) return manager().report(E_INVALIDARG, u"Invalid attachmentID.");
    requireAcceptableName(*attachment);
    // Returns S_FALSE without touching the table if content type, name and data are all absent.
    // Keywords or EXIF info alone do not count as an update.
    if (ask(*attachment, &IAttachment::get_ContentType).empty() && ask(*attachment, &IAttachment::get_Name).empty() &&
        !ask(*attachment, &IAttachment::get_Data))
      return S_FALSE;

    Ref<IRow> row;
    // A missing row is let through as a null `row`, to be reported with a clearer message. Other
    // failures throw.
    checkExcept<error::RowNotFound>(storage->table().GetRow(id, row.out()));
    if (!row) return manager().report(E_INVALIDARG, u"Unable to find attachment with given attachmentID.");
    const auto stored = query<IAttachment>(storage->attachmentOf(*row));
    if (namesAnotherParent(*storage, *attachment, *stored))
      return manager().report(E_INVALIDARG, u"Unable to re-assign attachment to a different object.");
    // A stored row without data is refused even if the client brings new data.
    if (!ask(*stored, &IAttachment::get_Data))
      return manager().report(E_UNEXPECTED, u"Attachment to update is corrupt in database (no data).");
    writeValues(*storage, *attachment, stored.get(), *row);
    return row->Store();
  });
}

// --- Deleting --------------------------------------------------------------------------------------

HRESULT AttachmentEdits::DeleteAttachment(int64_t id) noexcept {
  return guard([&] {
    const auto storage = manager().requireStorage();
    // The search asks for the info fields only, and the set of one id narrows it to a single row.
    const auto filter = newFilter(storage->infoFields(), {}, selections::idSetOf({&id, 1}).get());
    return rowMatching(storage->table(), filter, error::RowNotFound)->Delete();
  });
}

HRESULT AttachmentEdits::DeleteAttachmentByGlobalID(BSTR globalID) noexcept {
  return guard([&] {
    const auto storage = manager().requireStorage();
    return rowWithGlobalId(storage->table(), globalID, storage->infoFields(), error::RowNotFound)->Delete();
  });
}

// Collects the rows in a set first and deletes them with one call, after the search has ended.
// Needs only the ObjectID of `parent`, so a row fetched with few fields will do.
HRESULT AttachmentEdits::deleteAllOf(const AttachmentStorage& storage, IRow& parent) {
  const int64_t id = ask(parent, &IRow::get_OID);
  // The set keeps the rows beyond the loop, so each must stay an object of its own; searches that
  // drop each row at once pass VARIANT_TRUE instead.
  const auto found =
      storage.searchOfParents(*selections::idSetOf({&id, 1}), *newFilter(storage.infoFields()), VARIANT_FALSE);
  Ref<ISet> rows;
  check(create(CLSID_Set, rows));
  for (Ref<IRow> row; fetchRow(*found, row);) check(rows->Add(row.get()));
  // A parent without attachments is a success, not an error.
  if (!ask(*rows, &ISet::get_Count)) return S_OK;
  check(rows->Reset());
  // The first row only provides the interface for the deletion. The whole set is passed to it, the
  // first row included.
  const auto first = query<IRowEdit>(ask(*rows, &ISet::Next));
  return first ? first->DeleteRowSet(rows.get()) : manager().report(E_UNEXPECTED, u"Related object isn't a row.");
}

// A parent that does not exist is an error, unlike one that has no attachments.
HRESULT AttachmentEdits::DeleteAttachmentsForObject(int64_t parentID) noexcept {
  return guard([&] {
    const auto storage = manager().requireStorage();
    return deleteAllOf(*storage, *rowWithId(storage->owner(), parentID));
  });
}

HRESULT AttachmentEdits::DeleteAttachmentsForObjectByGlobalID(BSTR parentGlobalID) noexcept {
  return guard([&] {
    const auto storage = manager().requireStorage();
    return deleteAllOf(*storage, *parentWithGlobalId(*storage, parentGlobalID, error::RowNotFound));
  });
}

}  // namespace vorn
