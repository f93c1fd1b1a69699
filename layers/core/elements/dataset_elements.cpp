// The data elements of datasets, except that of relationship classes.
#include "core/elements/element_parts.h"

namespace vorn {

class TableDataElement final : public TableElementObject<TableDataElement> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_TableDataElement, .name = u"TableDataElement", .xmlType = u"TableDataElement"};
  static constexpr vornDatasetType datasetType = vornDTTable;
};

class FeatureClassDataElement final
    : public TableElementObject<FeatureClassDataElement, FeatureClassPart, Also<IMeasuredElement, IMeasuredElement>,
                                GeoDatasetPart> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureClassDataElement,
                                   .name = u"FeatureClassDataElement",
                                   .xmlType = u"FeatureClassDataElement"};
  static constexpr vornDatasetType datasetType = vornDTFeatureClass;
};

class FeatureDatasetDataElement final
    : public DatasetElementObject<FeatureDatasetDataElement, GeoDatasetPart, IFeatureDatasetElement> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureDatasetDataElement,
                                   .name = u"FeatureDatasetDataElement",
                                   .xmlType = u"FeatureDatasetDataElement"};
  static constexpr vornDatasetType datasetType = vornDTFeatureDataset;
};

class TopologyDataElement final
    : public DatasetElementObject<TopologyDataElement, GeoDatasetPart, ITopologyElement, ITopologyDefinition> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_TopologyDataElement, .name = u"TopologyDataElement", .xmlType = u"TopologyDataElement"};
  static constexpr vornDatasetType datasetType = vornDTTopology;
  VORN_OBJECT(IStringArray, FeatureClassNames, classNames_)
  VORN_PROPERTY(int32_t, TopologyID, topologyId_, -1)

  ValueProperties properties() {
    return {{u"TopologyID", topologyId_}, {u"FeatureClassNames", u"ArrayOfString", classNames_}};
  }
};

class GeometricNetworkDataElement final : public DatasetElementObject<GeometricNetworkDataElement, GeoDatasetPart,
                                                                      IGeometricNetworkElement, INetworkDefinition> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GeometricNetworkDataElement,
                                   .name = u"GeometricNetworkDataElement",
                                   .xmlType = u"GeometricNetworkDataElement"};
  static constexpr vornDatasetType datasetType = vornDTGeometricNetwork;
  VORN_OBJECT(IStringArray, FeatureClassNames, classNames_)
  VORN_PROPERTY(int32_t, NetworkID, networkId_, -1)

  ValueProperties properties() {
    return {{u"NetworkID", networkId_}, {u"FeatureClassNames", u"ArrayOfString", classNames_}};
  }
};

class CatalogDataElement final : public DatasetElementObject<CatalogDataElement, GeoDatasetPart, ICatalogElement> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_CatalogDataElement, .name = u"CatalogDataElement", .xmlType = u"CatalogDataElement"};
  static constexpr vornDatasetType datasetType = vornDTCatalogDataset;
  VORN_PROPERTY(int32_t, HasAllTypes, hasAllTypes_, 0)

  ValueProperties properties() { return {{u"HasAllTypes", hasAllTypes_}}; }
};

class WorkspaceDataElement final : public DatasetElementObject<WorkspaceDataElement, IWorkspaceElement> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_WorkspaceDataElement, .name = u"WorkspaceDataElement", .xmlType = u"WorkspaceDataElement"};
  static constexpr vornDatasetType datasetType = vornDTContainer;
  HRESULT GetRelease(int32_t* major, int32_t* minor, int32_t* bugfix) noexcept override {
    RETURN_IF_FAILED(clearOut(major, minor, bugfix));
    std::tie(*major, *minor, *bugfix) = std::tie(major_, minor_, bugfix_);
    return S_OK;
  }
  HRESULT SetRelease(int32_t major, int32_t minor, int32_t bugfix) noexcept override {
    std::tie(major_, minor_, bugfix_) = std::tie(major, minor, bugfix);
    return S_OK;
  }

  ValueProperties properties() {
    return {{u"MajorVersion", major_}, {u"MinorVersion", minor_}, {u"BugfixVersion", bugfix_}};
  }

 private:
  int32_t major_ = 0, minor_ = 0, bugfix_ = 0;
};

}  // namespace vorn
