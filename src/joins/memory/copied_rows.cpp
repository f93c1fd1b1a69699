/*
 * Reads rows of a table into flat arrays and hands them out again by key. The constructor does all
 * the reading; afterwards find() gives the first row of a key and next() follows the chain of rows
 * that share it. Values lie row by row in one vector, and `slots_` turns a field index into an
 * offset there. A running size estimate ends the reading early, so areComplete() must be checked
 * before the rows are used. CopiedRow presents one position as a row object and shares ownership
 * of the copy.
 */
#include "joins/memory/copied_rows.h"

#include <algorithm>
#include <utility>

#include <vorn/errors.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>

#include "core/schema/field_lookup.h"
#include "framework/cloning/cloning.h"
#include "joins/join/field_names.h"
#include "platform/values/variant.h"

namespace vorn::joins {
namespace {

// Returns the number of bytes outside the VARIANT itself, or nullopt for an object that may have any size.
std::optional<size_t> sizeOfContent(const VARIANT& value) {
  // Two bytes for each UTF-16 unit: "abc" counts as 6.
  if (value.vt == VT_BSTR) return view(value.bstrVal).size() * sizeof(char16_t);
  if (value.vt == (VT_ARRAY | VT_UI1)) return value.parray ? value.parray->count : 0;
  if (value.vt != VT_UNKNOWN || !value.punkVal || query<ITimestampOffset>(value.punkVal)) return 0;
  const auto bytes = query<IByteBufferStream>(value.punkVal);
  if (!bytes) return std::nullopt;
  void* data = nullptr;
  uint32_t size = 0;
  check(bytes->GetBuffer(&data, &size));
  return size;
}

}  // namespace

CopiedRows::CopiedRows(KeyField key, IQueryFilter& filter, std::vector<int32_t> fields, bool keepsAll,
                       const KeySearch* wanted, size_t mostBytes)
    : key_(std::move(key)),
      fields_(std::move(fields)),
      mostBytes_(mostBytes),
      slots_(ask(*ask(key_.table(), &ITable::get_Fields), &IFields::get_FieldCount), -1) {
  for (int32_t slot = 0; const int32_t field : fields_) {
    if (std::cmp_greater_equal(field, slots_.size())) throw Failure(error::CursorInvalidated);  // a field was deleted
    // Fields {4, 1} give slots_[4] = 0 and slots_[1] = 1; fields that are not read stay at -1.
    slots_[field] = slot++;
  }
  check(filter.put_SubFields(BString(listFields(*ask(table(), &ITable::get_Fields), fields_))));
  Ref<ICursor> rows;
  if (wanted)
    rows = wanted->open(&filter, VARIANT_TRUE);
  else
    check(table().Search(&filter, VARIANT_TRUE, rows.out()));
  Variant value;
  for (Ref<IRow> row; areComplete() && fetchRow(*rows, row);) {
    check(row->get_Value(key_.index(), value.out()));
    auto own = key_.usableKeyOf(value);
    if (!own) continue;
    const auto [list, isNew] = byKey_.try_emplace(*std::move(own));
    if (!isNew && !keepsAll) continue;
    // Taken before add(), which appends the row at this position. For keys A, B, A the chain of A
    // starts at 0, next_[0] becomes 2, and its last row is 2.
    const auto position = static_cast<Position>(next_.size());
    add(*row);
    (isNew ? list->second.first : next_[list->second.last]) = position;
    list->second.last = position;
  }
}

void CopiedRows::add(IRow& row) {
  // kNone marks the end of a chain, so it must never become a position.
  if (next_.size() == kNone) throw std::bad_alloc();
  size_ += bytesFor(fields_.size());
  for (const int32_t field : fields_) {
    Variant& value = values_.emplace_back();
    check(row.get_Value(field, &value));
    // An object of unknown size counts as kMostBytes. Together with the row's own bytes this
    // exceeds any limit up to kMostBytes, and the reading stops.
    size_ += sizeOfContent(value).value_or(kMostBytes);
    if (value.vt == VT_UNKNOWN) value = ownCopy(value);  // the next row may reuse the object
  }
  next_.push_back(kNone);
}

CopiedRows::Position CopiedRows::find(const VARIANT& value) const {
  // A value that gives no usable key matches nothing, just like a key that no row has.
  const auto key = key_.usableKeyOf(value);
  const auto found = key ? byKey_.find(*key) : byKey_.end();
  return found == byKey_.end() ? kNone : found->second.first;
}

HRESULT CopiedRow::get_Value(int32_t index, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  const VARIANT* const copy = rows_->valueAt(position_, index);
  if (copy) return copyToNew(value, *copy);
  // A field that was not read yields an empty VARIANT and success, not an error.
  VariantInit(value);
  return S_OK;
}

HRESULT CopiedRow::get_OID(int64_t* oid) noexcept {
  return produce<IRow>(oid, [&] {
    ITable& table = rows_->table();
    const int32_t field = fieldIndexOf(*ask(table, &ITable::get_Fields), ask(table, &ITable::get_OIDFieldName).view());
    // This is null if the ObjectID field was not among the copied fields, and the call then fails.
    const VARIANT* const id = rows_->valueAt(position_, field);
    const auto number = id ? wholeNumberOf(*id) : std::nullopt;
    if (!number) throw Failure(error::NoOidField);
    return *number;
  });
}

}  // namespace vorn::joins
