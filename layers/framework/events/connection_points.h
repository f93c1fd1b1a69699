// Sending events. A class names in its interface list which ones it sends; sinks connect to the
// point of each, and fire() tells them all.
//
//   class Table final : public Implements<Table, ITable, ConnectionPointContainer<IObjectClassEvents>> {
//     ...
//     fire(&IObjectClassEvents::OnCreate, object);
//
// Sinks may come and go while they are told, from this thread and from others: one that leaves
// hears no further event, a new one hears the next.
#pragma once

#include <algorithm>
#include <array>
#include <mutex>
#include <span>
#include <vector>

#include "platform/component.h"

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

  // Somebody may keep the point longer than its container lives.
  void forgetContainer() noexcept;
  // Costs next to nothing while nobody listens, as mostly.
  bool hasSinks() const noexcept { return sinks_.load(std::memory_order_acquire) > 0; }

  // Goes through the connections in the order in which they came. While a walk lives every one stays
  // in its place; those that leave are passed over, and let go when the last walk ends.
  class Walk {
   public:
    explicit Walk(ConnectionPoint& point) noexcept;
    Walk(const Walk& other) noexcept;
    Walk& operator=(const Walk&) = delete;
    ~Walk();

    size_t size() const noexcept;
    bool atEnd() const noexcept { return position_ >= size(); }
    // Null when none is left before the place `end`.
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
    Ref<IUnknown> sink;  // the pointer of its event interface
    uint32_t cookie;
    bool leaving = false;
  };
  void releaseLeaving() noexcept;

  const Guid events_;
  mutable std::mutex lock_;  // never held while somebody else's code runs, except to count a reference
  IConnectionPointContainer* container_;
  std::vector<Connection> connections_;
  std::atomic<size_t> sinks_{0};  // without those that leave
  uint32_t nextCookie_ = 100;
  uint32_t walks_ = 0;
};

// What a container answers, whichever events it sends.
using ConnectionPoints = std::span<const Ref<IConnectionPoint>>;
HRESULT enumerateConnectionPoints(IConnectionPointContainer* container, ConnectionPoints all,
                                  IEnumConnectionPoints** points) noexcept;
HRESULT findConnectionPoint(ConnectionPoints all, const Guid& events, IConnectionPoint** point) noexcept;

// An entry of an interface list.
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
    // What a sink answers is its own affair.
    template <class Event, class... Parameters>
    void fire(HRESULT (Event::*event)(Parameters...) noexcept, std::type_identity_t<Parameters>... arguments) noexcept {
      if (!hasSinks<Event>()) return;
      ConnectionPoint::Walk walk(point<Event>());
      const size_t end = walk.size();
      while (const Ref<IUnknown> sink = walk.next(end))
        static_cast<void>((static_cast<Event*>(sink.get())->*event)(arguments...));
    }
    // For events that take work to describe.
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
