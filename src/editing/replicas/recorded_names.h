// The names that the record of a replica has for its datasets.
#pragma once

#include <vorn/names.h>
#include <vorn/replicas.h>
#include <vorn/workspace.h>

#include "core/workspace/schema_readers.h"
#include "platform/or_throw.h"

namespace vorn {

class RecordedNames {
 public:
  // `useDefaultRules` splits the names by INamingRules, and not by the rules of the workspace. `usesSecondNames` says
  // that a record with the role 0 has the names of this workspace as second names.
  RecordedNames(IReplicaRecord& record, IUnknown* workspace, bool useDefaultRules, bool usesSecondNames)
      : role_(ask(record, &IReplicaRecord::get_Role)),
        usesSecondNames_(usesSecondNames),
        rules_(createOrThrow<INamingRules>(CLSID_NamingRules)),
        syntax_(useDefaultRules ? nullptr : query<ISQLSyntax>(workspace)) {}

  INamingRules& rules() const { return *rules_; }
  schema_readers::TableNameParts split(BSTR name) const {
    return syntax_ ? schema_readers::TableNameParts(*syntax_, name) : schema_readers::TableNameParts(*rules_, name);
  }
  // Returns the name of a dataset in this workspace. `table` is the last part of its first name.
  BString nameInWorkspace(const BString& name, const BString& table, const BString& second) const {
    if (role_ == 1) return name;
    const bool isSecond = role_ == 0 && usesSecondNames_ && !second.empty();
    return isSecond ? schema_readers::TableNameParts(*rules_, second).table : table;
  }

 private:
  const int32_t role_;
  const bool usesSecondNames_;
  const Ref<INamingRules> rules_;
  const Ref<ISQLSyntax> syntax_;  // null if the names are split by the rules
};

}  // namespace vorn
