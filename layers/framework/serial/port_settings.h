// What a connection string says about a serial port. vorn/streaming_connection.h describes the format.
#pragma once

#include <termios.h>

#include <string>
#include <string_view>

namespace vorn::serial {

struct PortSettings {
  // Throws E_INVALIDARG for an invalid string.
  static PortSettings parse(std::u16string_view connectionString);

  // Returns `current`, changed to raw input with these settings.
  termios appliedTo(termios current) const noexcept;

  int number = 0;
  speed_t speed = B4800;
  // The bits of termios::c_cflag and termios::c_iflag that the settings select.
  tcflag_t controlFlags = CS8;
  tcflag_t inputFlags = 0;
};

// Returns the path of the port's device, or an empty string if the number has none.
std::string deviceOfPort(int number);

}  // namespace vorn::serial
