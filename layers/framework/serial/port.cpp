#include "framework/serial/port.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::serial {
namespace {

[[noreturn]] void throwOpenFailure(int port, int error) {
  HRESULT result = E_FAIL;
  if (error == ENOENT || error == ENODEV || error == ENXIO) result = STG_E_FILENOTFOUND;
  if (error == EACCES || error == EPERM || error == EBUSY) result = E_ACCESSDENIED;
  throw Failure(result, toUtf16("Serial port " + std::to_string(port) +
                                " cannot be opened: " + std::generic_category().message(error)));
}

// Programs claim a port with flock or with the terminal's exclusive mode. `open` ignores the latter for root.
bool claim(int device) noexcept {
  int isExclusive = 0;
  if (ioctl(device, TIOCGEXCL, &isExclusive) == 0 && isExclusive) return false;
  return flock(device, LOCK_EX | LOCK_NB) == 0;
}

}  // namespace

Port::Descriptor::~Descriptor() {
  if (number >= 0) close(number);
}

Port::Port(const PortSettings& settings) {
  const auto require = [&](bool succeeded) {
    if (!succeeded) throwOpenFailure(settings.number, errno);
  };
  const std::string path = deviceOfPort(settings.number);
  if (path.empty()) throwOpenFailure(settings.number, ENODEV);
  // O_NOCTTY: a hang-up must not send SIGHUP to the host. O_NONBLOCK: opening must not wait for a carrier.
  device_.number = open(path.c_str(), O_RDONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
  require(device_.number >= 0);
  if (!claim(device_.number)) throwOpenFailure(settings.number, EBUSY);
  interruption_.number = eventfd(0, EFD_CLOEXEC);
  require(interruption_.number >= 0);

  require(tcgetattr(device_.number, &previous_) == 0);
  const termios raw = settings.appliedTo(previous_);
  // EINVAL means that the driver ignored the parity or the data bits, as virtual ports do. It applied the rest.
  require(tcsetattr(device_.number, TCSANOW, &raw) == 0 || errno == EINVAL);
  tcflush(device_.number, TCIFLUSH);  // earlier input is stale, and was decoded with other settings
}

Port::~Port() {
  tcsetattr(device_.number, TCSANOW, &previous_);
  flock(device_.number, LOCK_UN);  // closing would not unlock while a forked child shares the descriptor
}

std::optional<size_t> Port::read(std::span<char> buffer) noexcept {
  pollfd waits[] = {{.fd = device_.number, .events = POLLIN}, {.fd = interruption_.number, .events = POLLIN}};
  if (poll(waits, std::size(waits), -1) < 0) return errno == EINTR ? std::optional<size_t>(0) : std::nullopt;
  if (waits[1].revents) return 0;

  const ssize_t count = ::read(device_.number, buffer.data(), buffer.size());
  if (count > 0) return count;
  // After a hang-up, poll returns at once forever. Treating that as "no input yet" would spin.
  const bool isHungUp = waits[0].revents & (POLLHUP | POLLERR | POLLNVAL);
  if (count < 0 && !isHungUp && (errno == EAGAIN || errno == EINTR)) return 0;
  return std::nullopt;
}

void Port::interrupt() noexcept { eventfd_write(interruption_.number, 1); }

}  // namespace vorn::serial
