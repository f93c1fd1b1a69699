// The four tables of a catalog: items, item types, relationships and relationship types.
//
// A CatalogTable opens its SQL table for each operation and keeps no reference to it, because a catalog must not keep
// its workspace open. All functions throw on a failure.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/ref.h>
#include <vorn/tables.h>
#include <vorn/workspace.h>

namespace vorn::catalog {

// Conditions are SQL. These functions quote the values.
std::u16string equals(const char16_t* column, const Guid& value);
std::u16string equals(const char16_t* column, int32_t value);
std::u16string isIn(const char16_t* column, const std::vector<Guid>& values);  // never true if there are none

// The ids that a row got.
struct StoredIds {
  int32_t objectId = -1;  // -1: the next free one
  Guid uuid{};            // zero: a new one
};

struct TableForm {  // the columns of a table, and how its rows become values
  const char16_t* suffix;
};
extern const TableForm itemsForm, itemTypesForm, relationshipsForm, relationshipTypesForm;

class CatalogTableBase {
 public:
  explicit CatalogTableBase(const TableForm& form) noexcept : form_(form) {}

  void setCatalogName(std::u16string_view catalog);
  const std::u16string& name() const noexcept { return name_; }  // in SQL, such as GDB_Items

  Ref<ITable> open(IWorkspace& workspace) const;
  // Calls `use` for each matching row, by ascending ObjectID. `fields` are separated by commas; empty means the
  // columns that values are made of. The row is valid only during the call.
  void read(IWorkspace& workspace, std::u16string_view where, std::u16string_view fields,
            const std::function<void(IRow&)>& use) const;
  // The same for any filter on the table, in the order that the filter asks for.
  void read(IWorkspace& workspace, IQueryFilter* filter, const std::function<void(IRow&)>& use) const;
  Ref<IUnknown> valueOf(IWorkspace& workspace, IRow& row) const;

  // Sets the ids in the value.
  StoredIds insert(IWorkspace& workspace, IUnknown& value, StoredIds ids = {}) const;
  bool update(IWorkspace& workspace, const Guid& uuid, IUnknown& value) const;  // false if there is no such row
  void remove(IWorkspace& workspace, std::u16string_view where) const;
  void truncate(IWorkspace& workspace) const;

 protected:
  Ref<IUnknown> firstValue(IWorkspace& workspace, std::u16string_view where) const;

 private:
  const TableForm& form_;
  std::u16string name_;
};

template <class I>
class CatalogTable : public CatalogTableBase {
 public:
  using CatalogTableBase::CatalogTableBase;

  // Null if no row matches.
  Ref<I> first(IWorkspace& workspace, std::u16string_view where) const {
    return query<I>(firstValue(workspace, where));
  }
  std::vector<Ref<I>> select(IWorkspace& workspace, std::u16string_view where) const {
    std::vector<Ref<I>> values;
    read(workspace, where, {}, [&](IRow& row) { values.push_back(query<I>(valueOf(workspace, row))); });
    return values;
  }
};

}  // namespace vorn::catalog
