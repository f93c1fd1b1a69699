// The rows of one system table as they were read once, with their indexes.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <vorn/ref.h>
#include <vorn/schema_caches.h>
#include <vorn/workspace.h>

#include "core/workspace/system_columns.h"
#include "framework/text/text.h"

namespace vorn::caches {

// Rows are identified by their position in the table, and columns by their position in the table's column list.
// Methods report errors by throwing.
class CachedRows {
 public:
  using Columns = std::span<const system_columns::Column>;
  using Selection = std::vector<uint32_t>;  // rows, in ascending order

  // A table of named objects starts with these columns.
  enum NameColumn : size_t { kId, kDatabaseName, kOwner, kName, kNameColumnCount };

  explicit CachedRows(Columns columns = {}) noexcept : columns_(columns) {}

  // Loading takes these steps in order. locateColumns throws FieldNotFound.
  void locateColumns(ICursor& cursor, std::u16string_view optionalColumn);
  void readRows(ICursor& cursor);
  void copyIntegers();
  void indexKeys(size_t column);
  void indexNames(ISQLSyntax* syntax);  // without a syntax, no row can be found by name

  bool isLoaded() const noexcept { return fields_ != nullptr; }
  Columns columns() const noexcept { return columns_; }
  size_t column(std::u16string_view name) const;

  // A missing optional column is VT_EMPTY.
  Variant value(uint32_t row, size_t column) const;
  // Converts the value. Null gives `ifNull`.
  int32_t integer(uint32_t row, size_t column, int32_t ifNull = 0) const;
  const std::u16string& qualifiedName(uint32_t row) const noexcept { return names_[row]; }
  // Whether the row's name leads to this row, and not to a later one of the same name.
  bool ownsName(uint32_t row) const;

  std::optional<uint32_t> findKey(int32_t key) const;
  std::optional<uint32_t> findName(std::u16string_view name) const;
  std::optional<uint32_t> findNameInAnyCase(std::u16string_view name) const;

  // Each builds an index of the column on first use. std::nullopt selects the rows in which the column is null.
  const Selection& select(const char16_t* column, std::optional<int64_t> number);
  const Selection& select(const char16_t* column, std::u16string_view text);
  Selection all() const;

  // Before the cursor returns a row, it rewinds the row's stream in `streamColumn`.
  Ref<ISchemaCacheCursorImpl> cursorOver(const Selection& selection, std::optional<size_t> streamColumn) const;

 private:
  Columns columns_;
  std::vector<int32_t> fieldOfColumn_;
  Ref<IFields> fields_;
  std::vector<Ref<IRow>> rows_;

  // For each integer column of a table of named objects, a copy of its 32-bit values. Lookups by name are frequent,
  // and reading these is much faster than asking the row.
  std::vector<std::vector<std::optional<int32_t>>> integers_;
  std::unordered_map<int32_t, uint32_t> byKey_;
  std::vector<std::u16string> names_;  // one for each row; the keys of the next two maps point into it
  std::unordered_map<std::u16string_view, uint32_t> byName_;
  std::unordered_map<std::u16string_view, uint32_t, FoldCaseHash, FoldCaseEqual> byFoldedName_;
  std::map<size_t, std::unordered_map<std::optional<int64_t>, Selection>> byNumber_;  // for each column
  std::map<size_t, std::unordered_map<std::u16string, Selection>> byText_;
};

// Moves a byte stream to its start. Any other value gives S_FALSE.
HRESULT rewind(const VARIANT& value) noexcept;

}  // namespace vorn::caches
