// The XML element that stands for a raster value.
#include <vorn/class_ids.h>
#include <vorn/rasters.h>
#include <vorn/records.h>

#include "core/persistence/document_form.h"

namespace vorn {

class RasterData final : public Implements<RasterData, IRasterData, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RasterData, .name = u"RasterData", .xmlType = u"RasterData"};
  static const DocumentForm<RasterData> documentForm;

  HRESULT put_File(BSTR name) noexcept override { return keep(file_, name); }
  HRESULT get_File(BSTR* name) noexcept override { return answer(name, file_); }
  HRESULT putref_StorageDef(IRasterStorageDef* definition) noexcept override { return store(storageDef_, definition); }
  HRESULT get_StorageDef(IRasterStorageDef** definition) noexcept override { return answer(definition, storageDef_); }

  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    RETURN_IF_FAILED(XmlDocumented::Body<RasterData>::Deserialize(data));
    return file_.empty() ? refuse<IXMLSerialize>(E_FAIL, u"The raster has no file.") : S_OK;
  }

 private:
  std::u16string file_;
  Ref<IRasterStorageDef> storageDef_;
};

const DocumentForm<RasterData> RasterData::documentForm = {
    {u"StorageDef", nullptr, u"RasterStorageDef", &RasterData::storageDef_, &RasterData::putref_StorageDef},
    {u"File", nullptr, &RasterData::file_},
};

}  // namespace vorn
