// The defaults of new tables and feature classes.
#include "interfaces/class_descriptions.h"

#include "interfaces/collections.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "resources/texts.h"

namespace vorn {
namespace {

constexpr char16_t kShapeField[] = u"SHAPE";

Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type) {
  Ref<IFieldEdit> field;
  check(create(CLSID_Field, field));
  check(field->put_Name(BString(name)));
  check(field->put_Type(type));
  return field;
}

Ref<IFieldEdit> oidField() {
  const auto field = newField(u"OBJECTID", vornFieldTypeOID);
  check(field->put_IsNullable(VARIANT_FALSE));
  check(field->put_Required(VARIANT_TRUE));
  check(field->put_DomainFixed(VARIANT_TRUE));
  return field;
}

Ref<IFieldEdit> shapeField(vornGeometryType type) {
  Ref<IGeometryDefEdit> definition;
  check(create(CLSID_GeometryDef, definition));
  check(definition->put_GeometryType(type));
  const auto field = newField(kShapeField, vornFieldTypeGeometry);
  check(field->putref_GeometryDef(definition.get()));
  check(field->put_Required(VARIANT_TRUE));
  return field;
}

HRESULT answerFields(IFields** out, std::initializer_list<Ref<IFieldEdit>> members) {
  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const auto& field : members) check(fields->AddField(field.get()));
  return answer(out, fields);
}

HRESULT answerId(IUID** out, const Guid& clsid) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  Ref<IUIDGuid> id;
  RETURN_IF_FAILED(create(CLSID_UID, id));
  RETURN_IF_FAILED(id->SetGuid(clsid, 0));
  return answer(out, query<IUID>(id));
}

}  // namespace

class ObjectClassDescription
    : public Implements<ObjectClassDescription, IObjectClassDescription, IVORNDefaultObjectClassDescription> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassDescription, .name = u"ObjectClassDescription"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, loadString(nameId())); }
  HRESULT get_AliasName(BSTR* alias) noexcept override { return get_ModelName(alias); }
  HRESULT get_ModelName(BSTR* name) noexcept override { return answer(name, u""); }
  HRESULT get_DefaultFlag(VARIANT_BOOL* flag) noexcept override { return answer(flag, false); }
  HRESULT get_InstanceCLSID(IUID** clsid) noexcept override { return answerId(clsid, rowClass()); }
  HRESULT get_ClassExtensionCLSID(IUID** clsid) noexcept override { return answer(clsid, Ref<IUID>()); }
  HRESULT get_RequiredFields(IFields** fields) noexcept override {
    if (!fields) return E_POINTER;
    return guard([&] { return answerFields(fields, {oidField()}); });
  }

 private:
  virtual uint32_t nameId() const noexcept { return text::ObjectClassName; }
  virtual const Guid& rowClass() const noexcept { return CLSID_Object; }
};

class FeatureClassDescription final
    : public Implements<FeatureClassDescription, IFeatureClassDescription, Extends<ObjectClassDescription>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureClassDescription, .name = u"FeatureClassDescription"};

  HRESULT get_FeatureType(uint32_t* type) noexcept override {
    constexpr uint32_t kSimple = 1;
    return answer(type, kSimple);
  }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, kShapeField); }
  HRESULT get_RequiredFields(IFields** fields) noexcept override {
    if (!fields) return E_POINTER;
    return guard([&] { return answerFields(fields, {oidField(), shapeField(vornGeometryPolygon)}); });
  }

 private:
  uint32_t nameId() const noexcept override { return text::FeatureClassName; }
  const Guid& rowClass() const noexcept override { return CLSID_Feature; }
};

}  // namespace vorn
