// Builds a record set from its JSON form. The functions throw on a failure.
#pragma once

#include <vorn/collections.h>
#include <vorn/record_serializers.h>
#include <vorn/record_sets.h>
#include <vorn/ref.h>

namespace vorn {

struct JsonRecordSet {
  Ref<IRecordSet> records;
  Ref<IPropertySet> properties;
};

// IJSONConverterGdb::ReadRecordSet describes the arguments. The pointers may be null.
struct JsonReadParameters {
  IJSONConverterGeometry& converter;
  IFields* fields;
  IPropertySet* options;
};

JsonRecordSet readJsonRecordSet(IJSONObject& json, const JsonReadParameters& parameters);
// If the fields come before the rows, only one row of the document is in memory at a time.
JsonRecordSet readJsonRecordSet(IJSONReader& reader, const JsonReadParameters& parameters);

}  // namespace vorn
