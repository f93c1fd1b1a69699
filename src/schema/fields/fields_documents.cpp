// The stream, XML and JSON formats of a field collection.
#include <vorn/collection_classes.h>
#include <vorn/collections.h>

#include "platform/or_throw.h"
#include "platform/values/text_literal.h"
#include "schema/fields/field.h"
#include "schema/fields/fields.h"

namespace vorn {
namespace {
using Item = StreamForm<FieldSet>::Item;
}  // namespace

// The fields must come before the map, since loading them gives the map its length.
const StreamForm<FieldSet> FieldSet::streamForm(
    {{.fromDocument = 1, .version = 2}},
    {
        Item(&FieldSet::fields_).reading(std::mem_fn(&FieldSet::loadFields)),
        Item(std::mem_fn(&FieldSet::saveFieldMap), std::mem_fn(&FieldSet::loadFieldMap)).since(2),
    });

// The array has no JSON name because the JSON methods below handle that format themselves.
const DocumentForm<FieldSet> FieldSet::documentForm = {
    {u"FieldArray", nullptr, std::mem_fn(&FieldSet::writeFieldArray), std::mem_fn(&FieldSet::readFieldArray)},
};

HRESULT FieldSet::loadFields(IStream* stream) noexcept {
  // The fields are read into a local list, so a broken stream leaves the current fields alone.
  // putAll then applies the checks for a fixed collection and a second OID field.
  std::vector<Ref<IField>> fields;
  RETURN_IF_FAILED(read(stream, fields));
  return putAll(std::move(fields));
}

HRESULT FieldSet::saveFieldMap(IStream* stream) const noexcept {
  // No count is written, because the length follows from the number of fields: three fields give
  // 12 bytes.
  return QxStreamWrite(stream, fieldMap_.data(), fieldMap_.size() * sizeof(int32_t));
}

HRESULT FieldSet::loadFieldMap(IStream* stream) noexcept {
  // Overwrites the identity map that putAll has just created, and relies on its size.
  const HRESULT result = QxStreamRead(stream, fieldMap_.data(), fieldMap_.size() * sizeof(int32_t));
  if (failed(result)) static_cast<void>(DeleteAllFields());  // a partial map would misplace row values
  return result;
}

// Unlike other classes, a field collection is dirty after loading.
HRESULT FieldSet::Load(IStream* stream) noexcept {
  RETURN_IF_FAILED(Streamed::Body<FieldSet>::Load(stream));
  dirty_ = true;
  return S_OK;
}

HRESULT FieldSet::writeFieldArray(const DocumentPlace& place, const ElementName& name) const noexcept {
  Ref<IFieldArray> array;
  RETURN_IF_FAILED(create(CLSID_FieldArray, array));
  for (const Ref<IField>& field : fields_) RETURN_IF_FAILED(array->Add(field.get()));
  return place.put(name, array.get());
}

HRESULT FieldSet::readFieldArray(const DocumentPlace& place, const ElementName& name) noexcept {
  Ref<IUnknown> object;
  bool found = false;
  RETURN_IF_FAILED(place.get(name, u"ArrayOfField", object, found));
  // The array is the only child, so it is accepted under any name.
  if (!found)
    RETURN_IF_FAILED(place.xml()->GetObject(0, operator""_bstr<c_xml_ns_vorn>(), u"ArrayOfField"_bstr, object.out()));
  const auto array = query<IFieldArray>(object);
  // Covers both a missing object and one of the wrong class.
  if (!array) return E_NOINTERFACE;
  return guard([&] {
    // The elements are collected first, so a failure at a later one leaves the collection as it
    // was.
    std::vector<Ref<IField>> fields(ask(*array, &IFieldArray::get_Count));
    for (int32_t i = 0; i < std::ssize(fields); ++i) check(array->get_Element(i, fields[i].out()));
    return putAll(std::move(fields));
  });
}

// --- JSON ----------------------------------------------------------------------------------------------

namespace {

// JSON for services includes only the fields that the option "fieldNames" lists by their JSON names or their own
// names. When it is read, the geometry field is moved to the end.
bool isForServices(IPropertySet* options) {
  Variant objective;
  // Without options the JSON is not for services. The objective is compared without regard to
  // case.
  return options && hasValue(options->GetProperty(u"serializationObjective"_bstr, objective.out())) &&
         objective.vt == VT_BSTR && MerivalUtil::CompareFoldCase(view(objective.bstrVal), u"fsRestAPI") == 0;
}

bool isServed(IPropertySet& served, IField& field) {
  const BString name = ask(field, &IField::get_Name);
  BString jsonName;
  Variant value;
  check(jsonNameOf(name, jsonName));
  // Only the presence of the property counts, not its value. The JSON name is tried first, then
  // the field's own name.
  return hasValue(served.GetProperty(jsonName, value.out())) || hasValue(served.GetProperty(name, value.out()));
}

}  // namespace

HRESULT FieldSet::SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept {
  if (!json) return E_POINTER;
  return guard([&] {
    Ref<IPropertySet> served;
    if (isForServices(options)) {
      Variant names;
      if (hasValue(options->GetProperty(u"fieldNames"_bstr, names.out())) && names.vt == VT_UNKNOWN)
        served = query<IPropertySet>(names.punkVal);
      // JSON for services cannot be written without the list of names. Writing every field instead
      // would ignore the caller's selection.
      if (!served) return error::PropertyNotFound;
    }
    Ref<IJSONArray> array;
    check(json->PutNewArray(u"fieldArray"_bstr, array.out()));
    for (const Ref<IField>& field : fields_) {
      // Empty positions are left out, so positions in the JSON array can differ from those in the
      // collection. Without a list of names, every other field is written.
      if (!field || (served && !isServed(*served, *field))) continue;
      Ref<IJSONObject> element;
      check(array->AddNewObject(element.out()));
      check(queryOrThrow<IJSONObjectSerialize>(field)->SerializeJSONObject(options, element.get()));
    }
    return S_OK;
  });
}

// Adds the fields of the array to those already present, whereas loading a stream or XML replaces
// them. If the array is missing, nothing changes and the call succeeds.
HRESULT FieldSet::DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept {
  RETURN_IF_FAILED(requireChangeable());
  if (!json) return E_POINTER;
  Ref<IJSONArray> array;
  VARIANT_BOOL found = VARIANT_FALSE;
  RETURN_IF_FAILED(json->TryGetAsArray(u"fieldArray"_bstr, array.out(), &found));
  if (!array) return S_OK;
  int32_t count = 0;
  RETURN_IF_FAILED(array->get_Count(&count));
  // Marks where the new fields begin, for the rollback below.
  const size_t before = fields_.size();
  const HRESULT result = guard([&] {
    const bool shapeLast = isForServices(options);
    Ref<IField> shape;
    for (int32_t i = 0; i < count; ++i) {
      Ref<IJSONObject> element;
      check(array->GetAsObject(i, element.out()));
      const auto field = createOrThrow<IField>(CLSID_Field);
      check(queryOrThrow<IJSONObjectSerialize>(field)->DeserializeJSONObject(options, element.get()));
      // The geometry field is held back until the loop ends. OID, Shape, Name thus becomes OID,
      // Name, Shape.
      if (shapeLast && ask(*field, &IField::get_Type) == vornFieldTypeGeometry)
        shape = field;
      else
        check(append(field.get()));
    }
    if (shape) check(append(shape.get()));
    // One call is enough for the whole batch, because append leaves the map and value types at
    // their old length.
    layOut();
  });
  // Cutting the list is a full rollback. The map and value types still have their old size, since
  // layOut runs last, and append has already emptied the name indexes.
  if (failed(result)) fields_.resize(before);  // add all fields or none
  return result;
}

}  // namespace vorn
