/*
 * Brings a picture into an item from a local file or a web link, and writes it out again. Both
 * import functions end in takeFile, which embeds the bytes and gives the thumbnail a URL in the
 * thumbnail folder; a web link first passes through a temporary file. References found in a
 * document are confined to that document's folder and never downloaded, while those given to
 * importThumbnail are followed wherever they lead. S_FALSE generally means that no picture was
 * taken or written, but a missing file gives S_OK.
 */
#include "metadata/items/thumbnail_files.h"

#include <vorn/class_ids.h>
#include <vorn/downloader.h>

#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/files/private_files.h"
#include "framework/text/prefix.h"
#include "platform/answer.h"
#include "platform/values/byte_array.h"

namespace vorn::items {
namespace {

namespace fs = std::filesystem;

// 64 << 20 is 67,108,864 bytes, and it limits both downloads and files read from disk.
constexpr uint32_t kLargestThumbnail = 64 << 20;
constexpr int32_t kLongestDownload = 30'000;  // milliseconds
constexpr char16_t kThumbnailFolder[] = u"thumbnail/";

bool isWebLink(std::u16string_view reference) {
  return startsWithIgnoringCase(reference, u"http://") || startsWithIgnoringCase(reference, u"https://");
}

// A zero character would end the path early for the system, which would then test another file.
// With the error code, a path that cannot be examined counts as absent instead of throwing.
bool isPresent(const fs::path& path) {
  std::error_code error;
  return path.native().find('\0') == std::string::npos && fs::exists(path, error);
}

// A bare file name has an empty parent path, so the document's path is made absolute first.
// canonical throws if the folder does not exist.
fs::path folderOf(const fs::path& document) { return fs::canonical(fs::absolute(document).parent_path()); }

IThumbnailInfo& thumbnailOf(Members& item) {
  if (!item.thumbnail) check(create(CLSID_ThumbnailInfo, item.thumbnail));
  return *item.thumbnail;
}

// Embeds the file's bytes. The thumbnail's URL becomes the last part of `name`, in the thumbnail folder.
HRESULT takeFile(Members& item, const fs::path& file, const fs::path& name) {
  // The bytes are read before thumbnailOf is called, so a file that is unreadable or empty does
  // not leave a new, blank thumbnail in the item.
  std::string bytes;
  try {
    bytes = readSmallFile(file, kLargestThumbnail);
  } catch (const Failure& failure) {
    tolerate(failure.result);
    return S_FALSE;
  }
  if (bytes.empty()) return S_FALSE;
  Variant array = byteArrayOf(bytes);
  check(thumbnailOf(item).put_EmbeddedData(&array.parray));
  return thumbnailOf(item).put_URL(BString(kThumbnailFolder + toUtf16(name.filename().native())));
}

HRESULT download(Members& item, std::u16string_view link) {
  bool isPng = false;
  // Looks for ".png" anywhere in the link, because a query may follow it, as in "a.png?size=2".
  // Any other link is taken for a JPEG.
  for (size_t i = 0; i < link.size() && !isPng; ++i) isPng = startsWithIgnoringCase(link.substr(i), u".png");
  // Has to stay in scope until takeFile has copied the bytes.
  const TemporaryDirectory directory;
  const fs::path file = directory.path() / (isPng ? "thumbnail.png" : "thumbnail.jpg");
  const BString path(toUtf16(file.native()));
  Ref<IDownloader> downloader;
  check(create(CLSID_Downloader, downloader));
  check(downloader->SetLimits(kLargestThumbnail, kLongestDownload));
  RETURN_IF_FAILED(withoutReason(downloader->Download(BString(link), path)));
  return takeFile(item, file, file);
}

}  // namespace

void keepThumbnailReference(Members& item, std::u16string_view reference) {
  if (!reference.empty()) check(thumbnailOf(item).put_URL(BString(reference)));
}

HRESULT importThumbnailBeside(Members& item, const fs::path& document, std::u16string_view reference) {
  const fs::path folder = folderOf(document);
  const fs::path name = nativePath(reference.empty() ? kThumbnailFile : reference);
  // Joining an absolute name to the folder yields just that name, and ".." can climb out, so the
  // check is made on the joined path.
  const auto file = isWebLink(reference) ? std::nullopt : resolvedWithin(folder, folder / name);
  if (!file) {
    keepThumbnailReference(item, reference);
    return S_FALSE;
  }
  return isPresent(*file) ? takeFile(item, *file, name) : S_OK;
}

HRESULT importThumbnail(Members& item, std::u16string_view reference) {
  if (isWebLink(reference)) return download(item, reference);
  const fs::path file = nativePath(reference);
  if (!isPresent(file)) return S_OK;
  // Such a reference is relative to a document, not to the working directory.
  if (startsWithIgnoringCase(reference, kThumbnailFolder)) return S_FALSE;
  return takeFile(item, file, file);
}

std::string thumbnailBytesOf(const Members& item) {
  if (!item.thumbnail) return {};
  Variant array;
  check(item.thumbnail->get_EmbeddedData(&array.parray));
  // The type is set only after the call has succeeded; from then on the Variant owns the array and
  // frees it.
  array.vt = VT_ARRAY | VT_UI1;
  const auto bytes = elementsOf<char>(array);
  return {bytes.begin(), bytes.end()};
}

void writeThumbnailBeside(const fs::path& document, std::string_view bytes) {
  const fs::path folder = folderOf(document), file = folder / kThumbnailFile;
  // The thumbnail folder may itself be a link to another place, so it is checked before anything
  // is created or written.
  if (!resolvedWithin(folder, file.parent_path()))
    throwPathError(E_ACCESSDENIED, "The link leads out of the document's folder", file.parent_path());
  createFolderOf(file);
  writeFile(file, bytes);
}

// An item without a thumbnail is a success, even with an empty path, but a thumbnail without bytes
// throws.
HRESULT exportThumbnail(const Members& item, std::u16string_view path) {
  if (!item.thumbnail) return S_OK;
  if (path.empty()) return S_FALSE;
  const std::string bytes = thumbnailBytesOf(item);
  if (bytes.empty()) throw Failure(E_FAIL, u"The thumbnail has no embedded picture.");
  const fs::path file = nativePath(path);
  createFolderOf(file);
  try {
    writeFile(file, bytes);
  } catch (const Failure& failure) {
    // Callers see E_FAIL for every failed write; only the message keeps the cause.
    throw Failure(E_FAIL, failure.message);
  }
  return S_OK;
}

void createFolderOf(const fs::path& file) {
  std::error_code error;
  fs::create_directory(file.parent_path(), error);
}

}  // namespace vorn::items
