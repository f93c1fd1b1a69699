/*
 * Copies query filters and builds where clauses that select rows by ObjectID. A filter is cloned
 * if it supports that, and is otherwise rebuilt property by property through the interfaces that
 * it offers; its geometry is copied separately afterwards. Both kinds of id condition begin with
 * the same prefix and continue with a literal list or with a subquery on an id table.
 * AddIDWhereClause then joins such a condition to the filter's own clause.
 */
#include "core/tables/cursor_util.h"

#include <fmt/format.h>

#include <utility>

#include <vorn/collection_classes.h>
#include <vorn/geometry.h>
#include <vorn/id_sets.h>
#include <vorn/query.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "core/tables/filters.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// Copies one property for each pair of a getter and a setter. `from` may be null.
template <class I, class... Accessors>
void copyProperties(const Ref<I>& from, IQueryFilter& copy, const Accessors&... accessors) {
  // A host's filter may lack this interface, in which case the copy keeps its defaults for these
  // properties.
  if (!from) return;
  const auto to = query<I>(&copy);
  // Runs for the pairs in the order of the arguments. The first failure throws and ends the
  // copying.
  const auto copyOne = [&](const auto& accessor) {
    const auto value = ask(*from, accessor.first);
    // A value with get(), such as a Ref, hands its raw pointer to the setter and stays alive until
    // the call is over. Plain values such as enumerations are passed directly.
    if constexpr (requires { value.get(); })
      check((*to.*accessor.second)(value.get()));
    else
      check((*to.*accessor.second)(value));
  };
  (copyOne(accessors), ...);
}

// Returns a filter that finds the same rows as one of the host's own.
Ref<IQueryFilter> copyOfForeign(IQueryFilter& filter) {
  const auto spatial = query<ISpatialFilter>(&filter);
  Ref<IQueryFilter> copy;
  // The class must fit the source, because only a spatial filter can take the spatial properties
  // that are copied below.
  check(create(spatial ? CLSID_SpatialFilter : CLSID_QueryFilter, copy));
  copyProperties(Ref(&filter), *copy, std::pair(&IQueryFilter::get_SubFields, &IQueryFilter::put_SubFields),
                 std::pair(&IQueryFilter::get_WhereClause, &IQueryFilter::put_WhereClause));
  copyProperties(query<IQueryFilter3>(&filter), *copy,
                 std::pair(&IQueryFilter3::get_OutputTimeOffset, &IQueryFilter3::putref_OutputTimeOffset));
  copyProperties(query<IQueryFilterFIDSet>(&filter), *copy,
                 std::pair(&IQueryFilterFIDSet::get_FIDSet, &IQueryFilterFIDSet::putref_FIDSet));
  copyProperties(query<IQueryFilterDefinition>(&filter), *copy,
                 std::pair(&IQueryFilterDefinition::get_PostfixClause, &IQueryFilterDefinition::put_PostfixClause),
                 std::pair(&IQueryFilterDefinition::get_FilterDefs, &IQueryFilterDefinition::putref_FilterDefs));
  copyProperties(query<IQueryFilterDefinition2>(&filter), *copy,
                 std::pair(&IQueryFilterDefinition2::get_PrefixClause, &IQueryFilterDefinition2::put_PrefixClause));
  copyProperties(spatial, *copy, std::pair(&ISpatialFilter::get_SearchOrder, &ISpatialFilter::put_SearchOrder),
                 std::pair(&ISpatialFilter::get_SpatialRel, &ISpatialFilter::put_SpatialRel),
                 std::pair(&ISpatialFilter::get_Geometry, &ISpatialFilter::putref_Geometry),
                 std::pair(&ISpatialFilter::get_GeometryField, &ISpatialFilter::put_GeometryField),
                 std::pair(&ISpatialFilter::get_SpatialRelDescription, &ISpatialFilter::put_SpatialRelDescription));
  // One call returns both numbers, so they do not fit the getter and setter pairs of
  // copyProperties.
  if (const auto paged = query<IQueryFilterDefinition3>(&filter)) {
    int32_t offset = -1, limit = -1;
    check(paged->GetOffsetAndLimit(&offset, &limit));
    check(query<IQueryFilterDefinition3>(copy)->SetOffsetAndLimit(offset, limit));
  }
  if (const auto output = outputReferenceOf(filter))
    check(copy->putref_OutputSpatialReference(BString(u"Shape"), output.get()));  // whatever the field's name
  // Keeps a limited clause limited in the copy. A limit of 0 changes nothing.
  limitTime(copy.get(), timeLimitOf(&filter));
  return cloneOf(copy);  // which also copies the objects that the filter refers to
}

// Returns "OBJECTID IN (", with the table's own name for the ObjectID field.
std::u16string startOfIdClause(ITable* table) {
  BString field;
  check(table->get_OIDFieldName(field.out()));
  if (field.empty()) throw Failure(error::NoOidField);
  // The parenthesis stays open. Each caller must append the ids or a subquery, and then close it.
  return columnInClause(*table, field.view()) + u" IN (";
}

}  // namespace

std::vector<int64_t> objectIdsIn(const VARIANT& array) {
  // Widens 32-bit ids and copies the elements, so the result does not depend on the array's
  // lifetime.
  const auto copy = [](const auto& ids) { return std::vector<int64_t>(ids.begin(), ids.end()); };
  // The type must match exactly: an array passed by reference, or one of VARIANTs, ends in the
  // exception.
  if (array.vt == (VT_ARRAY | VT_I4)) return copy(elementsOf<int32_t>(array));
  if (array.vt == (VT_ARRAY | VT_I8)) return copy(elementsOf<int64_t>(array));
  throw Failure(E_INVALIDARG, u"An array of ObjectIDs is expected.");
}

HRESULT CursorUtil::CloneFilter(IQueryFilter* filter, Ref<IQueryFilter>& clone) noexcept {
  clone = nullptr;
  if (!filter) return E_POINTER;
  return guard([&] {
    clone = cloneOf(Ref(filter));
    // cloneOf gives null for an object that cannot be cloned, which a filter written by the host
    // may be.
    if (!clone) clone = copyOfForeign(*filter);
    const auto spatial = query<ISpatialFilter>(clone);
    // If there is no geometry, or it cannot be cloned, the filter's copy keeps what it already
    // has.
    const auto geometry = spatial ? cloneOf(ask(*spatial, &ISpatialFilter::get_Geometry)) : nullptr;
    // An unsuitable geometry is kept too, and fails in the search.
    if (geometry)
      static_cast<void>(spatial->SetGeometryEx(geometry.get(), ask(*spatial, &ISpatialFilter::get_FilterOwnsGeometry)));
  });
}

HRESULT CursorUtil::CreateIDWhereClause(ITable* table, std::span<const int64_t> ids, std::u16string& clause) noexcept {
  if (!table) return E_POINTER;
  // For a column spelled OBJECTID, the ids 3, 7 and 12 give "OBJECTID IN (3,7,12)". No ids give
  // "OBJECTID IN ()", which SQLite accepts and which matches no row. The list is not split,
  // however long it is.
  return attempt<ITable>([&] { clause = startOfIdClause(table) + toUtf16(fmt::format("{})", fmt::join(ids, ","))); });
}

HRESULT CursorUtil::CreateIDWhereClause(ITable* table, ITable* idTable, std::u16string_view idField,
                                        std::u16string_view numberField, int32_t number,
                                        std::u16string& clause) noexcept {
  if (!table || !idTable) return E_POINTER;
  return attempt<ITable>([&] {
    // With columns spelled ID and NUM in a table LIST, the number 5 gives "OBJECTID IN (SELECT ID
    // FROM LIST WHERE NUM = 5)". The ids are read when the clause runs, not here. As it has a
    // subquery, SqlQuery cannot evaluate it in memory.
    clause = startOfIdClause(table);
    clause.append(u"SELECT ")
        .append(columnInClause(*idTable, idField))
        .append(u" FROM ")
        .append(tableInClause(*idTable));
    clause.append(u" WHERE ").append(columnInClause(*idTable, numberField));
    // The final parenthesis closes the one that startOfIdClause opened.
    clause.append(toUtf16(fmt::format(" = {})", number)));
  });
}

HRESULT CursorUtil::AddIDWhereClause(IQueryFilter* filter, std::u16string_view clause) noexcept {
  if (!filter) return E_POINTER;
  BString own;
  RETURN_IF_FAILED(filter->get_WhereClause(own.out()));
  BString both;
  // The combined text is built apart from the filter, so a failure up to here leaves the filter's
  // clause unchanged.
  RETURN_IF_FAILED(guard([&] { return answer(both.out(), bothClauses(own.view(), clause)); }));
  // Replaces the clause with the combined one, so further calls add their conditions to it and
  // narrow the search.
  return filter->put_WhereClause(both);
}

}  // namespace vorn
