// Results of the database: error::FieldExists and its like. errors.inc lists them with their texts.
#pragma once

#include "interfaces/results.h"

namespace vorn::error {

#define GENERAL(name, messageId, text)
#define ERROR(name, code, messageId, text) inline constexpr HRESULT name = static_cast<HRESULT>(code);
#include "interfaces/errors.inc"
#undef ERROR
#undef GENERAL

}  // namespace vorn::error
