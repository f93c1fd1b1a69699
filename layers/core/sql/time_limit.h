// Limits for clauses that the host has not written itself. Such a clause could otherwise run for ever.
#pragma once

#include <vorn/query.h>
#include <vorn/ref.h>

#include "platform/answer.h"

namespace vorn {

// For clauses that were loaded from a stream or a document. Sorting a large table takes its time.
inline constexpr int32_t kLoadedClauseLimit = 60'000;

// Returns 0 if there is no limit, also for null.
inline int32_t timeLimitOf(IUnknown* clauses) {
  const auto limited = query<IClauseTimeLimit>(clauses);
  return limited ? ask(*limited, &IClauseTimeLimit::get_TimeLimit) : 0;
}
// Does nothing for 0, and for an object without limits.
inline void limitTime(IUnknown* clauses, int32_t milliseconds) {
  const auto limited = milliseconds ? query<IClauseTimeLimit>(clauses) : nullptr;
  if (limited) check(limited->put_TimeLimit(milliseconds));
}

}  // namespace vorn
