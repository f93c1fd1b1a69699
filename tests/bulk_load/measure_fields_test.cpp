// The length and area fields of a feature class.
#include <functional>

#include "bulk_load/loading.h"
#include "core/schema/shape_measures.h"

namespace vorn::stored {
namespace {

// Writes shapes into tables that have length and area fields and checks what those fields then
// hold. The fixture makes the polygon table Plots anew for each test. plot() supplies squares
// whose measures are easy to work out, and measures() reads them back from the row with the
// highest OBJECTID, so a write has to reach that row to be checked.
class MeasureFieldsTest : public LoadingTest {
 protected:
  // Positions in the list of measuredFields(), where OBJECTID is 0; a change of order there must
  // be repeated here.
  enum : int32_t { kArea = 1, kShape, kLength };
  static Ref<IFields> measuredFields(vornGeometryType type) {
    return newFields({idField(), notNullable(newField(u"Shape_Area", vornFieldTypeDouble)),
                      newShapeField(u"Shape", type), notNullable(newField(u"SHAPE_LENGTH", vornFieldTypeDouble))});
  }
  static Ref<IGeometry> plot(double size) { return polygon(square(0, 0, size)); }
  // Returns the length and the area of the newest row.
  std::pair<double, double> measures() const {
    const auto row = next(search(table, ordered(u"", u"ORDER BY OBJECTID DESC")));
    return {valueOf(row, indexOf(table, u"Shape_Length")).dblVal, valueOf(row, indexOf(table, u"Shape_Area")).dblVal};
  }

  Ref<ITable> table = newTable(workspace, u"Plots", measuredFields(vornGeometryPolygon));
};

TEST_F(MeasureFieldsTest, EveryWayOfWritingAShapeUpdatesThem) {
  const auto shapes =
      newTable(workspace, u"Shapes", newFields({idField(), newShapeField(u"Shape", vornGeometryPolygon)}));
  using Shape = const Ref<IGeometry>&;
  const auto newest = [&] { return next(search(table, ordered(u"", u"ORDER BY OBJECTID DESC"), false)); };
  const std::function<void(Shape)> ways[] = {
      [&](Shape shape) {
        // The 99.0 is given for the length field and must give way to the computed value, 4 for a
        // square of side 1.
        insert(table, {{}, {}, shape, 99.0});
      },
      [&](Shape shape) {
        ASSERT_EQ(createRow(table, {{}, {}, shape})->Store(), S_OK);
      },
      [&](Shape shape) {
        Variant oid;
        // The buffer has the layout of Shapes, with Shape at 1 rather than 2, so the values have
        // to be matched by field name.
        ASSERT_EQ(openInsert(table)->InsertRow(newBuffer(shapes, {{}, shape}).get(), oid.out()), S_OK);
      },
      [&](Shape shape) {
        const auto row = newest();
        setValue(row, kShape, shape);
        ASSERT_EQ(row->Store(), S_OK);
      },
      [&](Shape shape) {  // in place
        const auto row = query<IFeature>(newest());
        // Changes the geometry that the row hands out, without setting the field, so Store() has
        // to notice the change by itself.
        ASSERT_EQ(query<IClone>(ask(*row, &IFeature::get_Shape))->Assign(query<IClone>(shape).get()), S_OK);
        ASSERT_EQ(row->Store(), S_OK);
      },
      [&](Shape shape) {
        const auto cursor = update(table, where(u"", u"Shape"));
        while (const auto row = next(cursor)) {
          setValue(row, kShape, shape);
          ASSERT_EQ(cursor->UpdateRow(row.get()), S_OK);
        }
      },
      [&](Shape shape) {
        ASSERT_EQ(table->UpdateSearchedRows(nullptr, newBuffer(shapes, {{}, shape}).get()), S_OK);
      },
      [&](Shape shape) {
        insert(shapes, {{}, shape});
        run(workspace, u"INSERT INTO Plots (Shape) SELECT Shape FROM Shapes");
      },
      [&](Shape shape) {
        insert(shapes, {{}, shape});
        // Row 2 is the one just inserted: the previous way put the first row into Shapes, so
        // reordering the ways breaks this number.
        run(workspace, u"UPDATE Plots SET Shape = (SELECT Shape FROM Shapes WHERE OBJECTID = 2)");
      },
  };
  double size = 0;
  for (const auto& write : ways) {
    // Sizes differ from one way to the next, 1 giving (4, 1) and 2 giving (8, 4), so values left
    // over from the previous write are noticed.
    write(plot(++size));
    EXPECT_EQ(measures(), std::pair(4 * size, size * size)) << size;
  }
  const auto row = newest();
  setValue(row, kShape, Variant::null());
  ASSERT_EQ(row->Store(), S_OK);
  // The fields do not admit null, so a row without a shape has zeros; the other rows keep the
  // measures of side 9.
  EXPECT_EQ(count(table, where(u"Shape_Area = 0 AND Shape_Length = 0")), 1);
}

TEST_F(MeasureFieldsTest, TheyAreFoundByShapeTypeAfterReopening) {
  newTable(workspace, u"Lines", measuredFields(vornGeometryPolyline));
  newTable(workspace, u"Points", measuredFields(vornGeometryPoint));
  table = nullptr;
  workspace = nullptr;
  workspace = openWorkspace(folder.file());
  const struct {
    const char16_t* name;
    int32_t length, area;
  } cases[] = {{u"Plots", kLength, kArea}, {u"Lines", kLength, -1}, {u"Points", -1, -1}};
  for (const auto& [name, length, area] : cases) {
    table = openTable(workspace, name);
    EXPECT_EQ(get(table, &IClassFieldIndexes::get_LengthFieldIndex), length);
    EXPECT_EQ(get(table, &IClassFieldIndexes::get_AreaFieldIndex), area);
    const auto features = query<IFeatureClass>(table);
    EXPECT_EQ(ask(*features, &IFeatureClass::get_LengthField), length < 0 ? nullptr : fieldOf(table, u"Shape_Length"));
    EXPECT_EQ(ask(*features, &IFeatureClass::get_AreaField), area < 0 ? nullptr : fieldOf(table, u"Shape_Area"));

    const auto fields = measuredFields(ask(*features, &IFeatureClass::get_ShapeType));
    ASSERT_EQ(MerivalUtil::DropGeometryAttributes(fields.get(), u"Shape"), S_OK);
    EXPECT_EQ(ask(*fields, &IFields::get_FieldCount), 2 + (length < 0) + (area < 0));
  }
  // The loop leaves table at Points. The values follow the field order, area before length,
  // whereas measures() returns the length first.
  insert(table, {{}, 7.0, point(1, 1), 8.0});
  EXPECT_EQ(measures(), std::pair(8.0, 7.0)) << "a point class keeps the user's values";
}

TEST_F(MeasureFieldsTest, AFieldCanBeDeletedAndIsFilledWhenAddedAgain) {
  const auto area = fieldOf(table, u"Shape_Area");
  ASSERT_EQ(table->DeleteField(area.get()), S_OK) << lastError();
  insert(table, {{}, plot(3)});
  ASSERT_EQ(table->AddField(area.get()), S_OK) << lastError();
  // Adding the field has to compute the area of the row already there: side 3 gives 9.
  EXPECT_EQ(measures(), std::pair(12.0, 9.0));
}

}  // namespace
}  // namespace vorn::stored
