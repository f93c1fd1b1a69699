#include <map>

#include <vorn/integer_map.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class IntegerMap final : public Implements<IntegerMap, IIntegerMap> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IntegerMap, .name = u"IntegerMap"};

  HRESULT Put(int32_t key, int32_t value) noexcept override {
    return guard([&] { values_[key] = value; });
  }
  HRESULT Get(int32_t key, int32_t* value) noexcept override {
    if (!value) return E_POINTER;
    const auto found = values_.find(key);
    return found == values_.end() ? S_FALSE : answer(value, found->second);
  }

 private:
  std::map<int32_t, int32_t> values_;
};

}  // namespace vorn
