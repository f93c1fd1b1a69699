/*
 * Wraps the rows of the query's result one at a time in a QueryTableRow, numbers them if the query
 * needs generated ObjectIDs, and returns the next one that the optional test accepts.
 */
#include "joins/query_table/query_table_cursor.h"

namespace vorn {

// newRow reads table_, open_ and fields_, so recycled_ must stay declared after them: members are
// initialised in the order of their declaration.
QueryTableCursor::QueryTableCursor(ITable& table, const OpenQuery& open, Ref<ICursor> rows,
                                   std::unique_ptr<IdTest> test, VARIANT_BOOL recycling)
    : table_(&table),
      open_(open),
      fields_(open.fields),
      rows_(std::move(rows)),
      test_(std::move(test)),
      recycled_(recycling ? newRow() : nullptr) {
  offerFeaturesOf(&table);
}

Ref<QueryTableRow> QueryTableCursor::newRow() const {
  auto row = Ref<QueryTableRow>::adopt(new QueryTableRow);
  check(row->Init(fields_.get(), table_.get(), flag(open_.hasNumbers())));
  return row;
}

Ref<IRow> QueryTableCursor::nextRow() {
  Ref<QueryTableRow> row = recycled_;
  for (Ref<IRow> found; fetchRow(*rows_, found);) {
    // Without recycling, each call makes its own wrapper, so rows returned earlier keep their
    // values. A wrapper whose row was rejected is filled again with the next one.
    if (!row) row = newRow();
    check(row->SetInnerRow(found.get()));
    // The number must be set before the test, which is given the wrapper and not the inner row.
    if (open_.hasNumbers()) check(row->put_OID(open_.ids->numberOf(*found)));
    IFeature& presented = *row;
    if (!test_ || test_->accepts(presented)) return &presented;
  }
  return nullptr;
}

}  // namespace vorn
