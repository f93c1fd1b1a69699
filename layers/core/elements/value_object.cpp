#include "core/elements/value_object.h"

#include <map>

#include <vorn/collections.h>

#include "core/persistence/copies.h"
#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/schema/geometry_types.h"
#include "framework/collections/elements.h"
#include "framework/streams/stream_bytes.h"
#include "platform/or_throw.h"
#include "platform/overloaded.h"
#include "platform/values/byte_array.h"
#include "platform/values/guid_text.h"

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

NamedValues namesOf(vornFieldType) { return kFieldTypeNames; }
NamedValues namesOf(vornGeometryType) { return kGeometryTypeNames; }

bool writesDefinitionOnly(const DocumentPlace& place) {
  const auto isSet = [&](const char16_t* flag) {
    VARIANT_BOOL value = VARIANT_FALSE;
    return hasValue(place.xml()->GetFlag(BString(flag), &value)) && value;
  };
  return isSet(u"DuzizidudodCatalog") && !isSet(u"ForClone");
}

HRESULT putStreamed(const DocumentPlace& place, const ElementName& name, IUnknown* object) {
  const Ref<IStream> stream = memoryStreamOf({});
  check(SaveObject(object, stream.get(), false));
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  const Variant bytes = byteArrayOf(readToEnd(*stream));
  return place.xml()->AddByteArray(name.xml, bytes.parray);
}

Ref<IUnknown> getStreamed(const DocumentPlace& place, const ElementName& name, bool& found) {
  int32_t index = 0;
  found = place.xml()->Find(name.xml, &index) == S_OK;
  if (!found) return nullptr;
  Variant bytes;
  check(place.xml()->GetByteArray(index, &bytes.parray));
  if (!bytes.parray) throw Failure(E_POINTER);
  bytes.vt = VT_ARRAY | VT_UI1;
  const std::span<const char> content = elementsOf<char>(bytes);
  Ref<IUnknown> object;
  check(read(memoryStreamOf({content.data(), content.size()}).get(), object));
  return object;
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

HRESULT ValueProperty::write(const DocumentPlace& place) const {
  if (isKeptApart_ && writesDefinitionOnly(place)) return S_OK;
  const ElementName name{BString(name_), {}};
  const auto put = [&](const auto& value) { return place.put(name, value); };
  const auto putName = [&](auto type) {
    const char16_t* text = nameOf(namesOf(type), type);
    return text ? put(std::u16string_view(text)) : S_OK;
  };
  const HRESULT result = std::visit(
      Overloaded{[&](const BString* text) { return text->empty() ? S_OK : put(*text); },
                 [&](const Variant* value) { return value->vt == VT_EMPTY ? S_OK : put(*value); },
                 [&](const Guid* id) { return *id == Guid{} ? S_OK : put(FormatGuidString(*id)); },
                 [&](const VARIANT_BOOL* flag) { return put(*flag != VARIANT_FALSE); },
                 [&](const vornFieldType* type) { return putName(*type); },
                 [&](const vornGeometryType* type) { return putName(*type); },
                 [&](const auto* number) { return put(*number); },
                 [&](const Object& object) {
                   IUnknown* const value = object.get();
                   if (!value) return S_OK;
                   if (!object.typeName) return putStreamed(place, name, value);
                   if (const auto elements = query<IArrayElementType>(value))
                     tolerate(elements->put_TypeName(BString(object.typeName)));  // an array may refuse the name
                   return put(value);
                 }},
      member_);
  check(result);
  return result;
}

void ValueProperty::read(const DocumentPlace& place) const {
  const ElementName name{BString(name_), {}};
  bool found = false;
  const auto get = [&]<class T>(T value, auto&& take) {
    check(place.get(name, value, found));
    if (found) take(value);
  };
  const auto getNamed = [&](auto& type) {
    get(BString(), [&](const BString& text) {
      int32_t value = 0;
      if (!valueOf(namesOf(type), text.view(), value))
        check(refuse<IXMLSerialize>(error::InvalidRestParameter, text.view()));
      type = static_cast<std::remove_reference_t<decltype(type)>>(value);
    });
  };
  std::visit(Overloaded{[&]<class T>(T* member) { get(T(), [&](T& value) { *member = std::move(value); }); },
                        [&](VARIANT_BOOL* member) { get(false, [&](bool value) { *member = flag(value); }); },
                        [&](Guid* id) {
                          get(BString(), [&](const BString& text) { check(VORN_CLSIDFromString(text.view(), *id)); });
                        },
                        [&](vornFieldType* type) { getNamed(*type); }, [&](vornGeometryType* type) { getNamed(*type); },
                        [&](const Object& member) {
                          Ref<IUnknown> object;
                          if (member.typeName)
                            check(place.get(name, member.typeName, object, found));
                          else
                            object = getStreamed(place, name, found);
                          if (found) member.set(object.get());
                        }},
             member_);
}

void ValueProperty::copyFrom(const ValueProperty& source) const {
  std::visit(
      Overloaded{[&]<class T>(T* member) { *member = *std::get<T*>(source.member_); },
                 [&](const Object& member) { member.set(deepCopy(std::get<Object>(source.member_).get()).get()); }},
      member_);
}

void ValueProperty::moveFrom(const ValueProperty& source) const noexcept {
  std::visit(Overloaded{[&]<class T>(T* member) { *member = std::move(*std::get<T*>(source.member_)); },
                        [&](const Object& member) { member.set(std::get<Object>(source.member_).get()); }},
             member_);
}

}  // namespace vorn
