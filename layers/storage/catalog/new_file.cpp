#include "storage/catalog/new_file.h"

#include <algorithm>
#include <vector>

#include <vorn/class_ids.h>

#include "core/catalog/release_info.h"
#include "framework/files/private_files.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"
#include "storage/rows/row_ids.h"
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
  check(GdbCatalogUtil::CreateReleaseInfo(&workspace, nullptr));
  change.commit();
}

struct Model {
  std::string content;
  std::vector<std::string> uuids;  // of its items, sorted
};

// The catalog is created once, in a temporary file. Copying that is much faster.
Model buildModel() {
  constexpr size_t kMaxSize = 1 << 24;
  const TemporaryDirectory directory;
  const std::string path = directory.path() / "new.db";
  createFile(path, buildEmptyFile(FileKind::Newer));
  Model model;
  {
    const auto workspace = Workspace::open(kLocalWorkspace, path);
    createCatalog(*workspace);
    Statement uuids = workspace->connection().prepare("SELECT UUID FROM GDB_Items ORDER BY UUID");
    while (uuids.step()) model.uuids.emplace_back(uuids.characters(0));
  }
  // Closing the workspace has written the log back and deleted it, unless the disk was full.
  if (std::filesystem::exists(path + "-wal"))
    throw Failure(error::DatabaseError, u"The catalog cannot be written to " + toUtf16(path) + u'.');
  model.content = readSmallFile(path, kMaxSize);
  return model;
}

}  // namespace

// The items of each file get UUIDs of their own. These are as long as those of the model and in the same order, so that
// the indexes stay valid.
void createFileWithCatalog(const std::string& path) {
  static const Model model = buildModel();
  std::vector<std::string> uuids;
  while (uuids.size() < model.uuids.size()) uuids.push_back(toUtf8(newGlobalId()));
  std::ranges::sort(uuids);
  std::string content = model.content;
  for (size_t i = 0; i < uuids.size(); ++i)
    for (size_t at = 0; (at = content.find(model.uuids[i], at)) != content.npos; at += uuids[i].size())
      content.replace(at, uuids[i].size(), uuids[i]);
  createFile(path, content);
}

}  // namespace vorn::storage
