// The fields that a new table or feature class starts with.
#pragma once

#include <vorn/schema.h>

namespace vorn {

inline constexpr char16_t kDefaultShapeField[] = u"SHAPE";

namespace FdaCoreUtil {
// The ObjectID and, unless the type is vornGeometryNull, a shape.
HRESULT GetRequiredFields(vornGeometryType type, IFields** fields) noexcept;
}  // namespace FdaCoreUtil

}  // namespace vorn
