#include "framework/serial/port_settings.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "framework/text/delimited_list.h"
#include "framework/text/lower_case.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"
#include "platform/system/registry.h"

namespace vorn::serial {
namespace {

constexpr int kLastPort = 255;

constexpr std::pair<std::u16string_view, speed_t> kSpeeds[] = {
    {u"110", B110},       {u"300", B300},       {u"600", B600},       {u"1200", B1200},    {u"2400", B2400},
    {u"4800", B4800},     {u"9600", B9600},     {u"19200", B19200},   {u"38400", B38400},  {u"57600", B57600},
    {u"115200", B115200}, {u"230400", B230400}, {u"460800", B460800}, {u"921600", B921600}};

// The valid values of the other settings.
struct Choice {
  // The whole option, key and value together, so that one comparison checks both.
  std::u16string_view text;
  tcflag_t controlFlags = 0;
  tcflag_t inputFlags = 0;
};
constexpr Choice kChoices[] = {
    {u"parity=none"},
    {u"parity=even", PARENB, INPCK},
    {u"parity=odd", PARENB | PARODD, INPCK},
    {u"parity=space", PARENB | CMSPAR, INPCK},
    {u"parity=mark", PARENB | CMSPAR | PARODD, INPCK},
    {u"data_bits=5", CS5},
    {u"data_bits=6", CS6},
    {u"data_bits=7", CS7},
    {u"data_bits=8", CS8},
    {u"stop_bits=1"},
    {u"stop_bits=2", CSTOPB},
    {u"flow_control=none"},
    {u"flow_control=hardware", CRTSCTS},
    {u"flow_control=software", 0, IXON | IXOFF},
};

// Returns the text before the first `separator` and the text after it, which is empty if there is no separator.
std::pair<std::u16string_view, std::u16string_view> splitAt(char16_t separator, std::u16string_view text) {
  const size_t at = text.find(separator);
  return {text.substr(0, at), at == text.npos ? std::u16string_view() : text.substr(at + 1)};
}

// Returns 0 unless the whole text is a valid port number.
int portNumberOf(std::u16string_view digits) {
  const std::string text = toUtf8(digits);
  int number = 0;
  const char* end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
  // Empty or overflowing digits leave number at 0, and trailing characters stop the scan before
  // the end, so these cases all yield 0.
  return end == text.data() + text.size() && number >= 1 && number <= kLastPort ? number : 0;
}

// Returns false for an unknown setting or value.
bool applyOption(std::u16string_view option, PortSettings& settings) {
  const auto [key, value] = splitAt(u'=', option);
  if (key == u"baud_rate") {
    const auto speed = std::ranges::find(kSpeeds, value, &std::pair<std::u16string_view, speed_t>::first);
    if (speed == std::end(kSpeeds)) return false;
    settings.speed = speed->second;
    return true;
  }
  const auto choice = std::ranges::find(kChoices, option, &Choice::text);
  if (choice == std::end(kChoices)) return false;
  // The default CS8 must go first: ORing CS7 into it would still give eight data bits.
  if (key == u"data_bits") settings.controlFlags &= ~CSIZE;
  settings.controlFlags |= choice->controlFlags;
  settings.inputFlags |= choice->inputFlags;
  return true;
}

// The ranges continue one another: 1 gives ttyS0, 65 gives ttyUSB0, 129 gives ttyACM0 and 255
// gives ttyACM126.
std::string defaultDeviceOf(int number) {
  if (number <= 64) return "/dev/ttyS" + std::to_string(number - 1);
  if (number <= 128) return "/dev/ttyUSB" + std::to_string(number - 65);
  return "/dev/ttyACM" + std::to_string(number - 129);
}

}  // namespace

PortSettings PortSettings::parse(std::u16string_view connectionString) {
  // The views in address, options and keys point into this copy, so it must outlive them.
  const std::u16string text = MakeLower(connectionString);
  constexpr std::u16string_view kScheme = u"com://";
  const auto [address, options] = splitAt(u'?', text);
  PortSettings settings;
  if (address.starts_with(kScheme)) settings.number = portNumberOf(address.substr(kScheme.size()));
  if (!settings.number) throw Failure(E_INVALIDARG, u"A connection string starts with COM:// and a port, 1 to 255.");

  // A repeated key is refused because flags are only added: after parity=odd, a later parity=none
  // could not clear them.
  std::set<std::u16string_view> keys;
  for (const std::u16string_view option : DelimitedList(options, u'&'))
    if (!keys.insert(splitAt(u'=', option).first).second || !applyOption(option, settings))
      throw Failure(E_INVALIDARG, u"This serial setting is unknown or repeated: " + std::u16string(option));
  return settings;
}

termios PortSettings::appliedTo(termios current) const noexcept {
  cfmakeraw(&current);  // otherwise the driver would echo the input and translate its line endings
  // Replaces the remaining input flags too, so nothing from the port's previous user survives.
  current.c_iflag = inputFlags;
  // cfmakeraw has just selected eight data bits, so the size is cleared here before the chosen one
  // is added.
  current.c_cflag &= ~(CSIZE | CSTOPB | PARENB | PARODD | CMSPAR | CRTSCTS);
  // CREAD enables the receiver, and CLOCAL ignores the modem control lines.
  current.c_cflag |= controlFlags | CREAD | CLOCAL;
  cfsetspeed(&current, speed);
  return current;
}

std::string deviceOfPort(int number) {
  constexpr std::u16string_view kNotSet = u"default";
  const std::u16string setting = GetRegString(HKEY_CURRENT_USER, u"Software\\VORN\\Serial", u"Ports", kNotSet);
  // Any other setting replaces the built-in numbering completely, so a port that it doesn't list
  // has no device.
  if (setting == kNotSet) return defaultDeviceOf(number);
  // The first matching entry wins. With 3=/dev/ttyUSB0, port 3 maps to that path.
  for (const std::u16string_view entry : DelimitedList(setting, u';'))
    if (const auto [port, device] = splitAt(u'=', entry); portNumberOf(port) == number) return toUtf8(device);
  return {};
}

}  // namespace vorn::serial
