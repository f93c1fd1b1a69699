// The two value transformers of a record set. Either may be null.
#pragma once

#include <vorn/ref.h>
#include <vorn/value_transformers.h>

#include "platform/failure.h"

namespace vorn {

struct Transformers {
  Ref<IValueTransformer> first, second;

  bool empty() const noexcept { return !first && !second; }
  void apply(IRow* row) const {
    if (first) check(first->TransformRowInPlace(row));
    if (second) check(second->TransformRowInPlace(row));
  }
  // This also makes the transformers look up their fields again.
  HRESULT setFieldNames(IPropertySet* names) const noexcept {
    if (first) RETURN_IF_FAILED(first->putref_FieldAliases(names));
    return second ? second->putref_FieldAliases(names) : S_OK;
  }
};

}  // namespace vorn
