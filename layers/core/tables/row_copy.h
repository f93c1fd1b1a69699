// Copies values from one row to another.
#pragma once

#include <span>
#include <vector>

#include <vorn/rows.h>

namespace vorn::FdaCoreUtil {

// A field map holds, for each source field, the index of the target field, or -1 to skip the field. This
// builds the map for two rows with the same fields.
HRESULT SetupIdentityFieldMap(IFields* fields, std::vector<int32_t>& map) noexcept;

// Copies every mapped value, including ids and fields that are not editable; map the ids to -1 to keep the
// target's own. A value that is unset in the source becomes unset in the target, so one buffer can be
// reused for many rows. Shapes and blobs are cloned. Stops at the first value that the target rejects.
HRESULT CopyRowBuffer(IRowBuffer* source, IRowBuffer* target, std::span<const int32_t> map) noexcept;

}  // namespace vorn::FdaCoreUtil
