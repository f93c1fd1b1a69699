// The error lookup service. Each error record carries its description and source as its two arguments.
#include <vorn/class_ids.h>
#include <vorn/error_records.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class DuzIzidudodELS final : public Implements<DuzIzidudodELS, IErrorLookup> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DuzIzidudodELS, .name = u"DuzIzidudodELS"};

  HRESULT GetErrorDescription(HRESULT, uint32_t, const DISPPARAMS* parameters, uint32_t, BSTR* source,
                              BSTR* description) noexcept override {
    if (!source || !description) return E_POINTER;
    if (!parameters || parameters->count != 2) return kWrongParameters;
    const VARIANT* arguments = parameters->arguments;
    if (arguments[0].vt != VT_BSTR || arguments[1].vt != VT_BSTR) return kWrongParameters;
    BString from = BString::tryCopy(view(arguments[1].bstrVal)), text = BString::tryCopy(view(arguments[0].bstrVal));
    if (!from || !text) return E_OUTOFMEMORY;
    *source = from.detach();
    *description = text.detach();
    return S_OK;
  }

  HRESULT GetHelpInfo(HRESULT, uint32_t lookupId, uint32_t, BSTR* file, uint32_t* context) noexcept override {
    if (!file || !context) return E_POINTER;
    *context = lookupId;
    return answer(file, u"vorn_csDuzIzidudod.hlp");
  }

  HRESULT ReleaseErrors(uint32_t) noexcept override { return S_OK; }

 private:
  static constexpr HRESULT kWrongParameters = static_cast<HRESULT>(0x80040E59);
};

}  // namespace vorn
