#include "editing/replicas/described_datasets.h"

#include <vorn/names.h>
#include <vorn/workspace.h>

#include "editing/replicas/replica_description.h"
#include "framework/collections/enumerators.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The parts of a qualified name, as a caller gives them.
struct NameParts {
  BSTR tableName, database, owner;

  bool matchDataset(const DatasetRecord& record) const noexcept {
    return matchTable(record) && areSame(record.owner, owner);
  }
  // A relationship class is only found by its owner.
  bool matchRelationshipClass(const DatasetRecord& record) const noexcept {
    return matchTable(record) && !record.owner.empty() && areSame(record.owner, owner);
  }

 private:
  // An absent part equals an empty one.
  static bool areSame(const BString& a, BSTR b) noexcept { return FoldCaseEqual()(a.view(), view(b)); }
  bool matchTable(const DatasetRecord& record) const noexcept {
    return record.tableName && tableName && areSame(record.tableName, tableName) && areSame(record.database, database);
  }
};

void setParts(DatasetRecord& record, BSTR tableName, BSTR database, BSTR owner) {
  check(keep(record.tableName, tableName));
  check(keep(record.database, database));
  check(keep(record.owner, owner));
}

template <class Parser>
void parseName(DatasetRecord& record, Parser& parser) {
  check(parser.ParseTableName(BString(record.fullName), record.database.out(), record.owner.out(),
                              record.tableName.out()));
}

// Whether a replica can contain a dataset with this name.
bool canTakePart(IName* name, vornDatasetType type) noexcept {
  if (query<ITableName>(name) || query<IReplicableDatasetName>(name)) return true;
  constexpr int32_t kOtherTypes[] = {vornDTRelationshipClass, 17, 22, 29, 38};
  return std::ranges::find(kOtherTypes, type) != std::end(kOtherTypes);
}

// Datasets of these types consist of others, which take part with them.
bool hasMembers(vornDatasetType type) noexcept { return int32_t{type} == 22 || int32_t{type} == 38; }

}  // namespace

// --- The lists --------------------------------------------------------------------------------------

void DescribedDatasets::append(const SharedDatasetRecord& record) {
  const bool isRelationshipClass = record->nameType == vornDTRelationshipClass;
  if (isRelationshipClass)
    relationshipClasses_.push_back(Ref<RelationshipClassInfo>::adopt(new RelationshipClassInfo(record)));
  if (!isRelationshipClass || query<ITableName>(record->name)) datasets_.append(record);
}

RelationshipClassInfo* DescribedDatasets::findRelationshipClass(std::u16string_view fullName) const noexcept {
  const auto found = std::ranges::find_if(relationshipClasses_, [&](const Ref<RelationshipClassInfo>& info) {
    return FoldCaseEqual()(info->record().fullName, fullName) && query<IRelationshipClassName>(info->record().name);
  });
  return found == relationshipClasses_.end() ? nullptr : found->get();
}

void DescribedDatasets::removeRelationshipClass(std::u16string_view fullName) noexcept {
  const RelationshipClassInfo* const removed = findRelationshipClass(fullName);
  std::erase_if(relationshipClasses_, [&](const Ref<RelationshipClassInfo>& info) { return info.get() == removed; });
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
  RETURN_IF_FAILED(answer(index, -1));
  const auto dataset = query<IDatasetName>(name);
  if (!dataset) return S_FALSE;
  return guard([&] {
    return FindDatasetByNameAndType(ask(*dataset, &IDatasetName::get_Name), ask(*dataset, &IDatasetName::get_Type),
                                    index);
  });
}

HRESULT DescribedDatasets::FindDatasetByNameAndType(BSTR name, vornDatasetType type, int32_t* index) noexcept {
  RETURN_IF_FAILED(answer(index, name ? datasets_.find(view(name), type) : -1));
  return *index < 0 ? S_FALSE : S_OK;
}

template <class Matches>
HRESULT DescribedDatasets::findFirst(int32_t* index, Matches&& matches) const noexcept {
  const auto found = std::ranges::find_if(datasets_, [&](const SharedDatasetRecord& each) { return matches(*each); });
  const bool exists = found != datasets_.end();
  RETURN_IF_FAILED(answer(index, exists ? found - datasets_.begin() : -1));
  return exists ? S_OK : S_FALSE;
}

HRESULT DescribedDatasets::FindDatasetByIDAndType(int32_t id, vornDatasetType type, int32_t* index) noexcept {
  return findFirst(index, [&](const DatasetRecord& each) { return each.datasetId == id && each.nameType == type; });
}

HRESULT DescribedDatasets::FindDatasetByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                              int32_t* index) noexcept {
  const NameParts parts{tableName, database, owner};
  return findFirst(index, [&](const DatasetRecord& each) { return each.type == type && parts.matchDataset(each); });
}

HRESULT DescribedDatasets::FindRelationshipClassInfoByParts(BSTR tableName, BSTR database, BSTR owner,
                                                            IRelationshipClassInfo** info) noexcept {
  RETURN_IF_FAILED(clearOut(info));
  for (const auto& each : relationshipClasses_)
    if (NameParts{tableName, database, owner}.matchRelationshipClass(each->record())) return answer(info, each);
  return S_FALSE;
}

HRESULT DescribedDatasets::FindRelationshipClassInfo(IName* name, IRelationshipClassInfo** info) noexcept {
  if (!name) return E_POINTER;
  RETURN_IF_FAILED(clearOut(info));
  return guard([&] {
    const auto dataset = query<IDatasetName>(name);
    auto* const found = dataset ? findRelationshipClass(ask(*dataset, &IDatasetName::get_Name).view()) : nullptr;
    return found ? answer(info, found) : S_FALSE;
  });
}

HRESULT DescribedDatasets::get_RelationshipClassInfos(IEnumRelationshipClassInfo** infos) noexcept {
  return produce(infos, [&] {
    return make<SimpleEnumerator2<IEnumRelationshipClassInfo>, IEnumRelationshipClassInfo>(
        std::vector<Ref<IRelationshipClassInfo>>(relationshipClasses_.begin(), relationshipClasses_.end()));
  });
}

HRESULT DescribedDatasets::get_HasIncludedRelationshipClass(VARIANT_BOOL* has) noexcept {
  return answer(has,
                std::ranges::any_of(relationshipClasses_, [](const auto& each) { return !each->record().isExcluded; }));
}

// --- Changing --------------------------------------------------------------------------------------

DatasetRecord* DescribedDatasets::findByParts(BSTR tableName, BSTR database, BSTR owner,
                                              vornDatasetType type) noexcept {
  if (type == vornDTRelationshipClass) {
    Ref<IRelationshipClassInfo> info;
    static_cast<void>(FindRelationshipClassInfoByParts(tableName, database, owner, info.out()));
    return info ? &implementationOf<RelationshipClassInfo>(info.get())->record() : nullptr;
  }
  int32_t index;
  static_cast<void>(FindDatasetByParts(tableName, database, owner, type, &index));
  return dataset(index);
}

HRESULT DescribedDatasets::PutDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                               int32_t id) noexcept {
  DatasetRecord* const record = findByParts(tableName, database, owner, type);
  if (record) record->datasetId = id;
  return record || type == vornDTRelationshipClass ? S_OK : E_FAIL;
}

HRESULT DescribedDatasets::GetDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                               int32_t* id) noexcept {
  const DatasetRecord* const record = findByParts(tableName, database, owner, type);
  RETURN_IF_FAILED(answer(id, record ? record->datasetId : -1));
  return record || type == vornDTRelationshipClass ? S_OK : E_FAIL;
}

HRESULT DescribedDatasets::SetDatasetParts(int32_t index, vornDatasetType type, BSTR tableName, BSTR database,
                                           BSTR owner) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  return guard([&] {
    setParts(*record, tableName, database, owner);
    record->type = type;
  });
}

HRESULT DescribedDatasets::SetRelationshipClassParts(BSTR name, BSTR tableName, BSTR database, BSTR owner) noexcept {
  RelationshipClassInfo* const info = name ? findRelationshipClass(view(name)) : nullptr;
  if (!info) return S_FALSE;
  return guard([&] { setParts(info->record(), tableName, database, owner); });
}

HRESULT DescribedDatasets::SetRelationshipClassPartsByID(int32_t id, BSTR tableName, BSTR database,
                                                         BSTR owner) noexcept {
  return guard([&] {
    for (const auto& info : relationshipClasses_) {
      DatasetRecord& record = info->record();
      if (record.datasetId != id) continue;
      const BSTR newDatabase = SysStringLen(database) ? database : BSTR(record.database);
      setParts(record, tableName, newDatabase, owner);
    }
  });
}

HRESULT DescribedDatasets::AddDataset(IName* name, int32_t* index, IUnknown* parser) noexcept {
  const auto syntax = query<ISQLSyntax>(parser);
  const auto rules = query<INamingRules>(parser);
  if (!name || (!syntax && !rules)) return E_POINTER;
  RETURN_IF_FAILED(answer(index, -1));
  return guard([&]() -> HRESULT {
    const auto record = std::make_shared<DatasetRecord>(name);
    const vornDatasetType type = record->type = record->nameType;
    *index = datasets_.find(record->fullName, type);
    if (*index >= 0 || !query<IDatasetName>(name) || !canTakePart(name, type)) return S_FALSE;
    const bool isIndexed = type != vornDTRelationshipClass || query<ITableName>(name);
    if (!isIndexed && findRelationshipClass(record->fullName)) return S_FALSE;

    if (syntax)
      parseName(*record, *syntax);
    else
      parseName(*record, *rules);
    if (type == vornDTTable || type == vornDTRelationshipClass) {
      record->rowFilterType = 0;
      record->useGeometry = VARIANT_FALSE;
    }
    append(record);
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
    check(AddDataset(query<IName>(member).get(), &index, parser));
    if (DatasetRecord* const record = dataset(index)) record->isMember = VARIANT_TRUE;
  }
}

HRESULT DescribedDatasets::AddRelationshipClassInfo(IName* name, int32_t value, int32_t id) noexcept {
  if (!name) return E_POINTER;
  return guard([&] {
    auto added = std::make_shared<DatasetRecord>(name);
    auto* info = findRelationshipClass(added->fullName);
    if (!info) {
      added->type = vornDTRelationshipClass;
      relationshipClasses_.push_back(Ref<RelationshipClassInfo>::adopt(new RelationshipClassInfo(std::move(added))));
      info = relationshipClasses_.back().get();
    }
    info->record().relationshipValue = value;
    info->record().datasetId = id;
  });
}

HRESULT DescribedDatasets::RemoveDatasetByParts(BSTR tableName, BSTR database, BSTR owner,
                                                vornDatasetType type) noexcept {
  int32_t index;
  const HRESULT result = FindDatasetByParts(tableName, database, owner, type, &index);
  return result == S_OK ? RemoveDataset(index) : result;
}

HRESULT DescribedDatasets::RemoveDataset(int32_t index) noexcept {
  const DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  if (query<IRelationshipClassName>(record->name)) removeRelationshipClass(record->fullName);
  datasets_.remove(index);
  return S_OK;
}

}  // namespace vorn
