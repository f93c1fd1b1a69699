#include "storage/workspace/workspace_file.h"

#include "core/workspace/connection_properties.h"
#include "framework/text/utf8.h"
#include "storage/sqlite/file.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

bool isSameFile(std::u16string_view a, std::u16string_view b) {
  std::error_code missing;
  return a == b || std::filesystem::equivalent(toUtf8(a), toUtf8(b), missing);
}

HRESULT WorkspaceFile::MatchesConnection(IPropertySet* properties, VARIANT_BOOL* matches) noexcept {
  if (!properties) return refuse<IWorkspaceConnection>(matches, E_POINTER);
  return produce<IWorkspaceConnection>(matches, [&] {
    return isSameFile(stringProperty(*properties, kDatabaseProperty), toUtf16(connection().path()));
  });
}

// Every client in the thread shares this object, so the name that one of them used must not change its path.
HRESULT WorkspaceFile::SetPath(BSTR path) noexcept { return path ? S_OK : E_POINTER; }

HRESULT WorkspaceFile::ReleaseResources() noexcept {
  sqlite3_db_release_memory(connection().get());
  return S_OK;
}

void WorkspaceFile::compact() {
  if (connection().inTransaction())
    throw Failure(E_UNEXPECTED, u"A workspace cannot be compacted during a transaction or edit session.");
  connection().beforeWrite();
  // VACUUM renumbers the rows of tables without an ObjectID. Open cursors detect that only as a commit by another
  // connection.
  Connection separate(connection().path());
  separate.run("VACUUM");
  // The file shrinks when the log is written back. If another connection is reading, that happens later.
  sqlite3_busy_timeout(separate.get(), 0);
  writeBackLog(separate.get(), SQLITE_CHECKPOINT_TRUNCATE);
}

void WorkspaceFile::makeTemporary(std::unique_ptr<TemporaryDirectory> directory) {
  connection().makeTemporary();
  temporaryDirectory_ = std::move(directory);
}

}  // namespace vorn::storage
