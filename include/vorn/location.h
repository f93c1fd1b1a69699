// Positions from a GPS receiver that sends NMEA 0183 sentences to a serial port.
//
//   BString connection;                                        // port 0: detect the receiver
//   helper->BuildConnectionString(0, 4800, nullptr, kDefaultBits, kDefaultBits, nullptr, connection.out());
//   service->AddListener(listener);                            // CLSID_LocationService
//   service->Open(connection, nullptr);
//
// streaming_connection.h describes connection strings and port numbers.
#pragma once

#include <iosfwd>

#include <vorn/streaming_connection.h>

namespace vorn {

struct IPropertySet;
struct ISpatialReference;
struct WKSPoint;

// --- Snapshots -----------------------------------------------------------------------------------

// What the receiver had reported at one moment. Later sentences do not change a snapshot. If a value is missing,
// its getter leaves the out value unchanged and returns S_FALSE. `has` may always be null.
struct ILocationSnapshot : IUnknown {
  static constexpr Guid iid{"31651935-CC2A-4EA1-B941-5C4458B80640"};
  // X is the longitude and Y the latitude, in degrees. Positions are never projected.
  virtual HRESULT GetPosition(WKSPoint* position, VARIANT_BOOL* has) noexcept = 0;
  // UTC in whole seconds, as a VARIANT date. The day is 30 December 1899 until the receiver has sent a date. The
  // value is missing while the receiver's time or date is invalid, which includes a leap second.
  virtual HRESULT get_Time(double* date, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_Z(double* metres, VARIANT_BOOL* has) noexcept = 0;  // the same as get_Altitude
  virtual HRESULT get_Speed(double* kilometresPerHour, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_Course(double* degrees, VARIANT_BOOL* has) noexcept = 0;
};

struct INMEASnapshot : ILocationSnapshot {
  static constexpr Guid iid{"FCEA2E68-A516-4C36-819F-8AD6ED8349CE"};
  // The horizontal, vertical and position dilution of precision.
  virtual HRESULT get_HDOP(double* dilution, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_VDOP(double* dilution, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_PDOP(double* dilution, VARIANT_BOOL* has) noexcept = 0;
  // The quality from the last GGA sentence (0: no fix), or 1 after a GSA sentence that reports a fix.
  virtual HRESULT get_FixQuality(int32_t* quality, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_SatellitesUsed(int32_t* count, VARIANT_BOOL* has) noexcept = 0;
  // The height above mean sea level, less the antenna height.
  virtual HRESULT get_Altitude(double* metres, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_GeoidSeparation(double* metres, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_DifferentialAge(double* seconds, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_StationID(int32_t* id, VARIANT_BOOL* has) noexcept = 0;
  // The satellites in view, at most 256. One that is no longer reported is dropped after two to four minutes.
  virtual HRESULT get_SatelliteCount(uint32_t* count, VARIANT_BOOL* has) noexcept = 0;
  // Satellites are ordered by PRN, which those of two systems, such as GPS and Galileo, may share. Every out pointer
  // may be null. An index out of range gives E_POINTER.
  virtual HRESULT GetSatellite(uint32_t index, int32_t* prn, double* elevation, double* azimuth, int32_t* snr,
                               VARIANT_BOOL* has) noexcept = 0;
  // In metres: the receiver's own estimate (GST) if it sends one, otherwise derived from the dilutions. Stores
  // whichever of the two values is known, and returns S_FALSE if neither is.
  virtual HRESULT GetAccuracy(double* horizontal, double* vertical, VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_AverageSNR(double* snr, VARIANT_BOOL* has) noexcept = 0;
  // Whether the horizontal accuracy is at most the provider's threshold. Returns S_OK even if the value is missing.
  virtual HRESULT get_IsWithinAccuracyThreshold(VARIANT_BOOL* within, VARIANT_BOOL* has) noexcept = 0;
};

// A compact form of 17 to 137 bytes. It omits the satellites, the accuracy threshold and the antenna height, so
// the altitude that is read back is the antenna's.
struct INMEASnapshotNative : IUnknown {
  static constexpr Guid iid{"F46E625F-FE38-472F-A7BF-7DF71F94DC1A"};
  virtual HRESULT Write(std::ostream* stream) noexcept = 0;  // STG_E_WRITEFAULT if the stream fails
  // Stops at the first value that is damaged or cut off, sets the stream's fail state and returns STG_E_READFAULT.
  // The values before it have then been replaced, and the others are unchanged.
  virtual HRESULT Read(std::istream* stream) noexcept = 0;
};

// --- Listeners and providers ---------------------------------------------------------------------

// Implemented by hosts. The methods are called on a connection's thread, one call at a time, with no lock held: a
// listener may call any method of the service or the provider. It may also throw. The exception is swallowed, and
// the service's remaining listeners miss that event.
struct ILocationListener : IUnknown {
  static constexpr Guid iid{"3E68A207-0397-4E2B-986D-77C80823E508"};
  // Called at most once a second on average, and not in the first second after a start. AddRef the snapshot to keep it.
  // All listeners receive the same object.
  virtual HRESULT OnSnapshot(ILocationSnapshot* snapshot) = 0;
  // These pass on the calls of IStreamingConnectionClient.
  virtual HRESULT OnConnected() = 0;
  virtual HRESULT OnConnectionEvent(intptr_t event) = 0;
  virtual HRESULT OnConnectionStatus(vornConnectionStatus status) = 0;
};

// A source of snapshots: CLSID_NMEAProcessor. It may be used from any thread. None of these methods waits for a
// call to the listener that is under way; releasing the provider's last reference does.
struct ILocationProvider : IUnknown {
  static constexpr Guid iid{"F8B80F7A-FACA-4C11-8894-4582FA7C07D3"};
  // Both return the result of the connection's method, or S_OK if there is no connection. After a pause, the receiver's
  // earlier position, date and other values are gone. What was set here stays.
  virtual HRESULT Start() noexcept = 0;
  virtual HRESULT Stop() noexcept = 0;
  virtual HRESULT GetSnapshot(ILocationSnapshot** snapshot) noexcept = 0;
  virtual HRESULT put_Listener(ILocationListener* listener) noexcept = 0;  // replaces the listener; not null
  virtual HRESULT ClearListener() noexcept = 0;
  virtual HRESULT get_Status(vornConnectionStatus* status) noexcept = 0;
  virtual HRESULT put_AntennaHeight(double metres) noexcept = 0;      // 0 by default
  virtual HRESULT put_AccuracyThreshold(double metres) noexcept = 0;  // 10 by default
};

// The processor reads GGA, GLL, GSA, GSV, RMC and GST sentences from any talker, and ignores other lines and those
// with a wrong checksum. It reads sentences without a checksum, except GSV, and also positions that the receiver marks
// as invalid. Other bytes may precede the sentence's "$" on its line. Its IStreamingConnectionClient::OnData returns
// E_FAIL for a sentence with an invalid number; the fields before that one are kept.
struct INMEAProcessor : IUnknown {
  static constexpr Guid iid{"8F56141B-3594-44D8-B8BC-330E0904C933"};
  virtual HRESULT GetSnapshot(ILocationSnapshot** snapshot) noexcept = 0;
};

struct INMEAProcessorSetup : IUnknown {
  static constexpr Guid iid{"52126BA0-FEE7-4082-8309-5032462C76EF"};
  // Replaces the connection with a stopped one. After a failure there is no connection. Waits for a call to the
  // listener on another thread. Do not call this on the service's provider: use ILocationService::Open.
  virtual HRESULT Setup(BSTR connectionString) noexcept = 0;
};

// --- The service ---------------------------------------------------------------------------------

// CLSID_LocationService is one object for the whole process, and may be used from any thread. Keep a reference for
// as long as you need it: DllCanUnloadNow closes and destroys a service that nobody holds. Remove your
// listeners before the process exits, or they may be called while its static objects are being destroyed.
//
// RemoveListener and Open may wait for a listener's call on another thread to return. Do not call them while
// holding a lock that a listener takes.
struct ILocationService : IUnknown {
  static constexpr Guid iid{"C4A4DADF-90CE-40CA-92CA-72690772722F"};
  // Starts a new provider, unless the service is already open on this string. An empty string closes the service.
  // If the string is invalid or the port cannot be opened, the service is left closed, without a spatial reference.
  // Opening the current string again only applies the properties. To reconnect after vornConnectionLost, call
  // AddListener again or the provider's Start.
  //
  // `properties` may be null. Values of other types than these are ignored:
  //   SPATIAL_REFERENCE   VT_UNKNOWN  what get_SpatialReference reports; each new provider resets it to WGS 1984
  //   ACCURACY_THRESHOLD  VT_R8       metres, raised to at least 0.01; later providers keep it
  //   ANTENNA_HEIGHT      VT_R8       metres; for the current provider only
  virtual HRESULT Open(BSTR connectionString, IPropertySet* properties) noexcept = 0;
  // Adding a listener twice registers it once. Restarts a provider that is stopped or has lost its port; if that
  // fails, the listener is still registered and the result is S_FALSE.
  virtual HRESULT AddListener(ILocationListener* listener) noexcept = 0;
  // When this returns, the listener is not called again, and no other thread is still calling it. Stops the
  // provider if no listener remains.
  virtual HRESULT RemoveListener(ILocationListener* listener) noexcept = 0;
  // These three return null while the service is closed.
  virtual HRESULT get_ConnectionString(BSTR* connectionString) noexcept = 0;
  virtual HRESULT get_Provider(ILocationProvider** provider) noexcept = 0;
  virtual HRESULT GetSnapshot(ILocationSnapshot** snapshot) noexcept = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;  // a copy, or null
  virtual HRESULT get_AccuracyThreshold(double* metres) noexcept = 0;                // 0 until Open has set one
};

// --- Finding a receiver --------------------------------------------------------------------------

// These leave a serial setting at its default, as does a null or empty parity or flow control.
inline constexpr uint32_t kDefaultBaudRate = 0xFFFFFFFF;
inline constexpr uint8_t kDefaultBits = 0xFF;

// CLSID_NMEAPortHelper.
struct INMEAPortHelper : IUnknown {
  static constexpr Guid iid{"9633EB73-9BAC-4093-B6A5-D3D13E00234D"};
  // Listens on ports 1 to 255 for the whole timeout. Returns those whose first whole line is a sentence that ends with
  // CR LF, as an ascending array of VT_I4. Skips ports that are in use or cannot be opened with these settings,
  // so an invalid setting gives an empty array and S_OK.
  virtual HRESULT FindPorts(uint32_t milliseconds, uint32_t baudRate, BSTR parity, uint8_t dataBits, uint8_t stopBits,
                            BSTR flowControl, SAFEARRAY** ports) noexcept = 0;
  // If `port` is not 1 to 255, searches for one second and uses the lowest port found. If there is none, returns
  // S_FALSE and does not write `connectionString`.
  virtual HRESULT BuildConnectionString(int32_t port, uint32_t baudRate, BSTR parity, uint8_t dataBits,
                                        uint8_t stopBits, BSTR flowControl, BSTR* connectionString) noexcept = 0;
};

}  // namespace vorn
