#include "relationships/attachments/manager/attachment_reads.h"

#include <unordered_map>
#include <vector>

#include <vorn/id_sets.h>
#include <vorn/long_long_array.h>

#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"
#include "core/text/string_arrays.h"
#include "framework/collections/enumerators.h"
#include "relationships/attachments/manager/attachment_filters.h"
#include "relationships/attachments/manager/attachment_manager.h"

namespace vorn {
namespace {

using Attachments = std::vector<Ref<IAttachment>>;

Ref<IEnumAttachment> enumeratorOf(Attachments attachments) {
  return make<SimpleEnumerator2<IEnumAttachment>, IEnumAttachment>(std::move(attachments));
}

Ref<IFIDSet> idSetOf(ILongLongArray& ids) {
  Ref<IFIDSet> set;
  check(create(CLSID_FIDSet, set));
  for (int32_t i = 0, count = ask(ids, &ILongLongArray::get_Count); i < count; ++i) {
    int64_t id = 0;
    check(ids.get_Element(i, &id));
    check(set->Add(id));
  }
  return set;
}

Attachments collect(const AttachmentStorage& storage, ICursor& rows) {
  Attachments found;
  for (Ref<IRow> row; fetchRow(rows, row);) found.push_back(query<IAttachment>(storage.attachmentOf(*row)));
  return found;
}

// Rows without data can be recycled, because an attachment then shares nothing with its row.
Attachments readOfParents(const AttachmentStorage& storage, IFIDSet& parentIds, VARIANT_BOOL infoOnly) {
  return collect(storage, *storage.searchOfParents(parentIds, infoOnly ? storage.infoFields() : u"*", infoOnly));
}

// The optional fields are stored behind the data, so reading them from the table itself would walk through the data.
// Only a search by parent can use the index that holds them. The first search therefore fetches just the ids and the
// parents, which are stored before the data.
Attachments readInfosMatching(const AttachmentStorage& storage, std::u16string_view where, IFIDSet* ids) {
  const KeyField id(storage.table(), storage.field(vornAttachmentID));
  const KeyField parent(storage.table(), storage.field(storage.parentRole()));
  KeySearch ofSameParents(parent);
  std::unordered_map<int64_t, size_t> positions;
  const auto keys = newFilter(sqlName(id.name()) + u"," + sqlName(parent.name()), where, ids);
  const Ref<ICursor> matches = searchTable(storage.table(), keys, VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*matches, row);) {
    positions.emplace(ask(*row, &IRow::get_OID), positions.size());
    // The second search would skip a row without a parent, but reading it must fail, as it does with the data.
    if (!parent.keyOf(*row, parent.index())) storage.attachmentOf(*row);
    ofSameParents.add(*row, parent.index());
  }

  Attachments found(positions.size());
  const Ref<ICursor> rows = ofSameParents.open(newFilter(storage.infoFields(), u"").get(), VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*rows, row);)
    if (const auto match = positions.find(ask(*row, &IRow::get_OID)); match != positions.end())
      found[match->second] = query<IAttachment>(storage.attachmentOf(*row));
  std::erase(found, nullptr);  // deleted between the two searches
  return found;
}

Attachments readMatching(const AttachmentStorage& storage, std::u16string_view where, IFIDSet* ids,
                         VARIANT_BOOL infoOnly) {
  if (infoOnly) return readInfosMatching(storage, where, ids);
  return collect(storage, *searchTable(storage.table(), newFilter(u"*", where, ids)));
}

}  // namespace

HRESULT AttachmentReads::get_HasGlobalID(VARIANT_BOOL* has) noexcept {
  return produce(has, [&] { return ask(manager(), &IAttachmentStorageAdmin::get_GlobalIDFieldIndex) >= 0; });
}

HRESULT AttachmentReads::GetAttachmentsByParentIDs(ILongLongArray* parentIDs, VARIANT_BOOL infoOnly,
                                                   IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!parentIDs) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    return enumeratorOf(readOfParents(*storage, *idSetOf(*parentIDs), infoOnly));
  });
}

HRESULT AttachmentReads::GetAttachmentsByParentIDSet(IUnknown* parentIDs, VARIANT_BOOL infoOnly,
                                                     IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!parentIDs) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    return enumeratorOf(readOfParents(*storage, *queryOrThrow<IFIDSet>(parentIDs, E_INVALIDARG), infoOnly));
  });
}

HRESULT AttachmentReads::GetAttachmentsByAttachmentIDs(ILongLongArray* ids, VARIANT_BOOL infoOnly,
                                                       IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!ids) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    return enumeratorOf(readMatching(*storage, u"", idSetOf(*ids).get(), infoOnly));
  });
}

HRESULT AttachmentReads::GetAttachmentsByGlobalIDs(IStringArray* globalIDs, VARIANT_BOOL infoOnly,
                                                   IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!globalIDs) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    const std::vector<std::u16string> wanted = stringsOf(globalIDs);
    if (wanted.empty()) return enumeratorOf({});
    return enumeratorOf(readMatching(*storage, globalIdCondition(storage->table(), wanted), nullptr, infoOnly));
  });
}

}  // namespace vorn
