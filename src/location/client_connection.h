// Helpers for the clients of a streaming connection.
#pragma once

#include <vorn/streaming_connection.h>

#include "platform/answer.h"

namespace vorn::nmea {

// Returns a stopped connection that calls `client`. Throws if the connection string is invalid.
inline Ref<IStreamingConnection> connectionFor(BSTR connectionString, IStreamingConnectionClient& client) {
  Ref<IStreamingConnectionFactory> factory;
  Ref<IStreamingConnectionSettings> settings;
  check(create(CLSID_StreamingConnectionFactory, factory));
  check(create(CLSID_StreamingConnectionSettings, settings));
  check(settings->put_ConnectionString(connectionString));
  Ref<IStreamingConnection> connection;
  check(factory->CreateConnection(settings.get(), connection.out()));
  if (!connection) throw Failure(E_FAIL, u"The factory returned no connection.");
  check(connection->put_Client(&client));
  return connection;
}

// Stops the connection, which may be null. Afterwards no other thread is calling its client.
inline void disconnect(const Ref<IStreamingConnection>& connection) noexcept {
  if (!connection) return;
  static_cast<void>(connection->Stop());
  static_cast<void>(connection->put_Client(nullptr));
}

// Returns the bytes of a received line. Throws for null.
inline std::string_view bytesOf(IStreamingData* data) {
  if (!data) throw Failure(E_POINTER);
  const std::span<const char> bytes = ask(*data, &IStreamingData::GetBytes);
  return {bytes.data(), bytes.size()};
}

}  // namespace vorn::nmea
