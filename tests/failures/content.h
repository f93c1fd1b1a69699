// Describes everything that a folder and an open workspace hold, for comparisons.
#pragma once

#include <string>
#include <vector>

#include "failures/changes.h"

namespace vorn::failures {

using Lines = std::vector<std::string>;

// All rows of all tables, read with SQLite alone, and the bytes of all other files. Sorted.
Lines contentOf(const std::string& folder);

// The datasets, fields, indexes, subtypes, domains and row counts that the workspace's interfaces show. Sorted.
Lines shownBy(const Ref<IWorkspace>& workspace);

// Hides times, the marks of changes, and the GUIDs that are not in `known`.
void hideRandomValues(Lines& lines, const Lines& known);

// Makes all numbers equal, also those in embedded objects.
void hideNumbers(Lines& lines);

}  // namespace vorn::failures
