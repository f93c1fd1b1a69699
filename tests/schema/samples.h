// Schema objects for tests, with non-default values so that a round trip shows what is lost.
#pragma once

#include <initializer_list>

#include <vorn/schema.h>
#include <vorn/xml_index.h>

#include "storage/workspaces.h"

namespace vorn::sample {

using stored::newField;

Ref<IFieldsEdit> fieldsNamed(std::initializer_list<const char16_t*> names);  // integer fields

// Sets every property that all persisted forms hold.
Ref<IFieldEdit> field();
// Fields of various types with default values, plus ObjectID, geometry and raster fields.
Ref<IFieldsEdit> fields();
// Polygons with Z and `levels` grid levels. A systemCode of 0 means no spatial reference.
Ref<IGeometryDefEdit> geometryDef(int32_t levels, int32_t systemCode = 0);

// With a null name, the index derives its name from its fields.
Ref<IIndexEdit> index(const char16_t* name, std::initializer_list<const char16_t*> fields, bool unique = false);
Ref<IIndexesEdit> indexes(std::initializer_list<Ref<IIndexEdit>> members);

Ref<IXMLIndexTag> xmlTag(const char16_t* name, int32_t alias = 0);
Ref<IXMLIndexTags> xmlTags(std::initializer_list<const char16_t*> names);
Ref<IXMLIndexEdit> xmlIndex();  // on the column DOC, with included and excluded tags

Ref<IDomain> range();  // a range of doubles
Ref<IDomain> codes();  // string codes

}  // namespace vorn::sample
