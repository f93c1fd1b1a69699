// Message digests.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace vorn {

// MD5 is suitable for deriving names, but not for security.
std::array<uint8_t, 16> md5(std::span<const std::byte> data);
// Returns the MD5 digest of the string's UTF-16LE code units, as 32 lower-case hexadecimal digits.
std::u16string MD5HexDigest(std::u16string_view text);

}  // namespace vorn
