/*
 * Answers questions about a table's special fields from its schema and makes lookups that fetch
 * rows by id. A lookup made for recycling opens a read snapshot at its first GetRow and holds it,
 * so that later calls need not start a read again. When the lookup is parked, it drops the
 * snapshot, and the next GetRow opens a new one.
 */
#include "storage/table/table_capabilities.h"

#include "storage/table/table.h"

namespace vorn::storage {
namespace {

class RowLookup final : public Implements<RowLookup, IRowLookup>, private Reader {
 public:
  static constexpr ClassInfo about{.name = u"RowLookup"};
  RowLookup(Table& table, bool readsSnapshot)
      : Reader(table.connection()), table_(&table), readsSnapshot_(readsSnapshot) {}
  // The connection may be destroyed together with the table, before the Reader base is.
  ~RowLookup() override { setReading(false); }

  HRESULT GetRow(int64_t oid, IRow** row) noexcept override {
    RETURN_IF_FAILED(clearOut(row));
    // If the snapshot cannot be opened, the call fails here and no row is fetched.
    if (readsSnapshot_ && !snapshot_) RETURN_IF_FAILED(attempt<IRowLookup>([&] { openSnapshot(); }));
    return table_->GetRow(oid, row);
  }

 private:
  void openSnapshot() {
    snapshot_ = connection().prepareSnapshot();
    setReading(true);
    snapshot_.step();
  }
  // Leaves snapshot_ empty, which is the state that makes the next GetRow call openSnapshot again.
  void park() noexcept override { snapshot_ = {}; }

  // Keeps the table alive for as long as a caller holds the lookup.
  const Ref<Table> table_;
  const bool readsSnapshot_;
  Statement snapshot_;  // starting a read for every row would take several times as long as the lookup
};

}  // namespace

HRESULT TableFieldIndexes::get_OIDFieldIndex(int32_t* index) noexcept { return answerLatest(index, &TableSchema::key); }
HRESULT TableFieldIndexes::get_ShapeFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::shape);
}
HRESULT TableFieldIndexes::get_AreaFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::area);
}
HRESULT TableFieldIndexes::get_LengthFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::length);
}
HRESULT TableFieldIndexes::get_SubtypeFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::subtype);
}
HRESULT TableFieldIndexes::get_GlobalIDFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::globalId);
}
HRESULT TableFieldIndexes::get_HasQualifiedNames(VARIANT_BOOL* has) noexcept { return answer(has, false); }

HRESULT TableGlobalId::get_HasGlobalID(VARIANT_BOOL* has) noexcept {
  return answerLatest(has, [](const TableSchema& table) { return table.globalId >= 0; });
}
HRESULT TableGlobalId::get_GlobalIDFieldName(BSTR* name) noexcept {
  return answerLatest(name, [](const TableSchema& table) { return table.nameOf(table.globalId); });
}

HRESULT TableIdSetFilter::get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept { return answer(evaluates, true); }

HRESULT TableRowLookups::CreateRowLookup(BSTR fields, VARIANT_BOOL recycling, IRowLookup** lookup) noexcept {
  // GetRow has no way to pass on a choice of fields, so a list of them is refused instead of being
  // ignored.
  if (!view(fields).empty()) return refuse<IRowLookupFactory>(lookup, E_INVALIDARG);
  // Here `recycling` decides only whether the lookup holds a snapshot. The rows come from
  // Table::GetRow in both cases.
  return produce<IRowLookupFactory>(lookup,
                                    [&] { return make<RowLookup, IRowLookup>(table(), recycling != VARIANT_FALSE); });
}

}  // namespace vorn::storage
