// Opens joined tables as hosts do.
#pragma once

#include <vorn/joined_tables.h>

#include "joined_tables/forest.h"

namespace vorn::stored {

// The defaults describe an inner join from the destination side of the relationship, without a
// source filter and with no target columns named. A test sets just the members it is about.
struct JoinOptions {
  bool isForward = false;
  bool isLeftOuter = false;
  bool staysInMemory = false;
  bool mustUseDatabase = false;
  Ref<IQueryFilter> sourceFilter{};
  const char16_t* targetColumns = u"";
};

// Hands back the result of OpenEx without expecting success, so that tests can also open joins
// that are to be refused.
inline HRESULT openJoin(const Ref<IRelationshipClass>& relationship, const JoinOptions& options, Ref<ITable>& joined) {
  Ref<IRelQueryTable> table;
  const HRESULT result = create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                             ->OpenEx(relationship.get(), flag(options.isForward), options.sourceFilter.get(), nullptr,
                                      BString(options.targetColumns), flag(options.staysInMemory),
                                      flag(options.mustUseDatabase), flag(options.isLeftOuter), table.out());
  joined = query<ITable>(table);
  return result;
}
// A failure is recorded but does not end the test, so the caller still gets whatever the other
// overload left in the result.
inline Ref<ITable> openJoin(const Ref<IRelationshipClass>& relationship, const JoinOptions& options = {}) {
  Ref<ITable> joined;
  EXPECT_EQ(openJoin(relationship, options, joined), S_OK) << lastError();
  return joined;
}

// Opens the table of a name.
inline Ref<ITable> openedTable(const Ref<IUnknown>& name) {
  return query<ITable>(ask(*query<IName>(name), &IName::Open));
}

inline Ref<ISelectionSet> select(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {},
                                 vornSelectionOption option = vornSelectionOptionAll,
                                 vornSelectionType type = vornSelectionTypeIDs) {
  Ref<ISelectionSet> selection;
  EXPECT_EQ(table->Select(filter.get(), type, option, nullptr, selection.out()), S_OK) << lastError();
  return selection;
}
inline Ref<ICursor> searchWithin(const Ref<ISelectionSet>& selection, const Ref<IQueryFilter>& filter = {}) {
  Ref<ICursor> cursor;
  EXPECT_EQ(selection->Search(filter.get(), VARIANT_TRUE, cursor.out()), S_OK) << lastError();
  return cursor;
}

struct OneFile : Forest {
  OneFile() : Forest(true) {}
};

// How a joined table finds its rows.
enum class JoinPath : uint8_t { Database, Pairs, Map };
// The database is asked about first, so the relationship map only tells apart the two ways of
// joining outside the database.
inline JoinPath pathOf(const Ref<ITable>& joined) {
  if (ask(*query<IRelQueryTableImpl>(joined), &IRelQueryTableImpl::get_IsDatabaseJoin)) return JoinPath::Database;
  return ask(*query<IRelQueryTableInfo2>(joined), &IRelQueryTableInfo2::get_HasRelationshipMap) ? JoinPath::Map
                                                                                                : JoinPath::Pairs;
}

// Copies the file of a workspace, which may be open, and opens the copy.
inline Ref<IWorkspace> copyOf(const std::string& path, const std::string& copy,
                              const Guid& kind = CLSID_LocalWorkspaceFactory) {
  // In write-ahead mode SQLite keeps recent commits in the "-wal" file until a checkpoint. Without
  // that file the copy of an open workspace could lack them. It exists only at times, hence the
  // test. copy_file throws if the target is already there.
  for (const char* part : {"", "-wal"})
    if (std::filesystem::exists(path + part)) std::filesystem::copy_file(path + part, copy + part);
  return openWorkspace(copy, kind);
}

}  // namespace vorn::stored
