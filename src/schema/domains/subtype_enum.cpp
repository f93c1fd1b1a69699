// Enumerates a snapshot of a class's subtypes.
#include <string>
#include <vector>

#include <vorn/tables.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class SubtypeEnumImpl final : public Implements<SubtypeEnumImpl, IEnumSubtype, IEnumSubtypeImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SubtypeEnumImpl, .name = u"SubtypeEnumImpl"};

  HRESULT Next(int32_t* code, BSTR* name) noexcept override {
    RETURN_IF_FAILED(clearOut(code, name));
    if (position_ == subtypes_.size()) return S_FALSE;
    RETURN_IF_FAILED(answer(name, subtypes_[position_].name));
    *code = subtypes_[position_++].code;
    return S_OK;
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }
  HRESULT Add(int32_t code, BSTR name) noexcept override {
    return guard([&] { subtypes_.push_back({code, std::u16string(view(name))}); });
  }

 private:
  struct Subtype {
    int32_t code;
    std::u16string name;
  };
  std::vector<Subtype> subtypes_;
  size_t position_ = 0;
};

}  // namespace vorn
