// The description of an attachment, without its bytes.
#include <vorn/class_ids.h>

#include "relationships/attachments/attachment_forms.h"
#include "relationships/attachments/attachment_record.h"

namespace vorn {

// Carries an attachment's record away from its table, so that it can be passed on or saved alone
// or inside AttachmentData. InitFromAttachment copies the values role by role, and the two static
// tables below define the stream and XML forms. The forms differ in content: keywords and Exif
// information are in the XML only, so they are empty after a load from a stream.
class AttachmentInfo final
    : public Implements<AttachmentInfo, WithAttachmentRecord<IAttachmentInfo>, IAttachmentInfoImpl,
                        XmlDocumentedAfterReset, StreamedAfterReset, Also<IPersist, IPersistStream>,
                        SinceDocumentVersion<kAttachmentsDocumentVersion>,
                        SinceXmlNamespace<kAttachmentsDocumentVersion>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttachmentInfo,
                                   .name = u"AttachmentInfo",
                                   .errorSource = u"\"vorn.AttachmentInfo\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\"",
                                   .xmlType = u"AttachmentInfo"};
  static const StreamForm<AttachmentInfo> streamForm;
  static const DocumentForm<AttachmentInfo> documentForm;
  // Clears the dirty flag too, so InitFromAttachment has to set it again after copying.
  void reset() noexcept {
    resetRecord();
    dirty_ = false;
  }

  // Gives the stored ID and never searches. InitFromAttachment has already received the search
  // result through the attachment's GetValue.
  HRESULT get_ParentID(int64_t* id) noexcept override { return answer(id, parentId_); }
  HRESULT put_ParentID(int64_t id) noexcept override { return setRole(vornAttachmentParentID, Variant(id)); }
  HRESULT get_HasParentGlobalID(VARIANT_BOOL* has) noexcept override { return answer(has, !parentGlobalId_.empty()); }
  HRESULT get_GlobalID(BSTR* globalId) noexcept override { return answer(globalId, globalId_); }
  HRESULT put_GlobalID(BSTR globalId) noexcept override { return keep(globalId_, globalId); }
  HRESULT put_ParentGlobalID(BSTR globalId) noexcept override { return keep(parentGlobalId_, globalId); }
  HRESULT SetValue(AttachmentFieldRole role, const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    // Callers cannot change the ID or the size by role. InitFromAttachment calls setRole directly,
    // so it can still fill them.
    return role == vornAttachmentID || role == vornAttachmentSize ? E_INVALIDARG : setRole(role, *value);
  }
  HRESULT GetValue(AttachmentFieldRole role, VARIANT* value) noexcept override { return getRole(role, value); }

  HRESULT InitFromAttachment(IAttachment* attachment) noexcept override {
    if (!attachment) return E_POINTER;
    reset();
    for (const AttachmentFieldRole role : kRoles) {
      Variant value;
      // For the parent ID this can run a search in the parent's class. If that fails, or memory
      // runs out, the call ends and the object keeps the values copied so far. Other failures skip
      // just the one value.
      HRESULT result = attachment->GetValue(role, &value);
      if (succeeded(result)) result = setRole(role, value);
      // A value that the attachment lacks, such as a GlobalID, stays empty.
      if (role == vornAttachmentParentID || result == E_OUTOFMEMORY) RETURN_IF_FAILED(result);
    }
    dirty_ = true;
    return S_OK;
  }

  // Saving never clears the dirty flag.
  HRESULT Save(IStream* stream, int32_t) noexcept override {
    return Streamed::Body<AttachmentInfo>::Save(stream, false);
  }
};

namespace {

using InfoItem = StreamForm<AttachmentInfo>::Item;
using InfoElement = DocumentForm<AttachmentInfo>::Element;

// A 16-bit flag, followed by the string unless it is empty.
InfoItem flaggedString(std::u16string AttachmentRecord::*member) {
  return {[member](const AttachmentInfo& info, IStream* stream) {
            // The flag is 16 bits wide, so an empty string costs two bytes.
            const uint16_t isPresent = !(info.*member).empty();
            RETURN_IF_FAILED(write(stream, isPresent));
            return isPresent ? write(stream, info.*member) : S_OK;
          },
          [member](AttachmentInfo& info, IStream* stream) {
            uint16_t isPresent = 0;
            RETURN_IF_FAILED(read(stream, isPresent));
            // Any nonzero flag means that a string follows. With 0 the member keeps the empty
            // value from the reset.
            return isPresent ? read(stream, info.*member) : S_OK;
          }};
}

// IDs are 64-bit, which needs the wider serializer interface. A serializer without it fails with
// E_NOINTERFACE, so an ID is never cut to 32 bits.
InfoElement idElement(const char16_t* xml, int64_t AttachmentRecord::*member) {
  return {xml, nullptr,
          [member](const AttachmentInfo& info, const DocumentPlace& place, const ElementName& name) {
            const auto wide = query<IXMLSerializeData64>(place.xml());
            return wide ? wide->AddLong64(name.xml, info.*member) : E_NOINTERFACE;
          },
          [member](AttachmentInfo& info, const DocumentPlace& place, const ElementName& name) {
            int32_t index = 0;
            // The search comes before the interface query, so a document without the element loads
            // with any serializer and keeps the value from reset().
            if (place.xml()->Find(name.xml, &index) != S_OK) return S_OK;
            const auto wide = query<IXMLSerializeData64>(place.xml());
            return wide ? wide->GetLong64(index, &(info.*member)) : E_NOINTERFACE;
          }};
}

// Leaving the element out loses nothing, because a load starts from empty strings.
InfoElement omittedIfEmpty(const char16_t* xml, std::u16string AttachmentRecord::*member) {
  return InfoElement(xml, nullptr, member).when([member](const AttachmentInfo& info, const DocumentPlace&) {
    return !(info.*member).empty();
  });
}

}  // namespace

// Document version 4 saves stream version 1, which has neither GlobalID; from document version 5
// on, version 3 has both. Nothing is saved as version 2 here, but `since(2)` places globalId_
// correctly for such a stream. The order of the items is the byte layout and must not change.
const StreamForm<AttachmentInfo> AttachmentInfo::streamForm(
    {{.fromDocument = kAttachmentsDocumentVersion, .version = 1}, {.fromDocument = 5, .version = 3}},
    {
        resetOnLoad(),
        &AttachmentInfo::id_,
        &AttachmentInfo::name_,
        &AttachmentInfo::contentType_,
        &AttachmentInfo::size_,
        &AttachmentInfo::parentId_,
        flaggedString(&AttachmentInfo::globalId_).since(2),
        flaggedString(&AttachmentInfo::parentGlobalId_).since(3),
    });

// These names are the contract with existing documents. Renaming one makes its old element go
// unread, and for elements that may be absent this happens without an error.
const DocumentForm<AttachmentInfo> AttachmentInfo::documentForm = {
    idElement(u"AttachmentID", &AttachmentInfo::id_),
    idElement(u"ParentID", &AttachmentInfo::parentId_),
    omittedIfEmpty(u"Name", &AttachmentInfo::name_),
    {u"ContentType", nullptr, &AttachmentInfo::contentType_},
    {u"Size", nullptr, &AttachmentInfo::size_},
    {u"GlobalID", nullptr, &AttachmentInfo::globalId_},
    {u"ParentGlobalID", nullptr, &AttachmentInfo::parentGlobalId_},
    omittedIfEmpty(u"Keywords", &AttachmentInfo::keywords_),
    omittedIfEmpty(u"ExifInfo", &AttachmentInfo::exifInfo_),
};

}  // namespace vorn
