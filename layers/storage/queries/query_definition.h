// The query definitions of a workspace.
#pragma once

#include <vorn/query.h>
#include <vorn/ref.h>

#include "storage/queries/query_text.h"

namespace vorn::storage {

class Workspace;

// The definition owns a reference to the workspace. Its texts are not validated until it is evaluated.
Ref<IQueryDefinition> makeQueryDefinition(Workspace& workspace, const QueryText& text = {});

}  // namespace vorn::storage
