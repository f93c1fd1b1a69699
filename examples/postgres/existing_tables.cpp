// Works with tables that a site made with SQL long ago. Their names have capitals, and they are in several schemas and
// have triggers. The back end may neither change nor lose a row unasked.
//
//   existing_tables SETTINGS FOLDER   SETTINGS are those of libpq, such as "host=db.example.org". The tables are made
//   in
//                                     a new database, old_town.
#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/table_sort.h>

#include "../town.h"
#include "open.h"

using namespace vorn;
using host::as, host::check, host::expect, host::fetched, host::make, host::valueOf;

static void execute(const Ref<IWorkspace>& workspace, std::initializer_list<const char16_t*> statements) {
  for (const char16_t* statement : statements) check(workspace->ExecuteSQL(BString(statement)));
}
static Ref<IQueryFilter> where(const char16_t* clause) {
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(clause)));
  return filter;
}
static int64_t countOf(const Ref<ITable>& table, const char16_t* clause = u"") {
  int64_t count = 0;
  check(table->RowCount(where(clause).get(), &count));
  return count;
}

// --- Names ---------------------------------------------------------------------------------------

static HRESULT copyTo(const Ref<IWorkspace>& workspace, const char16_t* name, const Ref<ITable>& table) {
  Ref<IName> source, container;
  check(as<IDataset>(table)->get_FullName(source.out()));
  check(as<IDataset>(workspace)->get_FullName(container.out()));
  const auto copy = make<IDatasetName>(CLSID_TableName);
  check(copy->put_Name(BString(name)));
  check(copy->putref_WorkspaceName(as<IWorkspaceName>(container).get()));
  return make<IDataConverter>(CLSID_DataConverter)
      ->ConvertTable(source.get(), nullptr, copy.get(), nullptr, nullptr, 0, 0, nullptr);
}

static void testTakenNames(const Ref<IWorkspace>& workspace) {
  execute(workspace, {u"CREATE TABLE \"Lamps\" (objectid bigserial PRIMARY KEY, watts integer)",
                      u"INSERT INTO \"Lamps\" (watts) VALUES (60), (35)",
                      u"CREATE TABLE parks.benches (objectid bigserial PRIMARY KEY, seats integer)",
                      u"CREATE VIEW parks.\"LongBenches\" AS SELECT * FROM parks.benches WHERE seats > 3",
                      u"CREATE TABLE visitors (objectid bigserial, day date) PARTITION BY RANGE (day)"});
  const auto lamps = town::openTable(workspace, u"Lamps");
  for (const char16_t* name : {u"Lamps", u"lamps", u"Benches", u"longbenches", u"Visitors"})
    expect(copyTo(workspace, name, lamps) == error::TableExists, "A copy has taken the name of another table.");
  expect(countOf(town::openTable(workspace, u"LAMPS")) == 2, "A copy has changed a table.");
}

static void testDroppedTable(const Ref<IWorkspace>& workspace) {
  execute(workspace,
          {u"CREATE TABLE trees (objectid bigserial PRIMARY KEY)",
           u"CREATE TABLE parks.trees (objectid bigserial PRIMARY KEY)", u"INSERT INTO parks.trees DEFAULT VALUES"});
  const auto trees = town::openTable(workspace, u"trees");
  execute(workspace, {u"DROP TABLE public.trees"});
  expect(trees->DeleteSearchedRows(nullptr) == error::TableNotFound, "A dropped table was emptied.");
  expect(as<IDataset>(trees)->Delete() == error::TableNotFound, "A table was dropped twice.");
  expect(countOf(town::openTable(workspace, u"trees")) == 1, "The table of another schema was changed.");
}

int main(int count, char** arguments) {
  expect(count == 3, "Usage: existing_tables SETTINGS FOLDER");
  check(postgres::registerWorkspaceFactory());
  execute(openPostgres(arguments[1]), {u"CREATE DATABASE old_town"});
  const std::string settings = std::string(arguments[1]) + " dbname=old_town options=-csearch_path=public,parks";
  const auto workspace = openPostgres(settings);
  execute(workspace, {u"CREATE SCHEMA parks"});
  testTakenNames(workspace);
  testDroppedTable(workspace);
  std::puts("The tables of the site have kept their rows.");
}
