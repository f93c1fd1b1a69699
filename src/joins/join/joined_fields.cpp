#include "joins/join/joined_fields.h"

#include <algorithm>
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

Ref<IField> fieldOf(const JoinedFields& joined, int32_t origin) {
  const int32_t first = joined.sourceFieldCount;
  return origin < first ? fieldAt(*joined.ofSource, origin) : fieldAt(*joined.ofDestination, origin - first);
}

// Gives the fields of `earlier` the same positions, up to the first one that a table has lost. The others follow.
void keepPositions(JoinedFields& joined, const JoinedFields& earlier) {
  auto next = joined.map.begin();
  for (const int32_t origin : earlier.map) {
    const bool isOfSource = origin < earlier.sourceFieldCount;
    const int32_t index =
        indexOfSameField(isOfSource ? *joined.ofSource : *joined.ofDestination, *fieldOf(earlier, origin));
    const auto found = std::find(next, joined.map.end(), isOfSource ? index : joined.sourceFieldCount + index);
    if (index < 0 || found == joined.map.end()) return;
    std::rotate(next++, found, found + 1);
  }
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
                                                      bool hasObjectIds, const JoinedFields* earlier) {
  const auto joined = std::make_shared<JoinedFields>();
  joined->ofSource = ask(source, &ITable::get_Fields);
  joined->ofDestination = ask(destination, &ITable::get_Fields);
  joined->sourceName = nameOf(source);
  joined->destinationName = nameOf(destination);
  joined->sourceFieldCount = ask(*joined->ofSource, &IFields::get_FieldCount);
  joined->map = chosenFields(source, sourceFilter ? ask(*sourceFilter, &IQueryFilter::get_SubFields).view() : u"");
  for (const int32_t index : chosenFields(destination, targetColumns))
    if (ask(*fieldAt(*joined->ofDestination, index), &IField::get_Type) != vornFieldTypeGeometry)
      joined->map.push_back(joined->sourceFieldCount + index);
  if (earlier) keepPositions(*joined, *earlier);

  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  std::set<std::u16string, FoldCaseLess> names;
  for (const int32_t origin : joined->map) {
    const bool isDestination = origin >= joined->sourceFieldCount;
    ITable& table = isDestination ? destination : source;
    const auto field = queryOrThrow<IFieldEdit>(cloneOf(fieldOf(*joined, origin)));
    if (hasSubtypeDomains(table, *field)) check(field->putref_Domain(nullptr));
    // Tables of two workspaces may have the same name.
    const std::u16string qualified = QualifyFieldName(&table, ask(*field, &IField::get_Name).view());
    std::u16string name = qualified;
    for (int number = 1; !names.insert(name).second; ++number)
      name = qualified + u'_' + toUtf16(std::to_string(number));
    check(field->put_Name(BString(name)));
    if (isDestination || !hasObjectIds) showForeignId(*field);
    if (isDestination && isLeftOuter) check(field->put_IsNullable(VARIANT_TRUE));
    joined->types.push_back(ask(*field, &IField::get_Type));
    if (joined->types.back() == vornFieldTypeGeometry && joined->shapeField < 0)
      joined->shapeField = static_cast<int32_t>(joined->types.size()) - 1;
    check(fields->AddField(field.get()));
  }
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
