#include <vorn/archive_registration.h>
#include <vorn/class_ids.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class ArchiveRegistrationInfo final : public Implements<ArchiveRegistrationInfo, IArchiveRegistrationInfoImpl,
                                                        Also<IArchiveRegistrationInfo, IArchiveRegistrationInfoImpl>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ArchiveRegistrationInfo,
                                   .name = u"ArchiveRegistrationInfo",
                                   .errorSource = u"ERROR_PROGID",
                                   .helpFile = u"ERROR_HELPFILE"};

  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, texts_[0]); }
  HRESULT put_Text1(BSTR text) noexcept override { return keep(texts_[0], text); }
  HRESULT get_Text2(BSTR* text) noexcept override { return answer(text, texts_[1]); }
  HRESULT put_Text2(BSTR text) noexcept override { return keep(texts_[1], text); }
  HRESULT get_Text3(BSTR* text) noexcept override { return answer(text, texts_[2]); }
  HRESULT put_Text3(BSTR text) noexcept override { return keep(texts_[2], text); }
  HRESULT get_Text4(BSTR* text) noexcept override { return answer(text, texts_[3]); }
  HRESULT put_Text4(BSTR text) noexcept override { return keep(texts_[3], text); }
  HRESULT get_Text5(BSTR* text) noexcept override { return answer(text, texts_[4]); }
  HRESULT put_Text5(BSTR text) noexcept override { return keep(texts_[4], text); }
  HRESULT get_Date(VARIANT* date) noexcept override { return answer(date, date_); }
  HRESULT put_Date(const VARIANT* date) noexcept override {
    if (!date) return E_POINTER;
    if (date->vt != VT_EMPTY && date->vt != VT_NULL && date->vt != VT_DATE) return E_INVALIDARG;
    date_ = Variant(*date);
    return S_OK;
  }

 private:
  BString texts_[5];
  Variant date_;
};

}  // namespace vorn
