// One column of a table: its name, type, size, constraints, domain and geometry definition.
#pragma once

#include <optional>
#include <string>

#include <vorn/schema.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "resources/texts.h"
#include "schema/fields/document_versions.h"
#include "schema/gp_value.h"

namespace vorn {

// An opaque object that is stored with a field from stream version 3 on. Field only loads and saves it.
struct IFieldAttachment : IUnknown {
  static constexpr Guid iid{"ABEC5727-2A92-410A-B300-71C90757B543"};
};

// Removes the double quotes around a name, if it has them.
constexpr std::u16string_view withoutQuotes(std::u16string_view name) noexcept {
  return name.size() >= 2 && name.front() == u'"' && name.back() == u'"' ? name.substr(1, name.size() - 2) : name;
}
// Gets the name that JSON uses for a field, which naming rules may change.
HRESULT jsonNameOf(BSTR name, BString& jsonName) noexcept;

class Field final : public Implements<Field, IFieldNative, Also<IField, IFieldEdit>, IFieldEdit, IModelInfo, Cloned,
                                      Streamed, Also<IPersist, IPersistStream>, IFieldImpl, XmlDocumented,
                                      GeoprocessingValue, IGPDescribe, EveryDocumentVersion, JsonDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Field, .name = u"Field", .xmlType = u"Field"};
  static constexpr const Guid& dataType = CLSID_FieldType;
  static constexpr uint32_t setTextError = text::FieldNotSetFromText;
  static const StreamForm<Field> streamForm;
  static const DocumentForm<Field> documentForm;
  HRESULT copyTo(Field& target);
  // From now on, the name and the type cannot change. A copy of the field can be changed.
  void fixNameAndType() noexcept { isFixed_ = true; }
  bool isEqual(Field& other) noexcept;
  std::u16string& valueText() noexcept { return name_; }

  std::u16string_view GetNameView() const noexcept override { return name_; }
  vornFieldType GetFieldType() const noexcept override { return type_; }

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_AliasName(BSTR* alias) noexcept override;
  HRESULT get_Type(vornFieldType* type) noexcept override { return answer(type, type_); }
  HRESULT get_Domain(IDomain** domain) noexcept override;
  HRESULT get_DefaultValue(VARIANT* value) noexcept override;
  HRESULT get_Length(int32_t* length) noexcept override { return answer(length, length_); }
  HRESULT get_Precision(int32_t* precision) noexcept override { return answer(precision, precision_); }
  HRESULT get_Scale(int32_t* scale) noexcept override { return answer(scale, scale_); }
  HRESULT get_IsNullable(VARIANT_BOOL* nullable) noexcept override { return answer(nullable, isNullable_); }
  HRESULT get_GeometryDef(IGeometryDef** definition) noexcept override;
  HRESULT get_VarType(int32_t* type) noexcept override;
  HRESULT get_DomainFixed(VARIANT_BOOL* fixed) noexcept override { return answer(fixed, domainFixed_); }
  HRESULT get_Required(VARIANT_BOOL* required) noexcept override { return answer(required, required_); }
  HRESULT get_Editable(VARIANT_BOOL* editable) noexcept override { return answer(editable, editable_); }
  HRESULT CheckValue(const VARIANT* value, VARIANT_BOOL* valid) noexcept override;
  HRESULT get_RasterDef(IRasterDef** definition) noexcept override { return answer(definition, rasterDef_); }

  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override;
  HRESULT Empty() noexcept override;
  HRESULT put_Name(BSTR name) noexcept override;
  HRESULT put_AliasName(BSTR alias) noexcept override;
  HRESULT putref_Domain(IDomain* domain) noexcept override { return set(domain_, domain); }
  HRESULT put_DefaultValue(const VARIANT* value) noexcept override;
  HRESULT put_Type(vornFieldType type) noexcept override;
  HRESULT put_Length(int32_t length) noexcept override { return set(length_, length); }
  HRESULT put_Precision(int32_t precision) noexcept override { return set(precision_, precision); }
  HRESULT put_Scale(int32_t scale) noexcept override { return set(scale_, scale); }
  HRESULT put_IsNullable(VARIANT_BOOL nullable) noexcept override;
  HRESULT putref_GeometryDef(IGeometryDef* definition) noexcept override;
  HRESULT put_DomainFixed(VARIANT_BOOL fixed) noexcept override;
  HRESULT put_Required(VARIANT_BOOL required) noexcept override { return set(required_, required == VARIANT_TRUE); }
  HRESULT put_Editable(VARIANT_BOOL editable) noexcept override;
  HRESULT putref_RasterDef(IRasterDef* definition) noexcept override;

  HRESULT get_ModelName(BSTR* name) noexcept override { return answer(name, modelName_.empty() ? name_ : modelName_); }
  HRESULT put_ModelName(BSTR name) noexcept override;

  HRESULT CopyTo(IUnknown* target) noexcept override;
  HRESULT IsEqualField(IField* other, VARIANT_BOOL* equal) noexcept override;
  HRESULT get_AliasNameSet(VARIANT_BOOL* set) noexcept override { return answer(set, aliasNameSet_); }
  HRESULT get_ModelNameSet(VARIANT_BOOL* set) noexcept override { return answer(set, modelNameSet_); }
  HRESULT get_HasDefaultValue(VARIANT_BOOL* has) noexcept override { return answer(has, hasDefaultValue_); }
  HRESULT put_IsNullableSet(VARIANT_BOOL value) noexcept override { return set(isNullableSet_, value == VARIANT_TRUE); }
  HRESULT put_EditableInternal(VARIANT_BOOL editable) noexcept override {
    return set(editable_, editable == VARIANT_TRUE);
  }
  HRESULT put_QueryName(BSTR name) noexcept override;
  HRESULT get_QueryName(BSTR* name) noexcept override { return answer(name, queryName()); }
  HRESULT put_DBMSType(int32_t type) noexcept override;
  HRESULT get_DBMSType(int32_t* type) noexcept override;
  HRESULT ClearDBMSType() noexcept override;
  HRESULT put_IsAutoIncrementing(VARIANT_BOOL incrementing) noexcept override;
  HRESULT get_IsAutoIncrementing(VARIANT_BOOL* incrementing) noexcept override {
    return answer(incrementing, isAutoIncrementing_);
  }

  HRESULT Describe(BSTR property, VARIANT* value) noexcept override;

 private:
  HRESULT requireChangeable() const noexcept;
  HRESULT setIdentity(int32_t length) noexcept;
  const std::u16string& queryName() const noexcept { return queryName_.empty() ? name_ : queryName_; }
  bool writesDefaultValue() const noexcept { return hasDefaultValue_ && defaultValue_.vt != VT_NULL; }
  HRESULT writeDefaultValue(const DocumentPlace& place, const ElementName& name) const noexcept;
  HRESULT readDefaultValue(const DocumentPlace& place, const ElementName& name) noexcept;
  void fitJsonValue(Variant& value) const;
  HRESULT readDomain(const DocumentPlace& place, const ElementName& name);

  std::u16string name_, aliasName_, modelName_;
  std::u16string queryName_;  // empty if it is the same as the name
  Variant defaultValue_ = Variant::null();
  Ref<IDomain> domain_;
  Ref<IGeometryDef> geometryDef_;
  Ref<IRasterDef> rasterDef_;
  Ref<IFieldAttachment> attachment_;
  vornFieldType type_ = vornFieldTypeInteger;
  int32_t length_ = 0, precision_ = 0, scale_ = 0;
  std::optional<int32_t> dbmsType_;  // the database's own code for the column type
  bool hasDefaultValue_ = false;
  bool isNullable_ = true, isNullableSet_ = false;
  bool aliasNameSet_ = false, modelNameSet_ = false;
  bool domainFixed_ = false, required_ = false, editable_ = true, isAutoIncrementing_ = false;
  bool attachmentFlag_ = true;
  bool isFixed_ = false;
};

}  // namespace vorn
