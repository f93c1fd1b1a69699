#include "relationships/attachments/manager/attachment_reads.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include <vorn/errors.h>
#include <vorn/id_sets.h>
#include <vorn/long_long_array.h>
#include <vorn/streams.h>

#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/text/string_arrays.h"
#include "framework/collections/enumerators.h"
#include "relationships/attachments/manager/attachment_filters.h"
#include "relationships/attachments/manager/attachment_manager.h"

namespace vorn {
namespace {

using Attachments = std::vector<Ref<IAttachment>>;

// Attachments with their data. The first ones are held, and each of the others is read when Next reaches it.
class StoredAttachments final : public enumerators::List<StoredAttachments, IEnumAttachment, Ref<IAttachment>> {
 public:
  static constexpr ClassInfo about{.name = u"StoredAttachments"};
  StoredAttachments(Attachments held, std::shared_ptr<AttachmentStorage> storage, std::vector<int64_t> others) noexcept
      : List(std::move(held)), storage_(std::move(storage)), others_(std::move(others)) {}

  HRESULT Next(IAttachment** attachment) noexcept override {
    if (position_ < items_.size() || position_ - items_.size() == others_.size()) return List::Next(attachment);
    const HRESULT result = produce(attachment, [&] {
      storage_->refresh();
      Ref<IRow> row;
      check(storage_->table().GetRow(others_[position_ - items_.size()], row.out()));
      return query<IAttachment>(storage_->attachmentOf(*row));
    });
    if (succeeded(result) || result == error::RowNotFound) ++position_;
    return result;
  }

 private:
  const std::shared_ptr<AttachmentStorage> storage_;
  const std::vector<int64_t> others_;  // their ids
};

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

// The rows must not contain data. They can be recycled, because an attachment then shares nothing with its row.
Attachments collectInfos(const AttachmentStorage& storage, ICursor& rows) {
  Attachments found;
  for (Ref<IRow> row; fetchRow(rows, row);) found.push_back(query<IAttachment>(storage.attachmentOf(*row)));
  return found;
}

// Holds attachments until their data exceeds a limit. `readInfos` returns all attachments that `rows` finds.
template <class ReadInfos>
Ref<IEnumAttachment> enumerateWithData(const std::shared_ptr<AttachmentStorage>& storage, Ref<ICursor> rows,
                                       const ReadInfos& readInfos) {
  constexpr uint64_t kMostBytes = 16 << 20;
  Attachments held;
  std::vector<int64_t> others;
  uint64_t bytes = 0;
  for (Ref<IRow> row; bytes <= kMostBytes && fetchRow(*rows, row);) {
    held.push_back(query<IAttachment>(storage->attachmentOf(*row)));
    if (const auto data = ask(*held.back(), &IAttachment::get_Data)) bytes += ask(*data, &IByteBufferStream::get_Size);
  }
  rows = nullptr;
  if (bytes > kMostBytes) {
    std::unordered_set<int64_t> heldIds;
    for (const auto& attachment : held) heldIds.insert(ask(*attachment, &IAttachment::get_AttachmentID));
    for (const auto& info : readInfos())
      if (const int64_t id = ask(*info, &IAttachment::get_AttachmentID); !heldIds.contains(id)) others.push_back(id);
  }
  return make<StoredAttachments, IEnumAttachment>(std::move(held), storage, std::move(others));
}

Ref<IEnumAttachment> readOfParents(const std::shared_ptr<AttachmentStorage>& storage, IFIDSet& parentIds,
                                   VARIANT_BOOL infoOnly) {
  const auto readInfos = [&] {
    return collectInfos(*storage,
                        *storage->searchOfParents(parentIds, *newFilter(storage->infoFields()), VARIANT_TRUE));
  };
  if (infoOnly) return enumeratorOf(readInfos());
  return enumerateWithData(storage, storage->searchOfParents(parentIds, *newFilter(u"*"), VARIANT_FALSE), readInfos);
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

Ref<IEnumAttachment> readMatching(const std::shared_ptr<AttachmentStorage>& storage, std::u16string_view where,
                                  IFIDSet* ids, VARIANT_BOOL infoOnly) {
  const auto readInfos = [&] { return readInfosMatching(*storage, where, ids); };
  if (infoOnly) return enumeratorOf(readInfos());
  return enumerateWithData(storage, searchTable(storage->table(), newFilter(u"*", where, ids)), readInfos);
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
    return readOfParents(storage, *idSetOf(*parentIDs), infoOnly);
  });
}

HRESULT AttachmentReads::GetAttachmentsByParentIDSet(IUnknown* parentIDs, VARIANT_BOOL infoOnly,
                                                     IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!parentIDs) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    return readOfParents(storage, *queryOrThrow<IFIDSet>(parentIDs, E_INVALIDARG), infoOnly);
  });
}

HRESULT AttachmentReads::GetAttachmentsByAttachmentIDs(ILongLongArray* ids, VARIANT_BOOL infoOnly,
                                                       IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!ids) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    return readMatching(storage, u"", idSetOf(*ids).get(), infoOnly);
  });
}

HRESULT AttachmentReads::GetAttachmentsByGlobalIDs(IStringArray* globalIDs, VARIANT_BOOL infoOnly,
                                                   IEnumAttachment** attachments) noexcept {
  return produce(attachments, [&] {
    if (!globalIDs) throw Failure(E_POINTER);
    const auto storage = manager().requireStorage();
    const std::vector<std::u16string> wanted = stringsOf(globalIDs);
    if (wanted.empty()) return enumeratorOf({});
    return readMatching(storage, globalIdCondition(storage->table(), wanted), nullptr, infoOnly);
  });
}

}  // namespace vorn
