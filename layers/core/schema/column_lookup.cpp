#include "core/schema/column_lookup.h"

#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"

namespace vorn {
namespace {

// Whether `name` is what follows a point in `qualified`. Both may contain further points.
bool isQualifiedForm(std::u16string_view qualified, std::u16string_view name) {
  for (size_t at = 0; (at = qualified.find_first_of(u".:", at)) != qualified.npos;)
    if (FoldCaseEqual()(qualified.substr(++at), name)) return true;
  return false;
}

}  // namespace

int32_t findColumn(IFields& fields, std::u16string_view name) {
  // The name of an expression such as max("Height") contains quotes itself.
  if (const int32_t exact = fieldIndexOf(fields, name); exact >= 0 || name.empty()) return exact;
  const std::u16string bare = withoutSqlQuotes(name);
  if (const int32_t unquoted = fieldIndexOf(fields, bare); unquoted >= 0) return unquoted;
  int32_t found = -1;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i) {
    const BString each = ask(*fieldAt(fields, i), &IField::get_Name);
    if (each.empty() || (!isQualifiedForm(each.view(), bare) && !isQualifiedForm(bare, each.view()))) continue;
    if (found >= 0) return -1;
    found = i;
  }
  return found;
}

}  // namespace vorn
