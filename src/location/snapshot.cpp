// A copy of a fix, with its getters and its byte form.
#include "location/snapshot.h"

#include <bit>
#include <cmath>
#include <istream>
#include <ostream>
#include <tuple>

#include <vorn/class_ids.h>
#include <vorn/geometry.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

using nmea::Fix;

// The byte form is these members in this order, with no header. Each is kAbsent, or kPresent and its bytes.
constexpr std::tuple kWrittenMembers{&Fix::time,
                                     &Fix::hdop,
                                     &Fix::vdop,
                                     &Fix::pdop,
                                     &Fix::speed,
                                     &Fix::course,
                                     &Fix::altitude,
                                     &Fix::geoidSeparation,
                                     &Fix::differentialAge,
                                     &Fix::horizontalAccuracy,
                                     &Fix::verticalAccuracy,
                                     &Fix::latitude,
                                     &Fix::longitude,
                                     &Fix::quality,
                                     &Fix::satellitesUsed,
                                     &Fix::stationId,
                                     &Fix::date};
// A present double takes nine bytes, the marker and eight of value, and an absent one takes only
// the marker. A fix with nothing known is therefore written as 17 markers.
constexpr char kPresent = 0x20, kAbsent = 0x2D;
static_assert(std::endian::native == std::endian::little, "The byte form is little-endian.");

// Visits the written members until `visit` returns false. Returns whether it reached the end.
template <class Visit>
bool forWrittenMembers(Fix& fix, Visit visit) {
  // The fold runs from left to right and stops at the first false, so the members after a failure
  // are neither written nor read.
  return std::apply([&](auto... member) { return (visit(fix.*member) && ...); }, kWrittenMembers);
}

template <class T>
bool writeMember(std::ostream& stream, const std::optional<T>& member) {
  stream.put(member ? kPresent : kAbsent);
  // These are the raw bytes in memory, so changing the type of a written member in Fix changes the
  // byte form too.
  if (member) stream.write(reinterpret_cast<const char*>(&*member), sizeof(T));
  return stream.good();
}

// Leaves the member unchanged if its bytes are damaged or cut off.
template <class T>
bool readMember(std::istream& stream, std::optional<T>& member) {
  // At the end of the stream this is EOF, which equals neither marker and so ends in the failing
  // branch.
  const int marker = stream.get();
  // Reading into a local keeps a partial or non-finite value out of the member.
  T value{};
  if (marker == kAbsent)
    member.reset();
  else if (marker == kPresent && stream.read(reinterpret_cast<char*>(&value), sizeof value) && std::isfinite(value))
    member = value;
  else
    stream.setstate(std::ios::failbit);
  return !stream.fail();
}

void setHas(VARIANT_BOOL* has, bool value) noexcept {
  if (has) *has = flag(value);
}

// The body of a getter.
template <class T>
HRESULT report(const std::optional<T>& member, T* value, VARIANT_BOOL* has) noexcept {
  // Set before the checks, so that it is false on both early returns.
  setHas(has, value && member);
  if (!value) return E_POINTER;
  // S_FALSE is a success code and *value is left untouched, so a caller has to look at this result
  // or at the flag before using the value.
  if (!member) return S_FALSE;
  *value = *member;
  return S_OK;
}

}  // namespace

// Has no lock. Only Read changes a snapshot, so threads can share one as long as none of them calls Read.
class NMEASnapshot final
    : public Implements<NMEASnapshot, Also<ILocationSnapshot, INMEASnapshot>, INMEASnapshot, INMEASnapshotNative> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NMEASnapshot, .name = u"NMEASnapshot"};
  NMEASnapshot() = default;
  explicit NMEASnapshot(const Fix& fix) : fix_(fix) {
    // Decided once, with the threshold at the time of the copy: a later put_AccuracyThreshold does
    // not change existing snapshots. An accuracy equal to the threshold counts as within it, and
    // an unknown accuracy leaves the answer unknown.
    if (fix.horizontalAccuracy) isWithinThreshold_ = flag(*fix.horizontalAccuracy <= fix.accuracyThreshold);
  }

  HRESULT GetPosition(WKSPoint* position, VARIANT_BOOL* has) noexcept override {
    std::optional<WKSPoint> point;
    // Longitude comes first, as x. The fields 4916.45,N and 12311.12,W give about (-123.1853,
    // 49.2742).
    if (fix_.longitude && fix_.latitude) point = WKSPoint{*fix_.longitude, *fix_.latitude};
    return report(point, position, has);
  }
  HRESULT get_Time(double* date, VARIANT_BOOL* has) noexcept override { return report(fix_.dateTime, date, has); }
  HRESULT get_Z(double* metres, VARIANT_BOOL* has) noexcept override { return get_Altitude(metres, has); }
  // In kilometres per hour, since storeSpeed has converted the knots: 10 knots are reported as
  // 18.52.
  HRESULT get_Speed(double* speed, VARIANT_BOOL* has) noexcept override { return report(fix_.speed, speed, has); }
  HRESULT get_Course(double* course, VARIANT_BOOL* has) noexcept override { return report(fix_.course, course, has); }
  HRESULT get_HDOP(double* dilution, VARIANT_BOOL* has) noexcept override { return report(fix_.hdop, dilution, has); }
  HRESULT get_VDOP(double* dilution, VARIANT_BOOL* has) noexcept override { return report(fix_.vdop, dilution, has); }
  HRESULT get_PDOP(double* dilution, VARIANT_BOOL* has) noexcept override { return report(fix_.pdop, dilution, has); }
  // A GGA sentence stores the receiver's own number, but storeDilutions may replace it with 1 for
  // a fix or 0 for none.
  HRESULT get_FixQuality(int32_t* quality, VARIANT_BOOL* has) noexcept override {
    return report(fix_.quality, quality, has);
  }
  HRESULT get_SatellitesUsed(int32_t* count, VARIANT_BOOL* has) noexcept override {
    return report(fix_.satellitesUsed, count, has);
  }
  HRESULT get_Altitude(double* metres, VARIANT_BOOL* has) noexcept override {
    // The fix keeps the altitude of the antenna, and the height is subtracted only here: 100 with
    // an antenna height of 2 gives 98.
    return report(fix_.altitude ? std::optional(*fix_.altitude - fix_.antennaHeight) : std::nullopt, metres, has);
  }
  HRESULT get_GeoidSeparation(double* metres, VARIANT_BOOL* has) noexcept override {
    return report(fix_.geoidSeparation, metres, has);
  }
  HRESULT get_DifferentialAge(double* seconds, VARIANT_BOOL* has) noexcept override {
    return report(fix_.differentialAge, seconds, has);
  }
  HRESULT get_StationID(int32_t* id, VARIANT_BOOL* has) noexcept override { return report(fix_.stationId, id, has); }
  HRESULT get_SatelliteCount(uint32_t* count, VARIANT_BOOL* has) noexcept override {
    // The count is always known, so an empty list reports 0 with S_OK and not S_FALSE.
    return report(std::optional(static_cast<uint32_t>(fix_.satellites.size())), count, has);
  }
  HRESULT GetSatellite(uint32_t index, int32_t* prn, double* elevation, double* azimuth, int32_t* snr,
                       VARIANT_BOOL* has) noexcept override {
    setHas(has, index < fix_.satellites.size());
    // Unlike in the other getters, null outputs are skipped; E_POINTER here means that the index
    // is past the end.
    if (index >= fix_.satellites.size()) return E_POINTER;
    const nmea::Satellite& satellite = fix_.satellites[index];
    if (prn) *prn = satellite.prn;
    if (elevation) *elevation = satellite.elevation;
    if (azimuth) *azimuth = satellite.azimuth;
    if (snr) *snr = satellite.snr;
    return S_OK;
  }
  HRESULT GetAccuracy(double* horizontal, double* vertical, VARIANT_BOOL* has) noexcept override {
    setHas(has, false);
    if (!horizontal || !vertical) return E_POINTER;
    // One accuracy is enough. After deriveAccuracyFromQuality only the horizontal one can be
    // known, and the caller's vertical variable then keeps its old value.
    if (!fix_.horizontalAccuracy && !fix_.verticalAccuracy) return S_FALSE;
    if (fix_.horizontalAccuracy) *horizontal = *fix_.horizontalAccuracy;
    if (fix_.verticalAccuracy) *vertical = *fix_.verticalAccuracy;
    setHas(has, true);
    return S_OK;
  }
  HRESULT get_AverageSNR(double* snr, VARIANT_BOOL* has) noexcept override { return report(fix_.averageSnr, snr, has); }
  HRESULT get_IsWithinAccuracyThreshold(VARIANT_BOOL* within, VARIANT_BOOL* has) noexcept override {
    // Turns the S_FALSE of an unknown answer into S_OK, so only the flag tells it apart.
    RETURN_IF_FAILED(report(isWithinThreshold_, within, has));
    return S_OK;
  }

  // The altitude is written without subtracting the antenna height. That height, the satellites,
  // their average SNR and the threshold result are not part of the byte form.
  HRESULT Write(std::ostream* stream) noexcept override {
    if (!stream) return E_POINTER;
    return attempt<INMEASnapshotNative>([&] {
      if (!forWrittenMembers(fix_, [&](const auto& member) { return writeMember(*stream, member); }))
        throw Failure(STG_E_WRITEFAULT);
    });
  }
  HRESULT Read(std::istream* stream) noexcept override {
    if (!stream) return E_POINTER;
    const HRESULT result = attempt<INMEASnapshotNative>([&] {
      if (!forWrittenMembers(fix_, [&](auto& member) { return readMember(*stream, member); }))
        throw Failure(STG_E_READFAULT);
    });
    // The combined date and time is not in the byte form, so it is derived again. This also
    // happens after a failure, because the members before the damaged one have already been
    // replaced.
    fix_.updateDateTime(true);
    return result;
  }

 private:
  Fix fix_;
  std::optional<VARIANT_BOOL> isWithinThreshold_;
};

// Copies the fix, so NMEAProcessor calls this while holding its lock.
Ref<ILocationSnapshot> nmea::snapshotOf(const Fix& fix) { return make<NMEASnapshot, INMEASnapshot>(fix); }

}  // namespace vorn
