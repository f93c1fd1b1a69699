// Sentences, fed to the processor directly.
#include <random>

#include "location/fixture.h"

namespace vorn::gps {
namespace {

// Unless a test sets up a port, lines are fed on the test's own thread. processor and provider are
// two interfaces of one object, so a setting made through provider shows in the next snapshot().
class NMEAProcessorTest : public LocationTest {
 protected:
  void send(std::string_view body) { EXPECT_EQ(feed(*processor, sentence(body)), S_OK) << body; }
  Ref<INMEASnapshot> snapshot() { return currentSnapshot(*processor); }
  template <class Getter>
  auto value(Getter getter) {
    return valueOf(snapshot(), getter);
  }
  // Horizontal and vertical, in centimetres; -100 if missing.
  std::pair<long, long> accuracy() {
    // A missing value reads as -1, which becomes -100. S_FALSE is expected if both are missing; a
    // single value is enough for S_OK.
    double horizontal = -1, vertical = -1;
    const HRESULT result = snapshot()->GetAccuracy(&horizontal, &vertical, nullptr);
    EXPECT_EQ(result, horizontal < 0 && vertical < 0 ? S_FALSE : S_OK);
    return {std::lround(horizontal * 100), std::lround(vertical * 100)};
  }
  std::vector<int32_t> satellites() {
    // The count and the entries must come from one snapshot, as a later one may hold other
    // satellites.
    const auto current = snapshot();
    std::vector<int32_t> prns(*valueOf(current, &INMEASnapshot::get_SatelliteCount));
    for (uint32_t i = 0; i < prns.size(); ++i)
      EXPECT_EQ(current->GetSatellite(i, &prns[i], nullptr, nullptr, nullptr, nullptr), S_OK);
    return prns;
  }

  const Ref<IStreamingConnectionClient> processor = create<IStreamingConnectionClient>(CLSID_NMEAProcessor);
  const Ref<ILocationProvider> provider = query<ILocationProvider>(processor);
};

TEST_F(NMEAProcessorTest, ReadsTheFieldsOfEachSentenceType) {
  ASSERT_EQ(feed(*processor, "$GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,*47"), S_OK);
  const auto first = snapshot();
  // Without a date the time falls on day zero of the automation date, 30 December 1899.
  EXPECT_EQ(timeOf(first), "1899-12-30 12:35:19");
  EXPECT_EQ(value(&INMEASnapshot::get_FixQuality), 1);
  EXPECT_EQ(value(&INMEASnapshot::get_SatellitesUsed), 8);
  EXPECT_EQ(value(&INMEASnapshot::get_HDOP), 0.9);
  EXPECT_EQ(value(&INMEASnapshot::get_Altitude), 545.4);
  EXPECT_EQ(value(&INMEASnapshot::get_GeoidSeparation), 46.9);
  EXPECT_FALSE(value(&INMEASnapshot::get_DifferentialAge) || value(&INMEASnapshot::get_StationID));

  // The position is read although the status is V. South is negative, 10 knots are 18.52 km/h, and
  // 36.75 seconds show as 36.
  send("GNRMC,081836.75,V,3751.65,S,14507.36,E,10,360.0,130998,011.3,E");
  EXPECT_TRUE(isAt(snapshot(), 145 + 7.36 / 60, -37 - 51.65 / 60));
  EXPECT_EQ(timeOf(snapshot()), "2098-09-13 08:18:36");
  EXPECT_DOUBLE_EQ(*value(&INMEASnapshot::get_Speed), 18.52);
  send("GPRMC,081837,A,3751.65,S,14507.36,E,,45.5,140998");
  EXPECT_FALSE(value(&INMEASnapshot::get_Speed));
  EXPECT_EQ(value(&INMEASnapshot::get_Course), 45.5);

  // With no digits for degrees, .5 is half a minute north and 30.0 is half a degree west. The date
  // still comes from the RMC before.
  send("GPGLL,.5,N,30.0,W,225444,A");
  EXPECT_TRUE(isAt(snapshot(), -0.5, 0.5 / 60));
  EXPECT_EQ(timeOf(snapshot()), "2098-09-14 22:54:44");

  send("GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1");
  EXPECT_EQ(value(&INMEASnapshot::get_PDOP), 2.5);
  EXPECT_EQ(value(&INMEASnapshot::get_HDOP), 1.3);
  EXPECT_EQ(value(&INMEASnapshot::get_VDOP), 2.1);

  // Empty fields clear the old position and altitude instead of keeping them.
  send("GPGGA,000001,,,,,0,00,,,M,,M,1.5,0120");
  EXPECT_FALSE(value(&INMEASnapshot::GetPosition) || value(&INMEASnapshot::get_Altitude));
  EXPECT_EQ(value(&INMEASnapshot::get_FixQuality), 0);
  EXPECT_EQ(value(&INMEASnapshot::get_DifferentialAge), 1.5);
  EXPECT_EQ(value(&INMEASnapshot::get_StationID), 120);
  EXPECT_TRUE(isAt(first, 11 + 31.0 / 60, 48.1173)) << "a snapshot is a copy";
}

TEST_F(NMEAProcessorTest, FieldsEndAtTheChecksumAndTheLineEnding) {
  send(kRmc);
  // Neither "*71" nor CR LF may be taken for part of a field. The line has no time, so that of the
  // RMC stays. The line after it has no checksum at all and is accepted too.
  ASSERT_EQ(feed(*processor, "$GPGLL,4916.45,N,12311.12,W*71\r\n"), S_OK);
  EXPECT_TRUE(isAt(snapshot(), -123 - 11.12 / 60, 49 + 16.45 / 60));
  EXPECT_EQ(timeOf(snapshot()), "2094-03-23 12:35:19");
  ASSERT_EQ(feed(*processor, '$' + std::string(kGga) + "\r\n"), S_OK);
  EXPECT_TRUE(isAt(snapshot(), 11 + 31.0 / 60, 48.1173));
}

TEST_F(NMEAProcessorTest, InvalidLinesLeaveThePositionAlone) {
  send(kGga);
  // The first four lines are ignored with S_OK: two are too short, one has 72 where the checksum
  // is 71, and one has an unknown type. The others fail on a checksum or field that is unreadable
  // or out of range, such as 18011.12, which is over 180 degrees, or 4976.45 with its 76 minutes.
  const std::pair<const char*, HRESULT> lines[] = {
      {"$G", S_OK},
      {"$GP", S_OK},
      {"$GPGLL,4916.45,N,12311.12,W*72", S_OK},
      {"$GPXYZ,4916.45,N,12311.12,W", S_OK},
      {"$GPGLL,4916.45,N,12311.12,W*", E_FAIL},
      {"$GPGLL,4916.45,N,12311.12,W*ZZ", E_FAIL},
      {"$GPGLL,4916.45,N,abc11.12,W", E_FAIL},
      {"$GPGLL,4916.45,N,inf11.12,W", E_FAIL},
      {"$GPGLL,4916.45,N,18011.12,W", E_FAIL},
      {"$GPGLL,9016.45,N,12311.12,W", E_FAIL},
      {"$GPGLL,4976.45,N,12311.12,W", E_FAIL},
      {"$GPGLL,-4916.45,N,12311.12,W", E_FAIL},
      {"$GPGGA,nan,4916.45,N,12311.12,W", E_FAIL},
      {"$GPGGA,1e999,4916.45,N,12311.12,W", E_FAIL},
      {"$GPGSA,A,99999999999", E_FAIL},
  };
  for (const auto& [line, result] : lines) {
    EXPECT_EQ(feed(*processor, line), result) << line;
    EXPECT_TRUE(isAt(snapshot(), 11 + 31.0 / 60, 48.1173)) << line;
  }
  EXPECT_EQ(feed(*processor, {nullptr, 5}), E_POINTER);
}

TEST_F(NMEAProcessorTest, TimeRecoversAfterAnInvalidTimeOrDate) {
  // Second 60, 30 February, 1e30 and -1 are readable numbers but no valid time or date. The
  // sentence is still accepted with S_OK, and the time goes missing. recoversFix then checks that
  // the bad value does not linger, and leaves a known date for the next round.
  for (const char* body : {"GPRMC,235960,A,,,,,,,311216", "GPRMC,120000,A,,,,,,,300224", "GPGST,1e30", "GPGST,-1"}) {
    send(body);
    EXPECT_EQ(timeOf(snapshot()), "none") << body;
    EXPECT_TRUE(recoversFix(*processor)) << body;
  }
}

// Most receivers send a GGA sentence, which has no date, before the RMC sentence.
TEST_F(NMEAProcessorTest, ANewDayBeginsAtMidnight) {
  // The rows build on each other. Going from 23:59:59 to 00:00:00 moves to the next day, and the
  // late 23:59:59 after midnight moves back again. The twelve hours from 00:00:00 to 12:00:00 stay
  // within the day.
  const std::pair<const char*, const char*> steps[] = {
      {"GPGGA,235959", "1899-12-30 23:59:59"},
      {"GPGGA,000000", "1899-12-30 00:00:00"},  // the date is not known yet
      {"GPRMC,235959,A,,,,,,,281226", "2026-12-28 23:59:59"},
      {"GPGGA,000000", "2026-12-29 00:00:00"},
      {"GPGSA,A,3", "2026-12-29 00:00:00"},
      {"GPGLL,,,,,235959", "2026-12-28 23:59:59"},  // late
      {"GPGST,000000", "2026-12-29 00:00:00"},
      {"GPRMC,000000,A,,,,,,,291226", "2026-12-29 00:00:00"},
      {"GPGGA,120000", "2026-12-29 12:00:00"},
      {"GPGGA,235959", "2026-12-29 23:59:59"},
      {"GPRMC,000000,V", "2026-12-30 00:00:00"},  // without a date
      {"GPRMC,235959,A,,,,,,,311226", "2026-12-31 23:59:59"},
      {"GPGGA,000001", "2027-01-01 00:00:01"},
      {"GPRMC,000001,A,,,,,,,010126", "2026-01-01 00:00:01"},  // a date counts in any case
  };
  for (const auto& [body, time] : steps) {
    send(body);
    EXPECT_EQ(timeOf(snapshot()), time) << body;
    // Writing a snapshot and reading it into a new object must keep the time. The step without a
    // date is read back as well, but its time is not compared.
    const auto copy = create<INMEASnapshotNative>(CLSID_NMEASnapshot);
    std::istringstream form(formOf(snapshot().get()));
    EXPECT_EQ(copy->Read(&form), S_OK);
    if (std::string_view(body) != "GPRMC,000000,V") {
      EXPECT_EQ(timeOf(query<INMEASnapshot>(copy)), time) << body;
    }
  }
}

TEST_F(NMEAProcessorTest, ValidSentencesAreReadAfterDamagedOnes) {
  std::mt19937 random(20);
  constexpr std::string_view kBytes = "$*,,,..-+0123456789eEnaifNSW \r\n\xFF";
  for (int round = 0; round < 3000; ++round) {
    std::string body(kSampleBodies[random() % std::size(kSampleBodies)]);
    for (int edits = 1 + random() % 4; edits--;)
      body.replace(random() % (body.size() + 1), random() % 4, random() % 4, kBytes[random() % kBytes.size()]);
    const std::string line = sentence(body);
    // Odd rounds send the whole line, whose checksum is made for the damaged body, so the damage
    // can reach the fields. Even rounds cut the line anywhere, even to nothing.
    static_cast<void>(feed(*processor, round % 2 ? line : line.substr(0, random() % line.size())));
    ASSERT_TRUE(recoversFix(*processor)) << line;
  }
}

TEST_F(NMEAProcessorTest, AccuracyComesFromErrorsIfReportedAndOtherwiseFromDilutions) {
  // In centimetres. One unit of dilution counts 4.7 m: 0.9 gives 4.23 m and 2 gives 9.40 m. Errors
  // combine by Pythagoras, so 3 and 4 give 5 m, which later dilutions do not replace. A GST that
  // lacks one of the two has no horizontal value, and the next GGA brings back the 4.23 m and
  // drops the vertical 7 m.
  const std::tuple<std::string_view, long, long> steps[] = {
      {kGga, 423, -100},
      {"GPGGA,123519,,,,,5,08,2", 940, -100},
      {"GPGGA,123519,,,,,6,08,2", -100, -100},
      {"GPGSA,A,1,,,,,,,,,,,,,3,1,2", -100, -100},
      {"GPGSA,A,3,,,,,,,,,,,,,3,1,2", 470, 940},
      {"GPGSA,A,2,,,,,,,,,,,,,3,1,", -100, -100},
      {"GPGST,123519,,,,,3,4,6", 500, 600},
      {kGga, 500, 600},
      {"GPGSA,A,3,,,,,,,,,,,,,3,1,2", 500, 600},
      {"GPGST,123519,,,,,3,,7", -100, 700},
      {kGga, 423, -100},
  };
  for (const auto& [body, horizontal, vertical] : steps) {
    send(body);
    EXPECT_EQ(accuracy(), std::pair(horizontal, vertical)) << body;
  }
  // A GSA with mode 3 sets the quality to 1, even after the 2 of a GGA.
  send("GPGGA,123519,,,,,2");
  send("GPGSA,A,3");
  EXPECT_EQ(value(&INMEASnapshot::get_FixQuality), 1);
}

TEST_F(NMEAProcessorTest, NoticesALostFixWithoutGgaSentences) {
  for (const bool hasFix : {false, true, false, true}) {
    send(kRmc);
    // The dilutions of 99.9 come without a fix and must not turn into an accuracy. With a fix, 0.9
    // and 1.2 times 4.7 m give 4.23 and 5.64 m.
    send(hasFix ? "GPGSA,A,3,01,02,03,,,,,,,,,,1.5,0.9,1.2" : "GPGSA,A,1,,,,,,,,,,,,,99.9,99.9,99.9");
    EXPECT_EQ(value(&INMEASnapshot::get_FixQuality), hasFix);
    EXPECT_EQ(accuracy(), hasFix ? std::pair(423L, 564L) : std::pair(-100L, -100L));
  }
  send(kGga);
  send("GLGSA,A,1,,,,,,,,,,,,,,,");
  EXPECT_EQ(value(&INMEASnapshot::get_FixQuality), 1) << "the fix uses the satellites of another system";
}

// A receiver sends a GSA sentence for each system. Of an unused one, it has no fix and no dilutions.
TEST_F(NMEAProcessorTest, AFixIsLostOnlyIfNoSystemHasOne) {
  struct System {
    std::string talker, number;  // the number is the last field
  };
  const std::pair<System, System> receivers[] = {
      {{"GP", ""}, {"GL", ""}}, {{"GN", ""}, {"GN", ""}}, {{"GN", ",1"}, {"GN", ",2"}}};
  const auto sendGsa = [&](const System& system, bool hasFix) {
    send(system.talker + (hasFix ? "GSA,A,3,01,02,03,,,,,,,,,,1.5,0.9,1.2" : "GSA,A,1,,,,,,,,,,,,,,,") + system.number);
    // True if the snapshot shows the fix as a whole, with the dilutions of the system that has it
    // and not the empty ones of the other.
    return value(&INMEASnapshot::get_FixQuality) == 1 && accuracy() == std::pair(423L, 564L) &&
           value(&INMEASnapshot::get_HDOP) == 0.9;
  };
  for (const auto& receiver : receivers) {
    for (const auto& [hasFirst, hasSecond] : {std::pair(true, false), {false, false}, {false, true}})
      for (int second = 0; second < 3; ++second) {
        send(kRmc);
        // The result is not checked here, since the second system's sentence is still to come in
        // this round.
        sendGsa(receiver.first, hasFirst);
        EXPECT_EQ(sendGsa(receiver.second, hasSecond), hasFirst || hasSecond) << receiver.first.talker << second;
      }
    EXPECT_TRUE(sendGsa(receiver.first, false)) << "the other system's sentence follows";
  }
  // The three sentences of a round cannot be told apart by talker or number, so a fix in the first
  // has to survive the two without one. It is lost after a round in which none has it.
  for (const bool hasFix : {true, true, false}) {
    sendGsa({"GN", ""}, hasFix);
    sendGsa({"GN", ""}, false);
    EXPECT_EQ(sendGsa({"GN", ""}, false), hasFix) << "one of three systems is used";
  }
}

TEST_F(NMEAProcessorTest, NoticesALostFixOfAReceiverThatReportsErrors) {
  for (const bool hasFix : {true, false, true}) {
    send(hasFix ? "GPGSA,A,3,01,02,03,,,,,,,,,,1.5,0.9,1.2" : "GPGSA,A,1,,,,,,,,,,,,,,,");
    send("GPGST,123519,,,,,3,4,6");
    EXPECT_EQ(value(&INMEASnapshot::get_FixQuality), hasFix);
    // The errors of the GST count without a fix as well, so here the quality alone tells that it
    // is lost.
    EXPECT_EQ(accuracy(), std::pair(500L, 600L));
  }
}

TEST_F(NMEAProcessorTest, AppliesTheThresholdAndTheAntennaHeight) {
  VARIANT_BOOL within = 1, has = 1;
  // With no accuracy yet, the getter returns S_OK together with VARIANT_FALSE. valueOf would throw
  // on that pair, so the call is made directly.
  EXPECT_EQ(snapshot()->get_IsWithinAccuracyThreshold(&within, &has), S_OK);
  EXPECT_EQ(has, VARIANT_FALSE);
  // Errors of 6 and 8 m make 10 m, which passes at first and then fails the threshold of 9.9 m
  // without a new sentence in between.
  send("GPGST,123519,,,,,6,8");
  EXPECT_EQ(value(&INMEASnapshot::get_IsWithinAccuracyThreshold), VARIANT_TRUE);
  ASSERT_EQ(provider->put_AccuracyThreshold(9.9), S_OK);
  EXPECT_EQ(value(&INMEASnapshot::get_IsWithinAccuracyThreshold), VARIANT_FALSE);

  send(kGga);
  const std::string form = formOf(snapshot().get());
  ASSERT_EQ(provider->put_AntennaHeight(2), S_OK);
  // Z is the altitude less the antenna height, 545.4 - 2. The written form must not depend on that
  // height.
  EXPECT_EQ(value(&INMEASnapshot::get_Z), 543.4);
  EXPECT_EQ(formOf(snapshot().get()), form);
}

TEST_F(NMEAProcessorTest, KeepsOnlyCompleteSatellitesInTheOrderOfTheirNumbers) {
  // Satellite 32 lacks elevation and azimuth and 9 lacks its SNR, so 7 is the one kept. The
  // average stays missing until the second message of the two completes the group.
  send("GPGSV,2,1,05,32,,,45,07,40,083,46,09,11,200,");
  EXPECT_FALSE(value(&INMEASnapshot::get_AverageSNR));
  send("GPGSV,2,2,05,03,10,020,31,B");
  // The line has no checksum or line ending, so its last field may be cut short, and satellite 5
  // must not be added. The average stays (31 + 46) / 2 = 38.5.
  ASSERT_EQ(feed(*processor, "$GPGSV,1,1,01,05,10,020,3"), S_OK);
  EXPECT_EQ(satellites(), (std::vector{3, 7}));
  EXPECT_EQ(value(&INMEASnapshot::get_AverageSNR), 38.5);

  int32_t prn = 0, snr = 0;
  double elevation = 0, azimuth = 0;
  ASSERT_EQ(snapshot()->GetSatellite(1, &prn, &elevation, &azimuth, &snr, nullptr), S_OK);
  EXPECT_EQ(std::tuple(prn, elevation, azimuth, snr), std::tuple(7, 40.0, 83.0, 46));
  EXPECT_EQ(snapshot()->GetSatellite(2, &prn, nullptr, nullptr, nullptr, nullptr), E_POINTER);
}

TEST_F(NMEAProcessorTest, SatellitesOfDifferentSystemsMayShareANumber) {
  for (const char* snr : {"20", "30"}) {
    send("GPGSV,1,1,02,05,10,020,40,07,10,020,40");
    // The second round replaces the SNR of the GA satellite 5 and leaves the GP one alone. The
    // average is then (40 + 30 + 40 + 30) / 4 = 35.
    send(std::string("GAGSV,1,1,02,05,50,120,") + snr + ",36,10,020,30,7");
  }
  EXPECT_EQ(satellites(), (std::vector{5, 5, 7, 36}));
  EXPECT_EQ(value(&INMEASnapshot::get_AverageSNR), 35);
}

TEST_F(NMEAProcessorTest, DropsSatellitesThatWereNotSeenForTwoMinutes) {
  send("GPGSV,1,1,02,01,10,020,30,02,10,020,30");
  advanceClock(1s);
  send("GPGSV,1,1,01,02,10,020,30");
  // Satellite 1 is now 120.999 s old and still listed, so old entries are not removed with each
  // sentence. One millisecond later it goes, while 2 stays at exactly 120 s.
  advanceClock(119s + 999ms);
  send("GPGSV,1,1,00");
  EXPECT_EQ(satellites(), (std::vector{1, 2}));
  advanceClock(1ms);
  send("GPGSV,1,1,00");
  EXPECT_EQ(satellites(), (std::vector{2}));

  advanceClock(200s);
  ASSERT_EQ(provider->Stop(), S_OK);  // postpones the next purge
  send("GPGSV,1,1,00");
  EXPECT_EQ(satellites(), (std::vector{2}));
}

TEST_F(NMEAProcessorTest, AFullSatelliteTableDropsItsOldestEntry) {
  // The pause gives each entry its own age, and the whole second is far below the two-minute
  // limit. The last 256 numbers sent are 256 down to 1.
  for (int prn = 1000; prn > 0; --prn) {
    advanceClock(1ms);
    send("GPGSV,1,1,01," + std::to_string(prn) + ",10,020,30");
  }
  EXPECT_EQ(satellites().size(), 256u);
  EXPECT_EQ(satellites().back(), 256);
}

TEST_F(NMEAProcessorTest, NotifiesAtMostOnceASecond) {
  const auto listener = newListener([](auto&, auto&) { throw 1; });
  ASSERT_EQ(provider->put_Listener(listener.get()), S_OK);
  // Each row has a pause, a line and the total so far. A report is due at 1000 ms and not at 999.
  // The first message of two and a sentence that fails do not trigger it; it waits for the end of
  // the group. A line with a wrong checksum does trigger one, though its values are ignored.
  const std::tuple<SteadyTime, std::string, int> steps[] = {
      {999ms, sentence(kGga), 0},        {1ms, sentence(kGga), 1},     {999ms, sentence(kGga), 1},
      {5s, sentence("GPGSV,2,1,00"), 1}, {0s, sentence("GPGGA,x"), 1}, {0s, "\r\n", 1},
      {0s, sentence("GPGSV,2,2,00"), 2}, {0s, sentence(kGga), 2},      {1s, "$GPGGA,wrong checksum*00", 3},
  };
  for (const auto& [pause, line, snapshots] : steps) {
    advanceClock(pause);
    static_cast<void>(feed(*processor, line));
    EXPECT_EQ(listener->count("snapshot"), snapshots) << line;
  }
  ASSERT_EQ(provider->ClearListener(), S_OK);
  advanceClock(1s);
  send(kGga);
  EXPECT_EQ(listener->count("snapshot"), 3);
}

TEST_F(NMEAProcessorTest, ReportsEveryFixOfAReceiverThatIsNotQuitePunctual) {
  const auto listener = newListener();
  ASSERT_EQ(provider->put_Listener(listener.get()), S_OK);
  advanceClock(1s);
  send(kGga);
  int sent = 1;
  std::chrono::milliseconds lateness = 0ms;
  for (const std::chrono::milliseconds next : {110ms, 60ms, 120ms, 0ms, 90ms, 10ms, 100ms, 0ms}) {
    // Fixes are due at each full second and come late by the listed times. After one that is 120
    // ms late, a punctual one follows in 880 ms and must still be reported, so the second cannot
    // simply be counted from the last report.
    advanceClock(1s + next - std::exchange(lateness, next));
    send(kGga);
    EXPECT_EQ(listener->count("snapshot"), ++sent);
  }
}

TEST_F(NMEAProcessorTest, LinesWithoutASentenceDoNotReportOldValues) {
  const auto listener = newListener();
  ASSERT_EQ(provider->put_Listener(listener.get()), S_OK);
  advanceClock(1s);
  for (const char* line : {"\xB5\x62\x01\n", "4807.038,N*47\r\n", "\xB5$GP\x02\x10\n"})
    EXPECT_EQ(feed(*processor, line), S_OK) << line;
  // Of the three "$" signs here, the last begins the whole sentence. The broken start before it
  // must neither hide it nor cause a report of its own.
  EXPECT_EQ(feed(*processor, "\xB5$\n$GPGGA,12" + sentence(kGga)), S_OK);
  ASSERT_EQ(listener->count("snapshot"), 1);
  EXPECT_TRUE(isAt(listener->snapshots()[0], 11 + 31.0 / 60, 48.1173));
}

// A receiver that mixes sentences with binary messages and broken sentences, read in pieces of any size.
TEST_F(NMEAProcessorTest, FindsEverySentenceBetweenBinaryMessages) {
  Terminal& terminal = plugIn(1);
  ASSERT_EQ(query<INMEAProcessorSetup>(processor)->Setup(BString(u"COM://1")), S_OK);
  ASSERT_EQ(provider->Start(), S_OK);
  std::mt19937 random(36);
  // The altitude differs in each round, so waiting for it shows that this round's sentence got
  // through and not an earlier one.
  for (int altitude = 1; altitude <= 300; ++altitude) {
    std::string bytes;
    for (size_t count = random() % 2 ? random() % 3000 : random() % 30; bytes.size() < count;)
      bytes += static_cast<char>(random());
    // Adds at most 59 of the 70 bytes, so the RMC is cut off and the GGA follows without a line
    // feed between them.
    if (random() % 3 == 0) bytes += sentence(kRmc).substr(0, random() % 60);
    bytes += sentence("GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9," + std::to_string(altitude) + ",M,46.9,M,,");
    for (size_t at = 0, length = 0; at < bytes.size(); at += length) {
      length = 1 + random() % 2000;
      terminal.send(std::string_view(bytes).substr(at, length));
      if (random() % 4 == 0) std::this_thread::sleep_for(100us);
    }
    ASSERT_TRUE(eventually([&] { return value(&INMEASnapshot::get_Altitude) == altitude; })) << altitude;
  }
}

TEST_F(NMEAProcessorTest, SetupClosesThePreviousPort) {
  Terminal& terminal = plugIn(1);
  const auto setup = query<INMEAProcessorSetup>(processor);
  ASSERT_EQ(setup->Setup(BString(u"COM://1?")), S_OK);
  EXPECT_FALSE(terminal.isRaw());
  ASSERT_EQ(provider->Start(), S_OK);
  EXPECT_TRUE(terminal.isRaw());
  // A refused Setup still gives up the old port. Start then succeeds without opening that port,
  // and the status stays at stopped.
  EXPECT_EQ(setup->Setup(BString(u"COM://")), E_INVALIDARG);
  EXPECT_EQ(provider->Start(), S_OK);
  EXPECT_FALSE(terminal.isRaw());
  EXPECT_EQ(ask(*provider, &ILocationProvider::get_Status), vornConnectionStopped);
}

}  // namespace
}  // namespace vorn::gps
