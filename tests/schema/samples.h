// Schema objects for tests, each with something to lose on the way through a document.
#pragma once

#include <initializer_list>

#include <vorn/schema.h>
#include <vorn/xml_index.h>

#include "storage/workspaces.h"

namespace vorn::sample {

using stored::newField;

Ref<IFieldsEdit> fieldsNamed(std::initializer_list<const char16_t*> names);  // integers

// Every member that all documents can hold.
Ref<IFieldEdit> field();
// Every type that has a default value, and what the others need.
Ref<IFieldsEdit> fields();
// A polygon with Z and as many grid levels; 0: without a spatial reference.
Ref<IGeometryDefEdit> geometryDef(int32_t levels, int32_t systemCode = 0);

// Null: its fields name it.
Ref<IIndexEdit> index(const char16_t* name, std::initializer_list<const char16_t*> fields, bool unique = false);
Ref<IIndexesEdit> indexes(std::initializer_list<Ref<IIndexEdit>> members);

Ref<IXMLIndexTag> xmlTag(const char16_t* name, int32_t alias = 0);
Ref<IXMLIndexTags> xmlTags(std::initializer_list<const char16_t*> names);
Ref<IXMLIndexEdit> xmlIndex();  // of the column DOC, with tags of both kinds

Ref<IDomain> range();  // of real numbers
Ref<IDomain> codes();  // texts

}  // namespace vorn::sample
