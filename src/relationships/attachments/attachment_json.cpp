// The JSON object in which the web services send and receive an attachment.
#include <vorn/rows.h>
#include <vorn/serialize.h>
#include <vorn/text_converter.h>

#include "core/schema/guid_braces.h"
#include "framework/streams/stream_bytes.h"
#include "framework/text/binary_text.h"
#include "platform/or_throw.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"
#include "relationships/attachments/attachment.h"
#include "relationships/attachments/attachment_bytes.h"

namespace vorn {
namespace {

// The array and the text are in memory together, so a large file needs several times its size for
// a while.
BString base64Of(IByteBufferStream& data) {
  Ref<IBytesToText> converter;
  check(create(CLSID_TextConverter, converter));
  const Variant bytes = byteArrayOf(data);
  BString text;
  check(converter->ToText(&bytes, 0, text.out()));
  return text;
}

// Returns nullopt if the member is absent or null.
std::optional<BString> findJsonString(IJSONObject& json, BSTR name) {
  BString text;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(json.TryGetAsString(name, text.out(), &found));
  return found ? std::optional(std::move(text)) : std::nullopt;
}

// An absent member gives an empty string.
BString jsonString(IJSONObject& json, BSTR name) { return findJsonString(json, name).value_or(BString()); }

// An empty "data" member normally means that no bytes are sent. With a size of 0 it is how ToJSON writes an empty file.
bool describesEmptyFile(IJSONObject& json) {
  int32_t size = -1;
  VARIANT_BOOL found = VARIANT_FALSE;
  // FromJSON asks this only after takeJsonBytes has found no bytes, so a "data" member that is
  // present here is empty.
  return findJsonString(json, u"data"_bstr) && hasValue(json.TryGetAsLong(u"size"_bstr, &size, &found)) && found &&
         size == 0;
}

// Returns the array of bytes that the object carries or refers to, or VT_EMPTY if there is none.
Variant takeJsonBytes(IJSONObject& json, SAFEARRAY** uploadedBytes) {
  Variant bytes;
  if (const BString text = jsonString(json, u"data"_bstr); !text.empty()) {
    SAFEARRAY* decoded = nullptr;
    check(TypeMapperBase::ToBinary(text.view(), decoded));
    bytes = adoptByteArray(decoded);
  }
  // An upload takes precedence over "data". The text is decoded first all the same, so malformed
  // text fails the call even when an upload would replace it.
  if (jsonString(json, u"uploadId"_bstr).empty()) return bytes;
  // An "uploadId" promises bytes from the caller, so their absence is an error and not an
  // attachment without data.
  if (!uploadedBytes || !*uploadedBytes || (*uploadedBytes)->type != VT_UI1) throw Failure(E_INVALIDARG);
  // The caller's pointer becomes null, which leaves the array with one owner and prevents a second
  // use.
  return adoptByteArray(std::exchange(*uploadedBytes, nullptr));
}

}  // namespace

HRESULT Attachment::ToJSON(vornTransportType transportType, BSTR filePath, BSTR url, BSTR parentGlobalIDFallback,
                           IJSONWriter* writer) noexcept {
  // A transport type other than these two writes the description alone and needs no data.
  const bool isEmbedded = transportType == vornTransportTypeEmbedded, isInFile = transportType == vornTransportTypeUrl;
  // These checks run before the first write, so E_INVALIDARG from here leaves the writer
  // untouched.
  if (!writer || (isInFile && (view(filePath).empty() || view(url).empty()))) return E_INVALIDARG;
  return guard([&] {
    const auto write = [&](BSTR name, std::u16string_view text) { check(writer->WriteString(name, BString(text))); };
    check(writer->StartObject(nullptr));
    check(writer->WriteLong64(u"attachmentId"_bstr, id_));
    if (!globalId_.empty()) write(u"globalId"_bstr, globalId_);
    // Unlike "globalId", this member is written even if both the stored value and the fallback are
    // empty.
    write(u"parentGlobalId"_bstr, parentGlobalId_.empty() ? view(parentGlobalIDFallback) : parentGlobalId_);
    write(u"contentType"_bstr, contentType_);
    // This is the recorded size, not a count of the bytes in data_.
    check(writer->WriteInteger(u"size"_bstr, size_));
    write(u"name"_bstr, name_);
    // A failure from here on leaves the JSON object open in the writer, so its output cannot be
    // used.
    if ((isEmbedded || isInFile) && !data_) throw Failure(E_POINTER);
    if (isEmbedded) check(writer->WriteString(u"data"_bstr, base64Of(*data_)));
    if (isInFile) {
      // The file is saved first, so the URL is written only once its target exists.
      check(data_->SaveToFile(filePath));
      write(u"url"_bstr, view(url));
    }
    if (!keywords_.empty()) write(u"keywords"_bstr, keywords_);
    if (!exifInfo_.empty()) write(u"exifInfo"_bstr, exifInfo_);
    return writer->EndObject();
  });
}

// Fills a row buffer from the JSON and leaves this object's own record unchanged. With
// `requireAll` a missing value is an error; without it the call is a partial update, and the field
// of a missing value is not touched. Values are put as they are found, so a later failure leaves
// the buffer partly filled.
HRESULT Attachment::FromJSON(IJSONObject* json, VARIANT_BOOL requireAll, SAFEARRAY** uploadedBytes,
                             int64_t parentObjectID, IIntegerMap* fieldRoles, VARIANT_BOOL parentKeyIsGlobalID,
                             IRowBuffer* row) noexcept {
  if (!json || !fieldRoles || !row) return E_INVALIDARG;
  return guard([&] {
    const FieldIndexes fields = readFieldIndexes(*fieldRoles);
    // The fields are checked before the first put. ParentID also covers a GlobalID key, because
    // readFieldIndexes gives both parent roles the same index. Keywords and Exif information may
    // be absent from the table.
    for (const auto role : {vornAttachmentContentType, vornAttachmentName, vornAttachmentData, vornAttachmentParentID,
                            vornAttachmentGlobalID, vornAttachmentSize})
      if (fields[role] == -1) throw Failure(E_INVALIDARG);
    const auto put = [&](AttachmentFieldRole role, const Variant& value) {
      check(row->put_Value(fields[role], &value));
    };
    // Returns `isPresent`, or throws if a missing value is an error.
    const auto has = [&](bool isPresent, const char16_t* message) {
      if (!isPresent && requireAll) throwMissingValue(message);
      return isPresent;
    };

    const BString globalId = jsonString(*json, u"globalId"_bstr);
    // The global ID is mandatory even in a partial update, so this does not go through `has`.
    if (globalId.empty()) throwMissingValue(u"Attachment does not have global ID");
    const auto ids = queryOrThrow<IRowBufferImpl>(row);
    check(ids->PutGuidValue(fields[vornAttachmentGlobalID],
                            BString(GDBReplicationUtil::EnsureGuidBraces(globalId.view()))));

    // A GlobalID key is taken from the JSON, but an ObjectID key comes only from the caller's
    // argument. ObjectIDs below 1 count as missing: 0 throws with `requireAll` and otherwise
    // leaves the field as it is.
    if (parentKeyIsGlobalID) {
      const BString parent = jsonString(*json, u"parentGlobalId"_bstr);
      if (has(!parent.empty(), u"Attachment does not have parent global ID"))
        put(vornAttachmentParentGlobalID, GDBReplicationUtil::EnsureGuidBraces(parent.view()));
    } else if (has(parentObjectID >= 1, u"Parent object ID is missing.")) {
      put(vornAttachmentParentID, parentObjectID);
    }

    const BString contentType = jsonString(*json, u"contentType"_bstr);
    if (has(!contentType.empty(), u"Attachment does not have contentType."))
      put(vornAttachmentContentType, contentType);
    const BString name = jsonString(*json, u"name"_bstr);
    if (has(!name.empty(), u"Attachment does not have name.")) put(vornAttachmentName, name);

    // A partial update never empties the stored file, because clients send empty members for what they do not change.
    const Variant bytes = takeJsonBytes(*json, uploadedBytes);
    // Take an empty "data" with a "size" of 0. With `requireAll` an empty stream and the size 0
    // are stored; in a partial update both fields stay as they are. With a "size" of 5,
    // `requireAll` makes it an error.
    if (has(!bytes.isNull() || (requireAll && describesEmptyFile(*json)), u"Attachment does not have data.")) {
      const std::span<const char> content = elementsOf<char>(bytes);
      // The size field is a signed 32-bit integer, so more than 2147483647 bytes would not fit.
      if (content.size() > INT32_MAX) throw Failure(DISP_E_OVERFLOW);
      put(vornAttachmentData, memoryStreamOf({content.data(), content.size()}));
      // The size is counted from the bytes received, so a wrong "size" member has no effect on the
      // row.
      put(vornAttachmentSize, static_cast<int32_t>(content.size()));
    }

    // Here an empty string is a value: "keywords" set to "" clears the field even in a partial
    // update, while an absent or null member leaves it alone. `requireAll` does not apply to these
    // two.
    for (const auto& [role, member] :
         {std::pair(vornAttachmentKeywords, u"keywords"_bstr), std::pair(vornAttachmentExifInfo, u"exifInfo"_bstr)})
      if (const auto text = fields[role] == -1 ? std::nullopt : findJsonString(*json, member)) put(role, text->view());
  });
}

}  // namespace vorn
