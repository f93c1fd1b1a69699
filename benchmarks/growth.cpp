/*
 * Builds a table of places for each requested size, takes it through a fixed series of timed steps
 * and prints the results side by side. Each size has its own database file, but the steps within a
 * size share tables, one spatial filter and one random generator, so their order matters. Searches
 * run first without an index and then with it, and the edits come last, because they change rows
 * that earlier counts rely on. The steps are the same for each size, which lets the printing match
 * them by position. Where a count is known beforehand, a different one ends the program.
 */
#include "growth.h"

#include <fmt/format.h>

#include <cmath>
#include <cstdio>
#include <ctime>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/selections.h>

#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

struct Measurement {
  std::string name;
  double microseconds;  // of processor time, for each row or search
};

// Asks for the value of each field, so that the time includes reading the row and not just
// stepping to it. The number of fields is the same for all rows of a cursor and is asked once.
int64_t readAll(ICursor& cursor) {
  const int32_t fields = ask(*ask(cursor, &ICursor::get_Fields), &IFields::get_FieldCount);
  int64_t count = 0;
  for (Ref<IRow> row; fetched(cursor.NextRow(row.out())); ++count)
    for (int32_t field = 0; field < fields; ++field) {
      Variant value;
      must(row->get_Value(field, &value));
      benchmark::DoNotOptimize(value);
    }
  return count;
}

// The checks below need a row count that is a multiple of 100, so that exactly a tenth has a Kind
// below 10, and not a multiple of the prime 7919, so that no Number occurs twice. It also has to
// be at least 11,000, as the undo step picks its rows above the 10,000 ids deleted before.
// ObjectIDs are taken to count from 1.
std::vector<Measurement> measure(int32_t rows) {
  constexpr int32_t kSearches = 1000, kEdits = 10'000, kOperations = 1000;
  // Positions in the field list of Places, where OBJECTID is 0.
  constexpr int32_t kShape = 1, kNumber = 2;
  std::vector<Measurement> results;
  // Takes the processor time of the whole process and divides it by count: half a second for 1,000
  // searches gives 500 microseconds. Whatever the action sets up is included.
  const auto time = [&](const char* name, int64_t count, const std::function<void()>& action) {
    const std::clock_t start = std::clock();
    action();
    results.push_back(
        {name, 1e6 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / static_cast<double>(count)});
  };
  const auto demand = [](int64_t count, int64_t expected) {
    if (count != expected) std::abort();
  };

  const std::string name = fmt::format("growth{}.db", rows);
  const auto workspace = newWorkspace(std::u16string(name.begin(), name.end()).c_str());
  const auto transactions = query<ITransactions>(workspace);
  const auto editing = query<IWorkspaceEdit>(workspace);
  const auto inTransaction = [&](auto&& action) {
    must(transactions->StartTransaction());
    action();
    must(transactions->CommitTransaction());
  };
  const auto run = [&](const std::string& sql) {
    must(workspace->ExecuteSQL(BString(std::u16string(sql.begin(), sql.end()))));
  };

  // The points are as dense in a large table as in a small one.
  std::mt19937 random(1);
  // The square has an area of rows, thus one point per unit on average. A window of 10 by 10 then
  // meets about 100 points at any size, or fewer where it reaches over the edge.
  std::uniform_real_distribution<double> place(0, std::sqrt(rows));
  const auto randomPoint = [&] {
    const double x = place(random);
    return geometryOf({{x, place(random)}});
  };
  // Gives the values without OBJECTID. Number runs through 0 to rows - 1 in a scattered order,
  // each once per rows consecutive values of i. The product is made in 64 bits, since 7919 times a
  // million doesn't fit in 32.
  const auto valuesOf = [&](int32_t i) {
    const std::string text = "Place " + std::to_string(i);
    return std::vector<Variant>{randomPoint(), static_cast<int32_t>(i * int64_t{7919} % rows), i % 100,
                                std::u16string(text.begin(), text.end())};
  };
  const auto places = newTable(u"Places",
                               {newField(u"OBJECTID", vornFieldTypeOID), newShapeField(vornGeometryPoint),
                                newField(u"Number", vornFieldTypeInteger), newField(u"Kind", vornFieldTypeInteger),
                                newField(u"Name", vornFieldTypeString)},
                               workspace);
  const auto search = [&](const std::string& clause) {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    must(filter->put_WhereClause(BString(std::u16string(clause.begin(), clause.end()))));
    Ref<ICursor> cursor;
    must(places->Search(filter.get(), VARIANT_TRUE, cursor.out()));
    return readAll(*cursor);
  };

  time("insert with a cursor", rows, [&] { insertRows(*places, rows, valuesOf); });
  time("scan", rows, [&] { demand(search({}), rows); });
  time("search a window", kSearches, [&] {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    must(filter->put_SpatialRel(vornSpatialRelIntersects));
    for (int i = 0; i < kSearches; ++i) {
      const double x = place(random), y = place(random);
      must(filter->putref_Geometry(geometryOf({{x, y}, {x, y + 10}, {x + 10, y + 10}, {x + 10, y}}).get()));
      Ref<ICursor> cursor;
      must(places->Search(filter.get(), VARIANT_TRUE, cursor.out()));
      // The count isn't checked, as it depends on where the window falls.
      readAll(*cursor);
    }
  });
  // This window covers the whole square, so each place matches it. What differs between the next
  // searches is how much work is done before the first row arrives.
  const auto everywhere = create<ISpatialFilter>(CLSID_SpatialFilter);
  must(everywhere->put_SpatialRel(vornSpatialRelIntersects));
  const double end = std::sqrt(rows);
  must(everywhere->putref_Geometry(geometryOf({{0, 0}, {0, end}, {end, end}, {end, 0}}).get()));
  // Opens a new cursor for each search and drops it after one row.
  const auto findFirst = [&](ITable& table) {
    for (int i = 0; i < kSearches; ++i) {
      Ref<ICursor> cursor;
      Ref<IRow> row;
      must(table.Search(everywhere.get(), VARIANT_TRUE, cursor.out()));
      must(cursor->NextRow(row.out()));
    }
  };
  const auto findFirstPlace = [&] { findFirst(*places); };
  time("find the first place of a window", kSearches, findFirstPlace);
  const auto page = query<IQueryFilterDefinition3>(everywhere);
  must(page->SetOffsetAndLimit(0, 1));
  time("the same with a limit", kSearches, findFirstPlace);
  // The filter is shared, so the limit is taken off again before the next condition is measured.
  must(page->SetOffsetAndLimit(-1, -1));
  must(everywhere->put_WhereClause(BString(u"Kind >= 50")));
  time("the same with a clause", kSearches, findFirstPlace);
  const auto ids = create<IFIDSet>(CLSID_FIDSet);
  // Spreads the ids evenly over the table: with 100,000 rows they are 100, 200 and so on up to
  // 100,000. The clause on Kind is still set, so this search combines both.
  for (int32_t i = 1; i <= 1000; ++i) must(ids->Add(int64_t{i} * (rows / 1000)));
  must(query<IQueryFilterFIDSet>(everywhere)->putref_FIDSet(ids.get()));
  time("the same among 1,000 ids", kSearches, findFirstPlace);
  must(query<IQueryFilterFIDSet>(everywhere)->putref_FIDSet(nullptr));
  // The filter has to be back to the window alone here, because the joined table is searched with
  // it later.
  must(everywhere->put_WhereClause(nullptr));
  // Nothing indexes Number yet, so the time is divided by the rows of the table and not by
  // searches. Exactly one row has the number rows / 2.
  time("search a number, for each row", rows, [&] { demand(search(fmt::format("Number = {}", rows / 2)), 1); });
  run("CREATE INDEX PlaceNumbers ON Places (Number)");
  time("search a number with an index", kSearches, [&] {
    for (int i = 0; i < kSearches; ++i) demand(search(fmt::format("Number = {}", random() % rows)), 1);
  });
  time("select a tenth, for each row of it", rows / 10, [&] {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    must(filter->put_WhereClause(BString(u"Kind < 10")));
    Ref<ISelectionSet> selection;
    must(places->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
    Ref<ICursor> cursor;
    must(selection->Search(nullptr, VARIANT_TRUE, cursor.out()));
    demand(readAll(*cursor), rows / 10);
  });

  const auto notes = newTable(u"Notes",
                              {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Number", vornFieldTypeInteger),
                               newField(u"Text", vornFieldTypeString), newField(u"Author", vornFieldTypeString)},
                              workspace);
  // Each place gets one note with the same Number, so the joins below must give exactly as many
  // rows as there are places.
  run("INSERT INTO Notes (Number, Text, Author) SELECT Number, 'Note on ' || Name, 'Someone' FROM Places");
  // Makes a new relationship and a new joined table at each call. The callers do this within the
  // timed action, so opening the join counts too.
  const auto joinNotes = [&](vornRelCardinality cardinality) {
    Ref<IRelationshipClass> related;
    Ref<IRelQueryTable> joined;
    must(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
             ->Open(BString(u"PlaceNotes"), query<IObjectClass>(places).get(), BString(u"Number"),
                    query<IObjectClass>(notes).get(), BString(u"Number"), nullptr, nullptr, cardinality,
                    related.out()));
    must(
        create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(related.get(), VARIANT_TRUE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_FALSE, joined.out()));
    return query<ITable>(joined);
  };
  const auto join = [&] {
    Ref<ICursor> cursor;
    must(joinNotes(vornRelCardinalityOneToMany)->Search(nullptr, VARIANT_TRUE, cursor.out()));
    demand(readAll(*cursor), rows);
  };
  time("join one-to-many", rows, join);
  // Created between the two joins, so that the same join is timed without and with it.
  run("CREATE INDEX NoteNumbers ON Notes (Number)");
  time("join one-to-many with an index", rows, join);
  time("find the first joined place", kSearches, [&] { findFirst(*joinNotes(vornRelCardinalityOneToOne)); });

  time("store in a transaction", kEdits, [&] {
    inTransaction([&] {
      for (int32_t i = 0; i < kEdits; ++i) {
        const Ref<IRow> row = ask(*places, &ITable::CreateRow);
        // The field is raised before its use, so the values go to positions 1 to 4 and OBJECTID is
        // left out. Since i continues from rows, the new rows repeat numbers that exist already;
        // no later check counts by Number.
        for (int32_t field = 0; const Variant& value : valuesOf(rows + i)) must(row->put_Value(++field, &value));
        must(row->Store());
      }
    });
  });
  const auto editRows = [&](auto&& edit) {
    inTransaction([&] {
      const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
      // The limit is kEdits written out, and the count after the loop is compared with it, so both
      // have to change together. Deleting uses the same rows and therefore has to follow the
      // update.
      must(filter->put_WhereClause(BString(u"OBJECTID <= 10000")));
      Ref<ICursor> cursor;
      must(places->Update(filter.get(), VARIANT_TRUE, cursor.out()));
      int count = 0;
      for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count) edit(*cursor, *row);
      demand(count, kEdits);
    });
  };
  time("update shapes", kEdits, [&] {
    editRows([&](ICursor& cursor, IRow& row) {
      const Variant moved(randomPoint());
      must(row.put_Value(kShape, &moved));
      must(cursor.UpdateRow(&row));
    });
  });
  time("delete", kEdits, [&] { editRows([&](ICursor& cursor, IRow&) { must(cursor.DeleteRow()); }); });

  must(editing->StartEditing());
  for (int32_t i = 1; i <= kOperations; ++i) {
    must(editing->StartEditOperation());
    Ref<IRow> row;
    // Spreads the operations over the ids that are left after the deletion: with 100,000 rows they
    // are 10,090, 10,180 and so on up to 100,000. The 64-bit product keeps this right for tables
    // of several million rows.
    must(places->GetRow(kEdits + int64_t{rows - kEdits} * i / kOperations, row.out()));
    const Variant moved(randomPoint()), number(-i);
    must(row->put_Value(kShape, &moved));
    // Number is indexed by now, so undoing has to restore that index as well as the shape.
    must(row->put_Value(kNumber, &number));
    must(row->Store());
    must(editing->StopEditOperation());
  }
  // Takes back each operation made above, the last one first. Only this part is timed, not the
  // edits themselves.
  time("undo", kOperations, [&] {
    for (int i = 0; i < kOperations; ++i) must(editing->UndoEditOperation());
  });
  must(editing->StopEditing(VARIANT_TRUE));
  return results;
}

}  // namespace

// Needs at least one size, because the names of the steps are taken from the first column. Nothing
// is printed until all sizes are measured.
void printGrowth(std::span<const int32_t> sizes) {
  std::vector<std::vector<Measurement>> columns;
  for (const int32_t rows : sizes) columns.push_back(measure(rows));
  std::printf("%-36s", "Microseconds of processor time");
  for (const int32_t rows : sizes) std::printf("%10d", rows);
  for (size_t i = 0; i < columns[0].size(); ++i) {
    std::printf("\n%-36s", columns[0][i].name.c_str());
    for (const auto& column : columns) std::printf("%10.1f", column[i].microseconds);
  }
  std::printf("\n");
}

}  // namespace vorn::bench
