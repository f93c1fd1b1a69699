// An attachment's description with its bytes, or with the URL of a file that holds them.
#include <algorithm>

#include <vorn/attachments.h>
#include <vorn/class_ids.h>

#include "core/persistence/named_values.h"
#include "framework/files/content_types.h"
#include "framework/files/file_system_path.h"
#include "framework/files/file_writer.h"
#include "platform/values/byte_array.h"
#include "platform/values/variant.h"
#include "relationships/attachments/attachment_bytes.h"
#include "relationships/attachments/attachment_forms.h"

namespace vorn {
namespace {

// The XML form writes the transport type by these names, and documentForm omits a value that is
// not listed.
constexpr NamedValue kTransportTypeNames[] = {
    {vornTransportTypeEmbedded, u"vornTransportTypeEmbedded"},
    {vornTransportTypeUrl, u"vornTransportTypeUrl"},
};

// Comparing ranges keeps the answer independent of the locale, unlike the library's character
// tests.
bool isAsciiLetterOrDigit(char16_t c) noexcept {
  return (c >= u'0' && c <= u'9') || (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z');
}

// Returns the extension for an attachment's file without its dot, or an empty string. A client chose the name, so its
// extension is used only if it cannot change the meaning of a path or a URL.
std::u16string fileExtensionFor(IAttachmentInfo& info) {
  const BString contentType = ask(info, &IAttachmentInfo::get_ContentType);
  // The content type takes precedence, so the name is consulted only if the type has no known
  // extension.
  if (const auto known = ContentTypeHelper::GetExtensionFromContentType(contentType.view()); !known.empty())
    return std::u16string(known);
  const std::u16string name = ask(info, &IAttachmentInfo::get_Name).str();
  const size_t dot = name.rfind(u'.');
  // The last dot counts: "a.b.pdf" gives "pdf". "notes" has no dot, and ".profile" has one only at
  // the start, so both give no extension. "x.a-b" passes this line but is rejected below because
  // of the hyphen.
  if (dot == 0 || dot == name.npos) return {};
  const std::u16string extension = name.substr(dot + 1);
  return std::ranges::all_of(extension, isAsciiLetterOrDigit) ? extension : u"";
}

}  // namespace

// Pairs an attachment's description with a copy of its bytes, or with the URL of the file they
// were written to. InitFromAttachmentToFile fills it from a live attachment, after which the
// object no longer depends on that attachment's stream. The two static tables at the end of the
// file drive saving and loading, and the private static functions are their callbacks. Every load
// starts with reset(), so the callbacks may leave a member alone when the source has nothing for
// it.
class AttachmentData final
    : public Implements<AttachmentData, IAttachmentData, IAttachmentDataImpl, XmlDocumentedAfterReset,
                        StreamedAfterReset, Also<IPersist, IPersistStream>,
                        SinceDocumentVersion<kAttachmentsDocumentVersion>,
                        SinceXmlNamespace<kAttachmentsDocumentVersion>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttachmentData,
                                   .name = u"AttachmentData",
                                   .errorSource = u"\"vorn.AttachmentData\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\"",
                                   .xmlType = u"AttachmentData"};
  static const StreamForm<AttachmentData> streamForm;
  static const DocumentForm<AttachmentData> documentForm;
  void reset() noexcept {
    info_ = nullptr;
    // The type stays VT_ARRAY | VT_UI1 even without an array, so other methods test only `parray`.
    bytes_ = adoptByteArray(nullptr);
    url_.clear();
    transportType_ = vornTransportTypeEmbedded;
  }

  HRESULT get_Data(SAFEARRAY** bytes) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes));
    // The caller gets its own copy to destroy. Without bytes the result is S_OK and a null array.
    return bytes_.parray ? SafeArrayCopy(bytes_.parray, bytes) : S_OK;
  }
  HRESULT put_Data(SAFEARRAY* bytes) noexcept override {
    if (bytes && bytes->type != VT_UI1) return E_INVALIDARG;
    SAFEARRAY* copy = nullptr;
    // The copy is made before bytes_ is replaced, so a failed copy keeps the old bytes. A null
    // argument clears them.
    if (bytes) RETURN_IF_FAILED(SafeArrayCopy(bytes, &copy));
    bytes_ = adoptByteArray(copy);
    return S_OK;
  }
  HRESULT get_AttachmentInfo(IAttachmentInfo** info) noexcept override { return answer(info, info_); }
  HRESULT putref_AttachmentInfo(IAttachmentInfo* info) noexcept override {
    info_ = info;
    return S_OK;
  }
  HRESULT get_URL(BSTR* url) noexcept override { return answer(url, url_); }
  HRESULT put_URL(BSTR url) noexcept override { return keep(url_, url); }
  HRESULT get_TransportType(vornTransportType* type) noexcept override { return answer(type, transportType_); }
  HRESULT put_TransportType(vornTransportType type) noexcept override {
    transportType_ = type;
    return S_OK;
  }

  HRESULT InitFromAttachment(IAttachment* attachment) noexcept override {
    return InitFromAttachmentToFile(attachment, vornTransportTypeEmbedded, nullptr, nullptr);
  }
  HRESULT InitFromAttachmentToFile(IAttachment* attachment, vornTransportType transportType, BSTR filePath,
                                   BSTR urlPrefix) noexcept override {
    // The reset comes before the null check, so a refused call also empties the object.
    reset();
    if (!attachment) return E_INVALIDARG;
    return guard([&] {
      Ref<IAttachmentInfoImpl> info;
      check(create(CLSID_AttachmentInfo, info));
      check(info->InitFromAttachment(attachment));
      // This must precede publish, which reads info_ to choose the file's extension.
      info_ = query<IAttachmentInfo>(info);
      const Ref<IByteBufferStream> data = ask(*attachment, &IAttachment::get_Data);
      // Without data the description is kept, and S_FALSE tells the caller that no bytes came with
      // it.
      if (!data) return S_FALSE;
      Variant bytes = byteArrayOf(*data);
      // `parray` is meaningful only for this type, and both publish and the rule for bytes_ rely
      // on it.
      if (bytes.vt != (VT_ARRAY | VT_UI1)) throw Failure(DISP_E_BADVARTYPE);
      transportType_ = transportType;
      // With a URL, bytes_ stays null, so the bytes are held in the file and not in this object as
      // well.
      if (transportType == vornTransportTypeUrl)
        url_ = publish(bytes.parray, FileSystemPath(view(filePath)), view(urlPrefix));
      else
        bytes_ = std::move(bytes);
      dirty_ = true;
      return S_OK;
    });
  }

  // Saving in either form clears the dirty flag, whatever the caller asks for.
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
    RETURN_IF_FAILED(Streamed::Body<AttachmentData>::Save(stream, clearDirty));
    // The flag stays set if the form cannot save to this stream, even though the call above
    // succeeded.
    if (streamForm.canSaveTo(stream)) markClean();
    return S_OK;
  }
  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    RETURN_IF_FAILED(XmlDocumented::Body<AttachmentData>::Serialize(data));
    markClean();
    return S_OK;
  }

 private:
  // Writes the bytes to a file and returns its URL.
  std::u16string publish(const SAFEARRAY* bytes, FileSystemPath path, std::u16string_view urlPrefix) const {
    // Both the file name and the URL are built on the base name, so a path that ends in a folder
    // is refused.
    if (path.GetBaseName().empty()) throw Failure(E_FAIL);
    // This replaces any extension the caller gave, so the path must be read again afterwards for
    // the file and the URL.
    path.SetExtension(fileExtensionFor(*info_));
    check(withoutReason(SafeArray2File(bytes, path.str())));
    // Without a prefix the file's own path serves as the URL. A prefix is joined with no
    // separator: "files/" and base name "a1" give "files/a1" plus the extension, while "files"
    // would give "filesa1".
    if (urlPrefix.empty()) return path.str();
    return std::u16string(urlPrefix).append(path.GetBaseName()).append(path.GetExtension());
  }

  // The layout is a 32-bit count and then the bytes. A count of 0 is followed by nothing, so an
  // empty array is loaded as a null one.
  static HRESULT saveBytes(const AttachmentData& self, IStream* stream) noexcept {
    const std::span<const uint8_t> bytes = elementsOf<uint8_t>(self.bytes_);
    const auto count = static_cast<uint32_t>(bytes.size());
    RETURN_IF_FAILED(write(stream, count));
    return count ? QxStreamWrite(stream, bytes.data(), count) : S_OK;
  }
  static HRESULT loadBytes(AttachmentData& self, IStream* stream) noexcept {
    return guard([&] {
      uint32_t count = 0;
      check(read(stream, count));
      // The form's first item has already reset the object, so bytes_ is null here.
      if (!count) return;
      self.bytes_ = byteArrayOf(readBlock<std::vector<uint8_t>>(stream, count));
    });
  }
  static HRESULT saveUrl(const AttachmentData& self, IStream* stream) noexcept {
    return withoutReason(write(stream, self.url_));
  }
  static HRESULT loadUrl(AttachmentData& self, IStream* stream) noexcept { return read(stream, self.url_); }

  static HRESULT writeBytes(const AttachmentData& self, const DocumentPlace& place, const ElementName& name) noexcept {
    return place.xml()->AddByteArray(name.xml, self.bytes_.parray);
  }
  static HRESULT readBytes(AttachmentData& self, const DocumentPlace& place, const ElementName& name) noexcept {
    int32_t index = 0;
    // A document without the element is valid and leaves the null array from reset().
    if (place.xml()->Find(name.xml, &index) != S_OK) return S_OK;
    SAFEARRAY* bytes = nullptr;
    RETURN_IF_FAILED(place.xml()->GetByteArray(index, &bytes));
    // The array is handed over without a copy, and from here bytes_ destroys it.
    self.bytes_ = adoptByteArray(bytes);
    return S_OK;
  }
  // An object of another type is ignored.
  static HRESULT readInfo(AttachmentData& self, const DocumentPlace& place, const ElementName& name) noexcept {
    Ref<IUnknown> object;
    bool found = false;
    RETURN_IF_FAILED(place.get(name, u"AttachmentInfo", object, found));
    return self.putref_AttachmentInfo(query<IAttachmentInfo>(object).get());
  }

  Ref<IAttachmentInfo> info_;
  Variant bytes_ = adoptByteArray(nullptr);  // always VT_ARRAY | VT_UI1; the array may be null
  std::u16string url_;
  vornTransportType transportType_ = vornTransportTypeEmbedded;
};

// Items are saved and loaded in this order, so moving one would make existing streams unreadable.
// A new item goes at the end with a higher `since`. The items since version 2 are skipped for a
// version 1 stream, which therefore keeps the empty URL and embedded type from reset().
const StreamForm<AttachmentData> AttachmentData::streamForm(
    {{.fromDocument = kAttachmentsDocumentVersion, .version = 2}},
    {
        resetOnLoad(),
        {saveBytes, loadBytes},
        &AttachmentData::info_,
        StreamForm<AttachmentData>::Item(saveUrl, loadUrl).since(2),
        StreamForm<AttachmentData>::Item(&AttachmentData::transportType_).since(2),
    });

const DocumentForm<AttachmentData> AttachmentData::documentForm = {
    {u"Data", nullptr, writeBytes, readBytes},
    DocumentForm<AttachmentData>::Element(u"AttachmentInfo", nullptr, u"AttachmentInfo", &AttachmentData::info_,
                                          &AttachmentData::putref_AttachmentInfo)
        .reading(readInfo),
    {u"URL", nullptr, &AttachmentData::url_},
    DocumentForm<AttachmentData>::Element(u"TransportType", nullptr, kTransportTypeNames,
                                          &AttachmentData::transportType_, &AttachmentData::put_TransportType)
        .when([](const AttachmentData& self, const DocumentPlace&) {
          // A type without a name cannot be written by name. The element is then left out, and a
          // reader keeps the embedded type.
          return nameOf(kTransportTypeNames, self.transportType_) != nullptr;
        }),
};

}  // namespace vorn
