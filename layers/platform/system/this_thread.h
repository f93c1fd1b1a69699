// Per-thread state that remains usable while a thread or the process shuts down.
#pragma once

#include <pthread.h>

#include <cstddef>
#include <exception>
#include <memory>
#include <new>
#include <utility>

namespace vorn {

// Returns the calling thread's instance of T, creating it on first use. A plain thread_local could already be
// destroyed when the destructors of a host's thread_local and static objects call the library. This instance is
// destroyed after those, and the main thread's is never destroyed. Do not use it in a library that can be
// unloaded.
template <class T>
T& ofThisThread() noexcept {
  alignas(T) thread_local std::byte storage[sizeof(T)];
  thread_local T* instance = nullptr;
  if (instance) return *instance;

  static const pthread_key_t cleanupKey = [] {
    const auto cleanup = [](void*) {
      // T's destructor may call ofThisThread again. That creates a new instance, which is destroyed in turn.
      const T last = std::move(*instance);
      std::destroy_at(std::exchange(instance, nullptr));
    };
    pthread_key_t key;
    if (pthread_key_create(&key, cleanup) != 0) std::terminate();
    return key;
  }();
  instance = new (storage) T;
  pthread_setspecific(cleanupKey, instance);
  return *instance;
}

}  // namespace vorn
