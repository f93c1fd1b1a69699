/*
 * Passes events from providers' relays to the registered listeners, one delivery at a time and
 * with the mutex released during each call. A relay remembers the generation in which it was made,
 * and its events are dropped once that number has moved on. Waiting threads sleep on `changed_`,
 * which is notified when a call ends, a delivery ends or relays are retired. To let go of a
 * listener, call remove, then waitForCallTo, and only then release the reference.
 */
#include "location/listener_set.h"

#include <vector>

#include "platform/component.h"
#include "platform/failure.h"

namespace vorn::nmea {

class ListenerSet::Relay final : public Implements<Relay, ILocationListener> {
 public:
  static constexpr ClassInfo about{.name = u"LocationRelay"};
  Relay(std::shared_ptr<ListenerSet> set, uint64_t generation) : set_(std::move(set)), generation_(generation) {}

  HRESULT OnSnapshot(ILocationSnapshot* snapshot) override { return pass(&ILocationListener::OnSnapshot, snapshot); }
  HRESULT OnConnected() override { return pass(&ILocationListener::OnConnected); }
  HRESULT OnConnectionEvent(intptr_t event) override { return pass(&ILocationListener::OnConnectionEvent, event); }
  HRESULT OnConnectionStatus(vornConnectionStatus status) override {
    return pass(&ILocationListener::OnConnectionStatus, status);
  }

 private:
  template <class Method, class... Arguments>
  HRESULT pass(Method method, Arguments... arguments) noexcept {
    // A listener's result is discarded, so a provider does not learn that a listener failed.
    return guard([&] {
      set_->deliver(generation_,
                    [&](ILocationListener& listener) { static_cast<void>((listener.*method)(arguments...)); });
    });
  }

  const std::shared_ptr<ListenerSet> set_;
  const uint64_t generation_;
};

namespace {

// Returns false if the listener throws.
bool callSwallowing(const std::function<void(ILocationListener&)>& call, ILocationListener* listener) noexcept {
  const Ref<ILocationListener> held = listener;  // it may remove itself during the call
  try {
    call(*held);
    return true;
  } catch (...) {
    return false;
  }
}

}  // namespace

void ListenerSet::add(Ref<ILocationListener>& listener) {
  const std::lock_guard lock(mutex_);
  // For a duplicate, try_emplace does not move from its argument. The caller keeps that reference
  // and can release it outside the lock.
  listeners_.try_emplace(listener.get(), std::move(listener));
}

Ref<ILocationListener> ListenerSet::remove(ILocationListener* listener) noexcept {
  const std::lock_guard lock(mutex_);
  // Extracting the entry moves the reference out, so no Release happens under the mutex.
  const auto entry = listeners_.extract(listener);
  return entry ? std::move(entry.mapped()) : nullptr;
}

void ListenerSet::waitForCallTo(ILocationListener* listener) noexcept {
  std::unique_lock lock(mutex_);
  // A listener that removes itself during its own call would otherwise wait for that call to end.
  if (deliveringThread_ == std::this_thread::get_id()) return;
  changed_.wait(lock, [&] { return listenerInCall_ != listener; });
}

bool ListenerSet::empty() noexcept {
  const std::lock_guard lock(mutex_);
  return listeners_.empty();
}

Ref<ILocationListener> ListenerSet::newRelay() {
  const std::lock_guard lock(mutex_);
  return make<Relay, ILocationListener>(shared_from_this(), generation_);
}

void ListenerSet::retireRelays() noexcept {
  const std::lock_guard lock(mutex_);
  ++generation_;
  // Wakes relays that wait for their turn in `deliver`, so that they notice the new generation and
  // give up.
  changed_.notify_all();
}

void ListenerSet::deliver(uint64_t generation, const std::function<void(ILocationListener&)>& call) {
  std::unique_lock lock(mutex_);
  // A listener that feeds the provider from within a call would wait for itself. Its event is dropped.
  if (deliveringThread_ == std::this_thread::get_id()) return;
  changed_.wait(lock, [&] { return deliveringThread_ == std::thread::id() || generation != generation_; });
  // Checked even if the turn is free, because the relay may have been retired during the wait.
  if (generation != generation_) return;

  // Non-owning: RemoveListener must leave no reference behind. It keeps the listener in call alive by waiting.
  std::vector<ILocationListener*> recipients;
  // Listeners may add or remove others during a call, so the loop runs over a copy. One added
  // meanwhile misses this event.
  for (const auto& entry : listeners_) recipients.push_back(entry.first);

  // Set after the copy, which may throw: the turn is then still free.
  deliveringThread_ = std::this_thread::get_id();
  for (ILocationListener* listener : recipients) {
    // With A and B registered, B is skipped if A's call removes it.
    if (!listeners_.contains(listener)) continue;
    listenerInCall_ = listener;
    lock.unlock();
    const bool returned = callSwallowing(call, listener);
    lock.lock();
    listenerInCall_ = nullptr;
    changed_.notify_all();
    // A listener that throws ends the delivery, and those after it miss the event. The turn is
    // still given back below.
    if (!returned) break;
  }
  deliveringThread_ = {};
  changed_.notify_all();
}

}  // namespace vorn::nmea
