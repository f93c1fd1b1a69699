#include "rows/edit/edited_rows.h"

#include <optional>

#include <vorn/rows.h>
#include <vorn/tables.h>

#include "platform/answer.h"

namespace vorn {
namespace {

std::optional<std::pair<const IUnknown*, int64_t>> storedRowKey(IUnknown* member) {
  const auto row = query<IRow>(member);
  if (!row || !ask(*row, &IRow::get_HasOID)) return std::nullopt;
  return std::pair(query<IUnknown>(ask(*row, &IRow::get_Table)).get(), ask(*row, &IRow::get_OID));
}

}  // namespace

EditedRows::EditedRows(ISet& rows) {
  EditedRows& record = outermost_ ? *outermost_ : *this;
  check(rows.Reset());
  for (Ref<IUnknown> member; fetched(rows.Next(member.out())) && member;) record.rows_.push_back(std::move(member));
  outermost_ = &record;
}

EditedRows::~EditedRows() {
  if (outermost_ == this) outermost_ = nullptr;
}

void EditedRows::removeFrom(ISet& rows) {
  if (!outermost_) return;
  EditedRows& record = *outermost_;
  for (; record.indexedCount_ < record.rows_.size(); ++record.indexedCount_)
    if (const auto key = storedRowKey(record.rows_[record.indexedCount_].get())) record.keys_.insert(*key);
  check(rows.Reset());
  for (Ref<IUnknown> member; fetched(rows.Next(member.out())) && member;)
    if (const auto key = storedRowKey(member.get()); key && record.keys_.contains(*key))
      check(rows.Remove(member.get()));
  check(rows.Reset());
}

}  // namespace vorn
