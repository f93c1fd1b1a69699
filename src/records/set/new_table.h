// Creates the stored tables that receive the rows of a record set.
#pragma once

#include <string_view>
#include <utility>

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {

// Creates a feature class if there is a geometry field, and otherwise a table. The fields are not changed.
HRESULT createTableFor(IWorkspace& workspace, std::u16string_view name, IFields& fields, Ref<ITable>& table) noexcept;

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

  ITable& operator*() const noexcept { return *table_; }
  Ref<ITable> keep() noexcept { return std::exchange(table_, nullptr); }

 private:
  Ref<ITable> table_;
};

}  // namespace vorn
