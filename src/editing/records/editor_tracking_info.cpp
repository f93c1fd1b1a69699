#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/editor_tracking.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/documents/document.h"
#include "platform/or_throw.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"

namespace vorn {

class EditorTrackingInfo final
    : public Implements<EditorTrackingInfo, IEditorTrackingInfo, IEditorTrackingInfoImpl, XmlDocumented, Streamed,
                        Also<IPersist, IPersistStream>, SinceDocumentVersion<5>, SinceXmlNamespace<5>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EditorTrackingInfo,
                                   .name = u"EditorTrackingInfo",
                                   .errorSource = u"\"vorn.EditorTrackingInfo\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\"",
                                   .xmlType = u"EditorTrackingInfo"};
  static constexpr bool usesDocumentNamespace = true;
  static const StreamForm<EditorTrackingInfo> streamForm;
  static const DocumentForm<EditorTrackingInfo> documentForm;

  HRESULT get_CreationDateFieldName(BSTR* name) noexcept override { return give(name, creationDateField_); }
  HRESULT get_CreatorFieldName(BSTR* name) noexcept override { return give(name, creatorField_); }
  HRESULT get_EditDateFieldName(BSTR* name) noexcept override { return give(name, editDateField_); }
  HRESULT get_EditorFieldName(BSTR* name) noexcept override { return give(name, editorField_); }
  HRESULT get_TimeReference(ITimeReference** reference) noexcept override { return give(reference, timeReference_); }
  HRESULT get_IsTimeInUTC(VARIANT_BOOL* isTimeInUtc) noexcept override { return answer(isTimeInUtc, isTimeInUtc_); }
  HRESULT get_Realm(BSTR* realm) noexcept override { return give(realm, realm_); }

  HRESULT Init(BSTR creationDateFieldName, BSTR creatorFieldName, BSTR editDateFieldName, BSTR editorFieldName,
               BSTR realm, ITimeReference* timeReference, VARIANT_BOOL isTimeInUtc) noexcept override;
  HRESULT get_HasFieldNames(VARIANT_BOOL* hasFieldNames) noexcept override {
    return answer(hasFieldNames, this->hasFieldNames());
  }
  HRESULT ToJSON(IJSONObject* parent) noexcept override { return ToJSONWithOptions(parent, nullptr); }
  HRESULT ToJSONWithOptions(IJSONObject* parent, IPropertySet* options) noexcept override;

  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;

 private:
  template <class T, class U>
  static HRESULT give(T* out, const U& value) noexcept {
    return out ? answer(out, value) : E_INVALIDARG;
  }
  static HRESULT writeOtherTimeReference(const EditorTrackingInfo& self, const DocumentPlace& place,
                                         const ElementName& name) noexcept;

  bool hasFieldNames() const noexcept { return hasDateFields() || !creatorField_.empty() || !editorField_.empty(); }
  bool hasDateFields() const noexcept { return !creationDateField_.empty() || !editDateField_.empty(); }
  bool usesTimeReferenceOf(IPropertySet& options) const;
  void clearStrings() noexcept {
    for (std::u16string* each : {&creationDateField_, &creatorField_, &editDateField_, &editorField_, &realm_})
      each->clear();
  }

  std::u16string creationDateField_, creatorField_, editDateField_, editorField_, realm_;
  Ref<ITimeReference> timeReference_;
  VARIANT_BOOL isTimeInUtc_ = VARIANT_TRUE;
};

HRESULT EditorTrackingInfo::Init(BSTR creationDateFieldName, BSTR creatorFieldName, BSTR editDateFieldName,
                                 BSTR editorFieldName, BSTR realm, ITimeReference* timeReference,
                                 VARIANT_BOOL isTimeInUtc) noexcept {
  RETURN_IF_FAILED(set(creationDateField_, creationDateFieldName));
  RETURN_IF_FAILED(set(creatorField_, creatorFieldName));
  RETURN_IF_FAILED(set(editDateField_, editDateFieldName));
  RETURN_IF_FAILED(set(editorField_, editorFieldName));
  RETURN_IF_FAILED(set(realm_, realm));
  timeReference_ = timeReference;
  return set(isTimeInUtc_, isTimeInUtc);
}

HRESULT EditorTrackingInfo::ToJSONWithOptions(IJSONObject* parent, IPropertySet* options) noexcept {
  if (!parent) return E_INVALIDARG;
  return guard([&] {
    if (!hasFieldNames()) return parent->PutNull(u"editFieldsInfo"_bstr);
    const auto json = createOrThrow<IJSONObject>(CLSID_JSONObject);
    check(documentForm.save(*this, DocumentPlace(json.get(), options)));
    return parent->PutObject(u"editFieldsInfo"_bstr, json.get());
  });
}

// Returns whether a reader with these options expects the dates in our time reference.
bool EditorTrackingInfo::usesTimeReferenceOf(IPropertySet& options) const {
  Variant given;
  static_cast<void>(options.GetProperty(u"timeReference"_bstr, given.out()));
  Ref<IUnknown> expected = objectIn<IUnknown>(given);
  if (!expected) expected = createOrThrow<IUnknown>(CLSID_TimeReference);
  const auto ours = query<IClone>(timeReference_), theirs = query<IClone>(query<ITimeReference>(expected));
  if (!ours || !theirs) return true;  // they cannot be compared
  VARIANT_BOOL isEqual = VARIANT_FALSE;
  check(ours->IsEqual(theirs.get(), &isEqual));
  return isEqual;
}

HRESULT EditorTrackingInfo::writeOtherTimeReference(const EditorTrackingInfo& self, const DocumentPlace& place,
                                                    const ElementName& name) noexcept {
  return guard([&] {
    if (!self.timeReference_ || !place.options() || self.usesTimeReferenceOf(*place.options())) return S_OK;
    ITimeReference& reference = *self.timeReference_;
    const auto json = createOrThrow<IJSONObject>(CLSID_JSONObject);
    const auto zone = ask(reference, &ITimeReference::get_TimeZone);
    check(json->PutString(u"timeZone"_bstr, ask(*zone, &ITimeZone::get_Name)));
    check(
        json->PutBoolean(u"respectsDaylightSaving"_bstr, ask(reference, &ITimeReference::get_RespectsDaylightSaving)));
    return place.json()->PutObject(name.json, json.get());
  });
}

HRESULT EditorTrackingInfo::Deserialize(IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  clearStrings();
  timeReference_ = nullptr;
  return documentForm.load(*this, DocumentPlace(data));
}

namespace {

using Item = StreamForm<EditorTrackingInfo>::Item;
using Element = DocumentForm<EditorTrackingInfo>::Element;

Element unlessEmpty(const char16_t* xml, const char16_t* json, std::u16string EditorTrackingInfo::*member) {
  return Element(xml, json, member).when([member](const EditorTrackingInfo& self, const DocumentPlace&) {
    return !(self.*member).empty();
  });
}

}  // namespace

const StreamForm<EditorTrackingInfo> EditorTrackingInfo::streamForm(
    {1}, {
             // Clear all strings first, so that a truncated stream does not leave a mix of old and new names.
             Item(&EditorTrackingInfo::creationDateField_).reading([](auto& self, IStream* stream) {
               self.clearStrings();
               return read(stream, self.creationDateField_);
             }),
             &EditorTrackingInfo::creatorField_,
             &EditorTrackingInfo::editDateField_,
             &EditorTrackingInfo::editorField_,
             &EditorTrackingInfo::realm_,
             &EditorTrackingInfo::timeReference_,
             &EditorTrackingInfo::isTimeInUtc_,
         });

const DocumentForm<EditorTrackingInfo> EditorTrackingInfo::documentForm = {
    unlessEmpty(u"CreationDateFieldName", u"creationDateField", &EditorTrackingInfo::creationDateField_),
    unlessEmpty(u"CreatorFieldName", u"creatorField", &EditorTrackingInfo::creatorField_),
    unlessEmpty(u"EditDateFieldName", u"editDateField", &EditorTrackingInfo::editDateField_),
    unlessEmpty(u"EditorFieldName", u"editorField", &EditorTrackingInfo::editorField_),
    unlessEmpty(u"Realm", u"realm", &EditorTrackingInfo::realm_),
    Element(u"IsTimeInUTC", nullptr, &EditorTrackingInfo::isTimeInUtc_).when([](auto& self, auto&) {
      return self.hasDateFields();
    }),
    Element(u"TimeReference", nullptr, u"TimeReference", &EditorTrackingInfo::timeReference_)
        .reading([](auto& self, const DocumentPlace& place, const ElementName& name) {
          Ref<IUnknown> object;
          bool found = false;
          RETURN_IF_FAILED(place.get(name, u"TimeReference", object, found));
          self.timeReference_ = query<ITimeReference>(object);  // null for an object of another kind
          return S_OK;
        })
        .when([](auto& self, auto&) { return self.hasDateFields() && !self.isTimeInUtc_ && self.timeReference_; }),
    {nullptr, u"dateFieldsTimeReference", writeOtherTimeReference, nullptr},
};

}  // namespace vorn
