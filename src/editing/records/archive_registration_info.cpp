#include <vorn/archive_registration.h>
#include <vorn/class_ids.h>

#include "platform/component.h"
#include "platform/members.h"

namespace vorn {

class ArchiveRegistrationInfo final : public Implements<ArchiveRegistrationInfo, IArchiveRegistrationInfoImpl,
                                                        Also<IArchiveRegistrationInfo, IArchiveRegistrationInfoImpl>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ArchiveRegistrationInfo,
                                   .name = u"ArchiveRegistrationInfo",
                                   .errorSource = u"ERROR_PROGID",
                                   .helpFile = u"ERROR_HELPFILE"};

  HRESULT put_Date(const VARIANT* date) noexcept override {
    if (date && date->vt != VT_EMPTY && date->vt != VT_NULL && date->vt != VT_DATE) return E_INVALIDARG;
    return members::set(date_, date);
  }

  // clang-format off
  //            type     name   member  initially
  VORN_PROPERTY(BString, Text1, text1_, {})
  VORN_PROPERTY(BString, Text2, text2_, {})
  VORN_PROPERTY(BString, Text3, text3_, {})
  VORN_PROPERTY(BString, Text4, text4_, {})
  VORN_PROPERTY(BString, Text5, text5_, {})
  VORN_READABLE(Variant, Date,  date_,  {})
  // clang-format on
};

}  // namespace vorn
