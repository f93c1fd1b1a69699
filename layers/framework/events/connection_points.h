// Event sources. A class lists the event interfaces that it fires. Sinks connect to the connection point of an
// interface, and fire() notifies all of them.
//
//   class Table final : public Implements<Table, ITable, ConnectionPointContainer<IObjectClassEvents>> {
//     ...
//     fire(&IObjectClassEvents::OnCreate, object);
//
// Sinks may connect and disconnect during an event, on any thread. A disconnected sink is skipped from then on;
// a new sink is first notified of the next event.
#pragma once

#include <algorithm>
#include <array>
#include <mutex>
#include <span>
#include <vector>

#include "platform/component.h"
#include "platform/nesting.h"

namespace vorn {

class ConnectionPoint final : public Implements<ConnectionPoint, IConnectionPoint> {
 public:
  static constexpr ClassInfo about{.name = u"ConnectionPoint"};
  ConnectionPoint(IConnectionPointContainer* container, const Guid& events) noexcept;

  HRESULT GetConnectionInterface(Guid* events) noexcept override;
  HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) noexcept override;
  HRESULT Advise(IUnknown* sink, uint32_t* cookie) noexcept override;
  HRESULT Unadvise(uint32_t cookie) noexcept override;
  HRESULT EnumConnections(IEnumConnections** connections) noexcept override;

  // Called when the container is destroyed, since a client may hold the point longer.
  void forgetContainer() noexcept;
  // Takes no lock, so firing is cheap in the usual case of no sinks.
  bool hasSinks() const noexcept { return sinks_.load(std::memory_order_acquire) > 0; }

  // Iterates over the connections, oldest first. While any Walk exists, connections keep their indexes:
  // disconnected ones are skipped, and are released when the last Walk is destroyed.
  class Walk {
   public:
    explicit Walk(ConnectionPoint& point) noexcept;
    Walk(const Walk& other) noexcept;
    Walk& operator=(const Walk&) = delete;
    ~Walk();

    size_t size() const noexcept;
    bool atEnd() const noexcept { return position_ >= size(); }
    // Returns the next sink with an index below `end`, or null if there is none.
    Ref<IUnknown> next(size_t end = SIZE_MAX, uint32_t* cookie = nullptr) noexcept;
    bool skip(uint32_t count) noexcept;
    void reset() noexcept { position_ = 0; }

   private:
    ConnectionPoint& point_;
    const Ref<IConnectionPoint> kept_;
    size_t position_ = 0;
  };

 private:
  struct Connection {
    Ref<IUnknown> sink;  // points to the sink's event interface
    uint32_t cookie;
    bool isDisconnected = false;
  };
  void releaseDisconnected() noexcept;

  const Guid events_;
  mutable std::mutex lock_;  // never held during calls to other objects, except AddRef
  IConnectionPointContainer* container_;
  std::vector<Connection> connections_;
  std::atomic<size_t> sinks_{0};  // excludes disconnected sinks
  uint32_t nextCookie_ = 100;
  uint32_t walks_ = 0;
};

// The methods of IConnectionPointContainer, shared by all instantiations of the entry below.
using ConnectionPoints = std::span<const Ref<IConnectionPoint>>;
HRESULT enumerateConnectionPoints(IConnectionPointContainer* container, ConnectionPoints all,
                                  IEnumConnectionPoints** points) noexcept;
HRESULT findConnectionPoint(ConnectionPoints all, const Guid& events, IConnectionPoint** point) noexcept;

// The interface list entry that makes a class a source of the given event interfaces.
template <class... Events>
struct ConnectionPointContainer {
  using Interface = IConnectionPointContainer;

  template <class Self>
  class Body : public Face<Self, IConnectionPointContainer> {
   public:
    ~Body() { (point<Events>().forgetContainer(), ...); }

    HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) noexcept override {
      return enumerateConnectionPoints(this, points_, points);
    }
    HRESULT FindConnectionPoint(const Guid& events, IConnectionPoint** point) noexcept override {
      return findConnectionPoint(points_, events, point);
    }

   protected:
    // Calls the method on every sink and ignores the results. A sink may cause the same event again, for example by
    // storing the row that has changed. If that does not end, it is no longer notified.
    template <class Event, class... Parameters>
    void fire(HRESULT (Event::*event)(Parameters...) noexcept, std::type_identity_t<Parameters>... arguments) noexcept {
      if (!hasSinks<Event>()) return;
      const Nesting nesting(Nesting::Events);
      if (failed(nesting.check())) return;
      ConnectionPoint::Walk walk(point<Event>());
      const size_t end = walk.size();
      while (const Ref<IUnknown> sink = walk.next(end))
        static_cast<void>((static_cast<Event*>(sink.get())->*event)(arguments...));
    }
    // Lets a class skip preparing expensive event arguments.
    template <class Event>
    bool hasSinks() const noexcept {
      return point<Event>().hasSinks();
    }

   private:
    template <class Event>
    ConnectionPoint& point() const noexcept {
      constexpr std::array named{std::is_same_v<Event, Events>...};
      constexpr size_t place = std::ranges::find(named, true) - named.begin();
      static_assert(place < named.size(), "the interface list doesn't name these events");
      return static_cast<ConnectionPoint&>(*points_[place]);
    }

    const std::array<Ref<IConnectionPoint>, sizeof...(Events)> points_{
        make<ConnectionPoint, IConnectionPoint>(this, Events::iid)...};
  };
};

}  // namespace vorn
