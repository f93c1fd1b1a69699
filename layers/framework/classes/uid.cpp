// A GUID and a subtype number, wrapped in an object.
#include <vorn/collections.h>
#include <vorn/serialize.h>

#include "framework/documents/document.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/prog_ids.h"
#include "platform/values/guid_text.h"
#include "platform/values/text_literal.h"

namespace vorn {

// Two UIDs are equal only if both the GUID and the subtype match. Setting the value from text or
// generating a new GUID leaves the subtype alone; Clear and SetGuid replace both.
class UID final : public Implements<UID, IUID, IUIDGuid, IXMLSerialize> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_UID, .name = u"UID", .xmlType = u"UID"};

  HRESULT get_SubType(int32_t* subtype) noexcept override { return answer(subtype, subtype_); }
  HRESULT put_SubType(int32_t subtype) noexcept override { return store(subtype_, subtype); }
  HRESULT Compare(IUID* other, VARIANT_BOOL* equal) noexcept override {
    // Reads the other object through IUIDGuid, so any class with this interface can be compared,
    // and an object without it is simply unequal.
    const auto theirs = query<IUIDGuid>(other);
    Guid id;
    int32_t subtype = 0;
    return answer(equal, theirs && succeeded(theirs->GetGuid(&id, &subtype)) && id == id_ && subtype == subtype_);
  }
  HRESULT Clear() noexcept override { return SetGuid(Guid{}, 0); }
  HRESULT get_Value(VARIANT* value) noexcept override {
    return produce(value, [&] { return Variant(FormatGuidString(id_)); });
  }
  HRESULT put_Value(const VARIANT* value) noexcept override {
    if (!value || value->vt != VT_BSTR) return E_INVALIDARG;
    const std::u16string_view text = view(value->bstrVal);
    // Text that doesn't parse as a GUID is looked up as a ProgID, whose result is then the result
    // of the call.
    return succeeded(VORN_CLSIDFromString(text, id_)) ? S_OK : CLSIDFromProgID(text, id_);
  }
  HRESULT Generate() noexcept override { return CoCreateGuid(&id_); }

  HRESULT SetGuid(const Guid& id, int32_t subtype) noexcept override {
    id_ = id;
    subtype_ = subtype;
    return S_OK;
  }
  HRESULT GetGuid(Guid* id, int32_t* subtype) noexcept override {
    // The subtype is optional for the caller, who may pass null.
    if (subtype) *subtype = subtype_;
    return answer(id, id_);
  }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return guard([&] {
      check(data->put_TypeName(BString(about.xmlType)));
      check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
      check(data->AddString(BString(u"Value"), BString(FormatGuidString(id_))));
      // A subtype of 0 is left out, and Deserialize reads a missing one as 0.
      if (subtype_) check(data->AddInteger(BString(u"SubType"), subtype_));
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    int32_t index = 0;
    BString text;
    RETURN_IF_FAILED(data->Find(u"Value"_bstr, &index));
    RETURN_IF_FAILED(data->GetString(index, text.out()));
    RETURN_IF_FAILED(VORN_CLSIDFromString(text.view(), id_));
    // The object may hold a subtype from earlier use, which must not survive when the data has
    // none.
    subtype_ = 0;
    // Compares with S_OK, because another success code must not count as found.
    return data->Find(u"SubType"_bstr, &index) == S_OK ? data->GetInteger(index, &subtype_) : S_OK;
  }

 private:
  Guid id_;
  int32_t subtype_ = 0;
};

}  // namespace vorn
