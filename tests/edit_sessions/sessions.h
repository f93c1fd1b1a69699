// Helpers for tests of edit sessions.
#pragma once

#include <map>
#include <string>
#include <vector>

#include <vorn/edit_sessions.h>

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

// The fields of newTrees, in order.
enum TreeField : int32_t { kOid, kShape, kGlobalId, kHeight, kSpecies };

// The fields must keep the order of TreeField, because the tests use its values as field indexes.
inline Ref<ITable> newTrees(const Ref<IWorkspace>& workspace, const char16_t* name = u"Trees") {
  return query<ITable>(newFeatureClass(
      workspace, name,
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                 newField(u"GlobalID", vornFieldTypeGlobalID), newField(u"Height", vornFieldTypeInteger),
                 newField(u"Species", vornFieldTypeString, 40)})));
}

// The point lies at (height, height), so a test can select trees by place as well as by height.
// The object and global ids are left without a value here.
inline int64_t addTree(const Ref<ITable>& trees, int32_t height, const char16_t* species = u"oak") {
  return insert(trees, {{}, point(height, height), {}, height, species});
}
// A new table with trees of the heights 1, 2 and so on.
inline Ref<ITable> plantTrees(const Ref<IWorkspace>& workspace, int32_t count) {
  auto trees = newTrees(workspace);
  for (int32_t height = 1; height <= count; ++height) addTree(trees, height);
  return trees;
}

// The table has to be set before editing starts. Failed expectations do not stop the test, so the
// session is returned even then.
inline Ref<IEditSession> newSession(const Ref<ITable>& table) {
  const auto session = create<IEditSession>(CLSID_EditSession);
  EXPECT_EQ(session->SetTable(table.get()), S_OK) << lastError();
  EXPECT_EQ(session->StartEditing(), S_OK) << lastError();
  return session;
}
// The session object itself offers ITable, and what is read through it includes the edits that are
// not saved yet.
inline Ref<ITable> tableOf(const Ref<IEditSession>& session) { return query<ITable>(session); }

// The heights of the rows that a search finds, by ObjectID.
using Heights = std::map<int64_t, int32_t>;
inline Heights heightsOf(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  Heights heights;
  const auto cursor = search(table, filter);
  while (const auto row = next(cursor)) {
    const Variant height = valueOf(row, kHeight);
    // A height that is not an integer, such as a null, is entered as -1. The expectation fails if
    // the search returns a row twice.
    EXPECT_TRUE(heights.emplace(oidOf(row), height.vt == VT_I4 ? height.lVal : -1).second);
  }
  return heights;
}

// Changes the heights of the matching rows through an update cursor.
inline void setHeights(const Ref<ITable>& table, const Ref<IQueryFilter>& filter, int32_t height) {
  const auto cursor = update(table, filter);
  while (const auto row = next(cursor)) {
    setValue(row, kHeight, height);
    EXPECT_EQ(cursor->UpdateRow(row.get()), S_OK) << lastError();
  }
}
// DeleteRow takes no row: it acts on the one that the cursor fetched last, so each fetch is
// followed by one deletion.
inline void deleteRows(const Ref<ITable>& table, const Ref<IQueryFilter>& filter) {
  const auto cursor = update(table, filter);
  while (next(cursor)) EXPECT_EQ(cursor->DeleteRow(), S_OK) << lastError();
}

// The edits must go through this session to become part of the operation, which can then be undone
// as one.
inline void inOperation(const Ref<IEditSession>& session, const std::function<void()>& edit) {
  EXPECT_EQ(session->StartEditOperation(), S_OK) << lastError();
  edit();
  EXPECT_EQ(session->StopEditOperation(), S_OK) << lastError();
}

inline std::vector<std::u16string> modifiedClasses(const Ref<IDataChangesEx>& changes) {
  std::vector<std::u16string> names;
  for (const BString& name : itemsOf(ask(*changes, &IDataChangesEx::get_ModifiedClasses))) names.push_back(name.str());
  return names;
}

}  // namespace vorn::stored
