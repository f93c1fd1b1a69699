// Translates where clauses between the SQL dialects of workspaces.
#pragma once

#include <string>
#include <string_view>

#include <vorn/workspace.h>

namespace vorn::joins {

// Replaces the quotes of names and the wildcards of LIKE patterns by those of the target. Removes calls of UPPER where
// the target has no such function, but keeps their argument. A null workspace stands for the dialect of SqlQuery.
std::u16string TranslateWhereClause(std::u16string_view whereClause, IWorkspace* source, IWorkspace* target);

}  // namespace vorn::joins
