/*
 * Keeps the state that dataset names share, and saves and loads it. A name finds its workspace
 * either directly or through a feature dataset name, and the setters change both fields together
 * so that they do not contradict each other. Opening goes through Open, which limits the nesting
 * and then calls the open() of the derived class.
 */
#include "core/names/dataset_name.h"

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "framework/collections/enumerators.h"
#include "platform/nesting.h"

namespace vorn {

Guid nameClassOf(vornDatasetType type) noexcept {
  switch (type) {
    case vornDTFeatureDataset:
      return CLSID_FeatureDatasetName;
    case vornDTFeatureClass:
      return CLSID_FeatureClassName;
    case vornDTGeometricNetwork:
      return CLSID_GeometricNetworkName;
    case vornDTTopology:
      return CLSID_TopologyName;
    case vornDTTable:
      return CLSID_TableName;
    case vornDTRelationshipClass:
      return CLSID_RelationshipClassName;
    // The last two have their name classes in other libraries.
    case vornDTParcelFabric:
      return Guid("5C947220-FFB5-4E71-A059-AF201AE081A6");
    case vornDTParcelDataset:
      return Guid("80A8C846-B5B6-4473-967D-234ABA5F833C");
    default:
      return {};
  }
}

Ref<IWorkspaceName> FdbDatasetName::currentWorkspaceName() const {
  // Asks at each call, so if the feature dataset name has been given another workspace since, that
  // one is used. The stored workspaceName_ does not change with it.
  if (traits_.followsFeatureDataset && featureDatasetName_)
    return ask(*featureDatasetName_, &IDatasetName::get_WorkspaceName);
  return workspaceName_;
}

bool FdbDatasetName::isInWorkspaceOfType(vornWorkspaceType type) const noexcept {
  vornWorkspaceType actual{};
  return workspaceName_ && succeeded(workspaceName_->get_Type(&actual)) && actual == type;
}

HRESULT FdbDatasetName::put_NameString(BSTR name) noexcept {
  return name || traits_.acceptsNullNameString ? keep(nameString_, name) : E_POINTER;
}

HRESULT FdbDatasetName::Open(IUnknown** dataset) noexcept {
  return produce(dataset, [&] {
    const Nesting nesting;  // a name may refer to itself, for example as its own feature dataset
    // Must come before open(), which may open further names and so come back here. A circle of
    // names then ends in a failed check.
    check(nesting.check());
    return queryOrThrow<IUnknown>(open(), E_FAIL);
  });
}

HRESULT FdbDatasetName::putref_WorkspaceName(IWorkspaceName* name) noexcept {
  workspaceName_ = name;
  // A directly set workspace takes the name out of its feature dataset. Otherwise writeHolder
  // would save the old feature dataset name and leave out the new workspace.
  featureDatasetName_ = nullptr;
  return S_OK;
}

HRESULT FdbDatasetName::GetParentNames(vornDatasetType, IEnumDatasetName** names) noexcept {
  return produce(names, [] { return make<EmptyEnum<IEnumDatasetName>, IEnumDatasetName>(); });
}

HRESULT FdbDatasetName::AddParentName(IDatasetName*) noexcept { return error::NotSupported; }

HRESULT FdbDatasetName::setFeatureDatasetName(IDatasetName* name) noexcept {
  Ref<IWorkspaceName> workspaceName;
  // Asked before anything is stored, so a failure leaves both fields as they were.
  if (name) RETURN_IF_FAILED(name->get_WorkspaceName(workspaceName.out()));
  featureDatasetName_ = name;
  workspaceName_ = std::move(workspaceName);
  return S_OK;
}

HRESULT FdbDatasetName::writeHolder(IStream* stream) const noexcept {
  RETURN_IF_FAILED(write(stream, uint16_t{featureDatasetName_ != nullptr}));
  return featureDatasetName_ ? write(stream, featureDatasetName_, true) : writeWorkspaceName(stream);
}

HRESULT FdbDatasetName::readHolder(IStream* stream) noexcept {
  uint16_t hasFeatureDataset = 0;
  RETURN_IF_FAILED(read(stream, hasFeatureDataset));
  if (!hasFeatureDataset) {
    featureDatasetName_ = nullptr;
    return readWorkspaceName(stream);
  }
  Ref<IDatasetName> featureDataset;
  RETURN_IF_FAILED(read(stream, featureDataset));
  // Passing null on would succeed and clear both names, so a set flag without an object is refused
  // here.
  if (!featureDataset) return refuse<IPersistStream>(E_FAIL, u"The stream has no feature dataset name.");
  // The stream holds no workspace name of its own in this case; it is taken from the feature
  // dataset name just read.
  return setFeatureDatasetName(featureDataset.get());
}

uint64_t savedSize(IUnknown* object) {
  Ref<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  check(SaveObject(object, stream.get(), false));
  uint64_t size = 0;
  // Moving by 0 only reports the position, which is the number of bytes written because the stream
  // began empty.
  check(stream->Seek(0, SeekFrom::Current, &size));
  return size;
}

}  // namespace vorn
