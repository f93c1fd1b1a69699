// The base of the entries in the interface list of Table.
#pragma once

#include <memory>

#include "platform/component.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

class Table;

// Makes the class Entry an entry that implements interface I. Base may already implement some of I's methods.
//
//   class TableThing : public TableEntry<TableThing, IThing> {
//    public:
//     HRESULT get_Thing(int32_t* thing) noexcept override;  // defined in a file that includes table.h
//   };
//
// An entry keeps its state private. Its constructor and destructor must not call the accessors below.
template <class Entry, class I, class Base = Face<Table, I>>
class TableEntry : public EntryOf<Table, Entry, I, Base> {
 protected:
  Table& table() noexcept { return static_cast<Table&>(*this); }
  // Defined in table.h, where Table is complete.
  const std::shared_ptr<const TableSchema>& schema() noexcept;
  Connection& connection() noexcept;
  // The whole body of a method that returns a fact about the table: stores what `fact` returns for the latest schema.
  // A dropped table keeps the schema that it had.
  template <class T, class Fact>
  HRESULT answerLatest(T* out, Fact&& fact) noexcept;
};

}  // namespace vorn::storage
