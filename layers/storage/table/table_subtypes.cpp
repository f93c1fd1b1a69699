// Subtypes: a code in one of the fields decides which defaults and domains the others have.
//
// A domain that belongs to a subtype is kept as an attribute rule, since validators write those too.
#include "platform/values/variant.h"
#include "storage/schema/fields.h"
#include "storage/sqlite/values.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

constexpr int32_t kAttributeRule = 1;

void deleteRules(Connection& connection, int32_t table, int32_t subtype, std::u16string_view field) {
  connection.run(
      "DELETE FROM vorn_ValidationRules WHERE ClassID = ? AND ID IN "
      "(SELECT RuleID FROM vorn_AttributeRules WHERE Subtype = ? AND FieldName = coalesce(nullif(?, ''), FieldName))",
      table, subtype, field);
  connection.run("DELETE FROM vorn_AttributeRules WHERE RuleID NOT IN (SELECT ID FROM vorn_ValidationRules)");
}

}  // namespace

HRESULT Table::changeSubtypes(const std::function<void()>& action) noexcept {
  return attempt<IClassSubtypes>([&] {
    changeSchema([&] {
      if (schema_->id < 0) throw Failure(error::ClassNotRegistered, schema_->name);
      action();
      touchTable(connection(), *schema_);
    });
    refresh();
    fire(&IObjectClassSchemaEvents::OnSchemaChanged);
  });
}

int Table::requireField(std::u16string_view name) const {
  const int field = schema_->find(name);
  if (field < 0) throw Failure(error::FieldNotFound, std::u16string(name));
  return field;
}

// --- The subtypes ------------------------------------------------------------------------------------

HRESULT Table::put_SubtypeFieldName(BSTR name) noexcept {
  return changeSubtypes([&] {
    if (view(name).empty()) {
      if (!schema_->subtypes.empty()) throw Failure(error::FieldError, u"The table still has subtypes.");
      return connection().run("UPDATE vorn_ObjectClasses SET SubtypeField = NULL WHERE ID = ?", schema_->id);
    }
    const FieldSchema& field = schema_->fields[requireField(view(name))];
    if (field.type != vornFieldTypeSmallInteger && field.type != vornFieldTypeInteger)
      throw Failure(error::SubtypeCodeNotInteger, field.name);
    connection().run("UPDATE vorn_ObjectClasses SET SubtypeField = ? WHERE ID = ?", field.name, schema_->id);
  });
}

HRESULT Table::put_DefaultSubtypeCode(int32_t code) noexcept {
  return changeSubtypes(
      [&] { connection().run("UPDATE vorn_ObjectClasses SET DefaultSubtype = ? WHERE ID = ?", code, schema_->id); });
}

HRESULT Table::AddSubtype(int32_t code, BSTR name) noexcept {
  return changeSubtypes([&] {
    if (schema_->subtype < 0) throw Failure(error::FieldNotFound, u"The table has no subtype field.");
    connection().run(
        "INSERT INTO vorn_Subtypes (ClassID, SubtypeCode, SubtypeName) VALUES (?, ?, ?) "
        "ON CONFLICT DO UPDATE SET SubtypeName = excluded.SubtypeName",
        schema_->id, code, view(name));
  });
}

HRESULT Table::DeleteSubtype(int32_t code) noexcept {
  return changeSubtypes([&] {
    connection().run("DELETE FROM vorn_Subtypes WHERE ClassID = ? AND SubtypeCode = ?", schema_->id, code);
    if (!connection().changedRows()) throw Failure(E_INVALIDARG, u"The table has no such subtype.");
    connection().run("DELETE FROM vorn_DefaultValues WHERE ClassID = ? AND Subtype = ?", schema_->id, code);
    deleteRules(connection(), schema_->id, code, {});
  });
}

// A table without subtypes has one for all of its rows.
HRESULT Table::get_SubtypeName(int32_t code, BSTR* name) noexcept {
  if (!name) return E_POINTER;
  *name = nullptr;
  if (schema_->subtype < 0 && code == 0) return answer(name, schema_->name);
  const auto found = std::ranges::find(schema_->subtypes, code, &Subtype::code);
  return found == schema_->subtypes.end() ? S_FALSE : answer(name, found->name);
}

HRESULT Table::get_Subtypes(IUnknown** subtypes) noexcept {
  if (!subtypes) return E_POINTER;
  *subtypes = nullptr;
  Ref<IEnumSubtypeImpl> list;
  RETURN_IF_FAILED(create(CLSID_SubtypeEnumImpl, list));
  if (schema_->subtype < 0) RETURN_IF_FAILED(list->Add(0, BString(schema_->name)));
  for (const Subtype& subtype : schema_->subtypes) RETURN_IF_FAILED(list->Add(subtype.code, BString(subtype.name)));
  return answer(subtypes, query<IEnumSubtype>(list));
}

// --- What they say about fields ------------------------------------------------------------------------

HRESULT Table::get_DefaultValue(int32_t code, BSTR fieldName, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  VariantInit(value);
  if (schema_->subtypeDefaults.empty()) return S_FALSE;
  const int field = schema_->find(view(fieldName));
  for (const SubtypeDefault& known : schema_->subtypeDefaults)
    if (known.subtype == code && known.field == field) return answer(value, known.value);
  return S_FALSE;
}

HRESULT Table::put_DefaultValue(int32_t code, BSTR fieldName, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  return changeSubtypes([&] {
    const FieldSchema& field = schema_->fields[requireField(view(fieldName))];
    connection().run("DELETE FROM vorn_DefaultValues WHERE ClassID = ? AND Subtype = ? AND FieldName = ?", schema_->id,
                     code, field.name);
    const Variant converted = inFieldType(*value, field);
    if (converted.isNull()) return;
    Statement insert = connection().prepare(
        "INSERT INTO vorn_DefaultValues (ClassID, Subtype, FieldName, DefaultString, DefaultNumber) "
        "VALUES (?, ?, ?, ?, ?)",
        schema_->id, code, field.name);
    std::string memory;
    bindValue(insert, isNumber(converted) ? 5 : 4, field.type, converted, memory);
    insert.run();
  });
}

HRESULT Table::get_Domain(int32_t code, BSTR fieldName, IDomain** domain) noexcept {
  if (!domain) return E_POINTER;
  *domain = nullptr;
  return attempt<IClassSubtypes>([&]() -> HRESULT {
    const int field = requireField(view(fieldName));
    std::u16string name = schema_->fields[field].domain;
    if (schema_->id >= 0) {
      Statement rule = connection().prepare(
          "SELECT DomainName FROM vorn_ValidationRules JOIN vorn_AttributeRules ON RuleID = ID "
          "WHERE ClassID = ? AND Subtype = ? AND FieldName = ?",
          schema_->id, code, schema_->fields[field].name);
      if (rule.step()) name = rule.text(0);
    }
    if (name.empty()) return S_FALSE;
    const auto found = workspace_->domains().find(name);
    return found ? answer(domain, found) : refuse<IClassSubtypes>(error::DefaultDomainNotFound, name);
  });
}

HRESULT Table::putref_Domain(int32_t code, BSTR fieldName, IDomain* domain) noexcept {
  return changeSubtypes([&] {
    const FieldSchema& field = schema_->fields[requireField(view(fieldName))];
    deleteRules(connection(), schema_->id, code, field.name);
    if (!domain) return;
    BString name;
    check(domain->get_Name(name.out()));
    if (!workspace_->domains().find(name.view())) throw Failure(error::DatasetNotFound, name.str());
    connection().run("INSERT INTO vorn_ValidationRules (RuleType, ClassID, RuleCategory) VALUES (?, ?, -1)",
                     kAttributeRule, schema_->id);
    connection().run(
        "INSERT INTO vorn_AttributeRules (RuleID, Subtype, FieldName, DomainName) "
        "VALUES (last_insert_rowid(), ?, ?, ?)",
        code, field.name, name.view());
  });
}

}  // namespace vorn::storage
