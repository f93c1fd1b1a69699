// The stream, XML and JSON formats of a field collection.
#include <vorn/collection_classes.h>
#include <vorn/collections.h>

#include "schema/fields/field.h"
#include "schema/fields/fields.h"

namespace vorn {
namespace {
using Item = StreamForm<FieldSet>::Item;
}  // namespace

const StreamForm<FieldSet> FieldSet::streamForm(
    {{.fromDocument = 1, .version = 2}},
    {
        Item(&FieldSet::fields_).reading(std::mem_fn(&FieldSet::loadFields)),
        Item(std::mem_fn(&FieldSet::saveFieldMap), std::mem_fn(&FieldSet::loadFieldMap)).since(2),
    });

const DocumentForm<FieldSet> FieldSet::documentForm = {
    {u"FieldArray", nullptr, std::mem_fn(&FieldSet::writeFieldArray), std::mem_fn(&FieldSet::readFieldArray)},
};

HRESULT FieldSet::loadFields(IStream* stream) noexcept {
  std::vector<Ref<IField>> fields;
  RETURN_IF_FAILED(read(stream, fields));
  return putAll(std::move(fields));
}

HRESULT FieldSet::saveFieldMap(IStream* stream) const noexcept {
  return QxStreamWrite(stream, fieldMap_.data(), fieldMap_.size() * sizeof(int32_t));
}

HRESULT FieldSet::loadFieldMap(IStream* stream) noexcept {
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
  const auto array = create<IFieldArray>(CLSID_FieldArray);
  if (!array) return E_FAIL;
  for (const Ref<IField>& field : fields_) RETURN_IF_FAILED(array->Add(field.get()));
  return place.put(name, array.get());
}

HRESULT FieldSet::readFieldArray(const DocumentPlace& place, const ElementName& name) noexcept {
  Ref<IUnknown> object;
  bool found = false;
  RETURN_IF_FAILED(place.get(name, u"ArrayOfField", object, found));
  // The array is the only child, so it is accepted under any name.
  if (!found)
    RETURN_IF_FAILED(place.xml()->GetObject(0, BString(c_xml_ns_vorn), BString(u"ArrayOfField"), object.out()));
  const auto array = query<IFieldArray>(object);
  if (!array) return E_NOINTERFACE;
  return guard([&] {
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
  return options && succeeded(options->GetProperty(BString(u"serializationObjective"), objective.out())) &&
         objective.vt == VT_BSTR && MerivalUtil::CompareFoldCase(view(objective.bstrVal), u"fsRestAPI") == 0;
}

HRESULT findServed(IPropertySet& served, IField& field, bool& found) noexcept {
  BString name, jsonName;
  Variant value;
  RETURN_IF_FAILED(field.get_Name(name.out()));
  RETURN_IF_FAILED(jsonNameOf(name, jsonName));
  found = succeeded(served.GetProperty(jsonName, value.out())) || succeeded(served.GetProperty(name, value.out()));
  return S_OK;
}

}  // namespace

HRESULT FieldSet::SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept {
  if (!json) return E_POINTER;
  Ref<IPropertySet> served;
  if (isForServices(options)) {
    Variant names;
    if (succeeded(options->GetProperty(BString(u"fieldNames"), names.out())) && names.vt == VT_UNKNOWN)
      served = query<IPropertySet>(names.punkVal);
    if (!served) return error::PropertyNotFound;
  }
  Ref<IJSONArray> array;
  RETURN_IF_FAILED(json->PutNewArray(BString(u"fieldArray"), array.out()));
  if (!array) return E_POINTER;
  for (const Ref<IField>& field : fields_) {
    if (!field) continue;
    bool isServed = true;
    if (served) RETURN_IF_FAILED(findServed(*served, *field, isServed));
    if (!isServed) continue;
    Ref<IJSONObject> element;
    RETURN_IF_FAILED(array->AddNewObject(element.out()));
    const auto writer = query<IJSONObjectSerialize>(field);
    if (!writer) return E_NOINTERFACE;
    RETURN_IF_FAILED(writer->SerializeJSONObject(options, element.get()));
  }
  return S_OK;
}

HRESULT FieldSet::DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept {
  if (!json) return E_POINTER;
  const bool shapeLast = isForServices(options);
  Ref<IJSONArray> array;
  VARIANT_BOOL found = VARIANT_FALSE;
  RETURN_IF_FAILED(json->TryGetAsArray(BString(u"fieldArray"), array.out(), &found));
  if (!array) return S_OK;
  int32_t count = 0;
  RETURN_IF_FAILED(array->get_Count(&count));
  Ref<IField> shape;
  const auto readElements = [&]() -> HRESULT {
    for (int32_t i = 0; i < count; ++i) {
      Ref<IJSONObject> element;
      RETURN_IF_FAILED(array->GetAsObject(i, element.out()));
      const auto field = create<IField>(CLSID_Field);
      const auto reader = query<IJSONObjectSerialize>(field);
      if (!reader) return E_FAIL;
      RETURN_IF_FAILED(reader->DeserializeJSONObject(options, element.get()));
      vornFieldType type = vornFieldTypeInteger;
      static_cast<void>(field->get_Type(&type));
      if (shapeLast && type == vornFieldTypeGeometry)
        shape = field;
      else
        RETURN_IF_FAILED(append(field.get()));
    }
    return shape ? append(shape.get()) : S_OK;
  };
  const size_t before = fields_.size();
  const HRESULT result = readElements();
  if (failed(result))
    fields_.resize(before);  // add all fields or none
  else
    layOut();
  return result;
}

}  // namespace vorn
