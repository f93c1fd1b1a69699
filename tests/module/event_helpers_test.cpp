/*
 * Tests the connection helpers, which stand between an event source and a listener and pass the
 * calls on. A test connects a helper to the fixture's source, fires an event there, and reads from
 * the listener what arrived. Each listener keeps a count or the last value, so an event that
 * should not arrive shows as an unchanged field. Connect has to come before events can flow, and
 * Disconnect or Clear ends the connection. The later tests cover helpers that forward to each
 * other, events told apart by number, and an interface that the helpers know by its id alone.
 */
#include <gtest/gtest.h>

#include <vorn/events.h>

#include "framework/events/connection_points.h"

namespace vorn {

// An event interface that a host declares for its own sources, with its own interface id.
struct IHostEvents : IUnknown {
  static constexpr Guid iid{"5A9C1D10-0003-4000-8000-000000000003"};
  virtual HRESULT OnFirst(IUnknown* object) noexcept = 0;
  virtual HRESULT OnSecond(IUnknown* object) noexcept = 0;
  // This method has vtable slot 5: IUnknown takes slots 0 to 2, OnFirst 3 and OnSecond 4.
  // fireThird relies on that number, so the order of these methods must not change.
  virtual HRESULT OnThird(IUnknown* object) noexcept = 0;
};

class Source final
    : public Implements<
          Source, ConnectionPointContainer<IObjectClassEvents, IObjectClassSchemaEvents, IVersionEvents, IHostEvents>> {
 public:
  static constexpr ClassInfo about{.name = u"Source"};
  void create() noexcept { fire(&IObjectClassEvents::OnCreate, nullptr); }
  // Calls through the vtable slot, because a helper does not derive from the host's interface.
  void fireThird(IUnknown* object) noexcept {
    Ref<IConnectionPoint> point;
    ASSERT_EQ(FindConnectionPoint(IHostEvents::iid, point.out()), S_OK);
    // The walk hands out the connected sinks one at a time and ends with null. The cast relies on
    // the point being one of this container's own.
    ConnectionPoint::Walk walk(static_cast<ConnectionPoint&>(*point));
    while (const Ref<IUnknown> sink = walk.next()) {
      using Event = HRESULT (*)(IUnknown*, IUnknown*);
      // A COM object pointer leads to its vtable pointer, so one dereference gives the table and
      // [5] the entry for OnThird. The sink is passed explicitly as the object of the call.
      EXPECT_EQ((*reinterpret_cast<Event**>(sink.get()))[5](sink.get(), object), S_OK);
    }
  }
  void fireVersion(const VARIANT& value) noexcept {
    // All events of this interface are overloads named On, so the cast picks the one for number 5,
    // which takes a VARIANT instead of an object.
    fire(static_cast<HRESULT (IVersionEvents::*)(EventNumber<5>, VARIANT) noexcept>(&IVersionEvents::On),
         EventNumber<5>{}, value);
  }
};

class Listener final : public Implements<Listener, IObjectClassEvents> {
 public:
  static constexpr ClassInfo about{.name = u"Listener"};
  // Answers S_FALSE instead of S_OK so that a test can tell the sink's own result from a plain
  // success made up by the helper.
  HRESULT OnCreate(IObject*) noexcept override { return ++created, S_FALSE; }
  HRESULT OnDelete(IObject*) noexcept override { return S_OK; }
  HRESULT OnChange(IObject*) noexcept override { return S_OK; }
  int created = 0;
};

class VersionListener final : public Implements<VersionListener, IVersionEvents> {
 public:
  static constexpr ClassInfo about{.name = u"VersionListener"};
  HRESULT On(EventNumber<1>, IUnknown*) noexcept override { return E_FAIL; }
  HRESULT On(EventNumber<2>, IUnknown*) noexcept override { return E_FAIL; }
  HRESULT On(EventNumber<3>, IUnknown*) noexcept override { return E_FAIL; }
  HRESULT On(EventNumber<4>, IUnknown*) noexcept override { return E_FAIL; }
  // Event 5 is the one the tests fire. It reads lVal without looking at the type, so the value
  // sent must be a 32-bit integer. An event sent to another overload would leave received
  // unchanged.
  HRESULT On(EventNumber<5>, VARIANT value) noexcept override { return received = value.lVal, S_OK; }
  HRESULT On(EventNumber<6>, IUnknown*) noexcept override { return E_FAIL; }
  HRESULT On(EventNumber<7>, IUnknown*) noexcept override { return E_FAIL; }
  HRESULT On(EventNumber<8>, IUnknown*) noexcept override { return E_FAIL; }
  int32_t received = 0;
};

class HostListener final : public Implements<HostListener, IHostEvents> {
 public:
  static constexpr ClassInfo about{.name = u"HostListener"};
  HRESULT OnFirst(IUnknown*) noexcept override { return E_FAIL; }
  HRESULT OnSecond(IUnknown*) noexcept override { return E_FAIL; }
  HRESULT OnThird(IUnknown* object) noexcept override { return received = object, S_OK; }
  // Kept for comparison only. It holds no reference, so it must not be used to call the object.
  IUnknown* received = nullptr;
};

class EventHelpersTest : public testing::Test {
 protected:
  // The plain pointers give access to members that the interfaces lack. They stay valid as long as
  // the references below, which adopt the first reference without adding one, so both counts start
  // at 1. The pointers must be declared first because the references are initialized from them.
  Source* source = new Source;
  Listener* listener = new Listener;
  const Ref<IConnectionPointContainer> heldSource = Ref<IConnectionPointContainer>::adopt(source);
  const Ref<IObjectClassEvents> heldListener = Ref<IObjectClassEvents>::adopt(listener);
  const Ref<IConnectionHelper> helper = create<IConnectionHelper>(CLSID_ObjectClassEventsHelper);
};

TEST_F(EventHelpersTest, ForwardsEventsWithoutOwningListenerOrSource) {
  ASSERT_EQ(helper->Connect(heldListener.get(), IObjectClassEvents::iid, heldSource.get()), S_OK);
  EXPECT_EQ(helper->Connect(heldListener.get(), IObjectClassEvents::iid, heldSource.get()), E_UNEXPECTED);
  // Both counts are still 1 after connecting. If the helper held the listener or the source, a
  // forgotten Disconnect would keep them alive.
  EXPECT_EQ(listener->referenceCount(), 1u);
  EXPECT_EQ(source->referenceCount(), 1u);
  Ref<IUnknown> sink;
  EXPECT_EQ(helper->get_Sink(sink.out()), S_OK);
  EXPECT_TRUE(sameObject(sink.get(), heldListener.get()));
  source->create();
  EXPECT_EQ(listener->created, 1);
  // Calls the helper directly instead of through the source. The listener counts this call as
  // well, so created is now 2.
  EXPECT_EQ(query<IObjectClassEvents>(helper)->OnCreate(nullptr), S_FALSE) << "the sink's result is passed on";

  EXPECT_EQ(helper->Disconnect(heldListener.get()), E_POINTER) << "not the source";
  EXPECT_EQ(helper->Disconnect(heldSource.get()), S_OK);
  // The connection is gone, so this event is lost and created stays at the 2 reached above.
  source->create();
  EXPECT_EQ(listener->created, 2);
  EXPECT_EQ(helper->Disconnect(heldSource.get()), E_UNEXPECTED);
  EXPECT_EQ(helper->get_Sink(sink.out()), S_OK);
  EXPECT_FALSE(sink);
  EXPECT_EQ(helper->Connect(heldListener.get(), IObjectClassEvents::iid, heldSource.get()), S_OK) << "once more";
  EXPECT_EQ(helper->Disconnect(heldSource.get()), S_OK);
}

TEST_F(EventHelpersTest, RejectsInvalidConnections) {
  EXPECT_EQ(helper->Connect(nullptr, IObjectClassEvents::iid, heldSource.get()), E_POINTER);
  // The listener stands in for the source here, but it has no connection points to connect to.
  EXPECT_EQ(helper->Connect(heldListener.get(), IObjectClassEvents::iid, heldListener.get()), E_UNEXPECTED);
  EXPECT_EQ(helper->Connect(heldListener.get(), IWorkspaceEvents::iid, heldSource.get()), E_NOINTERFACE);
  EXPECT_EQ(helper->Connect(heldListener.get(), IObjectClassSchemaEvents::iid, heldSource.get()), E_NOINTERFACE)
      << "another helper's events";
  // None of the failed attempts so far has made the helper offer these events.
  EXPECT_FALSE(query<IObjectClassEvents>(helper));
  // The source is no listener for these events, so connecting fails. Even so, the helper has
  // already taken over the interface id, as the next check shows.
  EXPECT_EQ(helper->Connect(heldSource.get(), IObjectClassEvents::iid, heldSource.get()), E_NOINTERFACE);
  EXPECT_TRUE(query<IObjectClassEvents>(helper)) << "the last Connect set the event interface id";
  // No attempt above succeeded, so there is no connection to end.
  EXPECT_EQ(helper->Disconnect(heldSource.get()), E_UNEXPECTED);
}

TEST_F(EventHelpersTest, HelpersThatForwardToEachOtherAreStopped) {
  const auto other = create<IConnectionHelper>(CLSID_ObjectClassEventsHelper);
  EXPECT_EQ(helper->Connect(helper.get(), IObjectClassEvents::iid, heldSource.get()), E_INVALIDARG);
  // A helper offers the events from its first Connect on.
  EXPECT_EQ(other->Connect(heldSource.get(), IObjectClassEvents::iid, heldSource.get()), E_NOINTERFACE);
  // From here the two helpers are each other's sinks. This works because the failed Connect above
  // already made the other helper offer the events.
  ASSERT_EQ(helper->Connect(other.get(), IObjectClassEvents::iid, heldSource.get()), S_OK);
  ASSERT_EQ(other->Connect(helper.get(), IObjectClassEvents::iid, heldSource.get()), S_OK);
  // Both helpers receive this event and pass it to each other. The call returns only if the circle
  // is broken somewhere, otherwise the stack would run out.
  source->create();
  EXPECT_EQ(query<IObjectClassEvents>(helper)->OnCreate(nullptr), E_FAIL);
  EXPECT_EQ(helper->Disconnect(heldSource.get()), S_OK);
  EXPECT_EQ(other->Disconnect(heldSource.get()), S_OK);
}

TEST_F(EventHelpersTest, AClearedHelperForwardsNothing) {
  ASSERT_EQ(helper->Connect(heldListener.get(), IObjectClassEvents::iid, heldSource.get()), S_OK);
  EXPECT_EQ(helper->Clear(), S_OK);
  source->create();
  EXPECT_EQ(listener->created, 0);
  // Without a sink the helper answers E_FAIL. The listener would have given S_OK, so the call
  // cannot have reached it.
  EXPECT_EQ(query<IObjectClassEvents>(helper)->OnChange(nullptr), E_FAIL);
  EXPECT_EQ(helper->Disconnect(heldSource.get()), E_UNEXPECTED);
}

TEST_F(EventHelpersTest, NumberedEventsReachTheMatchingMethod) {
  auto* versions = new VersionListener;
  const auto held = Ref<IVersionEvents>::adopt(versions);
  const auto passing = create<IConnectionHelper>(CLSID_VersionEventsHelper);
  ASSERT_EQ(passing->Connect(held.get(), IVersionEvents::iid, heldSource.get()), S_OK);
  source->fireVersion(Variant(int32_t{42}));
  EXPECT_EQ(versions->received, 42);
  EXPECT_EQ(passing->Clear(), S_OK);
  // Sends a different number than before, so that a value still at 42 proves that nothing arrived
  // after Clear.
  source->fireVersion(Variant(int32_t{43}));
  EXPECT_EQ(versions->received, 42);
}

TEST_F(EventHelpersTest, HostDefinedEventsUseTheHostsInterfaceId) {
  for (const Guid& clsid :
       {CLSID_VersionEventsHelper, CLSID_RelationshipClassEventsHelper, CLSID_InternalObjectClassEventsHelper,
        CLSID_InternalCursorEventsHelper, CLSID_WorkspaceEventsHelper, CLSID_WorkspaceEvents2Helper}) {
    // Names the helper class in a failure message, since the loop runs the same checks for each of
    // them.
    SCOPED_TRACE(clsid.Data1);
    const auto passing = create<IConnectionHelper>(clsid);
    EXPECT_EQ(passing->Connect(heldListener.get(), IObjectClassEvents::iid, heldSource.get()), E_NOINTERFACE)
        << "another helper's events";
    const auto host = make<HostListener, HostListener>();
    // The helpers have no knowledge of IHostEvents when they are built. They must answer to the id
    // given here and pass the call through by its slot.
    ASSERT_EQ(passing->Connect(static_cast<IHostEvents*>(host.get()), IHostEvents::iid, heldSource.get()), S_OK);
    // The helper serves merely as a recognizable non-null pointer.
    source->fireThird(helper.get());
    EXPECT_EQ(host->received, helper.get());
    EXPECT_EQ(passing->Disconnect(heldSource.get()), S_OK);
    // Fires null after disconnecting. Had it arrived, received would now be null instead of the
    // earlier pointer.
    source->fireThird(nullptr);
    EXPECT_EQ(host->received, helper.get());
  }
}

}  // namespace vorn
