// Parses the latitudes and longitudes of a column in the format that it recognized last.
#include <vorn/text_file_fields.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "records/values/lat_long_format.h"

namespace vorn {

class TextFileFieldHelper final : public Implements<TextFileFieldHelper, ITextFileFieldHelper> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TextFileFieldHelper, .name = u"TextFileFieldHelper"};

  HRESULT IsLatLong(BSTR text, VARIANT_BOOL* is) noexcept override {
    if (!is) return E_POINTER;
    return answer(is, !view(text).empty() && LatLongFormat::IsLatLong(view(text), format_));
  }
  HRESULT ParseLatLong(BSTR text, double* first, double* second) noexcept override {
    if (view(text).empty()) return E_INVALIDARG;
    if (!first || !second) return E_POINTER;
    return LatLongFormat::ParseLatLong(view(text), format_, *first, *second) ? S_OK : E_FAIL;
  }
  HRESULT ParseFirstValue(BSTR text, double* first) noexcept override {
    double second = 0;
    return ParseLatLong(text, first, &second);
  }
  HRESULT ParseSecondValue(BSTR text, double* second) noexcept override {
    double first = 0;
    return ParseLatLong(text, &first, second);
  }

 private:
  LatLongFormat::Format format_ = LatLongFormat::Format::Any;
};

}  // namespace vorn
