// The table that the benchmarks of edit sessions change.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

#include "platform/failure.h"
#include "workspace_file.h"

namespace vorn::bench {

// Builds a table of wells and raises the kind of the first ones through an update cursor. Rows
// count from 0, so row 205 gets the kind 5, the name "Well 205" and the depth 102.5. The ObjectID
// is not among the values passed for insertion.
inline Ref<ITable> newWells(const char16_t* name, int32_t rows, const Ref<IWorkspace>& workspace = openWorkspace()) {
  const auto table = newTable(name,
                              {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                               newField(u"Name", vornFieldTypeString), newField(u"Depth", vornFieldTypeDouble)},
                              workspace);
  insertRows(*table, rows, [](int32_t i) {
    const std::string wellName = "Well " + std::to_string(i);
    return std::vector<Variant>{i % 100, std::u16string(wellName.begin(), wellName.end()), i * 0.5};
  });
  return table;
}

// Changes the kind of every well with an ObjectID up to `last`.
inline void changeKinds(ITable& table, int32_t last) {
  // The position of Kind in the field order of newWells, where OBJECTID is 0.
  constexpr int32_t kKind = 1;
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  const std::string clause = "OBJECTID <= " + std::to_string(last);
  must(filter->put_WhereClause(BString(std::u16string(clause.begin(), clause.end()))));
  Ref<ICursor> rows;
  must(table.Update(filter.get(), VARIANT_TRUE, rows.out()));
  int32_t count = 0;
  for (Ref<IRow> row; fetched(rows->NextRow(row.out())); ++count) {
    Variant kind;
    must(row->get_Value(kKind, &kind));
    ++kind.lVal;
    must(row->put_Value(kKind, &kind));
    must(rows->UpdateRow(row.get()));
  }
  // Exactly `last` rows must match, so the ObjectIDs have to run from 1 without gaps, and `last`
  // can't exceed the number of rows.
  if (count != last) std::abort();
}

}  // namespace vorn::bench
