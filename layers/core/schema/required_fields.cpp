#include "core/schema/required_fields.h"

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

Ref<IFieldEdit> newField(std::u16string_view name, vornFieldType type) {
  auto field = createOrThrow<IFieldEdit>(CLSID_Field);
  check(field->put_Name(BString(name)));
  check(field->put_Type(type));
  return field;
}

namespace {

Ref<IFieldEdit> oidField() {
  const auto field = newField(u"OBJECTID", vornFieldTypeOID);
  check(field->put_IsNullable(VARIANT_FALSE));
  check(field->put_Required(VARIANT_TRUE));
  check(field->put_DomainFixed(VARIANT_TRUE));
  return field;
}

Ref<IFieldEdit> shapeField(vornGeometryType type) {
  const auto definition = createOrThrow<IGeometryDefEdit>(CLSID_GeometryDef);
  check(definition->put_GeometryType(type));
  const auto field = newField(kDefaultShapeField, vornFieldTypeGeometry);
  check(field->putref_GeometryDef(definition.get()));
  check(field->put_Required(VARIANT_TRUE));
  return field;
}

}  // namespace

HRESULT FdaCoreUtil::GetRequiredFields(vornGeometryType type, IFields** fields) noexcept {
  return produce(fields, [&] {
    auto required = createOrThrow<IFieldsEdit>(CLSID_Fields);
    check(required->AddField(oidField().get()));
    if (type != vornGeometryNull) check(required->AddField(shapeField(type).get()));
    return required;
  });
}

}  // namespace vorn
