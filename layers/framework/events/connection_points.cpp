/*
 * Keeps the sinks of an event interface and lets callers walk them while others connect and leave.
 * Advise appends a connection, Unadvise only marks one, and releaseDisconnected erases the marked
 * ones when no Walk is alive, so the positions that walks hold stay valid. One lock guards the
 * list, the number of walks and the container pointer; marked sinks are released outside it,
 * because they may call back. The enumerators at the top hand out connections and points to
 * callers, the first of them by holding a Walk of its own.
 */
#include "framework/events/connection_points.h"

#include <algorithm>

#include "platform/answer.h"

namespace vorn {
namespace {

class ConnectionEnumerator final : public Implements<ConnectionEnumerator, IEnumConnections> {
 public:
  static constexpr ClassInfo about{.name = u"EnumConnections"};
  explicit ConnectionEnumerator(const ConnectionPoint::Walk& walk) noexcept : walk_(walk) {}

  HRESULT Next(uint32_t count, CONNECTDATA* connections, uint32_t* fetched) noexcept override {
    // Without fetched the caller couldn't tell how many entries were filled, so it may be null
    // only when at most one is asked for.
    if (!connections || (!fetched && count > 1)) return E_POINTER;
    if (fetched) *fetched = 0;
    if (walk_.atEnd()) return S_FALSE;
    uint32_t given = 0;
    while (given < count) {
      uint32_t cookie = 0;
      // SIZE_MAX is cut down to the current number of connections, so sinks that connected after
      // the enumerator was made are handed out too. Asking for five when three are left gives
      // three and S_FALSE.
      Ref<IUnknown> sink = walk_.next(SIZE_MAX, &cookie);
      if (!sink) break;
      connections[given++] = {sink.detach(), cookie};
    }
    if (fetched) *fetched = given;
    return given == count ? S_OK : S_FALSE;
  }
  HRESULT Skip(uint32_t count) noexcept override { return walk_.skip(count) ? S_OK : S_FALSE; }
  HRESULT Reset() noexcept override {
    walk_.reset();
    return S_OK;
  }
  HRESULT Clone(IEnumConnections** clone) noexcept override {
    return produce(clone, [&] { return make<ConnectionEnumerator, IEnumConnections>(walk_); });
  }

 private:
  // Counts as a walk for as long as the enumerator lives: sinks that leave meanwhile are marked,
  // but released only after it is gone.
  ConnectionPoint::Walk walk_;
};

class ConnectionPointEnumerator final : public Implements<ConnectionPointEnumerator, IEnumConnectionPoints> {
 public:
  static constexpr ClassInfo about{.name = u"ENUM_TYPE"};
  ConnectionPointEnumerator(IConnectionPointContainer* container, ConnectionPoints points, size_t position) noexcept
      : container_(container), points_(points), position_(position) {}

  HRESULT Next(uint32_t count, IConnectionPoint** points, uint32_t* fetched) noexcept override {
    if (!points || !fetched) return E_POINTER;
    // Entries past the fetched ones stay null; each one filled carries a reference that the caller
    // must release.
    std::fill_n(points, count, nullptr);
    *fetched = 0;
    if (position_ >= points_.size()) return S_FALSE;
    while (*fetched < count && position_ < points_.size()) points[(*fetched)++] = Ref(points_[position_++]).detach();
    return S_OK;
  }
  HRESULT Skip(uint32_t count) noexcept override {
    position_ = std::min(position_ + count, points_.size());
    return position_ == points_.size() ? S_FALSE : S_OK;
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }
  HRESULT Clone(IEnumConnectionPoints** clone) noexcept override {
    return produce(clone, [&] {
      return make<ConnectionPointEnumerator, IEnumConnectionPoints>(container_.get(), points_, position_);
    });
  }

 private:
  const Ref<IConnectionPointContainer> container_;  // keeps points_ alive
  const ConnectionPoints points_;
  size_t position_;
};

}  // namespace

// Not inline, so that the same library increments and decrements its count of live objects.
ConnectionPoint::ConnectionPoint(IConnectionPointContainer* container, const Guid& events) noexcept
    : events_(events), container_(container) {}

HRESULT ConnectionPoint::GetConnectionInterface(Guid* events) noexcept { return answer(events, events_); }

// The lock keeps forgetContainer from clearing the pointer between the answer and the test. Once
// the container is forgotten, the result is E_UNEXPECTED.
HRESULT ConnectionPoint::GetConnectionPointContainer(IConnectionPointContainer** container) noexcept {
  std::lock_guard lock(lock_);
  RETURN_IF_FAILED(answer(container, container_));
  return container_ ? S_OK : E_UNEXPECTED;
}

void ConnectionPoint::forgetContainer() noexcept {
  std::lock_guard lock(lock_);
  container_ = nullptr;
}

HRESULT ConnectionPoint::Advise(IUnknown* sink, uint32_t* cookie) noexcept {
  if (!sink || !cookie) return E_POINTER;
  *cookie = 0;
  Ref<IUnknown> events;
  // Asked before the lock is taken, since this runs the sink's own code. The pointer kept is the
  // one for the event interface, and any refusal is reported as CONNECT_E_CANNOTCONNECT.
  if (failed(sink->QueryInterface(events_, reinterpret_cast<void**>(events.out())))) return CONNECT_E_CANNOTCONNECT;
  return guard([&] {
    std::lock_guard lock(lock_);
    // If the list can't grow, the exception leaves the cookie at 0 and nextCookie_ unused.
    connections_.push_back({std::move(events), nextCookie_});
    *cookie = nextCookie_++;
    ++sinks_;
  });
}

HRESULT ConnectionPoint::Unadvise(uint32_t cookie) noexcept {
  if (cookie == 0) return E_INVALIDARG;
  {
    std::lock_guard lock(lock_);
    const auto found = std::ranges::find(connections_, cookie, &Connection::cookie);
    if (found == connections_.end()) return CONNECT_E_NOCONNECTION;
    // While a walk keeps the entry in place, a second call with the same cookie still finds it;
    // the exchange makes sure that sinks_ goes down only once.
    if (!std::exchange(found->isDisconnected, true)) --sinks_;
  }
  // Does nothing while a walk is alive; the destructor of the last one then does the work.
  releaseDisconnected();
  return S_OK;
}

// Releases the sinks one at a time and outside the lock, because a sink's destructor may call this point.
void ConnectionPoint::releaseDisconnected() noexcept {
  for (;;) {
    // Declared before the lock and so destroyed after it: each round unlocks first and then lets
    // go of the sink.
    Ref<IUnknown> sink;
    std::lock_guard lock(lock_);
    // Tested anew in each round, as a sink released in the round before may have started a walk or
    // changed the list.
    if (walks_ > 0) return;
    const auto found = std::ranges::find_if(connections_, &Connection::isDisconnected);
    if (found == connections_.end()) return;
    sink = std::move(found->sink);
    connections_.erase(found);
  }
}

HRESULT ConnectionPoint::EnumConnections(IEnumConnections** connections) noexcept {
  RETURN_IF_FAILED(clearOut(connections));
  const Walk walk(*this);
  if (walk.size() == 0) return OLE_E_NOCONNECTION;
  return guard([&] { *connections = make<ConnectionEnumerator, IEnumConnections>(walk).detach(); });
}

// kept_ holds a reference, so the point outlives the walk even if everyone else lets go of it.
ConnectionPoint::Walk::Walk(ConnectionPoint& point) noexcept : point_(point), kept_(&point) {
  std::lock_guard lock(point_.lock_);
  ++point_.walks_;
}

// Delegates so that the copy is counted in walks_ as well; its destructor counts down separately.
ConnectionPoint::Walk::Walk(const Walk& other) noexcept : Walk(other.point_) { position_ = other.position_; }

// The inner block gives up the lock first, because releaseDisconnected takes it again.
ConnectionPoint::Walk::~Walk() {
  {
    std::lock_guard lock(point_.lock_);
    --point_.walks_;
  }
  point_.releaseDisconnected();
}

size_t ConnectionPoint::Walk::size() const noexcept {
  std::lock_guard lock(point_.lock_);
  return point_.connections_.size();
}

// Passing the size seen at the start as end leaves out sinks that connect during the walk. With
// entry 0 marked and entry 1 connected, the first call returns entry 1 and moves the position to
// 2. The reference is copied under the lock, so the sink stays alive for the caller even if it is
// disconnected right afterwards.
Ref<IUnknown> ConnectionPoint::Walk::next(size_t end, uint32_t* cookie) noexcept {
  std::lock_guard lock(point_.lock_);
  for (end = std::min(end, point_.connections_.size()); position_ < end;) {
    const Connection& connection = point_.connections_[position_++];
    if (connection.isDisconnected) continue;
    if (cookie) *cookie = connection.cookie;
    return connection.sink;
  }
  return nullptr;
}

bool ConnectionPoint::Walk::skip(uint32_t count) noexcept {
  std::lock_guard lock(point_.lock_);
  const auto& connections = point_.connections_;
  while (count > 0) {
    if (++position_ >= connections.size()) {
      position_ = connections.size();
      return false;
    }
    if (!connections[position_].isDisconnected) --count;
  }
  return true;
}

HRESULT enumerateConnectionPoints(IConnectionPointContainer* container, ConnectionPoints all,
                                  IEnumConnectionPoints** points) noexcept {
  return produce(points,
                 [&] { return make<ConnectionPointEnumerator, IEnumConnectionPoints>(container, all, size_t{0}); });
}

HRESULT findConnectionPoint(ConnectionPoints all, const Guid& events, IConnectionPoint** point) noexcept {
  RETURN_IF_FAILED(clearOut(point));
  for (const auto& each : all) {
    Guid sent;
    if (succeeded(each->GetConnectionInterface(&sent)) && sent == events) return answer(point, each);
  }
  return E_NOINTERFACE;
}

}  // namespace vorn
