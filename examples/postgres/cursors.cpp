// The cursors of a table.
#include "table.h"

namespace postgres {
namespace {

class TableCursor : public Object<FeatureCursorBase> {
 public:
  explicit TableCursor(Ref<Table> table) : table_(std::move(table)) {}
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    return iid == IFeatureCursor::iid && table_->hasShapes() && out
               ? answer(reinterpret_cast<IFeatureCursor**>(out), Ref<IFeatureCursor>(this))
               : Object::QueryInterface(iid, out);
  }
  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return table_->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return table_->get_Fields(fields); }

 protected:
  const Ref<Table> table_;
};

// Reads a page of rows at once. If there are more, it then finds the ObjectIDs of all others, which take 8 bytes each,
// and reads these rows page by page.
//
// Between two calls, it needs nothing of the server. So many cursors can be open while rows are written, and while
// transactions begin and end. Rows are returned as they were when their page was read, but not if the cursor's own
// connection has deleted them since. Those that others insert right after the first page was read come behind it.
class Cursor final : public TableCursor {
 public:
  Cursor(Ref<Table> table, std::vector<int64_t> ids, Condition condition)
      : TableCursor(std::move(table)), condition_(std::move(condition)), canWrite_(false), ids_(std::move(ids)) {}
  Cursor(Ref<Table> table, Condition condition, bool canWrite)
      : TableCursor(std::move(table)), condition_(std::move(condition)), canWrite_(canWrite), removals_(removals()) {
    page_ = table_->readFirst(condition_, kPageSize);
    if (page_.count() == kPageSize) ids_ = table_->find(condition_, page_);
  }

  HRESULT NextRow(IRow** row) noexcept override {
    const HRESULT result = attempt([&] {
      current_ = nullptr;
      while (!current_ && (next_ < page_.count() || readPage())) {
        current_ = table_->makeRow(page_, next_++, condition_);
        if (current_ && removals() != removals_ && !table_->has(*current_)) current_ = nullptr;
      }
      check(answer(row, current_));
    });
    return result == S_OK && !current_ ? S_FALSE : result;
  }
  HRESULT UpdateRow(IRow* row) noexcept override {
    return attempt([&] {
      requireCurrent();
      if (!sameObject(row, current_.get())) throw Failure{E_FAIL, "This is not the cursor's current row."};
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
  static constexpr int kPageSize = 250;

  uint64_t removals() const { return table_->connection().changes().removals; }
  // Returns false at the end. Pages of which others have deleted every row are skipped.
  bool readPage() {
    while (read_ < ids_.size()) {
      const size_t count = std::min<size_t>(kPageSize, ids_.size() - read_);
      removals_ = removals();
      page_ = table_->read(std::span(ids_).subspan(read_, count));
      read_ += count;
      next_ = 0;
      if (page_.count() > 0) return true;
    }
    return false;
  }
  void requireCurrent() const {
    if (!canWrite_) throw Failure{error::CursorOperationNotSupported, "The cursor is read-only."};
    if (!current_) throw Failure{E_FAIL, "The cursor has no current row."};
  }

  const Condition condition_;
  const bool canWrite_;
  std::vector<int64_t> ids_;
  size_t read_ = 0;  // how many of the rows were read
  Rows page_;
  int next_ = 0;           // in the page
  uint64_t removals_ = 0;  // before the page was read
  Ref<IRow> current_;
};

// The rows of a buffered cursor are committed together, see Connection::load.
class InsertCursor final : public TableCursor {
 public:
  InsertCursor(Ref<Table> table, bool isBuffered) : TableCursor(std::move(table)), isBuffered_(isBuffered) {}
  ~InsertCursor() override { static_cast<void>(Flush()); }

  HRESULT InsertRow(IRowBuffer* row, VARIANT* oid) noexcept override {
    return attempt([&] {
      requireKept(load_);
      const int64_t id = std::stoll(*table_->insert(*row, {}, isBuffered_).at(0, 0));
      load_ = table_->connection().openLoad();
      if (oid) *oid = (id > INT32_MAX ? Variant(id) : Variant(static_cast<int32_t>(id))).detach();
    });
  }
  HRESULT Flush() noexcept override {
    if (!load_) return S_FALSE;
    return attempt([&] {
      requireKept(std::exchange(load_, nullptr));
      table_->connection().commitLoad();
    });
  }
  HRESULT NextRow(IRow**) noexcept override { return error::CursorOperationNotSupported; }
  HRESULT UpdateRow(IRow*) noexcept override { return error::CursorOperationNotSupported; }
  HRESULT DeleteRow() noexcept override { return error::CursorOperationNotSupported; }

 private:
  static void requireKept(const std::shared_ptr<Connection::Load>& load) {
    if (load && load->isLost)
      throw Failure{error::DatabaseError, "A row could not be written, so all rows since the last Flush are lost."};
  }

  const bool isBuffered_;
  std::shared_ptr<Connection::Load> load_;  // that this cursor's latest row belongs to
};

}  // namespace

Ref<ICursor> openCursor(Ref<Table> table, Condition condition, bool canWrite) {
  return new Cursor(std::move(table), std::move(condition), canWrite);
}
Ref<ICursor> openCursor(Ref<Table> table, std::vector<int64_t> ids, Condition condition) {
  return new Cursor(std::move(table), std::move(ids), std::move(condition));
}
Ref<ICursor> openInsertCursor(Ref<Table> table, bool isBuffered) {
  return new InsertCursor(std::move(table), isBuffered);
}

}  // namespace postgres
