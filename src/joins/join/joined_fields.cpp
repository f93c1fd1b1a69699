#include "joins/join/joined_fields.h"

#include <numeric>
#include <set>
#include <utility>

#include <vorn/write_counts.h>

#include "core/schema/field_lookup.h"
#include "core/schema/shared_fields.h"
#include "core/tables/table_copy.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "joins/join/field_names.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::joins {
namespace {

// Returns the indexes of the listed fields, each once. Names without a field are skipped.
std::vector<int32_t> chosenFields(ITable& table, std::u16string_view list) {
  if (auto listed = findListedFields(list, [&](std::u16string_view name) { return FindFieldUnquoted(table, name); }))
    return *std::move(listed);
  std::vector<int32_t> all(ask(*ask(table, &ITable::get_Fields), &IFields::get_FieldCount));
  std::iota(all.begin(), all.end(), 0);
  return all;
}

// Returns an empty string for a host's table without a name.
std::u16string nameOf(ITable& table) {
  BString name;
  if (const auto dataset = query<IDataset>(&table)) static_cast<void>(hasValue(dataset->get_Name(name.out())));
  return name.str();
}

}  // namespace

void convertId(const JoinedFields& joined, int32_t field, VARIANT& value) noexcept {
  if (std::cmp_greater_equal(field, joined.types.size())) return;
  const vornFieldType type = joined.types[field];
  if (type == vornFieldTypeBigInteger && value.vt == VT_I4)
    value = Variant(int64_t{value.lVal}).detach();
  else if (type == vornFieldTypeOID && value.vt == VT_I8)
    value = variantOfId(value.llVal).detach();
}

std::shared_ptr<const JoinedFields> buildJoinedFields(ITable& source, ITable& destination, IQueryFilter* sourceFilter,
                                                      std::u16string_view targetColumns, bool isLeftOuter,
                                                      bool hasObjectIds) {
  const auto joined = std::make_shared<JoinedFields>();
  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  std::set<std::u16string, FoldCaseLess> names;
  const auto add = [&](ITable& table, std::u16string_view list) {
    const Ref<IFields> own = ask(table, &ITable::get_Fields);
    const bool isDestination = &table == &destination;
    for (const int32_t index : chosenFields(table, list)) {
      const auto field = queryOrThrow<IFieldEdit>(cloneOf(fieldAt(*own, index)));
      const vornFieldType type = ask(*field, &IField::get_Type);
      if (hasSubtypeDomains(table, *field)) check(field->putref_Domain(nullptr));
      if (isDestination && type == vornFieldTypeGeometry) continue;
      // Tables of two workspaces may have the same name.
      const std::u16string qualified = QualifyFieldName(&table, ask(*field, &IField::get_Name).view());
      std::u16string name = qualified;
      for (int number = 1; !names.insert(name).second; ++number)
        name = qualified + u'_' + toUtf16(std::to_string(number));
      check(field->put_Name(BString(name)));
      if (isDestination || !hasObjectIds) showForeignId(*field);
      if (isDestination && isLeftOuter) check(field->put_IsNullable(VARIANT_TRUE));
      if (type == vornFieldTypeGeometry && joined->shapeField < 0)
        joined->shapeField = static_cast<int32_t>(joined->map.size());
      check(fields->AddField(field.get()));
      joined->types.push_back(ask(*field, &IField::get_Type));
      joined->map.push_back((isDestination ? joined->sourceFieldCount : 0) + index);
    }
    if (!isDestination) joined->sourceFieldCount = ask(*own, &IFields::get_FieldCount);
    (isDestination ? joined->ofDestination : joined->ofSource) = own;
    (isDestination ? joined->destinationName : joined->sourceName) = nameOf(table);
  };
  add(source, sourceFilter ? ask(*sourceFilter, &IQueryFilter::get_SubFields).view() : u"");
  add(destination, targetColumns);
  joined->fields = withFixedList(fields);
  return joined;
}

bool areUsable(const JoinedFields& joined, ITable& source, ITable& destination) {
  return areKept(*joined.ofSource, *ask(source, &ITable::get_Fields)) &&
         areKept(*joined.ofDestination, *ask(destination, &ITable::get_Fields));
}

bool areUsableInSql(const JoinedFields& joined, ITable& source, ITable& destination) {
  // A stored table that counts its writes also notices that another process has changed its fields.
  for (ITable* const table : {&source, &destination})
    if (const auto counter = query<ITableWriteCounts>(table)) ask(*counter, &ITableWriteCounts::get_WriteCounts);
  return areUsable(joined, source, destination) && nameOf(source) == joined.sourceName &&
         nameOf(destination) == joined.destinationName;
}

bool areCurrent(const JoinedFields& joined, ITable& source, ITable& destination) {
  const auto hasSameCount = [](IFields& known, ITable& table) {
    return ask(known, &IFields::get_FieldCount) == ask(*ask(table, &ITable::get_Fields), &IFields::get_FieldCount);
  };
  return areUsableInSql(joined, source, destination) && hasSameCount(*joined.ofSource, source) &&
         hasSameCount(*joined.ofDestination, destination);
}

}  // namespace vorn::joins
