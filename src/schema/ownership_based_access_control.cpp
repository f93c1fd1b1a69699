// Holds a table's ownership-based access settings. It does not enforce them.
#include <vorn/access_control.h>
#include <vorn/class_ids.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/text/text.h"
#include "platform/values/text_literal.h"

namespace vorn {

// Stores four flags: whether the control is enabled, and whether others may delete, update and
// query. Init sets the first three together, while the query flag has its own setter. The forms
// treat a disabled control differently: the stream stores its flags anyway, the XML form keeps
// only Enabled, and ToJSON writes null. The query flag appears in neither the stream nor the XML
// form.
class OwnershipBasedAccessControl final
    : public Implements<OwnershipBasedAccessControl, IOwnershipBasedAccessControl, IOwnershipBasedAccessControlImpl,
                        Streamed, Also<IPersist, IPersistStream>, XmlDocumented, SinceDocumentVersion<5>,
                        SinceXmlNamespace<5>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_OwnershipBasedAccessControl,
                                   .name = u"OwnershipBasedAccessControl",
                                   .errorSource = u"\"vorn.OwnershipBasedAccessControl\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\"",
                                   .xmlType = u"OwnershipBasedAccessControl"};
  static constexpr bool usesDocumentNamespace = true;
  static const StreamForm<OwnershipBasedAccessControl> streamForm;
  static const DocumentForm<OwnershipBasedAccessControl> documentForm;

  HRESULT get_AllowOthersToDelete(VARIANT_BOOL* allow) noexcept override { return answer(allow, othersDelete_); }
  HRESULT get_AllowOthersToUpdate(VARIANT_BOOL* allow) noexcept override { return answer(allow, othersUpdate_); }
  HRESULT get_Enabled(VARIANT_BOOL* enabled) noexcept override { return answer(enabled, enabled_); }

  // The only way to change these three flags from outside, so a caller that changes one must pass
  // the other two again. The query flag is not touched.
  HRESULT Init(VARIANT_BOOL enabled, VARIANT_BOOL othersDelete, VARIANT_BOOL othersUpdate) noexcept override {
    enabled_ = enabled;
    othersDelete_ = othersDelete;
    othersUpdate_ = othersUpdate;
    return S_OK;
  }
  HRESULT ToJSON(BSTR suffix, IJSONObject* parent) noexcept override;
  HRESULT get_AllowOthersToQuery(VARIANT_BOOL* allow) noexcept override { return answer(allow, othersQuery_); }
  HRESULT put_AllowOthersToQuery(VARIANT_BOOL allow) noexcept override {
    othersQuery_ = allow;
    return S_OK;
  }

 private:
  static bool isEnabled(const OwnershipBasedAccessControl& self, const DocumentPlace&) {
    return self.enabled_ == VARIANT_TRUE;
  }

  VARIANT_BOOL enabled_ = VARIANT_FALSE;
  VARIANT_BOOL othersDelete_ = VARIANT_FALSE, othersUpdate_ = VARIANT_FALSE;
  VARIANT_BOOL othersQuery_ = VARIANT_FALSE;  // persisted only by ToJSON with the suffix "ForFeatures"
};

// Adds one member to the parent, whose name ends in the suffix: "ForFeatures" gives
// "ownershipBasedAccessControlForFeatures", and an empty suffix gives the plain name.
HRESULT OwnershipBasedAccessControl::ToJSON(BSTR suffix, IJSONObject* parent) noexcept {
  if (!parent) return E_INVALIDARG;
  return guard([&] {
    const BString name(u"ownershipBasedAccessControl" + std::u16string(view(suffix)));
    // A disabled control is written as an explicit null, so the member exists in either case.
    if (!enabled_) return parent->PutNull(name);
    Ref<IJSONObject> json;
    check(create(CLSID_JSONObject, json));
    check(json->PutBoolean(u"allowOthersToDelete"_bstr, othersDelete_));
    check(json->PutBoolean(u"allowOthersToUpdate"_bstr, othersUpdate_));
    // The suffix is matched ignoring case, but the member name above keeps the caller's spelling.
    if (MerivalUtil::CompareFoldCase(view(suffix), u"ForFeatures") == 0)
      check(json->PutBoolean(u"allowOthersToQuery"_bstr, othersQuery_));
    // Attached only once it is complete, so a failure above leaves the parent without a partial
    // member.
    return parent->PutObject(name, json.get());
  });
}

namespace {
using Item = StreamForm<OwnershipBasedAccessControl>::Item;
using Element = DocumentForm<OwnershipBasedAccessControl>::Element;
}  // namespace

// The stream order is delete, update, enabled, which differs from the parameter order of Init.
// Changing it would make existing streams read into the wrong flags.
const StreamForm<OwnershipBasedAccessControl> OwnershipBasedAccessControl::streamForm(
    {1}, {
             // Reset first, so that a truncated stream does not leave a mix of old and new settings.
             Item(&OwnershipBasedAccessControl::othersDelete_).reading([](auto& self, IStream* stream) {
               // Init has no failing path, so its result can be ignored. As enabled_ is read last,
               // a stream that ends early leaves the control disabled. The query flag keeps its
               // value, since the stream does not hold it.
               static_cast<void>(self.Init(VARIANT_FALSE, VARIANT_FALSE, VARIANT_FALSE));
               return read(stream, self.othersDelete_);
             }),
             &OwnershipBasedAccessControl::othersUpdate_,
             &OwnershipBasedAccessControl::enabled_,
         });

// A disabled control is written with Enabled alone; permissions that it still holds in memory do
// not reach the document.
const DocumentForm<OwnershipBasedAccessControl> OwnershipBasedAccessControl::documentForm = {
    {u"Enabled", nullptr, &OwnershipBasedAccessControl::enabled_},
    Element(u"AllowOthersToDelete", nullptr, &OwnershipBasedAccessControl::othersDelete_).when(isEnabled),
    Element(u"AllowOthersToUpdate", nullptr, &OwnershipBasedAccessControl::othersUpdate_).when(isEnabled),
};

}  // namespace vorn
