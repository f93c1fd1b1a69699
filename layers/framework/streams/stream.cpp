/*
 * Stores variants, strings and objects as tagged binary data and rebuilds them. A variant is a
 * type tag followed by its payload, and an object is a class id, a number and whatever its own
 * Save writes. Arrays, variants and objects can contain one another, so the functions call each
 * other recursively and check the nesting on the way. Reading must mirror writing step by step,
 * because the stream holds no markers to resynchronize on. Inner readers throw, and the public
 * functions turn that into a result code.
 */
#include "framework/streams/stream.h"

#include <cstring>

#include "framework/documents/document.h"
#include "framework/documents/document_error.h"
#include "platform/answer.h"
#include "platform/nesting.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// A lone VT_VARIANT is refused, but an array of variants passes because its array bit makes the
// type differ.
bool isStored(VARTYPE type) {
  if (type == VT_EMPTY || type == VT_NULL) return true;
  return type != VT_VARIANT && elementSize(type & ~VT_ARRAY) != 0;
}

// --- Values without a type tag, as stored in a VARIANT or an array element -----------------------

HRESULT writeValue(IStream* stream, VARTYPE type, const void* value) noexcept {
  if (type == VT_BSTR) return write(stream, view(*static_cast<const BSTR*>(value)));
  if (type == VT_VARIANT) return write(stream, *static_cast<const VARIANT*>(value));
  if (isPlain(type)) return QxStreamWrite(stream, value, elementSize(type));
  // What remains is an interface pointer, which is stored with its class id.
  return SaveObject(*static_cast<IUnknown* const*>(value), stream, false);
}

HRESULT writeArray(IStream* stream, VARTYPE type, const SAFEARRAY* array) noexcept {
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.check());
  // A null array is stored as a count of 0, so it is read back as an empty array.
  if (array && array->type != type) return DISP_E_BADVARTYPE;
  const uint32_t count = array ? array->count : 0;
  // Computed in 64 bits: 2^30 elements of 8 bytes would overflow 32 bits.
  const uint64_t size = uint64_t{count} * elementSize(type);
  if (size > UINT32_MAX) return E_OUTOFMEMORY;
  RETURN_IF_FAILED(write(stream, count));
  if (!count) return S_OK;
  if (isPlain(type)) return QxStreamWrite(stream, array->data, static_cast<uint32_t>(size));
  for (uint64_t at = 0; at < size; at += array->elementSize)
    RETURN_IF_FAILED(writeValue(stream, type, static_cast<const char*>(array->data) + at));
  return S_OK;
}

Variant readArray(IStream* stream, VARTYPE type);

// readValue and readArray throw on failure.
Variant readValue(IStream* stream, VARTYPE type) {
  if (type & VT_ARRAY) return readArray(stream, type & VT_TYPEMASK);
  Variant value;
  if (type == VT_VARIANT) {
    check(read(stream, value));
    return value;
  }
  if (type == VT_BSTR) {
    std::u16string text;
    check(read(stream, text));
    check(answer(&value.bstrVal, text));
  } else if (isPlain(type)) {
    // The members of the union share one address, so this fills the right one for any plain type.
    check(QxStreamRead(stream, &value.llVal, elementSize(type)));
  } else {
    check(LoadObject(&value.byref, IUnknown::iid, stream));
  }
  // Set last, so that a failed read doesn't leave a tag that promises a payload.
  value.vt = type;
  return value;
}

// The count is untrusted, so the array is allocated only after its elements have been read.
Variant readArray(IStream* stream, VARTYPE type) {
  const Nesting nesting;
  check(nesting.check());
  uint32_t count = 0;
  check(read(stream, count));
  const size_t size = elementSize(type);
  if (isPlain(type)) {
    const auto bytes = readBlock<std::string>(stream, count * size);
    Variant array = makeArray(type, count);
    std::ranges::copy(bytes, static_cast<char*>(array.parray->data));
    return array;
  }
  // Each element owns its payload until the array exists, so a failure halfway releases those
  // already read.
  std::vector<Variant> elements;
  while (elements.size() < count) elements.push_back(readValue(stream, type));
  Variant array = makeArray(type, count);
  for (size_t i = 0; i < count; ++i) {
    // Ownership moves into the array with the raw bytes, so the local copy must not be released.
    // An array of variants takes the whole structure, other types just the payload.
    const VARIANT element = elements[i].detach();
    std::memcpy(static_cast<char*>(array.parray->data) + i * size,
                type == VT_VARIANT ? static_cast<const void*>(&element) : &element.byref, size);
  }
  return array;
}

}  // namespace

// --- Blocks ---------------------------------------------------------------------------------------

HRESULT QxStreamWrite(IStream* stream, const void* data, uint32_t size) noexcept {
  if (!stream) return E_POINTER;
  if (!size) return S_OK;
  uint32_t written = 0;
  RETURN_IF_FAILED(stream->Write(data, size, &written));
  return written == size ? S_OK : STG_E_WRITEFAULT;
}

HRESULT QxStreamRead(IStream* stream, void* data, uint32_t size) noexcept {
  if (!stream) return E_POINTER;
  if (!size) return S_OK;
  uint32_t read = 0;
  RETURN_IF_FAILED(stream->Read(data, size, &read));
  return read == size ? S_OK : STG_E_READFAULT;
}

uint64_t bytesLeft(IStream* stream) noexcept {
  uint64_t position = 0;
  StreamStatistics statistics{};
  constexpr uint32_t kWithoutName = 1;
  // Moving by 0 from the current position changes nothing but reports where the stream is.
  if (!stream || failed(stream->Seek(0, SeekFrom::Current, &position)) ||
      failed(stream->Stat(&statistics, kWithoutName)))
    return UINT64_MAX;
  // The position may lie past the end, where the subtraction would wrap.
  return position < statistics.size ? statistics.size - position : 0;
}

// --- Objects --------------------------------------------------------------------------------------

HRESULT SaveObject(IUnknown* object, IStream* stream, int32_t clearDirty) noexcept {
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.check());
  Ref<IUnknown> converted;
  // Older document versions may not know this class. An object that supports the check can then
  // supply a replacement, while one without the interface is saved as it is.
  if (const int32_t version = QxStreamGetDocumentVersion(stream); object && version < kNewestDocumentVersion) {
    const auto support = query<IDocumentVersionSupport>(object);
    VARIANT_BOOL supported = VARIANT_TRUE;
    if (support) RETURN_IF_FAILED(support->IsSupportedAtVersion(version, &supported));
    if (!supported) {
      // converted keeps the replacement alive until Save has returned.
      RETURN_IF_FAILED(support->ConvertToSupportedObject(version, converted.out()));
      object = converted.get();
    }
  }
  Guid clsid;
  Ref<IPersistStream> persistent;
  if (object) {
    persistent = query<IPersistStream>(object);
    if (!persistent) return E_NOINTERFACE;
    RETURN_IF_FAILED(persistent->GetClassID(&clsid));
    if (clsid == Guid{}) return E_FAIL;  // a zero id would be read back as null
  }
  RETURN_IF_FAILED(write(stream, clsid));
  // LoadObject reads this number and ignores it. For a null object, nothing follows.
  RETURN_IF_FAILED(write(stream, uint32_t{0}));
  return persistent ? persistent->Save(stream, clearDirty) : S_OK;
}

HRESULT LoadObject(void** out, const Guid& iid, IStream* stream, IUnknown* outer) noexcept {
  RETURN_IF_FAILED(clearOut(out));
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.check());
  Guid clsid;
  uint32_t unused = 0;
  RETURN_IF_FAILED(read(stream, clsid));
  RETURN_IF_FAILED(read(stream, unused));
  // A null object loads successfully and leaves the output null.
  if (clsid == Guid{}) return S_OK;

  void* made = nullptr;  // with an outer object, creation fails unless `iid` is IUnknown
  RETURN_IF_FAILED(QxCreateInstance(clsid, outer, kAnyContext, outer ? iid : IUnknown::iid, &made));
  const auto object = Ref<IUnknown>::adopt(static_cast<IUnknown*>(made));
  const auto persistent = query<IPersistStream>(object);
  if (!persistent) return E_NOINTERFACE;
  // The requested interface is handed out after loading, so a failed load leaves the output null
  // and releases the new object.
  RETURN_IF_FAILED(persistent->Load(stream));
  return object->QueryInterface(iid, out);
}

// --- Document versions ----------------------------------------------------------------------------

int32_t QxStreamGetDocumentVersion(IStream* stream) noexcept {
  // This stays the answer for a stream without IVersionedStream.
  int32_t version = kNewestDocumentVersion;
  if (const auto versioned = query<IVersionedStream>(stream))
    static_cast<void>(versioned->get_DocumentVersion(&version));
  return version;
}

HRESULT setStreamDocumentVersion(IStream* stream, int32_t documentVersion) noexcept {
  const auto versioned = query<IVersionedStream>(stream);
  return versioned ? versioned->put_DocumentVersion(documentVersion) : E_NOINTERFACE;
}

HRESULT refuseVersion() noexcept {
  return explain(E_FAIL, IPersistStream::iid, "The stream has a version that this release can't read.");
}

// --- Strings and variants -------------------------------------------------------------------------

HRESULT write(IStream* stream, std::u16string_view text) noexcept {
  // With this limit the byte count below fits 32 bits: twice 2^31 - 1 is 2^32 - 2.
  if (text.size() > INT32_MAX) return E_OUTOFMEMORY;
  const uint32_t length = static_cast<uint32_t>(text.size());
  RETURN_IF_FAILED(write(stream, length));
  return QxStreamWrite(stream, text.data(), length * 2);
}

HRESULT read(IStream* stream, std::u16string& text) noexcept {
  uint32_t length = 0;
  RETURN_IF_FAILED(read(stream, length));
  // The assignment happens once the whole block has arrived, so a short stream leaves the old text
  // in place.
  return guard([&] { text = readBlock<std::u16string>(stream, length); });
}

HRESULT write(IStream* stream, const VARIANT& value) noexcept {
  // Checked before the first byte goes out, so an unsupported type leaves no stray tag in the
  // stream.
  if (!isStored(value.vt)) return DISP_E_BADVARTYPE;
  RETURN_IF_FAILED(write(stream, value.vt));
  // For these two types the tag is the whole value.
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return S_OK;
  if (value.vt & VT_ARRAY) return writeArray(stream, value.vt & VT_TYPEMASK, value.parray);
  return writeValue(stream, value.vt, &value.llVal);
}

HRESULT read(IStream* stream, Variant& value) noexcept {
  VARTYPE type = VT_EMPTY;
  RETURN_IF_FAILED(read(stream, type));
  // The tag comes from the stream, so it is checked before it selects how to read the payload.
  if (!isStored(type)) return DISP_E_BADVARTYPE;
  return guard([&] { value = readValue(stream, type); });
}

}  // namespace vorn
