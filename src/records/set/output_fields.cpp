/*
 * Builds the collection of fields for output in two steps. selectOutputFields picks fields from
 * those of the cursor or the source, pairs each with its index in the rows and keeps the filter's
 * spatial reference in step with the geometry field. withOutputNames then puts the caller's
 * aliases and names on a copy.
 */
#include "records/set/output_fields.h"

#include "core/tables/table_copy.h"
#include "framework/text/text.h"
#include "records/set/record_fields.h"

namespace vorn {
namespace {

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

OutputFields selectOutputFields(const RecordSource& source, ICursor* cursor, FieldSelection selection) {
  const Ref<IFields> described = source.knownFields();
  const Ref<IFields> ofRows = cursor ? ask(*cursor, &ICursor::get_Fields) : described;
  if (!ofRows) throw Failure(E_FAIL);
  const bool usesSubfields = selection == FieldSelection::Subfields;
  IQueryFilter* filter = source.filter().get();
  // These index ofRows and remain right when a field is replaced below by the record set's own
  // description.
  std::vector<int32_t> indexes = selectedFields(*ofRows, usesSubfields ? filter : nullptr);

  Ref<IFieldsEdit> fields;
  check(create(CLSID_Fields, fields));
  for (const int32_t index : indexes) {
    Ref<IField> field = fieldAt(*ofRows, index);
    // The record set's own description of a field, such as its alias, takes precedence over the cursor's.
    if (usesSubfields && described && described != ofRows)
      if (const int32_t same = fieldIndexOf(*described, ask(*field, &IField::get_Name).view()); same != -1)
        field = fieldAt(*described, same);
    const Ref<IField> output = withOutputReference(field, filter);
    check(fields->AddField(output.get()));
    // A different field came back, so the filter gets its reference too; the shapes could
    // otherwise arrive in another reference than the output field describes.
    if (output != field)
      check(filter->putref_OutputSpatialReference(ask(*output, &IField::get_Name),
                                                  referenceIn(*ask(*output, &IField::get_GeometryDef)).get()));
  }
  if (const Ref<ITable> table = source.storedTable())
    removeSubtypeDomains(*table, *fields, mapFieldsByName(*ask(*table, &ITable::get_Fields), *fields), Subtypes::Lost);
  return {fields, std::move(indexes)};
}

// Aliases go first, because both maps are looked up by the current name of a field. If the name
// map turns NAME into TITLE, an alias entry for NAME would no longer be found after the renaming.
Ref<IFields> withOutputNames(const RecordSetState& state, Ref<IFields> fields) {
  if (state.aliases.isApplied)
    fields =
        withMapApplied(*fields, state.aliases.entries.get(),
                       [](IFieldEdit& field, std::u16string_view, BSTR alias) { check(field.put_AliasName(alias)); });
  if (state.names.isApplied)
    fields =
        withMapApplied(*fields, state.names.entries.get(), [](IFieldEdit& field, std::u16string_view old, BSTR name) {
          // A new name that differs only in case is not applied.
          if (!FoldCaseEqual()(old, view(name))) check(field.put_Name(name));
        });
  return fields;
}

}  // namespace vorn
