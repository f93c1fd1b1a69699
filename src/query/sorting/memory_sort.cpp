/*
 * Sorts the rows of a request on the client and returns their ObjectIDs in order. Each row is
 * turned into a compact record, which an external sorter collects and orders by calling back into
 * the object that built it. Encoded keys compare as plain bytes; with a caller's comparer, the
 * values stay in memory and the records only point to them. The ObjectID is always among the keys,
 * both to break ties and to supply the result.
 */
#include "query/sorting/memory_sort.h"

#include <algorithm>
#include <cstring>

#include <vorn/workspace_dialect.h>

#include "core/schema/column_lookup.h"
#include "core/schema/field_lookup.h"
#include "core/tables/searches.h"
#include "core/workspace/cancellation.h"
#include "framework/collections/external_sort.h"
#include "platform/answer.h"
#include "platform/values/variant.h"
#include "query/sorting/sort_key.h"

namespace vorn::sorting {
namespace {

SortRules rulesOf(const Ref<IWorkspace>& workspace) {
  SortRules rules;
  if (const auto syntax = query<ISQLSyntax>(workspace))
    rules.comparesCase = ask(*syntax, &ISQLSyntax::GetStringComparisonCase);
  if (const auto source = query<IWorkspaceSortRules>(workspace)) {
    const vornSortRuleSet set = ask(*source, &IWorkspaceSortRules::get_RuleSet);
    // Only one rule set turns the locale off. That set and vornSortNullsLast put nulls last, and
    // the others put them first.
    rules.usesLocale = set != vornSortNullsLastByCodeUnit;
    rules.nullsFirst = set != vornSortNullsLastByCodeUnit && set != vornSortNullsLast;
  }
  return rules;
}

// Sets the range of the tracker's progressor to the hundreds of rows, and restores it in the destructor.
class ScopedProgressRange {
 public:
  // Does nothing without a progressor, which also saves the extra count. The range is changed only
  // after every call that can throw, because the destructor does not run if the constructor fails.
  // For 25,000 rows it becomes 0 to 250.
  ScopedProgressRange(ITrackCancel* tracker, ITable& table, IQueryFilter& filter) {
    Ref<IUnknown> progressor;
    if (!tracker || failed(tracker->get_Progressor(progressor.out()))) return;
    range_ = query<IProgressRange>(progressor);
    if (!range_) return;
    int64_t count = 0;
    check(table.RowCount(&filter, &count));
    minimum_ = ask(*range_, &IProgressRange::get_Minimum);
    maximum_ = ask(*range_, &IProgressRange::get_Maximum);
    set(0, static_cast<int32_t>(std::min<int64_t>(count / 100, INT32_MAX)));
  }
  ScopedProgressRange(const ScopedProgressRange&) = delete;
  ~ScopedProgressRange() {
    if (range_) set(minimum_, maximum_);
  }

 private:
  // A display that cannot be updated is no reason to fail the sort.
  void set(int32_t minimum, int32_t maximum) noexcept {
    static_cast<void>(range_->put_Minimum(minimum));
    static_cast<void>(range_->put_Maximum(maximum));
  }

  Ref<IProgressRange> range_;
  int32_t minimum_ = 0, maximum_ = 0;
};

// Builds and compares one record for each row. A record is the ObjectID followed by the encoded keys. With a
// comparer the keys are needed one by one, so they are kept in `cells_`, and the record holds the index of the first.
class KeyRecords final : public SortFunction {
 public:
  // The order of the names is the order of the keys. The ObjectID is appended unless a name
  // already stands for it, so rows with equal keys still have a fixed order and build finds an id
  // for each row.
  KeyRecords(const SortRequest& request, std::span<const std::u16string> names) : comparer_(request.comparer) {
    const auto fields = request.fields();
    const SortRules rules = rulesOf(request.workspace());
    for (const std::u16string& name : names) {
      const bool isAscending = settingOf(request.ascending, name).value_or(true);
      keys_.emplace_back(request, *fields, findColumn(*fields, name), isAscending, rules);
    }
    oidField_ = fieldIndexOf(*fields, ask(*request.table, &ITable::get_OIDFieldName).view());
    if (std::ranges::count(keys_, oidField_, &SortKey::fieldIndex) == 0) {
      // The key that breaks ties is ascending, whatever an earlier sort has set for its field.
      keys_.emplace_back(request, *fields, oidField_, /*isAscending=*/true, rules);
    }
  }

  // The result is valid until the next call.
  std::string_view build(IRow& row) {
    // Keeps the first eight bytes for the ObjectID, which is filled in when the loop reaches its
    // key.
    record_.resize(sizeof(int64_t));
    if (comparer_) {
      // Each row adds one cell for each key, so with three keys the third row starts at index 6.
      // The cells stay until the sort is over.
      const size_t first = cells_.size();
      record_.append(reinterpret_cast<const char*>(&first), sizeof first);
    }
    for (const SortKey& key : keys_) {
      Variant value = key.read(row);
      if (key.fieldIndex() == oidField_) {
        const auto oid = wholeNumberOf(value);
        if (!oid) throw Failure(E_FAIL, u"A row to be sorted has no ObjectID.");
        std::memcpy(record_.data(), &*oid, sizeof *oid);
      }
      key.encode(value, comparer_ ? cells_.emplace_back().bytes : record_);
      // Must follow encode, since it moves the value away.
      if (comparer_) cells_.back().value = key.forComparer(std::move(value));
    }
    return record_;
  }

  static int64_t oidIn(const SortElement& element) noexcept { return load<int64_t>(element.record); }

  int32_t Compare(const SortElement& a, const SortElement& b) override {
    // The keys lie one after the other in the record, so a single comparison of the bytes covers
    // all of them.
    if (!comparer_) return keysIn(a).compare(keysIn(b));
    const Cell* left = &cells_[load<size_t>(keysIn(a).data())];
    const Cell* right = &cells_[load<size_t>(keysIn(b).data())];
    for (int32_t i = 0; i < std::ssize(keys_); ++i)
      if (const int32_t order = compareCells(i, left[i], right[i])) return order;
    return 0;
  }

 private:
  struct Cell {
    std::string bytes;
    Variant value;
  };

  template <class T>
  static T load(const void* bytes) noexcept {
    T value;
    // A record may lie at any address, so the value is copied out instead of being read through a
    // cast pointer.
    std::memcpy(&value, bytes, sizeof value);
    return value;
  }
  static std::string_view keysIn(const SortElement& element) noexcept {
    return {static_cast<const char*>(element.record) + sizeof(int64_t), element.size - sizeof(int64_t)};
  }

  int32_t compareCells(int32_t position, const Cell& a, const Cell& b) const {
    const SortKey& key = keys_[position];
    // The start value makes a comparer that leaves the result untouched count as undecided.
    int32_t order = ITableSortComparer::kUndecided;
    check(comparer_->Compare(a.value, b.value, key.fieldIndex(), position, &order));
    // The bytes already reflect the direction of the key, so the sign is not reversed here.
    if (order == ITableSortComparer::kUndecided) return a.bytes.compare(b.bytes);
    // Limiting the value to -1, 0 or 1 keeps the negation below from overflowing for INT32_MIN.
    const int32_t sign = std::clamp(order, -1, 1);
    return key.isAscending() ? sign : -sign;
  }

  const Ref<ITableSortComparer> comparer_;
  std::vector<SortKey> keys_;
  int32_t oidField_ = -1;
  std::string record_;
  std::vector<Cell> cells_;
};

}  // namespace

std::vector<int64_t> sortInMemory(const SortRequest& request, std::span<const std::u16string> names,
                                  ITrackCancel* tracker) {
  // The changes below go to a copy, so the caller's filter stays as it is.
  const auto filter = selections::copyOfFilter(request.filter.get());
  setPostfixClause(*filter, u"");
  check(filter->put_SubFields(BString(request.fieldList)));
  addObjectIdField(*filter, *request.table);
  // If the request brings its own cursor, the filter serves only to count the rows for the
  // progress display.
  const auto rows = request.cursor ? request.cursor : request.search(*filter, VARIANT_TRUE);

  KeyRecords records(request, names);
  const ScopedProgressRange progress(tracker, *request.table, *filter);
  // The sorter calls back into `records`, which must therefore be declared before it.
  ExternalSort sorter(records);
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    const std::string_view record = records.build(*row);
    sorter.Add(static_cast<uint32_t>(record.size()), record.data());
    // The exception also restores the progress range, through the destructor of `progress`.
    if (isCancelled(tracker)) throw Failure(E_ABORT);
  }
  sorter.Sort();

  std::vector<int64_t> oids;
  while (const SortElement* element = sorter.Next()) oids.push_back(KeyRecords::oidIn(*element));
  return oids;
}

}  // namespace vorn::sorting
