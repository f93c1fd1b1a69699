// Formats a query filter as SQL for logs and diagnostics. Values that cannot be read are left out.
#include <fmt/format.h>

#include "framework/text/utf8.h"
#include "query/filters/query_filter.h"

namespace vorn {
namespace {

std::u16string number(int64_t value) { return toUtf16(fmt::to_string(value)); }

template <class I>
BString stringOrEmpty(I* object, HRESULT (I::*getter)(BSTR*) noexcept) noexcept {
  BString text;
  static_cast<void>((object->*getter)(text.out()));
  return text;
}

}  // namespace

std::u16string QueryFilter::GetDisplayText(std::u16string_view tables, std::u16string_view subFields,
                                           std::u16string_view whereClause) noexcept {
  std::u16string text;
  static_cast<void>(guard([&] {
    if (!tables.empty()) appendSearch(text, tables, subFields, whereClause);
    if (fidSet_) appendFIDSet(text);
    if (filterDefs_) appendFilterDefs(text);
  }));
  return text;
}

void QueryFilter::appendSearch(std::u16string& text, std::u16string_view tables, std::u16string_view subFields,
                               std::u16string_view whereClause) const {
  text += u"SQL: SELECT ";
  if (!prefixClause_.empty()) text.append(prefixClause_) += u' ';
  text += subFields_ == u"*" && !subFields.empty() ? subFields : subFields_;
  text.append(u" FROM ") += tables;
  if (!whereClause.empty() && !whereClause_.empty())
    text.append(u" WHERE (").append(whereClause).append(u") AND (").append(whereClause_) += u')';
  else if (!whereClause.empty() || !whereClause_.empty())
    text.append(u" WHERE ").append(whereClause).append(whereClause_);
  if (!postfixClause_.empty()) text.append(u" ").append(postfixClause_);
  if (limit_ >= 0) text.append(u" LIMIT ").append(number(limit_));
  if (offset_ > 1) text.append(u" OFFSET ").append(number(offset_));
}

void QueryFilter::appendFIDSet(std::u16string& text) const {
  constexpr int64_t kMostShown = 100;
  text += u"\nFID Set: ";
  int64_t count = 0;
  static_cast<void>(fidSet_->Count(&count));
  if (count >= kMostShown) {
    text.append(number(count)) += u" rows";
    return;
  }
  Ref<IEnumIDs> ids;
  static_cast<void>(guard([&] {
    check(fidSet_->get_IDs(ids.out()));
    for (int64_t id = 0; ids && fetched(ids->Next(&id));) text.append(number(id)) += u',';
  }));
  text.pop_back();
}

void QueryFilter::appendFilterDefs(std::u16string& text) const {
  int32_t count = 0;
  static_cast<void>(filterDefs_->get_Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IFilterDef> definition;
    static_cast<void>(filterDefs_->get_Element(i, definition.out()));
    if (const auto xml = query<IXMLFilterDef>(definition))
      text.append(u"\nXPath field: ")
          .append(stringOrEmpty(xml.get(), &IXMLFilterDef::get_FieldName).view())
          .append(u" expression: ")
          .append(stringOrEmpty(xml.get(), &IXMLFilterDef::get_Expression).view());
    else if (query<IRecursiveCTEFilterDef>(definition))
      text += u"\nRecursive Common Table Expression Filter";
    else
      text += u"\nUnknown filter definition";
  }
}

// A definition with a prefix or postfix clause is shown as a subquery that the filter selects from.
std::u16string QueryFilter::GetQueryDefDisplayText(IQueryDefinition* definition) noexcept {
  if (!definition) return GetDisplayText({}, {}, {});
  const BString tables = stringOrEmpty(definition, &IQueryDefinition::get_Tables);
  const BString subFields = stringOrEmpty(definition, &IQueryDefinition::get_SubFields);
  const BString whereClause = stringOrEmpty(definition, &IQueryDefinition::get_WhereClause);
  const auto clauses = query<IQueryDefinition2>(definition);
  const BString prefix = clauses ? stringOrEmpty(clauses.get(), &IQueryDefinition2::get_PrefixClause) : BString();
  const BString postfix = clauses ? stringOrEmpty(clauses.get(), &IQueryDefinition2::get_PostfixClause) : BString();
  if (prefix.empty() && postfix.empty()) return GetDisplayText(tables.view(), subFields.view(), whereClause.view());

  std::u16string select;
  static_cast<void>(guard([&] {
    select += u"(SELECT ";
    if (!prefix.empty()) select.append(prefix.view()) += u' ';
    select.append(subFields.view()).append(u" FROM ").append(tables.view());
    if (!whereClause.empty()) select.append(u" WHERE ").append(whereClause.view());
    if (!postfix.empty()) select.append(u" ").append(postfix.view());
    select += u')';
  }));
  return GetDisplayText(select, {}, {});
}

}  // namespace vorn
