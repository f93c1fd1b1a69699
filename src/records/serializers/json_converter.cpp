// Converts record sets to and from JSON, and writes domains and subtypes.
#include <vorn/tables.h>

#include "core/schema/field_lookup.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/text_literal.h"
#include "records/serializers/json_objects.h"
#include "records/serializers/json_record_reader.h"
#include "records/serializers/result_writer.h"
#include "records/serializers/serializer_options.h"

namespace vorn {

// Connects the conversion interface to the code that does the work, and returns what that code
// throws as an HRESULT. Both ways of reading a record set end in `read`, whether the source is a
// reader or a finished object; writing goes through a ResultWriter over the caller's writer.
// Domains and subtypes are put into a JSON object that the caller supplies, and SubtypesToJSON
// describes its domains through DomainToJSON. The calls share one geometry converter and keep no
// other state.
class JSONConverterGdb final : public Implements<JSONConverterGdb, IJSONConverterGdb> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_JSONConverterGdb, .name = u"JSONConverterGdb", .errorSource = u"vorn.JSONConverterGdb"};

  HRESULT ReadRecordSet(IJSONReader* reader, IFields* fields, IPropertySet* options, IRecordSet** records,
                        IPropertySet** properties) noexcept override {
    return read(reader, {*converter_, fields, options}, records, properties);
  }
  HRESULT ToRecordSet(IJSONObject* json, IFields* fields, IPropertySet* options, IRecordSet** records,
                      IPropertySet** properties) noexcept override {
    return read(json, {*converter_, fields, options}, records, properties);
  }
  HRESULT WriteRecordSet(IJSONWriter* writer, IJSONConverterGeometry* converter, IPropertySet* options, BSTR name,
                         IRecordSet* records, IGeometryResultOptions* geometryOptions,
                         VARIANT_BOOL omitGeometry) noexcept override {
    if (!writer || !records) return E_POINTER;
    return attempt<IJSONConverterGdb>([&] {
      WriterSink<IJSONWriter> sink(writer);
      // Either the argument or the option is enough to leave the geometry out.
      const ResultParameters parameters{omitGeometry || serializer_option::omitsGeometry(options), geometryOptions};
      // The caller's geometry converter takes precedence, and the shared one fills in for null.
      ResultWriter(sink, converter ? converter : converter_.get(), parameters).writeRecordSet(name, *records, nullptr);
    });
  }

  HRESULT WriteDomain(IDomain* domain, IJSONObject* json) noexcept override {
    return WriteDomainEx(domain, VARIANT_FALSE, json);
  }
  HRESULT WriteDomainEx(IDomain* domain, VARIANT_BOOL nameOnly, IJSONObject* json) noexcept override {
    return DomainToJSON(domain, nullptr, nameOnly, json);
  }
  HRESULT DomainToJSON(IDomain* domain, IDomain* fieldDomain, VARIANT_BOOL nameOnly,
                       IJSONObject* json) noexcept override {
    if (!domain || !json) return E_POINTER;
    return guard([&] {
      const BString name = ask(*domain, &IDomain::get_Name);
      // This comes before the comparison, so a caller that wants names gets the name even where
      // the field has the same domain.
      if (nameOnly) return check(json->PutString(u"name"_bstr, name));
      // Names are compared without regard to case: `Roads` against a field's `ROADS` gives just
      // the type `inherited`. A domain with no name is written in full, as it is when fieldDomain
      // is null.
      if (fieldDomain && !name.empty() && FoldCaseEqual()(name.view(), ask(*fieldDomain, &IDomain::get_Name).view()))
        return check(json->PutString(u"type"_bstr, u"inherited"_bstr));
      addJsonMembers(*domain, *json);
    });
  }

  HRESULT SubtypesToJSON(IClassSubtypes* subtypes, int32_t code, BSTR name, IFields* fields, VARIANT_BOOL nameOnly,
                         IJSONObject* json) noexcept override {
    if (!subtypes || !fields || !json) return E_POINTER;
    return guard([&] {
      const BString subtypeField = ask(*subtypes, &IClassSubtypes::get_SubtypeFieldName);
      const Ref<IJSONObject> defaults = emptyJsonObject(), domains = emptyJsonObject();
      for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i) {
        const Ref<IField> field = fieldAt(*fields, i);
        const BString fieldName = ask(*field, &IField::get_Name);
        // The subtype field's default is the code itself, so for code 3 that field gets 3 and
        // `subtypes` is not asked. For other fields the getter replaces this first value.
        Variant value(code);
        if (!FoldCaseEqual()(fieldName.view(), subtypeField.view()))
          check(subtypes->get_DefaultValue(code, fieldName, value.out()));
        check(defaults->PutVariant(fieldName, &value));

        Ref<IDomain> domain;
        check(subtypes->get_Domain(code, fieldName, domain.out()));
        // A field without a domain in this subtype gets no member in `domains`, though its default
        // value has been added above.
        if (!domain) continue;
        const Ref<IJSONObject> described = emptyJsonObject();
        // The field's own domain goes along, so that one the subtype merely repeats can be written
        // as inherited.
        check(DomainToJSON(domain.get(), ask(*field, &IField::get_Domain).get(), nameOnly, described.get()));
        check(domains->PutObject(fieldName, described.get()));
      }
      // The caller's object is touched only from here on, so a failure in the loop leaves it as it
      // was.
      check(json->PutLong(u"code"_bstr, code));
      check(json->PutString(u"name"_bstr, name));
      check(json->PutObject(u"defaultValues"_bstr, defaults.get()));
      check(json->PutObject(u"domains"_bstr, domains.get()));
    });
  }

 private:
  template <class Source>
  static HRESULT read(Source* source, const JsonReadParameters& parameters, IRecordSet** records,
                      IPropertySet** properties) noexcept {
    if (properties) *properties = nullptr;
    return produce<IJSONConverterGdb>(records, [&] {
      if (!source) throw Failure(E_POINTER);
      JsonRecordSet result = readJsonRecordSet(*source, parameters);
      // `detach` hands the reference over to the caller. This waits until the whole document has
      // been read, so a failed read leaves the null from above.
      if (properties) *properties = result.properties.detach();
      return result.records;
    });
  }

  const Ref<IJSONConverterGeometry> converter_ = newGeometryConverter();
};

}  // namespace vorn
