// Creates stored tables for the rows of record sets and queries.
#pragma once

#include <string_view>
#include <utility>

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {

// Creates a feature class if there is a geometry field, and otherwise a table. The fields are not changed.
HRESULT createTableFor(IWorkspace& workspace, std::u16string_view name, IFields& fields, Ref<ITable>& table) noexcept;

// The same, but appends 1, 2, 3 and so on to a name that is taken. Throws on a failure.
Ref<ITable> createWithFreeName(IWorkspace& workspace, std::u16string_view wanted, IFields& fields);

// For cleaning up, where a failure cannot be reported.
void dropTable(ITable& table) noexcept;

// Drops a table that is being filled, unless `keep` is called.
class NewTable {
 public:
  explicit NewTable(Ref<ITable> table) noexcept : table_(std::move(table)) {}
  ~NewTable() {
    if (table_) dropTable(*table_);
  }
  NewTable(const NewTable&) = delete;
  NewTable& operator=(const NewTable&) = delete;

  ITable& operator*() const { return *table_; }
  Ref<ITable> keep() noexcept { return std::exchange(table_, nullptr); }

 private:
  Ref<ITable> table_;
};

}  // namespace vorn
