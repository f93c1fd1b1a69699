// Converts the object values of rows to what streams and XML hold in their place, and back: a blob is exchanged for
// a byte array, a raster for a file and a RasterData that names it. The functions throw on a failure.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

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

// Deletes the raster files that this thread's calls of xmlSubstitute write during its lifetime, unless `keep` is
// called. It belongs to the thread because the calls also come from ValueArray, by way of the XML serializer.
class PendingRasterFiles {
 public:
  PendingRasterFiles() noexcept;
  ~PendingRasterFiles();
  PendingRasterFiles(const PendingRasterFiles&) = delete;
  PendingRasterFiles& operator=(const PendingRasterFiles&) = delete;

  void keep() noexcept { paths_.clear(); }
  // Adds the path to the thread's innermost object, if there is one.
  static void add(const std::filesystem::path& path);

 private:
  PendingRasterFiles* const outer_;  // may be null
  std::vector<std::filesystem::path> paths_;
};

}  // namespace vorn
