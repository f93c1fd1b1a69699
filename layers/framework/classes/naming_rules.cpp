/*
 * Maps a name to itself: the caller gets the same text back, and no rule is applied.
 */
#include <vorn/names.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class NamingRules final : public Implements<NamingRules, INamingRules> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NamingRules, .name = u"NamingRules"};

  HRESULT MapName(BSTR name, BSTR* mapped) noexcept override { return answer(mapped, view(name)); }
};

}  // namespace vorn
