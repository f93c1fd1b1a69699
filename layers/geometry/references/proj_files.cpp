/*
 * Gives PROJ a set of file functions through which it can read files but not change them.
 * newContext installs them together with the list of folders, which PROJ passes back to `open` as
 * the last argument. `open` checks the name against that list. Reading, seeking and closing then
 * work on the handle it returned, which is a C stream under another type.
 */
#include "geometry/references/proj_files.h"

#include <unistd.h>

#include <cstdio>
#include <string>
#include <string_view>

namespace vorn::geometry {
namespace {

// For the folder /a/proj, the file /a/proj/x.tif passes. /a/projx/x.tif fails because no slash
// follows the prefix, and /a/proj/../x.tif because of the step upwards.
bool isBelow(std::string_view folder, std::string_view file) {
  if (folder.empty() || !file.starts_with(folder)) return false;
  file.remove_prefix(folder.size());
  return file.starts_with('/') && file.find("/../") == file.npos;
}

bool isInSearchPath(std::string_view folders, std::string_view file) {
  for (size_t begin = 0, end = 0; end != folders.npos; begin = end + 1) {
    // After the last folder there is no colon: `end` becomes npos, substr takes the rest and the
    // loop ends.
    end = folders.find(':', begin);
    if (isBelow(folders.substr(begin, end - begin), file)) return true;
  }
  return false;
}

PROJ_FILE_HANDLE* open(PJ_CONTEXT*, const char* name, PROJ_OPEN_ACCESS access, void* searchPath) {
  if (access != PROJ_OPEN_ACCESS_READ_ONLY || !isInSearchPath(*static_cast<std::string*>(searchPath), name))
    return nullptr;
  // The "e" closes the file in a child process that executes another program.
  return reinterpret_cast<PROJ_FILE_HANDLE*>(std::fopen(name, "rbe"));
}

std::FILE* fileOf(PROJ_FILE_HANDLE* handle) { return reinterpret_cast<std::FILE*>(handle); }

// PROJ requires every function, also those that write.
constexpr PROJ_FILE_API kFiles = {
    .version = 1,
    .open_cbk = open,
    .read_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void* buffer, size_t size,
                   void*) { return std::fread(buffer, 1, size, fileOf(file)); },
    .write_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE*, const void*, size_t, void*) { return size_t{0}; },
    .seek_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file, long long offset, int whence,
                   void*) { return int{fseeko(fileOf(file), offset, whence) == 0}; },
    .tell_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file,
                   void*) { return static_cast<unsigned long long>(ftello(fileOf(file))); },
    .close_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void*) { std::fclose(fileOf(file)); },
    .exists_cbk = [](PJ_CONTEXT*, const char* name, void*) { return int{access(name, F_OK) == 0}; },
    .mkdir_cbk = [](PJ_CONTEXT*, const char*, void*) { return 0; },
    .unlink_cbk = [](PJ_CONTEXT*, const char*, void*) { return 0; },
    .rename_cbk = [](PJ_CONTEXT*, const char*, const char*, void*) { return 0; },
};

}  // namespace

PJ_CONTEXT* newContext() {
  // The folders, separated by colons. proj_info writes to PROJ's default context, which every new context copies. So it
  // must be called before any thread creates a context.
  static std::string searchPath = proj_info().searchpath;
  PJ_CONTEXT* const context = proj_context_create();
  // PROJ keeps the address of the string, not a copy, so the string is static.
  if (context) proj_context_set_fileapi(context, &kFiles, &searchPath);
  return context;
}

}  // namespace vorn::geometry
