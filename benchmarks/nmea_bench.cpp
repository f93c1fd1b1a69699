// Compares the sentence processor with checking, splitting and converting the same sentences by hand.
#include <algorithm>
#include <charconv>
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/location.h>

#include "pairs.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// One second of a receiver's output.
constexpr std::string_view kLines[] = {
    "$GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,*47\r\n",
    "$GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1*39\r\n",
    "$GPGSV,2,1,08,01,40,083,46,02,17,308,41,12,07,344,39,14,22,228,45*75\r\n",
    "$GPGSV,2,2,08,15,30,050,47,19,09,158,40,24,62,281,44,27,12,120,38*7E\r\n",
    "$GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W*6A\r\n",
    "$GPGLL,4807.038,N,01131.000,E,123519,A*25\r\n",
    "$GPGST,123519,0.006,0.023,0.020,273.6,0.023,0.020,0.031*70\r\n",
};

// Times the handling of seven sentences, which the processor receives one at a time and the other
// side checks and splits itself. FixedLine wraps a sentence as streaming data and lends out a
// pointer to the text without copying it. The processor and the wrapped lines are made before the
// loop, so only the delivery is timed.
class FixedLine final : public Implements<FixedLine, IStreamingData> {
 public:
  static constexpr ClassInfo about{.name = u"FixedLine"};
  explicit FixedLine(std::string_view text) : text_(text) {}
  HRESULT GetBytes(const char** bytes, uint32_t* count) noexcept override {
    *bytes = text_.data();
    return answer(count, text_.size());
  }

 private:
  // A view is enough here, because the sentences are literals that last as long as the program.
  const std::string_view text_;
};

void processSentences(benchmark::State& state) {
  const auto processor = create<IStreamingConnectionClient>(CLSID_NMEAProcessor);
  std::vector<Ref<IStreamingData>> lines;
  for (const std::string_view line : kLines) lines.push_back(make<FixedLine, IStreamingData>(line));
  for (auto _ : state)
    for (const auto& line : lines) check(processor->OnData(line.get()));
}

void parseByHand(benchmark::State& state) {
  for (auto _ : state)
    for (std::string_view line : kLines) {
      // Keeps the compiler from working out the results in advance from the constant text.
      benchmark::DoNotOptimize(line);
      const char* const star = line.data() + line.find('*');
      uint8_t sum = 0, stated = 0;
      // The checksum is the XOR of the characters between the dollar sign and the asterisk, both
      // left out.
      for (const char* each = line.data() + 1; each < star; ++each) sum ^= *each;
      // The two digits after the asterisk are hexadecimal, so 47 stands for 71.
      std::from_chars(star + 1, star + 3, stated, 16);
      if (sum != stated) return state.SkipWithError("A checksum is wrong.");

      for (const char* field = line.data(); field < star;) {
        const char* const end = std::find(field, star, ',');
        double number = 0;
        // Only a field that starts with a digit is converted: 4807.038 becomes a number, while N
        // or an empty field leaves 0. After the last field the position lies beyond the asterisk,
        // which ends the loop.
        if (*field >= '0' && *field <= '9') std::from_chars(field, end, number);
        benchmark::DoNotOptimize(number);
        field = end + 1;
      }
    }
}

const Pair nmea("nmea", processSentences, parseByHand);

}  // namespace
}  // namespace vorn
