#include "storage/table/table_set_write.h"

#include <vector>

#include <vorn/collections.h>

#include "storage/table/table.h"

namespace vorn::storage {
namespace {

std::vector<Ref<IRow>> rowsOf(ISet& set) {
  std::vector<Ref<IRow>> rows;
  check(set.Reset());
  for (Ref<IUnknown> member; fetched(set.Next(member.out())) && member;) {
    rows.push_back(query<IRow>(member));
    if (!rows.back()) throw Failure(E_INVALIDARG, u"The set contains an object that is not a row.");
  }
  return rows;
}

}  // namespace

HRESULT TableSetWrite::WriteSet(ISet* set) noexcept {
  if (!set) return E_POINTER;
  return attempt<ITableWrite>([&] {
    const auto rows = rowsOf(*set);
    std::vector<Stored> stored;
    Connection::Change change(connection());
    for (const auto& row : rows) stored.push_back(table().writeRow(*row));
    change.commit();
    for (const auto& row : rows) table().markStored(*row);
    for (size_t i = 0; i < rows.size(); ++i) table().notifyStored(*rows[i], stored[i]);
  });
}

HRESULT TableSetWrite::DeleteSet(ISet* set) noexcept {
  if (!set) return E_POINTER;
  return attempt<ITableWrite>([&] {
    const auto rows = rowsOf(*set);
    std::vector<Ref<IObject>> objects;
    for (const auto& row : rows) objects.push_back(table().objectForEvent(*row));
    RowWriter& writer = table().writeTools().writer;
    std::vector<int64_t> ids;
    for (const auto& row : rows) ids.push_back(requireObjectId(*row));
    Connection::Change change(connection());
    for (const int64_t id : ids) table().requireRow(writer.remove(id), id);
    change.commit();
    table().notifyDeleted(ids);
    // Each event comes before MarkDeleted, because sinks cannot read a row that is marked as deleted.
    for (size_t i = 0; i < rows.size(); ++i) {
      if (objects[i]) table().fire(&IObjectClassEvents::OnDelete, objects[i].get());
      for (IRow* row : {rows[i].get(), static_cast<IRow*>(objects[i].get())})
        if (const auto deleted = query<IRowImpl>(row)) check(deleted->MarkDeleted());
    }
  });
}

// The caller has already moved or rotated the shapes, so the rows only need to be written.
HRESULT TableSetWrite::MoveSet(ISet* set, IUnknown*) noexcept { return WriteSet(set); }
HRESULT TableSetWrite::RotateSet(ISet* set, IUnknown*, double) noexcept { return WriteSet(set); }
HRESULT TableSetWrite::HandOverSet(ISet* set) noexcept { return WriteSet(set); }

HRESULT TableSetWrite::DeleteAllRows() noexcept { return table().DeleteSearchedRows(nullptr); }

}  // namespace vorn::storage
