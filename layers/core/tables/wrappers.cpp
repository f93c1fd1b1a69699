/*
 * Unwraps tables and cursors recursively, one layer per call, testing for a joined table before
 * any other wrapper.
 */
#include "core/tables/wrappers.h"

#include <vorn/virtual_tables.h>

#include "platform/answer.h"
#include "platform/nesting.h"

namespace vorn {

Ref<IRelQueryTable> joinedTable(IUnknown* object) {
  return query<IRelQueryTableImpl>(object) ? query<IRelQueryTable>(object) : nullptr;
}

Ref<IUnknown> innermostObject(const Ref<IUnknown>& object) {
  Ref<IUnknown> inner;
  if (const auto joined = joinedTable(object))
    inner = ask(*joined, &IRelQueryTable::get_SourceTable);
  else if (const auto wrapper = query<ITableWrapper>(object))
    inner = ask(*wrapper, &ITableWrapper::get_InnerObject);
  else
    return object;
  // Lives until the recursive call returns, so that the depth adds up and an endless chain fails.
  const Nesting nesting;
  check(nesting.check());
  return innermostObject(inner);
}

}  // namespace vorn
