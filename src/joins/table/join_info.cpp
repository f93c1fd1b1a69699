/*
 * Finds which table under a join owns a field name, and at which index the field stands in the
 * joined table. Names are split by the SQL syntax of a table's own workspace, so that qualified
 * names are read as that workspace writes them. FindFieldOwner asks both sides and descends
 * through nested joins down to the base tables; GetFieldTable and IsSameField build on it.
 * FindFieldIndex searches the joined fields instead and turns to the base tables' syntaxes only if
 * the name is not found as given.
 */
#include "joins/table/join_info.h"

#include <vorn/row_owner.h>
#include <vorn/workspace.h>

#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "joins/join/field_names.h"
#include "joins/table/base_tables.h"
#include "joins/table/rel_query_table.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Null if the workspace offers no SQL syntax; the callers then treat the name as a plain column.
Ref<ISQLSyntax> syntaxOf(ITable& table) { return query<ISQLSyntax>(workspaceOfTable(&table)); }

// A field name, split as the table's workspace writes it. Without a workspace it is all column.
struct FieldNameParts {
  BString table, column;
};
FieldNameParts partsOf(ISQLSyntax* syntax, std::u16string_view name) {
  FieldNameParts parts;
  // These two parts are parsed but dropped. Where dots separate the parts, `db.own.T.F` and `T.F`
  // both give table `T` and column `F`.
  BString database, owner;
  if (syntax)
    check(syntax->ParseColumnName(BString(name), database.out(), owner.out(), parts.table.out(), parts.column.out()));
  else
    parts.column = BString(name);
  return parts;
}

// Whether the class has the measure of its shapes that the name stands for, although it may not be one of its fields.
// "len" is accepted only for a class with areas.
bool hasMeasure(ITable& table, std::u16string_view column) {
  const auto featureClass = query<IFeatureClassImpl>(&table);
  const bool isLength = FoldCaseEqual()(column, u"length");
  if (!featureClass || (!isLength && !FoldCaseEqual()(column, u"area") && !FoldCaseEqual()(column, u"len")))
    return false;
  // `length` asks for the length field, while `area` and `len` both ask for the area field. A
  // negative index means that the class has no such measure.
  return ask(*featureClass,
             isLength ? &IFeatureClassImpl::get_LengthFieldIndex : &IFeatureClassImpl::get_AreaFieldIndex) >= 0;
}

bool hasField(ITable& table, std::u16string_view name) {
  const Ref<ISQLSyntax> syntax = syntaxOf(table);
  const FieldNameParts parts = partsOf(syntax.get(), name);
  // A name without a table part passes for either table, which is how a column that both have
  // becomes ambiguous.
  if (!parts.table.empty() && joins::bareNameOf(table) != parts.table.view()) return false;
  int32_t index = -1;
  if (syntax) {
    const Ref<IFields> fields = ask(table, &ITable::get_Fields);
    if (!fields) throw Failure(E_FAIL);
    check(fields->FindFieldWithSyntax(syntax.get(), parts.column, &index));
  } else {
    check(table.FindField(parts.column, &index));
  }
  return index >= 0 || hasMeasure(table, parts.column.view());
}

// Returns the base table that has the field, or null. Sets `ambiguous` if a nested join found several.
Ref<ITable> ownerIn(const Ref<ITable>& table, std::u16string_view name, VARIANT_BOOL& ambiguous) {
  if (!table) return nullptr;
  if (const auto nested = query<IRelQueryTableImpl>(table)) {
    Ref<ITable> owner;
    // The nested join repeats the whole search on its own two sides, so the owner that comes back
    // is a base table and not the nested join.
    check(nested->FindFieldOwner(BString(name), &ambiguous, owner.out()));
    return owner;
  }
  return hasField(*table, name) ? table : nullptr;
}

}  // namespace

HRESULT JoinSetup::FindFieldOwner(BSTR fieldName, VARIANT_BOOL* ambiguous, ITable** owner) noexcept {
  if (!ambiguous) return E_POINTER;
  return produce<IRelQueryTableImpl>(owner, [&]() -> std::optional<Ref<ITable>> {
    if (view(fieldName).empty()) return std::nullopt;
    const Ref<ITable> source = ownerIn(settings_.source, view(fieldName), *ambiguous);
    const Ref<ITable> destination = ownerIn(settings_.destination, view(fieldName), *ambiguous);
    // If both tables have a column `ID`, the plain name `ID` finds two owners: the flag is set and
    // no owner is returned. A flag set by a nested join has the same effect, even if only one side
    // gave an owner.
    if (source && destination) *ambiguous = VARIANT_TRUE;
    if (*ambiguous || (!source && !destination)) return std::nullopt;
    return source ? source : destination;
  });
}

HRESULT JoinInfo::get_JoinQueryDef(IQueryDefinition** definition) noexcept {
  return produce<IRelQueryTableInfo>(definition, [&]() -> std::optional<Ref<IQueryDefinition>> {
    const Ref<IQueryDefinition>& own = table().databaseJoin().definition;
    if (!own) return std::nullopt;
    // The caller gets a copy, so changing it does not affect the definition that the joined table
    // keeps.
    return cloneOf(own);
  });
}

HRESULT JoinInfo::GetFieldTable(BSTR fieldName, ITable** owner) noexcept {
  // FindFieldOwner only raises this flag and does not lower it, so it has to start as false.
  VARIANT_BOOL ambiguous = VARIANT_FALSE;
  return table().FindFieldOwner(fieldName, &ambiguous, owner);
}

HRESULT JoinInfo::FindFieldIndex(BSTR fieldName, int32_t* index) noexcept {
  return produce<IRelQueryTableInfo2>(index, [&] {
    const joins::JoinSettings& joined = requireJoin();
    int32_t found = joins::findJoinedField(joined, view(fieldName));
    if (found >= 0) return found;
    // The name may be quoted, or have more parts than the field names of the joined table.
    for (const Ref<ITable>& base : joins::baseTablesOf(Ref<ITable>(&table()))) {
      const Ref<ISQLSyntax> syntax = syntaxOf(*base);
      const FieldNameParts parts = partsOf(syntax.get(), view(fieldName));
      // Without a syntax the name cannot be split any further than the search above already tried.
      if (!syntax || parts.column.empty()) continue;
      const std::u16string plain =
          parts.table.empty() ? parts.column.str() : parts.table.str() + u'.' + parts.column.str();
      const int32_t other = joins::findJoinedField(joined, plain);
      // The base tables may read the name differently. The lowest index wins, so matches at 7 and
      // 3 give 3, whatever the order of the tables.
      if (other >= 0 && (found < 0 || other < found)) found = other;
    }
    return found;
  });
}

HRESULT JoinInfo::IsSameField(BSTR first, BSTR second, VARIANT_BOOL* same) noexcept {
  RETURN_IF_FAILED(clearOut(same));
  return attempt<IRelQueryTableInfo2>([&] {
    const auto columnOf = [&](BSTR name) {
      Ref<ITable> owner;
      check(GetFieldTable(name, owner.out()));
      // A name with no single owner is compared whole. Otherwise only the columns count: `A.ID`
      // and `B.ID`, each with an owner, both become `ID` and are reported as the same.
      return owner ? partsOf(syntaxOf(*owner).get(), view(name)).column : BString(view(name));
    };
    *same = flag(FoldCaseEqual()(columnOf(first).view(), columnOf(second).view()));
    return *same ? S_OK : S_FALSE;
  });
}

}  // namespace vorn
