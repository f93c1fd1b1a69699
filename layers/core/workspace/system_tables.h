// The names by which the library asks for the tables and fields in which a workspace keeps what it knows
// about its data. In SQL a workspace may call the tables otherwise: see storage/schema/schema_tables.h.
#pragma once

namespace vorn {

// One row for each rule of a class, of whatever kind.
inline constexpr char16_t c_tnValidationRules[] = u"GDB_ValidationRules";
inline constexpr char16_t c_fnValidationRulesID[] = u"ID";
inline constexpr char16_t c_fnValidationRulesRuleType[] = u"RuleType";
inline constexpr char16_t c_fnValidationRulesClassID[] = u"ClassID";
inline constexpr char16_t c_fnValidationRulesRuleCategory[] = u"RuleCategory";
inline constexpr char16_t c_fnValidationRulesHelpString[] = u"HelpString";

// What a rule about a field says beyond that.
inline constexpr char16_t c_tnAttributeRules[] = u"GDB_AttributeRules";
inline constexpr char16_t c_fnAttributeRulesRuleID[] = u"RuleID";
inline constexpr char16_t c_fnAttributeRulesSubtype[] = u"Subtype";
inline constexpr char16_t c_fnAttributeRulesFieldName[] = u"FieldName";
inline constexpr char16_t c_fnAttributeRulesDomainName[] = u"DomainName";

// A field that any table may have: how far its row has been validated.
inline constexpr char16_t c_fnValidationStatus[] = u"ValidationStatus";

}  // namespace vorn
