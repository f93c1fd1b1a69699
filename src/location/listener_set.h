// The listeners of the location service, and the delivery of events to them.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include <vorn/location.h>
#include <vorn/ref.h>

namespace vorn::nmea {

// May be used from any thread. Providers reach it through relays, which share its ownership. They hold no
// reference to the service, so an open service can still be destroyed.
class ListenerSet : public std::enable_shared_from_this<ListenerSet> {
 public:
  // Moves the reference into the set, unless the listener is already there.
  void add(Ref<ILocationListener>& listener);
  // Returns the set's reference, or null. Call waitForCallTo before releasing it.
  [[nodiscard]] Ref<ILocationListener> remove(ILocationListener* listener) noexcept;
  // Waits until no other thread is calling a removed listener. The caller must hold no lock.
  void waitForCallTo(ILocationListener* listener) noexcept;
  bool empty() noexcept;

  // Returns a listener for a provider. It passes every event on to the set, until retireRelays is called.
  Ref<ILocationListener> newRelay();
  void retireRelays() noexcept;

 private:
  class Relay;
  void deliver(uint64_t generation, const std::function<void(ILocationListener&)>& call);

  // Locking rules:
  // - mutex_ guards all members. No method of a listener is called under it, not even AddRef or Release.
  // - One thread delivers at a time. A second one exists when a listener reopens the service: the new provider's
  //   thread then waits for the old one's delivery to end.
  // - That wait ends when the waiting relay is retired. A provider is always retired before it is destroyed, so a
  //   listener that destroys one does not wait for a thread that waits for the listener.
  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<ILocationListener*, Ref<ILocationListener>> listeners_;
  uint64_t generation_ = 0;           // relays of earlier generations are retired
  std::thread::id deliveringThread_;  // no thread between deliveries
  ILocationListener* listenerInCall_ = nullptr;
};

}  // namespace vorn::nmea
