// Compares cursors, sorting and selections with direct use of SQLite on the same file.
#include <fmt/format.h>
#include <geos_c.h>
#include <sqlite3.h>
#include <unicode/coll.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <span>
#include <string>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/record_sets.h>
#include <vorn/ref.h>
#include <vorn/selections.h>
#include <vorn/table_sort.h>
#include <vorn/workspace.h>

#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times reading, inserting, searching by polygon, sorting and selecting through the library
// against hand-written code that uses SQLite, GEOS and ICU. The tables are filled from one list of
// 100,000 parcels, and those that both sides read are static, so whichever side runs first makes
// them. Each bare function has its table made before it opens its own connection and prepares
// statements on it. Scans and selections abort on a wrong row count, and polygon searches report
// theirs, so that a side cannot look fast by finding less.
constexpr int kRows = 100'000;

// The positions matter: insertParcels writes fields 1 to 4 by number, and readParcel reads fields
// 0 to 4.
Ref<ITable> newParcelTable(const char16_t* name) {
  return newTable(name, {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                         newField(u"Name", vornFieldTypeString), newField(u"Area", vornFieldTypeDouble),
                         newField(u"Owner", vornFieldTypeString)});
}

// Holds each string in both encodings, so that the benchmark code converts no text while it is
// timed.
struct Parcel {
  int32_t kind;
  double area;
  std::string name, owner;             // UTF-8, for SQLite
  std::u16string wideName, wideOwner;  // UTF-16, for the interfaces
};
const std::vector<Parcel>& newParcels() {
  static const std::vector<Parcel> all = [] {
    std::vector<Parcel> made(kRows);
    for (int i = 0; i < kRows; ++i) {
      const std::string name = "Parcel " + std::to_string(i);
      // Cuts 0 to 19 characters from the front, which leaves 12 to 31. Row 1 loses 7 and keeps 24.
      const std::string owner = std::string("Names are not all of one length").substr(i * 7 % 20);
      // Each kind from 0 to 99 gets 1,000 of the rows, a share that the selections below count on.
      // The strings are plain ASCII, so copying them character by character is enough to widen
      // them.
      made[i] = {i % 100, i * 0.5, name, owner, {name.begin(), name.end()}, {owner.begin(), owner.end()}};
    }
    return made;
  }();
  return all;
}

// Takes the cursor and the buffer as arguments, so that the same code fills a table or a record
// set. One buffer serves all rows, and each pass overwrites all four values, so nothing is left
// over from the row before.
void insertParcels(const Ref<ICursor>& cursor, const Ref<IRowBuffer>& buffer) {
  for (const Parcel& parcel : newParcels()) {
    const Variant kind(parcel.kind), name(parcel.wideName), area(parcel.area), owner(parcel.wideOwner);
    must(buffer->put_Value(1, &kind));
    must(buffer->put_Value(2, &name));
    must(buffer->put_Value(3, &area));
    must(buffer->put_Value(4, &owner));
    Variant id;
    must(cursor->InsertRow(buffer.get(), &id));
  }
  // The cursor may still hold back rows, and callers go on to count, read or delete them.
  must(cursor->Flush());
}
void insertParcels(const Ref<ITable>& table) {
  Ref<ICursor> cursor;
  must(table->Insert(VARIANT_TRUE, cursor.out()));
  insertParcels(cursor, ask(*table, &ITable::CreateRowBuffer));
}

// --- Reading -----------------------------------------------------------------------------------------

const Ref<ITable>& parcels() {
  static const Ref<ITable> table = [] {
    auto made = newParcelTable(u"Parcels");
    insertParcels(made);
    return made;
  }();
  return table;
}

void readParcel(IRow& row) {
  for (int32_t field = 0; field < 5; ++field) {
    Variant value;
    must(row.get_Value(field, &value));
    benchmark::DoNotOptimize(value);
  }
}

void scan(benchmark::State& state) {
  const auto& table = parcels();
  for (auto _ : state) {
    Ref<ICursor> cursor;
    must(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
    int count = 0;
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count) readParcel(*row);
    if (count != kRows) std::abort();
  }
}

void readParcel(sqlite3_stmt* row) {
  // Reads the same five values as the overload for IRow. A query that uses it must select
  // OBJECTID, Kind, Name, Area and Owner in this order.
  benchmark::DoNotOptimize(std::tuple(sqlite3_column_int64(row, 0), sqlite3_column_int(row, 1), text(row, 2),
                                      sqlite3_column_double(row, 3), text(row, 4)));
}

void bareScan(benchmark::State& state) {
  static_cast<void>(parcels());
  const Database database(openDatabase(), sqlite3_close);
  const Statement select = prepared(database, "SELECT OBJECTID, Kind, Name, Area, Owner FROM Parcels");
  for (auto _ : state) {
    int count = 0;
    for (; stepped(select.get()); ++count) readParcel(select.get());
    if (count != kRows) std::abort();
    sqlite3_reset(select.get());
  }
}

const Pair scans("scan", scan, bareScan);

// Jumps around a part of the table that fits SQLite's page cache, so that reading the file does not hide our overhead.
int64_t nextParcelId(int64_t id) { return (id + 7918) % 10'000 + 1; }

void getRow(benchmark::State& state) {
  const auto& table = parcels();
  // Both sides start from 0 and so visit the same ids: 7919, then 5838, and so on. The steps run
  // through all ids from 1 to 10,000 before one repeats.
  int64_t id = 0;
  for (auto _ : state) {
    id = nextParcelId(id);
    Ref<IRow> row;
    must(table->GetRow(id, row.out()));
    readParcel(*row);
  }
}

void bareGetRow(benchmark::State& state) {
  static_cast<void>(parcels());
  const Database database(openDatabase(), sqlite3_close);
  const Statement select =
      prepared(database, "SELECT OBJECTID, Kind, Name, Area, Owner FROM Parcels WHERE OBJECTID = ?");
  int64_t id = 0;
  for (auto _ : state) {
    id = nextParcelId(id);
    mustBe(sqlite3_bind_int64(select.get(), 1, id));
    mustBe(sqlite3_step(select.get()), SQLITE_ROW);
    readParcel(select.get());
    sqlite3_reset(select.get());
  }
}

const Pair gettingRows("get-row", getRow, bareGetRow);

// --- Writing -----------------------------------------------------------------------------------------

void insert(benchmark::State& state) {
  // Static, because the benchmark library may call this function more than once, while the table
  // must be created only once.
  static const auto table = newParcelTable(u"Inserted");
  for (auto _ : state) {
    insertParcels(table);
    state.PauseTiming();
    // Each iteration must start with an empty table, and emptying it is not part of the measured
    // insert.
    must(table->DeleteSearchedRows(nullptr));
    state.ResumeTiming();
  }
}

void bareInsert(benchmark::State& state) {
  static const auto table = newParcelTable(u"InsertedBare");
  const Database database(openDatabase(), sqlite3_close);
  const Statement insert = prepared(database, "INSERT INTO InsertedBare (Kind, Name, Area, Owner) VALUES (?, ?, ?, ?)");
  sqlite3_stmt* const statement = insert.get();
  for (auto _ : state) {
    // One transaction holds all the rows. Without it SQLite would commit after each INSERT, and
    // the commits would dominate the time.
    mustBe(sqlite3_exec(database.get(), "BEGIN", nullptr, nullptr, nullptr));
    for (const Parcel& parcel : newParcels()) {
      mustBe(sqlite3_bind_int(statement, 1, parcel.kind));
      // SQLITE_STATIC makes SQLite use the text in place. That works here because the parcels are
      // static and outlive the statement.
      mustBe(sqlite3_bind_text(statement, 2, parcel.name.data(), int(parcel.name.size()), SQLITE_STATIC));
      mustBe(sqlite3_bind_double(statement, 3, parcel.area));
      mustBe(sqlite3_bind_text(statement, 4, parcel.owner.data(), int(parcel.owner.size()), SQLITE_STATIC));
      mustBe(sqlite3_step(statement), SQLITE_DONE);
      // New values cannot be bound to a statement that has been stepped until it is reset.
      mustBe(sqlite3_reset(statement));
      benchmark::DoNotOptimize(sqlite3_last_insert_rowid(database.get()));
    }
    mustBe(sqlite3_exec(database.get(), "COMMIT", nullptr, nullptr, nullptr));
    state.PauseTiming();
    // The table deletes through the library's connection, so COMMIT must have released this
    // connection's write lock by now.
    must(table->DeleteSearchedRows(nullptr));
    state.ResumeTiming();
  }
}

const Pair inserts("insert", insert, bareInsert);

// The record set spills into the benchmarks' own file, so that both sides write with the same settings.
void spill(benchmark::State& state) {
  // This table exists only to lend its field list to the record sets.
  static const auto fields = ask(*newParcelTable(u"SpillFields"), &ITable::get_Fields);
  const auto workspace = openWorkspace();
  for (auto _ : state) {
    const auto set = create<IRecordSetInit>(CLSID_RecordSet);
    must(query<IRecordSetInitImpl>(set)->putref_ScratchWorkspace(workspace.get()));
    must(set->CreateTable(fields.get()));
    insertParcels(ask(*set, &IRecordSetInit::Insert), ask(*set, &IRecordSetInit::CreateRowBuffer));
    state.PauseTiming();
    // Outside the timing, this checks that the rows arrived and deletes the table behind the set.
    // Otherwise each iteration would leave another 100,000 rows in the file.
    const auto table = ask(*query<IRecordSetInitImpl>(set), &IRecordSetInitImpl::get_Table);
    int64_t rows = 0;
    must(table->RowCount(nullptr, &rows));
    if (rows != kRows) std::abort();
    must(query<IDataset>(table)->Delete());
    state.ResumeTiming();
  }
}

const Pair spilling("record-set-spill", spill, bareInsert);

// --- Searching by polygon ------------------------------------------------------------------------------

constexpr int kCorners = 10;
const Ref<ITable>& shapes() {
  static const Ref<ITable> table = [] {
    const auto shape = newShapeField(vornGeometryPolygon);
    const auto made =
        newTable(u"Shapes", {newField(u"OBJECTID", vornFieldTypeOID), shape, newField(u"Name", vornFieldTypeString)});
    Ref<ICursor> cursor;
    must(made->Insert(VARIANT_TRUE, cursor.out()));
    Ref<IRowBuffer> buffer;
    must(made->CreateRowBuffer(buffer.out()));
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(0, 1000);
    for (const Parcel& parcel : newParcels()) {
      const Variant area(geometryOf(star(place(random), place(random), 2, kCorners))), name(parcel.wideName);
      must(buffer->put_Value(1, &area));
      must(buffer->put_Value(2, &name));
      must(cursor->InsertRow(buffer.get(), nullptr));
    }
    must(cursor->Flush());
    return made;
  }();
  return table;
}

void searchByPolygon(benchmark::State& state) {
  const auto& table = shapes();
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  must(filter->putref_Geometry(geometryOf(searchArea()).get()));
  must(filter->put_SpatialRel(vornSpatialRelIntersects));
  must(filter->put_SubFields(BString(u"OBJECTID, Name")));
  for (auto _ : state) {
    Ref<ICursor> cursor;
    must(table->Search(filter.get(), VARIANT_TRUE, cursor.out()));
    int count = 0;
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count) {
      Variant id, name;
      must(row->get_Value(0, &id));
      // Fields are numbered by their place in the table and not in SubFields, so Name is 2
      // although it comes second there.
      must(row->get_Value(2, &name));
      benchmark::DoNotOptimize(id);
      benchmark::DoNotOptimize(name);
    }
    state.counters["found"] = count;
  }
}

void bareSearchByPolygon(benchmark::State& state) {
  static_cast<void>(shapes());
  const Database database(openDatabase(), sqlite3_close);
  const Statement search = preparedWindowSearch(database, "OBJECTID, Name, Shape", "Shapes");
  sqlite3_stmt* const statement = search.get();

  const GEOSContextHandle_t geos = GEOS_init_r();
  auto border = searchArea();
  border.push_back(border[0]);
  GEOSGeometry* area = geosGeometryOf(geos, border);
  const GEOSPreparedGeometry* prepared = GEOSPrepare_r(geos, area);
  // Bound only once, as sqlite3_reset keeps a statement's bindings.
  bindWindow(statement, geos, area);
  for (auto _ : state) {
    int count = 0;
    // Room for the ten corners and the closing point. The fixed size works because shapes() stores
    // only rings of ten corners.
    std::vector<WKSPoint> points(kCorners + 1);
    while (stepped(statement)) {
      // The points are copied and not read in place, since byte 44 of the blob need not be aligned
      // for a double.
      std::memcpy(points.data(), static_cast<const char*>(sqlite3_column_blob(statement, 2)) + kRingOffset,
                  points.size() * sizeof(WKSPoint));
      GEOSGeometry* shape = geosGeometryOf(geos, points);
      const bool found = GEOSPreparedIntersects_r(geos, prepared, shape) == 1;
      // Destroyed before found is tested, so that a row that is skipped frees its shape as well.
      GEOSGeom_destroy_r(geos, shape);
      if (!found) continue;
      ++count;
      const int64_t id = sqlite3_column_int64(statement, 0);
      const std::string name = text(statement, 1);
      benchmark::DoNotOptimize(id);
      benchmark::DoNotOptimize(name);
    }
    sqlite3_reset(statement);
    state.counters["found"] = count;
  }
  GEOSPreparedGeom_destroy_r(geos, prepared);
  GEOSGeom_destroy_r(geos, area);
  GEOS_finish_r(geos);
}

const Pair polygons("polygon", searchByPolygon, bareSearchByPolygon);

// --- Sorting -----------------------------------------------------------------------------------------

constexpr size_t kRowsToSort = 1'000'000;

const Ref<ITable>& manyParcels() {
  static const Ref<ITable> table = [] {
    auto made = newParcelTable(u"ManyParcels");
    // Ten passes over the same parcels give 1,000,000 rows. Each name therefore occurs ten times,
    // and the row with id n has kind (n - 1) % 100, which Operands relies on.
    for (size_t rows = 0; rows < kRowsToSort; rows += kRows) insertParcels(made);
    return made;
  }();
  return table;
}

void sortOurs(benchmark::State& state) {
  const auto sort = create<ITableSort>(CLSID_TableSort);
  must(sort->putref_Table(manyParcels().get()));
  must(sort->put_Fields(BString(u"Kind, Name")));
  Ref<ITableSortImpl> settings = query<ITableSortImpl>(sort);
  // Keeps the sort in the library's own code instead of leaving it to the database.
  must(settings->put_AllowDatabaseSort(VARIANT_FALSE));
  for (auto _ : state) {
    int64_t last = 0;
    must(sort->Sort(nullptr));
    must(sort->get_IDByIndex(kRowsToSort - 1, &last));
  }
}

void sortBare(benchmark::State& state) {
  manyParcels();
  sqlite3* const database = openDatabase();
  UErrorCode status = U_ZERO_ERROR;
  // Sort keys turn the collator's order into a plain comparison of bytes, so ICU is called once
  // for each row and not for each comparison.
  const std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance("en_US", status));
  if (U_FAILURE(status)) std::abort();
  for (auto _ : state) {
    sqlite3_stmt* scan = nullptr;
    mustBe(sqlite3_prepare_v2(database, "SELECT Kind, Name, OBJECTID FROM ManyParcels", -1, &scan, nullptr));
    std::vector<std::tuple<int32_t, std::string, int64_t>> keys;
    while (stepped(scan)) {
      uint8_t key[128];
      const auto* name = static_cast<const char16_t*>(sqlite3_column_text16(scan, 1));
      // The column's size is in bytes, so it is halved to count UTF-16 units. getSortKey returns
      // the size that the key needs even if that exceeds the buffer, so names must stay short
      // enough for 128 bytes. The longest here has 12 characters.
      const int32_t size = collator->getSortKey(name, sqlite3_column_bytes16(scan, 1) / 2, key, sizeof key);
      // Tuples compare the kind first, then the key and then the id, which settles the order of
      // rows with equal names.
      keys.emplace_back(sqlite3_column_int(scan, 0), std::string(reinterpret_cast<char*>(key), size),
                        sqlite3_column_int64(scan, 2));
    }
    // sqlite3_close below fails while a statement is still open.
    sqlite3_finalize(scan);
    std::sort(keys.begin(), keys.end());
    if (keys.size() != kRowsToSort) std::abort();
  }
  sqlite3_close(database);
}
const Pair sorting("sort", sortOurs, sortBare);

// --- Selections --------------------------------------------------------------------------------------

constexpr int64_t kSelected = 100'000;
// Ten kinds of 10,000 rows each make up the 100,000 ids of kSelected.
constexpr char kSelectIds[] = "SELECT OBJECTID FROM ManyParcels WHERE Kind < 10";

Ref<ISelectionSet> selectParcels(const Guid& kind, const char16_t* clause) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  must(filter->put_WhereClause(BString(clause)));
  const auto selection = create<ISelectionSetImpl>(kind);
  must(selection->Init(manyParcels().get(), filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr));
  return query<ISelectionSet>(selection);
}

template <const Guid& kKind>
void selectAndRead(benchmark::State& state) {
  manyParcels();
  for (auto _ : state) {
    Ref<ICursor> cursor;
    // Making the selection is timed along with reading it. The Ref to the selection ends with this
    // statement, and the loop goes on with the cursor alone.
    must(selectParcels(kKind, u"Kind < 10")->Search(nullptr, VARIANT_TRUE, cursor.out()));
    int64_t count = 0;
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count) readParcel(*row);
    if (count != kSelected) std::abort();
  }
}

void run(const Database& database, const std::string& sql) {
  mustBe(sqlite3_exec(database.get(), sql.c_str(), nullptr, nullptr, nullptr));
}
// Opens the file after a stored selection has created the selection tables. The bare side uses the SelectionID 99999,
// so that its rows go to the end of the index, like those of a new selection.
Database openWithSelectionTables() {
  selectParcels(CLSID_Selection, u"OBJECTID = 1");
  return {openDatabase(), sqlite3_close};
}
// Collects all ids before the caller reads or inserts with them, so the select is finished and
// reset by then.
std::vector<int64_t> idsFrom(const Statement& select) {
  std::vector<int64_t> ids;
  while (stepped(select.get())) ids.push_back(sqlite3_column_int64(select.get(), 0));
  sqlite3_reset(select.get());
  if (std::ssize(ids) != kSelected) std::abort();
  return ids;
}

void bareSelect(benchmark::State& state) {
  const Database database = openWithSelectionTables();
  const Statement select = prepared(database, kSelectIds);
  const Statement read =
      prepared(database, "SELECT OBJECTID, Kind, Name, Area, Owner FROM ManyParcels WHERE rowid = ?");
  for (auto _ : state) {
    // A single transaction covers the 100,000 lookups, each of which would otherwise take and
    // release the file lock by itself.
    run(database, "BEGIN");
    for (const int64_t id : idsFrom(select)) {
      sqlite3_bind_int64(read.get(), 1, id);
      if (!stepped(read.get())) std::abort();
      readParcel(read.get());
      sqlite3_reset(read.get());
    }
    run(database, "COMMIT");
  }
}

void bareSelectStored(benchmark::State& state) {
  const Database database = openWithSelectionTables();
  const Statement select = prepared(database, kSelectIds);
  const Statement insert = prepared(database, "INSERT INTO SelectedObjects (SelectionID, ObjectID) VALUES (99999, ?)");
  const Statement join = prepared(database,
                                  "SELECT p.OBJECTID, Kind, Name, Area, Owner FROM SelectedObjects s "
                                  "JOIN ManyParcels p ON p.OBJECTID = s.ObjectID WHERE SelectionID = 99999");
  for (auto _ : state) {
    run(database, "BEGIN");
    for (const int64_t id : idsFrom(select)) {
      sqlite3_bind_int64(insert.get(), 1, id);
      mustBe(sqlite3_step(insert.get()), SQLITE_DONE);
      sqlite3_reset(insert.get());
    }
    run(database, "COMMIT");
    while (stepped(join.get())) readParcel(join.get());
    sqlite3_reset(join.get());
    // Clears the borrowed id, or the next iteration would insert the same ids again.
    run(database, "DELETE FROM SelectedObjects WHERE SelectionID = 99999");
  }
}

const Pair selecting("select", selectAndRead<CLSID_FIDSetSelection>, bareSelect);
const Pair selectingStored("select-stored", selectAndRead<CLSID_Selection>, bareSelectStored);

// Two stored selections that share half of their ids, and half of the shared ids.
struct Operands {
  Ref<ISelectionSet> first = selectParcels(CLSID_Selection, u"Kind < 10");
  // Kinds 5 to 9 are in both selections, which makes 50,000 shared ids.
  Ref<ISelectionSet> second = selectParcels(CLSID_Selection, u"Kind BETWEEN 5 AND 14");
  std::vector<int64_t> toRemove;

  Operands() {
    // Ids start at 1, hence the added one: hundred 0 and kind 5 give id 6, the sixth parcel, whose
    // kind is 5. The 5,000 hundreds with 5 kinds each make 25,000 ids, all of them shared, so
    // 25,000 of the 50,000 are left after the removal.
    for (int64_t hundred = 0; hundred < 5'000; ++hundred)
      for (int64_t kind = 5; kind < 10; ++kind) toRemove.push_back(hundred * 100 + kind + 1);
  }
};
constexpr int64_t kLeftAfterRemoval = 25'000;

void combineAndRemove(benchmark::State& state) {
  const Operands operands;
  for (auto _ : state) {
    Ref<ISelectionSet> both;
    // Each iteration combines anew, so that RemoveList starts from the full intersection.
    must(operands.first->Combine(operands.second.get(), vornSetIntersection, both.out()));
    must(both->RemoveList(std::ssize(operands.toRemove), operands.toRemove.data()));
    int64_t count = 0;
    must(both->get_Count(&count));
    if (count != kLeftAfterRemoval) std::abort();
  }
}

void bareCombineAndRemove(benchmark::State& state) {
  const Operands operands;
  const auto rowsOf = [](const Ref<ISelectionSet>& selection) {
    int32_t id = 0;
    must(query<ISelectionSetImpl>(selection)->get_SelectionID(&id));
    // The text ends inside the WHERE clause, so that the caller can add a condition with AND.
    return " FROM SelectedObjects WHERE SelectionID = " + std::to_string(id);
  };
  const Database database = openWithSelectionTables();
  const Statement count = prepared(database, "SELECT count(*) FROM SelectedObjects WHERE SelectionID = 99999");
  for (auto _ : state) {
    run(database, "INSERT INTO SelectedObjects (SelectionID, ObjectID) SELECT 99999, ObjectID" +
                      rowsOf(operands.first) + " AND ObjectID IN (SELECT ObjectID" + rowsOf(operands.second) + ")");
    run(database, "BEGIN");
    // Deletes in lists of 1,000 ids, which takes 25 statements. Both first and subspan need at
    // least 1,000 ids to be left, so the number of ids has to be a multiple of 1,000.
    for (std::span rest(operands.toRemove); !rest.empty(); rest = rest.subspan(1000))
      run(database, fmt::format("DELETE FROM SelectedObjects WHERE SelectionID = 99999 AND ObjectID IN ({})",
                                fmt::join(rest.first(1000), ",")));
    run(database, "COMMIT");
    if (!stepped(count.get()) || sqlite3_column_int64(count.get(), 0) != kLeftAfterRemoval) std::abort();
    sqlite3_reset(count.get());
    run(database, "DELETE FROM SelectedObjects WHERE SelectionID = 99999");
  }
}

const Pair combining("combine", combineAndRemove, bareCombineAndRemove);

}  // namespace
}  // namespace vorn::bench
