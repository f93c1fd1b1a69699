// Texts, each once: the global ids of a selection.
#include <set>
#include <string>

#include <vorn/collections.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

class StringSet final : public Implements<StringSet, IStringSet, IStringSetExport> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_StringSet, .name = u"StringSet"};

  HRESULT Add(BSTR text) noexcept override {
    return guard([&] { texts_.emplace(view(text)); });
  }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, texts_.size()); }
  HRESULT ToArray(SAFEARRAY** texts) noexcept override {
    if (!texts) return E_POINTER;
    *texts = nullptr;
    return guard([&] {
      Variant array = makeArray(VT_BSTR, texts_.size());
      BSTR* place = elementsOf<BSTR>(array).data();
      for (const std::u16string& text : texts_) check(answer(place++, text));
      *texts = array.detach().parray;
    });
  }

 private:
  std::set<std::u16string> texts_;
};

}  // namespace vorn
