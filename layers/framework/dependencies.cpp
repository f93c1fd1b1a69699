// Prepares libraries that this one depends on for use by several threads, by threads that still run at exit, and while
// memory is short.
#include <libxml/globals.h>
#include <libxml/parser.h>
#include <openssl/crypto.h>
#include <unicode/timezone.h>
#include <unicode/ucnv.h>

#include <cstdlib>

#include "platform/failure.h"
#include "platform/system/locale.h"

namespace {

// If ICU runs out of memory on its first use, it crashes, or gives wrong results until the process ends.
void prepareIcu() {
  vorn::Locale::loadData();
  UErrorCode status = U_ZERO_ERROR;
  ucnv_close(ucnv_open("windows-1252", &status));  // also loads the names of all encodings
  delete icu::TimeZone::createTimeZone(u"Europe/Berlin");
}

[[gnu::constructor]] void prepareDependencies() noexcept {
  xmlInitParser();
  // At exit, libxml2 frees its tables, but only if xmlFree is the standard function.
  if (xmlFree == std::free) xmlFree = [](void* memory) { std::free(memory); };
  // Unless the host has used OpenSSL before, it keeps its tables at exit, too.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
  static_cast<void>(vorn::guard(prepareIcu));
}

}  // namespace
