/*
 * Writes or deletes the rows of a set as one change, so that either the whole set takes effect or
 * none of it. The members are checked first, then written or removed one by one. Related objects
 * and cascades take part before the commit; row states and events follow it. The methods that
 * write share one template, and differ in what they tell the related objects.
 */
#include "storage/table/table_set_write.h"

#include <vector>

#include <vorn/collections.h>

#include "core/tables/id_set.h"
#include "framework/collections/elements.h"
#include "storage/relationships/cascade.h"
#include "storage/relationships/related_notifier.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

std::vector<Ref<IRow>> rowsOf(ISet& set, Table& table) {
  std::vector<Ref<IRow>> rows;
  for (const Ref<IUnknown>& member : elementsOf(set)) {
    rows.push_back(query<IRow>(member));
    if (!rows.back()) throw Failure(E_INVALIDARG, u"The set contains an object that is not a row.");
    // The whole set is checked before the change begins, so a foreign member fails the call with
    // nothing written.
    table.requireOwnRow(*rows.back());
  }
  return rows;
}

}  // namespace

template <class Notify>
HRESULT TableSetWrite::write(ISet* set, Notify&& notify) noexcept {
  if (!set) return E_POINTER;
  return attempt<ITableWrite>([&] {
    const auto rows = rowsOf(*set, table());
    std::vector<Stored> stored;
    // Plain pointers are enough here, because `rows` holds the references until the end.
    std::vector<IRow*> updated;
    Connection::Change change(connection(), table().purposeOfWrites());
    auto& tools = table().writeTools();
    RelatedNotifier related(table());
    for (const auto& row : rows) {
      if (const auto held = query<IHeldRow>(row)) check(held->RequireStoredValues());
      related.beforeWrite(*row);
      stored.push_back(table().writeRow(*row, tools));
      if (stored.back() == Stored::Updated) updated.push_back(row.get());
    }
    // Runs inside the change, so a failure in a related object undoes the writes too.
    notify(related, updated);
    change.commit();
    // Every row is marked before the first event, so a sink that looks at other members of the set
    // finds them without pending changes.
    for (const auto& row : rows) table().markStored(*row);
    for (size_t i = 0; i < rows.size(); ++i) table().notifyStored(*rows[i], stored[i]);
    // Without this, the next Store would report the same move to the related objects again.
    for (const auto& row : rows)
      if (const auto own = query<IRowImpl>(row)) static_cast<void>(own->OnStored());
  });
}

HRESULT TableSetWrite::WriteSet(ISet* set) noexcept {
  return write(set, [](RelatedNotifier& related, RelatedNotifier::Rows rows) { related.changed(rows); });
}

HRESULT TableSetWrite::DeleteSet(ISet* set) noexcept {
  if (!set) return E_POINTER;
  return attempt<ITableWrite>([&] {
    const auto rows = rowsOf(*set, table());
    std::vector<int64_t> ids, removed;
    // A row without an ObjectID fails the call here, before anything is deleted.
    for (const auto& row : rows) ids.push_back(requireObjectId(*row));
    std::vector<Ref<IObject>> objects;
    // The objects for the events are fetched while their rows still exist.
    for (const auto& row : rows) objects.push_back(table().objectForEvent(*row));
    Connection::Change change(connection(), table().purposeOfWrites());
    auto& tools = table().writeTools();
    Cascade cascade(table(), ids);
    IdSet seen;
    for (size_t i = 0; i < ids.size(); ++i) {
      // If the set holds two objects of row 7, the first removes it and the second is not added
      // again. So OnDelete fires once, yet both objects are marked as deleted below.
      if (seen.add(ids[i]) && table().removeRow(ids[i], tools))
        removed.push_back(ids[i]);
      else
        objects[i] = nullptr;  // another object of the row, or the cascade that deleted it, fires the events
    }
    cascade.run();
    change.commit();
    table().notifyDeleted(removed);
    // Each event comes before MarkDeleted, because sinks cannot read a row that is marked as deleted.
    for (size_t i = 0; i < rows.size(); ++i) {
      if (objects[i]) table().fire(&IObjectClassEvents::OnDelete, objects[i].get());
      // The object made for the event may be another one than the caller's, so both are marked.
      for (IRow* row : {rows[i].get(), static_cast<IRow*>(objects[i].get())})
        if (const auto deleted = query<IRowImpl>(row)) static_cast<void>(deleted->MarkDeleted());
    }
    cascade.fireEvents();
  });
}

// The caller has already changed the shapes, so the rows only need to be written.
HRESULT TableSetWrite::MoveSet(ISet* set, IUnknown* vector) noexcept {
  return write(set, [&](RelatedNotifier& related, RelatedNotifier::Rows rows) { related.moved(rows, vector); });
}
HRESULT TableSetWrite::RotateSet(ISet* set, IUnknown* origin, double angle) noexcept {
  return write(set,
               [&](RelatedNotifier& related, RelatedNotifier::Rows rows) { related.rotated(rows, origin, angle); });
}
// The transformation is not passed on, so related objects see a plain change and not a move.
HRESULT TableTransformWrite::TransformSet(ISet* set, IUnknown*) noexcept { return table().WriteSet(set); }
HRESULT TableSetWrite::HandOverSet(ISet* set) noexcept { return WriteSet(set); }

// A null filter matches every row, and the dependent rows and events are handled as in any
// deletion by filter.
HRESULT TableSetWrite::DeleteAllRows() noexcept { return table().DeleteSearchedRows(nullptr); }

}  // namespace vorn::storage
