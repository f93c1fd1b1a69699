// The fields that a new table or feature class starts with.
#pragma once

#include <vorn/schema.h>

namespace vorn {

inline constexpr char16_t kDefaultShapeField[] = u"SHAPE";

namespace FdaCoreUtil {
// Creates the ObjectID field and, unless the type is vornGeometryNull, the shape field.
HRESULT GetRequiredFields(vornGeometryType type, IFields** fields) noexcept;
}  // namespace FdaCoreUtil

}  // namespace vorn
