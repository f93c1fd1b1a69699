// Stores and deletes a row. The row only sends the notifications; its table does the writing.
#pragma once

#include <span>

#include "core/tables/held_row.h"
#include "rows/feature/feature_entry.h"

namespace vorn {

class RowStore : public FeatureEntry<RowStore, IRowImpl, IHeldRow> {
 public:
  HRESULT get_IsNew(VARIANT_BOOL* isNew) noexcept override;
  HRESULT OnStored() noexcept override;
  HRESULT StoreNew() noexcept override;
  HRESULT StoreExisting() noexcept override { return StoreRow(VARIANT_FALSE); }
  HRESULT StoreWithClassCallA(void* argument) noexcept override;
  HRESULT StoreWithClassCallB(void* argument) noexcept override;
  HRESULT StoreRow(VARIANT_BOOL skipChangeNotices) noexcept override;
  HRESULT WriteToTable() noexcept override;
  HRESULT DeleteRow() noexcept override;
  HRESULT DeleteFromTable() noexcept override;
  HRESULT MarkDeleted() noexcept override;
  HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept override;
  HRESULT EndSetEdit() noexcept override;
  HRESULT Reserved16() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved18() noexcept override { return E_NOTIMPL; }

  // Reads the values of these rows of one table again, except for those with unsaved changes. Every method that
  // computes new values from the old ones calls this first. Throws a Failure.
  static void readAgainForEdit(std::span<Feature* const> rows);
  // Fails with error::FeatureDeleted. A row whose deletion was taken back is read again.
  HRESULT requireNotDeleted() noexcept;
  HRESULT RequireStoredValues() noexcept override;
  HRESULT StartNextRecord() noexcept override;
  HRESULT PeekValue(int32_t index, VARIANT* value) noexcept override;
  // Returns the row as it is stored, or null if the table does not have it, or reads no single rows. Throws a Failure.
  Ref<IRow> readStored();
  // Gives a new row another ObjectID.
  HRESULT renewObjectId() noexcept;

  HRESULT put_OwnerFlagA(VARIANT_BOOL value) noexcept override;
  HRESULT put_OwnerFlagB(VARIANT_BOOL value) noexcept override;
  HRESULT get_OwnerFlagA(VARIANT_BOOL* value) noexcept override { return answer(value, ownerFlagA_); }
  HRESULT get_OwnerFlagB(VARIANT_BOOL* value) noexcept override { return answer(value, ownerFlagB_); }

  // These forward to RowCompare, RowPools and RowValidation.
  HRESULT ValuesEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept override;
  HRESULT ValuesEqualExcept(IRowBuffer* other, ILongArray* ignoredFields, int32_t unused, VARIANT_BOOL* same,
                            VARIANT_BOOL* equal) noexcept override;
  HRESULT AddPool(IObjectCache* pool) noexcept override;
  HRESULT RemovePool(IObjectCache* pool) noexcept override;
  HRESULT put_ValidationStatusFlag4(VARIANT_BOOL value) noexcept override { return putStatusBit(4, value); }
  HRESULT get_ValidationStatusFlag4(VARIANT_BOOL* value) noexcept override { return getStatusBit(4, value); }
  HRESULT put_ValidationStatusFlag2(VARIANT_BOOL value) noexcept override { return putStatusBit(2, value); }
  HRESULT get_ValidationStatusFlag2(VARIANT_BOOL* value) noexcept override { return getStatusBit(2, value); }
  HRESULT put_ValidationStatusFlag1(VARIANT_BOOL value) noexcept override { return putStatusBit(1, value); }
  HRESULT get_ValidationStatusFlag1(VARIANT_BOOL* value) noexcept override { return getStatusBit(1, value); }

 private:
  template <class Notify>
  HRESULT store(Notify&& notify) noexcept;
  template <class Call>
  HRESULT storeWithClassCall(Call&& call) noexcept;
  void readAgain();
  void takeOver(IRow& stored);
  HRESULT putStatusBit(int16_t bit, VARIANT_BOOL value) noexcept;
  HRESULT getStatusBit(int16_t bit, VARIANT_BOOL* value) noexcept;

  uint64_t rollbacks_ = 0;  // those of the workspace when this row object was last stored
  // The table sets and reads these values. The row does not interpret them.
  VARIANT_BOOL ownerFlagA_ = VARIANT_FALSE;
  VARIANT_BOOL ownerFlagB_ = VARIANT_FALSE;
};

}  // namespace vorn
