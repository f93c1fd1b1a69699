// Values on their way from one row into another.
#pragma once

#include <span>
#include <vector>

#include <vorn/rows.h>

namespace vorn::FdaCoreUtil {

// A field map has, for each field of a source, the index of the target's field that takes its value;
// -1: none does. This one is for rows with the same fields.
HRESULT SetupIdentityFieldMap(IFields* fields, std::vector<int32_t>& map) noexcept;

// Also what no client may write: fields that aren't editable, and ids. A target that is to stay the
// record that it is needs -1 for those. What the source doesn't hold is unset in the target too, so one
// buffer serves many rows. The rows share no shape and no blob afterwards. The first value that the
// target refuses ends the copy.
HRESULT CopyRowBuffer(IRowBuffer* source, IRowBuffer* target, std::span<const int32_t> map) noexcept;

}  // namespace vorn::FdaCoreUtil
