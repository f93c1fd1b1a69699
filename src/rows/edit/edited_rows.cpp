/*
 * Keeps one record per thread of the rows being edited, and takes those rows out of other sets.
 * The outermost object owns the record, and objects constructed during its life append to it.
 * removeFrom indexes whatever was added since its last call before it compares, so nested edits
 * may add rows between calls.
 */
#include "rows/edit/edited_rows.h"

#include <algorithm>
#include <iterator>

#include <vorn/rows.h>

#include "core/relationships/relationship_ends.h"
#include "framework/collections/elements.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Returns null for an object that is not a row with an ObjectID.
Ref<IRow> storedRow(IUnknown* member) {
  auto row = query<IRow>(member);
  return row && ask(*row, &IRow::get_HasOID) ? row : nullptr;
}

}  // namespace

EditedRows::EditedRows(ISet& rows) {
  // outermost_ is set last, because a constructor that throws runs no destructor to clear it.
  EditedRows& record = outermost_ ? *outermost_ : *this;
  std::ranges::move(elementsOf(rows), std::back_inserter(record.rows_));
  outermost_ = &record;
}

EditedRows::~EditedRows() {
  if (outermost_ == this) outermost_ = nullptr;
}

void EditedRows::removeFrom(ISet& rows) {
  if (!outermost_) return;
  EditedRows& record = *outermost_;
  for (; record.indexedCount_ < record.rows_.size(); ++record.indexedCount_)
    if (const auto row = storedRow(record.rows_[record.indexedCount_].get()))
      record.tables_.emplace(ask(*row, &IRow::get_OID), ask(*row, &IRow::get_Table));
  // ObjectIDs repeat between tables, so the table is compared too, but only when the ObjectID is
  // found.
  const auto isRecorded = [&](IRow& row) {
    const auto [first, last] = record.tables_.equal_range(ask(row, &IRow::get_OID));
    if (first == last) return false;
    const auto table = ask(row, &IRow::get_Table);
    return std::any_of(first, last, [&](const auto& each) { return isSameClass(each.second.get(), table.get()); });
  };
  for (const Ref<IUnknown>& member : elementsOf(rows))
    if (const auto row = storedRow(member.get()); row && isRecorded(*row)) check(rows.Remove(member.get()));
}

}  // namespace vorn
