/*
 * Keeps the domains that subtypes give to fields, split over two tables that a rule's ID joins:
 * one has the class, the other the subtype, field and domain. Adding and deleting each take two
 * statements, whose order matters because the second relies on what the first has done.
 */
#include "storage/schema/attribute_rules.h"

#include <vorn/validation.h>

#include "storage/schema/schema.h"

namespace vorn::storage {

SubtypeDomains loadSubtypeDomains(Connection& connection, const TableSchema& table) {
  SubtypeDomains domains;
  Statement rules = connection.prepare(
      "SELECT Subtype, FieldName, DomainName FROM vorn_ValidationRules JOIN vorn_AttributeRules ON RuleID = ID "
      "WHERE ClassID = ? ORDER BY ID",
      table.id);
  // Rows come by ascending ID and try_emplace keeps an existing entry, so the oldest rule wins.
  // Rules for fields that the table lacks are skipped.
  while (rules.step())
    if (const int field = table.find(rules.text(1)); field >= 0)
      domains.try_emplace({static_cast<int32_t>(rules.integer(0)), field}, rules.text(2));
  return domains;
}

void deleteAttributeRules(Connection& connection, int32_t classId, std::optional<int32_t> subtype,
                          std::u16string_view field) {
  // Without a subtype, the first parameter is 1 and the OR holds for all rows. An empty field
  // becomes NULL, so FieldName is compared with itself.
  connection.run(
      "DELETE FROM vorn_ValidationRules WHERE ClassID = ? AND ID IN (SELECT RuleID FROM vorn_AttributeRules "
      "WHERE (? OR Subtype = ?) AND FieldName = coalesce(nullif(?, ''), FieldName) COLLATE ICUFOLDCASE)",
      classId, int32_t{!subtype}, subtype.value_or(0), field);
  // Finds its rows by their missing partners, so it must run second.
  connection.run("DELETE FROM vorn_AttributeRules WHERE RuleID NOT IN (SELECT ID FROM vorn_ValidationRules)");
}

void addAttributeRule(Connection& connection, int32_t classId, int32_t subtype, std::u16string_view field,
                      std::u16string_view domain) {
  connection.run("INSERT INTO vorn_ValidationRules (RuleType, ClassID, RuleCategory) VALUES (?, ?, -1)",
                 int32_t{vornRTAttribute}, classId);
  // last_insert_rowid() links this row to the one above, so no other insert may come between.
  connection.run(
      "INSERT INTO vorn_AttributeRules (RuleID, Subtype, FieldName, DomainName) VALUES (last_insert_rowid(), ?, ?, ?)",
      subtype, field, domain);
}

bool hasOtherAttributeRule(Connection& connection, int32_t classId, std::u16string_view field,
                           std::u16string_view domain) {
  return connection
      .prepare(
          "SELECT 1 FROM vorn_ValidationRules JOIN vorn_AttributeRules ON RuleID = ID "
          "WHERE ClassID = ? AND FieldName = ? COLLATE ICUFOLDCASE AND DomainName <> ?",
          classId, field, domain)
      .step();
}

}  // namespace vorn::storage
