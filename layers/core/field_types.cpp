#include "core/field_types.h"

#include <algorithm>
#include <iterator>

namespace vorn::MerivalUtil {

static constexpr std::u16string_view kNames[] = {
    u"vornFieldTypeSmallInteger", u"vornFieldTypeInteger",        u"vornFieldTypeSingle",
    u"vornFieldTypeDouble",       u"vornFieldTypeString",         u"vornFieldTypeDate",
    u"vornFieldTypeOID",          u"vornFieldTypeGeometry",       u"vornFieldTypeBlob",
    u"vornFieldTypeRaster",       u"vornFieldTypeGUID",           u"vornFieldTypeGlobalID",
    u"vornFieldTypeXML",          u"vornFieldTypeBigInteger",     u"vornFieldTypeDateOnly",
    u"vornFieldTypeTimeOnly",     u"vornFieldTypeTimestampOffset"};
static_assert(std::size(kNames) == vornFieldTypeTimestampOffset + 1);

std::u16string_view FieldTypeToString(vornFieldType type) noexcept {
  return static_cast<uint32_t>(type) < std::size(kNames) ? kNames[type] : std::u16string_view();
}

HRESULT StringToFieldType(std::u16string_view name, vornFieldType& type) noexcept {
  const auto found = std::ranges::find(kNames, name);
  if (found == std::end(kNames)) return E_FAIL;
  type = static_cast<vornFieldType>(found - std::begin(kNames));
  return S_OK;
}

}  // namespace vorn::MerivalUtil
