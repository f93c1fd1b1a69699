// A table of trees, and helpers that create and read selections in tests.
#pragma once

#include <numeric>

#include <vorn/selections.h>
#include <vorn/time_values.h>

#include "geometry/shapes.h"
#include "platform/values/variant.h"
#include "selections/wrapped_table.h"
#include "storage/rows.h"

namespace vorn::stored {

// Plants the table that the selection tests work on and wraps the selection interfaces in short
// calls for making, changing and reading selections. Most helpers check the HRESULT themselves and
// return the value, while addList and removeList return the HRESULT so that a test can expect a
// failure. TreesTest owns the folder, workspace and table; a test calls plant() first, as select()
// falls back on `trees`. The range here includes both ends, and range(1, 0) is empty.
inline Oids range(int64_t first, int64_t last) {
  Oids oids(last - first + 1);
  std::iota(oids.begin(), oids.end(), first);
  return oids;
}

inline Oids idsOf(const Ref<ISelectionSet>& selection) {
  Ref<IEnumIDs> ids;
  EXPECT_EQ(selection->get_IDs(ids.out()), S_OK) << lastError();
  return itemsOf(ids);
}
inline int64_t countOf(const Ref<ISelectionSet>& selection) { return get(selection, &ISelectionSet::get_Count); }
inline int32_t selectionIdOf(const Ref<ISelectionSet>& selection) {
  return get(selection, &ISelectionSetImpl::get_SelectionID);
}
// The file class reports its mode through an interface of its own, so that one is tried first and
// the other classes are asked through ISelectionSetImpl2.
inline bool holdsRows(const Ref<ISelectionSet>& selection) {
  return query<IFileSelectionSetImpl>(selection) ? get(selection, &IFileSelectionSetImpl::get_InMemory)
                                                 : get(selection, &ISelectionSetImpl2::get_InMemory);
}
inline Ref<ICursor> searchIn(const Ref<ISelectionSet>& selection, const Ref<IQueryFilter>& filter = {}) {
  Ref<ICursor> cursor;
  EXPECT_EQ(selection->Search(filter.get(), VARIANT_FALSE, cursor.out()), S_OK) << lastError();
  return cursor;
}
// A failed Combine is reported but does not stop the test, and the result may then be null.
inline Ref<ISelectionSet> combine(const Ref<ISelectionSet>& first, vornSetOperation operation,
                                  const Ref<ISelectionSet>& second) {
  Ref<ISelectionSet> result;
  EXPECT_EQ(first->Combine(second.get(), operation, result.out()), S_OK) << lastError();
  return result;
}
inline HRESULT addList(const Ref<ISelectionSet>& selection, const Oids& oids) {
  return selection->AddList(std::ssize(oids), oids.data());
}
inline HRESULT removeList(const Ref<ISelectionSet>& selection, const Oids& oids) {
  return selection->RemoveList(std::ssize(oids), oids.data());
}

// Tree n stands at longitude n / 100 and has the height n and the kind n % 10. Even trees have a note.
class TreesTest : public testing::Test {
 protected:
  // These are field positions, so they must follow the order of the fields in plant() and of the
  // values given to newBuffer there.
  enum Field { kOid, kShape, kHeight, kKind, kGlobalId, kNote, kSeen };

  void plant(int32_t count) {
    trees = newTable(workspace, u"Trees",
                     newFields({newField(u"OBJECTID", vornFieldTypeOID),
                                newShapeField(u"Shape", vornGeometryPoint, reference(kWgs84)),
                                newField(u"Height", vornFieldTypeInteger), newField(u"Kind", vornFieldTypeInteger),
                                newField(u"GlobalID", vornFieldTypeGlobalID), newField(u"Note", vornFieldTypeXML),
                                newField(u"Seen", vornFieldTypeTimestampOffset)}));
    // An XML field takes its text as an array of bytes, so the note is copied into one, which all
    // even trees share.
    constexpr std::string_view kXml = "<note/>";
    const Variant note = makeArray(VT_UI1, kXml.size());
    std::ranges::copy(kXml, elementsOf<uint8_t>(note).begin());
    const auto seen = create<ITimestampOffset>(CLSID_TimestampOffset);
    ASSERT_EQ(seen->put_DateValue(45000), S_OK);
    const auto cursor = openInsert(trees);
    for (int32_t n = 1; n <= count; ++n) {
      // Tree 12, for example, stands at longitude 0.12 with height 12, kind 2 and a note. The
      // empty values are for the ObjectID and the GlobalID. Dividing by 100.0 matters, as whole
      // numbers would put trees 1 to 99 at 0.
      const auto buffer = newBuffer(trees, {{}, point(n / 100.0, 50), n, n % 10, {}, n % 2 ? Variant() : note, seen});
      ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
    }
    // An insert cursor may buffer rows, so they are written out before a test reads the table.
    ASSERT_EQ(cursor->Flush(), S_OK);
  }

  // Selects from `table`, or from the trees if that is null.
  Ref<ISelectionSet> select(const Guid& kind, const Ref<IQueryFilter>& filter,
                            vornSelectionType type = vornSelectionTypeIDs, const Ref<ITable>& table = {},
                            vornSelectionOption option = vornSelectionOptionAll) {
    // A created selection is unusable until Init gives it a table, so both steps are kept together
    // here.
    const auto selection = create<ISelectionSetImpl>(kind);
    EXPECT_EQ(selection->Init((table ? table : trees).get(), filter.get(), type, option, workspace.get()), S_OK)
        << lastError();
    return query<ISelectionSet>(selection);
  }
  // The numbers of rows in "Selections" and in "SelectedObjects".
  std::pair<int64_t, int64_t> storedRows() {
    const auto rowsOf = [&](const char16_t* name) {
      Ref<ITable> table;
      // A table that cannot be opened counts as 0 rows, so the check also works in a workspace
      // where no selection was ever stored.
      return query<IWorkspaceOpen>(workspace)->OpenTable(BString(name), table.out()) == S_OK ? count(table) : 0;
    };
    return {rowsOf(u"Selections"), rowsOf(u"SelectedObjects")};
  }

  // Declared first because the workspace is created inside it, and because members are destroyed
  // in reverse order, so the table and workspace are released before the folder.
  const Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<ITable> trees;
};

}  // namespace vorn::stored
