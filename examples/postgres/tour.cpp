// A short tour of the back end: joins a table in PostgreSQL to a feature class in SQLite, selects, sorts, edits and
// exports. The same steps on a SQLite workspace must give the same results.
//
//   tour SETTINGS FOLDER   takes the tour. SETTINGS are those of libpq, such as "host=db.example.org dbname=town".
//   tour open FILE         opens the table whose name the tour has saved, in a process of its own
#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/persistence.h>
#include <vorn/selections.h>
#include <vorn/streams.h>
#include <vorn/table_sort.h>

#include "../town.h"
#include "open.h"

using namespace vorn;
using host::as, host::check, host::expect, host::fetched, host::make, host::textOf, host::valueOf;

static Ref<ITable> createTreesInPostgres(const Ref<IWorkspace>& workspace) {
  // A bytea column does not tell what its shapes are, so the comment on it names their type and
  // reference. The index is on the bounds, which a search by area goes by.
  for (const char16_t* statement :
       {u"CREATE TABLE trees (objectid bigserial PRIMARY KEY, shape bytea, shape_box box, species text, "
        u"height double precision, planted timestamp, park integer)",
        u"COMMENT ON COLUMN trees.shape IS 'point EPSG:32632'", u"CREATE INDEX ON trees USING gist (shape_box)"})
    check(workspace->ExecuteSQL(BString(statement)));
  return town::openTable(workspace, u"trees");
}
static Ref<ITable> createTreesInSqlite(const Ref<IWorkspace>& workspace) {
  using town::newField;
  // The fields have the names and the order of those in PostgreSQL, because takeTour passes the
  // values by position and looks fields up by name.
  return town::newTable(workspace, u"trees",
                        {town::newShapeField(vornGeometryPoint), newField(u"species", vornFieldTypeString),
                         newField(u"height", vornFieldTypeDouble), newField(u"planted", vornFieldTypeDate),
                         newField(u"park", vornFieldTypeInteger)});
}
static Ref<ITable> createParks(const std::string& folder) {
  const auto workspace = town::newWorkspace((folder + "/parks.db").c_str());
  const auto parks =
      town::newTable(workspace, u"parks",
                     {town::newShapeField(vornGeometryPoint), town::newField(u"code", vornFieldTypeInteger),
                      town::newField(u"title", vornFieldTypeString)});
  // The codes 1 and 2 are what the trees hold in their field park, and both fields are integers,
  // so that the join can match them.
  town::addRow(parks, {town::pointAt(50, 50), 1, u"Castle garden"});
  town::addRow(parks, {town::pointAt(500, 50), 2, u"Harbour"});
  return parks;
}

static Ref<IQueryFilter> where(const char16_t* clause) {
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(clause)));
  return filter;
}

// Reads the cursor to its end and writes one line for each row. The reports of both workspaces are
// compared as text, so anything that differs by its nature between databases must stay out of the
// listed fields.
static std::string list(const char* title, const Ref<ICursor>& rows, std::initializer_list<const char16_t*> fields) {
  std::string text = std::string(title) + "\n";
  for (Ref<IRow> row; fetched(rows->NextRow(row.out())); text += "\n")
    for (const char16_t* field : fields) text += "  " + textOf(valueOf(row, field));
  return text;
}
static std::string listSorted(const char* title, const Ref<ITable>& table) {
  const auto sort = make<ITableSort>(CLSID_TableSort);
  Ref<ICursor> rows;
  check(sort->putref_Table(table.get()));
  // Rows with the same species and height may come in any order. In this tour that does no harm:
  // after the edits the two oaks also agree in the third listed field, so their lines are equal.
  check(sort->put_Fields(BString(u"species, height")));
  check(sort->Sort(nullptr));
  check(sort->get_Rows(rows.out()));
  return list(title, rows, {u"species", u"height", u"planted"});
}

// Saves the name of the table in a file.
static void saveName(const Ref<ITable>& table, const std::string& file) {
  Ref<IName> name;
  // The full name includes that of the workspace, so the file is enough to find the table from
  // another process.
  check(as<IDataset>(table)->get_FullName(name.out()));
  const auto stream = make<IFileByteStream>(CLSID_MemoryStream);
  check(SaveObject(name.get(), stream.get(), VARIANT_TRUE));
  check(stream->SaveToFile(BString(std::filesystem::path(file).u16string())));
}
static Ref<ITable> openSaved(const std::string& file) {
  const auto stream = make<IFileByteStream>(CLSID_MemoryStream);
  void* loaded = nullptr;
  check(stream->LoadFromFile(BString(std::filesystem::path(file).u16string())));
  check(LoadObject(&loaded, IName::iid, stream.get()));
  Ref<IUnknown> dataset;
  // LoadObject has already counted a reference for the caller. Adopting it takes that one over
  // instead of adding another, which would never be released.
  check(Ref<IName>::adopt(static_cast<IName*>(loaded))->Open(dataset.out()));
  return as<ITable>(dataset);
}

static Ref<ITable> copyTo(const Ref<IWorkspace>& workspace, const char16_t* name, const Ref<ITable>& table) {
  Ref<IName> source, container;
  check(as<IDataset>(table)->get_FullName(source.out()));
  check(as<IDataset>(workspace)->get_FullName(container.out()));
  // The target is described by a name and a container only, as the table does not exist before the
  // conversion. It is opened by the same name afterwards.
  const auto copy = make<IDatasetName>(CLSID_FeatureClassName);
  check(copy->put_Name(BString(name)));
  check(copy->putref_WorkspaceName(as<IWorkspaceName>(container).get()));
  check(
      make<IDataConverter>(CLSID_DataConverter)
          ->ConvertFeatureClass(source.get(), nullptr, nullptr, copy.get(), nullptr, nullptr, nullptr, 0, 0, nullptr));
  return town::openTable(workspace, name);
}

// Returns what the steps have found.
static std::string takeTour(const Ref<ITable>& trees, const Ref<ITable>& parks, const std::string& folder) {
  // The table must be new and empty: later steps expect the second tree to have the ObjectID 2.
  std::string report;
  Ref<IWorkspace> workspace;
  check(as<IDataset>(trees)->get_Workspace(workspace.out()));

  // One transaction for all rows is much faster.
  const auto transactions = as<ITransactions>(workspace);
  check(transactions->StartTransaction());
  const Variant day = Variant::ofDate(45000);
  town::addRow(trees, {town::pointAt(20, 20), u"oak", 18.5, day, 1});
  // The apostrophe shows whether text reaches the database unharmed, and the missing date whether
  // null does.
  town::addRow(trees, {town::pointAt(60, 30), u"it's a lime", 9.0, Variant::null(), 1});
  town::addRow(trees, {town::pointAt(80, 70), u"oak", 24.0, day, 2});
  town::addRow(trees, {town::pointAt(480, 80), u"ginkgo", 6.25, day, 2});
  check(transactions->CommitTransaction());

  // An area: the server goes by the indexed bounds of the shapes.
  const auto area = make<IEnvelope>(CLSID_Envelope);
  // The trees at (20, 20) and (60, 30) lie inside. Those at (80, 70) and (480, 80) are too far
  // north. Both trees inside are also higher than 5, so two rows are listed.
  const WKSEnvelope south{0, 0, 100, 50};
  check(area->PutWKSCoords(&south));
  const auto inside = make<ISpatialFilter>(CLSID_SpatialFilter);
  check(inside->putref_Geometry(area.get()));
  check(inside->put_SpatialRel(vornSpatialRelIntersects));
  check(inside->put_WhereClause(BString(u"height > 5")));
  Ref<ICursor> rows;
  check(trees->Search(inside.get(), VARIANT_FALSE, rows.out()));
  report += list("In the area:", rows, {u"objectid", u"species"});

  // A join with a feature class of another database. The tall trees are selected, and sorted by their height.
  Ref<IRelationshipClass> relationship;
  // A park has many trees, so the parks are the origin with their code, and the trees the
  // destination with their field park.
  check(make<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
            ->Open(BString(u"ParkTrees"), as<IObjectClass>(parks).get(), BString(u"code"),
                   as<IObjectClass>(trees).get(), BString(u"park"), BString(u"trees"), BString(u"park"),
                   vornRelCardinalityOneToMany, relationship.out()));
  Ref<IRelQueryTable> opened;
  check(make<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_TRUE,
                   opened.out()));
  const auto joined = as<ITable>(opened);
  Ref<ISelectionSet> tall;
  // Heights of 18.5, 9 and 24 pass, and the ginkgo with 6.25 does not. Sorted downwards, the
  // report shows the oak of 24 at the Harbour, then the oak of 18.5 and the lime of 9, both in the
  // Castle garden. The fields of a join need the name of their table in front.
  check(joined->Select(where(u"trees.height > 8").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                       tall.out()));
  const auto sort = make<ITableSort>(CLSID_TableSort);
  check(sort->putref_SelectionSet(tall.get()));
  check(sort->put_Fields(BString(u"trees.height")));
  check(sort->put_Ascending(BString(u"trees.height"), VARIANT_FALSE));
  check(sort->Sort(nullptr));
  check(sort->get_Rows(rows.out()));
  report += list("Tall trees and their parks:", rows, {u"trees.height", u"trees.species", u"parks.title"});

  // Two edits, of which the second is undone.
  const auto edit = as<IWorkspaceEdit>(workspace);
  check(edit->StartEditing());
  // Each pair of start and stop forms one step that can be undone by itself. The update and the
  // deletion need separate steps, or undoing would also take back the new heights.
  check(edit->StartEditOperation());
  check(trees->Update(where(u"species = 'oak'").get(), VARIANT_FALSE, rows.out()));
  // Both oaks get the height 30. The row goes back through the cursor that returned it.
  for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) {
    const Variant height(30.0);
    check(row->put_Value(host::indexOf(trees, u"height"), &height));
    check(rows->UpdateRow(row.get()));
  }
  check(edit->StopEditOperation());
  check(edit->StartEditOperation());
  // No filter means all rows. If undoing failed, the next list would be empty, which could not go
  // unnoticed.
  check(trees->DeleteSearchedRows(nullptr));
  check(edit->StopEditOperation());
  check(edit->UndoEditOperation());
  check(edit->StopEditing(VARIANT_TRUE));
  report += listSorted("After the edits:", trees);

  // Rows that are written together: if one fails, none is stored, and the others can be written again.
  Ref<IRow> added, gone;
  check(trees->CreateRow(added.out()));
  const Variant species(u"elm");
  check(added->put_Value(host::indexOf(trees, u"species"), &species));
  // This object is read while its row, the lime, still exists. The deletion in the next line
  // leaves it without a row, so writing it has to fail.
  check(trees->GetRow(2, gone.out()));
  check(trees->DeleteSearchedRows(where(u"objectid = 2").get()));
  const auto set = make<ISet>(CLSID_Set);
  check(set->Add(added.get()));
  check(set->Add(gone.get()));
  // The new row and the deleted one are written in one call. The failure must leave the new one
  // unstored and still marked as new, because the same object is written again below.
  expect(as<ITableWrite>(trees)->WriteSet(set.get()) == error::RowNotFound, "A deleted row was written.");
  check(set->Remove(gone.get()));
  // Now the set holds the elm alone. The list after it has the elm, the ginkgo and the two oaks,
  // but no lime.
  check(as<ITableWrite>(trees)->WriteSet(set.get()));
  report += listSorted("After a set was written:", trees);

  const auto exported = town::newWorkspace((folder + "/export.db").c_str());
  return report + listSorted("Exported:", copyTo(exported, u"copy", trees));
}

// Copies a feature class to the server and back. Nothing may be lost on the way.
static void copyBothWays(const Ref<IWorkspace>& server, const std::string& folder, vornGeometryType type, bool hasZM) {
  const auto file = town::newWorkspace((folder + "/places.db").c_str());
  const auto shapes = town::newShapeField(type);
  Ref<IGeometryDef> definition;
  check(shapes->get_GeometryDef(definition.out()));
  // The definition is changed before newTable creates the table with it. Below, the shape and each
  // of its points are marked in the same way.
  check(as<IGeometryDefEdit>(definition)->put_HasZ(flag(hasZM)));
  check(as<IGeometryDefEdit>(definition)->put_HasM(flag(hasZM)));
  const auto places =
      town::newTable(file, u"Places",
                     {shapes, town::newField(u"Title", vornFieldTypeString),
                      town::newField(u"Picture", vornFieldTypeBlob), town::newField(u"Code", vornFieldTypeGUID)});

  const auto withZM = [&](const auto& shape) {
    check(as<IZAware>(shape)->put_ZAware(flag(hasZM)));
    check(as<IMAware>(shape)->put_MAware(flag(hasZM)));
    return shape;
  };
  const auto shape = withZM(make<IGeometry>(geometryClassId(type)));
  for (const auto& [x, y] : {WKSPoint{0, 0}, WKSPoint{0, 90}, WKSPoint{90, 90}}) {
    const auto point = withZM(town::pointAt(x, y));
    // Z and M are derived differently, so that a mix-up would show: the point (0, 90) gets the Z 1
    // and the M 92.
    if (hasZM) check(point->put_Z(x + 1)), check(point->put_M(y + 2));
    check(as<IPointCollection>(shape)->AddPoint(point.get(), nullptr, nullptr));
  }
  const auto picture = make<IByteBufferStream>(CLSID_MemoryStream);
  // The length is given because the data begin with a zero byte, which would end a string. The
  // quote and the backslash are characters with a meaning in SQL text, and the last byte is not
  // valid UTF-8.
  check(picture->ImportFromMemory("\0\x01'\\\xff", 5));
  const auto place = town::addRow(places, {shape, u"Town's hall", picture, u"{0F6E3B0A-4B57-4C0E-8F0B-3D6A1C2E9B75}"});

  // The capital in the name matters: PostgreSQL turns names without quotes into lower case, so
  // statements must quote this one.
  const auto stored = copyTo(server, u"Places", places);
  Ref<IRow> returned;
  VARIANT_BOOL isEqual = VARIANT_FALSE;
  // The row has gone from the file to the server and back into a second table of the file. It is
  // compared with the row object that was first stored.
  check(copyTo(file, u"Returned", stored)->GetRow(1, returned.out()));
  check(as<IRowCompare>(returned)->IsEqual(place.get(), &isEqual));
  expect(isEqual, "Another row came back from the server.");
  // main calls this function twice with the same server, and the second call creates a table of
  // this name again.
  check(as<IDataset>(stored)->Delete());
}

// Edits a table that the site has already. The server chooses its ObjectIDs, rounds the prices, and fills in who has
// edited a row.
static void editExistingTable(const Ref<IWorkspace>& server) {
  // An identity that is always generated refuses values from a client, so an insert must leave the
  // ObjectID to the server. The trigger changes each row on its way in, also when a client has set
  // nothing.
  for (const char16_t* statement :
       {u"CREATE TABLE benches (objectid bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY, price numeric(12, 2), "
        u"edited_by text)",
        u"CREATE FUNCTION set_editor() RETURNS trigger LANGUAGE plpgsql AS "
        u"'BEGIN NEW.edited_by = current_user; RETURN NEW; END'",
        u"CREATE TRIGGER set_editor BEFORE INSERT OR UPDATE ON benches FOR EACH ROW EXECUTE FUNCTION set_editor()"})
    check(server->ExecuteSQL(BString(statement)));
  const auto bench = town::addRow(town::openTable(server, u"benches"), {99.999});
  const auto storePrice = [&](double price) {
    const Variant value(price);
    // Field 1 is the price, after the ObjectID at 0.
    check(bench->put_Value(1, &value));
    return bench->Store();
  };
  // The column keeps two decimals, so the server stores 120.56.
  check(storePrice(120.555));
  check(bench->Store());  // without any change
  // These values come from the row object, not from a new query. They are right only if Store has
  // put the stored values back into the object: the rounded price, and an editor that the program
  // never set.
  expect(textOf(valueOf(bench, u"price")) == "120.56" && valueOf(bench, u"edited_by").vt == VT_BSTR,
         "The row object has other values than the server.");

  const auto transactions = as<ITransactions>(server);
  check(transactions->StartTransaction());
  // After the rollback, the object holds 130 while the server is back at 120.56. The row still
  // exists, yet storing 140 must be refused, since the object no longer matches what is stored.
  check(storePrice(130));
  check(transactions->AbortTransaction());
  expect(storePrice(140) == error::RowNotFound, "A row was stored although its last change was taken back.");
}

int main(int count, char** arguments) {
  expect(count == 3, "Usage: tour SETTINGS FOLDER, or tour open FILE");
  // Comes before both ways of calling, because opening a saved name leads to a PostgreSQL
  // workspace too.
  check(postgres::registerWorkspaceFactory());
  if (std::string(arguments[1]) == "open") {
    std::printf("%s", listSorted("The saved name opens:", openSaved(arguments[2])).c_str());
    return 0;
  }
  const std::string folder = arguments[2];
  // One set of parks serves both tours, so that differences can only come from the trees.
  const auto parks = createParks(folder);
  const auto server = openPostgres(arguments[1]);
  copyBothWays(server, folder, vornGeometryPolyline, true);
  copyBothWays(server, folder, vornGeometryPolygon, false);
  editExistingTable(server);
  const auto trees = createTreesInPostgres(server);
  const std::string report = takeTour(trees, parks, folder);
  std::printf("%s", report.c_str());
  saveName(trees, folder + "/trees.name");

  // The second tour starts from an equal, empty table and runs the same function. Its report goes
  // to the error output only if it differs, and the exit code is then 1.
  const auto sqlite = createTreesInSqlite(town::newWorkspace((folder + "/trees.db").c_str()));
  const std::string expected = takeTour(sqlite, parks, folder);
  if (report == expected) return 0;
  std::fprintf(stderr, "The same steps on a SQLite workspace gave other results:\n%s", expected.c_str());
  return 1;
}
