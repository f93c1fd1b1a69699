// A message that reports an invalid value or type to the geoprocessing framework.
#include <vorn/geoprocessing.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Carries a type, a code and a text side by side. Setting one never changes another, so whoever
// fills in the message must keep them consistent.
class GPMessage final : public Implements<GPMessage, IGPMessage> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GPMessage, .name = u"GPMessage"};

  HRESULT get_Type(int32_t* type) noexcept override { return answer(type, type_); }
  HRESULT put_Type(int32_t type) noexcept override { return store(type_, type); }
  HRESULT get_ErrorCode(int32_t* code) noexcept override { return answer(code, code_); }
  HRESULT put_ErrorCode(int32_t code) noexcept override { return store(code_, code); }
  HRESULT get_Description(BSTR* description) noexcept override { return answer(description, description_); }
  HRESULT put_Description(BSTR description) noexcept override { return keep(description_, description); }

 private:
  // A message that nobody has filled in reports S_OK, and thus no error, with an empty
  // description.
  int32_t type_ = 0, code_ = S_OK;
  std::u16string description_;
};

}  // namespace vorn
