// An open serial port.
#pragma once

#include <optional>
#include <span>

#include "framework/serial/port_settings.h"

namespace vorn::serial {

// Holds the port exclusively and in raw mode. The destructor restores the previous settings.
class Port {
 public:
  // Does not block. Throws if the port is missing, in use or not a terminal; its settings are then untouched.
  explicit Port(const PortSettings& settings);
  ~Port();

  // Waits for input and returns the number of bytes read, which may be 0. Returns nothing if the device is lost.
  std::optional<size_t> read(std::span<char> buffer) noexcept;
  // Makes the current and all later calls of `read` return at once. May be called from any thread.
  void interrupt() noexcept;

 private:
  struct Descriptor {
    Descriptor() = default;
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    ~Descriptor();
    int number = -1;
  };

  Descriptor device_;
  Descriptor interruption_;
  termios previous_{};
};

}  // namespace vorn::serial
