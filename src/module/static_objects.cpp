// Destroys this library's static objects when the library is unloaded, but keeps them alive at exit. The destructors of
// the host's static objects may still release objects that use them.
#include <dlfcn.h>

#include <atomic>
#include <new>

extern "C" {
extern void* __dso_handle [[gnu::visibility("hidden")]];  // the compiler's name for this library
int __real___cxa_atexit(void (*destroy)(void*), void* object, void* library) noexcept;
}

namespace vorn {
namespace {

struct StaticObject {
  void (*destroy)(void*);
  void* object;
  StaticObject* older;
};
constinit std::atomic<StaticObject*> newest{nullptr};
constinit std::atomic<bool> staysLoaded{false};

[[gnu::constructor]] void watchForExit() noexcept {
  // A library that the program is linked with is never unloaded. One that is opened at run time becomes visible to the
  // program only after this function, if at all.
  void* const program = dlopen(nullptr, RTLD_LAZY);
  staysLoaded = dlsym(program, "vornDllRegisterServer") != nullptr;
  dlclose(program);
  dlerror();  // clears the error of dlsym, which the host would take for one of its own call
  // At exit, this handler runs before the library's destructor functions. When the library is unloaded, it runs after.
  __real___cxa_atexit([](void*) { staysLoaded = true; }, nullptr, &__dso_handle);
}

[[gnu::destructor]] void destroyStaticObjects() noexcept {
  if (staysLoaded) return;
  while (const StaticObject* last = newest) {
    newest = last->older;
    last->destroy(last->object);
    delete last;
  }
}

}  // namespace
}  // namespace vorn

// The linker redirects the compiler's calls of __cxa_atexit, which would register the destructors, to this function.
extern "C" int __wrap___cxa_atexit(void (*destroy)(void*), void* object, void*) noexcept {
  using namespace vorn;
  auto* const added = new (std::nothrow) StaticObject{destroy, object, newest};
  if (!added) return -1;
  while (!newest.compare_exchange_weak(added->older, added)) {
  }
  return 0;
}
