// Runs the writes of a scope in a transaction of their own, unless the caller has one open. Unlike AtomicChange, it
// needs only ITransactions, and cannot roll back inside the caller's transaction.
#pragma once

#include <utility>

#include <vorn/ref.h>
#include <vorn/workspace.h>

#include "platform/failure.h"

namespace vorn {

class OwnTransaction {
 public:
  // Throws Failure. Does nothing if the workspace is null or does not implement ITransactions.
  explicit OwnTransaction(IUnknown* workspace) {
    const auto transactions = query<ITransactions>(workspace);
    const HRESULT result = transactions ? transactions->StartTransaction() : S_FALSE;
    check(result);
    if (result == S_OK) started_ = transactions;
  }
  // Rolls back unless commit was called.
  ~OwnTransaction() {
    if (started_) static_cast<void>(started_->AbortTransaction());
  }
  OwnTransaction(const OwnTransaction&) = delete;
  OwnTransaction& operator=(const OwnTransaction&) = delete;

  // False if the caller's transaction is used.
  bool isOwn() const noexcept { return started_ != nullptr; }
  // Throws Failure.
  void commit() {
    if (const auto started = std::exchange(started_, nullptr)) check(started->CommitTransaction());
  }

 private:
  Ref<ITransactions> started_;
};

}  // namespace vorn
