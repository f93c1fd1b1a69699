#include "records/values/value_exchange.h"

#include <vorn/class_ids.h>
#include <vorn/names.h>
#include <vorn/records.h>
#include <vorn/streams.h>

#include "core/rasters/raster.h"
#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

thread_local PendingRasterFiles* innermostRasterFiles = nullptr;

// Returns null only under the rule OmitFile.
Ref<IWorkspace> rasterWorkspace(IPropertySet* properties, WithoutRasterWorkspace rule) {
  Ref<IWorkspace> workspace;
  if (Variant value; properties && hasValue(properties->GetProperty(BString(kRasterWorkspaceProperty), value.out()))) {
    if (value.vt != VT_UNKNOWN) throw Failure(E_INVALIDARG, u"The raster workspace is not an object.");
    workspace = objectIn<IWorkspace>(value);
  }
  if (!workspace && rule == WithoutRasterWorkspace::Fail) throw Failure(E_FAIL, u"There is no raster workspace.");
  return workspace;
}

Ref<IRasterData> exportRaster(IRasterValue& value, IWorkspace* workspace) {
  Ref<IRasterData> data;
  check(create(CLSID_RasterData, data));
  check(data->putref_StorageDef(ask(value, &IRasterValue::get_StorageDef).get()));
  const auto raster = queryOrThrow<IRasterSaveAs>(ask(value, &IRasterValue::get_Raster));
  if (!workspace) return data;
  const std::filesystem::path path = GenerateFileName(rasterFolder(*workspace), "rd_", kRasterExtension);
  PendingRasterFiles::add(path);
  Ref<IDataset> saved;
  check(raster->SaveAs(BString(toUtf16(path.native())), workspace, BString(kRasterFormat), saved.out()));
  check(data->put_File(BString(toUtf16(path.filename().native()))));
  return data;
}

// The dataset name accepts plain file names only, so a document cannot reach a file outside the folder.
Ref<IRasterValue> importRaster(IRasterData& data, IWorkspace& workspace) {
  const Ref<IName> name = rasterDatasetName(workspace, ask(data, &IRasterData::get_File).view());
  const auto dataset = queryOrThrow<IRasterDataset>(ask(*name, &IName::Open), E_FAIL);
  Ref<IRasterValue> value;
  check(create(CLSID_RasterValue, value));
  check(value->putref_StorageDef(ask(data, &IRasterData::get_StorageDef).get()));
  check(value->putref_RasterDataset(dataset.get()));
  return value;
}

}  // namespace

std::optional<Variant> blobAsByteArray(const VARIANT& value) {
  const auto blob = objectIn<IByteArrayStream>(value);
  if (!blob) return std::nullopt;
  return ask(*blob, &IByteArrayStream::ExportToVariant);
}

void byteArrayToBlob(Variant& value) {
  if (value.vt != (VT_ARRAY | VT_UI1)) return;
  Ref<IByteArrayStream> blob;
  check(create(CLSID_MemoryStream, blob));
  check(blob->ImportFromVariant(&value));
  value = query<IUnknown>(blob);
}

std::optional<Variant> xmlSubstitute(const VARIANT& value, IPropertySet* properties, WithoutRasterWorkspace rule) {
  if (auto bytes = blobAsByteArray(value)) return bytes;
  const auto raster = objectIn<IRasterValue>(value);
  if (!raster) return std::nullopt;
  return exportRaster(*raster, rasterWorkspace(properties, rule).get());
}

void resolveXmlSubstitute(Variant& value, IPropertySet* properties) {
  if (const auto data = objectIn<IRasterData>(value))
    value = importRaster(*data, *rasterWorkspace(properties, WithoutRasterWorkspace::Fail));
  else
    byteArrayToBlob(value);
}

PendingRasterFiles::PendingRasterFiles() noexcept : outer_(std::exchange(innermostRasterFiles, this)) {}

PendingRasterFiles::~PendingRasterFiles() {
  innermostRasterFiles = outer_;
  std::error_code ignored;
  for (const std::filesystem::path& path : paths_) std::filesystem::remove(path, ignored);
}

void PendingRasterFiles::add(const std::filesystem::path& path) {
  if (innermostRasterFiles) innermostRasterFiles->paths_.push_back(path);
}

}  // namespace vorn
