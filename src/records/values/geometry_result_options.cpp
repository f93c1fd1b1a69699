// Says how the geometries of a record set are densified and generalized before they are written.
#include <optional>

#include <vorn/class_ids.h>
#include <vorn/geometry_exchange.h>
#include <vorn/records.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"

namespace vorn {

// The saved members. Loading starts from these values.
struct GeometryResultSettings {
  VARIANT_BOOL densify_ = VARIANT_FALSE;
  double segmentLength_ = -1;
  double deviation_ = 0;
  VARIANT_BOOL generalize_ = VARIANT_FALSE;
  double offset_ = 0;
};

inline constexpr int32_t kResultOptionsDocumentVersion = 3;

// The setters neither check their values nor mark the object dirty.
class GeometryResultOptions final
    : public Implements<GeometryResultOptions, IGeometryResultOptions, IGeometryResultOptionsImpl, XmlDocumented,
                        Streamed, Also<IPersist, IPersistStream>, SinceXmlNamespace<kResultOptionsDocumentVersion>,
                        IDocumentVersionSupportGEN>,
      public GeometryResultSettings {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_GeometryResultOptions, .name = u"GeometryResultOptions", .xmlType = u"GeometryResultOptions"};
  static const StreamForm<GeometryResultOptions> streamForm;
  static const DocumentForm<GeometryResultOptions> documentForm;

  HRESULT get_DensifyGeometries(VARIANT_BOOL* densify) noexcept override { return answer(densify, densify_); }
  HRESULT put_DensifyGeometries(VARIANT_BOOL densify) noexcept override { return store(densify_, densify); }
  HRESULT get_MaximumSegmentLength(double* length) noexcept override { return answer(length, segmentLength_); }
  HRESULT put_MaximumSegmentLength(double length) noexcept override { return store(segmentLength_, length); }
  HRESULT get_MaximumDeviation(double* deviation) noexcept override { return answer(deviation, deviation_); }
  HRESULT put_MaximumDeviation(double deviation) noexcept override { return store(deviation_, deviation); }
  HRESULT get_GeneralizeGeometries(VARIANT_BOOL* generalize) noexcept override {
    return answer(generalize, generalize_);
  }
  HRESULT put_GeneralizeGeometries(VARIANT_BOOL generalize) noexcept override { return store(generalize_, generalize); }
  HRESULT get_MaximumAllowableOffset(double* offset) noexcept override { return answer(offset, offset_); }
  HRESULT put_MaximumAllowableOffset(double offset) noexcept override { return store(offset_, offset); }

  HRESULT get_ExtraSetting(int32_t* setting) noexcept override { return answer(setting, extraSetting_.value_or(-1)); }
  HRESULT put_ExtraSetting(int32_t setting) noexcept override {
    return setting < -1 ? E_INVALIDARG : store(extraSetting_, setting);
  }
  HRESULT get_HasExtraSetting(VARIANT_BOOL* isSet) noexcept override {
    return isSet ? answer(isSet, extraSetting_.has_value()) : E_INVALIDARG;
  }

  HRESULT IsSupportedAtVersion(int32_t version, VARIANT_BOOL* supported) noexcept override {
    return answer(supported, version >= kResultOptionsDocumentVersion);
  }
  HRESULT ConvertToSupportedObject(int32_t, VARIANT*) noexcept override { return S_OK; }

  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (data) reset();
    return XmlDocumented::Body<GeometryResultOptions>::Deserialize(data);
  }

 private:
  void reset() noexcept { static_cast<GeometryResultSettings&>(*this) = {}; }

  std::optional<int32_t> extraSetting_;
};

const StreamForm<GeometryResultOptions> GeometryResultOptions::streamForm(
    {1}, {
             // Transfers no bytes: it resets the members once the version is accepted.
             {[](const GeometryResultOptions&, IStream*) { return S_OK; },
              [](GeometryResultOptions& self, IStream*) {
                self.reset();
                return S_OK;
              }},
             &GeometryResultSettings::densify_,
             &GeometryResultSettings::segmentLength_,
             &GeometryResultSettings::deviation_,
             &GeometryResultSettings::generalize_,
             &GeometryResultSettings::offset_,
         });

const DocumentForm<GeometryResultOptions> GeometryResultOptions::documentForm = {
    {u"DensifyGeometries", nullptr, &GeometryResultSettings::densify_},
    {u"MaximumSegmentLength", nullptr, &GeometryResultSettings::segmentLength_},
    {u"MaximumDeviation", nullptr, &GeometryResultSettings::deviation_},
    {u"GeneralizeGeometries", nullptr, &GeometryResultSettings::generalize_},
    {u"MaximumAllowableOffset", nullptr, &GeometryResultSettings::offset_},
};

}  // namespace vorn
