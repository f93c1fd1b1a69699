#include "names/caches/cached_rows.h"

#include <algorithm>
#include <numeric>

#include <vorn/errors.h>
#include <vorn/streams.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn::caches {
namespace {

// The values of a row without its table, which would keep the workspace open: the workspace owns its caches.
class CachedRow final : public Implements<CachedRow, Also<IRowBuffer, IRow>, IRow> {
 public:
  static constexpr ClassInfo about{.name = u"CachedRow"};
  CachedRow(IRow& row, Ref<IFields> fields)
      : fields_(std::move(fields)), values_(ask(*fields_, &IFields::get_FieldCount)) {
    for (size_t field = 0; field < values_.size(); ++field)
      check(row.get_Value(static_cast<int32_t>(field), &values_[field]));
  }

  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override {
    const bool exists = index >= 0 && index < std::ssize(values_);
    return exists ? answer(value, values_[index]) : refuse<IRowBuffer>(value, error::FieldNotFound);
  }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, false); }
  HRESULT get_OID(int64_t* oid) noexcept override { return refuse<IRow>(oid, E_FAIL); }
  HRESULT get_Table(ITable** table) noexcept override { return refuse<IRow>(table, E_NOTIMPL); }
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return refuse<IRowBuffer>(E_NOTIMPL); }
  HRESULT Store() noexcept override { return refuse<IRow>(E_NOTIMPL); }
  HRESULT Delete() noexcept override { return refuse<IRow>(E_NOTIMPL); }

 private:
  const Ref<IFields> fields_;
  std::vector<Variant> values_;
};

class SchemaCacheCursorImpl final : public Implements<SchemaCacheCursorImpl, ISchemaCacheCursorImpl> {
 public:
  static constexpr ClassInfo about{.name = u"SchemaCacheCursorImpl"};
  SchemaCacheCursorImpl(std::vector<Ref<IRow>> rows, Ref<IFields> fields, int32_t streamField) noexcept
      : rows_(std::move(rows)), fields_(std::move(fields)), streamField_(streamField) {}

  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    RETURN_IF_FAILED(answer(index, -1));
    return fields_ ? fields_->FindField(name, index) : E_FAIL;
  }
  HRESULT NextRow(IRow** row) noexcept override {
    RETURN_IF_FAILED(clearOut(row));
    if (position_ == rows_.size()) return S_FALSE;
    const Ref<IRow>& next = rows_[position_++];
    // The row is shared, so an earlier reader may have left the stream anywhere.
    if (Variant stream; streamField_ >= 0 && succeeded(next->get_Value(streamField_, stream.out())))
      static_cast<void>(rewind(stream));
    return answer(row, next);
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  const std::vector<Ref<IRow>> rows_;
  const Ref<IFields> fields_;
  const int32_t streamField_;  // -1 if there is none
  size_t position_ = 0;
};

template <class Map, class Key>
std::optional<uint32_t> rowIn(const Map& index, const Key& key) {
  const auto found = index.find(key);
  return found == index.end() ? std::nullopt : std::optional(found->second);
}

// Returns the rows with this key in the column's index. If there is no such index, `build` fills a new one.
template <class Index, class Build>
const CachedRows::Selection& selectIn(std::map<size_t, Index>& indexes, size_t column,
                                      const typename Index::key_type& key, Build&& build) {
  static const CachedRows::Selection kNone;
  auto index = indexes.find(column);
  if (index == indexes.end()) {
    Index built;
    build(built);
    index = indexes.emplace(column, std::move(built)).first;
  }
  const auto found = index->second.find(key);
  return found == index->second.end() ? kNone : found->second;
}

BSTR stringOrNull(const VARIANT& value) noexcept { return value.vt == VT_BSTR ? value.bstrVal : nullptr; }

}  // namespace

HRESULT rewind(const VARIANT& value) noexcept {
  const auto stream = objectIn<IByteBufferStream>(value);
  return stream ? stream->Seek(0, SeekFrom::Start, nullptr) : S_FALSE;
}

void CachedRows::locateColumns(ICursor& cursor, std::u16string_view optionalColumn) {
  fields_ = ask(cursor, &ICursor::get_Fields);
  for (const system_columns::Column& column : columns_) {
    int32_t field = -1;
    check(cursor.FindField(BString(column.name), &field));
    if (field < 0 && column.name != optionalColumn) throw Failure(error::FieldNotFound, column.name);
    fieldOfColumn_.push_back(field);
  }
}

void CachedRows::readRows(ICursor& cursor) {
  for (Ref<IRow> row; fetchRow(cursor, row);) rows_.push_back(make<CachedRow, IRow>(*row, fields_));
}

void CachedRows::copyIntegers() {
  using enum system_columns::Type;
  integers_.resize(columns_.size());
  for (size_t column = 0; column < columns_.size(); ++column) {
    if (const auto type = columns_[column].type; type != Key && type != Integer && type != Optional) continue;
    for (uint32_t row = 0; row < rows_.size(); ++row) {
      const Variant number = value(row, column);
      integers_[column].push_back(number.vt == VT_I4 ? std::optional(number.lVal) : std::nullopt);
    }
  }
}

void CachedRows::indexKeys(size_t column) {
  byKey_.reserve(rows_.size());
  for (uint32_t row = 0; row < rows_.size(); ++row) byKey_[integer(row, column)] = row;
}

void CachedRows::indexNames(ISQLSyntax* syntax) {
  names_.resize(rows_.size());
  if (!syntax) return;
  for (uint32_t row = 0; row < rows_.size(); ++row) {
    BString name;
    check(syntax->QualifyTableName(stringOrNull(value(row, kDatabaseName)), stringOrNull(value(row, kOwner)),
                                   stringOrNull(value(row, kName)), name.out()));
    names_[row] = name.view();
    byName_[names_[row]] = byFoldedName_[names_[row]] = row;
  }
}

size_t CachedRows::column(std::u16string_view name) const {
  const auto found = std::ranges::find(columns_, name, &system_columns::Column::name);
  if (found == columns_.end()) throw Failure(E_UNEXPECTED);
  return found - columns_.begin();
}

Variant CachedRows::value(uint32_t row, size_t column) const {
  Variant value;
  if (fieldOfColumn_[column] >= 0) check(rows_[row]->get_Value(fieldOfColumn_[column], &value));
  return value;
}

int32_t CachedRows::integer(uint32_t row, size_t column, int32_t ifNull) const {
  if (column < integers_.size() && row < integers_[column].size() && integers_[column][row])
    return *integers_[column][row];
  Variant number = value(row, column);
  if (number.isNull()) return ifNull;
  if (number.vt != VT_I4) check(convertValue(&number, &number, VT_I4));
  return number.lVal;
}

bool CachedRows::ownsName(uint32_t row) const { return findName(names_[row]) == row; }

std::optional<uint32_t> CachedRows::findKey(int32_t key) const { return rowIn(byKey_, key); }
std::optional<uint32_t> CachedRows::findName(std::u16string_view name) const { return rowIn(byName_, name); }
std::optional<uint32_t> CachedRows::findNameInAnyCase(std::u16string_view name) const {
  const auto exact = findName(name);
  return exact ? exact : rowIn(byFoldedName_, name);
}

const CachedRows::Selection& CachedRows::select(const char16_t* name, std::optional<int64_t> number) {
  const size_t key = column(name);
  return selectIn(byNumber_, key, number, [&](auto& index) {
    for (uint32_t row = 0; row < rows_.size(); ++row) {
      const Variant stored = value(row, key);
      if (stored.isNull() || isWhole(stored.vt)) index[wholeNumberOf(stored)].push_back(row);
    }
  });
}

const CachedRows::Selection& CachedRows::select(const char16_t* name, std::u16string_view text) {
  const size_t key = column(name);
  return selectIn(byText_, key, std::u16string(text), [&](auto& index) {
    for (uint32_t row = 0; row < rows_.size(); ++row)
      if (const Variant stored = value(row, key); stored.vt == VT_BSTR)
        index[std::u16string(view(stored.bstrVal))].push_back(row);
  });
}

CachedRows::Selection CachedRows::all() const {
  Selection selection(rows_.size());
  std::iota(selection.begin(), selection.end(), 0);
  return selection;
}

Ref<ISchemaCacheCursorImpl> CachedRows::cursorOver(const Selection& selection,
                                                   std::optional<size_t> streamColumn) const {
  std::vector<Ref<IRow>> selected;
  selected.reserve(selection.size());
  for (const uint32_t row : selection) selected.push_back(rows_[row]);
  const int32_t streamField = streamColumn && !selection.empty() ? fieldOfColumn_[*streamColumn] : -1;
  return make<SchemaCacheCursorImpl, ISchemaCacheCursorImpl>(std::move(selected), fields_, streamField);
}

}  // namespace vorn::caches
