// Converts the object values of rows to what streams and XML hold in their place, and back: a blob is exchanged for
// a byte array, a raster for a file and a RasterData that names it. The functions throw on a failure.
#pragma once

#include <optional>

#include <vorn/collections.h>
#include <vorn/ref.h>

namespace vorn {

// Returns the bytes of a blob as VT_ARRAY | VT_UI1, or nothing for any other value.
std::optional<Variant> blobAsByteArray(const VARIANT& value);
// Replaces a byte array by a new blob. Other values are left unchanged.
void byteArrayToBlob(Variant& value);

// What happens to a raster if the document's properties have no raster workspace.
enum class WithoutRasterWorkspace {
  Fail,      // E_FAIL
  OmitFile,  // no file is written, and the RasterData has an empty file name
};

// Returns what XML holds in place of a blob or a raster, or nothing if the value is written as it is. `properties`
// are the document's, and may be null.
std::optional<Variant> xmlSubstitute(const VARIANT& value, IPropertySet* properties, WithoutRasterWorkspace rule);
// Replaces a substitute that was read from XML by the value that it stands for.
void resolveXmlSubstitute(Variant& value, IPropertySet* properties);

}  // namespace vorn
