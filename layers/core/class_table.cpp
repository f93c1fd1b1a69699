// Values of fields that are objects of their own, by class id.
#include "platform/class_table.h"

#include "interfaces/schema.h"
#include "interfaces/time_values.h"

namespace vorn {

// Not in an unnamed namespace: the rows name the classes of this one.
static constexpr ClassRow kRows[] = {
    {u"RasterDef", CLSID_RasterDef, classMaker<class RasterDef>},
    {u"TimestampOffset", CLSID_TimestampOffset, classMaker<class TimestampOffset>},
};

static const ObjectMap classes(kRows);

}  // namespace vorn
