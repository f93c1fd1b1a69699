// The thread that reads a serial port and passes its lines to a client.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include <vorn/streaming_connection.h>

#include "framework/serial/port.h"

namespace vorn::serial {

// Implements the methods of IStreamingConnection. The thread shares ownership of this object, so the client may
// destroy the connection from within a call.
class PortReader : public std::enable_shared_from_this<PortReader> {
 public:
  explicit PortReader(const PortSettings& settings) : settings_(settings) {}

  void setClient(IStreamingConnectionClient* client) noexcept;
  void start();  // throws if the port cannot be opened
  void stop() noexcept;
  vornConnectionStatus status() noexcept;
  // Stops, and waits for the thread to end unless it is the calling thread. This must be the owner's last call.
  void shutDown() noexcept;

 private:
  using Lock = std::unique_lock<std::mutex>;

  void run() noexcept;
  template <class Call>
  void callClient(Lock& lock, Call call) noexcept;

  // Locking rules:
  // - controlMutex_ is taken before mutex_. Neither is held during a call to the client.
  // - start and stop never wait for the client's code, so the client and its owner may call them under any lock.
  //   They do not join the thread, because an exiting thread destroys the client's thread-local objects.
  // - If the thread is inside a call, they replace port_ and leave the thread alone. When the call returns, the
  //   thread continues with the new port, or ends if there is none. So only one thread is active at a time.
  // - The thread uses *port_ without a lock while isReading_ is set. stop interrupts that read and waits for it.
  const PortSettings settings_;

  std::mutex controlMutex_;  // serializes start and stop, and guards thread_
  std::thread thread_;

  std::mutex mutex_;  // guards the members below
  vornConnectionStatus status_ = vornConnectionStopped;
  std::unique_ptr<Port> port_;   // not null while the status is Running
  bool isPortNew_ = false;       // the client has not had OnConnected for port_ yet
  bool isThreadActive_ = false;  // the thread has not left the loop in run
  bool isReading_ = false;
  IStreamingConnectionClient* client_ = nullptr;
  IStreamingConnectionClient* clientInCall_ = nullptr;  // null between calls
  std::thread::id callingThread_;                       // valid while clientInCall_ is set
  std::condition_variable changed_;                     // signaled when a call to the client or a read returns
};

}  // namespace vorn::serial
