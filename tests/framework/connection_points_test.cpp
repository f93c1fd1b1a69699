/*
 * Exercises an event source that keeps its listeners behind connection points. The fixture creates
 * a Bell, looks up its point for IBellEvents and connects sinks with advise(), which returns the
 * cookie needed to disconnect them. ring() then calls the connected sinks in the order of their
 * connection, on the ringing thread. The tests change the list of sinks, or release the bell
 * itself, while an event or an enumerator is still using it.
 */
#include "framework/events/connection_points.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "platform/answer.h"

namespace vorn {

struct IBellEvents : IUnknown {
  static constexpr Guid iid{"5A9C1D10-0003-4000-8000-000000000001"};
  virtual HRESULT OnRing(int32_t loudness) noexcept = 0;
};
struct IRopeEvents : IUnknown {
  static constexpr Guid iid{"5A9C1D10-0003-4000-8000-000000000002"};
  virtual HRESULT OnTear() noexcept = 0;
};

// The order of the two event interfaces matters: PointsAreListedInOrder expects the points to be
// enumerated in this order.
class Bell final : public Implements<Bell, ConnectionPointContainer<IBellEvents, IRopeEvents>> {
 public:
  static constexpr ClassInfo about{.name = u"Bell"};
  void ring(int32_t loudness) noexcept { fire(&IBellEvents::OnRing, loudness); }
  bool hasListeners() const noexcept { return hasSinks<IBellEvents>(); }
};

class BellSink final : public Implements<BellSink, IBellEvents> {
 public:
  static constexpr ClassInfo about{.name = u"BellSink"};
  explicit BellSink(std::function<void(int32_t)> handler) : handler_(std::move(handler)) {}
  // As this fails on each call, a test in which a second sink is reached also shows that a failure
  // does not stop delivery.
  HRESULT OnRing(int32_t loudness) noexcept override {
    handler_(loudness);
    return E_FAIL;  // the source ignores a sink's result
  }

 private:
  std::function<void(int32_t)> handler_;
};

class ConnectionPointsTest : public testing::Test {
 protected:
  // The reference returned by make() ends with the statement that connects the sink, so the point
  // must hold its own for the sink to stay alive.
  uint32_t advise(std::function<void(int32_t)> handler) {
    uint32_t cookie = 0;
    EXPECT_EQ(point->Advise(make<BellSink, IBellEvents>(std::move(handler)).get(), &cookie), S_OK);
    return cookie;
  }

  // A plain pointer without ownership. The container member adopts the initial reference, so bell
  // dangles once the last reference is released. The three members are initialized in this order,
  // and each needs the one before it.
  Bell* bell = new Bell;
  Ref<IConnectionPointContainer> container = Ref<IConnectionPointContainer>::adopt(bell);
  Ref<IConnectionPoint> point = [&] {
    Ref<IConnectionPoint> found;
    EXPECT_EQ(container->FindConnectionPoint(IBellEvents::iid, found.out()), S_OK);
    return found;
  }();
};

TEST_F(ConnectionPointsTest, SinksAreNotifiedUntilUnadvised) {
  std::vector<int32_t> received;
  EXPECT_FALSE(bell->hasListeners());
  // Starts at a nonzero value so that the check below shows a refused Advise clearing the cookie.
  // The bell is refused because it does not implement IBellEvents itself.
  uint32_t cookie = 7;
  EXPECT_EQ(point->Advise(container.get(), &cookie), CONNECT_E_CANNOTCONNECT);
  EXPECT_EQ(cookie, 0u);
  EXPECT_EQ(advise([&](int32_t loudness) { received.push_back(loudness); }), 100u);
  EXPECT_EQ(advise([&](int32_t loudness) { received.push_back(-loudness); }), 101u);
  // Both sinks hear 3 and record 3 and -3. After cookie 100 is removed, ringing with 4 adds just
  // -4.
  bell->ring(3);
  EXPECT_EQ(point->Unadvise(100), S_OK);
  bell->ring(4);
  EXPECT_EQ(received, (std::vector{3, -3, -4}));
  EXPECT_EQ(point->Unadvise(100), CONNECT_E_NOCONNECTION);
  EXPECT_EQ(point->Unadvise(0), E_INVALIDARG);
  EXPECT_TRUE(bell->hasListeners());
}

TEST_F(ConnectionPointsTest, SinksMayBeAddedAndRemovedDuringAnEvent) {
  std::string received;
  uint32_t second = 0;
  // The handler captures first and second by reference before they have their values, which works
  // because it runs no earlier than ring(). It removes its own sink and then goes on using its
  // captures, so the source has to keep a sink alive until its call returns.
  const uint32_t first = advise([&](int32_t) {
    received += 'a';
    EXPECT_EQ(point->Unadvise(first), S_OK);  // itself
    EXPECT_EQ(point->Unadvise(second), S_OK);
    advise([&](int32_t) { received += 'd'; });
  });
  second = advise([&](int32_t) { received += 'b'; });
  advise([&](int32_t) { received += 'c'; });
  bell->ring(1);
  EXPECT_EQ(received, "ac") << "a removed sink is skipped; a new sink starts with the next event";
  // The second event finds the sinks c and d, which extends "ac" to "accd".
  bell->ring(1);
  EXPECT_EQ(received, "accd");
}

TEST_F(ConnectionPointsTest, ASinkMayReleaseTheSource) {
  int received = 0;
  // Drops the last reference to the bell in the middle of its event. The second sink must still be
  // called, so the bell's list of sinks has to outlast this handler.
  advise([&](int32_t) { container = nullptr; });
  advise([&](int32_t) { ++received; });
  Ref<IConnectionPointContainer> source;
  EXPECT_EQ(point->GetConnectionPointContainer(source.out()), S_OK);
  EXPECT_EQ(source, container);
  // Without this release, source would keep the bell alive and the handler would not drop the last
  // reference.
  source = nullptr;
  bell->ring(1);
  EXPECT_EQ(received, 1);
  // The point outlives its container without keeping it alive, and reports that the container is
  // gone.
  EXPECT_EQ(point->GetConnectionPointContainer(source.out()), E_UNEXPECTED);
  EXPECT_FALSE(source);
}

TEST_F(ConnectionPointsTest, AnEnumeratorKeepsRemovedSinksAlive) {
  Ref<IEnumConnections> connections;
  EXPECT_EQ(point->EnumConnections(connections.out()), OLE_E_NOCONNECTION);
  auto life = std::make_shared<int>();
  for (int i = 0; i < 3; ++i) advise([life](int32_t) {});
  ASSERT_EQ(point->EnumConnections(connections.out()), S_OK);
  EXPECT_EQ(point->Unadvise(101), S_OK);
  EXPECT_EQ(point->Unadvise(101), S_OK) << "the entry is only marked while an enumerator exists";
  // One owner is life itself and three are the handlers, including that of the removed sink 101.
  // Releasing the enumerator below brings the count to 3.
  EXPECT_EQ(life.use_count(), 4);

  CONNECTDATA found[3];
  uint32_t fetched = 0;
  // The count may be omitted only when a single entry is requested.
  EXPECT_EQ(connections->Next(2, found, nullptr), E_POINTER);
  EXPECT_EQ(connections->Next(3, found, &fetched), S_FALSE);
  ASSERT_EQ(fetched, 2u);
  EXPECT_EQ(found[0].cookie, 100u);
  EXPECT_EQ(found[1].cookie, 102u);
  // Each returned entry carries a reference that the caller must release.
  for (uint32_t i = 0; i < fetched; ++i) found[i].sink->Release();
  EXPECT_EQ(connections->Next(1, found, nullptr), S_FALSE);
  EXPECT_EQ(connections->Reset(), S_OK);
  // Skips 100. The removed 101 does not count as an entry, so the next one is 102.
  EXPECT_EQ(connections->Skip(1), S_OK);
  EXPECT_EQ(connections->Next(1, found, nullptr), S_OK);
  EXPECT_EQ(found[0].cookie, 102u);
  found[0].sink->Release();

  connections = nullptr;
  EXPECT_EQ(life.use_count(), 3);
  EXPECT_EQ(point->Unadvise(101), CONNECT_E_NOCONNECTION);
}

TEST_F(ConnectionPointsTest, PointsAreListedInOrder) {
  Ref<IEnumConnectionPoints> points;
  ASSERT_EQ(container->EnumConnectionPoints(points.out()), S_OK);
  IConnectionPoint* found[3];
  uint32_t fetched = 0;
  // Asking for three points when two exist still gives S_OK, unlike the enumerator of connections.
  // The unused slot is set to null.
  EXPECT_EQ(points->Next(3, found, &fetched), S_OK);
  ASSERT_EQ(fetched, 2u);
  EXPECT_EQ(found[2], nullptr);
  for (const Guid& expected : {IBellEvents::iid, IRopeEvents::iid}) {
    // The comparison serves as the index: false selects slot 0 for IBellEvents, true selects slot
    // 1 for IRopeEvents. Adopting the pointer releases the reference that Next returned.
    const auto each = Ref<IConnectionPoint>::adopt(found[expected == IRopeEvents::iid]);
    Guid events;
    EXPECT_EQ(each->GetConnectionInterface(&events), S_OK);
    EXPECT_EQ(events, expected);
  }
  EXPECT_EQ(points->Next(1, found, &fetched), S_FALSE);
  // Starts with a valid reference, so the last check shows that a failed lookup leaves none
  // behind.
  Ref<IConnectionPoint> none = point;
  EXPECT_EQ(container->FindConnectionPoint(IClone::iid, none.out()), E_NOINTERFACE);
  EXPECT_FALSE(none);
}

TEST_F(ConnectionPointsTest, ThreadsShareAPoint) {
  std::atomic<int> received = 0;
  advise([&](int32_t) { ++received; });
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      for (int round = 0; round < 500; ++round) {
        const uint32_t cookie = advise([&](int32_t) {});
        // The sink connected before the threads start must hear each ring: 4 threads times 500
        // rounds give 2000. The other sinks come and go meanwhile, and a cookie handed out twice
        // could make an Unadvise fail.
        bell->ring(round);
        EXPECT_EQ(point->Unadvise(cookie), S_OK);
      }
    });
  for (std::thread& each : threads) each.join();
  EXPECT_EQ(received, 2000);
  EXPECT_EQ(point->Unadvise(100), S_OK);
  Ref<IEnumConnections> connections;
  EXPECT_EQ(point->EnumConnections(connections.out()), OLE_E_NOCONNECTION) << "no sink is connected";
}

}  // namespace vorn
