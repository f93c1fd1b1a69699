// The serial connection, on pseudo-terminals.
#include <sys/ioctl.h>

#include "framework/serial/port_settings.h"
#include "location/fixture.h"

namespace vorn::gps {
namespace {

// Runs serial connections against pseudo-terminals and checks what the client hears, which
// terminal settings are applied and put back, and which strings and ports are refused.
// RecordingClient turns each callback into a string behind a mutex, and the test waits in calls()
// until enough have come. The fixture plugs in port 7, and start() creates a connection, gives it
// the client and starts it, in that order, so that the client cannot miss the first call.
class RecordingClient final : public Implements<RecordingClient, IStreamingConnectionClient> {
 public:
  static constexpr ClassInfo about{.name = u"RecordingClient"};

  HRESULT OnData(IStreamingData* data) noexcept override {
    const char* bytes = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(data->GetBytes(&bytes, &count), S_OK);
    return record({bytes, count});
  }
  HRESULT OnConnected() noexcept override { return record("connected"); }
  HRESULT OnConnectionEvent(intptr_t) noexcept override { return record("event"); }
  HRESULT OnConnectionStatus(vornConnectionStatus status) noexcept override {
    return record("status " + std::to_string(status));
  }

  // Waits for at least `count` calls, and returns all.
  std::vector<std::string> calls(size_t count) {
    // Replaced at each poll, so it also holds the calls so far if the wait times out. The count is
    // from the beginning: calls(5) after calls(2) waits for three more.
    std::vector<std::string> seen;
    EXPECT_TRUE(eventually([&] {
      const std::lock_guard lock(mutex_);
      seen = calls_;
      return seen.size() >= count;
    }));
    return seen;
  }

 private:
  HRESULT record(std::string call) {
    const std::lock_guard lock(mutex_);
    calls_.push_back(std::move(call));
    return S_OK;
  }

  std::mutex mutex_;
  std::vector<std::string> calls_;
};

class SerialConnectionTest : public LocationTest {
 protected:
  static HRESULT connect(const char16_t* text, Ref<IStreamingConnection>& result) {
    const auto settings = create<IStreamingConnectionSettings>(CLSID_StreamingConnectionSettings);
    RETURN_IF_FAILED(settings->put_ConnectionString(BString(text)));
    return create<IStreamingConnectionFactory>(CLSID_StreamingConnectionFactory)
        ->CreateConnection(settings.get(), result.out());
  }
  HRESULT start(const char16_t* text) {
    RETURN_IF_FAILED(connect(text, connection));
    RETURN_IF_FAILED(connection->put_Client(client.get()));
    return connection->Start();
  }

  // Refers into the fixture's map, so it must not be used after unplug(7).
  Terminal& terminal = plugIn(7);
  const Ref<RecordingClient> client = make<RecordingClient, RecordingClient>();
  Ref<IStreamingConnection> connection;
};

TEST_F(SerialConnectionTest, DeliversWholeLinesUnchangedAndEndsItsThreadAfterAHangUp) {
  // Sent before the start and absent from the calls expected below: input that was already waiting
  // is dropped.
  terminal.send("stale\r\n");
  ASSERT_EQ(start(u"COM://7"), S_OK);
  EXPECT_EQ(countReaderThreads(), 1);
  terminal.send("one\r\ntw");
  client->calls(2);
  // Completes the "tw" sent before. The line of 10000 characters arrives as an empty string, and
  // the last piece, without a line end, is not delivered at all.
  terminal.send("o\x03\xFF\n" + std::string(10000, 'x') + "\r\nthree\r\nunfinished");
  client->calls(5);
  unplug(7);
  EXPECT_EQ(client->calls(6),
            (std::vector<std::string>{"connected", "one\r\n", "two\x03\xFF\n", "", "three\r\n", "status 5"}));
  EXPECT_EQ(ask(*connection, &IStreamingConnection::get_Status), vornConnectionLost);
  EXPECT_TRUE(eventually([] { return countReaderThreads() == 0; }));
}

TEST_F(SerialConnectionTest, AppliesItsSettingsAndRestoresThePreviousOnes) {
  const termios before = terminal.settings();
  ASSERT_EQ(start(u"COM://7?baud_rate=9600&parity=Even&data_bits=7&stop_bits=2"), S_OK);
  const termios during = terminal.settings();
  EXPECT_EQ(cfgetispeed(&during), speed_t{B9600});
  EXPECT_TRUE(during.c_cflag & CSTOPB);
  ASSERT_EQ(connection->Stop(), S_OK);
  const termios after = terminal.settings();
  EXPECT_EQ(std::tie(after.c_cflag, after.c_iflag, after.c_oflag, after.c_lflag),
            std::tie(before.c_cflag, before.c_iflag, before.c_oflag, before.c_lflag));
}

// A pseudo-terminal drops parity and data bits, so this checks what the driver would be given.
TEST(SerialSettingsTest, SelectTheTerminalFlags) {
  const std::tuple<const char16_t*, tcflag_t, tcflag_t> cases[] = {
      {u"COM://1?", CS8, 0},
      {u"COM://1?parity=even&data_bits=7", CS7 | PARENB, INPCK},
      {u"COM://1?data_bits=5&parity=odd&flow_control=hardware", CS5 | PARENB | PARODD | CRTSCTS, INPCK},
      {u"COM://1?parity=none&stop_bits=1&flow_control=software", CS8, IXON | IXOFF},
  };
  // Starts from flags that the cases must clear. The first case names no parameter and still
  // expects CS8 without parity, so none of these may remain unless the text asks for it.
  termios previous{};
  previous.c_cflag = CS6 | PARENB | PARODD | CMSPAR | CSTOPB | CRTSCTS;
  previous.c_iflag = ICRNL | IXON | ISTRIP;
  for (const auto& [text, control, input] : cases) {
    const termios applied = serial::PortSettings::parse(text).appliedTo(previous);
    // No case gives a baud rate, so each expects B4800.
    EXPECT_EQ(applied.c_cflag, control | CREAD | CLOCAL | B4800) << toUtf8(text);
    EXPECT_EQ(applied.c_iflag, input) << toUtf8(text);
  }
}

TEST_F(SerialConnectionTest, RefusesInvalidConnectionStrings) {
  // Port 7 is plugged in, so strings that begin with it are refused for their text and not for a
  // missing port.
  for (const char16_t* text :
       {u"", u"7", u"COM://", u"COM://0", u"COM://256", u"COM://7x", u"COM:///dev/null", u"COM://7/../8",
        u"COM://7?device=/dev/null", u"COM://7?parity=none&parity=odd", u"COM://7?parity=", u"COM://7?baud_rate=0",
        u"COM://7?data_bits=9", u"COM://7?stop_bits"})
    EXPECT_EQ(connect(text, connection), E_INVALIDARG) << toUtf8(text);
}

TEST_F(SerialConnectionTest, DoesNotStartOnAPortThatIsMissingOrInUse) {
  EXPECT_EQ(start(u"COM://1"), STG_E_FILENOTFOUND);

  const int other = open(terminal.path.c_str(), O_RDONLY | O_NOCTTY);
  ASSERT_EQ(ioctl(other, TIOCEXCL), 0);
  EXPECT_EQ(start(u"COM://7"), E_ACCESSDENIED);
  // Exclusive mode belongs to the terminal and not to the descriptor, so it is lifted before
  // closing, for the start that follows.
  ioctl(other, TIOCNXCL);
  close(other);

  ASSERT_EQ(start(u"COM://7"), S_OK);
  // Keeps the first connection alive and its port open while start() puts a new one into the
  // member.
  const auto first = connection;
  EXPECT_EQ(start(u"COM://7"), E_ACCESSDENIED);
  EXPECT_EQ(ask(*connection, &IStreamingConnection::get_Status), vornConnectionStopped);
}

TEST_F(SerialConnectionTest, PortsHaveDefaultDevices) {
  // The fixture has published a port map, which must go before the defaults apply.
  check(changeRegistry([](Registry& registry) {
    return registry.remove(u"HKEY_CURRENT_USER\\Software\\VORN\\Serial") ? S_OK : E_FAIL;
  }));
  // These are edges between the kinds of device: 64 is the last ttyS, 65 the first ttyUSB and 129
  // the first ttyACM.
  for (const auto& [port, device] :
       {std::pair{1, "/dev/ttyS0"}, {64, "/dev/ttyS63"}, {65, "/dev/ttyUSB0"}, {129, "/dev/ttyACM0"}})
    EXPECT_EQ(serial::deviceOfPort(port), device);
}

}  // namespace
}  // namespace vorn::gps
