/*
 * Tests how ports with a receiver are found and how connection strings are built for them.
 * Terminals plugged in under port numbers play the receivers, and background threads feed them
 * until those threads are stopped. The search has to tell from the arriving bytes which ports
 * carry sentences, and string building falls back on a detected port if the given number is
 * invalid. The last test searches beside an open service, which must keep its port and settings.
 */
#include "location/fixture.h"

namespace vorn::gps {
namespace {

class NMEAPortHelperTest : public LocationTest {
 protected:
  const Ref<INMEAPortHelper> helper = create<INMEAPortHelper>(CLSID_NMEAPortHelper);
};

TEST_F(NMEAPortHelperTest, BuildsConnectionStringsFromTheGivenSettings) {
  const auto built = [&](int32_t port, uint32_t baudRate, BString parity, uint8_t data, uint8_t stop, BString flow) {
    BString text;
    EXPECT_EQ(helper->BuildConnectionString(port, baudRate, parity, data, stop, flow, text.out()), S_OK);
    return toUtf8(text.view());
  };
  EXPECT_EQ(built(3, 4800, u"none", 8, 1, u""), "COM://3?baud_rate=4800&parity=none&data_bits=8&stop_bits=1");
  // An empty string, 0xFF or 0xFFFFFFFF leaves a setting out, while the "?" stays. 0xFE is no such
  // marker and appears as the signed byte -2.
  EXPECT_EQ(built(255, 9600, {}, 0xFF, 0xFF, {}), "COM://255?baud_rate=9600");
  EXPECT_EQ(built(1, 0xFFFFFFFF, {}, 0xFF, 0xFF, {}), "COM://1?");
  EXPECT_EQ(built(1, 0xFFFFFFFF, {}, 0xFE, 0xFF, u"hardware"), "COM://1?data_bits=-2&flow_control=hardware");
}

TEST_F(NMEAPortHelperTest, FindsThePortsWhoseFirstWholeLineIsASentence) {
  const std::string kShipMessage = "!AIVDM,1,1,,B,13aGhtw0R<OJf=6LgQ?Ad1FF05`L,0*3B\r\n";
  Terminal& silent = plugIn(2);
  // Noise after a sentence (255) or a ship message before it (5) does not rule a port out. Noise
  // (3, 6) or a "$" line without a checksum (4) ahead of the sentence does.
  const std::jthread receivers[] = {
      keepSending(plugIn(255), sentence(kGga) + "noise\r\n"),
      keepSending(plugIn(1), sentence(kGga)),
      keepSending(plugIn(3), "7.038,N*47\r\nnoise\r\n" + sentence(kGga)),
      keepSending(plugIn(4), "$GPGGA,123519\n" + sentence(kGga)),
      keepSending(plugIn(5), kShipMessage + sentence(kGga)),
      keepSending(plugIn(6), kShipMessage + "noise\r\n" + sentence(kGga)),
  };
  EXPECT_EQ(findAtLeast(3), (std::vector{1, 5, 255}));
  EXPECT_FALSE(silent.isRaw());
}

// Each port is opened at another byte of the line, and the bytes arrive one by one. The binary messages before the
// sentence contain line feeds.
TEST_F(NMEAPortHelperTest, FindsAReceiverAtAnyPlaceOfItsLine) {
  const std::string line = "\xB5\x62\x01\n$\x02\n\x03" + sentence(kGga);
  std::vector<Terminal*> terminals;
  while (terminals.size() < line.size()) terminals.push_back(&plugIn(static_cast<int>(terminals.size()) + 1));
  const std::jthread receivers([&](const std::stop_token& stop) {
    // Port i + 1 is offered byte (sent + i) modulo the line length of 75, so at one moment the 75
    // ports stand at 75 different places.
    for (size_t sent = 0; !stop.stop_requested(); ++sent, std::this_thread::sleep_for(200us))
      for (size_t i = 0; i < line.size(); ++i)
        if (terminals[i]->isRaw()) terminals[i]->offer(line.substr((sent + i) % line.size(), 1));
  });
  EXPECT_EQ(findAtLeast(line.size()).size(), line.size());
}

TEST_F(NMEAPortHelperTest, UsesADetectedPortInPlaceOfAnInvalidOne) {
  BString text = u"untouched";
  // out borrows the string that text owns. Finding the same pointer afterwards shows that S_FALSE
  // leaves the output untouched.
  BSTR out = text;
  EXPECT_EQ(helper->BuildConnectionString(0, 4800, nullptr, kDefaultBits, kDefaultBits, nullptr, &out), S_FALSE);
  EXPECT_EQ(out, BSTR{text});
  EXPECT_TRUE(findPorts(0ms).empty());

  // Port 12 is plugged in first, yet the lower 9 must be chosen.
  const std::jthread receivers[] = {keepSending(plugIn(12), sentence(kGga)), keepSending(plugIn(9), sentence(kGga))};
  EXPECT_TRUE(eventually([&] {
    return helper->BuildConnectionString(256, 4800, nullptr, kDefaultBits, kDefaultBits, nullptr, text.out()) == S_OK &&
           text.view() == u"COM://9?baud_rate=4800";
  }));
}

TEST_F(NMEAPortHelperTest, SearchingDoesNotDisturbAnOpenService) {
  speedUpClock();
  Terminal& used = plugIn(7);
  const std::jthread other = keepSending(plugIn(8), sentence(kGga));
  const auto service = create<ILocationService>(CLSID_LocationService);
  const auto listener = newListener();
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(service->Open(BString(u"COM://7?baud_rate=9600"), nullptr), S_OK);

  int sent = 0;
  std::jthread receiver([&](const std::stop_token& stop) {
    do {
      used.send(sentence(kGga));
      ++sent;
      const termios settings = used.settings();
      // The search below runs at 38400 baud, so it would show here if it touched this port.
      EXPECT_EQ(cfgetispeed(&settings), speed_t{B9600});
      std::this_thread::sleep_for(1ms);
    } while (!stop.stop_requested());
  });
  EXPECT_EQ(findAtLeast(1, 38400), std::vector{8});
  // Assigning an empty thread stops and joins the sender, so the plain counter can then be read
  // without a race.
  receiver = {};
  EXPECT_TRUE(listener->receives("snapshot", sent));
  EXPECT_TRUE(used.isRaw());
  EXPECT_EQ(listener->count("connected"), 1);
}

}  // namespace
}  // namespace vorn::gps
