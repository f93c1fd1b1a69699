// The fields that a new table or feature class starts with.
#pragma once

#include <string_view>

#include <vorn/ref.h>
#include <vorn/schema.h>

namespace vorn {

inline constexpr char16_t kDefaultShapeField[] = u"SHAPE";

// Creates a field with default properties.
Ref<IFieldEdit> newField(std::u16string_view name, vornFieldType type);

namespace FdaCoreUtil {
// Creates the ObjectID field and, unless the type is vornGeometryNull, the shape field.
HRESULT GetRequiredFields(vornGeometryType type, IFields** fields) noexcept;
}  // namespace FdaCoreUtil

}  // namespace vorn
