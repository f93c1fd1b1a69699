// An HTTP server on the loopback interface.
#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <stdexcept>
#include <string>
#include <thread>

namespace vorn::item_test {

// Serves one client at a time on its own thread, so a request that gets no answer holds up later
// ones until its client leaves.
class WebServer {
 public:
  // Maps paths to what follows "HTTP/1.1 ". A request for any other path gets no response until the client gives up.
  explicit WebServer(std::map<std::string, std::string> responses) : responses_(std::move(responses)) {
    // A proxy set in the environment would otherwise receive the requests for this server.
    setenv("no_proxy", "127.0.0.1", 1);
    // The port is left at 0, so the system picks a free one, and getsockname tells which.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* name = reinterpret_cast<sockaddr*>(&address);
    if (bind(socket_, name, size) || listen(socket_, 8) || getsockname(socket_, name, &size))
      throw std::runtime_error("cannot listen");
    host_ = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    // The thread starts last, when the members it uses are ready.
    thread_ = std::thread([this] {
      // Closing the client after serve marks the end of answers without a length.
      for (int client; (client = accept(socket_, nullptr, nullptr)) >= 0; close(client)) serve(client);
    });
  }
  ~WebServer() {
    // The shutdown makes accept fail and ends the loop. The socket is closed after the join, while
    // no thread uses it.
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
  }

  const std::string& host() const { return host_; }
  std::string link(const std::string& path) const { return "http://" + host_ + path; }
  int connections() const { return connections_; }

 private:
  void serve(int client) {
    // Counted before reading, so a connection without a request shows too.
    ++connections_;
    std::string request;
    for (char letter; !request.ends_with("\r\n\r\n") && recv(client, &letter, 1, 0) == 1;) request += letter;
    for (const auto& [path, rest] : responses_) {
      // The space after the path makes the whole path match, not just its beginning.
      if (!request.starts_with("GET " + path + ' ')) continue;
      const std::string response = "HTTP/1.1 " + rest;
      send(client, response.data(), response.size(), MSG_NOSIGNAL);
      return;
    }
    char letter;
    recv(client, &letter, 1, 0);
  }

  const std::map<std::string, std::string> responses_;
  const int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::string host_;
  std::atomic<int> connections_ = 0;
  std::thread thread_;
};

}  // namespace vorn::item_test
