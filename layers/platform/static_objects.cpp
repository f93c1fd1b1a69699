// Compiled into every layer: keeps its static objects alive at exit. The destructors of the host's static objects may
// still release objects that use them, and the memory goes with the process.

// The linker redirects the compiler's calls of __cxa_atexit, which would register the destructors, to this function.
// It ignores std::atexit, too.
extern "C" int __wrap___cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
