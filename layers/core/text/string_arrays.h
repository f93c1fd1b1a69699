// Converts string arrays to and from lists. The functions throw on a failure, and treat a null array as empty.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>

namespace vorn {

std::vector<std::u16string> stringsOf(IStringArray* array);
Ref<IStringArray> stringArrayOf(const std::vector<BString>& strings);

namespace FdaCoreUtil {
// Splits at commas and trims the items.
Ref<IStringArray> StringToStringArray(std::u16string_view list);
// Joins with ", ".
std::u16string StringArrayToString(IStringArray* array);
}  // namespace FdaCoreUtil

}  // namespace vorn
