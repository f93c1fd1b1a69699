// How the rows of the catalog's tables become values, and back.
#pragma once

#include <span>
#include <string>
#include <utility>
#include <vector>

#include <vorn/names.h>
#include <vorn/ref.h>
#include <vorn/rows.h>

#include "core/workspace/table_definition.h"

namespace vorn::catalog {

// The ids that a row got.
struct StoredIds {
  int32_t objectId = -1;  // -1: the next free one
  Guid uuid{};            // zero: that of the value for a type, and otherwise a new one
};

// A row that was read. Columns are positions in the table's definition.
class StoredRow {
 public:
  struct Origin {
    Ref<IName> workspace;
    std::u16string catalog;
  };
  StoredRow(IRow& row, std::span<const int32_t> fieldIndexes, const Origin& origin) noexcept
      : row_(row), positions_(fieldIndexes), origin_(origin) {}

  const Origin& origin() const noexcept { return origin_; }
  Variant value(size_t column) const;  // VT_EMPTY if the column was not fetched
  int32_t objectId() const;            // -1 if it was not fetched
  // Null, and a value of another type, is read as zero, or as an empty string or value.
  Guid guid(size_t column) const { return guid(value(column)); }
  std::u16string text(size_t column) const { return text(value(column)); }
  int32_t number(size_t column) const;
  Variant bytes(size_t column) const;

  static Guid guid(const Variant& value);
  static std::u16string text(const Variant& value) {
    return std::u16string(value.vt == VT_BSTR ? view(value.bstrVal) : std::u16string_view());
  }

 private:
  IRow& row_;
  const std::span<const int32_t> positions_;
  const Origin& origin_;
};

// Returns an ObjectID that the catalog's interfaces can express, or throws ValueTooWide.
int32_t shortId(int64_t id);

// The values to write to a row.
struct RowChange {
  bool isNew = false;
  Ref<ISpatialReference> reference{};                // of the table; null if it has no shapes
  Guid uuid{};                                       // that of a type
  std::vector<std::pair<size_t, Variant>> values{};  // with their columns

  void set(size_t column, Variant value) { values.emplace_back(column, std::move(value)); }
  void set(size_t column, const Guid& value);
};

struct TableForm {
  const char16_t* suffix;  // of the table's name, after the catalog's name
  const TableDef& definition;
  const char16_t* fields = u"*";  // what a value is made of, unless a search asks for other fields
  Ref<IUnknown> (*read)(const StoredRow& row);
  void (*write)(IUnknown& value, RowChange& change);
  void (*putIds)(IUnknown& value, const StoredIds& ids);
  size_t fixedColumn = SIZE_MAX;  // a number that cannot change once it is stored
};
extern const TableForm itemsForm, itemTypesForm, relationshipsForm, relationshipTypesForm;

}  // namespace vorn::catalog
