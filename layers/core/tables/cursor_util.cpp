#include "core/tables/cursor_util.h"

#include <fmt/format.h>

#include "core/errors.h"
#include "core/sql/sql.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// Returns "OBJECTID IN (", with the table's own name for the ObjectID field.
std::u16string startOfIdClause(ITable* table) {
  BString field;
  check(table->get_OIDFieldName(field.out()));
  if (field.empty()) throw Failure(error::NoOidField);
  return sqlName(field.view()) + u" IN (";
}

}  // namespace

std::vector<int64_t> objectIdsIn(const VARIANT& array) {
  const auto copy = [](const auto& ids) { return std::vector<int64_t>(ids.begin(), ids.end()); };
  if (array.vt == (VT_ARRAY | VT_I4)) return copy(elementsOf<int32_t>(array));
  if (array.vt == (VT_ARRAY | VT_I8)) return copy(elementsOf<int64_t>(array));
  throw Failure(E_INVALIDARG, u"An array of ObjectIDs is expected.");
}

HRESULT CursorUtil::CloneFilter(IQueryFilter* filter, Ref<IQueryFilter>& clone) noexcept {
  clone = nullptr;
  return filter ? copyObject(filter, clone) : E_POINTER;
}

HRESULT CursorUtil::CreateIDWhereClause(ITable* table, std::span<const int64_t> ids, std::u16string& clause) noexcept {
  if (!table) return E_POINTER;
  return attempt<ITable>([&] { clause = startOfIdClause(table) + toUtf16(fmt::format("{})", fmt::join(ids, ","))); });
}

HRESULT CursorUtil::CreateIDWhereClause(ITable* table, ITable* idTable, std::u16string_view idField,
                                        std::u16string_view numberField, int32_t number,
                                        std::u16string& clause) noexcept {
  if (!table || !idTable) return E_POINTER;
  return attempt<ITable>([&] {
    const auto dataset = query<IDataset>(idTable);
    if (!dataset) throw Failure(E_NOINTERFACE, u"The table of ids is not a dataset.");
    const BString name = ask(*dataset, &IDataset::get_Name);
    clause = startOfIdClause(table);
    clause.append(u"SELECT ").append(sqlName(idField)).append(u" FROM ").append(sqlName(name.view()));
    clause.append(u" WHERE ").append(sqlName(numberField)).append(toUtf16(fmt::format(" = {})", number)));
  });
}

HRESULT CursorUtil::AddIDWhereClause(IQueryFilter* filter, std::u16string_view clause) noexcept {
  if (!filter) return E_POINTER;
  BString own;
  RETURN_IF_FAILED(filter->get_WhereClause(own.out()));
  BString both;
  RETURN_IF_FAILED(guard([&] { return answer(both.out(), bothClauses(own.view(), clause)); }));
  return filter->put_WhereClause(both);
}

}  // namespace vorn
