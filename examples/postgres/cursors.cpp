// The cursors of a table.
#include <algorithm>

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

// Finds the ObjectIDs of all rows first, which take 8 bytes each, and reads the rows page by page. The first page is
// read before, because most results have no other.
//
// Between two calls, it needs nothing of the server. So many cursors can be open while rows are written, and while
// transactions begin and end. After each of these, and after a second because of other clients, the rest of the page is
// read again. Rows that others insert right after the first page was read come behind it.
class Cursor final : public TableCursor {
 public:
  Cursor(Ref<Table> table, std::vector<int64_t> ids, Condition condition)
      : TableCursor(std::move(table)),
        condition_(std::move(condition)),
        canWrite_(false),
        ids_(std::move(ids)),
        counts_(table_->writeCounts()) {}
  Cursor(Ref<Table> table, Condition condition, bool canWrite)
      : TableCursor(std::move(table)), condition_(std::move(condition)), canWrite_(canWrite) {
    page_ = table_->readFirst(condition_, kPageSize);
    counts_ = table_->writeCounts();
    for (int i = 0; i < page_.count(); ++i) ids_.push_back(table_->idAt(page_, i));
    pageEnd_ = ids_.size();
    const std::set<int64_t> known(ids_.begin(), ids_.end());
    if (known.size() < ids_.size()) throw Failure{error::DatabaseError, "Several rows have the same objectid."};
    if (pageEnd_ < kPageSize) return;
    std::ranges::copy_if(table_->find(condition_), std::back_inserter(ids_),
                         [&](int64_t id) { return !known.contains(id); });
  }

  HRESULT NextRow(IRow** row) noexcept override {
    const HRESULT result = attempt([&] {
      current_ = nullptr;
      for (; !current_ && position_ < ids_.size(); ++position_) {
        updatePage();
        // The page lacks rows that were deleted.
        if (next_ < page_.count() && table_->idAt(page_, next_) == ids_[position_])
          current_ = table_->makeRow(page_, next_++, condition_);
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
  static constexpr size_t kPageSize = 250;

  // Reads the next page if the current one is used up or outdated. An outdated one is replaced by only as many rows as
  // were used of it, because the client may be writing after each row, or need more than a second for a full page.
  // After that, each page that is used up in time is followed by one of twice its size.
  void updatePage() {
    const bool isOutdated = table_->writeCounts() != counts_;
    if (!isOutdated && position_ < pageEnd_) return;
    pageSize_ = isOutdated ? std::max(next_, 1) : std::min(2 * pageSize_, kPageSize);
    const size_t end = std::min(position_ + pageSize_, ids_.size());
    page_ = table_->read(std::span(ids_).subspan(position_, end - position_));
    pageEnd_ = end;
    next_ = 0;
    counts_ = table_->writeCounts();
  }
  void requireCurrent() const {
    if (!canWrite_) throw Failure{error::CursorOperationNotSupported, "The cursor is read-only."};
    if (!current_) throw Failure{E_FAIL, "The cursor has no current row."};
  }

  const Condition condition_;
  const bool canWrite_;
  std::vector<int64_t> ids_;
  size_t position_ = 0, pageEnd_ = 0;  // indexes of ids_
  size_t pageSize_ = kPageSize;
  TableWriteCounts counts_;  // when the page had arrived, see Table::writeCounts
  Rows page_;
  int next_ = 0;  // in the page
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
