// Tables and cursors whose rows come from other tables. Functions throw on a failure, and if an object wraps itself.
#pragma once

#include <vorn/joined_tables.h>
#include <vorn/ref.h>

namespace vorn {

// Returns null unless the object is a joined table. Use this in place of query<IRelQueryTable>: any ITableWrapper has
// the same id, but only the first method.
Ref<IRelQueryTable> joinedTable(IUnknown* object);
template <class I>
Ref<IRelQueryTable> joinedTable(const Ref<I>& object) {
  return joinedTable(object.get());
}

// Follows joined tables to their source tables, and other wrappers to the object inside them. Returns the first object
// that is neither.
Ref<IUnknown> innermostObject(const Ref<IUnknown>& object);

}  // namespace vorn
