// Failures that name their field.
#pragma once

#include "core/errors.h"
#include "core/values.h"
#include "interfaces/schema.h"

namespace vorn {

template <class I>
HRESULT failForField(HRESULT result, IField* field) noexcept {
  BString name;
  // A failure to read the name is dropped, so that the caller gets `result` and not a second
  // error.
  static_cast<void>(field->get_Name(name.out()));
  return fail<I>(result, MerivalUtil::GetUnQualifiedNameForServer(name.view()));
}

}  // namespace vorn
