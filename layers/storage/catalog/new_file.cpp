#include "storage/catalog/new_file.h"

#include <vorn/class_ids.h>

#include "core/workspace/release_info.h"
#include "framework/files/private_files.h"
#include "platform/or_throw.h"
#include "storage/catalog/dataset_items.h"
#include "storage/sqlite/file.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

void createCatalog(Workspace& workspace) {
  Connection::Change change(workspace.connection());
  const auto catalog = createOrThrow<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  const BString name(u"GDB");
  check(catalog->Create(&workspace, name, 0, nullptr));
  check(catalog->Init(&workspace, name));
  check(catalog->CreateRootFolder(0));
  check(GdbCatalogUtil::CreateReleaseInfo(&workspace, 3, 0, 0, nullptr));
  setItem(workspace.connection(), {vornDTAny, 0}, {});  // creates the table of items
  change.commit();
}

// The catalog is created once, in a temporary file. Copying that is much faster.
std::string buildFileWithCatalog() {
  constexpr WorkspaceKind kKind{CLSID_LocalWorkspaceFactory, vornLocalDatabaseWorkspace, u"Local Database"};
  constexpr size_t kMaxSize = 1 << 24;
  const TemporaryDirectory directory;
  const std::string path = directory.path() / "new.db";
  createFile(path, buildEmptyFile(FileKind::Newer));
  createCatalog(*Workspace::open(kKind, path));
  return readSmallFile(path, kMaxSize);  // closing the workspace has written the log back
}

}  // namespace

void createFileWithCatalog(const std::string& path) {
  static const std::string content = buildFileWithCatalog();
  createFile(path, content);
}

}  // namespace vorn::storage
