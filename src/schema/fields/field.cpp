#include "schema/fields/field.h"

#include "core/schema/field_types.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

bool sameName(std::u16string_view a, std::u16string_view b) { return wcsicmp(a, b) == 0; }

constexpr int32_t kGuidLength = 38;  // with braces and dashes

// Returns the type's name, or an empty string for an unknown type.
Variant describeType(vornFieldType type) {
  BString name;
  tolerate(createOrThrow<ITypeNameProvider>(CLSID_TypeNameProvider)->GetValueName(type, name.out()));
  return name.view();
}

}  // namespace

HRESULT Field::get_AliasName(BSTR* alias) noexcept {
  return answer(alias, aliasNameSet_ ? aliasName_ : withoutQuotes(name_));
}

HRESULT Field::get_Domain(IDomain** domain) noexcept {
  RETURN_IF_FAILED(answer(domain, domain_));
  return domain_ ? S_OK : S_FALSE;
}

HRESULT Field::get_DefaultValue(VARIANT* value) noexcept {
  RETURN_IF_FAILED(produce(value, [&] { return hasDefaultValue_ ? ownCopy(defaultValue_) : Variant::null(); }));
  return hasDefaultValue_ ? S_OK : S_FALSE;
}

HRESULT Field::get_GeometryDef(IGeometryDef** definition) noexcept {
  return answer(definition, type_ == vornFieldTypeGeometry ? geometryDef_ : nullptr);
}

HRESULT Field::get_VarType(int32_t* type) noexcept {
  if (!type) return E_POINTER;
  constexpr int32_t kWideOid = 8;
  VARTYPE varType = VT_EMPTY;
  RETURN_IF_FAILED(FdaCoreUtil::FieldTypeToVarType(type_, varType));
  *type = type_ == vornFieldTypeOID && length_ == kWideOid ? int32_t{VT_I8} : int32_t{varType};
  return S_OK;
}

HRESULT Field::CheckValue(const VARIANT* value, VARIANT_BOOL* valid) noexcept {
  if (!value || !valid) return E_POINTER;
  const auto fits = [](int64_t number, auto limit) { return number == static_cast<decltype(limit)>(number); };
  bool ok = true;
  if (value->vt == VT_I4 && type_ == vornFieldTypeSmallInteger) ok = fits(value->lVal, int16_t{});
  if (value->vt == VT_I8 && type_ == vornFieldTypeSmallInteger) ok = fits(value->llVal, int16_t{});
  if (value->vt == VT_I8 && type_ == vornFieldTypeInteger) ok = fits(value->llVal, int32_t{});
  if (value->vt == VT_BSTR && type_ == vornFieldTypeString)
    ok = static_cast<int64_t>(SysStringLen(value->bstrVal)) <= length_;
  *valid = flag(ok);
  return ok ? S_OK : S_FALSE;
}

HRESULT Field::requireChangeable() const noexcept {
  if (!isFixed_) return S_OK;
  return refuse<IFieldEdit>(E_ACCESSDENIED, u"The field belongs to a table. Change a copy of it.");
}

HRESULT Field::Load(IStream* stream) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  return Streamed::Body<Field>::Load(stream);
}

HRESULT Field::Deserialize(IXMLSerializeData* data) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  return XmlDocumented::Body<Field>::Deserialize(data);
}

HRESULT Field::DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  return JsonDocumented::Body<Field>::DeserializeJSONObject(options, json);
}

HRESULT Field::Empty() noexcept {
  RETURN_IF_FAILED(requireChangeable());
  return GeoprocessingValue::Body<Field>::Empty();
}

HRESULT Field::put_Name(BSTR name) noexcept {
  if (!name) return E_INVALIDARG;
  if (view(name) != name_) RETURN_IF_FAILED(requireChangeable());
  RETURN_IF_FAILED(keep(name_, name));
  queryName_.clear();
  dirty_ = true;
  return S_OK;
}

HRESULT Field::put_AliasName(BSTR alias) noexcept {
  if (!alias) return E_INVALIDARG;
  RETURN_IF_FAILED(keep(aliasName_, alias));
  aliasNameSet_ = !aliasName_.empty();
  dirty_ |= aliasNameSet_;
  return S_OK;
}

HRESULT Field::put_ModelName(BSTR name) noexcept {
  if (!name) return E_INVALIDARG;
  if (view(name).empty()) return S_OK;
  RETURN_IF_FAILED(keep(modelName_, name));
  modelNameSet_ = true;
  return S_OK;
}

HRESULT Field::put_QueryName(BSTR name) noexcept {
  if (!name) return E_INVALIDARG;
  RETURN_IF_FAILED(keep(queryName_, name));
  dirty_ = true;
  return S_OK;
}

HRESULT Field::put_DefaultValue(const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  RETURN_IF_FAILED(guard([&] { defaultValue_ = ownCopy(*value); }));
  return set(hasDefaultValue_, true);
}

HRESULT Field::put_Type(vornFieldType type) noexcept {
  if (type != type_) RETURN_IF_FAILED(requireChangeable());
  type_ = type;
  switch (type) {
    case vornFieldTypeOID:
      RETURN_IF_FAILED(setIdentity(4));
      break;
    case vornFieldTypeGlobalID:
      RETURN_IF_FAILED(setIdentity(kGuidLength));
      break;
    case vornFieldTypeGUID:
      length_ = kGuidLength;
      scale_ = 0;
      break;
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
    case vornFieldTypeBigInteger:
    case vornFieldTypeString:
      scale_ = 0;
      break;
    case vornFieldTypeSingle:
    case vornFieldTypeDouble:
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeTimestampOffset:
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      break;
  }
  dirty_ = true;
  return S_OK;
}

// The database assigns ObjectIDs and GlobalIDs, so such a field is required, read-only and not nullable.
HRESULT Field::setIdentity(int32_t length) noexcept {
  if (isNullableSet_ && isNullable_) return refuse<IFieldEdit>(error::FieldNotNullable);
  length_ = length;
  scale_ = 0;
  isNullable_ = false;
  required_ = true;
  editable_ = false;
  return S_OK;
}

HRESULT Field::put_IsNullable(VARIANT_BOOL nullable) noexcept {
  if (nullable && isIdType(type_)) return refuse<IFieldEdit>(error::FieldNotNullable);
  isNullableSet_ = true;
  return set(isNullable_, nullable == VARIANT_TRUE);
}

HRESULT Field::putref_GeometryDef(IGeometryDef* definition) noexcept {
  return type_ == vornFieldTypeGeometry ? set(geometryDef_, definition) : E_FAIL;
}

HRESULT Field::putref_RasterDef(IRasterDef* definition) noexcept {
  return type_ == vornFieldTypeRaster ? set(rasterDef_, definition) : E_FAIL;
}

HRESULT Field::put_DomainFixed(VARIANT_BOOL fixed) noexcept {
  if (!fixed && type_ == vornFieldTypeGeometry) return E_FAIL;
  return set(domainFixed_, fixed == VARIANT_TRUE);
}

HRESULT Field::put_Editable(VARIANT_BOOL editable) noexcept {
  return editable_ ? set(editable_, editable == VARIANT_TRUE) : S_FALSE;
}

HRESULT Field::put_DBMSType(int32_t type) noexcept {
  dbmsType_ = type;
  return S_OK;
}

HRESULT Field::get_DBMSType(int32_t* type) noexcept {
  RETURN_IF_FAILED(answer(type, dbmsType_.value_or(0)));
  return dbmsType_ ? S_OK : E_FAIL;
}

HRESULT Field::ClearDBMSType() noexcept {
  dbmsType_.reset();
  return S_OK;
}

HRESULT Field::put_IsAutoIncrementing(VARIANT_BOOL incrementing) noexcept {
  isAutoIncrementing_ = incrementing == VARIANT_TRUE;
  return S_OK;
}

// --- Copy, comparison, description -----------------------------------------------------------------

HRESULT Field::CopyTo(IUnknown* target) noexcept {
  Field* field = implementationOf<Field>(target);
  return field ? guard([&] { return copyTo(*field); }) : E_FAIL;
}

// Properties that were never set on this field keep the target's values.
HRESULT Field::copyTo(Field& target) {
  if (&target == this) return S_OK;
  RETURN_IF_FAILED(target.requireChangeable());
  assignAll(Assignment{target.name_, name_.empty() ? target.name_ : name_}, Assignment{target.queryName_, queryName()},
            Assignment{target.aliasName_, aliasNameSet_ ? aliasName_ : target.aliasName_},
            Assignment{target.modelName_, modelName_.empty() ? target.modelName_ : modelName_},
            Assignment{target.defaultValue_, hasDefaultValue_ ? defaultValue_ : target.defaultValue_},
            Assignment{target.geometryDef_, geometryDef_ ? cloneOf(geometryDef_) : target.geometryDef_},
            Assignment{target.rasterDef_, rasterDef_ ? cloneOf(rasterDef_) : target.rasterDef_});
  if (aliasNameSet_) target.aliasNameSet_ = !aliasName_.empty();
  target.modelNameSet_ |= !modelName_.empty();
  target.hasDefaultValue_ |= hasDefaultValue_;
  if (domain_) target.domain_ = domain_;
  target.type_ = type_;
  target.length_ = length_;
  target.precision_ = precision_;
  target.scale_ = scale_;
  target.required_ = required_;
  target.editable_ = editable_;
  target.domainFixed_ = domainFixed_;
  target.isAutoIncrementing_ = isAutoIncrementing_;
  target.isNullable_ = isNullable_;
  target.isNullableSet_ = isNullableSet_;
  target.dbmsType_ = dbmsType_;
  target.dirty_ = true;
  return S_OK;
}

HRESULT Field::IsEqualField(IField* other, VARIANT_BOOL* equal) noexcept {
  if (!equal) return E_POINTER;
  Field* field = implementationOf<Field>(other);
  *equal = flag(field && isEqual(*field));
  return *equal ? S_OK : S_FALSE;
}

// The domain and the Required, Editable and DomainFixed flags are not compared.
bool Field::isEqual(Field& other) noexcept {
  return sameName(name_, other.name_) && sameName(queryName(), other.queryName()) &&
         aliasNameSet_ == other.aliasNameSet_ && sameName(aliasName_, other.aliasName_) &&
         modelNameSet_ == other.modelNameSet_ && sameName(modelName_, other.modelName_) &&
         equalValues(defaultValue_, other.defaultValue_) && type_ == other.type_ && length_ == other.length_ &&
         precision_ == other.precision_ && scale_ == other.scale_ && isNullable_ == other.isNullable_ &&
         isAutoIncrementing_ == other.isAutoIncrementing_ &&
         equalObjects(geometryDef_.get(), other.geometryDef_.get()) &&
         equalObjects(rasterDef_.get(), other.rasterDef_.get()) && dbmsType_ == other.dbmsType_;
}

HRESULT Field::Describe(BSTR property, VARIANT* value) noexcept {
  static constexpr Property<Field> kProperties[] = {
      {u"Name", [](Field& self) { return Variant(self.name_); }},
      {u"AliasName", [](Field& self) { return Variant(self.aliasName_.empty() ? self.name_ : self.aliasName_); }},
      {u"ModelName", [](Field& self) { return Variant(self.modelName_); }},
      {u"QueryName", [](Field& self) { return Variant(self.queryName_); }},
      {u"FieldType", [](Field& self) { return describeType(self.type_); }},
      {u"Type", [](Field& self) { return describeType(self.type_); }},
      {u"Length", [](Field& self) { return Variant(self.length_); }},
      {u"Precision", [](Field& self) { return Variant(self.precision_); }},
      {u"Scale", [](Field& self) { return Variant(self.scale_); }},
      {u"IsNullable", [](Field& self) { return Variant(self.isNullable_); }},
      {u"IsDomainFixed", [](Field& self) { return Variant(self.domainFixed_); }},
      {u"IsRequired", [](Field& self) { return Variant(self.required_); }},
      {u"Required", [](Field& self) { return Variant(self.required_); }},
      {u"IsEditable", [](Field& self) { return Variant(self.editable_); }},
      {u"Editable", [](Field& self) { return Variant(self.editable_); }},
      {u"Domain",
       [](Field& self) {
         BString name;
         if (self.domain_) name = ask(*self.domain_, &IDomain::get_Name);
         return Variant(name.view());
       }},
  };
  if (sameName(view(property), u"DefaultValue")) return get_DefaultValue(value);
  return describe<Field>(*this, kProperties, property, value);
}

}  // namespace vorn
