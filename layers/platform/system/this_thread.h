// What the layers keep for each thread.
#pragma once

#include <pthread.h>

#include <cstddef>
#include <exception>
#include <memory>
#include <new>
#include <utility>

namespace vorn {

// The calling thread's one T, made when it is first asked for. A thread_local would be gone when the
// destructors of a host's thread_local and static objects call the library; this ends after them
// all, and the main thread's never. Not for a library that can be unloaded.
template <class T>
T& ofThisThread() noexcept {
  alignas(T) thread_local std::byte place[sizeof(T)];
  thread_local T* mine = nullptr;
  if (mine) return *mine;

  static const pthread_key_t ending = [] {
    const auto end = [](void*) {
      const T last = std::move(*mine);  // its end may ask again, and gets a new one that ends in turn
      std::destroy_at(std::exchange(mine, nullptr));
    };
    pthread_key_t key;
    if (pthread_key_create(&key, end) != 0) std::terminate();
    return key;
  }();
  mine = new (place) T;
  pthread_setspecific(ending, mine);
  return *mine;
}

}  // namespace vorn
