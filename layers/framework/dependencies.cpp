// Prepares libraries that this one depends on for use by several threads, and by threads that still run at exit.
#include <libxml/globals.h>
#include <libxml/parser.h>
#include <openssl/crypto.h>

#include <cstdlib>

namespace {

[[gnu::constructor]] void prepareDependencies() noexcept {
  xmlInitParser();
  // At exit, libxml2 frees its tables, but only if xmlFree is the standard function.
  if (xmlFree == std::free) xmlFree = [](void* memory) { std::free(memory); };
  // Unless the host has used OpenSSL before, it keeps its tables at exit, too.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
}

}  // namespace
