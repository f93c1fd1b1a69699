// Sending events. A class names in its interface list which ones it sends; sinks connect to the
// point of each, and fire() tells them all.
//
//   class Table final : public Implements<Table, ITable, ConnectionPointContainer<IObjectClassEvents>> {
//     ...
//     fire(&IObjectClassEvents::OnCreate, object);
//
// Sinks may come and go while they are told: one that leaves hears nothing more, a new one hears
// the next event.
#pragma once

#include <type_traits>
#include <vector>

#include "platform/component.h"

namespace vorn {

class ConnectionPoint final : public Implements<ConnectionPoint, IConnectionPoint> {
 public:
  static constexpr ClassInfo about{.name = u"ConnectionPoint"};

  ConnectionPoint(IConnectionPointContainer* container, const Guid& events) : container_(container), events_(events) {}

  HRESULT GetConnectionInterface(Guid* events) noexcept override;
  HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) noexcept override;
  HRESULT Advise(IUnknown* sink, uint32_t* cookie) noexcept override;
  HRESULT Unadvise(uint32_t cookie) noexcept override;
  HRESULT EnumConnections(IEnumConnections** connections) noexcept override;

  const Guid& events() const noexcept { return events_; }
  // Somebody may keep the point longer than its container lives.
  void forgetContainer() noexcept { container_ = nullptr; }

  struct Connection {
    Ref<IUnknown> sink;  // the pointer of its event interface
    uint32_t cookie;
    bool leaving = false;
  };

  // While one lives, every connection stays in its place; those that leave are marked and go when
  // the last walk ends.
  class Walk {
   public:
    explicit Walk(ConnectionPoint* point) noexcept : point_(point) { begin(); }
    Walk(const Walk& other) noexcept : point_(other.point_), position_(other.position_) { begin(); }
    Walk& operator=(const Walk&) = delete;
    ~Walk();

    size_t size() const noexcept { return point_ ? point_->connections_.size() : 0; }
    bool atEnd() const noexcept { return position_ >= size(); }
    // The next connection that isn't leaving and stands before `end`, or null.
    const Connection* next(size_t end) noexcept;
    bool skip(uint32_t count) noexcept;
    void reset() noexcept { position_ = 0; }

   private:
    void begin() noexcept {
      if (point_) ++point_->walks_;
    }
    Ref<ConnectionPoint> point_;
    size_t position_ = 0;
  };

 private:
  IConnectionPointContainer* container_;
  const Guid events_;
  std::vector<Connection> connections_;  // in the order in which they came
  uint32_t nextCookie_ = 100;
  uint32_t walks_ = 0;
};

// The points of one object. Most objects are never listened to: theirs are made when somebody asks.
class ConnectionPoints {
 public:
  ConnectionPoints() noexcept = default;
  ConnectionPoints(const ConnectionPoints&) = delete;
  ConnectionPoints& operator=(const ConnectionPoints&) = delete;
  ~ConnectionPoints();

  HRESULT enumerate(IConnectionPointContainer* container, std::initializer_list<Guid> events,
                    IEnumConnectionPoints** points) noexcept;
  HRESULT find(IConnectionPointContainer* container, std::initializer_list<Guid> events, const Guid& wanted,
               IConnectionPoint** point) noexcept;
  // Null while nobody has asked for the points.
  ConnectionPoint* find(const Guid& wanted) const noexcept;

 private:
  HRESULT make(IConnectionPointContainer* container, std::initializer_list<Guid> events) noexcept;
  std::vector<Ref<ConnectionPoint>> points_;
};

template <class... Events>
struct ConnectionPointContainer {
  using Interface = IConnectionPointContainer;

  template <class Self>
  class Body : public Face<Self, IConnectionPointContainer> {
   public:
    HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) noexcept override {
      return points_.enumerate(this, {Events::iid...}, points);
    }
    HRESULT FindConnectionPoint(const Guid& iid, IConnectionPoint** point) noexcept override {
      return points_.find(this, {Events::iid...}, iid, point);
    }

   protected:
    // What a sink answers is its own affair.
    template <class Event, class... Parameters>
    void fire(HRESULT (Event::*event)(Parameters...) noexcept, std::type_identity_t<Parameters>... arguments) noexcept {
      static_assert((std::is_same_v<Event, Events> || ...), "the interface list doesn't name these events");
      ConnectionPoint::Walk walk(points_.find(Event::iid));
      const size_t end = walk.size();
      while (const auto* connection = walk.next(end))
        static_cast<void>((static_cast<Event*>(connection->sink.get())->*event)(arguments...));
    }
    // For events that take work to describe.
    template <class Event>
    bool hasSinks() const noexcept {
      ConnectionPoint::Walk walk(points_.find(Event::iid));
      return walk.next(walk.size()) != nullptr;
    }

   private:
    ConnectionPoints points_;
  };
};

}  // namespace vorn
