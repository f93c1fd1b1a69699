// A row of a relationship table. It aggregates an ordinary row, and guards that row's two foreign keys.
#include <vorn/errors.h>
#include <vorn/tables.h>

#include "core/schema/field_in_row.h"
#include "framework/cloning/cloning.h"
#include "platform/component.h"
#include "platform/values/variant.h"
#include "relationships/objects/end_lookup.h"

namespace vorn {

// Passes most row calls to an inner row and guards the two fields that link it to its origin and
// destination. The table of the row is also its relationship class, which tells which fields these
// are. put_Value() limits changes, Store() requires both keys to be present, and SetForeignKey()
// can replace the key of a stored row. Before the row has a table, values pass through unchecked,
// and Store() fails.
class AttributedRelationship final
    : public Implements<AttributedRelationship, Also<IRowBuffer, IRow>, IRow, IRelationship, IRelationshipRowImpl,
                        Refuse<IRowSubtypes>, Refuse<IRelatedObjectEvents>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttributedRelationship, .name = u"AttributedRelationship"};

  AttributedRelationship() {
    void* made = nullptr;
    // COM requires an aggregated object to be requested as IUnknown, since this is the one
    // interface that does not delegate to the outer object. The cast chooses one of the several
    // IUnknown bases of this class.
    check(QxCreateInstance(CLSID_Row, static_cast<IRelationship*>(this), kAnyContext, IUnknown::iid, &made));
    inner_ = Ref<IUnknown>::adopt(static_cast<IUnknown*>(made));
    // The temporary reference ends here, but the pointer stays valid as long as inner_ keeps the
    // row alive.
    row_ = query<IRow>(inner_).get();
  }

  // The interfaces of this class come first, so a caller who asks for IRow gets the guarded one.
  // Only E_NOINTERFACE leads on to the inner row; any other failure is returned as it is.
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    const HRESULT own = Implements::InternalQueryInterface(iid, out);
    return own == E_NOINTERFACE ? inner_->QueryInterface(iid, out) : own;
  }

  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override { return row_->get_Value(index, value); }
  HRESULT put_Value(int32_t index, const VARIANT* value) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override { return row_->get_Fields(fields); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return row_->get_HasOID(has); }
  HRESULT get_OID(int64_t* oid) noexcept override { return row_->get_OID(oid); }
  HRESULT get_Table(ITable** table) noexcept override { return row_->get_Table(table); }
  HRESULT Store() noexcept override;
  HRESULT Delete() noexcept override { return row_->Delete(); }

  HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept override {
    const Ref<ITable> owner = table();
    // answer() runs before `owner` is tested, so the output is written even if the row has no
    // table and the call returns E_FAIL.
    return succeeded(answer(relationshipClass, query<IRelationshipClass>(owner))) && owner ? S_OK : E_FAIL;
  }
  HRESULT get_OriginObject(IObject** origin) noexcept override {
    return findEnd(*this, &IRelationshipClassImpl::GetOriginObject, nullptr, origin);
  }
  HRESULT get_DestinationObject(IObject** destination) noexcept override {
    return findEnd(*this, &IRelationshipClassImpl::GetDestinationObject, nullptr, destination);
  }

  HRESULT SetForeignKey(int32_t index, VARIANT value) noexcept override;

 private:
  // While both are -1, no valid index matches. That is how put_Value() lets every value through
  // for a row without a table.
  struct ForeignKeys {
    int32_t origin = -1, destination = -1;
    bool contains(int32_t index) const noexcept { return index == origin || index == destination; }
  };

  static bool isMissing(const VARIANT& value) noexcept { return value.vt == VT_EMPTY || value.vt == VT_NULL; }

  HRESULT findForeignKeys(ITable& table, ForeignKeys& keys) const noexcept {
    const auto owner = query<IAttributedRelationshipClassImpl>(&table);
    if (!owner) return E_FAIL;
    return withoutReason(guard([&] {
      check(owner->GetForeignKeyFields(nullptr, nullptr, &keys.origin, &keys.destination));
      const Ref<IFields> fields = ask(table, &ITable::get_Fields);
      // The relationship class gives positions among the fields of the table. They are converted
      // to positions in this row, so that they can be compared with the index that put_Value()
      // receives.
      for (int32_t* key : {&keys.origin, &keys.destination}) *key = indexInRow(*row_, *fields, *key);
    }));
  }

  // Null until the row is set up.
  Ref<ITable> table() const noexcept {
    Ref<ITable> owner;
    return succeeded(row_->get_Table(owner.out())) ? owner : nullptr;
  }

  // A cursor that inserts a buffer also gives it an ObjectID, which is marked as changed, unlike that of a stored row.
  bool isStored() const {
    int64_t oid = -1;
    if (failed(row_->get_OID(&oid)) || oid < 0) return false;
    VARIANT_BOOL isNew = VARIANT_FALSE;
    // A row that is marked as new is not stored, even if it has an ObjectID. If the mark cannot be
    // read, the change state below decides.
    if (succeeded(query<IRowImpl>(inner_)->get_IsNew(&isNew)) && isNew) return false;
    const int32_t idField = objectIdIndexOf(*ask(*row_, &IRow::get_Fields));
    uint32_t isChanged = 0;
    // If the change state cannot be read, the row counts as stored. This is the stricter answer,
    // because put_Value() then refuses a different key.
    return failed(query<IRowStatusImpl>(inner_)->get_FieldChangeState(idField, &isChanged)) || !isChanged;
  }

  Ref<IUnknown> inner_;  // the row's non-delegating unknown
  IRow* row_;            // non-owning, since a reference to it would count on this object
};

// A foreign key can be changed freely until the row is stored. After that, only the same value is accepted.
HRESULT AttributedRelationship::put_Value(int32_t index, const VARIANT* value) noexcept {
  ForeignKeys keys;
  if (const Ref<ITable> owner = table()) RETURN_IF_FAILED(findForeignKeys(*owner, keys));
  return guard([&] {
    Variant current, converted;
    // A key that has no value yet may be set to anything, even null, because Store() checks it
    // later. A null pointer is also left to the inner row.
    if (!value || !keys.contains(index) || !hasValue(row_->get_Value(index, &current)) || isMissing(current))
      return row_->put_Value(index, value);
    // The new value is converted to the type of the current one before they are compared, so the
    // integer 7 and the floating-point 7.0 can count as the same key. A missing or inconvertible
    // value is refused even before the row is stored.
    if (isMissing(*value) || !hasValue(convertValue(&converted, value, current.vt)))
      return refuse<IRow>(error::InvalidForeignKey);
    // This comes before the test for a stored row, so code that writes all values of a row back
    // unchanged succeeds. Nothing is written in that case.
    if (equalValues(converted, current)) return S_OK;
    if (isStored()) return refuse<IRow>(error::ForeignKeyFixed);
    return row_->put_Value(index, value);
  });
}

HRESULT AttributedRelationship::Store() noexcept {
  const Ref<ITable> owner = table();
  if (!owner) return E_FAIL;
  ForeignKeys keys;
  RETURN_IF_FAILED(findForeignKeys(*owner, keys));
  // put_Value() lets a key stay unset, so this is where a missing one is caught. Both are checked
  // before the inner row stores anything.
  for (const int32_t index : {keys.origin, keys.destination}) {
    Variant key;
    RETURN_IF_FAILED(row_->get_Value(index, &key));
    if (isMissing(key)) return refuse<IRow>(error::InvalidForeignKey);
  }
  return row_->Store();
}

// Unlike put_Value(), this does not ask whether the row is stored or whether the value differs, so
// it can move a stored relationship to another object. If the row has a table, the index has to be
// a foreign key and the value has to be present.
HRESULT AttributedRelationship::SetForeignKey(int32_t index, VARIANT value) noexcept {
  if (const Ref<ITable> owner = table()) {
    ForeignKeys keys;
    RETURN_IF_FAILED(findForeignKeys(*owner, keys));
    if (!keys.contains(index) || isMissing(value)) return refuse<IRow>(error::InvalidForeignKey);
  }
  return row_->put_Value(index, &value);
}

}  // namespace vorn
