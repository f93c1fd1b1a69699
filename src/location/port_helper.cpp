// Finds the serial ports on which a receiver is sending, and builds connection strings.
#include <algorithm>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/location.h>

#include "framework/text/utf8.h"
#include "location/client_connection.h"
#include "location/sentence_fields.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr int32_t kFirstPort = 1, kLastPort = 255;

std::u16string decimalText(int64_t number) { return toUtf16(std::to_string(number)); }

// Returns the part of a connection string that follows the port. The connection validates the values.
std::u16string formatSerialOptions(uint32_t baudRate, BSTR parity, uint8_t dataBits, uint8_t stopBits,
                                   BSTR flowControl) {
  std::u16string options = u"?";
  const auto add = [&](std::u16string_view key, std::u16string_view value) {
    if (options.size() > 1) options += u'&';
    options.append(key).append(u"=").append(value);
  };
  if (baudRate != kDefaultBaudRate) add(u"baud_rate", decimalText(baudRate));
  if (!view(parity).empty()) add(u"parity", view(parity));
  if (dataBits != kDefaultBits) add(u"data_bits", decimalText(static_cast<int8_t>(dataBits)));
  if (stopBits != kDefaultBits) add(u"stop_bits", decimalText(static_cast<int8_t>(stopBits)));
  if (!view(flowControl).empty()) add(u"flow_control", view(flowControl));
  return options;
}

std::u16string connectionStringOf(int32_t port, const std::u16string& options) {
  return u"COM://" + decimalText(port) + options;
}

// Listens on one port, and evaluates the first line that arrives whole. Messages of ships' transponders, which begin
// with "!", do not count: receivers send them between the sentences.
class NMEAPortDetector final : public Implements<NMEAPortDetector, IStreamingConnectionClient> {
 public:
  static constexpr ClassInfo about{.name = u"NMEAPortDetector"};
  void FinalRelease() noexcept override { nmea::disconnect(connection_); }

  // A port that cannot be opened is not an error: it delivers no line.
  void start(const std::u16string& connectionString) {
    const HRESULT result = guard([&] {
      connection_ = nmea::connectionFor(BString(connectionString), *this);
      return connection_->Start();
    });
    if (result == E_OUTOFMEMORY) throw Failure(result);
  }
  // Returns whether that line was a sentence.
  bool finish() noexcept {
    nmea::disconnect(connection_);
    return startsWithSentence_.value_or(false);
  }

  HRESULT OnData(IStreamingData* data) noexcept override {
    return guard([&] {
      const std::string_view line = nmea::bytesOf(data), sentence = nmea::sentenceIn(line);
      const bool isSentence = sentence.ends_with("\r\n");
      // Binary messages may contain line feeds, so after one of them only a sentence is certain to be a line.
      sendsBinary_ |= line.empty() || !nmea::isText(line);
      // The port was opened while the receiver was sending, so the first line may lack its beginning.
      const bool isWhole = std::exchange(hasReceivedLine_, true) || !sentence.empty();
      const bool isShipMessage = line.starts_with('!');
      if ((isSentence || (isWhole && !sendsBinary_ && !isShipMessage)) && !startsWithSentence_.has_value())
        startsWithSentence_ = isSentence;
    });
  }
  HRESULT OnConnected() noexcept override { return S_OK; }
  HRESULT OnConnectionEvent(intptr_t) noexcept override { return S_OK; }
  HRESULT OnConnectionStatus(vornConnectionStatus) noexcept override { return S_OK; }

 private:
  Ref<IStreamingConnection> connection_;
  // These need no lock: only the connection's thread uses them until `finish`.
  bool hasReceivedLine_ = false, sendsBinary_ = false;
  std::optional<bool> startsWithSentence_;
};

// Returns the ports in ascending order.
std::vector<int32_t> detectPorts(std::chrono::milliseconds timeout, const std::u16string& options) {
  std::vector<Ref<NMEAPortDetector>> detectors;
  for (int32_t port = kFirstPort; port <= kLastPort; ++port) {
    detectors.push_back(make<NMEAPortDetector, NMEAPortDetector>());
    detectors.back()->start(connectionStringOf(port, options));
  }
  static_cast<void>(SetErrorInfo(0, nullptr));  // discards the description of the last missing port
  std::this_thread::sleep_for(timeout);

  std::vector<int32_t> found;
  for (int32_t port = kFirstPort; port <= kLastPort; ++port)
    if (detectors[port - kFirstPort]->finish()) found.push_back(port);
  return found;
}

}  // namespace

class NMEAPortHelper final : public Implements<NMEAPortHelper, INMEAPortHelper> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NMEAPortHelper, .name = u"NMEAPortHelper"};

  HRESULT FindPorts(uint32_t milliseconds, uint32_t baudRate, BSTR parity, uint8_t dataBits, uint8_t stopBits,
                    BSTR flowControl, SAFEARRAY** ports) noexcept override {
    RETURN_IF_FAILED(clearOut(ports));
    return attempt<INMEAPortHelper>([&] {
      const std::vector<int32_t> found =
          detectPorts(std::chrono::milliseconds(milliseconds),
                      formatSerialOptions(baudRate, parity, dataBits, stopBits, flowControl));
      Variant array = makeArray(VT_I4, found.size());
      std::ranges::copy(found, elementsOf<int32_t>(array).begin());
      *ports = array.detach().parray;
    });
  }

  HRESULT BuildConnectionString(int32_t port, uint32_t baudRate, BSTR parity, uint8_t dataBits, uint8_t stopBits,
                                BSTR flowControl, BSTR* connectionString) noexcept override {
    if (!connectionString) return E_POINTER;
    return attempt<INMEAPortHelper>([&] {
      const std::u16string options = formatSerialOptions(baudRate, parity, dataBits, stopBits, flowControl);
      if (port < kFirstPort || port > kLastPort) {
        const std::vector<int32_t> found = detectPorts(std::chrono::seconds(1), options);
        if (found.empty()) return S_FALSE;
        port = found.front();
      }
      return answer(connectionString, connectionStringOf(port, options));
    });
  }
};

}  // namespace vorn
