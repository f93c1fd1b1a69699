// Helpers for the connection properties of a workspace. They throw on failure.
#pragma once

#include <string>
#include <string_view>

#include <vorn/collections.h>
#include <vorn/ref.h>

namespace vorn {

inline constexpr char16_t kDatabaseProperty[] = u"DATABASE";
inline constexpr char16_t kCatalogProperty[] = u"CATALOG";
inline constexpr char16_t kUserProperty[] = u"USER";
inline constexpr char16_t kPasswordProperty[] = u"PASSWORD";
inline constexpr char16_t kVersionProperty[] = u"VERSION";
inline constexpr char16_t kDatabaseClientProperty[] = u"DBCLIENT";
inline constexpr char kConnectionFileExtension[] = ".xun";

// Returns a clone. Throws E_FAIL if the set cannot be cloned.
Ref<IPropertySet> copyOfProperties(IPropertySet& properties);
// Returns an empty string if the property is missing or is not a string.
std::u16string stringProperty(IPropertySet& properties, const char16_t* name);

// Returns a copy whose password is encrypted, or the set itself if it has no password.
Ref<IPropertySet> withEncryptedPassword(IPropertySet& properties);
// Changes the set in place. A password that cannot be decrypted stays as it is, so saving it again loses nothing.
void decryptPassword(IPropertySet& properties);

namespace MerivalUtil {
// Returns a copy that also names the database client, for the connections of CLSID_SqlWorkspaceFactory.
Ref<IPropertySet> ToSqlConnectionProperty(IPropertySet& properties);
}  // namespace MerivalUtil

// See IWorkspaceFactory2 for the format. The password is encrypted in the string.
std::u16string toConnectionString(IPropertySet& properties);
Ref<IPropertySet> fromConnectionString(std::u16string_view text);

}  // namespace vorn
