/*
 * Keeps two lists that can share records: the datasets, whose positions are the indexes that
 * callers use, and the relationship classes. `AddDataset` rejects duplicates and unsuitable names,
 * splits the full name into table, database and owner, and hands the record to `append`, which
 * chooses the lists. Full names are looked up through the hashed index, while IDs and name parts
 * need a linear scan. The Find methods report a miss as S_FALSE. Removing a dataset moves the
 * later ones down by one, so indexes obtained earlier must be looked up again.
 */
#include "editing/replicas/described_datasets.h"

#include <vorn/names.h>
#include <vorn/workspace.h>

#include "core/workspace/schema_readers.h"
#include "editing/replicas/replica_description.h"
#include "framework/collections/enumerators.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Returns the position of the first record that matches, or -1.
template <class List, class Matches>
int32_t firstOf(const List& list, const Matches& matches) noexcept {
  const auto found = std::ranges::find_if(list, [&](const auto& item) { return matches(recordOf(item)); });
  return found == list.end() ? -1 : static_cast<int32_t>(found - list.begin());
}

// The parts of a qualified name, as a caller gives them.
struct NameParts {
  // Callers fill this by position, so the order must stay table, database, owner. `DatasetRecord`
  // declares owner before database.
  BSTR tableName, database, owner;

  // An absent part equals an empty one, but the table name must be present.
  bool match(const DatasetRecord& record) const noexcept {
    // Case is ignored, as it is in the index by full name.
    const auto isSame = [](const BString& a, BSTR b) { return FoldCaseEqual()(a.view(), view(b)); };
    return record.tableName && tableName && isSame(record.tableName, tableName) && isSame(record.database, database) &&
           isSame(record.owner, owner);
  }
};

// These return the position of the dataset or relationship class with these parts, or -1. A relationship class without
// an owner is never found.
int32_t positionByParts(const DescribedDatasets::Datasets& datasets, const NameParts& parts,
                        vornDatasetType type) noexcept {
  // This compares the stored `type`, which `SetDatasetParts` can change, and not the `nameType`
  // that the searches by name and by ID use.
  return firstOf(datasets, [&](const DatasetRecord& each) { return each.type == type && parts.match(each); });
}
int32_t positionByParts(const DescribedDatasets::RelationshipClasses& classes, const NameParts& parts) noexcept {
  return firstOf(classes, [&](const DatasetRecord& each) { return !each.owner.empty() && parts.match(each); });
}

HRESULT answerPosition(int32_t* index, int32_t position) noexcept {
  // The position is written even on a miss, so the caller gets -1 together with S_FALSE.
  RETURN_IF_FAILED(answer(index, position));
  return position < 0 ? S_FALSE : S_OK;
}

void setParts(DatasetRecord& record, BSTR tableName, BSTR database, BSTR owner) {
  // A failure becomes an exception here, so callers must run this inside `guard`.
  check(keep(record.tableName, tableName));
  check(keep(record.database, database));
  check(keep(record.owner, owner));
}

// Whether a replica can contain a dataset with this name.
bool canTakePart(IName* name, vornDatasetType type) noexcept {
  // Names with either interface qualify whatever their type; the list of types below matters just
  // for the rest.
  if (query<ITableName>(name) || query<IReplicableDatasetName>(name)) return true;
  // The library has no other use for type 29.
  constexpr int32_t kOtherTypes[] = {vornDTRelationshipClass, vornDTToolbox, vornDTParcelFabric, 29,
                                     vornDTParcelDataset};
  return std::ranges::find(kOtherTypes, type) != std::end(kOtherTypes);
}

// Datasets of these types consist of others, which take part with them.
bool hasMembers(vornDatasetType type) noexcept { return type == vornDTParcelFabric || type == vornDTParcelDataset; }

}  // namespace

// --- The lists --------------------------------------------------------------------------------------

void DescribedDatasets::append(const SharedDatasetRecord& record) {
  // For example, a relationship class with a table ends up in both lists with one shared record,
  // so a new ID or exclusion flag shows in both. One without a table gets no dataset index.
  const bool isRelationshipClass = record->nameType == vornDTRelationshipClass;
  if (isRelationshipClass)
    relationshipClasses_.append(Ref<RelationshipClassInfo>::adopt(new RelationshipClassInfo(record)));
  if (!isRelationshipClass || query<ITableName>(record->name)) datasets_.append(record);
}

DatasetRecord* DescribedDatasets::findRelationshipClass(std::u16string_view fullName) const noexcept {
  // A miss needs no check of its own, because `at` returns null for position -1.
  return relationshipClasses_.at(relationshipClasses_.find(fullName, vornDTRelationshipClass));
}

void DescribedDatasets::removeRelationshipClass(std::u16string_view fullName) noexcept {
  const int32_t position = relationshipClasses_.find(fullName, vornDTRelationshipClass);
  if (position >= 0) relationshipClasses_.remove(position);
}

void DescribedDatasets::clearDatasets() noexcept {
  relationshipClasses_.clear();
  datasets_.clear();
}

// --- Looking up ------------------------------------------------------------------------------------

HRESULT DescribedDatasets::get_DatasetName(int32_t index, IName** name) noexcept {
  const DatasetRecord* const record = dataset(index);
  return record ? answer(name, record->name) : E_INVALIDARG;
}

HRESULT DescribedDatasets::FindDataset(IName* name, int32_t* index) noexcept {
  // Setting -1 first means that a name without `IDatasetName` still leaves a defined index.
  RETURN_IF_FAILED(answer(index, -1));
  const auto dataset = query<IDatasetName>(name);
  if (!dataset) return S_FALSE;
  return guard([&] {
    return FindDatasetByNameAndType(ask(*dataset, &IDatasetName::get_Name), ask(*dataset, &IDatasetName::get_Type),
                                    index);
  });
}

HRESULT DescribedDatasets::FindDatasetByNameAndType(BSTR name, vornDatasetType type, int32_t* index) noexcept {
  // A null name is a miss; it is not looked up as an empty name.
  return answerPosition(index, name ? datasets_.find(view(name), type) : -1);
}

HRESULT DescribedDatasets::FindDatasetByIDAndType(int32_t id, vornDatasetType type, int32_t* index) noexcept {
  return answerPosition(index, firstOf(datasets_, [&](const DatasetRecord& each) {
                          return each.datasetId == id && each.nameType == type;
                        }));
}

HRESULT DescribedDatasets::FindDatasetByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                              int32_t* index) noexcept {
  return answerPosition(index, positionByParts(datasets_, {tableName, database, owner}, type));
}

HRESULT DescribedDatasets::FindRelationshipClassInfoByParts(BSTR tableName, BSTR database, BSTR owner,
                                                            IRelationshipClassInfo** info) noexcept {
  RETURN_IF_FAILED(clearOut(info));
  const int32_t position = positionByParts(relationshipClasses_, {tableName, database, owner});
  return position < 0 ? S_FALSE : answer(info, relationshipClasses_[position]);
}

HRESULT DescribedDatasets::FindRelationshipClassInfo(IName* name, IRelationshipClassInfo** info) noexcept {
  if (!name) return E_POINTER;
  RETURN_IF_FAILED(clearOut(info));
  return guard([&] {
    const auto dataset = query<IDatasetName>(name);
    if (!dataset) return S_FALSE;
    const BString fullName = ask(*dataset, &IDatasetName::get_Name);
    // The type of the given name is not compared. A table name with the same text as a
    // relationship class therefore finds that class.
    const int32_t position = relationshipClasses_.find(fullName.view(), vornDTRelationshipClass);
    return position < 0 ? S_FALSE : answer(info, relationshipClasses_[position]);
  });
}

HRESULT DescribedDatasets::get_RelationshipClassInfos(IEnumRelationshipClassInfo** infos) noexcept {
  // The enumerator receives its own vector of references, so adding or removing relationship
  // classes later does not disturb an enumeration in progress.
  return produce(infos, [&] {
    return make<SimpleEnumerator2<IEnumRelationshipClassInfo>, IEnumRelationshipClassInfo>(
        std::vector<Ref<IRelationshipClassInfo>>(relationshipClasses_.begin(), relationshipClasses_.end()));
  });
}

HRESULT DescribedDatasets::get_HasIncludedRelationshipClass(VARIANT_BOOL* has) noexcept {
  // An empty list gives false.
  return answer(has,
                std::ranges::any_of(relationshipClasses_, [](const auto& each) { return !each->record().isExcluded; }));
}

// --- Changing --------------------------------------------------------------------------------------

DatasetRecord* DescribedDatasets::findByParts(BSTR tableName, BSTR database, BSTR owner,
                                              vornDatasetType type) noexcept {
  const NameParts parts{tableName, database, owner};
  // Relationship classes are searched in their own list because those without a table are missing
  // from `datasets_`.
  return type == vornDTRelationshipClass ? relationshipClasses_.at(positionByParts(relationshipClasses_, parts))
                                         : datasets_.at(positionByParts(datasets_, parts, type));
}

HRESULT DescribedDatasets::PutDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                               int32_t id) noexcept {
  DatasetRecord* const record = findByParts(tableName, database, owner, type);
  if (record) record->datasetId = id;
  // A missing relationship class is not an error, but a missing dataset of another type is.
  return record || type == vornDTRelationshipClass ? S_OK : E_FAIL;
}

HRESULT DescribedDatasets::GetDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                               int32_t* id) noexcept {
  const DatasetRecord* const record = findByParts(tableName, database, owner, type);
  // The output is written before the result is decided, so a miss leaves -1 in it even when the
  // call returns E_FAIL.
  RETURN_IF_FAILED(answer(id, record ? record->datasetId : -1));
  return record || type == vornDTRelationshipClass ? S_OK : E_FAIL;
}

HRESULT DescribedDatasets::SetDatasetParts(int32_t index, vornDatasetType type, BSTR tableName, BSTR database,
                                           BSTR owner) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  return guard([&] {
    // The parts come first, so that a failure among them leaves the old type in place.
    setParts(*record, tableName, database, owner);
    record->type = type;
  });
}

HRESULT DescribedDatasets::SetRelationshipClassParts(BSTR name, BSTR tableName, BSTR database, BSTR owner) noexcept {
  DatasetRecord* const record = findRelationshipClass(view(name));
  if (!record) return S_FALSE;
  return guard([&] { setParts(*record, tableName, database, owner); });
}

HRESULT DescribedDatasets::SetRelationshipClassPartsByID(int32_t id, BSTR tableName, BSTR database,
                                                         BSTR owner) noexcept {
  return guard([&] {
    for (const auto& info : relationshipClasses_) {
      DatasetRecord& record = info->record();
      // The loop does not stop at the first match: every relationship class with this ID gets the
      // new parts.
      if (record.datasetId != id) continue;
      // A null or empty database keeps the one that the record has. With a stored database "db1"
      // and an empty argument, the table and owner change and "db1" stays.
      const BSTR newDatabase = SysStringLen(database) ? database : BSTR(record.database);
      setParts(record, tableName, newDatabase, owner);
    }
  });
}

HRESULT DescribedDatasets::putref_DatasetSelectionIDs(int32_t index, IFIDSet* ids) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  record->selectionIds = ids;
  // The old set belongs to the previous IDs. Dropping it and clearing the flag makes
  // `get_DatasetSelectionSet` select the rows anew.
  record->selection = nullptr;
  record->isSelectionCurrent = false;
  return S_OK;
}

HRESULT DescribedDatasets::AddDataset(IName* name, int32_t* index, IUnknown* parser) noexcept {
  // The parser may offer either interface; if it has both, `ISQLSyntax` does the splitting.
  const auto syntax = query<ISQLSyntax>(parser);
  const auto rules = query<INamingRules>(parser);
  if (!name || (!syntax && !rules)) return E_POINTER;
  RETURN_IF_FAILED(answer(index, -1));
  return guard([&]() -> HRESULT {
    const auto record = std::make_shared<DatasetRecord>(name);
    const vornDatasetType type = record->type = record->nameType;
    *index = datasets_.find(record->fullName, type);
    // For a duplicate, `*index` already holds the position of the existing dataset. If that is 3,
    // the caller gets 3 with S_FALSE, whereas a name that cannot take part gives -1.
    if (*index >= 0 || !query<IDatasetName>(name) || !canTakePart(name, type)) return S_FALSE;
    // This must agree with the condition in `append`. Otherwise the index reported below would
    // belong to another dataset.
    const bool isIndexed = type != vornDTRelationshipClass || query<ITableName>(name);
    // A relationship class without a table is not in `datasets_`, so the search above cannot
    // detect its duplicate.
    if (!isIndexed && findRelationshipClass(record->fullName)) return S_FALSE;

    using schema_readers::TableNameParts;
    const BString fullName(record->fullName);
    const TableNameParts parts = syntax ? TableNameParts(*syntax, fullName) : TableNameParts(*rules, fullName);
    // The parts are set before `append`, so a name that cannot be split adds nothing to the lists.
    setParts(*record, parts.table, parts.database, parts.owner);
    // These types replace the record's defaults, a row filter type of 2 and the use of geometry.
    if (type == vornDTTable || type == vornDTRelationshipClass) {
      record->rowFilterType = 0;
      record->useGeometry = VARIANT_FALSE;
    }
    append(record);
    // The index is taken before the members are added, since they go behind this dataset and would
    // change the size.
    if (isIndexed) *index = datasets_.size() - 1;
    if (hasMembers(type)) addMembers(name, parser);
    return S_OK;
  });
}

void DescribedDatasets::addMembers(IName* name, IUnknown* parser) {
  const auto source = query<IMemberDatasetNames>(name);
  const auto members = source ? ask(*source, &IMemberDatasetNames::get_MemberNames) : nullptr;
  if (!members) return;
  for (Ref<IDatasetName> member; fetched(members->Next(member.out()));) {
    int32_t index;
    // This recurses, so a member that itself consists of datasets brings in its own members too.
    check(AddDataset(query<IName>(member).get(), &index, parser));
    // A member that was already listed comes back with its existing index and is marked as well. A
    // refused one has index -1 and therefore no record to mark.
    if (DatasetRecord* const record = dataset(index)) record->isMember = VARIANT_TRUE;
  }
}

HRESULT DescribedDatasets::AddRelationshipClassInfo(IName* name, int32_t value, int32_t id) noexcept {
  if (!name) return E_POINTER;
  return guard([&] {
    // The new record serves first to read the full name. If the class is already known, the record
    // is discarded and just the value and ID of the existing one change.
    const auto added = std::make_shared<DatasetRecord>(name);
    DatasetRecord* const existing = findRelationshipClass(added->fullName);
    DatasetRecord& record = existing ? *existing : *added;
    record.relationshipValue = value;
    record.datasetId = id;
    if (existing) return;
    record.type = vornDTRelationshipClass;
    // This bypasses `append`, so the class gets no dataset index even if it has a table.
    relationshipClasses_.append(Ref<RelationshipClassInfo>::adopt(new RelationshipClassInfo(added)));
  });
}

HRESULT DescribedDatasets::RemoveDatasetByParts(BSTR tableName, BSTR database, BSTR owner,
                                                vornDatasetType type) noexcept {
  int32_t index;
  const HRESULT result = FindDatasetByParts(tableName, database, owner, type, &index);
  // S_FALSE from the search is passed on, so removing an absent dataset is not a failure.
  return result == S_OK ? RemoveDataset(index) : result;
}

HRESULT DescribedDatasets::RemoveDataset(int32_t index) noexcept {
  const DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  // The relationship class must go first: `record` and its name are still held by `datasets_`
  // here, but removing the dataset may free them.
  if (record->nameType == vornDTRelationshipClass) removeRelationshipClass(record->fullName);
  datasets_.remove(index);
  return S_OK;
}

}  // namespace vorn
