// Encrypts secrets, such as passwords, that are written to streams, documents and files.
//
// The key is derived from the content of a file, which must hold at least 32 random bytes. The setting "KeyFile" under
// HKEY_CURRENT_USER\Software\VORN\Security names that file; users who share documents can share it. The default is
// "secrets.key" next to the registry file, which is created with mode 0600 when it is first needed.
//
// The cipher is AES-SIV. It is authenticated and deterministic: equal secrets give equal strings, so connection
// strings that contain them can be compared and hashed.
#pragma once

#include <optional>
#include <string>

#include <vorn/ref.h>

namespace vorn {

// Returns a printable string. A value that is already encrypted is returned unchanged, even if its key is unknown.
// Throws if the key cannot be read or created.
std::u16string encryptSecret(const VARIANT& secret);

// Returns the original value, with its type. Returns nothing if the value is not encrypted, was altered, or needs
// another key.
std::optional<Variant> decryptSecret(const VARIANT& encrypted);

}  // namespace vorn
