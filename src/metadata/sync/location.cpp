#include "metadata/sync/location.h"

#include <algorithm>

#include "core/workspace/connection_properties.h"
#include "framework/files/file_system_path.h"
#include "framework/text/display_text.h"
#include "framework/text/prefix.h"
#include "platform/failure.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

struct LocationItem {
  std::u16string_view label;
  std::u16string_view property;
  std::u16string_view synonym = property;
};
constexpr LocationItem kLocationItems[] = {{u"Server=", u"SERVER"},
                                           {u"Service=", u"INSTANCE", u"SERVICE"},
                                           {u"Database=", kDatabaseProperty},
                                           {u"User=", kUserProperty},
                                           {u"Version=", kVersionProperty}};

std::optional<std::u16string> localLocation(std::span<BSTR> names, std::span<VARIANT> values) {
  for (size_t i = 0; i < names.size(); ++i)
    if (view(names[i]) == kDatabaseProperty) return GetUNCName(VariantToString(values[i]));
  return {};
}

std::u16string remoteLocation(std::span<BSTR> names, std::span<VARIANT> values) {
  std::u16string location;
  for (const LocationItem& item : kLocationItems) {
    std::u16string value;
    for (size_t i = 0; i < names.size(); ++i)
      if (view(names[i]) == item.property || view(names[i]) == item.synonym) value = VariantToString(values[i]);
    if (!value.empty()) location.append(location.empty() ? u"" : u"; ").append(item.label).append(value);
  }
  return location;
}

}  // namespace

// GetProperty ignores case, and these names must match exactly, so the properties are read as a list.
std::optional<std::u16string> locationOf(vornWorkspaceType type, IPropertySet* connection) {
  Variant allNames, allValues;
  if (connection) check(connection->GetAllProperties(&allNames, &allValues));
  const auto names = elementsOf<BSTR>(allNames);
  const auto values = elementsOf<VARIANT>(allValues);
  if (names.size() != values.size()) throw Failure(E_UNEXPECTED, u"The connection properties are inconsistent.");
  if (type == vornLocalDatabaseWorkspace) return localLocation(names, values);
  if (type == vornRemoteDatabaseWorkspace) return remoteLocation(names, values);
  return {};
}

bool isRemoteLocation(std::u16string_view location) noexcept {
  return std::ranges::any_of(kLocationItems,
                             [&](const LocationItem& item) { return startsWithIgnoringCase(location, item.label); });
}

}  // namespace vorn
