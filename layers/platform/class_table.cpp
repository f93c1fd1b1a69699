// The class table of the platform layer.
#include "platform/class_table.h"

#include <vorn/error_records.h>

namespace vorn {

static constexpr ClassRow kRows[] = {
    {u"ErrorRecords", CLSID_ErrorRecords, classMaker<class ErrorRecords>},
};
static const ObjectMap map(kRows);

}  // namespace vorn
