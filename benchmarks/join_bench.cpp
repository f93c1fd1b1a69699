// Compares joined tables with joins that are written by hand for the same tables: in memory with two scans and a hash
// table, and in the database with the same query.
#include <unordered_map>

#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>

#include "pairs.h"
#include "platform/failure.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// kFields counts the fields of one table, so a joined row has twice as many.
constexpr int kRows = 100'000, kFields = 4;

// Each order has another customer. Neither key is indexed.
struct Shop {
  Shop() {
    const auto workspace = openWorkspace();
    // Creates a table and fills it in one statement from a recursive query that counts i from 1 to
    // 100000. That limit is kRows written out. The key is an SQL expression in i that gives the
    // Code.
    const auto newClass = [&](const std::u16string& name, const std::u16string& key) {
      const auto table =
          newTable(name.c_str(), {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeInteger),
                                  newField(u"Name", vornFieldTypeString), newField(u"Total", vornFieldTypeDouble)});
      must(workspace->ExecuteSQL(
          BString(u"INSERT INTO " + name +
                  u" WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000) "
                  u"SELECT i, " +
                  key + u", 'Number ' || i, i * 0.5 FROM n")));
      return table;
    };
    // 7 and 100,000 have no common factor, so both tables hold each code from 0 to 99,999 once.
    // Order 1 has code 7 and belongs to customer 8, whose code is 8 - 1. Hence the join has
    // exactly kRows rows, which all four benchmarks check.
    const auto orders = newClass(u"Orders", u"i * 7 % 100000");
    const auto customers = newClass(u"Customers", u"i - 1");
    const BString name(u"CustomerOrders"), code(u"Code");
    Ref<IRelationshipClass> relationshipClass;
    must(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
             ->Open(name, query<IObjectClass>(customers).get(), code, query<IObjectClass>(orders).get(), code, nullptr,
                    nullptr, vornRelCardinalityOneToMany, relationshipClass.out()));
    // The two flags are opposites, so exactly one of them is set for each table. Both tables come
    // from the same relationship class and differ only in this.
    const auto open = [&](VARIANT_BOOL staysInMemory) {
      Ref<IRelQueryTable> opened;
      must(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
               ->OpenEx(relationshipClass.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, staysInMemory,
                        staysInMemory ? VARIANT_FALSE : VARIANT_TRUE, VARIANT_FALSE, opened.out()));
      return query<ITable>(opened);
    };
    inMemory = open(VARIANT_TRUE);
    inDatabase = open(VARIANT_FALSE);
  }

  Ref<ITable> inMemory, inDatabase;
};
// Made once, at the first call, and shared by all four benchmarks.
const Shop& shop() {
  static const Shop made;
  return made;
}

// The full row is read, the fields of both tables, to match the bare joins, which build a record
// for each side.
void readAll(benchmark::State& state, ITable& joined) {
  for (auto _ : state) {
    Ref<ICursor> cursor;
    must(joined.Search(nullptr, VARIANT_TRUE, cursor.out()));
    int count = 0;
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++count)
      for (int32_t field = 0; field < 2 * kFields; ++field) {
        Variant value;
        must(row->get_Value(field, &value));
        benchmark::DoNotOptimize(value);
      }
    if (count != kRows) std::abort();
  }
}

void joinInMemory(benchmark::State& state) { readAll(state, *shop().inMemory); }
void joinInDatabase(benchmark::State& state) { readAll(state, *shop().inDatabase); }

struct Record {
  int64_t id;
  int code;
  std::string name;
  double total;
};
// Expects the columns in the order of the table: id, code, name, total. The second table of a
// joined row starts at a later column, given by first. The name is held in a string of its own, so
// a record stays valid after the statement moves on.
Record read(sqlite3_stmt* row, int first = 0) {
  return {sqlite3_column_int64(row, first), sqlite3_column_int(row, first + 1), text(row, first + 2),
          sqlite3_column_double(row, first + 3)};
}

void bareJoinInMemory(benchmark::State& state) {
  // Called for its effect: it creates the tables, without which the statements below can't be
  // prepared.
  static_cast<void>(shop());
  const Database database(openDatabase(), sqlite3_close);
  const Statement customers = prepared(database, "SELECT * FROM Customers"),
                  orders = prepared(database, "SELECT * FROM Orders");
  for (auto _ : state) {
    // Built anew in each iteration, so that the scan of the customers and the filling of the map
    // are part of the time.
    std::unordered_map<int, Record> byCode;
    while (stepped(customers.get())) {
      Record record = read(customers.get());
      // Moving the record leaves its code intact, as that is a plain int, so it can serve as the
      // key in the same call.
      byCode.try_emplace(record.code, std::move(record));
    }
    int count = 0;
    while (stepped(orders.get())) {
      const Record order = read(orders.get());
      const auto found = byCode.find(order.code);
      // An order without a customer is dropped, as in an inner join. With the codes of Shop this
      // doesn't happen, or the count below would be too low.
      if (found == byCode.end()) continue;
      // A copy on purpose of the loop's shape: each joined row gets its own customer record, while
      // the map keeps the original.
      const Record customer = found->second;
      benchmark::DoNotOptimize(order);
      benchmark::DoNotOptimize(customer);
      ++count;
    }
    if (count != kRows) std::abort();
    sqlite3_reset(customers.get());
    sqlite3_reset(orders.get());
  }
}

void bareJoinInDatabase(benchmark::State& state) {
  static_cast<void>(shop());
  const Database database(openDatabase(), sqlite3_close);
  // The star gives the four columns of Orders and then the four of Customers, so the customer is
  // read from column kFields, which is 4.
  const Statement rows =
      prepared(database, "SELECT * FROM Orders INNER JOIN Customers ON Orders.Code = Customers.Code");
  for (auto _ : state) {
    int count = 0;
    for (; stepped(rows.get()); ++count) {
      const Record order = read(rows.get()), customer = read(rows.get(), kFields);
      benchmark::DoNotOptimize(order);
      benchmark::DoNotOptimize(customer);
    }
    if (count != kRows) std::abort();
    // Ends the query, so that the next iteration runs it again from its first row.
    sqlite3_reset(rows.get());
  }
}

const Pair pairs[] = {{"join-memory", joinInMemory, bareJoinInMemory},
                      {"join-database", joinInDatabase, bareJoinInDatabase}};

}  // namespace
}  // namespace vorn::bench
