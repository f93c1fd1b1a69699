// Helpers for the filter tests.
#pragma once

#include <gtest/gtest.h>

#include <vorn/collection_classes.h>
#include <vorn/query.h>

#include "framework/cloning/cloning.h"
#include "geometry/shapes.h"
#include "support/persisted.h"

namespace vorn {

// The object may be held through another interface than the getter's, because query fetches the
// one that declares it.
template <class J, class I>
std::u16string text(const Ref<J>& object, HRESULT (I::*getter)(BSTR*) noexcept) {
  BString value;
  EXPECT_EQ((query<I>(object).get()->*getter)(value.out()), S_OK);
  return value.str();
}

inline std::pair<int32_t, int32_t> offsetAndLimit(IUnknown* filter) {
  // The default constructor of pair sets both numbers to zero, so neither starts out
  // uninitialised.
  std::pair<int32_t, int32_t> result;
  EXPECT_EQ(query<IQueryFilterDefinition3>(filter)->GetOffsetAndLimit(&result.first, &result.second), S_OK);
  return result;
}

}  // namespace vorn
