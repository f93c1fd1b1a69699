// Helpers for tests of a folder workspace's edit sessions.
#pragma once

#include <functional>

#include "edit_sessions/sessions.h"

namespace vorn::stored {

inline Ref<IWorkspace> newFolderWorkspace(const Folder& folder) {
  return newWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
}
inline Ref<IWorkspaceEdit2> editOf(const Ref<IWorkspace>& workspace) { return query<IWorkspaceEdit2>(workspace); }

inline void operate(const Ref<IWorkspaceEdit>& edit, const std::function<void()>& change) {
  ASSERT_EQ(edit->StartEditOperation(), S_OK) << lastError();
  change();
  ASSERT_EQ(edit->StopEditOperation(), S_OK) << lastError();
}

// What the table's stored rows hold, without the pending edits.
inline Heights storedHeightsOf(const Ref<ITable>& table) {
  Heights heights;
  Ref<ICursor> rows;
  EXPECT_EQ(query<IStoredClassImpl>(table)->SearchRows(nullptr, VARIANT_TRUE, rows.out()), S_OK) << lastError();
  while (const auto row = next(rows)) heights[oidOf(row)] = valueOf(row, kHeight).lVal;
  return heights;
}

}  // namespace vorn::stored
