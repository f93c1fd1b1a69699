// The values of raster fields. A raster is a block of bytes in an image format; the library never reads its pixels.
#pragma once

#include <vorn/workspace.h>

namespace vorn {

// How a raster is stored. It has no properties.
struct IRasterStorageDef : IUnknown {
  static constexpr Guid iid{"30B9828A-85A6-4228-A7A4-7AFB8A9842CC"};
};
inline constexpr Guid CLSID_RasterStorageDef{"055BDDAF-1B6C-4C6D-A564-75CD588EAE8D"};

// The only format of raster files, and their extension.
inline constexpr char16_t kRasterFormat[] = u"IMAGINE Image";
inline constexpr char kRasterExtension[] = "img";

// Implemented by rasters and raster datasets.
struct IRasterSaveAs : IUnknown {
  static constexpr Guid iid{"C7A92E97-597E-4A69-A872-29CB60B5E0DB"};
  // Writes the raster to `path`, completely or not at all. The file becomes a dataset of `workspace`, so it belongs
  // in the workspace's folder. `format` must be kRasterFormat. `dataset` may be null.
  virtual HRESULT SaveAs(BSTR path, IWorkspace* workspace, BSTR format, IDataset** dataset) noexcept = 0;
};

// A raster file in the folder of a workspace. It also implements IDataset and IRasterSaveAs.
struct IRasterDataset : IUnknown {
  static constexpr Guid iid{"7ACA3D01-0629-11D2-8D24-0000F8780535"};
};

// The IDatasetName of a raster dataset. Open reads the whole file. The name must be a file name without a
// directory that ends in ".img" (otherwise E_INVALIDARG), of a regular file that is not a link (STG_E_FILENOTFOUND).
inline constexpr Guid CLSID_RasterDatasetName{"75BCE6E2-8AF5-478E-8892-FA45CA50AF4D"};

// The value of a raster field. It holds its bytes in memory, and a new one has none. It also implements
// IPersistStream and IClone, which compares the bytes.
struct IRasterValue : IUnknown {
  static constexpr Guid iid{"6B2D0243-7100-4E3F-AA02-5EC12DAF6980"};
  virtual HRESULT get_StorageDef(IRasterStorageDef** definition) noexcept = 0;  // S_OK and null if none
  virtual HRESULT putref_StorageDef(IRasterStorageDef* definition) noexcept = 0;
  // Returns the value's own memory, which is valid until the raster is replaced.
  virtual HRESULT GetBytes(const void** data, uint32_t* size) noexcept = 0;
  virtual HRESULT SetBytes(const void* data, uint32_t size) noexcept = 0;  // copies
  virtual HRESULT get_Raster(IRasterSaveAs** raster) noexcept = 0;
  // Takes the dataset's raster. The value does not depend on the file afterwards.
  virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) noexcept = 0;
};
inline constexpr Guid CLSID_RasterValue{"93D0B191-6BF1-418F-AB89-6F290278C245"};

}  // namespace vorn
