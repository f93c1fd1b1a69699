// What most examples start from: a new database with the trees of a small town.
//
//   Trees  OBJECTID  Shape     Species  Height      Species  OBJECTID  Code  Name
//          1         (20, 20)  QURO     18.5                 1         QURO  English oak
//          2         (60, 30)  TICO     9                    2         TICO  Small-leaved lime
//          3         (80, 70)  QURO     24                   3         GIBI  Ginkgo
//          4         (30, 80)  GIBI     6
#pragma once

#include <initializer_list>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/workspace.h>

#include "host.h"

namespace town {

using namespace vorn;
using host::as, host::check, host::make;

// Creates a database file, in place of the one from the previous run, and opens it.
inline Ref<IWorkspace> newWorkspace(const char* file, const Guid& factoryClass = CLSID_LocalWorkspaceFactory,
                                    const Ref<IPropertySet>& properties = {}) {
  const auto path = std::filesystem::absolute(file);
  std::filesystem::create_directories(path.parent_path());
  for (const char* part : {"", "-wal", "-shm"}) std::filesystem::remove(path.string() + part);

  const auto factory = make<IWorkspaceFactory>(factoryClass);
  Ref<IWorkspace> workspace;
  check(factory->Create(BString(path.parent_path().u16string()), BString(path.filename().u16string()), properties.get(),
                        0, nullptr));
  check(factory->OpenFromFile(BString(path.u16string()), 0, workspace.out()));
  return workspace;
}

// Strings can have any length. To limit it, call put_Length of the new field.
inline Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type) {
  const auto field = make<IFieldEdit>(CLSID_Field);
  check(field->put_Name(BString(name)));
  check(field->put_Type(type));
  return field;
}
inline constexpr int32_t kUtmZone32 = 32632;  // in metres
inline Ref<IFieldEdit> newShapeField(vornGeometryType type, int32_t coordinateSystem = kUtmZone32) {
  Ref<ISpatialReference> reference;
  check(make<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(coordinateSystem, reference.out()));
  const auto definition = make<IGeometryDefEdit>(CLSID_GeometryDef);
  check(definition->put_GeometryType(type));
  check(definition->putref_SpatialReference(reference.get()));
  const auto field = newField(u"Shape", vornFieldTypeGeometry);
  check(field->putref_GeometryDef(definition.get()));
  return field;
}

// Creates a table with an ObjectID and these fields. With a shape field, it is a feature class.
inline Ref<ITable> newTable(const Ref<IWorkspace>& workspace, const char16_t* name,
                            std::initializer_list<Ref<IFieldEdit>> others) {
  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  check(fields->AddField(newField(u"OBJECTID", vornFieldTypeOID).get()));
  for (const auto& field : others) check(fields->AddField(field.get()));
  Ref<ITable> table;
  check(
      as<IWorkspaceOpen>(workspace)->CreateTable(BString(name), fields.get(), nullptr, nullptr, nullptr, table.out()));
  return table;
}

// Inserts rows with these values, which follow the ObjectID. The buffered cursor commits them together, which is many
// times as fast as storing each of them. If one is refused, those before it are stored. To insert all or none, use a
// transaction (ITransactions).
inline void addRows(const Ref<ITable>& table, const std::vector<std::vector<Variant>>& rows) {
  Ref<ICursor> cursor;
  Ref<IRowBuffer> buffer;
  check(table->Insert(VARIANT_TRUE, cursor.out()));
  check(table->CreateRowBuffer(buffer.out()));
  for (const auto& values : rows) {
    int32_t index = 0;
    for (const Variant& value : values) check(buffer->put_Value(++index, &value));
    check(cursor->InsertRow(buffer.get(), nullptr));
  }
  check(cursor->Flush());  // the rows are not committed before
}

// Stores a single new row. In a loop, each Store would wait for the disk: insert many rows with a cursor, and make
// other changes of many rows in a transaction (ITransactions).
inline Ref<IRow> addRow(const Ref<ITable>& table, std::initializer_list<Variant> values) {
  Ref<IRow> row;
  check(table->CreateRow(row.out()));
  int32_t index = 0;
  for (const Variant& value : values) check(row->put_Value(++index, &value));
  check(row->Store());
  return row;
}

inline Ref<IPoint> pointAt(double x, double y) {
  const auto point = make<IPoint>(CLSID_Point);
  check(point->PutCoords(x, y));
  return point;
}
// Builds a line, or the outline of a polygon.
inline Ref<IGeometry> shapeOf(const Guid& geometryClass, const std::vector<WKSPoint>& vertices) {
  const auto shape = make<IGeometry>(geometryClass);
  check(as<IPointCollection>(shape)->AddWKSPoints(static_cast<int32_t>(vertices.size()), vertices.data()));
  return shape;
}

inline Ref<ITable> openTable(const Ref<IWorkspace>& workspace, const char16_t* name) {
  Ref<ITable> table;
  check(as<IWorkspaceOpen>(workspace)->OpenTable(BString(name), table.out()));
  return table;
}

// Creates the database with both tables.
inline Ref<IWorkspace> build(const char* file, const Guid& factoryClass = CLSID_LocalWorkspaceFactory,
                             const Ref<IPropertySet>& properties = {}) {
  const auto workspace = newWorkspace(file, factoryClass, properties);
  const auto species =
      newTable(workspace, u"Species", {newField(u"Code", vornFieldTypeString), newField(u"Name", vornFieldTypeString)});
  addRows(species, {{u"QURO", u"English oak"}, {u"TICO", u"Small-leaved lime"}, {u"GIBI", u"Ginkgo"}});

  const auto trees = newTable(workspace, u"Trees",
                              {newShapeField(vornGeometryPoint), newField(u"Species", vornFieldTypeString),
                               newField(u"Height", vornFieldTypeDouble)});
  addRows(trees, {{pointAt(20, 20), u"QURO", 18.5},
                  {pointAt(60, 30), u"TICO", 9.0},
                  {pointAt(80, 70), u"QURO", 24.0},
                  {pointAt(30, 80), u"GIBI", 6.0}});
  return workspace;
}

}  // namespace town
