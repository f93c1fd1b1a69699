// The value of a raster field, and its storage definition.
#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "core/rasters/raster.h"
#include "framework/cloning/cloning.h"

namespace vorn {

// Carries no state of its own: the member lists of both forms are empty.
class RasterStorageDef final
    : public Implements<RasterStorageDef, IRasterStorageDef, Streamed, Also<IPersist, IPersistStream>, XmlDocumented> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_RasterStorageDef, .name = u"RasterStorageDef", .xmlType = u"RasterStorageDef"};
  static const StreamForm<RasterStorageDef> streamForm;
  static const DocumentForm<RasterStorageDef> documentForm;
};

const StreamForm<RasterStorageDef> RasterStorageDef::streamForm({1}, {});
const DocumentForm<RasterStorageDef> RasterStorageDef::documentForm = {};

class RasterValue final
    : public Implements<RasterValue, IRasterValue, Cloned, Streamed, Also<IPersist, IPersistStream>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RasterValue, .name = u"RasterValue"};
  static const StreamForm<RasterValue> streamForm;
  HRESULT copyTo(RasterValue& target) noexcept {
    // The copy refers to the same definition object, not to a clone of it.
    target.storageDef_ = storageDef_;
    return target.set(target.bytes_, bytes_);
  }
  // Compares the contents, so two values with separate buffers can be equal. The storage
  // definition does not count.
  bool isEqual(RasterValue& other) noexcept { return *bytes_ == *other.bytes_; }

  HRESULT get_StorageDef(IRasterStorageDef** definition) noexcept override { return answer(definition, storageDef_); }
  HRESULT putref_StorageDef(IRasterStorageDef* definition) noexcept override { return set(storageDef_, definition); }
  // Hands out a pointer into the shared buffer instead of a copy. The caller must not free it or
  // use it after the last owner of that buffer is gone, which can be as soon as SetBytes replaces
  // it here.
  HRESULT GetBytes(const void** data, uint32_t* size) noexcept override {
    RETURN_IF_FAILED(clearOut(data, size));
    *data = bytes_->data();
    return answer(size, bytes_->size());
  }
  HRESULT SetBytes(const void* data, uint32_t size) noexcept override {
    // Null with size 0 is accepted and stores an empty string.
    if (!data && size) return E_POINTER;
    const auto* first = static_cast<const char*>(data);
    // Makes a new buffer instead of changing the old one, so rasters from get_Raster keep the
    // bytes they were made with.
    return guard([&] { return set(bytes_, std::make_shared<const std::string>(first, first + size)); });
  }
  HRESULT get_Raster(IRasterSaveAs** raster) noexcept override {
    return produce(raster, [&] { return newRaster(bytes_); });
  }
  HRESULT putref_RasterDataset(IRasterDataset* dataset) noexcept override {
    if (!dataset) return E_POINTER;
    // The bytes are fetched before the member is assigned, so a dataset that is refused leaves the
    // old value in place.
    return attempt<IRasterValue>([&] { return set(bytes_, bytesOfDataset(*dataset)); });
  }

 private:
  // Writes a 32-bit length and then the raw bytes. loadBytes must read them in this order.
  static HRESULT saveBytes(const RasterValue& self, IStream* stream) noexcept {
    const auto size = static_cast<uint32_t>(self.bytes_->size());
    RETURN_IF_FAILED(write(stream, size));
    return QxStreamWrite(stream, self.bytes_->data(), size);
  }
  // Not noexcept, because allocating the buffer may throw. The member changes only after the whole
  // block has been read.
  static HRESULT loadBytes(RasterValue& self, IStream* stream) {
    uint32_t size = 0;
    RETURN_IF_FAILED(read(stream, size));
    self.bytes_ = std::make_shared<const std::string>(readBlock<std::string>(stream, size));
    return S_OK;
  }

  // Starts as an empty string, because isEqual, GetBytes and saveBytes dereference it without a
  // check.
  RasterBytes bytes_ = std::make_shared<const std::string>();
  Ref<IRasterStorageDef> storageDef_;
};

const StreamForm<RasterValue> RasterValue::streamForm({1}, {{saveBytes, loadBytes}, &RasterValue::storageDef_});

}  // namespace vorn
