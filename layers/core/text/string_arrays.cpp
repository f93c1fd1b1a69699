/*
 * Copies string arrays element by element to and from vectors, and builds the conversions from and
 * to comma-separated text on these two loops.
 */
#include "core/text/string_arrays.h"

#include "framework/text/delimited_list.h"
#include "platform/answer.h"

namespace vorn {

std::vector<std::u16string> stringsOf(IStringArray* array) {
  std::vector<std::u16string> strings;
  // A null array counts as zero elements, so it is never dereferenced below.
  const int32_t count = array ? ask(*array, &IStringArray::get_Count) : 0;
  for (int32_t i = 0; i < count; ++i) {
    BString element;
    check(array->get_Element(i, element.out()));
    strings.push_back(element.str());
  }
  return strings;
}

Ref<IStringArray> stringArrayOf(const std::vector<BString>& strings) {
  Ref<IStringArray> array;
  check(create(CLSID_StringArray, array));
  for (const BString& each : strings) check(array->Add(each));
  return array;
}

Ref<IStringArray> FdaCoreUtil::StringToStringArray(std::u16string_view list) {
  const auto items = DelimitedList(list);
  return stringArrayOf({items.begin(), items.end()});
}

std::u16string FdaCoreUtil::StringArrayToString(IStringArray* array) {
  std::u16string list;
  const char16_t* separator = u"";
  // The exchange yields the empty separator once and ", " from then on, so "a" and "b" give "a, b"
  // with no comma at either end.
  for (const std::u16string& each : stringsOf(array)) list.append(std::exchange(separator, u", ")) += each;
  return list;
}

}  // namespace vorn
