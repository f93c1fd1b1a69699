/*
 * Builds the field list of a joined table and later tells whether it still fits the two tables.
 * Each joined field is traced by an entry in `map`, and the names, types and field objects are
 * parallel to it, so the order of the map must be final before they are filled. When a list is
 * rebuilt, the entries of the earlier one are first translated to the present tables and moved to
 * the front, and then names are given, old ones before new ones. The checks compare the field
 * lists and table names stored at that time with what the tables report now.
 */
#include "joins/join/joined_fields.h"

#include <algorithm>
#include <numeric>
#include <optional>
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
#include "joins/table/rel_query_table.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::joins {
namespace {

// Returns the indexes of the listed fields, each once. Names without a field are skipped.
std::vector<int32_t> chosenFields(ITable& table, std::u16string_view list) {
  // No result means that the list asks for all fields, so every index is returned, in the table's
  // order.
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

// With 4 source fields, entry 3 is the last source field and entry 4 the first destination field.
Ref<IField> fieldOf(const JoinedFields& joined, int32_t origin) {
  const int32_t first = joined.sourceFieldCount;
  return origin < first ? fieldAt(*joined.ofSource, origin) : fieldAt(*joined.ofDestination, origin - first);
}

// The nested table's object is shared, not copied. As that table replaces it instead of changing
// it, it remains a snapshot which originNow can compare with a later one.
std::shared_ptr<const JoinedFields> joinedFieldsOf(ITable& table) {
  const auto* const joined = implementationOf<RelQueryTable>(&table);
  return joined ? joined->settings().fields : nullptr;
}

// Returns the entry in the map of `now` for one of `earlier`, or -1 if a table has lost the field. Fields are compared
// in the innermost tables, because a joined table renames its fields when one of its tables is renamed.
int32_t originNow(const JoinedFields& now, const JoinedFields& earlier, int32_t origin) {
  const bool isOfSource = origin < earlier.sourceFieldCount;
  const auto& nested = isOfSource ? now.sourceJoin : now.destinationJoin;
  const auto& earlierNested = isOfSource ? earlier.sourceJoin : earlier.destinationJoin;
  int32_t index = -1;
  // Descends only if the table was a joined table both times. Its field index is also a position
  // in its own map, so that map's entry leads one level further in.
  if (nested && earlierNested) {
    const int32_t position = isOfSource ? origin : origin - earlier.sourceFieldCount;
    // If the inner field is lost, originNow returns -1. No map has such an entry, so positionOf
    // returns -1 as well and the loss is passed outward.
    index = positionOf(*nested, originNow(*nested, *earlierNested, earlierNested->map[position]));
  } else {
    index = indexOfSameField(isOfSource ? *now.ofSource : *now.ofDestination, *fieldOf(earlier, origin));
  }
  // The source may have gained or lost fields, so destination entries are rebased: index 1 is
  // entry 5 with 4 source fields, but entry 6 with 5.
  return isOfSource || index < 0 ? index : now.sourceFieldCount + index;
}

// Moves the fields that are left of `earlier` to the front, in their order. Returns their earlier positions.
std::vector<int32_t> keepOrder(JoinedFields& joined, const JoinedFields& earlier) {
  // For example, the new map {0, 1, 2, 6} and the earlier entries {2, 0, 5}, where 5 has become 6,
  // give {2, 0, 6, 1} and kept {0, 1, 2}. If the field at earlier position 1 were lost, kept would
  // be {0, 2}.
  std::vector<int32_t> kept;
  for (int32_t position = 0; std::cmp_less(position, earlier.map.size()); ++position) {
    const int32_t origin = originNow(joined, earlier, earlier.map[position]);
    if (origin < 0) continue;
    std::erase(joined.map, origin);  // absent if the list of fields has an earlier name of the table
    joined.map.insert(joined.map.begin() + std::ssize(kept), origin);
    kept.push_back(position);
  }
  return kept;
}

// `kept` are the positions that the first fields had in `earlier`: they keep their numbers, so that no name leads to
// another field than before.
std::vector<std::u16string> numberNames(const JoinedFields& joined, const JoinedFields* earlier,
                                        const std::vector<int32_t>& kept) {
  // An empty name marks a field that still needs one. `earlier` may be null only if `kept` is
  // empty, since the first loop reads it for each kept field.
  std::vector<std::u16string> names(joined.map.size());
  // Names that differ only in case count as the same.
  std::set<std::u16string, FoldCaseLess> taken;
  for (size_t i = 0; i < kept.size(); ++i)
    if (joined.qualifiedNames[i] == earlier->qualifiedNames[kept[i]])
      taken.insert(names[i] = ask(*fieldAt(*earlier->fields, kept[i]), &IField::get_Name).str());
  // Runs after all the old names are reserved, so that a new field cannot take one of them. Kept
  // fields whose table was renamed get their new names here too.
  for (size_t i = 0; i < names.size(); ++i) {
    if (!names[i].empty()) continue;
    names[i] = numberedName(joined.qualifiedNames[i], [&](const auto& name) { return taken.contains(name); });
    taken.insert(names[i]);
  }
  return names;
}

}  // namespace

std::u16string numberedName(const std::u16string& wanted,
                            const std::function<bool(const std::u16string& name)>& isTaken) {
  std::u16string name = wanted;
  // The number is always added to the wanted name: if T.A and T.A_1 are taken, the result is
  // T.A_2, not T.A_1_1.
  for (int number = 1; isTaken(name); ++number) name = wanted + u'_' + toUtf16(std::to_string(number));
  return name;
}

int32_t positionOf(const JoinedFields& joined, int32_t origin) {
  const auto found = std::ranges::find(joined.map, origin);
  return found == joined.map.end() ? -1 : static_cast<int32_t>(found - joined.map.begin());
}

void convertId(const JoinedFields& joined, int32_t field, VARIANT& value) noexcept {
  if (std::cmp_greater_equal(field, joined.types.size())) return;
  const vornFieldType type = joined.types[field];
  // Only the two integer types are converted, so a null stays a null. Such values own no memory
  // and can be overwritten without being cleared.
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
  joined->sourceJoin = joinedFieldsOf(source);
  joined->destinationJoin = joinedFieldsOf(destination);
  joined->sourceName = nameOf(source);
  joined->destinationName = nameOf(destination);
  joined->sourceFieldCount = ask(*joined->ofSource, &IFields::get_FieldCount);
  joined->map = chosenFields(source, sourceFilter ? ask(*sourceFilter, &IQueryFilter::get_SubFields).view() : u"");
  // Geometry fields of the destination are left out even if they are listed, so a shape can come
  // only from the source.
  for (const int32_t index : chosenFields(destination, targetColumns))
    if (ask(*fieldAt(*joined->ofDestination, index), &IField::get_Type) != vornFieldTypeGeometry)
      joined->map.push_back(joined->sourceFieldCount + index);
  // This reorders the map, so it must come before the qualified names are collected, and `kept`
  // then describes their first entries.
  const std::vector<int32_t> kept = earlier ? keepOrder(*joined, *earlier) : std::vector<int32_t>();
  for (const int32_t origin : joined->map)
    joined->qualifiedNames.push_back(QualifyFieldName(origin < joined->sourceFieldCount ? &source : &destination,
                                                      ask(*fieldOf(*joined, origin), &IField::get_Name).view()));

  const std::vector<std::u16string> names = numberNames(*joined, earlier, kept);
  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  for (size_t i = 0; i < names.size(); ++i) {
    const int32_t origin = joined->map[i];
    const bool isDestination = origin >= joined->sourceFieldCount;
    ITable& table = isDestination ? destination : source;
    // A clone is edited because the original belongs to the table's own field list.
    const auto field = queryOrThrow<IFieldEdit>(cloneOf(fieldOf(*joined, origin)));
    if (hasSubtypeDomains(table, *field)) check(field->putref_Domain(nullptr));
    check(field->put_Name(BString(names[i])));
    if (isDestination || !hasObjectIds) showForeignId(*field);
    // A source row without a match has no destination values, so even a required field can be null
    // here.
    if (isDestination && isLeftOuter) check(field->put_IsNullable(VARIANT_TRUE));
    // The type is read after the edits above, so that it is the one of the joined field, on which
    // convertId relies.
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
  // Comes after the counters are read, so that the comparison sees fields which that reading has
  // refreshed.
  return areUsable(joined, source, destination) && nameOf(source) == joined.sourceName &&
         nameOf(destination) == joined.destinationName;
}

bool areCurrent(const JoinedFields& joined, ITable& source, ITable& destination) {
  // A domain is brought up to date in place, unless its type changes.
  const auto domainTypeOf = [](IFields& fields, int32_t field) {
    const auto domain = ask(*fieldAt(fields, field), &IField::get_Domain);
    return domain ? std::optional(ask(*domain, &IDomain::get_Type)) : std::nullopt;
  };
  const auto areSame = [&](IFields& known, ITable& table) {
    const auto now = ask(table, &ITable::get_Fields);
    // The same list object needs no comparison field by field.
    if (now == &known) return true;
    const int32_t count = ask(known, &IFields::get_FieldCount);
    // Lost fields were ruled out by areUsableInSql, which runs first, so another count means a
    // gained field.
    if (count != ask(*now, &IFields::get_FieldCount)) return false;
    for (int32_t i = 0; i < count; ++i)
      if (domainTypeOf(known, i) != domainTypeOf(*now, i)) return false;
    return true;
  };
  // The cheaper answer comes first: if SQL could no longer use the fields, their domains are not
  // read.
  return areUsableInSql(joined, source, destination) && areSame(*joined.ofSource, source) &&
         areSame(*joined.ofDestination, destination);
}

}  // namespace vorn::joins
