#include "storage/relationships/related_notifier.h"

#include <algorithm>
#include <cstdint>
#include <set>
#include <tuple>

#include <vorn/collections.h>
#include <vorn/relationship_internals.h>

#include "core/tables/changed_shape.h"
#include "storage/relationships/relation.h"

namespace vorn::storage {
namespace {

// One round of notifications. A notified object may store rows, which starts a nested round. The rounds share a list
// of the rows that have been written. Such a row is not notified, and a second write of it notifies nobody, so two
// objects cannot keep changing each other.
class NotificationRound {
 public:
  static bool isRunning() noexcept { return innermost_ != nullptr; }

  // Records the rows as written.
  NotificationRound(Table& table, RelatedNotifier::Rows rows)
      : connection_(&table.connection()),
        outer_(innermost_),
        depth_(outer_ ? outer_->depth_ + 1 : 0),
        written_(outer_ ? outer_->written_ : ownWritten_) {
    if (depth_ > kMaxDepth) throw Failure(E_FAIL, u"The chain of related objects that change each other is too long.");
    for (IRow* row : rows)
      if (written_.emplace(connection_, table.schema()->id, requireObjectId(*row)).second) sources_.push_back(row);
    innermost_ = this;
  }
  ~NotificationRound() { innermost_ = outer_; }
  NotificationRound(const NotificationRound&) = delete;

  // The rows that had not been written before.
  RelatedNotifier::Rows sources() const noexcept { return sources_; }

  // Returns the next row of the cursor that is to be notified, or null.
  Ref<IRelatedObjectEvents> nextTarget(ICursor& related, const NotifyRule& rule) const {
    for (Ref<IRow> row; fetchRow(related, row);) {
      auto target = query<IRelatedObjectEvents>(row);
      if (target && !written_.contains({connection_, rule.notifiedClass, requireObjectId(*row)})) return target;
    }
    return nullptr;
  }

 private:
  using Written = std::set<std::tuple<const Connection*, int32_t, int64_t>>;  // with the class id and the ObjectID
  static constexpr int kMaxDepth = 200;  // each round keeps a Store and an object's handler on the stack
  static inline thread_local NotificationRound* innermost_ = nullptr;

  const Connection* const connection_;
  NotificationRound* const outer_;
  const int depth_;
  Written ownWritten_;
  Written& written_;
  std::vector<IRow*> sources_;
};

Ref<IRelationshipClass> notifyingClass(Workspace& workspace, const NotifyRule& rule) {
  return query<IRelationshipClass>(workspace.openDataset(kRelationshipClasses, rule.relationshipClass));
}

Ref<ICursor> searchNotified(IRelationshipClass& relationshipClass, const NotifyRule& rule, RelatedNotifier::Rows rows) {
  Ref<ICursor> related;
  const auto search = query<IRelatedRowSearch>(&relationshipClass);
  check(search ? search->SearchRelated(idsOfRows(rows).get(), rule.role, VARIANT_FALSE, related.out()) : E_NOINTERFACE);
  return related;
}

}  // namespace

// Inside a round, even rows without targets must be recorded as written.
bool RelatedNotifier::isIdle() const noexcept { return !hasTargets() && !NotificationRound::isRunning(); }

size_t RelatedNotifier::rowsInBatch() const noexcept {
  const bool isOfOwnClass =
      hasTargets() && std::ranges::count(rules_->onChange, table_.schema()->id, &NotifyRule::notifiedClass);
  return isOfOwnClass ? SIZE_MAX : 1000;
}

void RelatedNotifier::beforeWrite(IRow& row) {
  const auto feature = hasTargets() ? query<IReplacedShape>(&row) : nullptr;
  if (!feature || !hasChangedShape(row)) return;
  Ref<IRow> stored;
  const int64_t id = requireObjectId(row);
  const HRESULT found =
      keepingErrorInfo([&] { return table_.getWholeRow(id, stored.out()); }, isCode<error::RowNotFound>);
  if (found == error::RowNotFound) return;  // a new row
  check(found);
  check(feature->PutShapeBeforeChange(ask(*query<IFeature>(stored), &IFeature::get_Shape).get()));
}

void RelatedNotifier::changed(Rows rows) {
  if (isIdle()) return;
  const NotificationRound round(table_, rows);
  if (!hasTargets()) return;
  for (const NotifyRule& rule : rules_->onChange) {
    const auto relationshipClass = notifyingClass(table_.workspace(), rule);
    for (IRow* const& row : round.sources()) {
      Ref<IRow> source(row);  // a feature is never replaced, because only it knows how its shape moved
      if (!query<IFeature>(row) && table_.isNarrowed(*row))
        check(table_.getWholeRow(requireObjectId(*row), source.out()));
      const auto object = query<IObject>(source);
      if (!object) continue;
      const WholeRowReading wholeTargets(table_.workspace().findOpen(rule.notifiedClass));
      const auto related = searchNotified(*relationshipClass, rule, {&row, 1});
      while (const auto target = round.nextTarget(*related, rule))
        check(target->OnRelatedChanged(relationshipClass.get(), object.get()));
    }
  }
}

void RelatedNotifier::moved(Rows rows, IUnknown* vector) {
  notifySets(rows, [&](IRelatedObjectEvents& target, IRelationshipClass* via, ISet* toChange, ISet* moved) {
    return target.OnRelatedSetMoved(via, toChange, moved, vector);
  });
}

void RelatedNotifier::rotated(Rows rows, IUnknown* origin, double angle) {
  notifySets(rows, [&](IRelatedObjectEvents& target, IRelationshipClass* via, ISet* toChange, ISet* rotated) {
    return target.OnRelatedSetRotated(via, toChange, rotated, origin, angle);
  });
}

// For each rule, one of the related objects receives the event on behalf of all of them.
void RelatedNotifier::notifySets(Rows rows, const SetEvent& event) {
  if (isIdle()) return;
  const NotificationRound round(table_, rows);
  if (!hasTargets()) return;
  for (const NotifyRule& rule : rules_->onChange) {
    const auto relationshipClass = notifyingClass(table_.workspace(), rule);
    const WholeRowReading wholeTargets(table_.workspace().findOpen(rule.notifiedClass));
    const auto related = searchNotified(*relationshipClass, rule, round.sources());
    const auto first = round.nextTarget(*related, rule);
    if (!first) continue;
    Ref<ISet> toChange, changed;
    check(create(CLSID_Set, toChange));
    check(create(CLSID_Set, changed));
    for (auto target = first; target; target = round.nextTarget(*related, rule))
      check(toChange->Add(query<IRow>(target).get()));
    for (IRow* row : round.sources()) check(changed->Add(row));
    check(toChange->Reset());
    check(changed->Reset());
    check(event(*first, relationshipClass.get(), toChange.get(), changed.get()));
  }
}

}  // namespace vorn::storage
