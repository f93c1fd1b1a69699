#include "framework/serial/port_reader.h"

#include <pthread.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::serial {
namespace {

class ReceivedLine final : public Implements<ReceivedLine, IStreamingData> {
 public:
  static constexpr ClassInfo about{.name = u"ReceivedLine"};
  explicit ReceivedLine(std::string_view bytes) : bytes_(bytes) {}

  HRESULT GetBytes(const char** bytes, uint32_t* count) noexcept override {
    RETURN_IF_FAILED(clearOut(bytes, count));
    *bytes = bytes_.data();
    return answer(count, bytes_.size());
  }

 private:
  const std::string bytes_;
};

// Divides input into lines, in constant memory.
class LineBuffer {
 public:
  // Returns the space for the next input. Call this only after nextLine has returned nothing.
  std::span<char> space() noexcept { return input_; }
  void received(size_t count) noexcept { unread_ = {input_, count}; }
  void clear() noexcept {
    unread_ = {};
    length_ = 0;
  }

  // Returns the next complete line, which is valid until the next call. A line that is too long is returned empty:
  // its beginning alone could pass for a line without a checksum.
  std::optional<std::string_view> nextLine() noexcept {
    while (!unread_.empty()) {
      const char byte = unread_.front();
      unread_.remove_prefix(1);
      if (byte == '$' && length_ > kLongestLine / 2) length_ = 0;  // drops the binary messages before a sentence
      if (length_ < kLongestLine) line_[length_] = byte;
      ++length_;
      if (byte != '\n') continue;
      const size_t length = std::exchange(length_, 0);
      return std::string_view(line_, length <= kLongestLine ? length : 0);
    }
    return std::nullopt;
  }

 private:
  static constexpr size_t kLongestLine = 1024;

  char input_[4096];
  std::string_view unread_;
  char line_[kLongestLine];
  size_t length_ = 0;  // of the current line, including bytes that did not fit
};

}  // namespace

void PortReader::setClient(IStreamingConnectionClient* client) noexcept {
  Lock lock(mutex_);
  client_ = client;
  changed_.wait(
      lock, [&] { return !clientInCall_ || clientInCall_ == client_ || callingThread_ == std::this_thread::get_id(); });
}

void PortReader::start() {
  const std::lock_guard control(controlMutex_);
  if (status() == vornConnectionRunning) return;
  auto port = std::make_unique<Port>(settings_);

  const std::lock_guard lock(mutex_);
  if (!isThreadActive_) {
    if (thread_.joinable()) thread_.detach();
    thread_ = std::thread(&PortReader::run, shared_from_this());  // it waits for the lock
    pthread_setname_np(thread_.native_handle(), "vorn-serial");
    isThreadActive_ = true;
  }
  port_ = std::move(port);
  isPortNew_ = true;
  status_ = vornConnectionRunning;
}

void PortReader::stop() noexcept {
  const std::lock_guard control(controlMutex_);
  Lock lock(mutex_);
  status_ = vornConnectionStopped;
  if (port_) port_->interrupt();
  changed_.wait(lock, [&] { return !isReading_; });
  port_.reset();
}

vornConnectionStatus PortReader::status() noexcept {
  const std::lock_guard lock(mutex_);
  return status_;
}

void PortReader::shutDown() noexcept {
  setClient(nullptr);
  stop();
  if (thread_.get_id() == std::this_thread::get_id()) thread_.detach();
  if (thread_.joinable()) thread_.join();
}

template <class Call>
void PortReader::callClient(Lock& lock, Call call) noexcept {
  IStreamingConnectionClient* const client = client_;
  if (!client) return;
  clientInCall_ = client;
  callingThread_ = std::this_thread::get_id();
  lock.unlock();
  static_cast<void>(guard([&] { return call(*client); }));  // one bad line must not end the connection
  lock.lock();
  clientInCall_ = nullptr;
  changed_.notify_all();
}

void PortReader::run() noexcept {
  LineBuffer buffer;
  Lock lock(mutex_);
  while (status_ == vornConnectionRunning) {
    if (isPortNew_) {
      isPortNew_ = false;
      buffer.clear();
      callClient(lock, [](auto& client) { return client.OnConnected(); });
      continue;
    }
    if (const auto line = buffer.nextLine()) {
      callClient(lock, [&](auto& client) { return client.OnData(make<ReceivedLine, IStreamingData>(*line).get()); });
      continue;
    }

    Port& port = *port_;
    isReading_ = true;
    lock.unlock();
    const std::optional<size_t> count = port.read(buffer.space());
    lock.lock();
    isReading_ = false;
    changed_.notify_all();
    if (count) {
      buffer.received(*count);
    } else if (status_ == vornConnectionRunning) {
      status_ = vornConnectionLost;
      port_.reset();
      callClient(lock, [](auto& client) { return client.OnConnectionStatus(vornConnectionLost); });
    }
  }
  isThreadActive_ = false;
}

}  // namespace vorn::serial
