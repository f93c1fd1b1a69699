#include "storage/table/table_subtypes.h"

#include <algorithm>
#include <optional>

#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "storage/schema/fields.h"
#include "storage/sqlite/values.h"
#include "storage/table/table.h"

namespace vorn::storage {

template <class Action>
HRESULT TableSubtypes::changeSubtypes(const Action& action) noexcept {
  return attempt<IClassSubtypes>([&] {
    table().changeSchema(ClassChange::Settings, [&] {
      if (schema()->id < 0) throw Failure(error::ClassNotRegistered, schema()->name);
      action();
      touchTable(connection(), *schema());
    });
    table().notifySchemaChanged();
  });
}

HRESULT TableSubtypes::get_HasSubtype(VARIANT_BOOL* has) noexcept {
  return answerLatest(has, [](const TableSchema& table) { return table.subtype >= 0; });
}
HRESULT TableSubtypes::get_DefaultSubtypeCode(int32_t* code) noexcept {
  return answerLatest(code, &TableSchema::defaultSubtype);
}
HRESULT TableSubtypes::get_SubtypeFieldIndex(int32_t* index) noexcept {
  return answerLatest(index, &TableSchema::subtype);
}
HRESULT TableSubtypes::get_SubtypeFieldName(BSTR* name) noexcept {
  return answerLatest(name, [](const TableSchema& table) { return table.nameOf(table.subtype); });
}

HRESULT TableSubtypes::put_SubtypeFieldName(BSTR name) noexcept {
  return changeSubtypes([&] {
    if (view(name).empty()) {
      if (!schema()->subtypes.empty()) throw Failure(error::FieldError, u"The table still has subtypes.");
      return connection().run("UPDATE vorn_ObjectClasses SET SubtypeField = NULL WHERE ID = ?", schema()->id);
    }
    const FieldSchema& field = schema()->fields[table().requireField(view(name))];
    if (field.type != vornFieldTypeSmallInteger && field.type != vornFieldTypeInteger)
      throw Failure(error::SubtypeCodeNotInteger, field.name);
    connection().run("UPDATE vorn_ObjectClasses SET SubtypeField = ? WHERE ID = ?", field.name, schema()->id);
  });
}

HRESULT TableSubtypes::put_DefaultSubtypeCode(int32_t code) noexcept {
  return changeSubtypes(
      [&] { connection().run("UPDATE vorn_ObjectClasses SET DefaultSubtype = ? WHERE ID = ?", code, schema()->id); });
}

HRESULT TableSubtypes::AddSubtype(int32_t code, BSTR name) noexcept {
  return changeSubtypes([&] {
    if (schema()->subtype < 0) throw Failure(error::FieldNotFound, u"The table has no subtype field.");
    connection().run(
        "INSERT INTO vorn_Subtypes (ClassID, SubtypeCode, SubtypeName) VALUES (?, ?, ?) "
        "ON CONFLICT DO UPDATE SET SubtypeName = excluded.SubtypeName",
        schema()->id, code, view(name));
  });
}

HRESULT TableSubtypes::DeleteSubtype(int32_t code) noexcept {
  return changeSubtypes([&] {
    connection().run("DELETE FROM vorn_Subtypes WHERE ClassID = ? AND SubtypeCode = ?", schema()->id, code);
    if (!connection().changedRows()) throw Failure(E_INVALIDARG, u"The table has no such subtype.");
    connection().run("DELETE FROM vorn_DefaultValues WHERE ClassID = ? AND Subtype = ?", schema()->id, code);
    deleteAttributeRules(connection(), schema()->id, code, {});
  });
}

// A table without a subtype field reports one subtype, with code 0 and the table's name.
HRESULT TableSubtypes::get_SubtypeName(int32_t code, BSTR* name) noexcept {
  return answerLatest(name, [&](const TableSchema& table) -> std::optional<std::u16string> {
    if (table.subtype < 0 && code == 0) return table.name;
    const auto found = std::ranges::find(table.subtypes, code, &Subtype::code);
    return found == table.subtypes.end() ? std::nullopt : std::optional(found->name);
  });
}

HRESULT TableSubtypes::get_Subtypes(IUnknown** subtypes) noexcept {
  return answerLatest(subtypes, [](const TableSchema& table) {
    Ref<IEnumSubtypeImpl> list;
    check(create(CLSID_SubtypeEnumImpl, list));
    if (table.subtype < 0) check(list->Add(0, BString(table.name)));
    for (const Subtype& subtype : table.subtypes) check(list->Add(subtype.code, BString(subtype.name)));
    return query<IEnumSubtype>(list);
  });
}

HRESULT TableSubtypes::get_DefaultValue(int32_t code, BSTR fieldName, VARIANT* value) noexcept {
  return answerLatest(value, [&](const TableSchema& table) -> std::optional<Variant> {
    if (table.subtypeDefaults.empty()) return std::nullopt;
    const int field = table.find(view(fieldName));
    for (const SubtypeDefault& known : table.subtypeDefaults)
      if (known.subtype == code && known.field == field) return ownCopy(known.value);
    return std::nullopt;
  });
}

HRESULT TableSubtypes::put_DefaultValue(int32_t code, BSTR fieldName, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  return changeSubtypes([&] {
    const FieldSchema& field = schema()->fields[table().requireField(view(fieldName))];
    connection().run("DELETE FROM vorn_DefaultValues WHERE ClassID = ? AND Subtype = ? AND FieldName = ?", schema()->id,
                     code, field.name);
    const Variant converted = inFieldType(*value, field);
    if (converted.isNull()) return;
    Statement insert = connection().prepare(
        "INSERT INTO vorn_DefaultValues (ClassID, Subtype, FieldName, DefaultString, DefaultNumber) "
        "VALUES (?, ?, ?, ?, ?)",
        schema()->id, code, field.name);
    std::string memory;
    bindValue(insert, isNumber(converted) ? 5 : 4, field.type, converted, memory);
    insert.run();
  });
}

HRESULT TableSubtypes::get_Domain(int32_t code, BSTR fieldName, IDomain** domain) noexcept {
  return produce<IClassSubtypes>(domain, [&]() -> std::optional<Ref<IDomain>> {
    table().latestSchema();
    const std::pair key(code, table().requireField(view(fieldName)));
    // The mark is read first, so that a commit between the two reads is noticed by the next call.
    const auto mark = connection().history().readContentMark();
    if (!mark || mark != cache_.mark || schema() != cache_.schema)
      cache_ = {mark, schema(), loadSubtypeDomains(connection(), *schema())};
    const auto rule = cache_.rules.find(key);
    const std::u16string& name = rule == cache_.rules.end() ? schema()->fields[key.second].domain : rule->second;
    if (name.empty()) return std::nullopt;
    if (const auto known = cache_.domains.find(name); known != cache_.domains.end()) return known->second;
    const auto found = table().workspace().domains().find(name);
    if (!found) throw Failure(error::DefaultDomainNotFound, name);
    return cache_.domains.emplace(name, found).first->second;
  });
}

HRESULT TableSubtypes::putref_Domain(int32_t code, BSTR fieldName, IDomain* domain) noexcept {
  return changeSubtypes([&] {
    const FieldSchema& field = schema()->fields[table().requireField(view(fieldName))];
    deleteAttributeRules(connection(), schema()->id, code, field.name);
    if (!domain) return;
    const BString name = ask(*domain, &IDomain::get_Name);
    const auto stored = table().workspace().domains().find(name.view());
    if (!stored) throw Failure(error::DatasetNotFound, name.str());
    requireFittingDomain(*stored, field);
    addAttributeRule(connection(), schema()->id, code, field.name, name.view());
  });
}

}  // namespace vorn::storage
