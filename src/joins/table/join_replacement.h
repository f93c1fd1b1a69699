// Moves a joined table to another workspace.
#pragma once

#include <vorn/joined_tables.h>

#include "joins/table/join_entry.h"

namespace vorn {

class JoinReplacement : public JoinEntry<JoinReplacement, IRelQueryTableManage> {
 public:
  HRESULT ReplaceTables(IWorkspace* oldWorkspace, IWorkspace* newWorkspace, IUnknown* changes) noexcept override;
};

}  // namespace vorn
