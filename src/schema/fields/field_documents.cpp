// The stream, XML and JSON formats of a field.
#include <vorn/collections.h>
#include <vorn/names.h>

#include "core/schema/field_types.h"
#include "framework/text/binary_text.h"
#include "framework/text/value_text.h"
#include "platform/or_throw.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"
#include "records/values/value_exchange.h"
#include "schema/fields/field.h"

namespace vorn {

// The items stand in stream order. Document versions from 1 select stream version 2 and those from
// 8 select version 3, so a stream for document version 7 has the raster definition but neither
// attachment item. Moving an item, or adding one without a since() limit, makes stored streams
// unreadable.
const StreamForm<Field> Field::streamForm(
    {{.fromDocument = 1, .version = 2}, {.fromDocument = 8, .version = 3}},
    {
        &Field::name_,
        &Field::aliasNameSet_,
        &Field::aliasName_,
        &Field::modelNameSet_,
        {[](const Field& self, IStream* stream) { return write(stream, self.modelName_); },
         [](Field& self, IStream* stream) {
           RETURN_IF_FAILED(read(stream, self.modelName_));
           // The flag was read just before the name. An empty name clears it, so after loading the
           // flag is set only together with a non-empty model name.
           self.modelNameSet_ &= !self.modelName_.empty();
           return S_OK;
         }},
        &Field::queryName_,
        &Field::hasDefaultValue_,
        {[](const Field& self, IStream* stream) {
           // A blob default value goes into the stream as a byte array. If blobAsByteArray has no
           // result, the value is written as it is.
           return guard(
               [&] { return write(stream, blobAsByteArray(self.defaultValue_).value_or(self.defaultValue_)); });
         },
         [](Field& self, IStream* stream) { return read(stream, self.defaultValue_); }},
        StreamForm<Field>::Item(&Field::type_).reading([](Field& self, IStream* stream) -> HRESULT {
          // The default value precedes the type in the stream, so its own reader cannot tell
          // whether its bytes belong to a blob. The conversion back to a blob has to wait until
          // the type is known here.
          RETURN_IF_FAILED(read(stream, self.type_));
          return self.type_ == vornFieldTypeBlob ? guard([&] { byteArrayToBlob(self.defaultValue_); }) : S_OK;
        }),
        &Field::length_,
        &Field::precision_,
        &Field::scale_,
        &Field::isNullableSet_,
        &Field::isNullable_,
        &Field::editable_,
        &Field::required_,
        &Field::domainFixed_,
        &Field::domain_,
        &Field::geometryDef_,
        StreamForm<Field>::Item(&Field::rasterDef_).since(2).when([](const Field& self) {
          // The type is an earlier item, so this condition has the loaded type to test when a
          // stream is read.
          return self.type_ == vornFieldTypeRaster;
        }),
        StreamForm<Field>::Item(&Field::attachment_).since(3),
        StreamForm<Field>::Item(&Field::attachmentFlag_).since(3),
    });

// Creates a new naming rules object for each call. The JSON writer of the field and the field
// filter of FieldSet both use this function, so the names they produce agree.
HRESULT jsonNameOf(BSTR name, BString& jsonName) noexcept {
  Ref<INamingRules> rules;
  RETURN_IF_FAILED(create(CLSID_NamingRules, rules));
  return rules->MapName(name, jsonName.out());
}

namespace {
using Element = DocumentForm<Field>::Element;
}  // namespace

// The rules of a field type can make a setter reject a value. The lenient setters ignore that.
const DocumentForm<Field> Field::documentForm = {
    Element(u"Name", u"name", &Field::name_, &Field::put_Name)
        .writing([](const Field& self, const DocumentPlace& place, const ElementName& name) {
          // XML keeps the name as it is, while JSON gets the mapped name. Both are read back
          // through put_Name, so a name that the mapping changes does not return to its original
          // form by way of JSON.
          if (place.xml()) return place.put(name, self.name_);
          BString jsonName;
          RETURN_IF_FAILED(jsonNameOf(BString(self.name_), jsonName));
          return place.put(name, jsonName);
        }),
    Element(u"Type", u"type", kFieldTypeNames, &Field::type_, lenient(&Field::put_Type))
        .writing([](const Field& self, const DocumentPlace& place, const ElementName& name) {
          // An unknown type is written as an empty string, which fails to load. A null would be skipped.
          const char16_t* type = nameOf(kFieldTypeNames, self.type_);
          return place.put(name, std::u16string_view(type ? type : u""));
        }),
    Element(u"IsNullable", u"isNullable", &Field::isNullable_, lenient(&Field::put_IsNullable)),
    {u"Length", u"length", &Field::length_, &Field::put_Length},
    {u"Precision", u"precision", &Field::precision_, &Field::put_Precision},
    {u"Scale", u"scale", &Field::scale_, &Field::put_Scale},
    Element(u"Required", u"required", &Field::required_, &Field::put_Required).when([](auto& self, auto&) {
      // Written only when true.
      return self.required_;
    }),
    Element(u"Editable", u"editable", &Field::editable_, &Field::put_Editable).when([](auto& self, auto&) {
      // The reverse of Required: only the value false is written.
      return !self.editable_;
    }),
    Element(u"DomainFixed", u"domainFixed", &Field::domainFixed_, lenient(&Field::put_DomainFixed))
        .when([](auto& self, auto&) { return self.domainFixed_; }),
    Element(u"IsAutoIncrementing", u"isAutoIncrementing", &Field::isAutoIncrementing_, &Field::put_IsAutoIncrementing)
        .when([](auto& self, auto&) { return self.isAutoIncrementing_; }),
    {u"GeometryDef", u"geometryDef", u"GeometryDef", &Field::geometryDef_, &Field::putref_GeometryDef},
    Element(u"AliasName", u"aliasName", &Field::aliasName_, &Field::put_AliasName).when([](auto& self, auto&) {
      // The flag decides, not the text, so an alias that was never set is left out.
      return self.aliasNameSet_;
    }),
    Element(u"ModelName", u"modelName", &Field::modelName_, &Field::put_ModelName).when([](auto& self, auto&) {
      return self.modelNameSet_;
    }),
    Element(u"DefaultValue", u"defaultValue", std::mem_fn(&Field::writeDefaultValue),
            std::mem_fn(&Field::readDefaultValue))
        .when([](auto& self, auto&) { return self.writesDefaultValue(); }),
    Element(
        u"Domain", u"domain",
        [](const Field& self, const DocumentPlace& place, const ElementName& name) {
          // Writing needs no distinction between the formats. Reading does, because JSON lacks the
          // kind of domain, so it has a method of its own.
          return place.put(name, self.domain_.get());
        },
        std::mem_fn(&Field::readDomain))
        .when([](auto& self, auto&) { return self.domain_ != nullptr; }),
    {u"RasterDef", u"rasterDef", u"RasterDef", &Field::rasterDef_, &Field::putref_RasterDef},
    Element(u"QueryName", nullptr, &Field::queryName_, &Field::put_QueryName).when([](auto& self, auto& place) {
      // The query name has no JSON name. It is written only if it differs from the name and the
      // place has the property "ForClone", so ordinary documents do not contain it.
      return self.queryName_ != self.name_ && place.hasProperty(u"ForClone");
    }),
    Element(
        u"DBMSType", u"dbmsType",
        [](const Field& self, const DocumentPlace& place, const ElementName& name) {
          // The dereference relies on the condition below, which requires that dbmsType_ has a
          // value.
          return place.put(name, *self.dbmsType_);
        },
        [](Field& self, const DocumentPlace& place, const ElementName& name) {
          int32_t type = 0;
          bool found = false;
          RETURN_IF_FAILED(place.get(name, type, found));
          // If the element is absent, the setter is not called. Otherwise the initial 0 would be
          // stored as if it were a real type.
          return found ? self.put_DBMSType(type) : S_OK;
        })
        .when([](auto& self, auto& place) {
          constexpr int32_t kFirstVersionWithDbmsType = 208;
          // A document of version 207 omits the element even if the type is known; one of version
          // 208 has it.
          return self.dbmsType_ && place.documentVersion() >= kFirstVersionWithDbmsType;
        }),
};

// A date field's default value is converted to a date. Returns S_FALSE if that is impossible.
HRESULT Field::writeDefaultValue(const DocumentPlace& place, const ElementName& name) const noexcept {
  // The default value of this type is an object. If the variant holds something else, or a null
  // object, nothing is written and the call still succeeds.
  if (type_ == vornFieldTypeTimestampOffset) {
    const bool isObject = defaultValue_.vt == VT_UNKNOWN && defaultValue_.punkVal;
    return isObject ? place.put(name, defaultValue_.punkVal) : S_OK;
  }
  if (!isDateType(type_)) return place.put(name, defaultValue_);
  Variant date;
  // The conversion goes into a separate variant, so the stored default value keeps its type.
  const HRESULT converted = convertValue(&date, &defaultValue_, VT_DATE);
  // S_FALSE is a success code, so a default value such as the text "abc" in a date field does not
  // make the whole save fail. Lack of memory is still reported as an error.
  if (failed(converted)) return converted == E_OUTOFMEMORY ? converted : S_FALSE;
  return place.put(name, date);
}

// JSON has only one number type, and strings for infinite numbers and for bytes.
void Field::fitJsonValue(Variant& value) const {
  if (isDateType(type_)) return dateFromJson(value);
  if (value.vt == VT_BSTR && (type_ == vornFieldTypeBlob || type_ == vornFieldTypeXML)) {
    Variant bytes;
    // The variant gets its array type only after the conversion has succeeded. If it fails, the
    // value remains the string that was read.
    if (!hasValue(TypeMapperBase::ToBinary(view(value.bstrVal), bytes.parray))) return;
    bytes.vt = VT_ARRAY | VT_UI1;
    value = std::move(bytes);
  }
  VARTYPE varType = VT_EMPTY;
  // The empty callback makes withNumber a mere test for a number. Strings pass too, because an
  // infinite number arrives as a string.
  const bool isNumber = value.vt == VT_BSTR || withNumber(value, [](auto) {});
  // If the field type maps to VT_R8, for example, a JSON 5 read as an integer becomes the double
  // 5.0. A failed conversion is ignored here, which leaves the decision to put_DefaultValue.
  if (isNumber && succeeded(FdaCoreUtil::FieldTypeToVarType(type_, varType)) && isPlain(varType))
    static_cast<void>(convertValue(&value, &value, varType));
}

// The field type must be loaded already, because it selects how the value is read and converted.
// Type therefore has to stay ahead of DefaultValue in the document form.
HRESULT Field::readDefaultValue(const DocumentPlace& place, const ElementName& name) noexcept {
  Variant value;
  bool found = false;
  if (type_ == vornFieldTypeTimestampOffset) {
    Ref<IUnknown> object;
    RETURN_IF_FAILED(place.get(name, u"TimestampOffset", object, found));
    value = Variant(object);
  } else {
    RETURN_IF_FAILED(place.get(name, value, found));
    if (place.json()) RETURN_IF_FAILED(guard([&] { fitJsonValue(value); }));
    // This must follow fitJsonValue, which turns the JSON string of a blob into the byte array
    // that is needed here. XML values reach this step directly.
    if (type_ == vornFieldTypeBlob) RETURN_IF_FAILED(guard([&] { byteArrayToBlob(value); }));
  }
  // A missing element leaves the current default value alone.
  return found ? put_DefaultValue(&value) : S_OK;
}

// JSON does not name the kind of domain: it is a coded value domain if "codedValues" is present and not
// null. A JSON domain that fails to load is ignored.
HRESULT Field::readDomain(const DocumentPlace& place, const ElementName& name) {
  if (place.xml()) {
    Ref<IUnknown> object;
    bool found = false;
    RETURN_IF_FAILED(place.get(name, u"Domain", object, found));
    const auto domain = query<IDomain>(object);
    // An object of another class is an error. An element that is present but holds no object
    // passes on and sets a null domain.
    if (object && !domain) return E_NOINTERFACE;
    return found ? putref_Domain(domain.get()) : S_OK;
  }
  Ref<IJSONObject> json;
  VARIANT_BOOL found = VARIANT_FALSE;
  RETURN_IF_FAILED(place.json()->TryGetAsObject(name.json, json.out(), &found));
  // With no JSON object under this name, the field keeps the domain it has.
  if (!json) return S_OK;
  Variant codes;
  RETURN_IF_FAILED(json->TryGetAsVariant(u"codedValues"_bstr, codes.out(), &found));
  const bool hasCodes = found && codes.vt != VT_NULL;
  // A failure to create the domain object throws, so it is not ignored like a failure to read its
  // content. The caller has to catch the exception.
  const auto domain = createOrThrow<IDomain>(hasCodes ? CLSID_CodedValueDomain : CLSID_RangeDomain);
  const auto reader = queryOrThrow<IJSONObjectSerialize>(domain);
  const bool isRead = hasValue(reader->DeserializeJSONObject(place.options(), json.get()));
  return isRead ? putref_Domain(domain.get()) : S_OK;
}

}  // namespace vorn
