// Works with tables that a site made with SQL long ago. Their names have capitals, and they are in several schemas and
// have triggers. The back end may neither change nor lose a row unasked.
//
// Run `existing_tables SETTINGS FOLDER`. SETTINGS are those of libpq, such as "host=db.example.org". The tables are
// made in a new database, old_town.
#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/table_sort.h>

#include "../town.h"
#include "open.h"

using namespace vorn;
using host::as, host::check, host::expect, host::fetched, host::make, host::valueOf;

// Each statement is a call of its own, because PQexecParams, through which the connection sends
// SQL, takes only one command at a time. Outside a transaction, each one has therefore taken
// effect before the next is sent.
static void execute(const Ref<IWorkspace>& workspace, std::initializer_list<const char16_t*> statements) {
  for (const char16_t* statement : statements) check(workspace->ExecuteSQL(BString(statement)));
}
static Ref<IQueryFilter> where(const char16_t* clause) {
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(clause)));
  return filter;
}
static Ref<ICursor> search(const Ref<ITable>& table, const char16_t* clause, const char16_t* order) {
  const auto filter = where(clause);
  Ref<ICursor> rows;
  check(as<IQueryFilterDefinition>(filter)->put_PostfixClause(BString(order)));
  check(table->Search(filter.get(), VARIANT_FALSE, rows.out()));
  return rows;
}
static int64_t countOf(const Ref<ITable>& table, const char16_t* clause = u"") {
  int64_t count = 0;
  check(table->RowCount(where(clause).get(), &count));
  return count;
}

// --- Names ---------------------------------------------------------------------------------------

static HRESULT copyTo(const Ref<IWorkspace>& workspace, const char16_t* name, const Ref<ITable>& table) {
  // The preparations are checked here, but the result of the conversion is returned as it is,
  // because the callers expect a certain failure.
  Ref<IName> source, container;
  check(as<IDataset>(table)->get_FullName(source.out()));
  check(as<IDataset>(workspace)->get_FullName(container.out()));
  // The target is described by a name object and the workspace that it belongs to, since there is
  // no table to open yet.
  const auto copy = make<IDatasetName>(CLSID_TableName);
  check(copy->put_Name(BString(name)));
  check(copy->putref_WorkspaceName(as<IWorkspaceName>(container).get()));
  return make<IDataConverter>(CLSID_DataConverter)
      ->ConvertTable(source.get(), nullptr, copy.get(), nullptr, nullptr, 0, 0, nullptr);
}

// The taken names belong to an ordinary table, a table and a view in the schema parks, and a
// partitioned table. They are found without regard to case, although the server itself would
// accept "lamps" beside "Lamps".
static void testTakenNames(const Ref<IWorkspace>& workspace) {
  execute(workspace, {u"CREATE TABLE \"Lamps\" (objectid bigserial PRIMARY KEY, watts integer)",
                      u"INSERT INTO \"Lamps\" (watts) VALUES (60), (35)",
                      u"CREATE TABLE parks.benches (objectid bigserial PRIMARY KEY, seats integer)",
                      u"CREATE VIEW parks.\"LongBenches\" AS SELECT * FROM parks.benches WHERE seats > 3",
                      u"CREATE TABLE visitors (objectid bigserial, day date) PARTITION BY RANGE (day)"});
  const auto lamps = town::openTable(workspace, u"Lamps");
  for (const char16_t* name : {u"Lamps", u"lamps", u"Benches", u"longbenches", u"Visitors"})
    expect(copyTo(workspace, name, lamps) == error::TableExists, "A copy has taken the name of another table.");
  // Opened in yet another spelling, the table must still have just the two rows inserted above.
  expect(countOf(town::openTable(workspace, u"LAMPS")) == 2, "A copy has changed a table.");
}

// Two tables share a name in the two schemas of the search path. Once public.trees is gone, a bare
// "trees" means parks.trees to the server, so an object opened before must keep to the schema in
// which it found its table.
static void testDroppedTable(const Ref<IWorkspace>& workspace) {
  execute(workspace,
          {u"CREATE TABLE trees (objectid bigserial PRIMARY KEY)",
           u"CREATE TABLE parks.trees (objectid bigserial PRIMARY KEY)", u"INSERT INTO parks.trees DEFAULT VALUES"});
  const auto trees = town::openTable(workspace, u"trees");
  execute(workspace, {u"DROP TABLE public.trees"});
  expect(trees->DeleteSearchedRows(nullptr) == error::TableNotFound, "A dropped table was emptied.");
  expect(as<IDataset>(trees)->Delete() == error::TableNotFound, "A table was dropped twice.");
  // Opening the name again now finds the table in parks, which must still have its one row.
  expect(countOf(town::openTable(workspace, u"trees")) == 1, "The table of another schema was changed.");
}

// --- Rows that a cursor has read ahead -----------------------------------------------------------

static Ref<ICursor> openRows(const Ref<ITable>& table, bool isSorted) {
  // The same checks run on a plain search and on the rows of a sort. Both return rows in the order
  // of objectid, which the running sum in the test relies on.
  if (!isSorted) return search(table, u"", u"ORDER BY objectid");
  const auto sort = make<ITableSort>(CLSID_TableSort);
  Ref<ICursor> rows;
  check(sort->putref_Table(table.get()));
  check(sort->put_Fields(BString(u"objectid")));
  check(sort->Sort(nullptr));
  check(sort->get_Rows(rows.out()));
  return rows;
}

// Ten rows are fewer than the 250 of a cursor's first page, so all of them are read ahead at once.
// Whatever changes afterwards can reach the client only if the cursor reads the rest of its page
// again.
static void testRowsReadAhead(const Ref<IWorkspace>& workspace, const Ref<IWorkspace>& other, bool isSorted) {
  // The table is dropped first because this test runs twice in the same database.
  execute(workspace,
          {u"DROP TABLE IF EXISTS meters", u"CREATE TABLE meters (objectid bigserial PRIMARY KEY, litres integer)",
           u"INSERT INTO meters (litres) SELECT generate_series(1, 10)"});
  const auto meters = town::openTable(workspace, u"meters");
  const auto transactions = as<ITransactions>(workspace);
  Ref<IRow> row;
  auto rows = openRows(meters, isSorted);
  check(rows->NextRow(row.out()));
  // Row 2 is already in the cursor's page. This connection does not count the write of another
  // client, but it counts the BEGIN that follows, and that makes the page outdated.
  execute(other, {u"UPDATE meters SET litres = 512 WHERE objectid = 2"});
  check(transactions->StartTransaction());
  check(rows->NextRow(row.out()));
  expect(valueOf(row, u"litres").lVal == 512, "A transaction got a row as it was before another client changed it.");
  check(transactions->AbortTransaction());

  // Each row is added to the next one.
  execute(workspace, {u"UPDATE meters SET litres = objectid"});
  rows = openRows(meters, isSorted);
  // Row 1 has 1, row 2 becomes 2 + 1 = 3, row 3 becomes 3 + 3 = 6, and so on up to 55 in row 10.
  // If the cursor returned the rows as first read, the last total would be 10.
  int32_t total = 0;
  while (fetched(rows->NextRow(row.out()))) {
    int64_t id = 0;
    check(row->get_OID(&id));
    total = valueOf(row, u"litres").lVal;
    const std::string sum = std::to_string(total), next = std::to_string(id + 1);
    // The temporary string lives until the whole call has ended, so the pointer in the list stays
    // valid. After row 10 the statement looks for objectid 11 and changes nothing.
    execute(workspace,
            {host::utf16("UPDATE meters SET litres = litres + " + sum + " WHERE objectid = " + next).c_str()});
  }
  expect(total == 55, "A cursor has returned rows as they were before the client changed them.");

  rows = openRows(meters, isSorted);
  check(rows->NextRow(row.out()));
  // The ObjectIDs 2 to 10 are still in the cursor's list. The page that it reads again is empty,
  // so NextRow skips them all and reports the end.
  execute(workspace, {u"TRUNCATE meters"});
  expect(!fetched(rows->NextRow(row.out())), "A cursor has returned a row that was removed.");
}

// All photos together take more than a second to arrive, so no cursor may read them again for each row.
static void testSlowRows(const Ref<IWorkspace>& workspace) {
  // Twenty rows at 0.06 seconds each take about 1.2 seconds, longer than the second after which a
  // cursor reads its page again. The sequence counts how often a row was computed, and the view
  // shows this number in a column named after the function.
  execute(workspace, {u"CREATE SEQUENCE transfers",
                      u"CREATE FUNCTION transfer() RETURNS bigint LANGUAGE sql AS "
                      u"'SELECT pg_sleep(0.06); SELECT nextval(''transfers'')'",
                      u"CREATE VIEW photos AS SELECT objectid, transfer() FROM generate_series(1, 20) AS objectid"});
  const auto rows = search(town::openTable(workspace, u"photos"), u"", u"");
  Ref<IRow> row;
  for (int i = 0; i < 6; ++i) check(rows->NextRow(row.out()));
  // The first page uses up the numbers 1 to 20. Reading all remaining rows again for each call
  // would soon take the sequence past 40, whereas pages cut to the number of rows used keep it
  // below.
  expect(valueOf(row, u"transfer").llVal < 40, "A cursor has read slow rows again and again.");
}

// --- Fields in clauses ---------------------------------------------------------------------------

static std::string usersWhere(const Ref<ITable>& table, const char16_t* clause) {
  // The order names the field Date without quotes too. The newest inspection comes first: ben,
  // User, anna. A space follows each name, so no rows give an empty text.
  const auto rows = search(table, clause, u"ORDER BY Date DESC NULLS LAST");
  std::string users;
  for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) users += host::textOf(valueOf(row, u"user")) + " ";
  return users;
}

// In PostgreSQL, USER and SESSION_USER without quotes are the names of roles, and other unquoted
// names are folded to lower case. Clauses must nevertheless reach the fields "User", "Date" and
// "session_user", while strings, types, functions and the fields of subqueries keep their meaning.
static void testClauses(const Ref<IWorkspace>& workspace) {
  execute(workspace,
          {u"CREATE TABLE inspections (objectid bigserial PRIMARY KEY, \"User\" text, \"Date\" date, last date, "
           u"\"session_user\" text)",
           u"INSERT INTO inspections (\"User\", \"Date\") "
           u"VALUES ('anna', '2019-03-07'), ('ben', '2023-11-29'), ('User', '2021-08-17')",
           u"CREATE TABLE repairs (inspection bigint, date date, \"user\" text)",
           u"INSERT INTO repairs VALUES (1, '2024-02-13', 'carl')"});
  const auto inspections = town::openTable(workspace, u"inspections");
  // The field session_user is null in each row, so the second clause finds nothing; the role of
  // that name would match all three. In the third, the first date is the field and the second a
  // type. In the last, date belongs to repairs, but the user after the subquery belongs to
  // inspections.
  const struct {
    const char16_t* clause;
    const char* users;
  } cases[] = {
      {u"USER <> 'anna' AND date > DATE '2020-01-01'", "ben User "},
      {u"Session_User IS NOT NULL", ""},
      {u"date::date = CAST('2023-11-29' AS date)", "ben "},
      {u"mod(objectid, 2) = 0", "ben "},
      {u"inspections.User = 'User' OR upper(\"User\") = 'BEN'", "ben User "},
      {u"objectid IN (SELECT objectid FROM inspections WHERE user = 'ben')", "ben "},
      {u"objectid IN (SELECT inspection FROM repairs WHERE date > '2024-01-01') AND (user) = 'anna'", "anna "},
  };
  for (const auto& [clause, users] : cases)
    expect(usersWhere(inspections, clause) == users, "A clause has found other rows than those that it describes.");
  // Lamps has no field named user, but repairs has one, and its only row says carl, so nothing
  // matches. Read as the role of the client, User would differ from carl, and the lamp with
  // ObjectID 1 would be counted.
  expect(countOf(town::openTable(workspace, u"Lamps"),
                 u"objectid IN (SELECT inspection FROM repairs WHERE User <> 'carl')") == 0,
         "The field of a subquery was read as the name of the client.");
  // Dollar quotes and escape strings hold the word User as text. Such clauses must be refused, and
  // a deletion is used because a misread condition would cost rows.
  for (const char16_t* clause : {u"user <> $$the User$$", u"user <> E'\\'User\\''"})
    expect(inspections->DeleteSearchedRows(where(clause).get()) == error::InvalidSql, "A string was read as a name.");
  // Of the three inspections, those of ben and User go and that of anna stays.
  check(inspections->DeleteSearchedRows(where(u"User <> 'anna'").get()));
  expect(countOf(inspections) == 1, "Rows were deleted although they do not match.");
}

// --- Rows of other tables ------------------------------------------------------------------------

static void testRowsOfOtherTables(const Ref<IWorkspace>& workspace, const std::string& folder) {
  // The single hash partition takes every row, since any remainder of a division by 1 is 0. The
  // column of the view has a dot within its name, as fields of joined tables do, and its
  // counterpart in copies has an underscore.
  execute(workspace, {u"CREATE DOMAIN metres AS numeric(6, 2) CHECK (VALUE > 0)",
                      u"CREATE TABLE masts (objectid bigserial PRIMARY KEY, shape bytea, shape_box box, height metres) "
                      u"PARTITION BY HASH (objectid)",
                      u"CREATE TABLE all_masts PARTITION OF masts FOR VALUES WITH (MODULUS 1, REMAINDER 0)",
                      u"COMMENT ON COLUMN masts.shape IS 'point EPSG:32632'",
                      u"CREATE VIEW joined AS SELECT 1 AS objectid, 7.25 AS \"masts.height\"",
                      u"CREATE TABLE copies (objectid bigserial PRIMARY KEY, masts_height real)"});
  // The source calls its fields Place and Height, the target shape and height. The shape must
  // therefore arrive although the names differ, and the height although the case does.
  const auto place = town::newShapeField(vornGeometryPoint);
  check(place->put_Name(BString(u"Place")));
  const auto surveyed = town::newTable(town::newWorkspace((folder + "/survey.db").c_str()), u"Surveyed",
                                       {place, town::newField(u"Height", vornFieldTypeDouble)});
  const auto mast = town::addRow(surveyed, {town::pointAt(512346.7183, 5403127.0461), 11.75});
  Ref<IRow> joined;
  check(town::openTable(workspace, u"joined")->GetRow(1, joined.out()));
  // The result of InsertRow is returned unchecked, because the last use expects a failure.
  const auto insert = [&](const char16_t* table, const Ref<IRow>& row) {
    Ref<ICursor> cursor;
    check(town::openTable(workspace, table)->Insert(VARIANT_FALSE, cursor.out()));
    return cursor->InsertRow(row.get(), nullptr);
  };
  check(insert(u"masts", mast));
  check(insert(u"copies", joined));
  expect(countOf(town::openTable(workspace, u"masts"), u"height = 11.75 AND shape IS NOT NULL") == 1,
         "The shape of another table's row was lost.");
  // Both 11.75 and 7.25 are exact in binary, so comparing with = is reliable, even in a real
  // column.
  expect(countOf(town::openTable(workspace, u"copies"), u"masts_height = 7.25") == 1, "A joined row was stored empty.");
  // The only value of this row besides its ObjectID is masts.height, for which masts has no field.
  // Storing a row without any of its values would hide the loss, so an error is expected.
  expect(insert(u"masts", joined) == error::FieldNotFound, "All values of a row were lost.");
}

// The sum 0.1 + 0.2 is 0.30000000000000004 as a float8, and would be sent as 0.3 under the
// database's setting extra_float_digits = 0. The connection must raise that setting for itself, or
// the copy would be rounded.
static void testDigits(const Ref<IWorkspace>& workspace) {
  execute(workspace, {u"CREATE TABLE levels (objectid bigserial PRIMARY KEY, metres float8, feet real)",
                      u"INSERT INTO levels (metres, feet) VALUES (0.1::float8 + 0.2::float8, 1234.5677)"});
  const auto levels = town::openTable(workspace, u"levels");
  Ref<IRow> level;
  Ref<ICursor> cursor;
  check(levels->GetRow(1, level.out()));
  check(levels->Insert(VARIANT_FALSE, cursor.out()));
  check(cursor->InsertRow(level.get(), nullptr));
  // The server compares the stored numbers, so no conversion to text can hide a difference. The
  // original matches itself, and the copy must be the second match.
  expect(countOf(levels, u"(metres, feet) = (SELECT metres, feet FROM levels WHERE objectid = 1)") == 2,
         "The copy of a row has other numbers.");
}

// Before PostgreSQL had partitioned tables, triggers moved new rows to child tables.
static void testChildTables(const Ref<IWorkspace>& workspace) {
  // The trigger writes the row to the child table and returns NULL, so the server reports no
  // inserted row for readings although it is stored. NEW already has its ObjectID from the
  // sequence by then.
  execute(workspace, {u"CREATE TABLE readings (objectid bigserial, litres integer)",
                      u"CREATE TABLE new_readings () INHERITS (readings)",
                      u"CREATE FUNCTION move() RETURNS trigger LANGUAGE plpgsql AS "
                      u"'BEGIN INSERT INTO new_readings VALUES (NEW.*); RETURN NULL; END'",
                      u"CREATE TRIGGER move BEFORE INSERT ON readings FOR EACH ROW EXECUTE FUNCTION move()"});
  const auto readings = town::openTable(workspace, u"readings");
  Ref<IRow> row;
  check(readings->CreateRow(row.out()));
  check(row->Store());
  for (const bool isBuffered : {false, true}) {
    Ref<ICursor> cursor;
    Variant id;
    check(readings->Insert(isBuffered ? VARIANT_TRUE : VARIANT_FALSE, cursor.out()));
    check(cursor->InsertRow(row.get(), id.out()));
    // Store has used ObjectID 1, so the two cursors get 2 and 3. A sequence never takes a number
    // back, so a repeated attempt would show here as a gap.
    expect(id.lVal == (isBuffered ? 3 : 2), "A new row has another ObjectID.");
  }
  // A query of the parent table includes its child tables, so this counts the rows that the
  // trigger has moved.
  expect(countOf(readings) == 3, "A row was not stored once.");
}

// --- What the database refuses -------------------------------------------------------------------

static void testRefusals(const Ref<IWorkspace>& workspace) {
  // The server gives objectid, number and area itself and refuses values for them. A copy of a row
  // must leave them out, and only width is carried over.
  execute(workspace,
          {u"CREATE TABLE pipes (objectid bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY, number integer "
           u"GENERATED ALWAYS AS IDENTITY, width integer, area numeric GENERATED ALWAYS AS (width * width * 0.785) "
           u"STORED)",
           u"INSERT INTO pipes (width) VALUES (125)",
           u"CREATE FUNCTION refuse() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END'"});
  const auto pipes = town::openTable(workspace, u"pipes");
  Ref<IRow> pipe, added;
  Ref<IRowBuffer> buffer;
  Ref<ICursor> cursor;
  const Variant width(160);
  const auto setNumber = [&](const Ref<IRow>& row) {
    const Variant number(2);
    return row->put_Value(host::indexOf(pipes, u"number"), &number);
  };
  check(pipes->CreateRow(added.out()));
  expect(setNumber(added) == error::FieldNotEditable, "A client has set a number that the server gives.");
  check(pipes->GetRow(1, pipe.out()));
  check(pipes->Insert(VARIANT_FALSE, cursor.out()));
  check(cursor->InsertRow(pipe.get(), nullptr));
  expect(countOf(pipes, u"number = 2 AND width = 125") == 1, "The copy of a row has no number of its own.");

  // A BEFORE trigger that returns NULL cancels the operation for that row without an error. The
  // server reports success with no rows affected, so the back end must notice it by itself.
  execute(workspace, {u"CREATE TRIGGER refuse BEFORE INSERT OR UPDATE OR DELETE ON pipes FOR EACH ROW "
                      u"EXECUTE FUNCTION refuse()"});
  check(pipes->GetRow(1, pipe.out()));
  check(pipes->CreateRow(added.out()));
  check(pipes->CreateRowBuffer(buffer.out()));
  check(pipes->Insert(VARIANT_TRUE, cursor.out()));
  for (const Ref<IRow>& row : {pipe, added}) check(row->put_Value(host::indexOf(pipes, u"width"), &width));
  // The elements of a braced list are evaluated from left to right, so the four calls run in this
  // order.
  for (const HRESULT result : {pipe->Store(), pipe->Delete(), added->Store(), cursor->InsertRow(buffer.get(), nullptr)})
    expect(result == error::DatabaseError, "A row that a trigger has refused counts as stored or deleted.");

  // The two pipes, each paired with both, make four rows, and each ObjectID occurs twice. The
  // cursor's constructor finds fewer distinct ObjectIDs than rows and fails.
  execute(workspace, {u"CREATE VIEW pairs AS SELECT pipes.objectid FROM pipes, pipes AS other"});
  expect(town::openTable(workspace, u"pairs")->Search(nullptr, VARIANT_FALSE, Ref<ICursor>().out()) ==
             error::DatabaseError,
         "A cursor cannot tell rows with the same ObjectID apart.");

  VARIANT_BOOL isOpen = VARIANT_FALSE;
  // A blank statement counts as success, because Connection::execute accepts PGRES_EMPTY_QUERY.
  check(workspace->ExecuteSQL(BString(u" ")));
  // Connection::runAny sees that the connection was idle before the statement and is not
  // afterwards. It rolls back before it reports the failure, which the next check confirms.
  expect(workspace->ExecuteSQL(BString(u"BEGIN")) == error::NotSupported, "SQL has begun a transaction.");
  check(as<ITransactions>(workspace)->get_InTransaction(&isOpen));
  expect(!isOpen, "A transaction was left open.");

  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  // PostgreSQL cuts names after 63 bytes and sends only a notice, which the connection ignores.
  // With 64 letters, the name is just too long.
  const std::u16string longName(64, u'n');
  check(fields->AddField(town::newField(u"objectid", vornFieldTypeOID).get()));
  check(fields->AddField(town::newField(longName.c_str(), vornFieldTypeInteger).get()));
  expect(as<IWorkspaceOpen>(workspace)->CreateTable(BString(u"long"), fields.get(), nullptr, nullptr, nullptr,
                                                    Ref<ITable>().out()) == error::InvalidFieldName,
         "The name of a field was shortened.");
}

// The tests share one database and depend on their order: testClauses uses the table Lamps that
// testTakenNames has made. CREATE DATABASE fails if old_town exists, so it must be dropped before
// another run.
int main(int count, char** arguments) {
  expect(count == 3, "Usage: existing_tables SETTINGS FOLDER");
  check(postgres::registerWorkspaceFactory());
  // The setting of the database applies only to sessions that begin later, so both connections
  // used by the tests are opened after it.
  execute(openPostgres(arguments[1]),
          {u"CREATE DATABASE old_town", u"ALTER DATABASE old_town SET extra_float_digits = 0"});
  // With public first, tables created without a schema go there, and those in parks are still
  // found by their bare names. The server ignores parks in the path until the schema exists, so it
  // can be created after connecting.
  const std::string settings = std::string(arguments[1]) + " dbname=old_town options=-csearch_path=public,parks";
  const auto workspace = openPostgres(settings), other = openPostgres(settings);
  execute(workspace, {u"CREATE SCHEMA parks"});
  testTakenNames(workspace);
  testDroppedTable(workspace);
  for (const bool isSorted : {false, true}) testRowsReadAhead(workspace, other, isSorted);
  testSlowRows(workspace);
  testClauses(workspace);
  testRowsOfOtherTables(workspace, arguments[2]);
  testDigits(workspace);
  testChildTables(workspace);
  testRefusals(workspace);
  std::puts("The tables of the site have kept their rows.");
}
