#include "records/set/output_fields.h"

#include <algorithm>
#include <numeric>

#include <vorn/spatial_reference.h>

#include "core/relationships/key_search.h"
#include "core/sql/sql.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/list_size.h"
#include "framework/text/delimited_list.h"
#include "framework/text/text.h"
#include "records/set/record_fields.h"

namespace vorn {
namespace {

// Returns an empty list if the filter fetches every field, as with "", "*" and "Table.*".
std::vector<std::u16string> subfieldsOf(IQueryFilter* filter) {
  if (!filter) return {};
  const BString list = ask(*filter, &IQueryFilter::get_SubFields);
  const std::vector<std::u16string_view> items = DelimitedList(list.view());
  const auto isAll = [](std::u16string_view item) { return item == u"*" || item.ends_with(u".*"); };
  if (std::ranges::any_of(items, isAll) || std::ranges::all_of(items, &std::u16string_view::empty)) return {};
  return {items.begin(), items.end()};
}

std::vector<int32_t> fetchedIndexes(IFields& fields) {
  const bool hasMap = query<IFieldsInfo>(&fields) != nullptr;
  const std::span<const int32_t> slots = hasMap ? fieldMapOf(fields) : std::span<const int32_t>();
  std::vector<int32_t> indexes;
  check(resetList(indexes, hasMap ? static_cast<int32_t>(slots.size()) : ask(fields, &IFields::get_FieldCount)));
  std::iota(indexes.begin(), indexes.end(), 0);
  if (hasMap) std::erase_if(indexes, [&](int32_t index) { return slots[index] < 0; });
  return indexes;
}

// Skips names that match no field. The ObjectID is listed once even if it is named in two ways.
std::vector<int32_t> namedIndexes(IFields& fields, const std::vector<std::u16string>& names, ITable* table) {
  const int32_t oid = FieldRoles(fields).oid;
  std::vector<int32_t> indexes;
  for (const std::u16string& name : names) {
    int32_t index = fieldIndexOf(fields, name);
    if (index == -1)
      check(fields.FindFieldWithSyntax(query<ISQLSyntax>(workspaceOfTable(table)).get(), BString(name), &index));
    if (index != -1 && (index != oid || !std::ranges::count(indexes, oid))) indexes.push_back(index);
  }
  return indexes;
}

Ref<IField> withOutputReference(const Ref<IField>& field, IQueryFilter* filter) {
  if (!filter || ask(*field, &IField::get_Type) != vornFieldTypeGeometry) return field;
  const BString name = ask(*field, &IField::get_Name);
  Ref<ISpatialReference> wanted;
  check(filter->get_OutputSpatialReference(name, wanted.out()));
  if (!wanted) return field;
  const Ref<ISpatialReference> reference = cloneOf(wanted);
  check(queryOrThrow<ISpatialReferencePrecision>(reference)->put_IsHighPrecision(VARIANT_TRUE));
  const auto resolution = queryOrThrow<ISpatialReferenceResolution>(reference);
  check(resolution->CompleteResolution());
  check(resolution->SetDefaultResolution());
  check(queryOrThrow<ISpatialReferenceTolerance>(reference)->CompleteTolerances());

  const auto copy = queryOrThrow<IField>(cloneObject(field.get()));
  const auto definition = query<IGeometryDefEdit>(ask(*copy, &IField::get_GeometryDef));
  if (!definition) throw Failure(error::NoGeometryDef, name.str());
  check(definition->putref_SpatialReference(reference.get()));
  check(filter->putref_OutputSpatialReference(name, reference.get()));
  return copy;
}

// Returns a copy of the fields, after calling `change` for each one that the map has a string for.
template <class Change>
Ref<IFields> withMapApplied(IFields& fields, IPropertySet* map, Change&& change) {
  if (!map) throw Failure(E_FAIL);
  Ref<IFields> copy = copyOfFields(fields);
  for (int32_t i = 0, count = ask(*copy, &IFields::get_FieldCount); i < count; ++i) {
    const auto field = queryOrThrow<IFieldEdit>(fieldAt(*copy, i));
    const BString name = ask(*field, &IField::get_Name);
    if (name.empty()) throw Failure(E_POINTER);
    Variant value;
    if (hasValue(map->GetProperty(name, value.out())) && value.vt == VT_BSTR && !view(value.bstrVal).empty())
      change(*field, name.view(), value.bstrVal);
  }
  return copy;
}

}  // namespace

bool addObjectIdToSubfields(const RecordSource& source) {
  IQueryFilter* filter = source.filter().get();
  const std::vector<std::u16string> items = subfieldsOf(filter);
  const int32_t oid = source.roles().oid;
  if (items.empty() || oid == -1 || isDistinct(*filter)) return false;
  const std::u16string name = ask(*fieldAt(*source.knownFields(), oid), &IField::get_Name).str();
  if (name.empty()) return false;

  const std::u16string quoted = u'"' + name + u'"';
  std::u16string list;
  bool isNamed = false, isRepeated = false;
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
  if (!isNamed) list = name + u',' + ask(*filter, &IQueryFilter::get_SubFields).str();
  check(filter->put_SubFields(BString(list)));
  return true;
}

OutputFields selectOutputFields(const RecordSource& source, ICursor* cursor, FieldSelection selection) {
  const Ref<IFields> described = source.knownFields();
  const Ref<IFields> ofRows = cursor ? ask(*cursor, &ICursor::get_Fields) : described;
  if (!ofRows) throw Failure(E_FAIL);
  const bool usesSubfields = selection == FieldSelection::Subfields;
  const std::vector<std::u16string> names = subfieldsOf(usesSubfields ? source.filter().get() : nullptr);
  std::vector<int32_t> indexes =
      names.empty() ? fetchedIndexes(*ofRows) : namedIndexes(*ofRows, names, source.storedTable().get());

  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const int32_t index : indexes) {
    Ref<IField> field = fieldAt(*ofRows, index);
    // The record set's own description of a field, such as its alias, takes precedence over the cursor's.
    if (usesSubfields && described && described != ofRows)
      if (const int32_t same = fieldIndexOf(*described, ask(*field, &IField::get_Name).view()); same != -1)
        field = fieldAt(*described, same);
    check(fields->AddField(withOutputReference(field, source.filter().get()).get()));
  }
  return {fields, std::move(indexes)};
}

Ref<IFields> withOutputNames(const RecordSetState& state, Ref<IFields> fields) {
  if (state.aliases.isApplied)
    fields =
        withMapApplied(*fields, state.aliases.entries.get(),
                       [](IFieldEdit& field, std::u16string_view, BSTR alias) { check(field.put_AliasName(alias)); });
  if (state.names.isApplied)
    fields =
        withMapApplied(*fields, state.names.entries.get(), [](IFieldEdit& field, std::u16string_view old, BSTR name) {
          if (!FoldCaseEqual()(old, view(name))) check(field.put_Name(name));
        });
  return fields;
}

}  // namespace vorn
