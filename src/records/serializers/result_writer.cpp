/*
 * Writes record sets, single rows, fields, geometries and errors to a sink. columnsOf decides
 * which fields appear, and in a record set both the field list and the rows follow that one column
 * list, so their positions match. Row values pass through writeValue, which turns objects into
 * something the sink can take. An output reference in the parameters is applied by writeField and
 * outputShape alike, so the field describes the shapes that follow.
 */
#include "records/serializers/result_writer.h"

#include <vorn/rasters.h>
#include <vorn/time_values.h>

#include "core/schema/field_lookup.h"
#include "core/tables/geometry_options.h"
#include "core/tables/held_row.h"
#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"
#include "platform/values/byte_array.h"
#include "platform/values/variant.h"
#include "records/serializers/format_names.h"
#include "records/serializers/json_objects.h"
#include "records/set/record_walk.h"
#include "records/values/value_exchange.h"

namespace vorn {
namespace {

// Returns the members of a caller's object, which may be null.
std::vector<std::pair<BString, Variant>> extraMembers(IJSONObject* json) {
  std::vector<std::pair<BString, Variant>> members(json ? ask(*json, &IJSONObject::get_Count) : 0);
  for (int32_t index = 0; auto& [name, value] : members) {
    check(json->GetName(index++, name.out()));
    // A second `rows` or `fields` would make the document ambiguous, and the record reader takes
    // any document with an `error` object for a failure.
    for (const BSTR own : {member::kFields, member::kRows, member::kLimitExceeded, member::kError})
      if (name.view() == view(own)) throw Failure(E_INVALIDARG, u"The member name is reserved: " + name.str());
    VARIANT_BOOL found = VARIANT_FALSE;
    check(json->TryGetAsVariant(name, value.out(), &found));
  }
  return members;
}

}  // namespace

int32_t ResultWriter::writeRecordSet(BSTR name, IRecordSet& records, IJSONObject* members) {
  // The extra members are checked before startObject, so a reserved name fails before anything is
  // written.
  const auto extras = extraMembers(members);
  RecordWalk walk(records, {.projects = false});
  const std::vector<Column> columns = columnsOf(*walk.fields());
  sink_.startObject(name);
  for (const auto& [extraName, value] : extras) sink_.write(extraName, value);
  sink_.startArray(member::kFields);
  for (const Column& column : columns) writeField(column);
  sink_.endArray();
  sink_.startArray(member::kRows);
  int32_t count = 0;
  for (; walk.next(); ++count) writeValues(nullptr, columns, walk.values());
  sink_.endArray();
  // Asked only after the last row, and written only if true; the record reader takes a missing
  // member as false.
  if (walk.isLimitExceeded()) sink_.write(member::kLimitExceeded, Variant(true));
  sink_.endObject();
  return count;
}

void ResultWriter::writeRow(BSTR name, IRow& row, IFields& fields, std::span<const int32_t> indexes) {
  const std::vector<Column> columns = columnsOf(fields);
  std::vector<Variant> values(ask(fields, &IFields::get_FieldCount));
  // indexes[i] is the place of field i in the row: with 2, 0 the first field gets the row's third
  // value and the second field its first.
  if (indexes.size() != values.size()) throw Failure(E_INVALIDARG, u"There must be one index for each field.");
  const RowPeek given(row);
  // Fields without a column keep an empty value, which is not written, so an omitted shape is not
  // fetched from the row.
  for (const Column& column : columns) values[column.index] = given.value(indexes[column.index]);
  writeValues(name, columns, values);
}

void ResultWriter::writeFieldElements(IFields& fields) {
  for (const Column& column : columnsOf(fields)) writeField(column);
}

void ResultWriter::writeGeometry(BSTR name, IGeometry& geometry) {
  const Ref<IJSONObject> json = emptyJsonObject();
  check(converter_->WriteGeometry(&geometry, json.get()));
  sink_.write(name, Variant(json));
}

void ResultWriter::writeSpatialReference(BSTR name, ISpatialReference& reference) {
  const Ref<IJSONObject> json = emptyJsonObject();
  check(converter_->WriteSpatialReference(&reference, json.get()));
  sink_.write(name, Variant(json));
}

void ResultWriter::writeError(BSTR name, int32_t code, BSTR message, IStringArray* details) {
  sink_.startObject(name);
  sink_.startObject(member::kError);
  sink_.write(member::kCode, Variant(code));
  sink_.write(member::kMessage, Variant(view(message)));
  sink_.startArray(member::kDetails);
  // Without details the array is still written, but empty.
  for (int32_t i = 0, count = details ? ask(*details, &IStringArray::get_Count) : 0; i < count; ++i) {
    BString detail;
    check(details->get_Element(i, detail.out()));
    sink_.write(nullptr, Variant(detail));
  }
  sink_.endArray();
  sink_.endObject();
  sink_.endObject();
}

std::vector<ResultWriter::Column> ResultWriter::columnsOf(IFields& fields) const {
  // A column keeps the field's own position. If the second of three fields is an omitted geometry,
  // the columns have the indexes 0 and 2, and values must be looked up by these and not by the
  // column's place.
  std::vector<Column> columns;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i) {
    const Ref<IField> field = fieldAt(fields, i);
    if (ask(*field, &IField::get_Type) != vornFieldTypeGeometry)
      columns.push_back({i, field, nullptr});
    else if (!parameters_.omitGeometry)
      columns.push_back({i, field, FieldShapes(*field).reference});
  }
  return columns;
}

void ResultWriter::writeField(const Column& column) {
  Ref<IField> field = column.field;
  if (parameters_.outputReference && FieldShapes(*field).type != vornGeometryNull) {
    // The copy takes the new reference, so the field of the caller's record set stays unchanged.
    check(copyObject(column.field.get(), field));
    const auto definition = queryOrThrow<IGeometryDefEdit>(ask(*field, &IField::get_GeometryDef));
    check(definition->putref_SpatialReference(parameters_.outputReference));
  }
  const Ref<IJSONObject> json = emptyJsonObject();
  addJsonMembers(*field, *json);
  sink_.write(nullptr, Variant(json));
}

void ResultWriter::writeValues(BSTR name, std::span<const Column> columns, std::span<const Variant> values) {
  sink_.startArray(name);
  for (const Column& column : columns) writeValue(column, values[column.index]);
  sink_.endArray();
}

void ResultWriter::writeValue(const Column& column, const Variant& value) {
  // Plain values, and object values whose pointer is null, go to the sink as they are.
  if (value.vt != VT_UNKNOWN || !value.punkVal) return sink_.write(nullptr, value);
  if (const auto shape = query<IGeometry>(value.punkVal)) return writeGeometry(nullptr, *outputShape(column, shape));
  if (const auto bytes = blobAsByteArray(value)) return sink_.write(nullptr, *bytes);
  if (const auto raster = query<IRasterValue>(value.punkVal))
    return sink_.write(nullptr, byteArrayOf(ask(*raster, &IRasterValue::GetBytes)));
  const auto timestamp = query<ITimestampOffset>(value.punkVal);
  // The object is none of the four kinds tested above, so the failure names the field that holds
  // it.
  if (!timestamp)
    throw Failure(E_NOINTERFACE, u"A value cannot be written: " + ask(*column.field, &IField::get_Name).str());
  sink_.write(nullptr, Variant(ask(*timestamp, &ITimestampOffset::get_Text)));
}

// Returns a copy, because the shape belongs to a live row. It has no spatial reference if its field is written with
// one.
Ref<IGeometry> ResultWriter::outputShape(const Column& column, const Ref<IGeometry>& shape) const {
  Ref<IGeometry> copy;
  check(copyObject(shape.get(), copy));
  // The projection starts from the shape's own reference, so a shape without one takes that of its
  // field first.
  if (!ask(*copy, &IGeometry::get_SpatialReference)) check(copy->putref_SpatialReference(column.reference.get()));
  // Without an output reference the target is the field's own, so a shape stored in another one is
  // still brought in line with its field.
  ISpatialReference* const target = parameters_.outputReference ? parameters_.outputReference : column.reference.get();
  check(copy->Project(target));
  // The options come after the projection and so act on the coordinates in the target reference,
  // which the shape still has at this point.
  if (parameters_.geometryOptions)
    check(FdaCoreUtil::ApplyGeometryResultOptions(copy.get(), parameters_.geometryOptions));
  if (target) check(copy->putref_SpatialReference(nullptr));
  return copy;
}

}  // namespace vorn
