// The cursors of a table.
#include "table.h"

namespace postgres {
namespace {

// Reads all rows at once, and returns them as they were then, except for those that this connection deletes meanwhile.
// For very large tables, use DECLARE CURSOR and fetch some rows at a time.
class Cursor final : public Object<ICursor> {
 public:
  Cursor(Ref<Table> table, Condition condition, bool canWrite)
      : table_(std::move(table)),
        condition_(std::move(condition)),
        canWrite_(canWrite),
        rows_(table_->select(condition_)),
        removals_(table_->removals()) {}

  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return table_->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return table_->get_Fields(fields); }
  HRESULT NextRow(IRow** row) noexcept override {
    const HRESULT result = attempt([&] {
      current_ = nullptr;
      while (!current_ && next_ < rows_.count()) {
        current_ = table_->makeRow(rows_, next_++, condition_);
        if (current_ && table_->removals() != removals_ && !table_->has(*current_)) current_ = nullptr;
      }
      check(answer(row, current_));
    });
    return result == S_OK && !current_ ? S_FALSE : result;
  }
  HRESULT UpdateRow(IRow* row) noexcept override {
    return attempt([&] {
      requireCurrent();
      if (row != current_.get()) throw Failure{E_FAIL, "This is not the cursor's current row."};
      check(table_->WriteRow(row));
      check(query<IRowImpl>(row)->OnStored());  // the row has no unsaved changes any more
    });
  }
  HRESULT DeleteRow() noexcept override {
    return attempt([&] {
      requireCurrent();
      check(table_->DeleteRow(current_.get()));
      current_ = nullptr;
    });
  }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) noexcept override { return error::CursorOperationNotSupported; }
  HRESULT Flush() noexcept override { return error::CursorOperationNotSupported; }

 private:
  void requireCurrent() const {
    if (!canWrite_) throw Failure{error::CursorOperationNotSupported, "The cursor is read-only."};
    if (!current_) throw Failure{E_FAIL, "The cursor has no current row."};
  }

  const Ref<Table> table_;
  const Condition condition_;
  const bool canWrite_;
  const Rows rows_;
  const uint64_t removals_;  // before the cursor returned a row
  int next_ = 0;
  Ref<IRow> current_;
};

class InsertCursor final : public Object<ICursor> {
 public:
  explicit InsertCursor(Ref<Table> table) : table_(std::move(table)) {}

  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return table_->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return table_->get_Fields(fields); }
  HRESULT InsertRow(IRowBuffer* row, VARIANT* oid) noexcept override {
    return attempt([&] {
      const int64_t id = table_->insert(*row);
      if (oid) *oid = Variant(id).detach();
    });
  }
  HRESULT Flush() noexcept override { return S_OK; }
  HRESULT NextRow(IRow**) noexcept override { return error::CursorOperationNotSupported; }
  HRESULT UpdateRow(IRow*) noexcept override { return error::CursorOperationNotSupported; }
  HRESULT DeleteRow() noexcept override { return error::CursorOperationNotSupported; }

 private:
  const Ref<Table> table_;
};

}  // namespace

Ref<ICursor> openCursor(Ref<Table> table, Condition condition, bool canWrite) {
  return new Cursor(std::move(table), std::move(condition), canWrite);
}
Ref<ICursor> openInsertCursor(Ref<Table> table) { return new InsertCursor(std::move(table)); }

}  // namespace postgres
