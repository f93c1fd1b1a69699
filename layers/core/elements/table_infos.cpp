#include "core/elements/table_infos.h"

#include <vorn/collections.h>

#include "core/elements/value_object.h"
#include "core/schema/field_lookup.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

Ref<IFieldInfo> infoOf(IField& field) {
  const auto info = createOrThrow<IFieldInfo>(CLSID_FieldInfo);
  const BString name = ask(field, &IField::get_Name);
  check(info->put_Name(name));
  check(info->put_AliasName(ask(field, &IField::get_AliasName)));
  if (const auto model = query<IModelInfo>(&field)) check(info->put_ModelName(ask(*model, &IModelInfo::get_ModelName)));
  if (const auto domain = ask(field, &IField::get_Domain))
    check(info->put_DomainName(ask(*domain, &IDomain::get_Name)));
  check(info->put_Type(ask(field, &IField::get_Type)));
  const Variant value = ask(field, &IField::get_DefaultValue);
  if (value.vt != VT_NULL) check(info->put_DefaultValue(&value));
  check(info->put_Required(ask(field, &IField::get_Required)));
  check(info->put_Editable(ask(field, &IField::get_Editable)));
  check(info->put_DomainFixed(ask(field, &IField::get_DomainFixed)));
  check(info->put_IsNullable(ask(field, &IField::get_IsNullable)));
  return info;
}

Ref<IArray> infosOf(IFields* fields) {
  const auto infos = createOrThrow<IArray>(CLSID_Array);
  for (int32_t i = 0, count = fields ? ask(*fields, &IFields::get_FieldCount) : 0; i < count; ++i)
    check(infos->Add(infoOf(*fieldAt(*fields, i)).get()));
  return infos;
}

// Returns null if the element describes no table, or is in the given form.
Ref<IDataElement> copyForConversion(IDataElement& element, bool isInfo) {
  const auto table = query<IDETableInfo>(&element);
  if (!table || (ask(*table, &IDETableInfo::get_IsInfo) != 0) == isInfo) return nullptr;
  return query<IDataElement>(deepCopy(&element));
}

}  // namespace

HRESULT MerivalUtil::DataElementInfoFromDataElement(IDataElement* element, IDataElement** info) noexcept {
  if (!element) return E_POINTER;
  return produce(info, [&] {
    const auto copy = copyForConversion(*element, true);
    if (!copy) return Ref<IDataElement>(element);
    const auto table = queryOrThrow<IDETable>(copy);
    const auto form = queryOrThrow<IDETableInfo>(copy);
    check(form->putref_FieldInfos(infosOf(ask(*table, &IDETable::get_Fields).get()).get()));
    check(form->put_IsInfo(VARIANT_TRUE));
    check(table->putref_Fields(nullptr));
    return copy;
  });
}

HRESULT MerivalUtil::DataElementFromDataElementInfo(IDataElement* info, ITable* table,
                                                    IDataElement** element) noexcept {
  if (!info || !table) return E_POINTER;
  return produce(element, [&] {
    const auto copy = copyForConversion(*info, false);
    if (!copy) return Ref<IDataElement>(info);
    const auto described = queryOrThrow<IDETable>(copy);
    const auto form = queryOrThrow<IDETableInfo>(copy);
    check(described->putref_Fields(deepCopyOf(ask(*table, &IClass::get_Fields)).get()));
    check(described->put_HasOID(ask(*table, &IClass::get_HasOID)));
    check(described->put_OIDFieldName(ask(*table, &IClass::get_OIDFieldName)));
    check(form->putref_FieldInfos(nullptr));
    check(form->put_IsInfo(VARIANT_FALSE));
    return copy;
  });
}

}  // namespace vorn
