// A tour of the library from a host program: it creates a database of a town's trees, fills it, searches it, joins it
// to another table and edits it. Every object is created by class id and used through its interfaces.
#include <cmath>
#include <random>

#include <vorn/geometry.h>
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/validation.h>
#include <vorn/workspace.h>

#include "console.h"
#include "town.h"
#include "town_plan.h"

using namespace vorn;
using console::say, console::title;
using host::as, host::check, host::fetched, host::indexOf, host::lastError, host::make, host::textOf;

// --- Schema --------------------------------------------------------------------------------------

static const struct {
  // The code is what a row stores, and the name is what people read. The position matters too:
  // plant uses the species number of a planned tree as an index into this array, and draw_map.cpp
  // pairs its colours with the domain's entries by position.
  const char16_t *code, *name;
} kSpecies[] = {{u"ACPL", u"Norway maple"},
                {u"AEHI", u"Horse chestnut"},
                {u"QURO", u"English oak"},
                {u"TICO", u"Small-leaved lime"},
                {u"GIBI", u"Ginkgo"}};
// A species number from the plan must have an entry here. Adding a species on one side only stops
// the build instead of reading past the end of the array.
static_assert(std::size(kSpecies) == plan::kSpeciesCount);

// Fills the coded values through one interface and sets the name and type through another. Both
// belong to the same object, so the returned domain holds the codes. The field type is string
// because the codes are text.
static Ref<IDomain> speciesDomain() {
  const auto species = make<ICodedValueDomain>(CLSID_CodedValueDomain);
  for (const auto& [code, name] : kSpecies) {
    const Variant value(code);
    check(species->AddCode(&value, BString(name)));
  }
  const auto domain = as<IDomain>(species);
  check(domain->put_Name(BString(u"Species")));
  check(domain->put_FieldType(vornFieldTypeString));
  return domain;
}

// Builds a domain from 0.5 to 45. The bounds are doubles, like the Height field that uses it.
// put_Value accepts a height outside them, as showErrors demonstrates with 100.
static Ref<IDomain> heightDomain() {
  const auto range = make<IRangeDomain>(CLSID_RangeDomain);
  const Variant lowest(0.5), highest(45.0);
  check(range->put_MinValue(&lowest));
  check(range->put_MaxValue(&highest));
  const auto domain = as<IDomain>(range);
  check(domain->put_Name(BString(u"TreeHeight")));
  check(domain->put_FieldType(vornFieldTypeDouble));
  return domain;
}

// Extends town::newField with a domain, for the fields whose values are listed or limited. Fields
// without one call the town function directly.
static Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type, const Ref<IDomain>& domain) {
  const auto field = town::newField(name, type);
  check(field->putref_Domain(domain.get()));
  return field;
}

static Ref<IFeatureClass> createTrees(const Ref<IWorkspace>& workspace) {
  const auto trees = as<IFeatureClass>(town::newTable(
      workspace, u"Trees",
      {town::newShapeField(vornGeometryPoint), town::newField(u"Kind", vornFieldTypeInteger),
       newField(u"Species", vornFieldTypeString, speciesDomain()),
       newField(u"Height", vornFieldTypeDouble, heightDomain()), town::newField(u"Planted", vornFieldTypeDate)}));

  // Kind holds the subtype code of a row. plant writes the same plan constants into it that are
  // registered here, and show turns them back into these names, so a new kind of tree needs an
  // entry in this list.
  const auto kinds = as<IClassSubtypes>(trees);
  check(kinds->put_SubtypeFieldName(BString(u"Kind")));
  check(kinds->AddSubtype(plan::StreetTree, BString(u"Street tree")));
  check(kinds->AddSubtype(plan::ParkTree, BString(u"Park tree")));
  check(kinds->AddSubtype(plan::GardenTree, BString(u"Garden tree")));
  check(kinds->put_DefaultSubtypeCode(plan::StreetTree));

  // An index is described by a collection of fields. The field made here only has to name the
  // column, so it carries no domain. Several searches below filter by Species.
  const auto indexed = make<IFieldsEdit>(CLSID_Fields);
  check(indexed->AddField(town::newField(u"Species", vornFieldTypeString).get()));
  const auto index = make<IIndexEdit>(CLSID_Index);
  check(index->put_Name(BString(u"TreesBySpecies")));
  check(index->putref_Fields(indexed.get()));
  check(trees->AddIndex(index.get()));
  return trees;
}

// --- Rows -----------------------------------------------------------------------------------------------

// Stores the parks, buildings, river and streets, which draw_map.cpp draws together with the trees.
static void buildTown(const Ref<IWorkspace>& workspace) {
  // Each envelope becomes one ring of the same polygon. A park passes one envelope; a building
  // passes its block and then its courtyard, which gives two rings and therefore a hole.
  const auto polygon = [](std::initializer_list<WKSEnvelope> areas) {  // an area inside another one is a hole
    const auto shape = make<IGeometry>(CLSID_Polygon);
    for (const WKSEnvelope& area : areas)
      check(as<IGeometryCollection>(shape)->AddGeometry(town::shapeOf(CLSID_Ring, plan::outline(area)).get(), nullptr,
                                                        nullptr));
    return shape;
  };
  std::vector<std::vector<Variant>> parks, buildings, streets;
  // The values of a row stand in the order of the fields given to newTable below: first the shape,
  // then the name.
  for (const auto& [name, area] : plan::kParks) parks.push_back({polygon({area}), name});
  // Walks a square grid around the origin, with the upper edge excluded. If kEdge were 3, both
  // indices would run from -3 to 2, giving 36 cells. Adding 0.5 tests the middle of a cell, and a
  // cell whose middle lies in a park gets no building.
  for (int east = -plan::kEdge; east < plan::kEdge; ++east)
    for (int north = -plan::kEdge; north < plan::kEdge; ++north)
      if (!plan::parkAt(east + 0.5, north + 0.5))
        buildings.push_back({polygon(
            {plan::blockAt(east, north, plan::kBuildingMargin), plan::blockAt(east, north, plan::kCourtyardMargin)})});
  for (const plan::Street& street : plan::streets()) {
    // Four points at equal steps of the parameter describe a street. The divisor has to be 3.0,
    // because 1 / 3 in integers is 0 and would repeat the first point.
    const std::vector<WKSPoint> line{street.onMap(0), street.onMap(1 / 3.0), street.onMap(2 / 3.0), street.onMap(1)};
    // The width is 15 for a main street and 9 for the others. draw_map.cpp separates the two
    // groups at 10, so a new width must stay on the proper side of that limit.
    streets.push_back({town::shapeOf(CLSID_Polyline, line), street.isMain() ? 15.0 : 9.0});
  }

  // One shape field serves the three polygon tables. Streets need their own, because their shapes
  // are polylines.
  const auto areas = town::newShapeField(vornGeometryPolygon);
  town::addRows(town::newTable(workspace, u"Parks", {areas, town::newField(u"Name", vornFieldTypeString)}), parks);
  town::addRows(town::newTable(workspace, u"Buildings", {areas}), buildings);
  town::addRows(town::newTable(workspace, u"Rivers", {areas}), {{polygon({plan::kRiver})}});
  town::addRows(
      town::newTable(workspace, u"Streets",
                     {town::newShapeField(vornGeometryPolyline), town::newField(u"Width", vornFieldTypeDouble)}),
      streets);
}

// Inserts all trees through one cursor and one buffer. The loop sets the shape and the four
// attributes on every pass, so nothing carries over from the previous tree. A field added to the
// class must be set there too.
static void plant(const Ref<IFeatureClass>& trees, int count) {
  // The field positions are looked up once, before the loop, rather than by name for each tree.
  const int32_t kind = indexOf(trees, u"Kind"), species = indexOf(trees, u"Species");
  const int32_t height = indexOf(trees, u"Height"), planted = indexOf(trees, u"Planted");
  Ref<IFeatureCursor> cursor;
  Ref<IFeatureBuffer> tree;
  check(trees->Insert(VARIANT_TRUE, cursor.out()));
  check(trees->CreateFeatureBuffer(tree.out()));

  // Taking a Variant lets callers pass an integer, a text, a number or a date directly. The
  // temporary value lives until the call has ended, so its address is valid for put_Value.
  const auto put = [&](int32_t field, const Variant& value) { check(tree->put_Value(field, &value)); };
  // putref_Shape projects the point in place. Reusing it is safe here only because these coordinates are already
  // in the class's coordinate system.
  const auto place = make<IPoint>(CLSID_Point);
  const std::chrono::sys_days firstPlanted(std::chrono::year(1954) / 10 / 3);
  std::mt19937 random(24);  // a fixed seed gives the same trees on every run
  int done = 0;
  for (const plan::Tree& each : plan::trees(count, random)) {
    check(place->PutCoords(each.place.X, each.place.Y));
    check(tree->putref_Shape(place.get()));
    put(kind, int32_t{each.kind});
    put(species, kSpecies[each.species].code);
    // Rounds to one decimal: 12.34 becomes 123.4, then 123, then 12.3.
    put(height, std::round(each.height * 10) / 10);
    // Adds 0 to 24999 days, so the dates run from 3 October 1954 to 14 March 2023. Another random
    // draw inside this loop would change the dates of all trees after it.
    put(planted, host::dateOf(firstPlanted + std::chrono::days(random() % 25000)));
    Variant oid;
    check(cursor->InsertFeature(tree.get(), oid.out()));
    console::showProgress(++done, count);
  }
  check(cursor->Flush());  // commits the rows; releasing the cursor would too, but could not report a failure
}

// --- Searches -------------------------------------------------------------------------------------------

static Ref<IQueryFilter> where(const char16_t* clause, const Ref<IQueryFilter>& filter) {
  // Changes the filter it receives and returns the same object. A spatial filter therefore keeps
  // its geometry, and the search has to meet both conditions, as for the limes near the town hall.
  check(filter->put_WhereClause(BString(clause)));
  return filter;
}

// Returns a filter for the trees within `distance` of a point. A polygon of 36 vertices approximates the circle.
static Ref<IQueryFilter> around(const WKSPoint& middle, double distance) {
  std::vector<WKSPoint> corners(36);
  for (size_t i = 0; i < corners.size(); ++i) {
    // The corners are 10 degrees apart, beginning in the east; number 9 lies due north. They are
    // on the circle itself, so the sides run slightly inside it: at 150 metres, the middle of a
    // side is about 149.4 metres from the centre.
    const double angle = 2 * M_PI * static_cast<double>(i) / corners.size();
    corners[i] = {middle.X + distance * std::cos(angle), middle.Y + distance * std::sin(angle)};
  }
  const auto filter = make<ISpatialFilter>(CLSID_SpatialFilter);
  check(filter->putref_Geometry(town::shapeOf(CLSID_Polygon, corners).get()));
  check(filter->put_SpatialRel(vornSpatialRelIntersects));  // without a relation, the geometry is ignored
  return filter;
}

// Looks the code up in kSpecies and returns the code itself if it is not listed, so an unknown
// species still shows in the table. The value must be a string, because bstrVal is read without a
// check of its type.
static std::string speciesName(const Variant& code) {
  for (const auto& species : kSpecies)
    if (view(code.bstrVal) == species.code) return host::utf8(species.name);
  return textOf(code);
}

// Runs the filter twice, once to count for the heading and once to fetch the rows. Both queries
// use the same filter object, so heading and table describe the same condition.
static void show(const Ref<IFeatureClass>& trees, const std::string& question, const Ref<IQueryFilter>& filter) {
  const int32_t kind = indexOf(trees, u"Kind"), species = indexOf(trees, u"Species");
  const int32_t height = indexOf(trees, u"Height"), planted = indexOf(trees, u"Planted");
  int64_t count = 0;
  check(trees->FeatureCount(filter.get(), &count));
  title(question + ": " + std::to_string(count));

  console::Table table({"Tree", "Kind", "Species", "Height", "Planted"});
  Ref<IFeatureCursor> cursor;
  check(trees->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IFeature> tree; fetched(cursor->NextFeature(tree.out()));) {
    const auto value = [&](int32_t field) {
      Variant value;
      check(tree->get_Value(field, value.out()));
      return value;
    };
    int64_t oid = 0;
    BString kindName;
    check(tree->get_OID(&oid));
    // The row holds only the number of its kind. The class, not the row, knows the name that
    // createTrees registered for it.
    check(as<IClassSubtypes>(trees)->get_SubtypeName(value(kind).lVal, kindName.out()));
    table.add({std::to_string(oid), host::utf8(kindName.view()), speciesName(value(species)), textOf(value(height)),
               textOf(value(planted))});
  }
  table.print();
}

// --- A join -------------------------------------------------------------------------------------------------

// Creates a table of the regions that the species come from, and reads it together with the trees.
static void showOrigins(const Ref<IWorkspace>& workspace, const Ref<IFeatureClass>& trees) {
  const auto origins =
      town::newTable(workspace, u"Origins",
                     {town::newField(u"Code", vornFieldTypeString), town::newField(u"Region", vornFieldTypeString)});
  // The codes must be spelled as in kSpecies, because the join compares them with the Species
  // values of the trees.
  check(workspace->ExecuteSQL(
      BString(u"INSERT INTO Origins (Code, Region) VALUES ('ACPL', 'Europe'), "
              u"('AEHI', 'Balkans'), ('QURO', 'Europe'), ('TICO', 'Europe'), ('GIBI', 'China')")));

  Ref<IRelationshipClass> treesOfOrigin;
  // Origins is the side with one row and Trees the side with many, matched by Code and Species.
  // The 'Europe' region covers three species, but each code occurs once, so a tree finds one
  // origin.
  check(make<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
            ->Open(BString(u"TreesOfOrigin"), as<IObjectClass>(origins).get(), BString(u"Code"), trees.get(),
                   BString(u"Species"), nullptr, nullptr, vornRelCardinalityOneToMany, treesOfOrigin.out()));
  Ref<IRelQueryTable> joined;  // one row for each tree, because the class is followed backwards
  check(make<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(treesOfOrigin.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_FALSE,
                   joined.out()));

  title("Trees of more than 37.8 metres that come from the Balkans or China, joined to their origins");
  console::Table table({"Tree", "Height", "Region"});
  // A joined row has columns of both tables, so the clause and the lookups below put the table's
  // name before the field's. With the rows inserted above, the two regions leave only AEHI and
  // GIBI.
  const auto filter =
      where(u"Trees.Height > 37.8 AND Origins.Region IN ('Balkans', 'China')", make<IQueryFilter>(CLSID_QueryFilter));
  Ref<ICursor> cursor;
  check(as<ITable>(joined)->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  const int32_t height = indexOf(as<ITable>(joined), u"Trees.Height");
  const int32_t region = indexOf(as<ITable>(joined), u"Origins.Region");
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) {
    int64_t oid = 0;
    Variant metres, name;
    check(row->get_OID(&oid));
    check(row->get_Value(height, metres.out()));
    check(row->get_Value(region, name.out()));
    table.add({std::to_string(oid), textOf(metres), textOf(name)});
  }
  table.print();
}

// --- Edits ----------------------------------------------------------------------------------------------

static std::string countOf(const Ref<IFeatureClass>& trees) {
  int64_t count = 0;
  // Without a filter, every row counts.
  check(trees->FeatureCount(nullptr, &count));
  return std::to_string(count);
}

// Prunes the tallest ginkgos by a tenth, fells two other trees, and takes back a mistake.
static void edit(const Ref<IWorkspace>& workspace, const Ref<IFeatureClass>& trees) {
  const int32_t height = indexOf(trees, u"Height");
  Ref<IFeatureCursor> cursor;
  Ref<IFeature> tree;

  // Each operation of an edit session can be undone until the session is saved.
  const auto session = as<IWorkspaceEdit>(workspace);
  check(session->StartEditing());
  // Pruning and felling share this operation, so they would be undone together. The mistake below
  // gets an operation of its own and can be taken back alone.
  check(session->StartEditOperation());
  const auto tall = where(u"Species = 'GIBI' AND Height > 37.5", make<IQueryFilter>(CLSID_QueryFilter));
  // The rows of this search are changed and stored while the cursor is still open, and the call
  // passes VARIANT_FALSE, unlike the searches that only read.
  check(trees->Search(tall.get(), VARIANT_FALSE, cursor.out()));
  title("Pruned");
  console::Table pruned({"Tree", "Height was", "Height is"});
  while (fetched(cursor->NextFeature(tree.out()))) {
    int64_t oid = 0;
    Variant before, after;
    check(tree->get_OID(&oid));
    check(tree->get_Value(height, after.out()));
    // Takes nine tenths and rounds to one decimal in a single step: 38.5 times 9 is 346.5, which
    // rounds to 347 and gives 34.7. Writing to dblVal relies on Height being a double field.
    after.dblVal = std::round(after.dblVal * 9) / 10;
    check(tree->put_Value(height, &after));
    // The old height is requested after put_Value and before Store, while the row holds an unsaved
    // change and can still tell both values apart.
    check(as<IRowChanges>(tree)->get_OriginalValue(height, before.out()));
    check(tree->Store());
    pruned.add({std::to_string(oid), textOf(before), textOf(after)});
  }
  pruned.print();

  title("Felled");
  // Both trees must exist, or check reports the failed lookup. showErrors later relies on tree 17
  // being gone.
  for (const int64_t oid : {17, 4711}) {
    check(trees->GetFeature(oid, tree.out()));
    check(tree->Delete());
    say("  Tree " + std::to_string(oid));
  }
  check(session->StopEditOperation());

  title("Felled by mistake, and undone");
  check(session->StartEditOperation());
  // No filter means that all trees are deleted.
  check(as<ITable>(trees)->DeleteSearchedRows(nullptr));
  check(session->StopEditOperation());
  say("  Trees left: " + countOf(trees));
  // Takes back the latest operation only. After 10000 planted trees, the count goes from 0 to
  // 9998, since the two felled trees stay deleted.
  check(session->UndoEditOperation());
  say("  Trees after the undo: " + countOf(trees));
  check(session->StopEditing(VARIANT_TRUE));
}

static void showErrors(const Ref<IFeatureClass>& trees) {
  title("Calls that fail, and why");
  // Receives the result of a call that has already run and prints the library's message for it. No
  // other library call may come between, as lastError describes the latest failure. An unexpected
  // success ends the program with status 1, so the tour also works as a test.
  const auto expectFailure = [](const char* what, HRESULT result) {
    if (succeeded(result)) {
      std::fprintf(stderr, "Unexpected success: %s\n", what);
      std::exit(1);
    }
    std::printf("  %s: 0x%08X\n    %s\n", what, static_cast<unsigned>(result), lastError().c_str());
  };
  Ref<IFeature> tree;
  Ref<IFeatureCursor> cursor;
  expectFailure("A tree that was felled", trees->GetFeature(17, tree.out()));
  const auto misspelt = where(u"Heigth > 30", make<IQueryFilter>(CLSID_QueryFilter));
  expectFailure("A search for a field that isn't there", trees->Search(misspelt.get(), VARIANT_TRUE, cursor.out()));

  // Tree 1 was not felled, so the attempts below work on a row that exists.
  check(trees->GetFeature(1, tree.out()));
  const int32_t height = indexOf(trees, u"Height");
  const Variant text(u"very tall"), hundred(100.0);
  expectFailure("A height that is not a number", tree->put_Value(height, &text));
  expectFailure("A tree with the shape of a line", tree->putref_Shape(make<IGeometry>(CLSID_Polyline).get()));

  // Writing a value does not enforce its domain. An attribute rule finds the rows that violate it.
  check(tree->put_Value(height, &hundred));
  const auto rule = make<IAttributeRuleImpl>(CLSID_AttributeRule);
  check(rule->put_FieldName(BString(u"Height")));
  BString reason;
  VARIANT_BOOL valid = VARIANT_TRUE;
  // The rule checks the row object, which holds 100 against an upper bound of 45. Store is not
  // called, so the database keeps the old height.
  check(rule->Validate(tree.get(), reason.out(), &valid));
  say("  A tree of a hundred metres\n    " + host::utf8(reason.view()));
}

int main(int argumentCount, char** arguments) {
  const std::string path = std::filesystem::absolute(argumentCount > 1 ? arguments[1] : "trees.db").string();
  const auto workspace = town::newWorkspace(path.c_str());
  const auto trees = createTrees(workspace);
  // The order of these calls matters. The trees must be planted before the searches, and edit has
  // to run before showErrors, which looks for a tree that edit fells.
  buildTown(workspace);
  title("Planting 10000 trees");
  plant(trees, 10000);

  show(trees, "Oaks of more than 37 metres",
       where(u"Species = 'QURO' AND Height > 37", make<IQueryFilter>(CLSID_QueryFilter)));
  show(trees, "Trees within 150 metres of the town hall", around(plan::kTownHall, 150));
  show(trees, "Limes among them", where(u"Species = 'TICO'", around(plan::kTownHall, 150)));
  showOrigins(workspace, trees);
  edit(workspace, trees);
  showErrors(trees);

  title("The database is an ordinary SQLite file");
  say("  sqlite3 " + path + " \"SELECT Species, count(*), max(Height) FROM Trees GROUP BY Species\"");
}
