// Opens joined tables as hosts do.
#pragma once

#include <vorn/joined_tables.h>

#include "joined_tables/forest.h"

namespace vorn::stored {

struct JoinOptions {
  bool isForward = false;
  bool isLeftOuter = false;
  bool staysInMemory = false;
  bool mustUseDatabase = false;
  Ref<IQueryFilter> sourceFilter{};
  const char16_t* targetColumns = u"";
};

inline HRESULT openJoin(const Ref<IRelationshipClass>& relationship, const JoinOptions& options, Ref<ITable>& joined) {
  Ref<IRelQueryTable> table;
  const HRESULT result = create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                             ->OpenEx(relationship.get(), flag(options.isForward), options.sourceFilter.get(), nullptr,
                                      BString(options.targetColumns), flag(options.staysInMemory),
                                      flag(options.mustUseDatabase), flag(options.isLeftOuter), table.out());
  joined = query<ITable>(table);
  return result;
}
inline Ref<ITable> openJoin(const Ref<IRelationshipClass>& relationship, const JoinOptions& options = {}) {
  Ref<ITable> joined;
  EXPECT_EQ(openJoin(relationship, options, joined), S_OK) << lastError();
  return joined;
}

struct OneFile : Forest {
  OneFile() : Forest(true) {}
};

// How a joined table finds its rows.
enum class JoinPath : uint8_t { Database, Pairs, Map };
inline JoinPath pathOf(const Ref<ITable>& joined) {
  if (ask(*query<IRelQueryTableImpl>(joined), &IRelQueryTableImpl::get_IsDatabaseJoin)) return JoinPath::Database;
  return ask(*query<IRelQueryTableInfo>(joined), &IRelQueryTableInfo::get_HasRelationshipMap) ? JoinPath::Map
                                                                                              : JoinPath::Pairs;
}

// Copies the file of a workspace, which may be open, and opens the copy.
inline Ref<IWorkspace> copyOf(const std::string& path, const std::string& copy,
                              const Guid& kind = CLSID_LocalWorkspaceFactory) {
  for (const char* part : {"", "-wal"})
    if (std::filesystem::exists(path + part)) std::filesystem::copy_file(path + part, copy + part);
  return openWorkspace(copy, kind);
}

}  // namespace vorn::stored
