#include "core/names/dataset_name.h"

#include <vorn/errors.h>

#include "framework/collections/enumerators.h"

namespace vorn {

Ref<IUnknown> FdbDatasetName::openWorkspace() const {
  const auto name =
      query<IName>(featureDatasetName_ ? ask(*featureDatasetName_, &IDatasetName::get_WorkspaceName) : workspaceName_);
  if (!name) throw Failure(E_FAIL);
  return ask(*name, &IName::Open);
}

HRESULT FdbDatasetName::put_NameString(BSTR name) noexcept {
  return name || traits_.acceptsNullNameString ? keep(nameString_, name) : E_POINTER;
}

HRESULT FdbDatasetName::Open(IUnknown** dataset) noexcept {
  return produce(dataset, [&] {
    Ref<IUnknown> opened = query<IUnknown>(open());
    if (!opened) throw Failure(E_FAIL);
    return opened;
  });
}

HRESULT FdbDatasetName::putref_WorkspaceName(IWorkspaceName* name) noexcept {
  workspaceName_ = name;
  featureDatasetName_ = nullptr;
  return S_OK;
}

HRESULT FdbDatasetName::GetParentNames(vornDatasetType, IEnumDatasetName** names) noexcept {
  return produce(names, [] { return make<EmptyEnum<IEnumDatasetName>, IEnumDatasetName>(); });
}

HRESULT FdbDatasetName::AddParentName(IDatasetName*) noexcept { return error::NotSupported; }

HRESULT FdbDatasetName::setFeatureDatasetName(IDatasetName* name) noexcept {
  Ref<IWorkspaceName> workspaceName;
  if (name) RETURN_IF_FAILED(name->get_WorkspaceName(workspaceName.out()));
  featureDatasetName_ = name;
  workspaceName_ = std::move(workspaceName);
  return S_OK;
}

uint64_t savedSize(IUnknown* object) {
  Ref<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  check(SaveObject(object, stream.get(), false));
  uint64_t size = 0;
  check(stream->Seek(0, SeekFrom::Current, &size));
  return size;
}

}  // namespace vorn
