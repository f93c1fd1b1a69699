// Rasters, their files and the names of those files.
#include "core/rasters/raster.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/names/dataset_name.h"
#include "core/tables/dataset_defaults.h"
#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/text/utf8.h"

namespace vorn {
namespace {

// Keeps a raster as the undecoded contents of its file, so saving writes the bytes out without
// conversion.
class Raster : public Implements<Raster, IRasterSaveAs> {
 public:
  static constexpr ClassInfo about{.name = u"Raster"};
  explicit Raster(RasterBytes bytes) noexcept : bytes_(std::move(bytes)) {}
  const RasterBytes& bytes() const noexcept { return bytes_; }

  HRESULT SaveAs(BSTR path, IWorkspace* workspace, BSTR format, IDataset** dataset) noexcept override;

 private:
  // Shared with the datasets that SaveAs makes, hence const: a change here would show up in them
  // too.
  const RasterBytes bytes_;
};

class RasterDataset final : public Implements<RasterDataset, IRasterDataset, DatasetDefaults<>, Extends<Raster>> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid{"F7AD008D-71CD-4352-B371-0AA14097F7D2"}, .name = u"RasterDataset", .isCreatable = false};
  RasterDataset(RasterBytes bytes, Ref<IWorkspace> workspace, std::u16string name)
      : Implements(std::move(bytes)), workspace_(std::move(workspace)), name_(std::move(name)) {}

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTRasterDataset); }
  HRESULT get_Category(BSTR* category) noexcept override { return answer(category, u"Raster Dataset"); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, workspace_); }
  HRESULT get_FullName(IName** name) noexcept override {
    return produce<IDataset>(name, [&] { return rasterDatasetName(*workspace_, name_); });
  }

 private:
  const Ref<IWorkspace> workspace_;
  // The file name with its extension but without a folder. RasterDatasetName::open joins it to the
  // workspace's folder.
  const std::u16string name_;
};

HRESULT Raster::SaveAs(BSTR path, IWorkspace* workspace, BSTR format, IDataset** dataset) noexcept {
  // Cleared before anything can fail, so the caller never finds a stale pointer after an error.
  if (dataset) *dataset = nullptr;
  return attempt<IRasterSaveAs>([&] {
    if (!workspace) throw Failure(E_POINTER);
    if (view(format) != kRasterFormat) throw Failure(E_INVALIDARG, u"The raster format is not supported.");
    const std::filesystem::path file = nativePath(view(path));
    writeFile(file, *bytes_);
    // The dataset is optional. It shares the bytes in memory instead of reading the file back, and
    // keeps only the last part of the path: /data/maps/x becomes x.
    if (dataset)
      *dataset = make<RasterDataset, IDataset>(bytes_, workspace, toUtf16(file.filename().native())).detach();
  });
}

// The name may come from a document. The extension also keeps it from naming a workspace file: closing a second
// descriptor of that would release the process's locks on it.
bool isRasterFileName(const std::string& name) {
  // The explicit length 3 keeps the null character in the set. A name with an embedded null could
  // pass the extension test, yet open() would stop at the null and use a different file.
  return name.find_first_of(std::string_view("/\\\0", 3)) == name.npos &&
         name.ends_with(std::string(".") + kRasterExtension);
}

// Reads the whole file into memory. Type and size are taken from the open descriptor, not from the
// path, so they describe the very file that is read, even if the path is replaced meanwhile.
std::string readRasterFile(const std::filesystem::path& path) {
  // Without O_NONBLOCK, opening a named pipe would wait for a writer.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  // Closes the descriptor on every exit, including the throws below. After a failed open the
  // pointer is null, and unique_ptr then skips the deleter.
  const std::unique_ptr<const int, void (*)(const int*)> closer(descriptor >= 0 ? &descriptor : nullptr,
                                                                [](const int* opened) { close(*opened); });
  struct stat status {};
  // Opening a directory for reading succeeds, so the type must be checked as well as the
  // descriptor.
  if (descriptor < 0 || fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode))
    throwPathError(STG_E_FILENOTFOUND, "Cannot open as a regular file", path);
  if (status.st_size > INT32_MAX) throwPathError(STG_E_READFAULT, "The file is too large", path);
  std::string bytes(status.st_size, 0);
  // One read may return less than requested. If the first of 10000 bytes' reads yields 4096, the
  // next asks for 5904 at offset 4096. An empty file skips the loop and gives an empty string.
  for (size_t have = 0; have < bytes.size();) {
    const ssize_t count = TEMP_FAILURE_RETRY(::read(descriptor, bytes.data() + have, bytes.size() - have));
    // Zero means that the file ended before its measured size. Without this test the loop would
    // never finish.
    if (count <= 0) throwPathError(STG_E_READFAULT, "The file cannot be read", path);
    have += count;
  }
  return bytes;
}

}  // namespace

class RasterDatasetName final : public Implements<RasterDatasetName, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RasterDatasetName, .name = u"RasterDatasetName"};
  RasterDatasetName() noexcept : Implements(NameTraits{.type = vornDTRasterDataset}) {}

 private:
  Ref<IUnknown> open() override {
    const std::string file = toUtf8(name_);
    // Checked before the workspace is opened, so that a bad name fails without that work.
    if (!isRasterFileName(file)) throw Failure(E_INVALIDARG, u"Not the name of a raster file: " + name_);
    const auto workspace = queryOrThrow<IWorkspace>(openWorkspace());
    auto bytes = std::make_shared<const std::string>(readRasterFile(rasterFolder(*workspace) / file));
    return make<RasterDataset, IRasterDataset>(std::move(bytes), workspace, name_);
  }
};

Ref<IRasterSaveAs> newRaster(RasterBytes bytes) { return make<Raster, IRasterSaveAs>(std::move(bytes)); }

RasterBytes bytesOfDataset(IRasterDataset& dataset) {
  // Another implementation of IRasterDataset has no bytes to reach this way and is refused.
  const auto* own = implementationOf<RasterDataset>(&dataset);
  if (!own) throw Failure(E_INVALIDARG);
  return own->bytes();
}

std::filesystem::path rasterFolder(IWorkspace& workspace) {
  const std::filesystem::path path = nativePath(ask(workspace, &IWorkspace::get_PathName).view());
  // A workspace that is a folder holds its rasters directly. Otherwise they lie beside the
  // workspace file: /data/city.db gives /data.
  return std::filesystem::is_directory(path) ? path : path.parent_path();
}

// Neither checks nor opens the file; that waits until the name is opened. The result refers to the
// workspace by its name object, so the workspace must also implement IDataset.
Ref<IName> rasterDatasetName(IWorkspace& workspace, std::u16string_view file) {
  const auto workspaceName = ask(*queryOrThrow<IDataset>(&workspace), &IDataset::get_FullName);
  const auto name = make<RasterDatasetName, IDatasetName2>();
  check(name->put_Name(BString(file)));
  check(name->putref_WorkspaceName(queryOrThrow<IWorkspaceName>(workspaceName).get()));
  return query<IName>(name);
}

}  // namespace vorn
