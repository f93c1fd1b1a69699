#include "framework/files/app_data.h"

#include <cstdlib>

#include "framework/files/private_files.h"

namespace vorn {

std::filesystem::path VornOSDir::GetAppDataLocalDir(std::string_view fileName) {
  const char* data = std::getenv("XDG_DATA_HOME");
  const char* home = std::getenv("HOME");
  std::filesystem::path folder = data ? data : "";
  if (!folder.is_absolute())  // other values are invalid
    folder = home ? std::filesystem::path(home) / ".local/share" : temporaryDirectory();
  folder /= "vorn";
  std::filesystem::create_directories(folder);
  return folder / fileName;
}

}  // namespace vorn
