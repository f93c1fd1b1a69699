#include "filters.h"

#include <strings.h>

#include <cctype>
#include <regex>

#include <vorn/collection_classes.h>
#include <vorn/id_sets.h>
#include <vorn/query.h>
#include <vorn/spatial_search.h>
#include <vorn/sql_check.h>

#include "shapes.h"

namespace postgres {
namespace {

bool isInName(unsigned char c) { return std::isalnum(c) || c == '_' || c == '$' || c >= 0x80; }

// Puts the names of fields into quotes if the server would read them otherwise: Height as height, and User as a
// function that returns the name of the client. In subqueries, only the names of such functions are quoted, because
// others may be those of another table.
std::string quoteFields(const std::string& clause, IFields& fields) {
  // To use a field of such a name, clients must quote it.
  static const std::regex syntax("and|or|not|in|is|null|like|between|case|when|then|else|end|as|from|order|by|asc|desc",
                                 std::regex::icase);
  // Without quotes, these are functions.
  static const std::regex function(
      "user|localtime|localtimestamp|(current|session|system)_user|current_(catalog|date|role|schema|time|timestamp)",
      std::regex::icase);
  static const std::regex plain("[a-z0-9_]+");  // needs no quotes
  std::string quoted;
  bool isType = false;          // after :: or AS
  int depth = 0, subquery = 0;  // the number of open parentheses, now and where the subquery began
  for (size_t at = 0, end = 0; at < clause.size(); at = end) {
    const char first = clause[at];
    end = at + 1;
    if (first == '\'' || first == '"') end = std::min(clause.find(first, end), clause.size() - 1) + 1;
    while (isInName(first) && isInName(clause[end])) ++end;
    // Strings like E'it\'s' and $$it's$$ would be taken for several.
    if (first == '\\' || first == '$') throw Failure{error::InvalidSql, "Write a quote in a string as two: 'it''s'."};
    std::string part = clause.substr(at, end - at);
    depth += (first == '(') - (first == ')');
    if (depth < subquery) subquery = 0;
    const auto is = [&](const char* word) { return strcasecmp(part.c_str(), word) == 0; };
    if (!subquery && is("select")) subquery = depth;
    const bool isFunction = std::regex_match(part, function);

    // A function, a table, or the type of a string, as in DATE '2024-05-31', is no field.
    const size_t next = std::min(clause.find_first_not_of(" \t\r\n", end), clause.size());
    const bool isOther = isType || clause[next] == '(' || clause[next] == '.' || clause[next] == '\'';
    const bool isWord = isInName(first) && !std::isdigit(static_cast<unsigned char>(first));
    int32_t index = -1;
    if (isWord && !isOther && (!subquery || isFunction) && !std::regex_match(part, syntax))
      check(fields.FindField(BString(utf16(part)), &index));
    if (index >= 0) {
      Ref<IField> field;
      BString name;
      check(fields.get_Field(index, field.out()));
      check(field->get_Name(name.out()));
      const std::string known = utf8(name.view());
      if (isFunction || !std::regex_match(known, plain)) part = quoteName(known);
    } else if (is("user") && !isOther) {
      part = quoteName("user");  // the field of a subquery's table
    }
    quoted += part;
    if (!std::isspace(static_cast<unsigned char>(first))) isType = first == ':' || is("as");
  }
  return quoted;
}

}  // namespace

Condition readFilter(IQueryFilter* filter, IFields& fields, const Ref<ISpatialReference>& stored) {
  Condition condition;
  if (!filter) return condition;
  BString clause, order;
  check(filter->get_WhereClause(clause.out()));
  const auto sql = make<ISQLCheck>(CLSID_SQLCheck);
  const auto requireValid = [](HRESULT checked) {
    if (succeeded(checked)) return;
    throw Failure{
        error::InvalidSql,
        "A clause has a comment, a semicolon, a UNION, an unsupported operator, or parentheses that do not match. "
        "Write <> for !=, and mod(a, b) for a % b."};
  };
  if (!clause.empty()) {
    requireValid(sql->CheckWhereClause(clause));
    condition.where += " AND (" + quoteFields(utf8(clause.view()), fields) + ")";
  }
  if (const auto more = query<IQueryFilterDefinition3>(filter)) {
    int32_t offset = -1, limit = -1, definitionCount = 0;
    BString prefix;
    Ref<IFilterDefs> definitions;
    check(more->get_PostfixClause(order.out()));
    requireValid(sql->CheckFragment(order));
    condition.order = " " + quoteFields(utf8(order.view()), fields);
    check(more->GetOffsetAndLimit(&offset, &limit));
    check(more->get_PrefixClause(prefix.out()));
    check(more->get_FilterDefs(definitions.out()));
    if (definitions) check(definitions->get_Count(&definitionCount));
    // The server must not limit the rows, because those outside a filter's area are left out later.
    static const std::regex limits("\\b(limit|offset|fetch|group)\\b", std::regex::icase);
    if (offset > 0 || limit >= 0 || !prefix.empty() || definitionCount || std::regex_search(condition.order, limits))
      throw Failure{error::NotSupported, "This back end supports only conditions, areas and ORDER BY."};
  }

  Ref<IFIDSet> ids;
  if (const auto restricted = query<IQueryFilterFIDSet>(filter)) check(restricted->get_FIDSet(ids.out()));
  if (ids) {
    Ref<IEnumIDs> each;
    std::vector<int64_t> list;
    check(ids->get_IDs(each.out()));
    for (int64_t id = 0; fetched(each->Next(&id));) list.push_back(id);
    condition.where += " AND objectid = ANY(" + place(condition.parameters, {arrayText(list)}) + "::bigint[])";
  }

  const auto spatial = query<ISpatialFilter>(filter);
  vornSpatialRelEnum relation = vornSpatialRelUndefined;
  Ref<IGeometry> area;
  check(filter->get_OutputSpatialReference(BString(u"shape"), condition.reference.out()));
  if (spatial) check(spatial->get_SpatialRel(&relation));
  if (spatial) check(spatial->get_Geometry(area.out()));
  if (!area || relation == vornSpatialRelUndefined) return condition;
  // The server finds the shapes whose bounds meet those of the area, and the library tests each of them.
  const auto test = make<IClassSpatialTest>(CLSID_SpatialTest);
  BString pattern;
  WKSEnvelope bounds;
  check(spatial->get_SpatialRelDescription(pattern.out()));
  check(test->InitForClass(area.get(), relation, pattern, stored.get(), condition.reference.get()));
  if (fetched(test->QuerySearchBounds(&bounds)))
    condition.where += " AND shape_box && " + place(condition.parameters, {boxText(bounds)}) + "::box";
  condition.area = test;
  return condition;
}

}  // namespace postgres
