// Whatever way a shape takes into a class, it is accepted, refused and prepared as by IFeature::putref_Shape.
#include "geometry/shapes.h"

#include <cmath>
#include <functional>

#include <vorn/edit_sessions.h>
#include <vorn/geometry_editing.h>
#include <vorn/undescribed_tables.h>

#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "record_sets/seeded_tables.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

// Both newLines and the SQL table Inserted put the object ID at index 0 and the shape at 1, so one
// index serves every table here. A new column has to go behind these two.
constexpr int32_t kShape = 1;

// Describes a shape for lineOf as well as a class for newLines. A system of 0 means no spatial
// reference, lastZ matters to shapes alone, and classType to classes alone: lineOf builds a
// polyline whatever it says.
struct Form {
  bool hasZ = false, hasM = false;
  int32_t system = 0;
  double lastZ = 2;
  vornGeometryType classType = vornGeometryPolyline;
};
// The vertices lie beside the grid, and so do the measures.
Ref<IGeometry> lineOf(const Form& form) {
  auto shape = newGeometry(vornGeometryPolyline);
  check(query<IZAware>(shape)->put_ZAware(flag(form.hasZ)));
  check(query<IMAware>(shape)->put_MAware(flag(form.hasM)));
  // The vertices are (15.123456789012, 0.123456789012) and (16.234567890123, 1.234567890123). Z is
  // 1 at the first one and lastZ at the second, so a NaN in lastZ spoils only the last vertex. M
  // repeats the second coordinate.
  for (const double at : {0.123456789012, 1.234567890123}) {
    const auto vertex = create<IPoint>(CLSID_Point);
    check(query<IZAware>(vertex)->put_ZAware(VARIANT_TRUE));
    check(query<IMAware>(vertex)->put_MAware(VARIANT_TRUE));
    check(vertex->PutCoords(15 + at, at));
    check(vertex->put_Z(at < 1 ? 1 : form.lastZ));
    check(vertex->put_M(at));
    check(query<IPointCollection>(shape)->AddPoint(vertex.get(), nullptr, nullptr));
  }
  if (form.system) check(shape->putref_SpatialReference(reference(form.system).get()));
  return shape;
}

Ref<ITable> newLines(const Ref<IWorkspace>& workspace, const char16_t* name, const Form& form) {
  // The geometry definition is edited through the field before newFields and newTable take the
  // field, so the table is created with these Z and M flags.
  const auto field = newShapeField(u"Shape", form.classType, form.system ? reference(form.system) : nullptr);
  const auto definition = query<IGeometryDefEdit>(ask(*field, &IField::get_GeometryDef));
  check(definition->put_HasZ(flag(form.hasZ)));
  check(definition->put_HasM(flag(form.hasM)));
  return newTable(workspace, name, newFields({newField(u"OBJECTID", vornFieldTypeOID), field}));
}

Ref<IGeometry> shapeIn(const Ref<IRowBuffer>& row) { return objectIn<IGeometry>(valueOf(row, kShape)); }
// Overwrites the geometry object that the row hands out, without a call to put_Value or
// putref_Shape. The row is therefore not told of the change, and whatever those calls check or
// prepare has to happen when the row is written.
void changeInPlace(const Ref<IRowBuffer>& row, const Ref<IGeometry>& shape) {
  check(query<IClone>(shapeIn(row))->Assign(query<IClone>(shape).get()));
}

// A host's buffer for a new row of the table.
class HostBuffer final : public Implements<HostBuffer, IRowBuffer> {
 public:
  static constexpr ClassInfo about{.name = u"HostBuffer"};
  HostBuffer(const Ref<ITable>& table, const Ref<IGeometry>& shape)
      : fields_(ask(*table, &ITable::get_Fields)), shape_(shape) {}
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override {
    return answer(value, index == kShape ? Variant(shape_) : Variant());
  }
  // An insertion or update that tried to put a prepared shape back into the buffer would fail
  // here.
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IFields> fields_;
  const Ref<IGeometry> shape_;
};

struct Classes {
  Ref<ITable> lines, others;  // `others` has no spatial reference
  int64_t line, other;        // a row of each
};
struct Way {
  const char* name;
  // Returns the result, and the row of `lines` that the shape was meant for; 0 for a new one.
  std::function<HRESULT(const Classes& classes, const Ref<IGeometry>& shape, int64_t& row)> take;
};
// A refused insertion leaves the ID empty, which becomes 0. The main test takes 0 to mean that
// there is no row to compare.
HRESULT insertRow(const Ref<ITable>& lines, const Ref<IRowBuffer>& row, int64_t& id) {
  Variant oid;
  const HRESULT inserted = openInsert(lines, false)->InsertRow(row.get(), oid.out());
  id = wholeNumberOf(oid).value_or(0);
  return inserted;
}
const Way kWays[] = {
    {"a row of another class is inserted",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       // The shape sits in a row whose class has neither Z, M nor a spatial reference. That row is
       // never stored. It has to keep the shape as given, so the insertion must prepare a copy for
       // the target class.
       const Ref<IRowBuffer> other = getRow(classes.others, classes.other);
       changeInPlace(other, shape);
       const HRESULT inserted = insertRow(classes.lines, other, row);
       EXPECT_TRUE(equalObjects(shapeIn(other).get(), shape.get())) << "the row of the other class was changed";
       return inserted;
     }},
    {"a host's buffer is inserted",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       // The copy is taken before the insertion, because the buffer shares the geometry itself and
       // a comparison with the same object would prove nothing.
       const auto before = cloneOf(shape);
       const HRESULT inserted = insertRow(classes.lines, make<HostBuffer, IRowBuffer>(classes.lines, shape), row);
       EXPECT_TRUE(equalObjects(shape.get(), before.get())) << "the host's geometry was changed";
       return inserted;
     }},
    {"a buffer is changed in place after putref_Shape",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       // The buffer first receives a shape that the class has already accepted. Only then is it
       // overwritten, so a check made when the value was put in cannot count for the insertion.
       const auto buffer = newBuffer(classes.lines, {{}, Variant(shapeIn(getRow(classes.lines, classes.line)))});
       changeInPlace(buffer, shape);
       return insertRow(classes.lines, buffer, row);
     }},
    {"UpdateSearchedRows",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       const auto buffer = newBuffer(classes.others, {{}, Variant(lineOf({}))});
       changeInPlace(buffer, shape);
       // The row is named before the call, so that a refused update is still compared, with the
       // shape that the row had before.
       row = classes.line;
       return classes.lines->UpdateSearchedRows(among({row}).get(), buffer.get());
     }},
    {"UpdateSearchedRows with a feature that was changed in place",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       const Ref<IRowBuffer> other = getRow(classes.lines, row = classes.line);
       changeInPlace(other, shape);
       return classes.lines->UpdateSearchedRows(among({row}).get(), other.get());
     }},
    {"Store after a change in place",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       const auto own = getRow(classes.lines, row = classes.line);
       changeInPlace(own, shape);
       return own->Store();
     }},
    {"UpdateRow after a change in place",
     [](const Classes& classes, const Ref<IGeometry>& shape, int64_t& row) {
       // The cursor is limited to the one row, so the first call of next returns the row that is
       // meant.
       const auto cursor = update(classes.lines, among({row = classes.line}));
       const auto own = next(cursor);
       changeInPlace(own, shape);
       return cursor->UpdateRow(own.get());
     }},
};

TEST(ShapesTest, EveryWayIntoAClassActsAsPutrefShape) {
  // Each of these six shapes meets each of the six class forms below, in all seven ways. That
  // makes 252 attempts in each kind of workspace, some accepted and some refused.
  const Form shapes[] = {{},
                         {.system = 4326},
                         {.hasM = true, .system = 4326},
                         {.hasZ = true},
                         {.hasZ = true, .hasM = true, .system = 4326},
                         {.hasZ = true, .lastZ = std::nan("")}};
  const Folder folder;
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    const bool isEdited = kind == CLSID_FolderWorkspaceFactory;
    const auto workspace = newWorkspace(folder.file(isEdited ? "edited.db" : "local.db"), kind);
    // The last letter is counted up for each class form, which gives LinesA to LinesF and OthersA
    // to OthersF in one workspace.
    char16_t name[] = u"LinesA", otherName[] = u"OthersA";
    for (const Form& form :
         {Form{.system = 25833}, Form{.hasM = true, .system = 25833}, Form{.hasZ = true, .system = 25833},
          Form{.hasZ = true, .hasM = true}, Form{.system = 25833, .classType = vornGeometryAny},
          Form{.classType = vornGeometryNull}}) {
      Classes classes{.lines = newLines(workspace, name, form), .others = newLines(workspace, otherName, {})};
      ++name[5], ++otherName[6];
      classes.other = insert(classes.others, {{}, Variant(lineOf({}))});
      // The row of the other class is inserted before the edit session starts, while all rows of
      // `lines` are written within it. The local workspace runs the same steps without a session.
      if (isEdited) check(query<IWorkspaceEdit>(workspace)->StartEditing());
      std::vector<std::pair<int64_t, Ref<IGeometry>>> expected;
      for (const Form& given : shapes)
        for (const Way& way : kWays) {
          SCOPED_TRACE(testing::Message() << way.name << (isEdited ? ", edited" : "") << ", class Z" << form.hasZ
                                          << " M" << form.hasM << ", shape Z" << given.hasZ << " M" << given.hasM
                                          << " system " << given.system << " last Z " << given.lastZ);
          // Each attempt gets a fresh row that the class accepts. Its last Z of 9 occurs in none
          // of the given shapes, which helps to tell an untouched row from a changed one in a
          // class with Z.
          classes.line = insert(classes.lines, {{}, Variant(lineOf({.hasZ = form.hasZ, .lastZ = 9}))});
          const auto before = shapeIn(getRow(classes.lines, classes.line));
          const auto wanted = lineOf(given);
          Ref<IRowBuffer> model;
          check(classes.lines->CreateRowBuffer(model.out()));
          // This call sets the standard. Its result is the one that every way must return, and
          // `wanted`, with whatever the call does to it, is what the row must hold afterwards.
          const HRESULT result = query<IFeatureBuffer>(model)->putref_Shape(wanted.get());
          // Classes of type Any and Null must take all six shapes, even the one with a NaN, and
          // must leave the M awareness of the geometry as it was given.
          if (form.classType != vornGeometryPolyline) {
            EXPECT_EQ(result, S_OK) << "a class without a certain type refuses a shape";
            EXPECT_EQ(ask(*query<IMAware>(wanted), &IMAware::get_MAware), flag(given.hasM));
          }
          const int64_t rows = count(classes.lines);
          int64_t row = 0;
          // The way gets a newly built line, not `wanted`, which has already been through
          // putref_Shape and might pass where a raw shape would not.
          EXPECT_EQ(way.take(classes, lineOf(given), row), result) << lastError();
          // One row more is expected only after a successful insertion. Updates report
          // classes.line and add nothing, and a refused insertion adds nothing either.
          EXPECT_EQ(count(classes.lines), rows + (row != classes.line && succeeded(result)));
          // A refused update must leave the old shape in the row. A refused insertion has row 0
          // and is left out.
          if (row) expected.emplace_back(row, succeeded(result) ? wanted : before);
        }
      // The rows are read again only after all attempts on the class, so a write that damaged the
      // row of an earlier attempt is noticed too. In an edit session they are compared once more
      // after saving.
      const auto compare = [&](const char* when) {
        for (const auto& [row, shape] : expected)
          EXPECT_TRUE(equalObjects(shapeIn(getRow(classes.lines, row)).get(), shape.get())) << when << ", row " << row;
      };
      compare("before saving");
      if (isEdited) check(query<IWorkspaceEdit>(workspace)->StopEditing(VARIANT_TRUE));
      compare("after saving");
    }
  }
}

TEST(ShapesTest, UpdatingSearchedRowsWritesOnlyWhatTheBufferHas) {
  const Folder folder;
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    const auto workspace = newWorkspace(folder.file(kind == CLSID_LocalWorkspaceFactory ? "local" : "folder"), kind);
    const auto lines = newLines(workspace, u"Lines", {.system = 25833});
    check(lines->AddField(newField(u"Name", vornFieldTypeString).get()));
    const int64_t row = insert(lines, {{}, Variant(lineOf({})), u"High Street"});
    check(query<IWorkspaceEdit>(workspace)->StartEditing());
    // The shape has M while the class has not, so the update has a reason to prepare it. The
    // buffer returns nothing for Name at index 2, and the street name must survive that.
    const auto given = lineOf({.hasM = true});
    ASSERT_EQ(lines->UpdateSearchedRows(among({row}).get(), make<HostBuffer, IRowBuffer>(lines, given).get()), S_OK)
        << lastError();
    EXPECT_TRUE(equalValues(valueOf(getRow(lines, row), 2), Variant(u"High Street")));
    EXPECT_TRUE(equalObjects(given.get(), lineOf({.hasM = true}).get())) << "the buffer was changed";
    check(query<IWorkspaceEdit>(workspace)->StopEditing(VARIANT_TRUE));
  }
}

TEST(ShapesTest, TablesThatSqlCreatedKeepZAndMValues) {
  for (const Form& form : {Form{.hasZ = true}, Form{.hasM = true}, Form{.hasZ = true, .hasM = true}}) {
    const Folder folder;
    const auto workspace = newWorkspace(folder.file("lines.db"));
    const auto lines = newLines(workspace, u"Lines", form);
    const auto stored = shapeIn(getRow(lines, insert(lines, {{}, Variant(lineOf(form))})));
    // The order matters: Inserted must exist before it is filled, and Flat before United reads
    // from it. Flat stays empty, so all rows of United come from Lines.
    for (const char16_t* sql :
         {u"CREATE VIEW Shown AS SELECT * FROM Lines", u"CREATE TABLE Selected AS SELECT * FROM Lines",
          u"CREATE TABLE Inserted (ID INTEGER PRIMARY KEY, Shape GEOMETRY)",
          u"INSERT INTO Inserted SELECT * FROM Lines", u"CREATE TABLE Flat (ID INTEGER, Shape GEOMETRY)",
          u"CREATE VIEW United AS SELECT * FROM Lines UNION ALL SELECT * FROM Flat"})
      ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError();

    for (const std::u16string name : {u"Shown", u"Selected", u"United", u"Inserted"}) {
      SCOPED_TRACE(testing::Message() << toUtf8(name) << ", Z" << form.hasZ << " M" << form.hasM);
      const auto table = openTable(workspace, name.c_str());
      // An ASSERT inside this lambda leaves only the lambda, so the test goes on with the next
      // step after a failed copy.
      const auto expectCopy = [&](const char16_t* suffix) {
        Ref<ITable> copy;
        ASSERT_EQ(recordSetOf(table)->SaveAsTable(workspace.get(), BString(name + suffix), copy.out()), S_OK)
            << lastError();
        EXPECT_TRUE(equalObjects(shapeIn(next(search(copy))).get(), stored.get()));
      };
      expectCopy(u"A");
      // The copy is made once before the shape type is set and once after it. The suffixes keep
      // the names of the two copies apart, as in ShownA and ShownB.
      ASSERT_EQ(query<IShapeTypeEdit>(table)->AlterShapeType(vornGeometryPolyline), S_OK);
      expectCopy(u"B");
      if (name != u"Inserted") continue;
      // The single row of Lines was copied with its object ID, so it is found under 1. Writing is
      // tried on Inserted alone, the table here that declares a primary key in SQL.
      const auto row = getRow(table, 1);
      ASSERT_EQ(query<IFeature>(row)->putref_Shape(lineOf(form).get()), S_OK) << lastError();
      ASSERT_EQ(row->Store(), S_OK) << lastError();
      EXPECT_TRUE(equalObjects(shapeIn(getRow(table, 1)).get(), lineOf(form).get()));
    }
  }
}

}  // namespace
}  // namespace vorn::stored
