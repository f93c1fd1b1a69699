#include "relationships/attachments/manager/attachment_queries.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include <vorn/collection_classes.h>
#include <vorn/cursors.h>
#include <vorn/errors.h>
#include <vorn/id_sets.h>
#include <vorn/selections.h>

#include "core/names/dataset_name.h"
#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/schema/guid_braces.h"
#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/text/string_arrays.h"
#include "core/workspace/workspaces.h"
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

// The id of an attachment's parent, and then its own. Attachments are returned in this order.
using AttachmentKey = std::pair<int64_t, int64_t>;

using ParentIds = std::unordered_map<RelationKey, int64_t, RelationKey::Hash>;

// Appends the matching attachments of these parents in order. If parents share a key, such as a copied GlobalID, the
// first one has the attachments. `parentIds` holds the parents of all calls.
void addAttachmentsOf(ICursor& parents, const AttachmentStorage& storage, IQueryFilter& filter, const TimeLimit& limit,
                      ParentIds& parentIds, std::vector<AttachmentKey>& found) {
  const KeyField primaryKey = keyFieldAt(storage.relationshipClass(), vornRelRoleOrigin);
  const KeyField foreignKey = keyFieldAt(storage.relationshipClass(), vornRelRoleDestination);
  KeySearch attachments(foreignKey);
  for (Ref<IRow> parent; fetchRow(parents, parent);) {
    limit.check();
    const auto key = foreignKey.keyOf(*parent, primaryKey.indexIn(*parent));
    if (key && parentIds.emplace(*key, ask(*parent, &IRow::get_OID)).second) attachments.add(key);
  }

  const ptrdiff_t first = std::ssize(found);
  const Ref<ICursor> rows = attachments.open(&filter, VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    limit.check();
    found.emplace_back(parentIds.at(foreignKey.keyOf(*row, foreignKey.index()).value()), ask(*row, &IRow::get_OID));
  }
  std::sort(found.begin() + first, found.end());
}

// Searches for some of the matching rows, in the order of this field.
Ref<ICursor> searchPage(const KeyField& order, IQueryFilter& filter, int32_t offset, int32_t limit) {
  const Ref<IQueryFilter> paged = selections::copyOfFilter(&filter);
  check(queryOrThrow<IQueryFilterDefinition>(paged)->put_PostfixClause(
      BString(u"ORDER BY " + columnInClause(order.table(), order.name()))));
  check(queryOrThrow<IQueryFilterDefinition3>(paged)->SetOffsetAndLimit(offset, limit));
  return searchTable(order.table(), paged, VARIANT_TRUE);
}

// Returns the parents of the matching attachments, or null if there are more than `few` attachments.
Ref<ICursor> searchParentsOfFew(const AttachmentStorage& storage, const MerivalUtil::AttachmentFilters& filters,
                                int32_t few, const TimeLimit& limit) {
  const KeyField foreignKey = keyFieldAt(storage.relationshipClass(), vornRelRoleDestination);
  KeySearch parents(keyFieldAt(storage.relationshipClass(), vornRelRoleOrigin));
  // In this order, SQLite reads an index that has everything but the data.
  const Ref<ICursor> rows = searchPage(foreignKey, *filters.attachments, 0, few + 1);
  int32_t count = 0;
  for (Ref<IRow> row; fetchRow(*rows, row); ++count) {
    limit.check();
    parents.add(*row, foreignKey.index());
  }
  return count > few ? nullptr : parents.open(filters.parents.get(), VARIANT_TRUE);
}

// Returns the first matching attachments in order: at least `count`, or all. Takes the parents in groups, in the order
// of their ObjectIDs, until they have enough attachments. If many parents have none, it looks whether there are fewer
// attachments than such parents, and then goes by the attachments instead.
std::vector<AttachmentKey> findAttachments(const AttachmentStorage& storage, IStringArray& parentGlobalIds,
                                           const MerivalUtil::AttachmentFilters& filters, int64_t count) {
  const TimeLimit limit;
  for (const auto& filter : {filters.parents, filters.attachments})
    limitTime(filter.get(), std::chrono::milliseconds(kMostTime).count());
  std::vector<AttachmentKey> found;
  ParentIds parentIds;
  const auto addAttachments = [&](const Ref<ICursor>& parents) {
    addAttachmentsOf(*parents, storage, *filters.attachments, limit, parentIds, found);
  };

  ITable& owner = storage.owner();
  const KeyField id(owner, ask(owner, &ITable::get_OIDFieldName).view());
  const std::u16string idColumn = columnInClause(owner, id.name());
  const BString where = ask(*filters.parents, &IQueryFilter::get_WhereClause);
  const auto selectParents = [&](const std::u16string& condition) {
    check(filters.parents->put_WhereClause(BString(bothClauses(where.view(), condition))));
  };
  const bool hasGroups = !ask(parentGlobalIds, &IStringArray::get_Count) && takesSqliteClauses(owner);
  std::u16string isLater;  // the condition that leaves out the earlier groups
  int64_t parentCount = 0;
  // The limit of the last call to searchParentsOfFew. The next call waits until at least twice as many parents have had
  // no attachments.
  int32_t few = 0;
  for (int32_t size = std::clamp<int64_t>(count, 1, 1000); hasGroups; size = std::min(2 * size, 100'000)) {
    Ref<IRow> last;
    if (!fetchRow(*searchPage(id, *filters.parents, size - 1, 1), last)) break;
    const std::u16string lastId = toUtf16(fmt::to_string(ask(*last, &IRow::get_OID)));
    selectParents(bothClauses(isLater, idColumn + u" <= " + lastId));
    addAttachments(searchTable(owner, filters.parents, VARIANT_TRUE));
    if (std::ssize(found) >= count) return found;

    selectParents(isLater = idColumn + u" > " + lastId);
    parentCount += size;
    const int64_t withoutAttachments = parentCount - std::ssize(found);
    if (withoutAttachments < 2 * few) continue;
    few = std::clamp<int64_t>(withoutAttachments, 1000, INT32_MAX / 2);
    if (const Ref<ICursor> parents = searchParentsOfFew(storage, filters, few, limit)) {
      addAttachments(parents);
      return found;
    }
  }
  addAttachments(searchParents(owner, parentGlobalIds, filters.parents));
  return found;
}

// Each attachment is given its parent's id here, which it would otherwise have to search for. The search goes by the
// parents, because only their index has all fields but the data. Changes the sub-fields of the filter.
Ref<IAttachmentInfoArray> infosOf(const AttachmentStorage& storage, IQueryFilter& filter,
                                  std::span<const AttachmentKey> page) {
  Ref<IFIDSet> parentIds;
  check(create(CLSID_FIDSet, parentIds));
  std::unordered_map<int64_t, size_t> positions;
  for (const auto& [parentId, id] : page) {
    check(parentIds->Add(parentId));
    positions.emplace(id, positions.size());
  }
  std::vector<Ref<IAttachmentInfo>> infos(page.size());
  check(filter.put_SubFields(BString(storage.infoFields())));
  const Ref<ICursor> rows = storage.searchOfParents(*parentIds, filter, VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    const auto position = positions.find(ask(*row, &IRow::get_OID));
    if (position == positions.end()) continue;
    const Ref<IAttachmentImpl> attachment = storage.attachmentOf(*row);
    check(attachment->put_ParentID(page[position->second].first));
    Ref<IAttachmentInfoImpl> info;
    check(create(CLSID_AttachmentInfo, info));
    check(info->InitFromAttachment(query<IAttachment>(attachment).get()));
    infos[position->second] = query<IAttachmentInfo>(info);
  }

  Ref<IAttachmentInfoArray> array;
  check(create(CLSID_AttachmentInfoArray, array));
  for (const auto& info : infos)
    if (info) check(array->Add(info.get()));  // null if the attachment was changed or deleted between the two searches
  return array;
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
    const int64_t start = std::max(resultOffset, 0);
    const int64_t count =
        std::max(resultRecordCount >= 1 ? std::min(resultRecordCount, maxRecordCount) : maxRecordCount, 0);
    const std::vector<AttachmentKey> found = findAttachments(*storage, *parentGlobalIDs, filters, start + count);
    const size_t first = std::min<size_t>(start, found.size());
    return infosOf(*storage, *filters.attachments,
                   std::span(found).subspan(first, std::min<size_t>(count, found.size() - first)));
  });
}

HRESULT AttachmentQueries::get_FieldRoleMap(IIntegerMap** fieldRoles) noexcept {
  return produce(fieldRoles, [&] { return Ref(&manager().requireStorage()->fieldRoles()); });
}

HRESULT AttachmentQueries::SelectAttachmentsOfParents(IFIDSet* parentIDs, ISelectionSet** selection) noexcept {
  if (!parentIDs) return E_INVALIDARG;
  return produce(selection, [&] {
    const auto storage = manager().requireStorage();
    const auto rows = storage->searchOfParents(*parentIDs, *newFilter(storage->infoFields()), VARIANT_TRUE);
    return selections::selectIds(storage->table(), selections::readIds(*rows));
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
