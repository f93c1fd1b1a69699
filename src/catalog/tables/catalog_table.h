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

#include "catalog/tables/table_forms.h"

namespace vorn::catalog {

// Conditions are SQL. These functions quote the values.
std::u16string equals(const char16_t* column, const Guid& value);
std::u16string equals(const char16_t* column, int32_t value);
std::u16string isIn(const char16_t* column, const std::vector<Guid>& values);  // never true if there are none

// Returns the part of a long list that begins at `start`, short enough for one condition.
std::vector<Guid> batchAt(const std::vector<Guid>& values, size_t start, size_t size = 1000);

class CatalogTableBase {
 public:
  CatalogTableBase(const TableForm& form, std::u16string_view catalog);

  const std::u16string& name() const noexcept { return name_; }  // in SQL, such as GDB_Items

  void define(IWorkspace& workspace) const;  // creates the table
  Ref<ITable> open(IWorkspace& workspace) const;
  // Calls `use` for each matching row, by ascending ObjectID. `fields` are separated by commas; empty means those that
  // values are made of. The row is valid only during the call.
  void read(IWorkspace& workspace, std::u16string_view where, std::u16string_view fields,
            const std::function<void(IRow&)>& use) const;
  // The same for any filter on the table, in the order that the filter asks for. A filter for all fields reads only
  // those that values are made of.
  void read(IWorkspace& workspace, IQueryFilter* filter, const std::function<void(IRow&)>& use) const;
  const StoredRow::Origin& origin(IWorkspace& workspace) const;  // of all values

  // Sets the ids in the value. Throws E_INVALIDARG if there is a row with the given UUID.
  StoredIds insert(IWorkspace& workspace, IUnknown& value, StoredIds ids = {}) const;
  // Of an item, writes only what was set (see ICatalogItemColumns). Returns false if there is no such row.
  bool update(IWorkspace& workspace, const Guid& uuid, IUnknown& value) const;
  void remove(IWorkspace& workspace, std::u16string_view where) const;
  void truncate(IWorkspace& workspace) const;

 protected:
  Ref<IUnknown> valueOf(IWorkspace& workspace, IRow& row) const;
  Ref<IUnknown> firstValue(IWorkspace& workspace, std::u16string_view where) const;
  void insertValues(IWorkspace& workspace, const std::vector<IUnknown*>& values) const;

 private:
  Ref<ICursor> search(ITable& table, IQueryFilter& filter) const;
  void locateFields(ITable& table) const;
  RowChange changeOf(ITable& table, IUnknown& value, bool isNew) const;
  StoredIds insertRow(ITable& table, ICursor& rows, IUnknown& value, StoredIds ids) const;

  const TableForm* form_;
  std::u16string name_;
  mutable StoredRow::Origin origin_;
  // The positions of the definition's columns in these fields of the table. A table whose fields change gets a new
  // collection of fields.
  mutable Ref<IFields> fields_;
  mutable std::vector<int32_t> positions_;
};

template <class I>
class CatalogTable : public CatalogTableBase {
 public:
  using CatalogTableBase::CatalogTableBase;

  // The row must come from `read`.
  Ref<I> valueOf(IWorkspace& workspace, IRow& row) const { return query<I>(CatalogTableBase::valueOf(workspace, row)); }
  // Null if no row matches.
  Ref<I> first(IWorkspace& workspace, std::u16string_view where) const {
    return query<I>(firstValue(workspace, where));
  }
  std::vector<Ref<I>> select(IWorkspace& workspace, std::u16string_view where) const {
    std::vector<Ref<I>> values;
    read(workspace, where, {}, [&](IRow& row) { values.push_back(valueOf(workspace, row)); });
    return values;
  }
  // Faster than one by one. None may have a UUID that the table has.
  void insertAll(IWorkspace& workspace, const std::vector<Ref<I>>& values) const {
    std::vector<IUnknown*> objects;
    for (const Ref<I>& value : values) objects.push_back(value.get());
    insertValues(workspace, objects);
  }
};

}  // namespace vorn::catalog
