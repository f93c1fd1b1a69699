// Inserts rows past the row objects: what stands in a row buffer goes straight into the table.
//
// Rows of a buffering cursor wait until the next flush, with those of all others. When they get lost
// on the way, the next call says so.
#pragma once

#include "core/errors.h"
#include "core/tables/cursors.h"
#include "storage/table/row_writer.h"
#include "storage/table/table.h"
#include "storage/table/table_watch.h"

namespace vorn::storage {

class InsertCursor final
    : public Implements<InsertCursor, ICursor, When<FeatureCursor>, ICursorImpl, IXunRestoreRowImpl> {
 public:
  static constexpr ClassInfo about{.name = u"InsertCursor"};

  struct Options {
    bool buffering = false;
    bool keepingIds = false;
    bool untold = false;  // for the product's own use: nobody hears of the rows
  };
  InsertCursor(Table& table, Options options);
  void FinalRelease() noexcept override;
  bool offers(const IFeatureCursor*) const noexcept { return schema_->shape >= 0; }

  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    return schema_->fieldObjects->FindField(name, index);
  }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, schema_->fieldObjects); }
  HRESULT NextRow(IRow** row) noexcept override;
  HRESULT UpdateRow(IRow*) noexcept override { return refuse<ICursor>(error::CursorOperationNotSupported); }
  HRESULT DeleteRow() noexcept override { return refuse<ICursor>(error::CursorOperationNotSupported); }
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return insert(buffer, {.id = options_.keepingIds, .globalId = options_.keepingIds}, oid);
  }
  HRESULT Flush() noexcept override;

  HRESULT InsertRowWithIDs(IRowBuffer* buffer) noexcept override {
    return insert(buffer, {.id = true, .globalId = true}, nullptr);
  }
  HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return insert(buffer, {.globalId = true}, oid);
  }
  HRESULT RestoreRow(IRowBuffer* buffer) noexcept override { return InsertRowWithIDs(buffer); }
  HRESULT StartListener() noexcept override { return S_OK; }
  HRESULT SetState(uint32_t state) noexcept override;

 private:
  struct Keep {
    bool id = false;
    bool globalId = false;
  };
  HRESULT insert(IRowBuffer* buffer, Keep keep, VARIANT* oid) noexcept;
  void requireNothingLost();
  int64_t chooseId(bool keep);
  BString chooseGlobalId(bool keep);
  HRESULT tellIds(IRowBuffer& buffer, int64_t id, const BString& globalId, VARIANT* oid) noexcept;

  const Ref<Table> table_;
  const Table::Schema schema_;
  const Options options_;
  uint32_t state_ = 0;
  uint64_t waiting_ = 0;  // the number of the last rows that wait
  TableWatch watch_;
  RowValues values_;
  RowWriter writer_;
};

}  // namespace vorn::storage
