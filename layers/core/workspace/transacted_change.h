// Makes the writes of a scope all-or-nothing, like AtomicChange. In a workspace that has only ITransactions it starts a
// transaction, unless the caller has one open.
#pragma once

#include "core/workspace/atomic_change.h"
#include "core/workspace/own_transaction.h"

namespace vorn {

class TransactedChange {
 public:
  explicit TransactedChange(IUnknown* workspace)
      : change_(workspace), transaction_(change_.isAtomic() ? nullptr : workspace) {}

  void commit() {
    change_.commit();
    transaction_.commit();
  }

 private:
  AtomicChange change_;
  OwnTransaction transaction_;
};

}  // namespace vorn
