// Where a selection in id mode keeps its ids. Methods throw on a failure, and then leave the ids unchanged.
#pragma once

#include <memory>

#include <vorn/selections.h>

#include "core/tables/id_set.h"
#include "core/tables/searches.h"

namespace vorn::selections {

// Cursors and enumerators share the ownership of a store, so they stay valid after its selection is released.
class IdStore : public std::enable_shared_from_this<IdStore> {
 public:
  virtual ~IdStore() = default;

  virtual int64_t count() = 0;
  virtual void add(IdSpan ids) = 0;     // also if they are hidden: a deleted row may return with its ObjectID
  virtual void remove(IdSpan ids) = 0;  // also if they are hidden
  virtual Ref<IEnumIDs> enumerate() = 0;
  // Returns the store's own set of ids, or null if it has none.
  virtual Ref<IFIDSet> heldIds() { return nullptr; }
  // Whether the store holds ObjectIDs, of which those of deleted rows must be hidden.
  virtual bool followsRows() const noexcept { return true; }
  // Hides those of the ids that are stored here, because their rows were deleted. No other method returns them.
  virtual void hide(IdSpan ids) = 0;
  // Shows those of the ids again that are hidden, because their rows were restored.
  virtual void show(IdSpan ids) = 0;
  Ids hidden() const;
  bool hidesIds() const noexcept { return hidden_.count() > 0; }
  virtual Ref<ICursor> search(const RowRequest& request) = 0;
  // `other` is in the same mode, and `operation` is valid. `hidesIds` says whether either selection hides any.
  virtual std::shared_ptr<IdStore> combined(vornSetOperation operation, ISelectionSetImpl& other, bool hidesIds) = 0;
  // Returns null if the store has no faster way to copy its ids than a search.
  virtual std::shared_ptr<IdStore> copy() { return nullptr; }
  // Keeps the ids in the workspace, if that is where they are, after the store is destroyed.
  virtual void persist() noexcept {}

 protected:
  IdSet hidden_;
};

// Keeps the ids in memory.
class MemoryStore : public IdStore {
 public:
  void remove(IdSpan ids) override;
  void hide(IdSpan ids) override;
  void show(IdSpan ids) override;

 protected:
  virtual bool holds(int64_t id) = 0;
  virtual void take(IdSpan ids) = 0;  // removes them from those that are not hidden
};

// Logs and refuses a count, or any id, beyond 32 bits.
HRESULT requireNarrowCount(int64_t count) noexcept;
HRESULT requireNarrowIds(IdSpan ids) noexcept;

[[noreturn]] void throwHoldsGlobalIds();

// Enumerates the ids that `load` returns. It runs now and at every Reset.
Ref<IEnumIDs> enumerateList(std::function<Ids()> load);

// Calls the method of IFIDSetOperator or IRecordNumberSet for the operation.
template <class Operator, class Set>
Ref<Set> applySetOperation(vornSetOperation operation, Operator& first, Set* second) {
  const auto method = operation == vornSetUnion          ? &Operator::Union
                      : operation == vornSetIntersection ? &Operator::Intersect
                      : operation == vornSetDifference   ? &Operator::Difference
                                                         : &Operator::SymmetricDifference;
  Ref<Set> result;
  check((first.*method)(second, result.out()));
  return result;
}

// Keeps the ids in an IFIDSet.
class IdSetStore : public MemoryStore {
 public:
  explicit IdSetStore(Ref<IFIDSet> set) noexcept : set_(std::move(set)) {}
  const Ref<IFIDSet>& set() const noexcept { return set_; }
  Ref<IFIDSet> heldIds() override { return set_; }

  int64_t count() override;
  void add(IdSpan ids) override;
  Ref<IEnumIDs> enumerate() override;
  Ref<ICursor> search(const RowRequest& request) override { return searchIds(request, *set_); }

 protected:
  bool holds(int64_t id) override;
  void take(IdSpan ids) override;

 private:
  const Ref<IFIDSet> set_;
};

// Keeps the ids in a FIDSet.
class FidSetStore final : public IdSetStore {
 public:
  using IdSetStore::IdSetStore;

  std::shared_ptr<IdStore> copy() override;
  std::shared_ptr<IdStore> combined(vornSetOperation operation, ISelectionSetImpl& other, bool hidesIds) override;
};

// The ids of a selection in row mode, in the order in which they were added. The rows are read when they are needed.
class RowList final : public MemoryStore {
 public:
  const Ids& ids() const noexcept { return ids_; }
  bool contains(int64_t id) const noexcept { return index_.contains(id); }

  int64_t count() override { return std::ssize(ids_); }
  void add(IdSpan ids) override;  // skips those that are present
  Ref<IEnumIDs> enumerate() override;
  Ref<ICursor> search(const RowRequest& request) override;
  std::shared_ptr<IdStore> combined(vornSetOperation operation, ISelectionSetImpl& other, bool hidesIds) override;

 protected:
  bool holds(int64_t id) override { return contains(id); }
  void take(IdSpan ids) override;

 private:
  Ids ids_;
  IdSet index_;
};

// Returns the ids of a selection in any mode.
Ids idsOf(ISelectionSetImpl& selection);

}  // namespace vorn::selections
