/*
 * Plans a copy of a table's fields and, once the new table exists, matches that plan to what the
 * workspace really made. Before creation, planCopy yields the fields and a map from source index
 * to copy index, and the domain functions replace fields of that collection in place.
 * createWithCorrectNames then calls the caller's create function, changing names between attempts.
 * Afterwards locateInNewTable builds the map anew from the created table, and
 * copySubtypesAndIndexes uses such a map to translate field names. A map entry of -1 marks a field
 * without a copy.
 */
#include "core/tables/table_copy.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include <vorn/errors.h>
#include <vorn/field_checker.h>
#include <vorn/spatial_reference.h>

#include "core/errors.h"
#include "core/schema/column_lookup.h"
#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/schema/required_fields.h"
#include "core/schema/table_indexes.h"
#include "core/schema/valid_names.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/list_size.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Returns an empty list if the filter fetches every field, as with "", "*" and "Table.*".
std::vector<std::u16string> subfieldsOf(IQueryFilter* filter) {
  if (!filter) return {};
  std::vector<std::u16string> items = splitSqlList(ask(*filter, &IQueryFilter::get_SubFields).view());
  // One item that stands for all fields empties the whole list, so "NAME,*" counts as no list at
  // all.
  if (std::ranges::any_of(items, [](const std::u16string& item) { return isAllFields(item); })) return {};
  return items;
}

// With a field map, a negative slot marks a field that was not fetched: the slots 0, -1, 1 give
// the indexes 0 and 2. Without IFieldsInfo, every index is returned.
std::vector<int32_t> fetchedFields(IFields& fields) {
  const bool hasMap = query<IFieldsInfo>(&fields) != nullptr;
  const std::span<const int32_t> slots = hasMap ? fieldMapOf(fields) : std::span<const int32_t>();
  std::vector<int32_t> indexes;
  check(resetList(indexes, hasMap ? static_cast<int32_t>(slots.size()) : ask(fields, &IFields::get_FieldCount)));
  std::iota(indexes.begin(), indexes.end(), 0);
  if (hasMap) std::erase_if(indexes, [&](int32_t index) { return slots[index] < 0; });
  return indexes;
}

std::u16string nameOf(IDomain& domain) { return ask(domain, &IDomain::get_Name).str(); }

// Returns the domain, or a copy under a free name if the workspace or `chosen` has another domain of its name.
Ref<IDomain> withUsableName(const Ref<IDomain>& domain, IWorkspaceDomains& stored,
                            const std::vector<Ref<IDomain>>& chosen) {
  // A name is taken only if a domain that differs from the candidate has it, ignoring case. An
  // equal domain under the same name can be shared, so it causes no renaming.
  const auto isTaken = [&](const Ref<IDomain>& candidate) {
    const std::u16string name = nameOf(*candidate);
    Ref<IDomain> holder;
    check(stored.get_DomainByName(BString(name), holder.out()));
    const auto isOther = [&](const Ref<IDomain>& other) {
      return FoldCaseEqual()(nameOf(*other), name) && !equalObjects(other.get(), candidate.get());
    };
    return (holder && isOther(holder)) || std::ranges::any_of(chosen, isOther);
  };
  if (!isTaken(domain)) return domain;
  // The clone takes the new name, so the domain passed in, which other fields may use, keeps its
  // own.
  const Ref<IDomain> copy = cloneOf(domain);
  int32_t number = 1;
  // The number is added to the original name, so the attempts are Zone_1, Zone_2 and so on, not
  // Zone_1_2. If Zone_1 exists and equals the copy, the loop stops there and that name is used
  // again.
  do check(copy->put_Name(BString(nameOf(*domain) + u'_' + toUtf16(std::to_string(number++)))));
  while (isTaken(copy));
  return copy;
}

// Subtypes and indexes refer to fields by name, so each copied field is kept with its name on both
// sides.
struct CopiedField {
  int32_t index;  // in the source
  BString from, to;
  bool keepsType;  // the caller may have given the copy another one
};

// The target names are read from the table itself through the map, so they are right even where
// the new table has renamed a field. The map must have been made for this target, since its
// entries are used as indexes into the target's fields.
std::vector<CopiedField> namesOfCopied(ITable& source, ITable& target, const FieldMap& map) {
  const Ref<IFields> from = ask(source, &ITable::get_Fields), to = ask(target, &ITable::get_Fields);
  std::vector<CopiedField> copied;
  for (int32_t i = 0; i < std::ssize(map); ++i) {
    if (map[i] == -1) continue;
    const Ref<IField> field = fieldAt(*from, i), copy = fieldAt(*to, map[i]);
    copied.push_back({.index = i,
                      .from = ask(*field, &IField::get_Name),
                      .to = ask(*copy, &IField::get_Name),
                      .keepsType = ask(*field, &IField::get_Type) == ask(*copy, &IField::get_Type)});
  }
  return copied;
}

// Returns the domain, or a copy under a free name. The workspace gets a copy unless it has the domain.
Ref<IDomain> storeDomain(const Ref<IDomain>& domain, IWorkspaceDomains& stored) {
  Ref<IDomain> usable = withUsableName(domain, stored, {});
  const BString name = ask(*usable, &IDomain::get_Name);
  Ref<IDomain> known;
  // After withUsableName, a stored domain of this name can only be one that equals `usable`.
  // Finding one therefore means that there is nothing to add.
  check(stored.get_DomainByName(name, known.out()));
  int32_t id = 0;
  if (!known) check(stored.AddDomain(cloneOf(usable).get(), &id));
  return usable;
}

// removeSubtypeDomains asks this before the table is created and copySubtypes afterwards. Both
// must use the same rule, or domains would be kept for subtypes that are then not copied.
bool holdsSubtypeCodes(IField& field) {
  const vornFieldType type = ask(field, &IField::get_Type);
  return type == vornFieldTypeSmallInteger || type == vornFieldTypeInteger;
}

// Returns null if the table has no subtypes.
Ref<IClassSubtypes> subtypesOf(ITable& table) {
  // Offering the interface does not prove that the table has subtypes, so the flag decides.
  const auto subtypes = query<IClassSubtypes>(&table);
  VARIANT_BOOL has = VARIANT_FALSE;
  return subtypes && hasValue(subtypes->get_HasSubtype(&has)) && has ? subtypes : nullptr;
}

// The order matters: the subtype field is named first, each subtype is added before its default
// values and domains are set by code, and the default code comes last, when the subtype it refers
// to exists.
void copySubtypes(IClassSubtypes& source, IClassSubtypes& target, IFields& sourceFields, IFields& targetFields,
                  IWorkspaceDomains* domains, const std::vector<CopiedField>& fields) {
  const auto codes =
      std::ranges::find(fields, ask(source, &IClassSubtypes::get_SubtypeFieldIndex), &CopiedField::index);
  // The subtype field may have been left out or given a type that cannot hold the codes. Then no
  // subtypes are copied at all.
  if (codes == fields.end() || !holdsSubtypeCodes(*fieldNamed(targetFields, codes->to.view()))) return;
  check(target.put_SubtypeFieldName(codes->to));
  const auto subtypes = queryOrThrow<IEnumSubtype>(ask(source, &IClassSubtypes::get_Subtypes));
  int32_t code = 0;
  for (BString name; fetched(subtypes->Next(&code, name.out()));) {
    check(target.AddSubtype(code, name));
    for (const CopiedField& field : fields) {
      if (!field.keepsType) continue;  // a default value or domain of the old type would be refused
      Variant value;
      check(source.get_DefaultValue(code, field.from, value.out()));
      // An empty variant means that the source has no default value here, so the copy's is left
      // alone.
      if (value.vt != VT_EMPTY) check(target.put_DefaultValue(code, field.to, &value));
      Ref<IDomain> domain;
      check(source.get_Domain(code, field.from, domain.out()));
      // Only a domain that departs from the field's usual one in the source is set for the
      // subtype. If the target's workspace keeps domains, the domain must be stored there first,
      // perhaps under another name; otherwise a clone is passed.
      const auto usual = ask(*fieldAt(sourceFields, field.index), &IField::get_Domain);
      if (domain && !equalObjects(domain.get(), usual.get()))
        check(target.putref_Domain(code, field.to, (domains ? storeDomain(domain, *domains) : cloneOf(domain)).get()));
    }
  }
  check(target.put_DefaultSubtypeCode(ask(source, &IClassSubtypes::get_DefaultSubtypeCode)));
}

// Returns null if the index has a field that was not copied.
Ref<IIndex> indexOfCopied(IIndex& index, IFields& target, const std::vector<CopiedField>& copied) {
  // An index is copied whole or not at all. A unique index on A and B that was reduced to A would
  // refuse rows that differ only in B.
  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  const Ref<IFields> indexed = ask(index, &IIndex::get_Fields);
  for (int32_t i = 0, count = ask(*indexed, &IFields::get_FieldCount); i < count; ++i) {
    const BString name = ask(*fieldAt(*indexed, i), &IField::get_Name);
    const auto found = std::ranges::find_if(
        copied, [&](const auto& field) { return FoldCaseEqual()(field.from.view(), name.view()); });
    if (found == copied.end()) return {};
    // The field added is the target's own, found by its new name, because the indexed field may
    // have another name in the source.
    check(fields->AddField(fieldNamed(target, found->to.view()).get()));
  }
  const auto copy = createOrThrow<IIndexEdit>(CLSID_Index);
  check(copy->put_Name(ask(index, &IIndex::get_Name)));
  check(copy->put_IsUnique(ask(index, &IIndex::get_IsUnique)));
  check(copy->put_IsAscending(ask(index, &IIndex::get_IsAscending)));
  check(copy->putref_Fields(fields.get()));
  return copy;
}

void copyIndexes(ITable& source, ITable& target, const std::vector<CopiedField>& copied) {
  std::set<std::u16string, FoldCaseLess> present;  // such as the spatial index
  for (const auto& index : indexesOf(target)) present.insert(ask(*index, &IIndex::get_Name).str());
  const Ref<IFields> fields = ask(target, &ITable::get_Fields);
  for (const auto& index : indexesOf(source)) {
    // An index whose name the target already has is skipped, even if it covers other fields.
    const bool isPresent = present.contains(ask(*index, &IIndex::get_Name).str());
    const Ref<IIndex> copy = isPresent ? nullptr : indexOfCopied(*index, *fields, copied);
    // A target that does not support adding an index ends the loop quietly, and the remaining
    // indexes are not tried.
    if (copy && !isSupported(target.AddIndex(copy.get()))) return;
  }
}

// Only the names are taken from the checker's corrected fields; its error list and any other
// corrections are ignored. Names are matched by position, so the corrected collection must have
// the same fields in the same order.
void correctNames(IFields& fields, IWorkspace& workspace) {
  const auto checker = createOrThrow<IFieldChecker>(CLSID_FieldChecker);
  check(checker->putref_ValidateWorkspace(&workspace));
  check(checker->putref_InputWorkspace(&workspace));  // otherwise every ObjectID field is renamed to OBJECTID
  Ref<IEnumFieldError> errors;
  Ref<IFields> corrected;
  check(checker->Validate(&fields, errors.out(), corrected.out()));
  std::vector<std::u16string> names;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i)
    names.push_back(ask(*fieldAt(*corrected, i), &IField::get_Name).str());
  renameFields(fields, names);
}

std::vector<vornFieldType> typesOf(IFields& fields) {
  std::vector<vornFieldType> types;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i)
    types.push_back(ask(*fieldAt(fields, i), &IField::get_Type));
  return types;
}

// Finds the fields of a new table that has renamed some of them. `map` maps them by name. If one field of a type was
// renamed, the names of the others are no proof, because a name can be shortened to another. So all fields of that type
// are mapped by their order. Returns the index of a field that is missing, or -1.
//
// `isRetyped` says what a name means that a field of another type has now: either the table has changed the type of the
// field, or another field's name was shortened to this one.
int32_t mapByType(const std::vector<vornFieldType>& types, const std::vector<vornFieldType>& createdTypes,
                  bool isRetyped, FieldMap& map) {
  // Both lists group field indexes by type, in table order. Suppose fields 1 and 2 are strings and
  // the map is 0, -1, 1, because field 1 was shortened to the name of field 2. Then `from` and
  // `to` both hold 1, 2 for strings, and pairing them by order corrects the map to 0, 1, 2.
  std::map<vornFieldType, std::vector<int32_t>> from, to;
  std::map<vornFieldType, int32_t> changed;  // the types, each with one of its fields
  for (int32_t i = 0; i < std::ssize(types); ++i) {
    const bool hasOtherType = map[i] >= 0 && createdTypes[map[i]] != types[i];
    // emplace keeps the first such field of each type, which is the one reported if the type
    // cannot be mapped.
    if (map[i] == -1 || hasOtherType) changed.emplace(types[i], i);
    // If the table is taken to have changed types, an integer field whose name now belongs to a
    // double is grouped with the doubles. Otherwise it stays with the integers and is mapped by
    // order, whatever its name found.
    from[hasOtherType && isRetyped ? createdTypes[map[i]] : types[i]].push_back(i);
  }
  for (int32_t i = 0; i < std::ssize(createdTypes); ++i) to[createdTypes[i]].push_back(i);
  for (const auto& [type, field] : changed) {
    // The new table may lack an ObjectID field. Its entry then stays as it is, and this is no
    // failure.
    if (type == vornFieldTypeOID && to[type].empty()) continue;
    // Pairing by order needs equal counts. With two strings requested and three present, nothing
    // shows which one the table added.
    if (from[type].size() != to[type].size()) return field;
    for (size_t i = 0; i < from[type].size(); ++i) {
      int32_t& index = map[from[type][i]];
      // A field that was put in this group because of its changed type got there by its name, so
      // order and name must agree. If they do not, the assumption of a changed type is wrong and
      // the caller tries the other one.
      if (types[from[type][i]] != type && index != to[type][i]) return field;  // it has not kept its name after all
      index = to[type][i];
    }
  }
  return -1;
}

}  // namespace

std::vector<int32_t> selectedFields(IFields& fields, IQueryFilter* filter) {
  const std::vector<std::u16string> names = subfieldsOf(filter);
  if (names.empty()) return fetchedFields(fields);
  // Without an ObjectID field this is -1, which no found index equals, so nothing is dropped
  // below. Other fields may be listed twice; planCopy keeps just one of each.
  const int32_t oid = objectIdIndexOf(fields);
  std::vector<int32_t> indexes;
  for (const std::u16string& name : names) {
    const int32_t index = findColumn(fields, name);
    if (index == -1) throw Failure(error::ColumnNotFound, name);
    // The ObjectID is listed once even if it is named in two ways.
    if (index != oid || !std::ranges::count(indexes, oid)) indexes.push_back(index);
  }
  return indexes;
}

bool addObjectIdToSubfields(IQueryFilter& filter, IFields& fields) {
  const std::vector<std::u16string> items = subfieldsOf(&filter);
  const int32_t oid = objectIdIndexOf(fields);
  // An empty list already fetches the ObjectID with all other fields. In a DISTINCT query, adding
  // a unique id would make every row distinct and change the result.
  if (items.empty() || oid == -1 || isDistinct(filter)) return false;
  const std::u16string name = ask(*fieldAt(fields, oid), &IField::get_Name).str();
  if (name.empty()) return false;

  const std::u16string quoted = u'"' + name + u'"';
  std::u16string list;
  bool isNamed = false, isRepeated = false;
  // An unquoted name is dropped if the field was named before, in quotes or not:
  // "NAME,OBJECTID,objectid" becomes "NAME,OBJECTID". An item in quotes is kept as it is.
  for (const std::u16string& item : items) {
    const bool isPlainName = FoldCaseEqual()(item, name);
    if (isPlainName && isNamed) {
      isRepeated = true;
      continue;
    }
    isNamed = isNamed || isPlainName || FoldCaseEqual()(item, quoted);
    addToSqlList(list, item);
  }
  if (isNamed && !isRepeated) return false;
  // The ObjectID goes in front of the text as the filter had it, so "NAME" becomes
  // "OBJECTID,NAME".
  if (!isNamed) list = name + u',' + ask(filter, &IQueryFilter::get_SubFields).str();
  check(filter.put_SubFields(BString(list)));
  return true;
}

Ref<IField> withOutputReference(const Ref<IField>& field, IQueryFilter* filter) {
  if (!filter || ask(*field, &IField::get_Type) != vornFieldTypeGeometry) return field;
  const BString name = ask(*field, &IField::get_Name);
  Ref<ISpatialReference> wanted;
  check(filter->get_OutputSpatialReference(name, wanted.out()));
  if (!wanted) return field;
  // The calls below change precision, resolution and tolerances. They work on a clone so that the
  // filter's own reference stays as its owner set it.
  const Ref<ISpatialReference> reference = cloneOf(wanted);
  check(queryOrThrow<ISpatialReferencePrecision>(reference)->put_IsHighPrecision(VARIANT_TRUE));
  const auto resolution = queryOrThrow<ISpatialReferenceResolution>(reference);
  check(resolution->CompleteResolution());
  check(resolution->SetDefaultResolution());
  check(queryOrThrow<ISpatialReferenceTolerance>(reference)->CompleteTolerances());

  const auto copy = queryOrThrow<IField>(cloneObject(field.get()));
  // The definition must come from the cloned field, since the new reference is written into it. A
  // geometry field without a definition cannot take the reference and is an error.
  const auto definition = query<IGeometryDefEdit>(ask(*copy, &IField::get_GeometryDef));
  if (!definition) throw Failure(error::NoGeometryDef, name.str());
  check(definition->putref_SpatialReference(reference.get()));
  return copy;
}

CopyPlan planCopy(IFields& fields, IFields& described, IQueryFilter* filter) {
  CopyPlan plan{.fields = createOrThrow<IFieldsEdit>(CLSID_Fields), .map = {}};
  check(resetList(plan.map, ask(fields, &IFields::get_FieldCount)));
  // -1 also serves as the mark for a field not yet added. For three fields and the selection 2, 0,
  // 2, the copy has fields 2 and 0, and the map becomes 1, -1, 0.
  std::ranges::fill(plan.map, -1);
  int32_t count = 0;
  for (const int32_t index : selectedFields(fields, filter)) {
    if (plan.map[index] != -1) continue;
    plan.map[index] = count++;
    check(plan.fields->AddField(withOutputReference(fieldAt(described, index), filter).get()));
  }
  return plan;
}

// A field of another type may already be called OBJECTID; the name then grows to OBJECTID_1, then
// OBJECTID_1_1. Adding the field at the end keeps the indexes in an existing CopyPlan map valid.
void ensureObjectId(IFieldsEdit& fields) {
  if (objectIdIndexOf(fields) != -1) return;
  std::u16string name = u"OBJECTID";
  while (fieldIndexOf(fields, name) >= 0) name += u"_1";
  check(fields.AddField(newField(name, vornFieldTypeOID).get()));
}

bool hasSubtypeDomains(ITable& table, IField& field) {
  const auto usual = ask(field, &IField::get_Domain);
  // A field without a usual domain has none that could mislead, so the subtypes are not even asked
  // for.
  const Ref<IClassSubtypes> subtypes = usual ? subtypesOf(table) : nullptr;
  if (!subtypes) return false;
  const BString name = ask(field, &IField::get_Name);
  const auto all = queryOrThrow<IEnumSubtype>(ask(*subtypes, &IClassSubtypes::get_Subtypes));
  int32_t code = 0;
  for (BString subtype; fetched(all->Next(&code, subtype.out()));) {
    Ref<IDomain> domain;
    check(subtypes->get_Domain(code, name, domain.out()));
    if (!equalObjects(domain.get(), usual.get())) return true;
  }
  return false;
}

void removeSubtypeDomains(ITable& source, IFields& fields, const FieldMap& map, Subtypes subtypes) {
  const Ref<IClassSubtypes> ofSource = subtypesOf(source);
  if (!ofSource) return;
  const int32_t codes = map.at(ask(*ofSource, &IClassSubtypes::get_SubtypeFieldIndex));
  // The subtypes survive only if their field is in the copy with a type that holds the codes, the
  // same condition as in copySubtypes. The domains can then stay.
  if (subtypes == Subtypes::Copied && codes != -1 && holdsSubtypeCodes(*fieldAt(fields, codes))) return;
  const Ref<IFields> from = ask(source, &ITable::get_Fields);
  for (int32_t i = 0; i < std::ssize(map); ++i) {
    if (map[i] == -1) continue;
    const Ref<IField> field = fieldAt(*from, i), copied = fieldAt(fields, map[i]);
    // The caller may have chosen another domain for the copy.
    const bool isInherited =
        equalObjects(ask(*copied, &IField::get_Domain).get(), ask(*field, &IField::get_Domain).get());
    if (!isInherited || !hasSubtypeDomains(source, *field)) continue;
    // planCopy may have added the source's own field object, so the domain is removed from a clone
    // that then takes its place.
    const auto copy = queryOrThrow<IFieldEdit>(cloneObject(copied.get()));
    check(copy->putref_Domain(nullptr));
    check(queryOrThrow<IFieldsEdit>(&fields)->putref_Field(map[i], copy.get()));
  }
}

void renameTakenDomains(IFields& fields, IWorkspace& workspace) {
  // A workspace that keeps no domains has no names to clash with, so the count below is 0 and the
  // fields stay unchanged.
  const auto stored = query<IWorkspaceDomains>(&workspace);
  std::vector<Ref<IDomain>> chosen;  // one of each name, since all domains of a name are now equal
  for (int32_t i = 0, count = stored ? ask(fields, &IFields::get_FieldCount) : 0; i < count; ++i) {
    const Ref<IField> field = fieldAt(fields, i);
    const auto domain = ask(*field, &IField::get_Domain);
    if (!domain) continue;
    // Passing `chosen` also catches clashes within the copy. If two joined tables have different
    // domains called Status, the first keeps the name and the second becomes Status_1, although
    // the workspace has neither.
    const Ref<IDomain> usable = withUsableName(domain, *stored, chosen);
    const auto hasItsName = [&](const Ref<IDomain>& other) { return FoldCaseEqual()(nameOf(*other), nameOf(*usable)); };
    if (std::ranges::none_of(chosen, hasItsName)) chosen.push_back(usable);
    // withUsableName returns the same object if nothing had to change, so comparing the references
    // is enough.
    if (usable == domain) continue;
    const auto copy = queryOrThrow<IFieldEdit>(cloneObject(field.get()));
    check(copy->putref_Domain(usable.get()));
    check(queryOrThrow<IFieldsEdit>(&fields)->putref_Field(i, copy.get()));
  }
}

// `create` may run three times: with the given names, with those of namesInNewTable, and with
// those of the checker. It must therefore read `fields` anew on each call. A null result from the
// first two calls counts as a refusal, too.
Ref<ITable> createWithCorrectNames(IFields& fields, IWorkspace& workspace, const std::function<Ref<ITable>()>& create) {
  const auto createUnlessNamesAreRefused = [&]() -> Ref<ITable> {
    try {
      return create();
    } catch (const Failure& failure) {
      // Only errors about names lead to another attempt. Any other failure is thrown on, as new
      // names would not cure it.
      const HRESULT result = failure.result;
      if (result != error::InvalidFieldName && result != error::FieldNameIsKeyword && result != error::FieldExists)
        throw;
    }
    // Clears the thread's COM error object, so that the refused attempt leaves no message behind
    // if a later one succeeds.
    static_cast<void>(SetErrorInfo(0, nullptr));
    return {};
  };
  if (Ref<ITable> table = createUnlessNamesAreRefused()) return table;
  renameFields(fields, namesInNewTable(fields));
  if (Ref<ITable> table = createUnlessNamesAreRefused()) return table;
  correctNames(fields, workspace);  // a back end may have rules of its own
  // This last call is outside the handler, so a refusal now reaches the caller.
  return create();
}

void refuseNewTable(ITable& table, std::u16string_view name) {
  // The result of the deletion is ignored, so that the caller gets the error below in any case.
  if (const auto dataset = query<IDataset>(&table)) static_cast<void>(dataset->Delete());
  throw Failure(error::NotSupported, u"The workspace has created the table " + std::u16string(name) +
                                         u" with other fields than were requested.");
}

FieldMap locateInNewTable(IFields& fields, ITable& table) {
  const Ref<IFields> created = ask(table, &ITable::get_Fields);
  const FieldMap named = mapFieldsByName(fields, *created);
  FieldMap map = named;
  // If every name was found, the map is accepted as it is, even where types differ.
  if (std::ranges::count(named, -1)) {
    const std::vector<vornFieldType> types = typesOf(fields), createdTypes = typesOf(*created);
    if (const int32_t missing = mapByType(types, createdTypes, true, map); missing >= 0) {
      // A failed attempt may have changed part of the map, so the second reading starts again from
      // the matches by name. If it fails as well, the error names the field that the first attempt
      // missed.
      map = named;
      if (mapByType(types, createdTypes, false, map) >= 0)
        throw Failure(error::FieldNotFound, ask(*fieldAt(fields, missing), &IField::get_Name).str());
    }
  }
  std::vector<std::u16string> names;
  for (int32_t i = 0; i < std::ssize(map); ++i) {
    names.push_back(ask(*fieldAt(fields, i), &IField::get_Name).str());
    if (map[i] == -1) continue;
    const std::u16string name = ask(*fieldAt(*created, map[i]), &IField::get_Name).str();
    // A difference in case alone does not count as renaming, so the field keeps its spelling.
    if (!FoldCaseEqual()(names.back(), name)) names.back() = name;
  }
  renameFields(fields, names);
  return map;
}

void copySubtypesAndIndexes(ITable& source, ITable& target, const FieldMap& map) {
  const Ref<IClassSubtypes> from = subtypesOf(source);
  const auto to = query<IClassSubtypes>(&target);
  const std::vector<CopiedField> copied = namesOfCopied(source, target, map);
  // Subtypes need support on both sides, while indexes are copied regardless. If the target's
  // workspace offers no domains, copySubtypes receives null and passes clones to the table.
  if (from && to)
    copySubtypes(*from, *to, *ask(source, &ITable::get_Fields), *ask(target, &ITable::get_Fields),
                 query<IWorkspaceDomains>(workspaceOfTable(&target)).get(), copied);
  copyIndexes(source, target, copied);
}

}  // namespace vorn
