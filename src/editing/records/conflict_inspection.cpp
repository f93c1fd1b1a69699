#include <vorn/class_ids.h>
#include <vorn/conflict_inspection.h>

#include "platform/component.h"
#include "platform/members.h"

namespace vorn {

class ConflictInspection final : public Implements<ConflictInspection, IConflictInspection> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ConflictInspection, .name = u"ConflictInspection"};

  // clang-format off
  //            type     name      member     initially
  VORN_PROPERTY(int32_t, Setting1, setting1_, -1)
  VORN_PROPERTY(int32_t, Setting2, setting2_, -1)
  VORN_PROPERTY(int64_t, Setting3, setting3_, -1)
  VORN_PROPERTY(BString, Text,     text_,     {})
  // clang-format on
};

}  // namespace vorn
