// What fields hold and how it is told: values that are objects of their own, times, type names.
#include "platform/class_table.h"

#include <vorn/geoprocessing.h>
#include <vorn/schema.h>
#include <vorn/time_values.h>

namespace vorn {

// Not in an unnamed namespace: the rows name the classes of this one.
static constexpr ClassRow kRows[] = {
    {u"FieldTypeChoiceList", CLSID_FieldTypeChoiceList, classMaker<class FieldTypeChoiceList>},
    {u"RasterDef", CLSID_RasterDef, classMaker<class RasterDef>},
    {u"TimeConverter", CLSID_TimeConverter, classMaker<class TimeConverter>},
    {u"TimeReference", CLSID_TimeReference, classMaker<class TimeReference>},
    {u"TimeValue", CLSID_TimeValue, classMaker<class TimeValue>},
    {u"TimestampOffset", CLSID_TimestampOffset, classMaker<class TimestampOffset>},
    {u"TypeNameProvider", CLSID_TypeNameProvider, classMaker<class TypeNameProvider>},
};

static const ObjectMap classes(kRows);

}  // namespace vorn
