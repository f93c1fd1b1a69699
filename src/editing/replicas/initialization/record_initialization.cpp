// Fills a replica description from the record of a stored replica.
#include <vorn/id_sets.h>
#include <vorn/replicas.h>
#include <vorn/table_naming.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/replicas/stored_datasets.h"
#include "core/tables/searches.h"
#include "editing/replicas/recorded_names.h"
#include "editing/replicas/replica_description.h"

namespace vorn {
namespace {

// Makes the names of datasets in one workspace.
class DatasetNames {
 public:
  explicit DatasetNames(IUnknown* workspace)
      : workspace_(workspace),
        location_(queryOrThrow<IWorkspaceName>(ask(*queryOrThrow<IDataset>(workspace), &IDataset::get_FullName))) {}

  // Returns null if no name class for the type is available.
  Ref<IName> make(vornDatasetType type, BSTR name) const {
    Ref<IDatasetName> made;
    if (!hasValue(create(nameClassOf(type), made))) return nullptr;
    check(made->putref_WorkspaceName(location_.get()));
    check(made->put_Name(name));
    return queryOrThrow<IName>(made);
  }
  // Like make, for a name that the replica tables hold. Returns null if a relationship class does not exist.
  Ref<IName> find(vornDatasetType type, BSTR name) const {
    if (type == vornDTRelationshipClass) {
      const auto workspace = queryOrThrow<IWorkspaceOpen>(workspace_);
      Ref<IUnknown> opened;
      keepingErrorInfo([&] { return workspace->OpenRelationshipClass(name, opened.out()); });
      return opened ? ask(*queryOrThrow<IDataset>(opened), &IDataset::get_FullName) : nullptr;
    }
    BString qualified;
    check(queryOrThrow<IWorkspaceTableNaming>(workspace_)->QualifyDatasetName(name, qualified.out()));
    return make(type, qualified);
  }

 private:
  const Ref<IUnknown> workspace_;
  const Ref<IWorkspaceName> location_;
};

// Adds the datasets of a record to a description and to its name mappings.
class RecordedDatasets {
 public:
  RecordedDatasets(ReplicaDescription& description, INameMappingEdit& mappings, IUnknown* workspace,
                   const RecordedNames& names)
      : description_(description), mappings_(mappings), names_(names), datasetNames_(workspace) {}

  void add(IReplicaDatasetRecord2& item) const {
    const BString name = ask(item, &IReplicaDatasetRecord::get_Name);
    const vornDatasetType type = ask(item, &IReplicaDatasetRecord::get_DatasetType);
    const BString second = ask(item, &IReplicaDatasetRecord2::get_SecondName);
    const auto parts = names_.split(name);
    map(type, name, second);
    const auto dataset = datasetNames_.find(type, names_.nameInWorkspace(name, parts.table, second));
    if (!dataset) return;

    int32_t index;
    check(description_.AddDataset(dataset.get(), &index, &names_.rules()));
    if (index < 0) {
      const BString added = ask(*queryOrThrow<IDatasetName>(dataset), &IDatasetName::get_Name);
      check(description_.SetRelationshipClassParts(added, parts.table, parts.database, parts.owner));
      return;
    }
    check(description_.SetDatasetParts(index, type, parts.table, parts.database, parts.owner));
    check(description_.put_DatasetUseGeometry(index, ask(item, &IReplicaDatasetRecord::get_UseGeometry)));
    setFilter(*description_.datasets().at(index), item);
  }

 private:
  void map(vornDatasetType type, BSTR name, const BString& second) const {
    const auto source = datasetNames_.make(type, name);
    if (!source) return;
    Ref<INameMapping> mapping;
    check(mappings_.AddWithoutContents(source.get()));
    check(queryOrThrow<IEnumNameMapping>(&mappings_)->FindByNameAndType(name, type, mapping.out()));
    if (mapping && !second.empty()) check(mapping->put_TargetName(second));
  }

  static void setFilter(DatasetRecord& dataset, IReplicaDatasetRecord2& item) {
    dataset.isMember = ask(item, &IReplicaDatasetRecord::get_IsMember);
    dataset.rowFilterType = ask(item, &IReplicaDatasetRecord::get_RowFilterType);
    const int32_t filterInteger = ask(item, &IReplicaDatasetRecord2::get_FilterInteger);
    if (filterInteger >= 0) dataset.filterInteger = filterInteger;
    if (BString clause = ask(item, &IReplicaDatasetRecord::get_WhereClause); !clause.empty()) {
      dataset.useWhereClause = VARIANT_TRUE;
      dataset.whereClause = std::move(clause);
    }
    const auto selected = ask(item, &IReplicaDatasetRecord::get_SelectionIDs);
    if (selected && ask(*selected, &IFIDSet::Count) > 0) {
      dataset.useSelection = VARIANT_TRUE;
      dataset.selectionIds = selections::idSetOf(selections::readIds(*selected));
    }
  }

  ReplicaDescription& description_;
  INameMappingEdit& mappings_;
  const RecordedNames& names_;
  const DatasetNames datasetNames_;
};

}  // namespace

HRESULT ReplicaDescription::InitFromRecordEx(IUnknown* source, IUnknown* workspace, VARIANT_BOOL useDefaultRules,
                                             VARIANT_BOOL withDatasets) noexcept {
  const auto record = query<IReplicaRecord>(source);
  if (!record || !workspace) return E_POINTER;
  const HRESULT result = attempt<IReplicaDescription>([&] {
    const auto options = ask(*record, &IReplicaRecord::get_Description);
    if (!options) throw Failure(E_POINTER);
    startInitialization(nullptr, extractionKind_);
    modelType_ = vornReplicaModelType{ask(*options, &IReplicaDescriptionRecord::get_ModelType)};
    using members::copyProperties;
    copyProperties<IReplicaDescriptionRecord2>(
        *this, options.get(),
        {{&IReplicaDescriptionRecord2::get_SpatialRelation, &ReplicaDescription::spatialRelation_},
         {&IReplicaDescriptionRecord2::get_QueryGeometry, &ReplicaDescription::queryGeometry_},
         {&IReplicaDescriptionRecord2::get_BooleanOption4, &ReplicaDescription::booleanOption4_},
         {&IReplicaDescriptionRecord2::get_BooleanOption12, &ReplicaDescription::booleanOption12_},
         {&IReplicaDescriptionRecord2::get_BooleanOption13, &ReplicaDescription::booleanOption13_}});
    copyProperties<IReplicaDescriptionRecordOptions>(
        *this, options.get(),
        {{&IReplicaDescriptionRecordOptions::get_IntegerOption1, &ReplicaDescription::integerOption1_},
         {&IReplicaDescriptionRecordOptions::get_IntegerOption2, &ReplicaDescription::integerOption2_},
         {&IReplicaDescriptionRecordOptions::get_ObjectOption3, &ReplicaDescription::objectOption3_}});
    copyProperties<ISyncDataOptionsImpl>(
        *this, options.get(), {{&ISyncDataOptionsImpl::get_SyncDataOptions, &ReplicaDescription::syncDataOptions_}});
    copyProperties<IReplicaRecord2>(*this, source,
                                    {{&IReplicaRecord2::get_HasVariantValues, &ReplicaDescription::booleanOption6_}});
    copyProperties<IReplicaRecord3>(*this, source,
                                    {{&IReplicaRecord3::get_ObjectValue, &ReplicaDescription::objectOption2_}});
    if (!withDatasets) return;

    const auto mappings = createOrThrow<INameMappingEdit>(CLSID_NameMappings);
    check(mappings->put_ModelType(modelType_));
    nameMappings_ = queryOrThrow<IEnumNameMapping>(mappings);
    const auto values = query<IReplicaRecord2>(record);
    const bool usesSecondNames =
        useDefaultRules || (values && ask(*values, &IReplicaRecord2::get_ShortValue1) == VARIANT_TRUE);
    const RecordedNames names(*record, workspace, useDefaultRules, usesSecondNames);
    const RecordedDatasets datasets(*this, *mappings, workspace, names);
    for (const auto& item : storedDatasetsOf(*record)) datasets.add(*item);
  });
  if (failed(result)) clearDatasets();
  return result;
}

}  // namespace vorn
