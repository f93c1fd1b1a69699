/*
 * Hashes bytes with OpenSSL's one-shot call and throws a Failure if that doesn't succeed; the text
 * form pads each byte to two digits, so 10 gives "0a".
 */
#include "framework/crypto/digest.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

std::array<uint8_t, 16> md5(std::span<const std::byte> data) {
  std::array<uint8_t, 16> digest;
  if (!EVP_Digest(data.data(), data.size(), digest.data(), nullptr, EVP_md5(), nullptr))
    throw Failure(E_FAIL, u"The MD5 digest is not available.");
  return digest;
}

std::u16string MD5HexDigest(std::u16string_view text) {
  return toUtf16(fmt::format("{:02x}", fmt::join(md5(std::as_bytes(std::span(text))), "")));
}

}  // namespace vorn
