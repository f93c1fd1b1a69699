// The objects that carry the rows of a record set through streams and XML, and the options for writing them.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IRasterStorageDef;

// The values of one row, in field order. An index outside them gives E_INVALIDARG.
//
// A record also implements IPersistStream and IXMLSerialize. Blobs are written as byte arrays, and byte arrays are
// read as blobs. A stream holds geometries without their spatial reference. In XML, a raster becomes a file in the
// folder of the workspace that the document's property kRasterWorkspaceProperty holds; without it, E_FAIL.
struct IRecord : IUnknown {
  static constexpr Guid iid{"7FC39E06-D6F0-456D-B3F4-2AD431CC7ECF"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Value(int32_t index, VARIANT* value) noexcept = 0;
  virtual HRESULT AddValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT put_Value(int32_t index, const VARIANT* value) noexcept = 0;
};

inline constexpr char16_t kRasterWorkspaceProperty[] = u"RasterWorkspace";

// Stands for a raster value in XML. Deserializing fails with E_FAIL if the file name is empty.
struct IRasterData : IUnknown {
  static constexpr Guid iid{"036EF9E4-BE0F-4471-9CDB-2E7E82248256"};
  virtual HRESULT put_File(BSTR name) noexcept = 0;  // without a directory
  virtual HRESULT get_File(BSTR* name) noexcept = 0;
  virtual HRESULT putref_StorageDef(IRasterStorageDef* definition) noexcept = 0;
  virtual HRESULT get_StorageDef(IRasterStorageDef** definition) noexcept = 0;  // S_OK and null if none
};

// A number that a host keeps with its IGeometryResultOptions. It is not saved, and the library does not use it.
struct IGeometryResultOptionsImpl : IUnknown {
  static constexpr Guid iid{"FF24EC3E-0E70-46E2-A275-537E7C5602EC"};
  virtual HRESULT get_ExtraSetting(int32_t* setting) noexcept = 0;  // -1 until it is set
  virtual HRESULT put_ExtraSetting(int32_t setting) noexcept = 0;   // E_INVALIDARG below -1
  virtual HRESULT get_HasExtraSetting(VARIANT_BOOL* isSet) noexcept = 0;
};

// Like IDocumentVersionSupport, but the substitute is a VT_UNKNOWN. If there is none, the value may stay as it is, so
// pass an empty one. SaveObject does not consult it.
struct IDocumentVersionSupportGEN : IUnknown {
  static constexpr Guid iid{"BB75DA81-8DFE-4122-A9C2-86F07C539AD5"};
  virtual HRESULT IsSupportedAtVersion(int32_t documentVersion, VARIANT_BOOL* supported) noexcept = 0;
  virtual HRESULT ConvertToSupportedObject(int32_t documentVersion, VARIANT* object) noexcept = 0;
};

}  // namespace vorn
