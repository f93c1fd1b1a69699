// Replays the log of a GPS receiver, from a file or the lines below, and prints the positions.
//
// To read a receiver that is connected to a serial port, use the location service; see vorn/location.h.
#include <fstream>
#include <sstream>

#include <vorn/geometry.h>
#include <vorn/location.h>

#include "host.h"

using namespace vorn;
using host::as, host::check, host::make;

static const char kLog[] =
    "$GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,*47\r\n"
    "$GPGGA,123520,4807.0$GPRMC,1235x0,A,4807.050,N*\r\n"  // damaged, as logs of real receivers are at times
    "$GPRMC,123520,A,4807.100,N,01131.200,E,022.4,084.4,230394,003.1,W*68\r\n";

// An object of the host's own implements the methods of IUnknown too. This one is a local variable, so it ignores its
// reference count.
class Line final : public IStreamingData {
 public:
  explicit Line(const std::string& text) : text_(text) {}
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    const bool known = iid == IUnknown::iid || iid == IStreamingData::iid;
    *out = known ? this : nullptr;
    return known ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() noexcept override { return 1; }
  uint32_t Release() noexcept override { return 1; }
  HRESULT GetBytes(const char** bytes, uint32_t* count) noexcept override {
    *bytes = text_.data();
    *count = static_cast<uint32_t>(text_.size());
    return S_OK;
  }

 private:
  const std::string& text_;
};

int main(int argumentCount, char** arguments) {
  std::ifstream file(argumentCount > 1 ? arguments[1] : "");
  std::istringstream sample(kLog);
  std::istream& log = argumentCount > 1 ? static_cast<std::istream&>(file) : sample;

  const auto processor = make<INMEAProcessor>(CLSID_NMEAProcessor);
  int positions = 0;
  for (std::string text; std::getline(log, text);) {
    Line line(text);
    if (failed(as<IStreamingConnectionClient>(processor)->OnData(&line))) continue;  // a damaged sentence
    Ref<ILocationSnapshot> snapshot;
    WKSPoint position{};
    VARIANT_BOOL has = VARIANT_FALSE;
    check(processor->GetSnapshot(snapshot.out()));
    check(snapshot->GetPosition(&position, &has));
    if (!has) continue;
    std::printf("%.5f degrees north, %.5f degrees east\n", position.Y, position.X);
    ++positions;
  }
  host::expect(positions > 0, "The log has no position.");
}
