#include "editing/replicas/replica/dataset_lists.h"

#include <optional>

#include <vorn/errors.h>

#include "core/errors.h"
#include "core/replicas/stored_datasets.h"
#include "editing/replicas/recorded_names.h"
#include "editing/replicas/replica/dataset_ids.h"

namespace vorn {
namespace {

// Returns nothing if the dataset cannot be found or opened.
std::optional<int32_t> tryToFindId(IUnknown& workspace, BSTR name, vornDatasetType type) {
  int32_t id = -1;
  const HRESULT result = keepingErrorInfo([&] { return guard([&] { id = findDatasetId(workspace, name, type); }); });
  if (result == error::DatabaseError || result == E_OUTOFMEMORY) throw Failure(result);
  return succeeded(result) ? std::optional(id) : std::nullopt;
}

class DatasetReader {
 public:
  DatasetReader(IReplicaRecord& record, IReplicaDescription3& description, IUnknown& workspace, bool useDefaultParser)
      : description_(description),
        descriptionIds_(queryOrThrow<IReplicaDescriptionImpl>(&description)),
        workspace_(workspace),
        names_(record, &workspace, useDefaultParser, useDefaultParser),
        looksUpIds_(useDefaultParser) {}

  void read(IReplicaDatasetRecord2& record, DatasetLists& datasets) const {
    const BString name = ask(record, &IReplicaDatasetRecord::get_Name);
    const vornDatasetType type = ask(record, &IReplicaDatasetRecord::get_DatasetType);
    const auto parts = names_.split(name);
    BString owner = ask(record, &IReplicaDatasetRecord2::get_Owner);
    BString database = ask(record, &IReplicaDatasetRecord2::get_Database);
    if (owner.empty() && database.empty()) {
      owner = parts.owner;
      database = parts.database;
    }
    const BString second = ask(record, &IReplicaDatasetRecord2::get_SecondName);

    std::optional id = ask(record, &IReplicaDatasetRecord2::get_DatasetID);
    if (id < 0 || looksUpIds_) id = tryToFindId(workspace_, names_.nameInWorkspace(name, parts.table, second), type);
    if (!id) return;

    const auto dataset = createOrThrow<IReplicaDataset2>(CLSID_ReplicaDataset);
    const auto edit = queryOrThrow<IReplicaDatasetEdit>(dataset);
    check(edit->put_Name(parts.table));
    check(edit->put_Database(database));
    check(edit->put_Owner(owner));
    check(edit->put_DatasetType(type));
    check(edit->put_DatasetID(*id));
    check(dataset->put_SecondName(second.empty() ? parts.table : second));
    const auto values = queryOrThrow<IReplicaDatasetImpl>(dataset);
    check(values->put_RecordInteger(ask(record, &IReplicaDatasetRecord2::get_FilterInteger)));
    const auto flags = queryOrThrow<IReplicaDatasetRecordFlags>(&record);
    check(values->put_RecordFlag1(ask(*flags, &IReplicaDatasetRecordFlags::get_RecordFlag1)));
    check(values->put_RecordFlag2(ask(*flags, &IReplicaDatasetRecordFlags::get_RecordFlag2)));

    const bool isDescribed = type == vornDTRelationshipClass
                                 ? describeRelationshipClass(record, name, parts.table, database, owner, *id)
                                 : describe(name, type, *id);
    datasets.all.push_back(dataset);
    if (ask(record, &IReplicaDatasetRecord::get_IsMember) == VARIANT_TRUE) return;
    datasets.included.push_back(dataset);
    if (isDescribed) datasets.described.push_back(dataset);
  }

 private:
  // These store the dataset's id in the description. They return false if the description does not have the dataset.
  bool describe(BSTR name, vornDatasetType type, int32_t id) const {
    int32_t index = -1;
    check(descriptionIds_->FindDatasetByNameAndType(name, type, &index));
    if (index < 0) return false;
    check(descriptionIds_->put_DatasetID(index, id));
    return true;
  }
  bool describeRelationshipClass(IReplicaDatasetRecord& record, BSTR name, BSTR table, BSTR database, BSTR owner,
                                 int32_t id) const {
    Ref<IRelationshipClassInfo> info;
    check(description_.FindRelationshipClassInfoByParts(table, database, owner, info.out()));
    if (!info) {
      // A relationship class without an owner is not found by its parts.
      const auto fullName = createOrThrow<IDatasetName>(CLSID_RelationshipClassName);
      check(fullName->put_Name(name));
      check(description_.FindRelationshipClassInfo(queryOrThrow<IName>(fullName).get(), info.out()));
    }
    if (!info) return false;
    const auto className = query<IName>(ask(*info, &IRelationshipClassInfo::get_RelationshipClassName));
    if (className)
      check(descriptionIds_->AddRelationshipClassInfo(
          className.get(), ask(record, &IReplicaDatasetRecord::get_RelationshipClassValue), id));
    return true;
  }

  IReplicaDescription3& description_;
  const Ref<IReplicaDescriptionImpl> descriptionIds_;
  IUnknown& workspace_;
  const RecordedNames names_;
  const bool looksUpIds_;  // even if the record has them
};

}  // namespace

DatasetLists readDatasetLists(IReplicaRecord& record, IReplicaDescription3& description, IUnknown& workspace,
                              bool useDefaultParser) {
  const DatasetReader reader(record, description, workspace, useDefaultParser);
  DatasetLists datasets;
  for (const auto& item : storedDatasetsOf(record)) reader.read(*item, datasets);
  return datasets;
}

}  // namespace vorn
