// Pseudo-terminals that stand in for serial ports, a clock that tests set, and a listener that records its calls.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <termios.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include <vorn/collections.h>

#include "framework/text/utf8.h"
#include "location/lines.h"
#include "platform/system/registry.h"
#include "platform/system/steady_clock.h"
#include "platform/values/variant.h"
#include "support/live_objects.h"

namespace vorn::gps {

using namespace std::chrono_literals;

// Waits for the condition. The limit is generous, because it is reached only when a test fails.
[[nodiscard]] inline bool eventually(const std::function<bool()>& condition) {
  const auto limit = std::chrono::steady_clock::now() + 60s;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > limit) return false;
    std::this_thread::sleep_for(1ms);
  }
  return true;
}

inline int countReaderThreads() {
  int count = 0;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    std::ifstream(task.path() / "comm") >> name;
    count += name == "vorn-serial";
  }
  return count;
}

// Counts the descriptors of the kinds that an open port uses.
inline int countPortDescriptors() {
  int count = 0;
  for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code closedMeanwhile;
    const std::string target = std::filesystem::read_symlink(descriptor, closedMeanwhile);
    count += (target.starts_with("/dev/pts/") && !target.ends_with("ptmx")) || target.ends_with("[eventfd]");
  }
  return count;
}

// The receiver's end of a pseudo-terminal.
class Terminal {
 public:
  Terminal() {
    char name[64] = "";
    EXPECT_TRUE(grantpt(master_) == 0 && unlockpt(master_) == 0 && ptsname_r(master_, name, sizeof name) == 0);
    path = name;
  }
  Terminal(const Terminal&) = delete;
  ~Terminal() { close(master_); }

  termios settings() const {
    termios settings{};
    EXPECT_EQ(tcgetattr(master_, &settings), 0);
    return settings;
  }
  // Whether a connection has the port open.
  bool isRaw() const { return !(settings().c_lflag & ICANON); }

  // Returns how many bytes the terminal had room for.
  size_t offer(std::string_view bytes) { return std::max<ssize_t>(write(master_, bytes.data(), bytes.size()), 0); }
  void send(std::string_view bytes) {
    EXPECT_TRUE(eventually([&] {
      bytes.remove_prefix(offer(bytes));
      return bytes.empty();
    }));
  }

  std::string path;

 private:
  const int master_ = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
};

// Sends the same bytes again and again while the port is open, until it is destroyed.
inline std::jthread keepSending(Terminal& terminal, std::string bytes, std::chrono::microseconds pause = 5ms) {
  return std::jthread([&terminal, bytes, pause](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(pause))
      if (terminal.isRaw()) terminal.offer(bytes);
  });
}

class Listener final : public Implements<Listener, ILocationListener> {
 public:
  static constexpr ClassInfo about{.name = u"Listener"};
  // Runs after each call has been recorded. `event` is "snapshot", "connected", "event 3" or "status 5".
  using Reaction = std::function<void(Listener& self, const std::string& event)>;
  explicit Listener(Reaction reaction) : reaction_(std::move(reaction)) {}

  HRESULT OnSnapshot(ILocationSnapshot* snapshot) override { return record("snapshot", snapshot); }
  HRESULT OnConnected() override { return record("connected"); }
  HRESULT OnConnectionEvent(intptr_t event) override { return record("event " + std::to_string(event)); }
  HRESULT OnConnectionStatus(vornConnectionStatus status) override {
    return record("status " + std::to_string(status));
  }

  int count(const std::string& event) {
    const std::lock_guard lock(mutex_);
    return counts_[event];
  }
  [[nodiscard]] bool receives(const std::string& event, int times = 1) {
    return eventually([&] { return count(event) >= times; });
  }
  std::vector<Ref<INMEASnapshot>> snapshots() {
    const std::lock_guard lock(mutex_);
    return snapshots_;
  }

 private:
  HRESULT record(const std::string& event, ILocationSnapshot* snapshot = nullptr) {
    {
      const std::lock_guard lock(mutex_);
      ++counts_[event];
      if (snapshot) snapshots_.push_back(query<INMEASnapshot>(snapshot));
    }
    if (reaction_) reaction_(*this, event);
    return S_OK;
  }

  const Reaction reaction_;
  std::mutex mutex_;
  std::map<std::string, int> counts_;
  std::vector<Ref<INMEASnapshot>> snapshots_;
};

inline Ref<Listener> newListener(Listener::Reaction reaction = {}) {
  return make<Listener, Listener>(std::move(reaction));
}

inline Ref<IPropertySet> propertiesOf(std::initializer_list<std::pair<const char16_t*, Variant>> values) {
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  for (const auto& [name, value] : values) EXPECT_EQ(properties->SetProperty(BString(name), &value), S_OK);
  return properties;
}

// No port exists until `plugIn` is called, and the steady clock stands still. A test fails if it leaves a thread, a
// descriptor or an object behind.
class LocationTest : public testing::Test {
 protected:
  LocationTest() {
    now_ = step_ = 0;
    setSteadyClockHook([]() noexcept { return SteadyTime(now_.fetch_add(step_, std::memory_order_relaxed)); });
    publishPorts();
  }
  ~LocationTest() override {
    EXPECT_TRUE(eventually([&] { return liveObjects() == objectsBefore_; })) << "objects are left";
    EXPECT_TRUE(eventually([] { return countReaderThreads() == 0; }));
    EXPECT_EQ(countPortDescriptors(), descriptorsBefore_);
    setSteadyClockHook(nullptr);
  }

  Terminal& plugIn(int port) {
    Terminal& terminal = terminals_[port];
    publishPorts();
    return terminal;
  }
  // Hangs up. The terminal's path is unmapped, because another process may get it next.
  void unplug(int port) {
    terminals_.erase(port);
    publishPorts();
  }

  static void advanceClock(SteadyTime by) { now_ += by.count(); }
  // Advances the clock by one second at each reading, so that every sentence produces a snapshot.
  static void speedUpClock() { step_ = SteadyTime(1s).count(); }

  static std::vector<int32_t> findPorts(std::chrono::milliseconds timeout, uint32_t baudRate = kDefaultBaudRate) {
    Variant ports;
    check(create<INMEAPortHelper>(CLSID_NMEAPortHelper)
              ->FindPorts(timeout.count(), baudRate, nullptr, kDefaultBits, kDefaultBits, nullptr, &ports.parray));
    ports.vt = VT_ARRAY | VT_I4;
    const auto found = elementsOf<int32_t>(ports);
    return {found.begin(), found.end()};
  }
  // On a loaded machine a receiver may miss a short search, so this searches for longer until it has `count` ports.
  static std::vector<int32_t> findAtLeast(size_t count, uint32_t baudRate = kDefaultBaudRate) {
    for (auto timeout = 100ms;; timeout *= 2)
      if (const auto found = findPorts(timeout, baudRate); found.size() >= count || timeout > 20s) return found;
  }

 private:
  void publishPorts() {
    std::string map;
    for (const auto& [port, terminal] : terminals_) map += std::to_string(port) + '=' + terminal.path + ';';
    check(changeRegistry([&](Registry& registry) {
      registry.set(u"HKEY_CURRENT_USER\\Software\\VORN\\Serial", u"Ports", toUtf16(map));
      return S_OK;
    }));
  }

  static inline std::atomic<int64_t> now_, step_;
  const int32_t objectsBefore_ = liveObjects();
  const int descriptorsBefore_ = countPortDescriptors();
  std::map<int, Terminal> terminals_;
};

}  // namespace vorn::gps
