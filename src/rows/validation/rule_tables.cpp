/*
 * Loads, stores and deletes a class's attribute rules in two system tables that share the rule's
 * ID: one holds the class ID, type, category and help string, the other the subtype, field and
 * domain. Loading goes either through the workspace's schema caches or through an SQL join, and
 * both paths build the rules with storedRule and add them to a RuleSet. Writing runs inside a
 * TransactedChange, because a rule is complete only with its row in both tables, and notifies the
 * cache of a table after each change to it. The functions that write leave the RuleSet in memory
 * alone.
 */
#include "rows/validation/rule_tables.h"

#include <string>

#include <vorn/system_tables.h>

#include "core/errors.h"
#include "core/workspace/schema_readers.h"
#include "core/workspace/transacted_change.h"
#include "framework/text/utf8.h"

namespace vorn::validation {
namespace {

struct RuleTable {
  const char16_t* constant;
  // The column that holds the rule's ID, by which deleteRowsOfRule finds the row in either table.
  const char16_t* idColumn;
  vornSchemaCacheType cache;
};
constexpr RuleTable kValidationRules{c_tnValidationRules, c_fnValidationRulesID, vornSCValidationRules};
constexpr RuleTable kAttributeRules{c_tnAttributeRules, c_fnAttributeRulesRuleID, vornSCAttributeRules};

BString sqlNameOf(const ValidatedClass& owner, const RuleTable& table) {
  return schema_readers::systemTableName(*owner.workspaceAs<IWorkspaceTableNaming>(), table.constant);
}

BString qualifiedColumn(const ValidatedClass& owner, BSTR table, const char16_t* column) {
  BString name;
  check(owner.workspaceAs<ISQLSyntax>()->QualifyColumnName(table, BString(column), name.out()));
  return name;
}

std::u16string columnEquals(const BString& column, int32_t value) {
  return column.str() + u" = " + toUtf16(std::to_string(value));
}

// Returns null if the workspace has no schema caches or the cache does not offer I, which makes
// loadCachedRules give up.
template <class I>
Ref<I> findCache(const ValidatedClass& owner, const RuleTable& table) {
  Ref<ISchemaCacheImpl> cache;
  if (const auto caches = query<IWorkspaceSchemaCacheImpl>(owner.workspace))
    check(caches->GetSchemaCache(table.cache, cache.out()));
  return query<I>(cache);
}

void notifyCache(const ValidatedClass& owner, const RuleTable& table) {
  if (const auto caches = query<IWorkspaceSchemaCacheImpl>(owner.workspace)) check(caches->NotifyChanged(table.cache));
}

// The columns of queryRuleRows. The cached rows have the first three.
enum RuleColumn : size_t { kId, kHelpString, kCategory, kSubtype, kFieldName, kDomainName };

// Subtype, field and domain come as arguments because a cached row lacks them; from the row only
// the three columns common to both paths are read.
Ref<IAttributeRule> storedRule(const schema_readers::SchemaRow& row, int32_t subtype, BSTR field, BSTR domain) {
  auto rule = newAttributeRule(subtype, field, domain);
  check(rule->put_ID(row.number(kId)));
  check(rule->put_HelpString(row.text(kHelpString)));
  check(rule->put_Category(row.number(kCategory)));
  return rule;
}

std::vector<schema_readers::SchemaRow> queryRuleRows(const ValidatedClass& owner) {
  const BString attributes = sqlNameOf(owner, kAttributeRules), rules = sqlNameOf(owner, kValidationRules);
  // The order must match RuleColumn, whose values index the columns of a row.
  const BString columns[] = {qualifiedColumn(owner, attributes, c_fnAttributeRulesRuleID),
                             qualifiedColumn(owner, rules, c_fnValidationRulesHelpString),
                             qualifiedColumn(owner, rules, c_fnValidationRulesRuleCategory),
                             qualifiedColumn(owner, attributes, c_fnAttributeRulesSubtype),
                             qualifiedColumn(owner, attributes, c_fnAttributeRulesFieldName),
                             qualifiedColumn(owner, attributes, c_fnAttributeRulesDomainName)};
  // Joins the two tables on the rule's ID and keeps the rows of this class. A rule of the class
  // without a row in the attribute table drops out.
  const std::u16string where = qualifiedColumn(owner, rules, c_fnValidationRulesID).str() + u" = " +
                               columns[kId].str() + u" AND " +
                               columnEquals(qualifiedColumn(owner, rules, c_fnValidationRulesClassID), owner.id);
  return schema_readers::queryRows(*owner.workspaceAs<IWorkspaceOpen>(), attributes.str() + u", " + rules.str(),
                                   columns, where, schema_readers::MissingTable::Throws);
}

struct ColumnValue {
  const char16_t* column;
  Variant value;
};

// Returns the new row's ObjectID.
Variant insertRuleRow(const ValidatedClass& owner, const RuleTable& into, std::initializer_list<ColumnValue> values) {
  Ref<ITable> table;
  Ref<ICursor> cursor;
  check(owner.workspaceAs<IWorkspaceOpen>()->OpenTable(sqlNameOf(owner, into), table.out()));
  check(table->Insert(VARIANT_FALSE, cursor.out()));
  const auto buffer = ask(*table, &ITable::CreateRowBuffer);
  for (const auto& [column, value] : values) {
    int32_t index = -1;
    check(cursor->FindField(BString(column), &index));
    check(buffer->put_Value(index, &value));
  }
  Variant oid;
  check(cursor->InsertRow(buffer.get(), oid.out()));
  notifyCache(owner, into);
  return oid;
}

// Deletes from both tables and has to run inside the caller's TransactedChange, or a failure
// between the two statements would leave half a rule.
void deleteRowsOfRule(const ValidatedClass& owner, int32_t id) {
  for (const RuleTable& table : {kValidationRules, kAttributeRules}) {
    const BString name = sqlNameOf(owner, table);
    const std::u16string condition = columnEquals(qualifiedColumn(owner, name, table.idColumn), id);
    check(owner.workspace->ExecuteSQL(BString(u"DELETE FROM " + name.str() + u" WHERE " + condition)));
    notifyCache(owner, table);
  }
}

}  // namespace

void loadRulesBySql(const ValidatedClass& owner, RuleSet& rules) {
  for (const auto& row : queryRuleRows(owner))
    rules.add(*storedRule(row, row.number(kSubtype), row.text(kFieldName), row.text(kDomainName)));
}

bool loadCachedRules(const ValidatedClass& owner, RuleSet& rules) {
  const auto allRules = findCache<IValidationRulesSchemaCacheImpl>(owner, kValidationRules);
  const auto attributeRules = findCache<IAttributeRulesSchemaCacheImpl>(owner, kAttributeRules);
  // False is returned before anything has been added, so the caller can still fill the same
  // RuleSet in another way.
  if (!allRules || !attributeRules) return false;
  Ref<ISchemaCacheCursorImpl> cursor;
  check(allRules->GetCursorByClassID(owner.id, cursor.out()));
  const BString columns[] = {BString(c_fnValidationRulesID), BString(c_fnValidationRulesHelpString),
                             BString(c_fnValidationRulesRuleCategory)};
  for (const auto& row : schema_readers::cachedRows(*cursor, columns)) {
    int32_t subtype = 0;
    BString field, domain;
    // A rule for which the second cache has no entry is skipped, as the join in queryRuleRows
    // would do.
    if (fetched(attributeRules->GetAttributeRule(row.number(kId), &subtype, field.out(), domain.out())))
      rules.add(*storedRule(row, subtype, field, domain));
  }
  return true;
}

void storeRuleRows(const ValidatedClass& owner, IAttributeRule& rule) {
  const RulePlace place = placeOf(rule);
  // The order of the steps matters: the old rows go first, then the validation row is inserted,
  // because its ObjectID becomes the rule ID in the attribute row.
  TransactedChange change(owner.workspace);
  BString subtypeName;  // an unknown code gives S_FALSE, and is accepted
  check(owner.tableAs<IClassSubtypes>()->get_SubtypeName(place.subtype, subtypeName.out()));

  // The rule that is replaced is looked up in the tables, because the rules in memory may be out of date.
  for (const auto& row : queryRuleRows(owner))
    if (row.number(kSubtype) == place.subtype && FoldCaseEqual()(view(row.text(kFieldName)), place.field))
      deleteRowsOfRule(owner, row.number(kId));

  const Variant id = insertRuleRow(owner, kValidationRules,
                                   {{c_fnValidationRulesClassID, owner.id},
                                    {c_fnValidationRulesRuleType, ask(rule, &IRule::get_Type)},
                                    {c_fnValidationRulesRuleCategory, ask(rule, &IRule::get_Category)},
                                    {c_fnValidationRulesHelpString, ask(rule, &IRule::get_HelpString).str()}});
  // id.lVal may be read only for VT_I4. The throw comes before the commit, with the attribute row
  // not yet written.
  if (id.vt != VT_I4) throw Failure(error::ValueTooWide, c_tnValidationRules);
  insertRuleRow(owner, kAttributeRules,
                {{c_fnAttributeRulesRuleID, id},
                 {c_fnAttributeRulesFieldName, place.field},
                 {c_fnAttributeRulesSubtype, place.subtype},
                 {c_fnAttributeRulesDomainName, ask(rule, &IAttributeRule::get_DomainName).str()}});
  change.commit();
  // Set after the commit, so that a rule whose storing failed does not carry the ID of a row that
  // was not kept.
  static_cast<void>(rule.put_ID(id.lVal));  // the rule is stored, even if this fails
}

void deleteRuleRows(const ValidatedClass& owner, std::span<const int32_t> ids) {
  // One change covers all the IDs, so they are deleted together or not at all; an empty list runs
  // no DELETE.
  TransactedChange change(owner.workspace);
  for (const int32_t id : ids) deleteRowsOfRule(owner, id);
  change.commit();
}

}  // namespace vorn::validation
