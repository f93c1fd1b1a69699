#include "editing/replicas/replica/dataset_ids.h"

#include <fmt/format.h>

#include <vorn/errors.h>
#include <vorn/rasters.h>
#include <vorn/relationships.h>
#include <vorn/unused_slots.h>

#include "core/sql/sql.h"
#include "core/workspace/system_tables.h"
#include "framework/text/utf8.h"
#include "names/enumerators/schema_readers.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

constexpr vornDatasetType kRasterCatalog{16}, kParcelFabric{22}, kParcelDataset{38};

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

// The datasets that a system table lists. All of these tables have the columns ID and Name.
int32_t listedId(IUnknown& workspace, const char16_t* table, BSTR name, std::u16string_view condition = {}) {
  const auto rows = schema_readers::queryRows(
      *queryOrThrow<IWorkspaceOpen>(&workspace),
      schema_readers::systemTableName(*queryOrThrow<IWorkspaceTableNaming>(&workspace), table).view(),
      std::array{BString(u"ID")}, bothClauses(u"Name = " + sqlText(view(name)), condition));
  if (rows.empty()) throw Failure(error::DatasetNotFound);
  return rows.front().number(0);
}

}  // namespace

int32_t findDatasetId(IUnknown& workspace, BSTR name, vornDatasetType type) {
  BString qualified;
  check(queryOrThrow<IWorkspaceTableNaming>(&workspace)->QualifyDatasetName(name, qualified.out()));
  switch (int32_t{type}) {
    case vornDTFeatureDataset:
      return listedId(workspace, c_tnFeatureDatasets, qualified);
    case vornDTGeometricNetwork:
      return listedId(workspace, c_tnGeomNetworks, qualified);
    case vornDTTopology:
      return listedId(workspace, c_tnTopologies, qualified);
    case kParcelFabric:
    case kParcelDataset:
      return listedId(workspace, c_tnExtensionDatasets, qualified,
                      c_fnExtensionDatasetsDatasetType + toUtf16(fmt::format(" = {}", int32_t{type})));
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
    case kRasterCatalog:
      return classIdOf(opened<IRasterTables>(workspace, &IRasterTables::OpenCatalog, qualified));
    default:
      return -1;
  }
}

}  // namespace vorn
