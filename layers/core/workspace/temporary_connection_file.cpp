#include "core/workspace/temporary_connection_file.h"

#include "core/workspace/connection_properties.h"
#include "framework/crypto/digest.h"
#include "framework/files/file_system_path.h"
#include "framework/files/private_files.h"
#include "framework/text/utf8.h"

namespace vorn {

std::filesystem::path temporaryConnectionFile(std::u16string_view connectionString) {
  return privateTempDirectory() / (toUtf8(MD5HexDigest(connectionString)) + kConnectionFileExtension);
}

bool isTemporaryConnectionFile(std::u16string_view path) {
  constexpr size_t kDigestLength = 32;
  const std::string name = toUtf8(FileSystemPath(path).GetFile());
  return name.find_first_not_of("0123456789abcdef") == kDigestLength &&
         name.substr(kDigestLength) == kConnectionFileExtension;
}

}  // namespace vorn
