/*
 * Turns a VARIANT into printable text and back. The value is written to a memory stream, those
 * bytes are encrypted, and the tag and cipher text follow a prefix in Base64. Both directions read
 * the key file afresh when they need the key, so they agree only while its content stays the same.
 * Decryption gives nothing if the text, the key or the tag doesn't fit, whereas a cipher that
 * can't be set up is thrown as a Failure.
 */
#include "framework/crypto/secrets.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <array>
#include <memory>

#include "framework/files/file_writer.h"
#include "framework/files/private_files.h"
#include "framework/streams/stream.h"
#include "framework/streams/stream_bytes.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/system/registry.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// An encrypted value is this prefix, then in Base64 the tag and the encrypted stream form of the VARIANT.
constexpr std::u16string_view kSecretPrefix = u"vorn-secret-1:";
// The tag comes first in the decoded bytes, so the cipher text starts at offset 16.
constexpr int kTagSize = 16;
constexpr size_t kMinKeyFileSize = 32, kMaxKeyFileSize = 64 * 1024;

using CipherKey = std::array<uint8_t, 64>;
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

void requireCipher(bool hasSucceeded) {
  if (!hasSucceeded) throw Failure(E_FAIL, u"The cipher for passwords is not available.");
}

std::filesystem::path defaultKeyFile() { return registryPath().parent_path() / "secrets.key"; }

std::filesystem::path keyFile() {
  const std::u16string setting = GetRegString(HKEY_CURRENT_USER, u"Software\\VORN\\Security", u"KeyFile", {});
  return setting.empty() ? defaultKeyFile() : std::filesystem::path(toUtf8(setting));
}

// If several processes do this at once, the first file wins and all of them read it.
void createKeyFile(const std::filesystem::path& file) {
  // Exactly the least that readKey accepts.
  std::string random(kMinKeyFileSize, 0);
  requireCipher(RAND_bytes(reinterpret_cast<uint8_t*>(random.data()), static_cast<int>(random.size())) == 1);
  std::filesystem::create_directories(std::filesystem::absolute(file).parent_path());
  static_cast<void>(writePrivateFile(file, random, IfFileExists::Keep));
}

// Hashing with SHA-512 gives 64 bytes whatever the length of the file, which is just what
// AES-256-SIV takes: two keys of 256 bits. Changing a single byte of the file makes earlier
// secrets unreadable.
CipherKey readKey(const std::filesystem::path& file) {
  const std::string content = readSmallFile(file, kMaxKeyFileSize);
  if (content.size() < kMinKeyFileSize) throw Failure(E_FAIL, u"The key file is too short: " + toUtf16(file.native()));
  CipherKey key;
  requireCipher(EVP_Digest(content.data(), content.size(), key.data(), nullptr, EVP_sha512(), nullptr));
  return key;
}

enum class CipherDirection { Decrypt = 0, Encrypt = 1 };

// The context holds its own reference to the cipher, so the fetched one can be released on return.
// No nonce is passed, which is why equal secrets give equal text.
CipherContext startCipher(const CipherKey& key, CipherDirection direction) {
  const std::unique_ptr<EVP_CIPHER, decltype(&EVP_CIPHER_free)> cipher(
      EVP_CIPHER_fetch(nullptr, "AES-256-SIV", nullptr), &EVP_CIPHER_free);
  CipherContext context(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
  requireCipher(
      cipher && context &&
      EVP_CipherInit_ex2(context.get(), cipher.get(), key.data(), nullptr, static_cast<int>(direction), nullptr));
  return context;
}

// Returns false if the input is not authentic.
bool runCipher(const CipherContext& context, std::string_view input, char* output) {
  const auto* const from = reinterpret_cast<const uint8_t*>(input.data());
  auto* const to = reinterpret_cast<uint8_t*>(output);
  int size = 0;
  // SIV needs the whole text in one update and writes as many bytes as it reads, so the output
  // must have room for input.size() bytes.
  return EVP_CipherUpdate(context.get(), to, &size, from, static_cast<int>(input.size())) == 1 &&
         EVP_CipherFinal_ex(context.get(), to + size, &size) == 1;
}

std::string streamFormOf(const VARIANT& value) {
  const Ref<IStream> stream = memoryStreamOf({});
  check(write(stream.get(), value));
  // Writing has moved the position to the end, so reading must start over.
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  return readToEnd(*stream);
}
Variant fromStreamForm(std::string_view bytes) {
  Variant value;
  check(read(memoryStreamOf(bytes).get(), value));
  return value;
}

// Returns the tag and the cipher text as a byte array, or nothing if the value does not have the encrypted form.
std::optional<Variant> encryptedBytesOf(const VARIANT& value) {
  // The type is tested first, because bstrVal has a meaning only for VT_BSTR.
  if (value.vt != VT_BSTR || !view(value.bstrVal).starts_with(kSecretPrefix)) return std::nullopt;
  Variant bytes;
  if (!hasValue(readBytes(toUtf8(view(value.bstrVal).substr(kSecretPrefix.size())), bytes.parray))) return std::nullopt;
  // Set only once the array exists: after a failed read the Variant is still empty and doesn't
  // claim to hold an array.
  bytes.vt = VT_ARRAY | VT_UI1;
  // Demands at least one byte after the tag; decryptSecret relies on this when it subtracts
  // kTagSize.
  if (elementsOf<uint8_t>(bytes).size() <= kTagSize) return std::nullopt;
  return bytes;
}

}  // namespace

std::u16string encryptSecret(const VARIANT& secret) {
  // Text with the prefix that doesn't decode isn't taken for encrypted, and is encrypted like
  // other values.
  if (encryptedBytesOf(secret)) return std::u16string(view(secret.bstrVal));
  // A file that the setting names is never created, so that a wrong setting is noticed.
  const std::filesystem::path file = keyFile();
  if (file == defaultKeyFile() && !std::filesystem::exists(file)) createKeyFile(file);

  const CipherContext context = startCipher(readKey(file), CipherDirection::Encrypt);
  const std::string plain = streamFormOf(secret);
  // A stream form of 5 bytes needs 21: the tag in bytes 0 to 15 and the cipher text in 16 to 20.
  const Variant encrypted = makeArray(VT_UI1, kTagSize + plain.size());
  char* tag = elementsOf<char>(encrypted).data();
  // The tag can be fetched only after runCipher has finished, as it depends on the entire text.
  requireCipher(runCipher(context, plain, tag + kTagSize) &&
                EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize, tag) == 1);
  std::string text;
  appendBytes(text, encrypted.parray);
  return std::u16string(kSecretPrefix) + toUtf16(text);
}

std::optional<Variant> decryptSecret(const VARIANT& encrypted) {
  const std::optional<Variant> bytes = encryptedBytesOf(encrypted);
  if (!bytes) return std::nullopt;
  CipherKey key;
  try {
    key = readKey(keyFile());
  } catch (const Failure&) {
    return std::nullopt;  // having no usable key is the same as having another one
  }
  const CipherContext context = startCipher(key, CipherDirection::Decrypt);
  const std::span<char> input = elementsOf<char>(*bytes);
  // The expected tag must be in place before the cipher text is run, since it is checked against
  // that text.
  requireCipher(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize, input.data()) == 1);
  std::string plain(input.size() - kTagSize, '\0');
  // If the tag doesn't match, whatever was written to plain is dropped and never parsed.
  if (!runCipher(context, {input.data() + kTagSize, plain.size()}, plain.data())) return std::nullopt;
  return fromStreamForm(plain);
}

}  // namespace vorn
