// A cursor that writes the values of a row buffer directly to the table. It creates row objects only if they have a
// class of their own, or in an edit session that records the rows.
//
// A buffering cursor leaves its rows uncommitted until the connection's next flush. If they are rolled
// back before that, all inserts fail until Flush has reported it.
#pragma once

#include <memory>

#include "core/errors.h"
#include "core/tables/cursors.h"
#include "storage/rows/row_writer.h"
#include "storage/table/table.h"
#include "storage/table/table_watch.h"

namespace vorn::storage {

class InsertCursor final
    : public Implements<InsertCursor, InsertingCursor, When<FeatureCursor>, CursorState, IXunRestoreRowImpl> {
 public:
  static constexpr ClassInfo about{.name = u"InsertCursor"};

  struct Options {
    bool buffering = false;
    bool keepingIds = false;
    bool silent = false;  // listeners are not notified of the new rows; for internal use
  };
  InsertCursor(Table& table, Options options);
  void FinalRelease() noexcept override;

  IFields* fields() const noexcept { return target_->schema->fieldObjects.get(); }

  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return insert(buffer, {.id = options_.keepingIds, .globalId = options_.keepingIds}, oid);
  }
  HRESULT Flush() noexcept override;

  HRESULT InsertRowWithIDs(IRowBuffer* buffer) noexcept override {
    return insert(buffer, {.id = true, .anyId = true, .globalId = true}, nullptr);
  }
  HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return insert(buffer, {.globalId = true}, oid);
  }
  HRESULT RestoreRow(IRowBuffer* buffer) noexcept override { return InsertRowWithIDs(buffer); }

 private:
  struct Keep {
    bool id = false;
    bool anyId = false;  // also 0 and -1, which mean otherwise that the buffer has no ObjectID
    bool globalId = false;
  };
  // What depends on the table's schema.
  struct Target {
    explicit Target(Table& table);

    const Table::Schema schema;
    RowValues values;
    RowWriter writer;
  };
  HRESULT insert(IRowBuffer* buffer, Keep keep, VARIANT* oid) noexcept;
  void followSchema();
  HRESULT insertObject(IRowBuffer& buffer, Keep keep, VARIANT* oid);
  void requireKept(uint64_t batch);  // throws if this batch was rolled back; 0 stands for none
  std::optional<int64_t> chooseId(Keep keep);
  BString chooseGlobalId(bool keep);
  void returnIds(IRowBuffer& buffer, int64_t id, const BString& globalId, VARIANT* oid) noexcept;

  const Ref<Table> table_;
  const Options options_;
  uint64_t waiting_ = 0;            // identifies the uncommitted batch with this cursor's latest rows; 0 if none
  std::unique_ptr<Target> target_;  // never null
  TableWatch watch_;                // for the fields that the table had when the cursor was opened
};

}  // namespace vorn::storage
