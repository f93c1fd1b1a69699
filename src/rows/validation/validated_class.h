// The class that a validator belongs to.
#pragma once

#include <vorn/tables.h>
#include <vorn/workspace.h>

#include "core/names/dataset_name.h"
#include "platform/answer.h"

namespace vorn::validation {

// The pointers are non-owning, because the table owns its validator. They are null until the validator's Init.
struct ValidatedClass {
  IWorkspace* workspace = nullptr;
  ITable* table = nullptr;
  int32_t id = -1;

  // Both throw E_NOINTERFACE.
  template <class I>
  Ref<I> tableAs() const {
    return queryOrThrow<I>(table);
  }
  template <class I>
  Ref<I> workspaceAs() const {
    return queryOrThrow<I>(workspace);
  }
};

// A subtype of a class, as relationship and connectivity rules name it.
struct ClassSubtype {
  int32_t classId = -1;
  int32_t code = -1;
  friend bool operator==(const ClassSubtype&, const ClassSubtype&) = default;
};

// A row without IRowSubtypes has the code 0. Throws if the code is null.
inline int32_t subtypeCodeOf(IUnknown& row) {
  const auto subtypes = query<IRowSubtypes>(&row);
  return subtypes ? ask(*subtypes, &IRowSubtypes::get_SubtypeCode) : 0;
}

}  // namespace vorn::validation
