// The location service, with receivers on pseudo-terminals.
#include <algorithm>
#include <random>

#include <vorn/spatial_reference.h>

#include "location/fixture.h"

namespace vorn::gps {
namespace {

// provider() is empty while the service is closed, so client() needs an open one. systemCode()
// gives 0 if there is no spatial reference.
class LocationServiceTest : public LocationTest {
 protected:
  HRESULT open(const char16_t* text, const Ref<IPropertySet>& properties = {}) {
    return service->Open(BString(text), properties.get());
  }
  Ref<ILocationProvider> provider() { return ask(*service, &ILocationService::get_Provider); }
  // Lets a test call the provider as the connection would, but on the test's own thread.
  Ref<IStreamingConnectionClient> client() { return query<IStreamingConnectionClient>(provider()); }
  uint32_t systemCode() {
    const auto reference = ask(*service, &ILocationService::get_SpatialReference);
    return reference ? ask(*reference, &ISpatialReference::get_FactoryCode) : 0;
  }
  void expectClosed() {
    EXPECT_FALSE(provider());
    EXPECT_FALSE(ask(*service, &ILocationService::GetSnapshot));
    EXPECT_EQ(BSTR{ask(*service, &ILocationService::get_ConnectionString)}, nullptr);
    EXPECT_FALSE(terminal.isRaw());
  }

  Terminal& terminal = plugIn(7);
  Ref<ILocationService> service = create<ILocationService>(CLSID_LocationService);
};

TEST_F(LocationServiceTest, KeepsItsProviderForTheSameStringAndClosesForAnEmptyOne) {
  expectClosed();
  EXPECT_EQ(systemCode(), 0u);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  // A second object created from the same class reports the string opened through the first, so
  // both see the same state.
  EXPECT_EQ(ask(*create<ILocationService>(CLSID_LocationService), &ILocationService::get_ConnectionString).view(),
            u"COM://7?");
  terminal.send(sentence(kGga));  // the provider runs even without a listener
  EXPECT_TRUE(eventually([&] {
    return isAt(query<INMEASnapshot>(ask(*service, &ILocationService::GetSnapshot)), 11 + 31.0 / 60, 48.1173);
  }));

  // first keeps the old provider alive, so a new one cannot get the same address and pass for it.
  const auto first = provider();
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  EXPECT_EQ(provider(), first);
  ASSERT_EQ(open(u"COM://7?baud_rate=9600"), S_OK);
  EXPECT_NE(provider(), first);

  // Kept beyond the close: an event from this old provider must not reach a listener that is added
  // later.
  const auto last = client();
  ASSERT_EQ(open(u""), S_OK);
  expectClosed();
  // Before the first Open there was no spatial reference; after a close with an empty string it
  // remains.
  EXPECT_EQ(systemCode(), 4326u);
  const auto listener = newListener();
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  EXPECT_EQ(last->OnConnectionEvent(1), S_OK);
  EXPECT_EQ(listener->count("event 1"), 0);
}

TEST_F(LocationServiceTest, AFailedOpenLeavesItClosed) {
  // Port 8 is not plugged in and x is not a known setting. Each round first opens port 7, so that
  // the failing call has something to close. The spatial reference goes as well, unlike after an
  // Open with an empty string.
  for (const auto& [text, result] : {std::pair{u"COM://8?", STG_E_FILENOTFOUND}, {u"COM://7?x=1", E_INVALIDARG}}) {
    ASSERT_EQ(open(u"COM://7?"), S_OK);
    EXPECT_EQ(open(text), result);
    expectClosed();
    EXPECT_EQ(systemCode(), 0u);
  }
}

TEST_F(LocationServiceTest, OnlyTheThresholdCarriesOverToANewProvider) {
  const auto listener = newListener();
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  const auto reported = [&] {
    EXPECT_EQ(feed(*client(), sentence(kGga)), S_OK);  // accurate to 4.23 m
    const auto snapshot = currentSnapshot(*client());
    return std::tuple(*valueOf(snapshot, &INMEASnapshot::get_IsWithinAccuracyThreshold),
                      *valueOf(snapshot, &INMEASnapshot::get_Altitude),
                      ask(*service, &ILocationService::get_AccuracyThreshold), systemCode());
  };
  // An int, a float and an object that is no spatial reference take the place of the expected
  // types. They are ignored, so the threshold stays 0, the altitude 545.4 and the code 4326.
  const auto wrongTypes = propertiesOf({{u"ACCURACY_THRESHOLD", 1},
                                        {u"ANTENNA_HEIGHT", 2.0f},
                                        {u"SPATIAL_REFERENCE", create<IUnknown>(CLSID_PropertySet)}});
  ASSERT_EQ(open(u"COM://7?", wrongTypes), S_OK);
  ASSERT_TRUE(listener->receives("connected"));  // this event drops the latest position
  EXPECT_EQ(reported(), std::tuple(VARIANT_TRUE, 545.4, 0.0, 4326u));

  Ref<ISpatialReference> etrs89;
  check(create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(4258, etrs89.out()));
  // The string is the same, but the new properties apply. A threshold of -1 becomes 0.01 m, which
  // 4.23 m exceeds, and the antenna height lowers the altitude to 543.4.
  ASSERT_EQ(
      open(u"COM://7?",
           propertiesOf({{u"ACCURACY_THRESHOLD", -1.0}, {u"ANTENNA_HEIGHT", 2.0}, {u"SPATIAL_REFERENCE", etrs89}})),
      S_OK);
  EXPECT_EQ(reported(), std::tuple(VARIANT_FALSE, 543.4, 0.01, 4258u));

  // The service copies the spatial reference, both when it is set and when it is returned.
  const auto tolerance = [&] {
    return query<ISpatialReferenceTolerance>(ask(*service, &ILocationService::get_SpatialReference));
  };
  // The original and a returned copy both get a tolerance of 1; a service that shared either
  // object would now report it.
  check(query<ISpatialReferenceTolerance>(etrs89)->put_XYTolerance(1));
  check(tolerance()->put_XYTolerance(1));
  EXPECT_LT(ask(*tolerance(), &ISpatialReferenceTolerance::get_XYTolerance), 1);

  // Another string makes a new provider. It takes over the 0.01 but neither the antenna height nor
  // the spatial reference.
  ASSERT_EQ(open(u"COM://7?stop_bits=1"), S_OK);
  ASSERT_TRUE(listener->receives("connected", 2));
  EXPECT_EQ(reported(), std::tuple(VARIANT_FALSE, 545.4, 0.01, 4326u));
}

TEST_F(LocationServiceTest, RunsTheProviderFromTheFirstListenerToTheLast) {
  EXPECT_EQ(service->AddListener(nullptr), E_POINTER);
  const auto first = newListener(), second = newListener();
  // first is added twice, yet it gets one call per event, and one RemoveListener is enough to
  // release it.
  for (const auto& listener : {first, first, second}) ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  EXPECT_EQ(client()->OnConnectionEvent(-3), S_OK);
  EXPECT_EQ(std::pair(first->count("event -3"), second->count("event -3")), std::pair(1, 1));

  ASSERT_EQ(service->RemoveListener(first.get()), S_OK);
  EXPECT_EQ(first->referenceCount(), 1u);
  EXPECT_TRUE(terminal.isRaw());
  ASSERT_EQ(service->RemoveListener(second.get()), S_OK);
  EXPECT_FALSE(terminal.isRaw());
  EXPECT_EQ(ask(*provider(), &ILocationProvider::get_Status), vornConnectionStopped);
  // The reader thread may outlast the call that stops it, hence the wait.
  EXPECT_TRUE(eventually([] { return countReaderThreads() == 0; }));

  const auto third = newListener();
  ASSERT_EQ(service->AddListener(third.get()), S_OK);
  EXPECT_TRUE(third->receives("connected"));
}

TEST_F(LocationServiceTest, AddingAListenerRestartsALostConnection) {
  const auto listener = newListener();
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  unplug(7);
  ASSERT_TRUE(listener->receives("status 5"));
  // With port 7 gone, the restart fails and gives S_FALSE. The same call succeeds once the port is
  // back, so adding a known listener again serves as a retry.
  EXPECT_EQ(service->AddListener(listener.get()), S_FALSE);

  Terminal& replacement = plugIn(7);
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  advanceClock(1s);
  replacement.send(sentence(kGga));
  EXPECT_TRUE(listener->receives("snapshot"));
}

TEST_F(LocationServiceTest, ANewConnectionBeginsWithoutAFix) {
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  ASSERT_EQ(provider()->put_AntennaHeight(2), S_OK);
  Terminal* receiver = &terminal;
  // The connection ends first because the last listener leaves, then because the port is
  // unplugged. Either way the position and date must be gone after the restart, while the antenna
  // height remains as a setting of the provider: 545.4 - 2 = 543.4.
  for (const bool isUnplugged : {false, true}) {
    const auto listener = newListener();
    ASSERT_EQ(service->AddListener(listener.get()), S_OK);
    receiver->send(sentence(kRmc));
    ASSERT_TRUE(eventually([&] { return timeOf(currentSnapshot(*client())) == "2094-03-23 12:35:19"; }));
    if (isUnplugged) {
      unplug(7);
      ASSERT_TRUE(listener->receives("status 5"));
      receiver = &plugIn(7);
    } else {
      ASSERT_EQ(service->RemoveListener(listener.get()), S_OK);
    }

    const auto next = newListener();
    ASSERT_EQ(service->AddListener(next.get()), S_OK);
    EXPECT_FALSE(valueOf(currentSnapshot(*client()), &INMEASnapshot::GetPosition)) << isUnplugged;
    // Makes a snapshot due, so that sentences without a fix report one, in which the old position
    // must not appear.
    advanceClock(2s);
    receiver->send(sentence("GPGSA,A,1") + sentence("GPGSV,1,1,00"));
    ASSERT_TRUE(next->receives("snapshot"));
    EXPECT_FALSE(valueOf(next->snapshots()[0], &INMEASnapshot::GetPosition)) << isUnplugged;
    receiver->send(sentence(kGga));
    ASSERT_TRUE(
        eventually([&] { return valueOf(currentSnapshot(*client()), &INMEASnapshot::GetPosition).has_value(); }));
    EXPECT_EQ(timeOf(currentSnapshot(*client())), "1899-12-30 12:35:19") << "the date is not known yet";
    EXPECT_EQ(valueOf(currentSnapshot(*client()), &INMEASnapshot::get_Z), 543.4);
  }
}

TEST_F(LocationServiceTest, TheFirstSnapshotAfterAPauseHasADate) {
  const auto before = newListener(), after = newListener();
  ASSERT_EQ(service->AddListener(before.get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  ASSERT_EQ(service->RemoveListener(before.get()), S_OK);
  // These five seconds do not count: the limit of one snapshot a second starts anew with the
  // connection. The first GGA is therefore not reported before the RMC has given the date.
  advanceClock(5s);
  ASSERT_EQ(service->AddListener(after.get()), S_OK);
  terminal.send(sentence(kGga) + sentence(kRmc));
  ASSERT_TRUE(eventually([&] { return timeOf(currentSnapshot(*client())) == "2094-03-23 12:35:19"; }));
  EXPECT_EQ(after->count("snapshot"), 0);
  advanceClock(1s);
  terminal.send(sentence(kGga));
  ASSERT_TRUE(after->receives("snapshot"));
  EXPECT_EQ(timeOf(after->snapshots()[0]), "2094-03-23 12:35:19");
}

TEST_F(LocationServiceTest, AListenerThatThrowsEndsOnlyThatDelivery) {
  const auto throwing = [](auto&, const std::string& event) {
    if (event == "event 1") throw std::runtime_error("listener");
  };
  const Ref<Listener> listeners[] = {newListener(throwing), newListener(throwing)};
  for (const auto& listener : listeners) ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  for (const intptr_t event : {1, 2}) EXPECT_EQ(client()->OnConnectionEvent(event), S_OK);
  // Which listener is called first is left open. Its exception keeps event 1 from the other, so
  // the counts add up to 1; event 2 reaches both.
  EXPECT_EQ(listeners[0]->count("event 1") + listeners[1]->count("event 1"), 1);
  EXPECT_EQ(listeners[0]->count("event 2") + listeners[1]->count("event 2"), 2);
}

TEST_F(LocationServiceTest, AnOpenServiceThatNobodyHoldsCanBeUnloaded) {
  // The test keeps no reference to this listener. Neither the listener nor the open port may keep
  // the library loaded once the service is released.
  ASSERT_EQ(service->AddListener(newListener().get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  service = nullptr;
  EXPECT_EQ(DllCanUnloadNow(), S_OK);
  EXPECT_FALSE(terminal.isRaw());
}

// --- A track --------------------------------------------------------------------------------------

// What a listener should see.
struct Expected {
  double longitude = 0, latitude = 0;
  int second = 0;
  std::optional<double> altitude, course;
  std::map<int32_t, int32_t> snrs;
};

// Changes the model at random, and returns the body of a sentence that reports the change.
std::string randomStep(std::mt19937& random, Expected& model, int type) {
  // Type 0 gives an RMC, 1 a GGA and 2 a GSV. Each changes the values its sentence holds, and the
  // rest of the model carries on, as it must in the processor.
  char body[200];
  if (type == 2) {
    const int snr[] = {int(random() % 50), int(random() % 50)};
    // Satellite 6 is sent without values, so it is not expected.
    model.snrs = {{4, snr[1]}, {9, snr[0]}};
    std::snprintf(body, sizeof body, "GPGSV,1,1,03,09,10,020,%02d,06,,,,04,30,040,%02d", snr[0], snr[1]);
    return body;
  }
  // In thousandths of a minute.
  const int north = random() % (90 * 60000), east = random() % (180 * 60000);
  const bool isSouth = random() % 2, isWest = random() % 2;
  // For example, 2887038 is 48 times 60000 with 7038 left over. It prints as 4807.038 and equals
  // 48.1173 degrees. The limits above keep the values below 90 and 180 degrees.
  model.latitude = (isSouth ? -north : north) / 60000.0;
  model.longitude = (isWest ? -east : east) / 60000.0;
  ++model.second;
  char time[32], position[80];
  std::snprintf(time, sizeof time, "10%02d%02d.50", model.second / 60, model.second % 60);
  std::snprintf(position, sizeof position, "%02d%02d.%03d,%c,%03d%02d.%03d,%c", north / 60000, north / 1000 % 60,
                north % 1000, isSouth ? 'S' : 'N', east / 60000, east / 1000 % 60, east % 1000, isWest ? 'W' : 'E');
  const int number = random() % 360;
  (type == 0 ? model.course : model.altitude) = number;
  if (type == 0)
    std::snprintf(body, sizeof body, "GPRMC,%s,A,%s,1.0,%d,010630,,", time, position, number);
  else
    std::snprintf(body, sizeof body, "GPGGA,%s,%s,1,08,0.9,%d,M,,M,,", time, position, number);
  return body;
}

TEST_F(LocationServiceTest, ATrackInChunksOfRandomSizeGivesTheModelsSnapshots) {
  std::mt19937 random(12);
  std::string track;
  std::vector<Expected> expected;
  for (Expected model; expected.size() < 600; expected.push_back(model)) {
    // A damaged line changes a throwaway model, so the real one stays as it was. It still adds an
    // expected snapshot, because a line with a wrong checksum is reported too. The first line is
    // an undamaged RMC, as the GGA times after it need its date.
    const bool isDamaged = !expected.empty() && random() % 10 == 0;
    Expected lost;
    std::string line = sentence(randomStep(random, isDamaged ? lost : model, expected.empty() ? 0 : random() % 3));
    // Flips one bit just behind the sentence type, so the checksum no longer matches.
    if (isDamaged) line[8] ^= 1;
    track += line;
  }

  // A snapshot is expected for each of the 600 lines, which the limit of one a second would
  // otherwise prevent.
  speedUpClock();
  const auto listener = newListener();
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  for (size_t at = 0, size = 0; at < track.size(); at += size) {
    // About half of the chunks have at most 10 bytes and the others up to 500, so lines are split
    // at any place and also arrive several at once.
    size = 1 + random() % (random() % 2 ? 10 : 500);
    terminal.send(std::string_view(track).substr(at, size));
    std::this_thread::sleep_for(100us);  // lets most chunks arrive by themselves
  }
  ASSERT_TRUE(listener->receives("snapshot", expected.size()));

  const auto snapshots = listener->snapshots();
  ASSERT_EQ(snapshots.size(), expected.size());
  for (size_t i = 0; i < expected.size(); ++i) {
    SCOPED_TRACE(i);
    const Expected& model = expected[i];
    char time[48];
    std::snprintf(time, sizeof time, "2030-06-01 10:%02d:%02d", model.second / 60, model.second % 60);
    ASSERT_EQ(timeOf(snapshots[i]), time);
    ASSERT_TRUE(isAt(snapshots[i], model.longitude, model.latitude));
    ASSERT_EQ(valueOf(snapshots[i], &INMEASnapshot::get_Altitude), model.altitude);
    ASSERT_EQ(valueOf(snapshots[i], &INMEASnapshot::get_Course), model.course);
    std::map<int32_t, int32_t> snrs;
    // Reads on until an index is refused. The emplace below fails the test if a number comes
    // twice.
    for (int32_t prn, snr; snapshots[i]->GetSatellite(snrs.size(), &prn, nullptr, nullptr, &snr, nullptr) == S_OK;)
      ASSERT_TRUE(snrs.emplace(prn, snr).second);
    ASSERT_EQ(snrs, model.snrs);
  }
}

// --- Threads --------------------------------------------------------------------------------------

TEST_F(LocationServiceTest, RemoveListenerWaitsForACallOnAnotherThread) {
  speedUpClock();
  const std::jthread receiver = keepSending(terminal, sentence(kGga), 200us);
  std::atomic<bool> isInCall = false, isRemoving = false;
  const auto slow = newListener([&](auto&, auto&) {
    isInCall = true;
    // Stays in the call until the main thread is about to remove this listener, so that
    // RemoveListener has something to wait for.
    EXPECT_TRUE(eventually([&] { return isRemoving.load(); }));
    std::this_thread::sleep_for(50ms);  // time for a faulty RemoveListener to return
    EXPECT_TRUE(provider());            // the waiting thread must not hold the service's lock
    isInCall = false;
  });
  const auto other = newListener();
  for (const auto& listener : {slow, other}) ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  ASSERT_TRUE(eventually([&] { return isInCall.load(); }));

  isRemoving = true;
  EXPECT_EQ(service->RemoveListener(slow.get()), S_OK);
  // The flag is cleared as the last step of the call, so finding it false here shows that
  // RemoveListener waited.
  EXPECT_FALSE(isInCall);
  EXPECT_EQ(slow->referenceCount(), 1u);
  const int calls = slow->count("snapshot");
  // Ten more snapshots for the other listener give a wrong late call to slow the time to show.
  EXPECT_TRUE(other->receives("snapshot", other->count("snapshot") + 10));
  EXPECT_EQ(slow->count("snapshot"), calls);
}

TEST_F(LocationServiceTest, AListenerCanRestartReopenAndCloseTheServiceFromItsCall) {
  plugIn(8);
  std::atomic<bool> isInCall = false, isDone = false;
  const auto reaction = [&](Listener& self, const std::string&) {
    // Calls to the listener must not nest or overlap, even while it changes the service itself.
    EXPECT_FALSE(isInCall.exchange(true));
    // The number of "connected" events selects the step. The first step causes the next event by a
    // restart, the second by a new provider on port 7, and the third closes the service.
    const int call = self.count("connected");
    if (call == 1) {
      EXPECT_EQ(service->RemoveListener(&self), S_OK);  // drops the only lasting reference
      EXPECT_FALSE(terminal.isRaw());
      EXPECT_EQ(service->AddListener(&self), S_OK);
    } else if (call == 2) {
      EXPECT_EQ(open(u"COM://8?"), S_OK);
      std::this_thread::sleep_for(50ms);   // time for that provider's thread to queue up behind this call
      EXPECT_EQ(open(u"COM://7?"), S_OK);  // destroys that provider
    } else {
      EXPECT_EQ(open(u""), S_OK);
    }
    isInCall = false;
    if (call == 3) isDone = true;
  };
  ASSERT_EQ(service->AddListener(newListener(reaction).get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  ASSERT_TRUE(eventually([&] { return isDone.load(); }));
  expectClosed();
}

TEST_F(LocationServiceTest, StoppingAndRestartingDoNotWaitForAListenersThreadLocalObjects) {
  for (const bool isLost : {false, true}) {
    std::atomic<bool> mayExit = false, hasExited = false;
    const auto onThreadExit = [&](void*) {
      EXPECT_TRUE(eventually([&] { return mayExit.load(); }));
      hasExited = true;
    };
    const auto listener = newListener([&](Listener& self, const std::string&) {
      if (self.count("connected") > 1) return;
      // A shared_ptr calls its deleter for a null pointer too. This one therefore runs
      // onThreadExit when the delivering thread ends, and holds up that thread until mayExit is
      // set. Threads of later connections get no such object.
      thread_local const std::shared_ptr<void> local(nullptr, onThreadExit);
    });
    ASSERT_EQ(service->AddListener(listener.get()), S_OK);
    ASSERT_EQ(open(u"COM://7?"), S_OK);
    ASSERT_TRUE(listener->receives("connected"));
    if (isLost) {
      unplug(7);
      ASSERT_TRUE(listener->receives("status 5"));
      plugIn(7);
    }
    std::this_thread::sleep_for(50ms);  // time for the listener's call to return
    // The old thread cannot finish yet. If one of these two calls waited for it, mayExit would
    // stay false and the wait in onThreadExit would fail.
    EXPECT_EQ(service->AddListener(listener.get()), S_OK);
    EXPECT_EQ(service->RemoveListener(listener.get()), S_OK);
    mayExit = true;
    // The deleter uses local variables of this round, so it has to be done before they go.
    EXPECT_TRUE(eventually([&] { return hasExited.load(); }));
    EXPECT_EQ(open(u""), S_OK);
  }
}

TEST_F(LocationServiceTest, CanBeDestroyedFromAListenersCall) {
  std::atomic<bool> isReleased = false, isDone = false;
  const auto reaction = [&](auto&, auto&) {
    // Waits until the test has dropped its reference, so that the rest of the call runs while the
    // test no longer holds the service.
    EXPECT_TRUE(eventually([&] { return isReleased.load(); }));
    // Runs on the thread that delivers the event, so it must not wait for that thread to end. The
    // result is not checked.
    static_cast<void>(DllCanUnloadNow());
    isDone = true;
  };
  ASSERT_EQ(service->AddListener(newListener(reaction).get()), S_OK);
  ASSERT_EQ(open(u"COM://7?"), S_OK);
  service = nullptr;
  isReleased = true;
  ASSERT_TRUE(eventually([&] { return isDone.load(); }));
  EXPECT_FALSE(terminal.isRaw());
}

TEST_F(LocationServiceTest, ThreadsAndListenersUseItAtOnceWhileLinesArrive) {
  speedUpClock();
  const std::jthread receivers[] = {keepSending(terminal, sentence(kGga), 100us),
                                    keepSending(plugIn(8), sentence(kRmc), 100us)};
  const auto act = [&](uint32_t choice, Listener& listener) {
    constexpr const char16_t* kStrings[] = {u"COM://7?", u"COM://7?", u"COM://7?parity=none", u"COM://8?", u""};
    // The low three bits pick the action, and the bits above them pick the string. Adding is twice
    // as likely as removing, and one string is listed twice, so that keeping a provider is tried
    // as well as replacing it.
    switch (choice % 8) {
      case 0:
        EXPECT_EQ(open(kStrings[choice / 8 % 5], propertiesOf({{u"ACCURACY_THRESHOLD", 5.0}})), S_OK);
        break;
      case 1:
        EXPECT_EQ(service->RemoveListener(&listener), S_OK);
        break;
      case 2:
      case 3:
        EXPECT_EQ(service->AddListener(&listener), S_OK);
        break;
      case 4:
        // Another thread may close the service at any moment, so the provider is fetched once and
        // held during the call.
        if (const auto current = provider()) check(current->put_AntennaHeight(1));
        break;
      case 5:
        static_cast<void>(systemCode());
        break;
      default:
        if (const auto snapshot = ask(*service, &ILocationService::GetSnapshot)) formOf(snapshot.get());
    }
  };

  // These need no lock if the service calls one listener at a time, which the thread sanitizer checks.
  std::mt19937 listenersRandom(1);
  int snapshots = 0;
  std::atomic<bool> isEnough = false;
  const auto reaction = [&](Listener& self, const std::string& event) {
    // Once there are enough snapshots, new calls change nothing, so they do not undo a host's
    // final RemoveListener.
    if (isEnough) return;
    act(listenersRandom(), self);
    if (event == "snapshot" && ++snapshots == 1000) isEnough = true;
  };

  std::vector<std::jthread> hosts;
  for (int seed = 2; seed < 6; ++seed)
    hosts.emplace_back([&, seed] {
      std::mt19937 random(seed);
      const auto listener = newListener(reaction);
      // Repeats random actions until the listeners have seen 1000 snapshots between them.
      EXPECT_TRUE(eventually([&] {
        act(random(), *listener);
        return isEnough.load();
      }));
      EXPECT_EQ(service->RemoveListener(listener.get()), S_OK);
      EXPECT_EQ(listener->referenceCount(), 1u);
    });
  // Joins the hosts, so none of them can open the service again after the final close.
  hosts.clear();
  EXPECT_EQ(open(u""), S_OK);
}

}  // namespace
}  // namespace vorn::gps
