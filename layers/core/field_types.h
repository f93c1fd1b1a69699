// The names under which documents hold the types of fields.
#pragma once

#include <string_view>

#include "interfaces/schema.h"

namespace vorn::MerivalUtil {

std::u16string_view FieldTypeToString(vornFieldType type) noexcept;  // empty for what is no type
HRESULT StringToFieldType(std::u16string_view name, vornFieldType& type) noexcept;

}  // namespace vorn::MerivalUtil
