#include "relationships/attachments/manager/attachment_queries.h"

#include <chrono>
#include <map>
#include <unordered_map>
#include <vector>

#include <vorn/collection_classes.h>
#include <vorn/cursors.h>
#include <vorn/errors.h>
#include <vorn/relationship_internals.h>
#include <vorn/selections.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/schema/guid_braces.h"
#include "core/sql/time_limit.h"
#include "core/text/string_arrays.h"
#include "relationships/attachments/manager/attachment_filters.h"
#include "relationships/attachments/manager/attachment_manager.h"

namespace vorn {
namespace {

Ref<ICursor> searchParents(ITable& owner, IStringArray& globalIds, const Ref<IQueryFilter>& filter) {
  if (!ask(globalIds, &IStringArray::get_Count)) return searchTable(owner, filter, VARIANT_TRUE);
  std::vector<BString> braced;
  for (const std::u16string& each : stringsOf(&globalIds))
    braced.emplace_back(GDBReplicationUtil::EnsureGuidBraces(each));
  Ref<IBatchedInQueryCursorImpl> batches;
  check(create(CLSID_BatchedInQueryCursorImpl, batches));
  check(batches->SetupWithFilter(&owner, stringArrayOf(braced).get(), globalIdFieldOf(owner), VARIANT_TRUE,
                                 VARIANT_TRUE, filter.get()));
  return query<ICursor>(batches);
}

// The clauses come from the clients of a web service, who must not be able to keep it busy.
constexpr std::chrono::seconds kMostTime{5};

class TimeLimit {
 public:
  // Throws E_ABORT once the time is over.
  void check() const {
    if (std::chrono::steady_clock::now() > end_) throw Failure(E_ABORT, u"The query takes too long.");
  }

 private:
  const std::chrono::steady_clock::time_point end_ = std::chrono::steady_clock::now() + kMostTime;
};

// Attachments by their parent's id and then their own.
using SortedAttachments = std::map<std::pair<int64_t, int64_t>, Ref<IAttachment>>;

// Each attachment is given its parent's id here, which it would otherwise have to search for.
SortedAttachments findAttachments(const AttachmentStorage& storage, ICursor& parents, IQueryFilter& filter,
                                  const TimeLimit& limit) {
  const KeyField primaryKey = keyFieldAt(storage.relationshipClass(), vornRelRoleOrigin);
  const KeyField foreignKey(storage.table(), storage.field(storage.parentRole()));
  std::unordered_map<RelationKey, int64_t, RelationKey::Hash> parentIds;
  Ref<IVariantArray> keys;
  check(create(CLSID_VariantArray, keys));
  for (Ref<IRow> parent; fetchRow(parents, parent);) {
    limit.check();
    const Variant value = primaryKey.valueIn(*parent);
    check(keys->Add(&value));
    if (auto key = foreignKey.keyOf(value)) parentIds.emplace(*std::move(key), ask(*parent, &IRow::get_OID));
  }

  check(filter.put_SubFields(BString(storage.infoFields())));
  Ref<ICursor> rows;
  check(queryOrThrow<IRelatedRowSearch>(&storage.relationshipClass())
            ->SearchRelatedToKeys(keys.get(), vornRelRoleOrigin, &filter, VARIANT_TRUE, rows.out()));
  SortedAttachments found;
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    limit.check();
    const Ref<IAttachmentImpl> attachment = storage.attachmentOf(*row);
    const int64_t parentId = parentIds.at(foreignKey.keyOf(*row, foreignKey.index()).value());
    check(attachment->put_ParentID(parentId));
    found[{parentId, ask(*row, &IRow::get_OID)}] = query<IAttachment>(attachment);
  }
  return found;
}

Ref<IAttachmentInfoArray> pageOf(const SortedAttachments& attachments, int64_t start, int64_t count) {
  Ref<IAttachmentInfoArray> page;
  check(create(CLSID_AttachmentInfoArray, page));
  auto next = std::next(attachments.begin(), std::min<int64_t>(start, std::ssize(attachments)));
  for (; count > 0 && next != attachments.end(); --count, ++next) {
    Ref<IAttachmentInfoImpl> info;
    check(create(CLSID_AttachmentInfo, info));
    check(info->InitFromAttachment(next->second.get()));
    check(page->Add(query<IAttachmentInfo>(info).get()));
  }
  return page;
}

std::vector<int64_t> attachmentIdsOf(const AttachmentStorage& storage, IFIDSet& parentIds) {
  const auto rows = storage.searchOfParents(parentIds, storage.infoFields(), VARIANT_TRUE);
  std::vector<int64_t> ids;
  for (Ref<IRow> row; fetchRow(*rows, row);) ids.push_back(ask(*row, &IRow::get_OID));
  return ids;
}

}  // namespace

HRESULT AttachmentQueries::QueryAttachments(IFIDSet* parentIDs, IStringArray* parentGlobalIDs, BSTR parentWhere,
                                            BSTR attachmentWhere, IStringArray* contentTypes, BSTR sizeRange,
                                            BSTR keywords, BSTR globalIDs, int32_t resultOffset,
                                            int32_t resultRecordCount, int32_t maxRecordCount,
                                            IAttachmentInfoArray** infos) noexcept {
  if (!parentIDs || !parentGlobalIDs || !contentTypes || !infos) return E_INVALIDARG;
  return produce(infos, [&] {
    const auto storage = manager().requireStorage();
    const MerivalUtil::AttachmentConditions conditions{.parentIds = *parentIDs,
                                                       .parentWhere = view(parentWhere),
                                                       .attachmentWhere = view(attachmentWhere),
                                                       .contentTypes = *contentTypes,
                                                       .sizeRange = view(sizeRange),
                                                       .keywords = view(keywords),
                                                       .globalIds = view(globalIDs),
                                                       .sizeField = storage->field(vornAttachmentSize),
                                                       .contentTypeField = storage->field(vornAttachmentContentType),
                                                       .keywordsField = storage->field(vornAttachmentKeywords)};
    const auto filters = MerivalUtil::BuildQueryAttachmentsFilters(storage->relationshipClass(), conditions);
    const TimeLimit limit;
    for (const auto& filter : {filters.parents, filters.attachments})
      limitTime(filter.get(), std::chrono::milliseconds(kMostTime).count());
    const Ref<ICursor> parents = searchParents(storage->owner(), *parentGlobalIDs, filters.parents);
    const int32_t count = resultRecordCount >= 1 ? std::min(resultRecordCount, maxRecordCount) : maxRecordCount;
    return pageOf(findAttachments(*storage, *parents, *filters.attachments, limit), std::max(resultOffset, 0), count);
  });
}

HRESULT AttachmentQueries::get_FieldRoleMap(IIntegerMap** fieldRoles) noexcept {
  return produce(fieldRoles, [&] { return Ref(&manager().requireStorage()->fieldRoles()); });
}

HRESULT AttachmentQueries::SelectAttachmentsOfParents(IFIDSet* parentIDs, ISelectionSet** selection) noexcept {
  if (!parentIDs) return E_INVALIDARG;
  return produce(selection, [&] {
    const auto storage = manager().requireStorage();
    const std::vector<int64_t> ids = attachmentIdsOf(*storage, *parentIDs);
    Ref<ISelectionSet> selected;
    check(storage->table().Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionNone, nullptr, selected.out()));
    if (!ids.empty()) check(selected->AddList(std::ssize(ids), ids.data()));
    return selected;
  });
}

HRESULT AttachmentQueries::GetFieldOfRole(AttachmentFieldRole role, IField** field) noexcept {
  return produce(field, [&] {
    const auto storage = manager().requireStorage();
    int32_t index = -1;
    check(storage->fieldRoles().Get(role, &index));
    if (index < 0) throw Failure(error::FieldNotFound);
    Ref<IField> found;
    check(ask(storage->table(), &ITable::get_Fields)->get_Field(index, found.out()));
    return found;
  });
}

}  // namespace vorn
