#include "core/tables/wrappers.h"

#include <vorn/virtual_tables.h>

#include "platform/answer.h"
#include "platform/nesting.h"

namespace vorn {

Ref<IRelQueryTable> joinedTable(IUnknown* object) {
  return query<IRelQueryTableImpl>(object) ? query<IRelQueryTable>(object) : nullptr;
}

Ref<IUnknown> innermostObject(const Ref<IUnknown>& object) {
  const auto wrapper = query<ITableWrapper>(object);
  if (!wrapper) return object;
  const Nesting nesting;
  check(nesting.check());
  return innermostObject(ask(*wrapper, &ITableWrapper::get_InnerObject));
}

}  // namespace vorn
