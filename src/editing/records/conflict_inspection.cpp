#include <vorn/class_ids.h>
#include <vorn/conflict_inspection.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class ConflictInspection final : public Implements<ConflictInspection, IConflictInspection> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ConflictInspection, .name = u"ConflictInspection"};

  HRESULT put_Setting1(int32_t value) noexcept override { return store(setting1_, value); }
  HRESULT get_Setting1(int32_t* value) noexcept override { return answer(value, setting1_); }
  HRESULT put_Setting2(int32_t value) noexcept override { return store(setting2_, value); }
  HRESULT get_Setting2(int32_t* value) noexcept override { return answer(value, setting2_); }
  HRESULT put_Setting3(int64_t value) noexcept override { return store(setting3_, value); }
  HRESULT get_Setting3(int64_t* value) noexcept override { return answer(value, setting3_); }
  HRESULT put_Text(BSTR text) noexcept override { return keep(text_, text); }
  HRESULT get_Text(BSTR* text) noexcept override { return answer(text, text_); }

 private:
  int32_t setting1_ = -1, setting2_ = -1;
  int64_t setting3_ = -1;
  BString text_;
};

}  // namespace vorn
