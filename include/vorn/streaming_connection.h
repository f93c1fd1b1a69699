// Connections that read lines from a device, such as a receiver on a serial port.
//
// A connection string names a port by its number, never by a path:
//
//   COM://3?baud_rate=4800&parity=none&data_bits=8&stop_bits=1&flow_control=none
//
// Every setting is optional, and the example shows the defaults. The parity is none, odd, even, mark or space; the
// flow control is none, hardware or software. Letter case is ignored.
//
// Ports 1 to 64 are /dev/ttyS0 onwards, 65 to 128 /dev/ttyUSB0 onwards, and 129 to 255 /dev/ttyACM0 onwards. The
// string value "Ports" of the registry key HKEY_CURRENT_USER\Software\VORN\Serial replaces this whole map. Its
// form is "1=/dev/ttyUSB0;7=/dev/rfcomm0".
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

enum vornConnectionStatus : int32_t {
  vornConnectionStopped = 0,
  vornConnectionRunning = 1,
  vornConnectionLost = 5,  // the device hung up or failed; the connection can be started again
};

// One received line, including its line ending. A line of more than 1024 bytes is delivered as an empty one. Receivers
// also send binary messages, which have no line ending: a "$" that follows more than 512 bytes starts a new line, and
// those bytes are dropped.
struct IStreamingData : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"FA39B1D3-A96C-4054-8D78-930463531867"};
  // The bytes are not null-terminated, and are valid as long as this object is.
  virtual HRESULT GetBytes(const char** bytes, uint32_t* count) noexcept = 0;
};

// A connection calls its client on its own thread, one call at a time, and ignores the results. The client may call
// any method of the connection from there, and may release it.
struct IStreamingConnectionClient : IUnknown {
  static constexpr Guid iid{"F0F7E431-F4D6-48F2-8057-05B9635509DB"};
  virtual HRESULT OnData(IStreamingData* data) noexcept = 0;
  virtual HRESULT OnConnected() noexcept = 0;                      // the first call after each Start
  virtual HRESULT OnConnectionEvent(intptr_t event) noexcept = 0;  // specific to the device; serial ports have none
  // Reports a change of status that neither Start nor Stop caused.
  virtual HRESULT OnConnectionStatus(vornConnectionStatus status) noexcept = 0;
};

// May be used from any thread. Releasing the last reference stops the connection and waits for its thread to end.
struct IStreamingConnection : IUnknown {
  static constexpr Guid iid{"B53EDA8A-7217-4079-BD98-FE404C6EDA6A"};
  // The pointer is non-owning: set it to null before the client is destroyed. Waits until a running call to the
  // previous client has returned, unless it is called from within that call.
  virtual HRESULT put_Client(IStreamingConnectionClient* client) noexcept = 0;
  // Opens the port, unless the connection is running. Fails with STG_E_FILENOTFOUND if there is no such port, and
  // with E_ACCESSDENIED if it is in use or may not be opened.
  virtual HRESULT Start() noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  // Restores the port's previous settings and closes it. Does not wait for a call to the client that is under way.
  virtual HRESULT Stop() noexcept = 0;
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_Status(vornConnectionStatus* status) noexcept = 0;
};

struct IStreamingConnectionSettings : IUnknown {
  static constexpr Guid iid{"D61C0E60-7173-46A4-BE16-AD0E934169AE"};
  virtual HRESULT get_ConnectionString(BSTR* text) noexcept = 0;
  virtual HRESULT put_ConnectionString(BSTR text) noexcept = 0;
};
inline constexpr Guid CLSID_StreamingConnectionSettings{"E4BCDC9C-4236-4DA2-AD40-739EF5D1AA1F"};

struct IStreamingConnectionFactory : IUnknown {
  static constexpr Guid iid{"C2CEA4DC-5C6C-4326-8C99-1C573D9EE301"};
  // Returns a stopped connection with its own copy of the settings. Fails with E_INVALIDARG if the connection
  // string is malformed, repeats a setting, or has an unknown setting or value.
  virtual HRESULT CreateConnection(IStreamingConnectionSettings* settings,
                                   IStreamingConnection** connection) noexcept = 0;
};
inline constexpr Guid CLSID_StreamingConnectionFactory{"D2FEE494-66A5-4BFE-8EEA-DB3FAF05788E"};

}  // namespace vorn
