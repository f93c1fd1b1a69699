/*
 * Tests whether a sort can be left to the database and writes the ORDER BY clause for it. The
 * table, the selection, the kind of workspace and the field types are checked first, and one
 * unsuitable answer ends the test. Three functions then translate the settings for leading
 * characters, case and descriptions into SQL expressions, stored by field name in a DatabaseOrder.
 * Their order matters, because a later one wraps or replaces what an earlier one stored. The
 * clause is built from these expressions, and uses the plain name for a field that has none.
 */
#include "query/sorting/database_order.h"

#include <algorithm>
#include <cmath>

#include <vorn/collections.h>
#include <vorn/joined_tables.h>
#include <vorn/workspace_dialect.h>

#include "core/schema/column_lookup.h"
#include "core/sql/sql.h"
#include "core/sql/sql_values.h"
#include "framework/text/delimited_list.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"

namespace vorn::sorting {
namespace {

// The kinds of workspace whose database can sort.
struct SortingDatabase {
  // The two conditional values refer to the workspace's syntax option and level, which
  // meetsCondition reads.
  enum Condition { Always, OptionIsOff, UnlessOptionAtLevelOne };
  Guid factory;
  bool collates = false;
  bool delimitsNames = false;
  Condition condition = Always;
};
// A workspace is matched by the class id of its factory. One that is not listed here is sorted in
// memory.
constexpr SortingDatabase kSortingDatabases[] = {
    {.factory = CLSID_LocalWorkspaceFactory, .collates = true},
    {.factory = CLSID_ServerWorkspaceFactory},
    {.factory = Guid{"30F6F271-852B-4EE8-BD2D-099F51D6B238"}},
    {.factory = CLSID_PersonalWorkspaceFactory, .delimitsNames = true, .condition = SortingDatabase::OptionIsOff},
    {.factory = Guid{"2057FE25-E199-4F2A-934F-063DAE799BDB"}, .condition = SortingDatabase::UnlessOptionAtLevelOne},
    {.factory = Guid{"E1AD5705-A644-4B78-9A37-F1CB0F478A48"}},
    {.factory = Guid{"0C595586-6092-417E-9B44-051535E5591C"}, .collates = true},
    {.factory = Guid{"AEC034A2-A76D-451F-89EA-C083403E5CA2"}, .collates = true},
    {.factory = Guid{"10BE8ACD-4B84-4958-9231-A9A8B92C2709"}},
};

// Interfaces of hosts' tables that cannot pass an ordering on to their database.
struct IUnorderedTable : IUnknown {
  // Serves only as a marker: the code asks whether a table supports the interface and calls
  // nothing on it.
  static constexpr Guid iid{"641755F0-B7DE-11D3-9F7C-00C04F6BDF06"};
};
struct IUnorderedTable2 : IUnknown {
  static constexpr Guid iid{"681441E2-EAEA-11D3-9F8A-00C04F6BDF06"};
};

// A selection held in memory has no rows that the database could join to the sort. A selection
// that reports nothing about its state is taken to be stored.
bool canOrderSelection(ISelectionSet& selection) {
  if (query<IRelQueryTableSelectionSet>(&selection)) return false;
  if (const auto internal = query<ISelectionSetImpl2>(&selection))
    return !ask(*internal, &ISelectionSetImpl2::get_InMemory);
  const auto state = query<ISelectionSetMemoryState>(&selection);
  return !state || !ask(*state, &ISelectionSetMemoryState::get_InMemory);
}

bool canOrderTable(ITable& table) {
  if (query<IUnorderedTable>(&table) || query<IUnorderedTable2>(&table)) return false;
  const auto holder = query<IRelQueryTableHolder>(&table);
  // A join may be reached through a holder or be the table itself. Only a join that the database
  // carries out can be ordered there, while a table that is no join passes.
  const auto join = holder ? query<IRelQueryTableImpl>(ask(*holder, &IRelQueryTableHolder::get_RelQueryTable))
                           : query<IRelQueryTableImpl>(&table);
  return !join || ask(*join, &IRelQueryTableImpl::get_IsDatabaseJoin);
}

// A timestamp with an offset may be stored as its local time, which the database would not order by the instant.
bool sortsByTimestamp(const SortRequest& request) {
  const auto fields = request.fields();
  return std::ranges::any_of(DelimitedList(request.fieldList), [&](std::u16string_view name) {
    const int32_t index = findColumn(*fields, name);
    return index >= 0 && ask(*requireSortField(*fields, index), &IField::get_Type) == vornFieldTypeTimestampOffset;
  });
}

// A workspace without the option interface counts as having the option off, and so meets either
// condition. The last condition fails only if the option is on and the level is known to be 1.
bool meetsCondition(IWorkspace& workspace, SortingDatabase::Condition condition) {
  if (condition == SortingDatabase::Always) return true;
  const auto option = query<IWorkspaceSyntaxOption>(&workspace);
  const bool isOn = option && ask(*option, &IWorkspaceSyntaxOption::get_Option);
  if (condition == SortingDatabase::OptionIsOff) return !isOn;
  const auto level = query<IWorkspaceSyntaxLevel>(&workspace);
  return !(isOn && level && ask(*level, &IWorkspaceSyntaxLevel::get_Level) == 1);
}

// Returns null if the workspace's database cannot sort.
const SortingDatabase* sortingDatabaseOf(IWorkspace& workspace) {
  const auto factory = ask(workspace, &IWorkspace::get_WorkspaceFactory);
  const auto uid = factory ? ask(*factory, &IWorkspaceFactory::GetClassID) : nullptr;
  if (!uid) return nullptr;
  // The class id arrives as text. A value that is no string or cannot be parsed means that the
  // database cannot sort, not that the call fails.
  const Variant text = ask(*uid, &IUID::get_Value);
  Guid id;
  if (text.vt != VT_BSTR || failed(VORN_CLSIDFromString(view(text.bstrVal), id))) return nullptr;
  const auto found = std::ranges::find(kSortingDatabases, id, &SortingDatabase::factory);
  return found != std::end(kSortingDatabases) && meetsCondition(workspace, found->condition) ? found : nullptr;
}

// Returns an empty string if the workspace has no such function or character.
std::u16string syntaxText(ISQLSyntax* syntax, HRESULT (ISQLSyntax::*getter)(int32_t, BSTR*) noexcept, int32_t code) {
  BString text;
  return syntax && hasValue((syntax->*getter)(code, text.out())) ? text.str() : std::u16string();
}

// Returns a literal that equals the stored value exactly.
std::u16string codeLiteral(const VARIANT& code, vornFieldType type) {
  if (code.vt == VT_BSTR) return sqlText(view(code.bstrVal));
  if (code.vt == VT_DATE) return sqlText(toUtf16(sqlDate(code.date, type)));
  std::string text;
  if (code.vt == VT_R4 || code.vt == VT_R8) {
    // A float is widened before it is written, so 0.1f becomes the double 0.10000000149011612 and
    // not 0.1.
    const double number = code.vt == VT_R4 ? code.fltVal : code.dblVal;
    // A comparison with NULL is never true, so the branch for this code is never taken.
    if (std::isnan(number)) return u"NULL";
    // The literal exceeds the range of a double, so reading it as one gives infinity.
    if (std::isinf(number)) return number > 0 ? u"9e999" : u"-9e999";
    appendValue(text, number);
  } else {
    appendValue(text, code);
  }
  return toUtf16(text);
}

// The database compares each row with one code after the other.
constexpr size_t kMostCodesInCase = 1000;

// For an integer field KIND with the codes 1 (Road) and 2 (Path), the result has the form CASE
// WHEN KIND = 1 THEN 'Road' WHEN KIND = 2 THEN 'Path' ELSE CAST(KIND AS VARCHAR(255)) END. A value
// without a description sorts by its own text, and the cast gives all branches a string type.
std::u16string caseExpression(IField& field, const std::vector<DescribedCode>& codes) {
  const std::u16string name = sqlName(ask(field, &IField::get_Name).view());
  const vornFieldType type = ask(field, &IField::get_Type);
  std::u16string text = u"CASE ";
  for (const auto& [code, description] : codes)
    text += u"WHEN " + name + u" = " + codeLiteral(code, type) + u" THEN " + sqlText(description) + u" ";
  const bool isString = ask(field, &IField::get_VarType) == VT_BSTR;
  return text + u"ELSE " + (isString ? name : u"CAST(" + name + u" AS VARCHAR(255))") + u" END";
}

// The next three functions add the expressions for one setting. They return false if the database cannot apply it.

bool addSubstrings(DatabaseOrder& order, const SortRequest& request, ISQLSyntax* syntax) {
  if (request.sortCharacters.empty()) return true;
  const std::u16string function = syntaxText(syntax, &ISQLSyntax::GetFunctionName, vornSQLSubstring);
  if (function.empty()) return false;
  const auto fields = request.fields();
  for (const auto& [name, count] : request.sortCharacters) {
    const int32_t index = findColumn(*fields, name);
    // A field that cannot be found sends the whole sort to memory.
    if (index < 0) return false;
    // Other types, and a count of 0, keep the plain value. For NAME and 3 the expression takes the
    // characters 1 to 3.
    if (count > 0 && ask(*requireSortField(*fields, index), &IField::get_Type) == vornFieldTypeString)
      order.expressions[name] = function + u"(" + sqlName(name) + u", 1, " + toUtf16(std::to_string(count)) + u") ";
  }
  return true;
}

bool addCaseFolding(DatabaseOrder& order, const SortRequest& request, ISQLSyntax* syntax) {
  // Without any case setting the database's own comparison is accepted, even if it offers no
  // syntax information.
  if (request.caseSensitive.empty()) return true;
  if (!syntax) return false;
  const bool comparesCase = ask(*syntax, &ISQLSyntax::GetStringComparisonCase);
  const std::u16string function = syntaxText(syntax, &ISQLSyntax::GetFunctionName, vornSQLUpperCase);
  const auto fields = request.fields();
  for (const auto& [name, wantsCase] : request.caseSensitive) {
    // A database that ignores case cannot be made to respect it, whereas the reverse is possible
    // by folding.
    if (wantsCase && !comparesCase) return false;
    // Nothing is needed if case matters and the database compares it, or if it ignores case
    // anyway. If the database collates, clause adds the COLLATE term instead.
    if (wantsCase || !comparesCase || order.collates) continue;
    if (function.empty()) return false;
    // The function would turn numbers into strings, and put 10 before 9.
    const int32_t index = findColumn(*fields, name);
    if (index < 0 || ask(*requireSortField(*fields, index), &IField::get_VarType) != VT_BSTR) continue;
    // Wraps the substring that addSubstrings may have stored, so both settings apply to the field.
    // This is why that function must run first.
    order.expressions[name] = function + u"(" + settingOf(order.expressions, name).value_or(sqlName(name)) + u")";
  }
  return true;
}

bool addDescriptions(DatabaseOrder& order, const SortRequest& request) {
  const auto fields = request.fields();
  for (const auto& [name, isWanted] : request.byDescription) {
    if (!isWanted) continue;
    const int32_t index = findColumn(*fields, name);
    if (index < 0) return false;
    const auto field = requireSortField(*fields, index);
    const auto codes = codesOfField(*field);
    // A field without coded values sorts by its plain value.
    if (!codes) continue;
    if (codes->size() > kMostCodesInCase) return false;
    // Replaces any substring or case expression already stored for the field.
    order.expressions[name] = caseExpression(*field, *codes);
  }
  return true;
}

}  // namespace

std::optional<DatabaseOrder> testDatabaseSort(const SortRequest& request) {
  // A comparer is code that the database cannot run, and the rows of a given cursor have already
  // been requested.
  if (!request.table || request.comparer || request.cursor) return {};
  try {
    if (!canOrderTable(*request.table) || (request.selection && !canOrderSelection(*request.selection))) return {};
    const auto workspace = request.workspace();
    const SortingDatabase* const database = workspace ? sortingDatabaseOf(*workspace) : nullptr;
    if (!database || sortsByTimestamp(request)) return {};

    const auto syntax = query<ISQLSyntax>(workspace);
    DatabaseOrder order;
    order.collates = database->collates;
    if (database->delimitsNames) {
      order.prefix = syntaxText(syntax.get(), &ISQLSyntax::GetSpecialCharacter, vornSQLOpeningQuote);
      order.suffix = syntaxText(syntax.get(), &ISQLSyntax::GetSpecialCharacter, vornSQLClosingQuote);
    }
    // The functions run from left to right and stop at the first that returns false; the
    // half-filled order is then discarded.
    const bool canApplyAll = addSubstrings(order, request, syntax.get()) &&
                             addCaseFolding(order, request, syntax.get()) && addDescriptions(order, request);
    return canApplyAll ? std::optional(std::move(order)) : std::nullopt;
  } catch (const Failure& failure) {
    // Only a Failure is turned into a sort in memory. Other exceptions, such as a lack of memory,
    // reach the caller.
    tolerate(failure.result);
    return {};
  }
}

// Writes the names in the given order, so the first is the main key. A descending NAME followed by
// an ID without settings gives ORDER BY NAME DESC, ID if neither needs an expression or
// delimiters.
std::u16string DatabaseOrder::clause(const SortRequest& request, std::span<const std::u16string> names) const {
  std::u16string text = u"ORDER BY ";
  for (const std::u16string& name : names) {
    // Recognizes the first name by its address, so the loop must go over the span by reference.
    if (&name != names.data()) text += u", ";
    text += settingOf(expressions, name).value_or(prefix.empty() ? sqlName(name) : prefix + name + suffix);
    // COLLATE belongs to the expression, so it must precede ASC or DESC. It is written only for
    // fields with a case setting.
    if (const auto withCase = settingOf(request.caseSensitive, name); withCase && collates)
      text += *withCase ? u" COLLATE CASE" : u" COLLATE NOCASE";
    if (const auto ascending = settingOf(request.ascending, name)) text += *ascending ? u" ASC" : u" DESC";
  }
  return text;
}

}  // namespace vorn::sorting
