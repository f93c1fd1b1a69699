// Failures of a row that name one of its fields.
#pragma once

#include <vorn/schema.h>

#include "core/errors.h"
#include "core/schema/values.h"

namespace vorn {

template <class I>
HRESULT refuseField(HRESULT result, IField& field) noexcept {
  BString name;
  static_cast<void>(field.get_Name(name.out()));
  return refuse<I>(result, MerivalUtil::GetUnQualifiedNameForServer(name.view()));
}

}  // namespace vorn
