/*
 * Translates between FieldSchema records and the IField objects of clients, in both directions.
 * Reading a client's fields also checks them: default values are converted to the field's type,
 * and range domains are refused where values have no order. Building objects takes the domains
 * from Domains, so that the fields of different tables share one object for each domain. Later
 * these shared objects are refreshed in place, and the fields need rebuilding when that was not
 * possible.
 */
#include "storage/schema/fields.h"

#include <vorn/errors.h>

#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/schema/shared_fields.h"
#include "core/schema/stored_values.h"
#include "platform/answer.h"

namespace vorn::storage {
namespace {

Ref<IField> makeField(const FieldSchema& schema, const TableSchema& table, Domains& domains) {
  Ref<IFieldEdit> field;
  check(create(CLSID_Field, field));
  check(field->put_Name(BString(schema.name)));
  check(field->put_Type(schema.type));
  if (!schema.alias.empty()) check(field->put_AliasName(BString(schema.alias)));
  if (const auto model = query<IModelInfo>(field); model && !schema.model.empty())
    check(model->put_ModelName(BString(schema.model)));
  check(field->put_Length(schema.length));
  check(field->put_Precision(schema.precision));
  check(field->put_Scale(schema.scale));
  if (!schema.nullable) check(field->put_IsNullable(VARIANT_FALSE));
  check(field->put_Required(flag(schema.required)));
  check(field->put_Editable(flag(schema.editable)));
  if (schema.domainFixed) check(field->put_DomainFixed(VARIANT_TRUE));
  // describeFields() puts the definition of the first shape field in the table and that of a
  // further one in the field itself, so the field's own is preferred here.
  if (schema.type == vornFieldTypeGeometry)
    check(field->putref_GeometryDef((schema.geometryDef ? schema.geometryDef : table.geometryDef).get()));
  if (schema.rasterDef) check(field->putref_RasterDef(schema.rasterDef.get()));
  // The lookup gives null if the domain is no longer stored.
  if (!schema.domain.empty()) check(field->putref_Domain(domains.find(schema.domain).get()));
  if (!schema.defaultValue.isNull()) check(field->put_DefaultValue(&schema.defaultValue));
  return field;
}

}  // namespace

Variant inFieldType(const VARIANT& value, const FieldSchema& field) {
  Variant converted;
  // Null and empty both mean that there is no default, so they give an unset value instead of a
  // type mismatch.
  if (value.vt == VT_NULL || value.vt == VT_EMPTY) return converted;
  if (!hasValue(convertToField(value, field.type, converted)))
    throw Failure(error::ValueTypeMismatch, u"The default value of the field " + field.name);
  return converted;
}

void requireFittingDomain(IDomain& domain, const FieldSchema& field) {
  // Range domains are the one kind that is refused; other kinds pass for every field type.
  if (!hasOrderedValues(field.type) && ask(domain, &IDomain::get_Type) == vornDTRange)
    throw Failure(error::InvalidFieldType,
                  u"The field " + field.name + u" holds neither numbers nor dates, so it cannot have a range domain.");
}

FieldSchema describeField(IField& field) {
  FieldSchema schema;
  schema.name = ask(field, &IField::get_Name).str();
  schema.type = ask(field, &IField::get_Type);
  const auto details = query<IFieldImpl>(&field);
  // An alias that was not set explicitly stays empty, and makeField() then leaves it unset too.
  // Without IFieldImpl nobody can tell, so the alias is taken as it is, while a model name is left
  // out.
  if (!details || ask(*details, &IFieldImpl::get_AliasNameSet)) schema.alias = ask(field, &IField::get_AliasName).str();
  if (const auto model = query<IModelInfo>(&field); model && details && ask(*details, &IFieldImpl::get_ModelNameSet))
    schema.model = ask(*model, &IModelInfo::get_ModelName).str();
  schema.length = ask(field, &IField::get_Length);
  schema.precision = ask(field, &IField::get_Precision);
  schema.scale = ask(field, &IField::get_Scale);
  schema.nullable = ask(field, &IField::get_IsNullable);
  schema.required = ask(field, &IField::get_Required);
  schema.editable = ask(field, &IField::get_Editable);
  schema.domainFixed = ask(field, &IField::get_DomainFixed);
  if (schema.type == vornFieldTypeRaster) schema.rasterDef = ask(field, &IField::get_RasterDef);
  Variant value;
  check(field.get_DefaultValue(value.out()));
  // Needs the type and name that were read above, as does the check of the domain below.
  schema.defaultValue = inFieldType(value, schema);
  Ref<IDomain> domain;
  check(field.get_Domain(domain.out()));
  if (domain) {
    requireFittingDomain(*domain, schema);
    schema.domain = ask(*domain, &IDomain::get_Name).str();
  }
  return schema;
}

void describeFields(IFields& fields, TableSchema& table) {
  const int32_t count = ask(fields, &IFields::get_FieldCount);
  for (int32_t i = 0; i < count; ++i) {
    const Ref<IField> field = fieldAt(fields, i);
    table.fields.push_back(describeField(*field));
    if (table.fields.back().type != vornFieldTypeGeometry) continue;
    // The field was just appended, so it is the first shape if the search finds it at the last
    // position. With ObjectID and Shape, the search gives 1 and the size is 2, so it is. A second
    // shape at position 3 is not, because the search still gives 1.
    const bool isFirstShape = table.findType(vornFieldTypeGeometry) == std::ssize(table.fields) - 1;
    check(field->get_GeometryDef((isFirstShape ? table.geometryDef : table.fields.back().geometryDef).out()));
    if (table.geometryDef) table.geometryType = ask(*table.geometryDef, &IGeometryDef::get_GeometryType);
  }
}

Ref<IFields> makeFields(const TableSchema& table, Domains& domains) {
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const FieldSchema& field : table.fields) check(fields->AddField(makeField(field, table, domains).get()));
  return withFixedList(fields);
}

bool updateDomains(const TableSchema& table, Domains& domains) {
  for (size_t i = 0; i < table.fields.size(); ++i) {
    const std::u16string& domain = table.fields[i].domain;
    if (domain.empty()) continue;
    const auto field = fieldAt(*table.fieldObjects, static_cast<int32_t>(i));
    // Compares the objects, not their contents. The lookup updates a changed domain in place and
    // returns the same object, so a different one, or null for a removed domain, means that the
    // field holds an outdated object. One such field is enough, since the fields are then made
    // again together.
    if (ask(*field, &IField::get_Domain) != domains.find(domain)) return false;
  }
  return true;
}

}  // namespace vorn::storage
