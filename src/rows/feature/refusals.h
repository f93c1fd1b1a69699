// How a row says no. A refusal is news: failures that a host ignored before have nothing to do with it
// and leave the error information.
#pragma once

#include <vorn/schema.h>

#include "core/errors.h"
#include "core/schema/values.h"

namespace vorn {

template <class I>
HRESULT refuse(HRESULT result, std::u16string_view text = {}) noexcept {
  static_cast<void>(SetErrorInfo(0, nullptr));
  return fail<I>(result, text);
}

// Names the field.
template <class I>
HRESULT refuse(HRESULT result, IField& field) noexcept {
  BString name;
  static_cast<void>(field.get_Name(name.out()));
  return refuse<I>(result, MerivalUtil::GetUnQualifiedNameForServer(name.view()));
}

}  // namespace vorn
