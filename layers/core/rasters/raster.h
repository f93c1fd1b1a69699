// The object behind IRasterSaveAs, which raster values and raster datasets share.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include <vorn/rasters.h>

#include "platform/component.h"

namespace vorn {

// Never null. The bytes are immutable, so copies of a raster share them.
using RasterBytes = std::shared_ptr<const std::string>;

Ref<IRasterSaveAs> newRaster(RasterBytes bytes);

// Throws E_INVALIDARG if the dataset is not one of this library.
RasterBytes bytesOfDataset(IRasterDataset& dataset);

// Returns the folder that holds a workspace's raster files: the one that contains the workspace. Throws on a failure.
std::filesystem::path rasterFolder(IWorkspace& workspace);

// Returns the name of a raster file in that folder. Throws on a failure.
Ref<IName> rasterDatasetName(IWorkspace& workspace, std::u16string_view file);

}  // namespace vorn
