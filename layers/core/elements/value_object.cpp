#include "core/elements/value_object.h"

#include <map>

#include <vorn/collections.h>
#include <vorn/schema.h>

#include "core/persistence/copies.h"
#include "core/schema/field_lookup.h"
#include "framework/collections/elements.h"
#include "framework/streams/stream_bytes.h"
#include "platform/or_throw.h"
#include "platform/values/byte_array.h"

namespace vorn {
namespace {

Ref<IUnknown> copyOfArray(IArray& array) {
  Ref<IArray> copy;
  check(create(CLSID_Array, copy));
  for (const auto& element : elementsAs<IUnknown>(&array)) check(copy->Add(deepCopy(element.get()).get()));
  return copy;
}

// A copied field shares its domain, which refers to its workspace. Fields that have a domain in common also share its
// copy: a domain can have many codes.
void copyDomains(IFields& fields) {
  std::map<IDomain*, Ref<IDomain>> copies;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i) {
    const Ref<IField> field = fieldAt(fields, i);
    const Ref<IDomain> domain = ask(*field, &IField::get_Domain);
    if (!domain) continue;
    Ref<IDomain>& copy = copies[domain.get()];
    if (!copy) copy = cloneOf(domain);
    check(queryOrThrow<IFieldEdit>(field)->putref_Domain(copy.get()));
  }
}

std::string xmlOf(IUnknown* object) {
  std::string xml;
  check(saveXml(object, u"Value", nullptr, xml));
  return xml;
}

}  // namespace

Ref<IUnknown> deepCopy(IUnknown* object) {
  if (!object) return nullptr;
  if (const auto array = query<IArray>(object)) return copyOfArray(*array);
  if (auto copy = cloneObject(object)) {
    if (const auto fields = query<IFields>(copy)) copyDomains(*fields);
    return copy;
  }
  Ref<IUnknown> copy;
  const HRESULT result = CloneThroughStream(object, copy.out());
  if (result == E_INVALIDARG) throw Failure(E_NOINTERFACE);
  check(result);
  return copy;
}

bool hasSameXml(IUnknown* a, IUnknown* b) { return xmlOf(a) == xmlOf(b); }

void nameElements(IUnknown* array, const char16_t* typeName) {
  if (const auto elements = query<IArrayElementType>(array))
    tolerate(elements->put_TypeName(BString(typeName)));  // an array may refuse the name
}

HRESULT putStreamed(const DocumentPlace& place, const ElementName& name, IUnknown* object) noexcept {
  return guard([&] {
    const Ref<IStream> stream = memoryStreamOf({});
    check(SaveObject(object, stream.get(), false));
    check(stream->Seek(0, SeekFrom::Start, nullptr));
    const Variant bytes = byteArrayOf(readToEnd(*stream));
    check(place.xml()->AddByteArray(name.xml, bytes.parray));
  });
}

HRESULT getStreamed(const DocumentPlace& place, const ElementName& name, Ref<IUnknown>& object) noexcept {
  int32_t index = 0;
  if (place.xml()->Find(name.xml, &index) != S_OK) return S_OK;
  return guard([&] {
    Variant bytes;
    check(place.xml()->GetByteArray(index, &bytes.parray));
    if (!bytes.parray) throw Failure(E_POINTER);
    bytes.vt = VT_ARRAY | VT_UI1;
    const std::span<const char> content = elementsOf<char>(bytes);
    check(read(memoryStreamOf({content.data(), content.size()}).get(), object));
  });
}

}  // namespace vorn
