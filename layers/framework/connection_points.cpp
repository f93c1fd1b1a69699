/*
 * Implements the event side of COM objects: clients find a connection point by its event
 * interface, register a sink with Advise and remove it with Unadvise. ConnectionPoints creates the
 * points of an object on first use, and two enumerators list the points and the sinks of one
 * point. A Walk is a counted pass over the sinks. While one exists, removed sinks are only marked
 * as leaving, so positions stay valid, and the end of the last Walk erases them.
 */
#include "framework/connection_points.h"

#include <algorithm>

#include "platform/answer.h"

namespace vorn {
namespace {

// Holds a Walk for its whole life, so as long as a client keeps this enumerator, sinks removed by
// Unadvise are not released.
class EnumConnections final : public Implements<EnumConnections, IEnumConnections> {
 public:
  static constexpr ClassInfo about{.name = u"EnumConnections"};
  explicit EnumConnections(const ConnectionPoint::Walk& walk) : walk_(walk) {}

  HRESULT Next(uint32_t count, CONNECTDATA* connections, uint32_t* fetched) noexcept override {
    // The caller may omit `fetched` only when asking for at most one, because otherwise it could
    // not tell how many entries were filled.
    if (!connections || (!fetched && count > 1)) return E_POINTER;
    uint32_t given = 0;
    // Taken before the loop, so that a call with a count of 0 at the end still gives S_FALSE.
    const bool atEnd = walk_.atEnd();
    while (given < count) {
      const auto* connection = walk_.next(walk_.size());
      if (!connection) break;
      // Copying the Ref takes a reference and detach passes it to the caller, who must release it.
      connections[given++] = {Ref(connection->sink).detach(), connection->cookie};
    }
    if (fetched) *fetched = given;
    // With two sinks left, Next(3) returns both, sets `fetched` to 2 and gives S_FALSE.
    return given == count && !atEnd ? S_OK : S_FALSE;
  }
  HRESULT Skip(uint32_t count) noexcept override { return walk_.skip(count) ? S_OK : S_FALSE; }
  HRESULT Reset() noexcept override {
    walk_.reset();
    return S_OK;
  }
  HRESULT Clone(IEnumConnections** clone) noexcept override {
    if (!clone) return E_POINTER;
    // The copy starts at the current position and then moves independently.
    return guard([&] { *clone = make<EnumConnections, IEnumConnections>(walk_).detach(); });
  }

 private:
  ConnectionPoint::Walk walk_;
};

// The points live as long as their container.
class EnumConnectionPoints final : public Implements<EnumConnectionPoints, IEnumConnectionPoints> {
 public:
  static constexpr ClassInfo about{.name = u"ENUM_TYPE"};
  using Points = std::vector<Ref<ConnectionPoint>>;
  EnumConnectionPoints(IConnectionPointContainer* container, const Points& points, size_t position = 0)
      : container_(container), points_(points), position_(position) {}

  HRESULT Next(uint32_t count, IConnectionPoint** points, uint32_t* fetched) noexcept override {
    if (!points || !fetched) return E_POINTER;
    // Clears all places first, so those beyond `fetched` are null.
    std::fill_n(points, count, nullptr);
    *fetched = 0;
    if (position_ >= points_.size()) return S_FALSE;
    while (*fetched < count && position_ < points_.size())
      static_cast<void>(answer(&points[(*fetched)++], points_[position_++]));
    // A partial result is still S_OK: with three points, Next(5) gives S_OK and 3, and only the
    // following call gives S_FALSE.
    return S_OK;
  }
  HRESULT Skip(uint32_t count) noexcept override {
    // Stops at the size. Landing exactly on the end also gives S_FALSE, for example Skip(3) with
    // three points.
    position_ = std::min(position_ + count, points_.size());
    return position_ == points_.size() ? S_FALSE : S_OK;
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }
  HRESULT Clone(IEnumConnectionPoints** clone) noexcept override {
    if (!clone) return E_POINTER;
    return guard([&] {
      *clone = make<EnumConnectionPoints, IEnumConnectionPoints>(container_.get(), points_, position_).detach();
    });
  }

 private:
  // Keeps the container alive, because points_ refers to the list inside it and is not a copy.
  Ref<IConnectionPointContainer> container_;
  const Points& points_;
  size_t position_;
};

}  // namespace

// --- One point -----------------------------------------------------------------------------------

HRESULT ConnectionPoint::GetConnectionInterface(Guid* events) noexcept { return answer(events, events_); }

HRESULT ConnectionPoint::GetConnectionPointContainer(IConnectionPointContainer** container) noexcept {
  RETURN_IF_FAILED(answer(container, container_));
  // A point whose container is gone answers null together with an error.
  return container_ ? S_OK : E_UNEXPECTED;
}

HRESULT ConnectionPoint::Advise(IUnknown* sink, uint32_t* cookie) noexcept {
  if (!sink || !cookie) return E_POINTER;
  *cookie = 0;
  Ref<IUnknown> events;
  // The sink must implement this point's event interface. Whatever the reason for a refusal, the
  // caller sees one result.
  if (failed(sink->QueryInterface(events_, reinterpret_cast<void**>(events.out())))) return CONNECT_E_CANNOTCONNECT;
  return guard([&] {
    // The cookie is handed out and advanced only after the entry is stored, so a failure leaves
    // the caller with 0, which Unadvise refuses.
    connections_.push_back({std::move(events), nextCookie_});
    *cookie = nextCookie_++;
  });
}

HRESULT ConnectionPoint::Unadvise(uint32_t cookie) noexcept {
  if (cookie == 0) return E_INVALIDARG;
  const auto found = std::ranges::find(connections_, cookie, &Connection::cookie);
  if (found == connections_.end()) return CONNECT_E_NOCONNECTION;
  // Only marks the entry, since erasing it now would shift the positions of walks in progress.
  found->leaving = true;
  static_cast<void>(Walk(this));  // lets it go unless somebody else walks
  return S_OK;
}

HRESULT ConnectionPoint::EnumConnections(IEnumConnections** connections) noexcept {
  if (!connections) return E_POINTER;
  *connections = nullptr;
  if (connections_.empty()) return OLE_E_NOCONNECTION;
  // The qualified name is needed because inside this method EnumConnections means the method
  // itself.
  return guard([&] { *connections = make<vorn::EnumConnections, IEnumConnections>(Walk(this)).detach(); });
}

ConnectionPoint::Walk::~Walk() {
  // Only the last walk goes on to clean up.
  if (!point_ || --point_->walks_ > 0) return;
  auto& connections = point_->connections_;
  // One at a time: the end of a sink may call back into the point.
  while (point_->walks_ == 0) {
    // Searches from the start each time, because releasing the previous sink may have changed the
    // vector.
    const auto leaving = std::ranges::find_if(connections, &Connection::leaving);
    if (leaving == connections.end()) return;
    // The reference moves to a local, so the sink is released at the end of the round, after its
    // entry is gone. If that release starts a walk that lasts, the loop stops and leaves the rest
    // to that walk.
    const Ref<IUnknown> sink = std::move(leaving->sink);
    connections.erase(leaving);
  }
}

// Passes over leaving entries. The pointer refers into the vector, so it must not be kept across
// an Advise.
const ConnectionPoint::Connection* ConnectionPoint::Walk::next(size_t end) noexcept {
  while (position_ < end) {
    const Connection& connection = point_->connections_[position_++];
    if (!connection.leaving) return &connection;
  }
  return nullptr;
}

bool ConnectionPoint::Walk::skip(uint32_t count) noexcept {
  while (count > 0) {
    if (position_ + 1 >= size()) {
      position_ = size();
      return false;
    }
    if (!point_->connections_[++position_].leaving) --count;
  }
  return true;
}

// --- The points of an object ---------------------------------------------------------------------

ConnectionPoints::~ConnectionPoints() {
  // A client may hold a point longer than the container exists, so the point must not keep using
  // it.
  for (const auto& point : points_) point->forgetContainer();
}

HRESULT ConnectionPoints::make(IConnectionPointContainer* container, std::initializer_list<Guid> events) noexcept {
  // Points are made once. Enumerators refer to this list, so it must not be replaced later.
  if (!points_.empty()) return S_OK;
  return guard([&] {
    std::vector<Ref<ConnectionPoint>> points;
    for (const Guid& each : events) points.push_back(vorn::make<ConnectionPoint, ConnectionPoint>(container, each));
    // Assigned only when complete, so after a failure the list is still empty and the next call
    // tries again.
    points_ = std::move(points);
  });
}

HRESULT ConnectionPoints::enumerate(IConnectionPointContainer* container, std::initializer_list<Guid> events,
                                    IEnumConnectionPoints** points) noexcept {
  if (!points) return E_POINTER;
  *points = nullptr;
  RETURN_IF_FAILED(make(container, events));
  return guard([&] {
    *points = vorn::make<EnumConnectionPoints, IEnumConnectionPoints>(container, points_).detach();
  });
}

HRESULT ConnectionPoints::find(IConnectionPointContainer* container, std::initializer_list<Guid> events,
                               const Guid& wanted, IConnectionPoint** point) noexcept {
  if (!point) return E_POINTER;
  *point = nullptr;
  RETURN_IF_FAILED(make(container, events));
  RETURN_IF_FAILED(answer(point, find(wanted)));
  // An unknown event interface leaves the point null, which becomes an error here.
  return *point ? S_OK : E_NOINTERFACE;
}

// Returns a borrowed pointer, or null if the interface is unknown or the points have not been made
// yet.
ConnectionPoint* ConnectionPoints::find(const Guid& wanted) const noexcept {
  const auto found = std::ranges::find(points_, wanted, [](const auto& point) { return point->events(); });
  return found == points_.end() ? nullptr : found->get();
}

}  // namespace vorn
