// A sorted set of strings, used for the global ids of a selection.
#include <set>
#include <string>

#include <vorn/collections.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

// Ordering and equality go by UTF-16 code units, so case matters: adding "b", "a" and "B" yields
// "B", "a", "b".
class StringSet final : public Implements<StringSet, IStringSet, IStringSetExport> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_StringSet, .name = u"StringSet"};

  HRESULT Add(BSTR text) noexcept override {
    // Adding a string that is already present succeeds and changes nothing.
    return guard([&] { strings_.emplace(view(text)); });
  }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, strings_.size()); }
  HRESULT ToArray(SAFEARRAY** strings) noexcept override {
    RETURN_IF_FAILED(clearOut(strings));
    return guard([&] {
      // The Variant owns the array until detach, so a failure while filling it frees the strings
      // already made.
      Variant array = makeArray(VT_BSTR, strings_.size());
      BSTR* place = elementsOf<BSTR>(array).data();
      for (const std::u16string& text : strings_) check(answer(place++, text));
      *strings = array.detach().parray;
    });
  }

 private:
  std::set<std::u16string> strings_;
};

}  // namespace vorn
