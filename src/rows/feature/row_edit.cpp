/*
 * Picks the rows of this row's table out of a set that may mix tables, and deletes them.
 * DeleteRowSet lets ExtractRowsOfClass take them out of the caller's set first, then gives the
 * table those not yet deleted. The caller's set is left with the rows of other tables, ready for a
 * row of the next one.
 */
#include "rows/feature/row_edit.h"

#include <vorn/collections.h>
#include <vorn/row_owner.h>

#include "rows/feature/feature.h"

namespace vorn {

HRESULT RowEdit::DeleteRowSet(ISet* rows) noexcept {
  if (!rows) return E_POINTER;
  Ref<ISet> own;
  RETURN_IF_FAILED(ExtractRowsOfClass(rows, own.out(), true));
  const auto table = query<ITableWrite>(record().owner());
  return table ? table->DeleteSet(own.get()) : E_FAIL;
}

// A failing delegate yields null and S_OK.
HRESULT RowEdit::DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept {
  if (!delegate) return E_POINTER;
  RETURN_IF_FAILED(clearOut(result));
  static_cast<void>(delegate->Query(row(), value, result));
  return S_OK;
}

HRESULT RowEdit::ExtractRowsOfClass(ISet* rows, ISet** ofClass, bool remove) noexcept {
  if (!rows) return E_POINTER;
  return produce(ofClass, [&] {
    const Ref<ITable>& owner = record().owner();
    if (!owner) throw Failure(E_FAIL);
    check(rows->Reset());
    Ref<ISet> found;
    check(create(CLSID_Set, found));
    for (Ref<IUnknown> member; fetched(rows->Next(member.out())) && member;) {
      Ref<ITable> table;
      if (const auto buffer = query<IBufferTargetClass>(member))
        table = ask(*buffer, &IBufferTargetClass::get_TargetClass);
      else if (const auto other = query<IRow>(member))
        table = ask(*other, &IRow::get_Table);
      // One member without a table fails the whole call.
      if (!table) throw Failure(E_FAIL);
      if (table != owner && !sameObject(table.get(), owner.get())) continue;
      const auto setup = query<IRowSetup>(member);
      // A member without IRowSetup counts as not deleted.
      if (!setup || !ask(*setup, &IRowSetup::get_IsDeleted)) check(found->Add(member.get()));
      if (remove) check(rows->Remove(member.get()));
    }
    // Both sets are rewound, so that the next reader starts at the first member.
    check(rows->Reset());
    check(found->Reset());
    return found;
  });
}

}  // namespace vorn
