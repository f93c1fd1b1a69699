#include "editing/replicas/replica/dataset_ids.h"

#include <fmt/format.h>

#include <vorn/dataset_registration.h>
#include <vorn/errors.h>
#include <vorn/rasters.h>
#include <vorn/relationships.h>
#include <vorn/system_tables.h>
#include <vorn/topologies.h>
#include <vorn/unused_slots.h>

#include "core/errors.h"
#include "core/sql/sql.h"
#include "core/workspace/schema_readers.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The optional interface of a workspace that stores rasters in tables.
struct OpenRasterDataset : Unused<IUnknown, 3, 4> {
  virtual HRESULT OpenDataset(BSTR name, IUnknown** dataset) noexcept = 0;
};
struct IRasterTables : Unused<OpenRasterDataset, 6, 8> {
  static constexpr Guid iid{"C8778A65-0E27-4CB5-9A50-A7471B398EA7"};
  virtual HRESULT OpenCatalog(BSTR name, IUnknown** catalog) noexcept = 0;
};
// Implemented by the names of the raster datasets in such tables.
struct IRasterTableName : Unused<IUnknown, 3, 13> {
  static constexpr Guid iid{"5F9195B9-D40D-4015-B0BE-153D0D8E2C75"};
  virtual HRESULT get_Table(IUnknown** table) noexcept = 0;
};

int32_t classIdOf(const Ref<IUnknown>& table) {
  return ask(*queryOrThrow<IObjectClass>(table), &IObjectClass::get_ObjectClassID);
}

// Calls a method that opens a dataset by name.
template <class I, class Interface, class Dataset>
Ref<IUnknown> opened(IUnknown& workspace, HRESULT (Interface::*open)(BSTR, Dataset**) noexcept, BSTR name) {
  Ref<Dataset> dataset;
  check((*queryOrThrow<I>(&workspace).*open)(name, dataset.out()));
  return Ref<IUnknown>(dataset);
}

int32_t registeredId(const Ref<IUnknown>& dataset) {
  return ask(*queryOrThrow<IDatasetRegistration>(dataset), &IDatasetRegistration::get_RegistrationID);
}

// A network can only be opened through its feature dataset.
Ref<IUnknown> openNetwork(IUnknown& workspace, BSTR name) {
  Ref<IEnumDataset> containers;
  check(queryOrThrow<IWorkspace>(&workspace)->get_Datasets(vornDTFeatureDataset, containers.out()));
  for (Ref<IDataset> container; fetched(containers->Next(container.out()));) {
    Ref<IDataset> network;
    checkExcept<error::DatasetNotFound>(
        queryOrThrow<INetworkContainer>(container)->get_NetworkByName(name, network.out()));
    if (network) return network;
  }
  throw Failure(error::DatasetNotFound);
}

// Extension datasets have no common interface with an id, so their system table is read.
int32_t extensionDatasetId(IUnknown& workspace, BSTR name, int32_t type) {
  const auto rows = schema_readers::queryRows(
      *queryOrThrow<IWorkspaceOpen>(&workspace),
      schema_readers::systemTableName(*queryOrThrow<IWorkspaceTableNaming>(&workspace), c_tnExtensionDatasets).view(),
      std::array{BString(u"ID")},
      bothClauses(u"Name = " + sqlText(view(name)),
                  c_fnExtensionDatasetsDatasetType + toUtf16(fmt::format(" = {}", type))));
  if (rows.empty()) throw Failure(error::DatasetNotFound);
  return rows.front().number(0);
}

}  // namespace

int32_t findDatasetId(IUnknown& workspace, BSTR name, vornDatasetType type) {
  BString qualified;
  check(queryOrThrow<IWorkspaceTableNaming>(&workspace)->QualifyDatasetName(name, qualified.out()));
  switch (type) {
    case vornDTFeatureDataset:
      return registeredId(opened<IWorkspaceOpen>(workspace, &IWorkspaceOpen::OpenFeatureDataset, qualified));
    case vornDTGeometricNetwork:
      return registeredId(openNetwork(workspace, qualified));
    case vornDTTopology:
      return registeredId(opened<IWorkspaceTopologyOpen>(workspace, &IWorkspaceTopologyOpen::OpenTopology, qualified));
    case vornDTParcelFabric:
    case vornDTParcelDataset:
      return extensionDatasetId(workspace, qualified, type);
    case vornDTFeatureClass:
    case vornDTTable:
      return classIdOf(opened<IWorkspaceOpen>(workspace, &IWorkspaceOpen::OpenTable, qualified));
    case vornDTRelationshipClass:
      return ask(*queryOrThrow<IRelationshipClass>(
                     opened<IWorkspaceOpen>(workspace, &IWorkspaceOpen::OpenRelationshipClass, qualified)),
                 &IRelationshipClass::get_RelationshipClassID);
    case vornDTRasterDataset: {
      const auto dataset = opened<IRasterTables>(workspace, &IRasterTables::OpenDataset, qualified);
      const auto fullName = ask(*queryOrThrow<IDataset>(dataset), &IDataset::get_FullName);
      return classIdOf(ask(*queryOrThrow<IRasterTableName>(fullName), &IRasterTableName::get_Table));
    }
    case vornDTRasterCatalog:
      return classIdOf(opened<IRasterTables>(workspace, &IRasterTables::OpenCatalog, qualified));
    default:
      return -1;
  }
}

}  // namespace vorn
