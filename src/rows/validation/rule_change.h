// Makes the writes of a scope all-or-nothing, like AtomicChange. In a workspace that has only ITransactions it starts a
// transaction, unless the caller has one open.
#pragma once

#include <utility>

#include <vorn/workspace.h>

#include "core/workspace/atomic_change.h"

namespace vorn::validation {

class RuleChange {
 public:
  explicit RuleChange(IWorkspace* workspace) : change_(workspace) {
    const auto transactions = change_.isAtomic() ? nullptr : query<ITransactions>(workspace);
    if (!transactions) return;
    const HRESULT started = transactions->StartTransaction();
    check(started);
    if (started == S_OK) ownTransaction_ = transactions;
  }
  ~RuleChange() {
    if (ownTransaction_) static_cast<void>(ownTransaction_->AbortTransaction());
  }

  void commit() {
    change_.commit();
    if (ownTransaction_) check(std::exchange(ownTransaction_, nullptr)->CommitTransaction());
  }

 private:
  AtomicChange change_;
  Ref<ITransactions> ownTransaction_;
};

}  // namespace vorn::validation
