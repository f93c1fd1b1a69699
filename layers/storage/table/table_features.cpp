/*
 * Answers what clients ask about a table's shapes: their type, fields, spatial reference and
 * extent. Most getters give answerLatest a schema member or a small function, so a schema change
 * shows in the next answer. get_Extent is different: it queries the shapes on each call and, while
 * clients see pending edits, combines the stored table with the delta table.
 */
#include "storage/table/table_features.h"

#include <fmt/format.h>

#include <cmath>

#include <vorn/geometry.h>

#include "core/schema/field_lookup.h"
#include "storage/schema/delta_tables.h"
#include "storage/schema/spatial_index.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

Ref<IField> fieldOrNull(const TableSchema& table, int field) {
  // A negative position means that the table has no such field. It must be caught before fieldAt,
  // and the caller gets null.
  return field < 0 ? nullptr : fieldAt(*table.fieldObjects, field);
}

}  // namespace

// Reads the schema already held, unlike the alias and shape getters, which ask for the latest.
HRESULT TableFeatureClass::get_ObjectClassID(int32_t* id) noexcept { return answer(id, schema()->id); }
HRESULT TableFeatureClass::get_AliasName(BSTR* alias) noexcept {
  return answerLatest(alias, [](const TableSchema& table) { return table.alias.empty() ? table.name : table.alias; });
}
HRESULT TableFeatureClass::get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept {
  return produce<IObjectClass>(classes, [&] { return table().enumerateRelationshipClasses(role); });
}
HRESULT TableFeatureClass::get_FeatureDataset(IFeatureDataset** dataset) noexcept {
  return produce<IFeatureClass>(
      dataset, [&] { return table().workspace().openFeatureDataset(table().latestSchema()->container); });
}
HRESULT TableFeatureClass::get_ShapeType(vornGeometryType* type) noexcept {
  return answerLatest(type, &TableSchema::geometryType);
}
HRESULT TableFeatureClass::get_FeatureType(int32_t* type) noexcept {
  return answerLatest(type, &TableSchema::featureType);
}
HRESULT TableFeatureClass::get_ShapeFieldName(BSTR* name) noexcept {
  return answerLatest(name, [](const TableSchema& table) { return table.nameOf(table.shape); });
}
HRESULT TableFeatureClass::get_AreaField(IField** field) noexcept {
  return answerLatest(field, [](const TableSchema& table) { return fieldOrNull(table, table.area); });
}
HRESULT TableFeatureClass::get_LengthField(IField** field) noexcept {
  return answerLatest(field, [](const TableSchema& table) { return fieldOrNull(table, table.length); });
}

HRESULT TableGeoDataset::get_SpatialReference(ISpatialReference** reference) noexcept {
  return answerLatest(reference, &TableSchema::reference);
}

HRESULT TableGeoDataset::get_Extent(IEnvelope** extent) noexcept {
  return produce<IGeoDataset>(extent, [&] {
    const Table::Schema stored = table().currentSchema();
    WKSEnvelope bounds;
    if (const Ref<Table> edits = table().openDeltaTable()) {
      const Table::Schema records = edits->currentSchema();
      // A stored row counts here only if the delta table has no record with its id. Suppose row 5
      // was moved and row 7 deleted in the session: both have records, so their stored shapes are
      // left out. The next query adds row 5 with its new shape, and row 7, marked as deleted,
      // counts in neither.
      bounds = extentOf(connection(), *stored,
                        fmt::format("{0}.{1} NOT IN (SELECT {1} FROM {2})", stored->sqlName, kRowId, records->sqlName));
      const std::string& isDeleted = records->fields.at(records->find(kDeltaIsDeleted)).sqlName;
      const WKSEnvelope shown = extentOf(connection(), *records, fmt::format("{}.{} = 0", records->sqlName, isDeleted));
      // A side without shapes must not spoil the other: fmin(NaN, 3) is 3, whereas std::min(NaN,
      // 3) would give NaN. If both sides are NaN, the result stays NaN.
      bounds = {std::fmin(bounds.XMin, shown.XMin), std::fmin(bounds.YMin, shown.YMin),  // these ignore NaN
                std::fmax(bounds.XMax, shown.XMax), std::fmax(bounds.YMax, shown.YMax)};
    } else {
      bounds = extentOf(connection(), *stored);
    }
    Ref<IEnvelope> envelope;
    check(create(CLSID_Envelope, envelope));
    check(envelope->putref_SpatialReference(schema()->reference.get()));
    // Without any shapes the caller still gets an envelope with the spatial reference, but no
    // coordinates are put into it.
    if (!bounds.IsEmpty()) check(envelope->PutWKSCoords(&bounds));
    return envelope;
  });
}

HRESULT TableFeatureClassImpl::get_ShapeFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::shape);
}
HRESULT TableFeatureClassImpl::get_AreaFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::area);
}
HRESULT TableFeatureClassImpl::get_LengthFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::length);
}

// There is no stored extent to update: get_Extent computes it from the shapes.
HRESULT TableFeatureClassImpl::OnShapeWritten(const WKSEnvelope*) noexcept { return S_OK; }

// No transformation is needed, because IGeometry::Project chooses one itself.
HRESULT TableFeatureClassImpl::FindTransformation(ISpatialReference*, ISpatialReference*, int32_t* direction,
                                                  IUnknown** transformation, int32_t* kind) noexcept {
  // S_FALSE counts as success for a caller that tests with SUCCEEDED, so the outputs must hold
  // defined values before it is returned.
  RETURN_IF_FAILED(clearOut(direction, transformation, kind));
  return S_FALSE;
}

}  // namespace vorn::storage
