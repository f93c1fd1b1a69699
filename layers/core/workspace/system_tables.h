// The names by which the library opens a workspace's system tables and their fields. The tables may have other
// names in SQL: see storage/schema/schema_tables.h.
#pragma once

namespace vorn {

// One row for each validation rule of any kind.
inline constexpr char16_t c_tnValidationRules[] = u"GDB_ValidationRules";
inline constexpr char16_t c_fnValidationRulesID[] = u"ID";
inline constexpr char16_t c_fnValidationRulesRuleType[] = u"RuleType";
inline constexpr char16_t c_fnValidationRulesClassID[] = u"ClassID";
inline constexpr char16_t c_fnValidationRulesRuleCategory[] = u"RuleCategory";
inline constexpr char16_t c_fnValidationRulesHelpString[] = u"HelpString";

// The additional properties of attribute rules.
inline constexpr char16_t c_tnAttributeRules[] = u"GDB_AttributeRules";
inline constexpr char16_t c_fnAttributeRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnAttributeRulesSubtype[] = u"Subtype";
inline constexpr char16_t c_fnAttributeRulesFieldName[] = u"FieldName";
inline constexpr char16_t c_fnAttributeRulesDomainName[] = u"DomainName";

// An optional field of any table, which holds the validation status of each row.
inline constexpr char16_t c_fnValidationStatus[] = u"ValidationStatus";

}  // namespace vorn
