// The stream, XML and JSON formats of a coded value domain.
#include <vorn/collection_classes.h>

#include "platform/values/variant.h"
#include "schema/domains/coded_value_domain.h"

namespace vorn {

// Loading takes the items in the order in which saving wrote them, so reordering them would make
// domains already saved unreadable.
const StreamForm<CodedValueDomain> CodedValueDomain::streamForm({1}, {commonBlock(),
                                                                      &CodedValueDomain::fieldType_,
                                                                      {std::mem_fn(&CodedValueDomain::saveCodes),
                                                                       std::mem_fn(&CodedValueDomain::loadCodes)}});

// Writes the count, then the name before the code for each entry. loadCodes has to mirror this
// order exactly.
HRESULT CodedValueDomain::saveCodes(IStream* stream) const noexcept {
  RETURN_IF_FAILED(write(stream, static_cast<int32_t>(codes_.size())));
  for (const CodedValue& each : codes_) {
    RETURN_IF_FAILED(write(stream, each.name));
    RETURN_IF_FAILED(write(stream, each.code));
  }
  return S_OK;
}

HRESULT CodedValueDomain::loadCodes(IStream* stream) noexcept {
  int32_t count = 0;
  RETURN_IF_FAILED(read(stream, count));
  // The old codes go only once the count has been read, so a stream that fails at once leaves them
  // in place. A later failure is not rolled back here, and a zero or negative count adds nothing.
  static_cast<void>(ClearValues());
  return guard([&] {
    for (; count > 0; --count) {
      std::u16string name;
      Variant code;
      check(read(stream, name));
      check(read(stream, code));
      check(add(std::move(code), name));
    }
  });
}

const DocumentForm<CodedValueDomain> CodedValueDomain::documentForm(commonElements(),
                                                                    {{u"CodedValues", u"codedValues",
                                                                      std::mem_fn(&CodedValueDomain::writeCodes),
                                                                      std::mem_fn(&CodedValueDomain::readCodes)}});

HRESULT CodedValueDomain::writeCodes(const DocumentPlace& place, const ElementName& name) const {
  Ref<ICodedValues> values;
  RETURN_IF_FAILED(create(CLSID_XMLCodedValues, values));
  VARTYPE type = VT_EMPTY;
  // The result can be ignored: without a matching variant type, type stays VT_EMPTY, and codeAs
  // then accepts each code in its own type.
  static_cast<void>(FdaCoreUtil::FieldTypeToVarType(fieldType_, type));
  for (const CodedValue& each : codes_) {
    Ref<ICodedValue> value;
    RETURN_IF_FAILED(create(CLSID_XMLCodedValue, value));
    // put_Name refuses an empty name, which would abort the whole write, so an unnamed code leaves
    // the new object's name at its empty default.
    if (!each.name.empty()) RETURN_IF_FAILED(value->put_Name(BString(each.name)));
    // For an integer field, a double 3.0 is written as the integer 3, but 3.5 stays a double
    // because converting would change it.
    const Variant code = codeAs(type, each.code);
    RETURN_IF_FAILED(value->put_Code(&code));
    RETURN_IF_FAILED(values->Add(value.get()));
  }
  return place.put(name, values.get());
}

// Documents do not always record a code's type, so it is derived from the field type, in which writeCodes wrote it.
HRESULT CodedValueDomain::readCodes(const DocumentPlace& place, const ElementName& name) noexcept {
  // Relies on the field type having been read already, which is why the common elements come first
  // in documentForm. Codes already present keep their type, since all keys of index_ must share
  // it.
  if (codes_.empty()) static_cast<void>(FdaCoreUtil::FieldTypeToVarType(fieldType_, valueType_));
  return guard([&]() -> HRESULT {
    int32_t count = 0;
    if (place.xml()) {
      Ref<IUnknown> object;
      bool found = false;
      // If the XML has no such element, object stays null, count stays 0 and the read succeeds
      // without codes. An object that is not a list of coded values fails instead.
      check(place.get(name, u"ArrayOfCodedValue", object, found));
      const auto values = query<ICodedValues>(object);
      if (object && !values) return E_NOINTERFACE;
      if (values) check(values->get_Count(&count));
      for (int32_t i = 0; i < count; ++i) {
        Ref<ICodedValue> value;
        check(values->get_Element(i, value.out()));
        check(readCode(place, value.get()));
      }
      return S_OK;
    }
    Ref<IJSONArray> values;
    VARIANT_BOOL found = VARIANT_FALSE;
    check(place.json()->TryGetAsArray(name.json, values.out(), &found));
    // Unlike XML, JSON must contain the list; an empty array is accepted and adds nothing.
    if (!values) return refuse<IJSONObjectSerialize>(error::MissingJsonParameter);
    check(values->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
      Ref<IJSONObject> json;
      Ref<ICodedValue> value;
      check(values->GetAsObject(i, json.out()));
      check(create(CLSID_XMLCodedValue, value));
      // Each array entry is parsed by a temporary XMLCodedValue, so that both formats end in
      // readCode with the same interface.
      check(query<IJSONObjectSerialize>(value)->DeserializeJSONObject(place.options(), json.get()));
      check(readCode(place, value.get()));
    }
    return S_OK;
  });
}

HRESULT CodedValueDomain::readCode(const DocumentPlace& place, ICodedValue* value) {
  if (!value) return E_POINTER;
  BString name;
  Variant code;
  RETURN_IF_FAILED(value->get_Name(name.out()));
  RETURN_IF_FAILED(value->get_Code(code.out()));
  // JSON has no date type, so the code arrives as some other type and must become a date before
  // the type comparison below.
  if (place.json() && valueType_ == VT_DATE) dateFromJson(code);
  // With valueType_ VT_I4, the text "12" becomes the number 12, while "abc" cannot be converted
  // and ends the read with an error. With VT_EMPTY the code is taken as it came, and the first one
  // added sets the type for the rest.
  if (valueType_ != VT_EMPTY && code.vt != valueType_ && !hasValue(convertValue(&code, &code, valueType_)))
    return refuse<ICodedValueDomain>(error::CodeValueTypesDiffer);
  return add(std::move(code), name.view());
}

HRESULT CodedValueDomain::DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept {
  if (!json) return E_POINTER;
  // readCodes only adds, and derives valueType_ only while codes_ is empty, so leftover codes
  // would mix with the new ones and impose their type. A null json returns earlier and leaves the
  // codes alone.
  static_cast<void>(ClearValues());
  return Domain::DeserializeJSONObject(options, json);
}

// Carries one code and its name through XML and JSON.
class XMLCodedValue final : public Implements<XMLCodedValue, ICodedValue, XmlDocumented, JsonDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLCodedValue, .name = u"XMLCodedValue", .xmlType = u"CodedValue"};
  static const DocumentForm<XMLCodedValue> documentForm;

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return view(name).empty() ? E_INVALIDARG : keep(name_, name); }
  HRESULT get_Code(VARIANT* code) noexcept override { return code ? answer(code, code_) : E_INVALIDARG; }
  // VariantCopy frees the previous code and duplicates the new one, strings included, so the
  // caller still owns its own variant.
  HRESULT put_Code(const VARIANT* code) noexcept override { return code ? VariantCopy(&code_, code) : E_POINTER; }

 private:
  template <class T>
  static DocumentForm<XMLCodedValue>::Element element(const char16_t* xml, const char16_t* json,
                                                      T XMLCodedValue::*member);

  BString name_;
  Variant code_;
};

template <class T>
DocumentForm<XMLCodedValue>::Element XMLCodedValue::element(const char16_t* xml, const char16_t* json,
                                                            T XMLCodedValue::*member) {
  // Both functions capture the member pointer, so one template serves the name and the code.
  // Reading assigns the member directly and bypasses the check in put_Name.
  return {xml, json,
          [member](const XMLCodedValue& self, const DocumentPlace& place, const ElementName& name) {
            if constexpr (std::is_same_v<T, BString>)
              return place.put(name, (self.*member).view());
            else
              return place.put(name, self.*member);
          },
          [member](XMLCodedValue& self, const DocumentPlace& place, const ElementName& name) -> HRESULT {
            T value;
            bool found = false;
            RETURN_IF_FAILED(place.get(name, value, found));
            if (found) self.*member = std::move(value);
            // XML may omit a name or a code, and the member then keeps its value; in JSON both are
            // required.
            return found || place.xml() ? S_OK : refuse<IJSONObjectSerialize>(error::MissingJsonParameter);
          }};
}

const DocumentForm<XMLCodedValue> XMLCodedValue::documentForm = {element(u"Name", u"name", &XMLCodedValue::name_),
                                                                 element(u"Code", u"code", &XMLCodedValue::code_)};

}  // namespace vorn
