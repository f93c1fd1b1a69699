// The values that a receiver has reported. The processor keeps one Fix up to date, and each snapshot is a copy.
#pragma once

#include <optional>
#include <vector>

#include "platform/system/steady_clock.h"
#include "platform/values/date.h"

namespace vorn::nmea {

struct Satellite {
  int32_t prn;
  char system;  // the second letter of the talker, such as A in GA for Galileo: each system has its own numbers
  double elevation, azimuth;  // degrees
  int32_t snr;
  SteadyTime updatedAt;
};

// All numbers from a receiver or a stream are finite. Lengths are in metres.
struct Fix {
  // Recomputes dateTime from `time` and `date`. If one of them is missing, its last valid value is used. Most sentences
  // have only a time: `isDateNew` is false for them, and `date` then moves to the next day at midnight.
  void updateDateTime(bool isDateNew) noexcept;
  // Adds or replaces the satellite. If the table is full, the satellite that was updated longest ago is dropped.
  void putSatellite(const Satellite& satellite);

  std::optional<double> time;    // hhmmss.ss
  std::optional<uint32_t> date;  // ddmmyy
  std::optional<double> latitude, longitude;
  std::optional<double> altitude;  // of the antenna
  std::optional<double> geoidSeparation;
  std::optional<double> speed;  // km/h
  std::optional<double> course;
  std::optional<double> hdop, vdop, pdop;
  std::optional<double> horizontalAccuracy, verticalAccuracy;
  std::optional<int32_t> quality, satellitesUsed, stationId;
  std::optional<double> differentialAge;

  std::optional<double> dateTime = 0.0;  // a VARIANT date; missing while `time` or `date` is invalid
  SystemTime lastValidDateTime{.year = 1899, .month = 12, .day = 30};
  std::vector<Satellite> satellites;  // sorted by PRN and system
  std::optional<double> averageSnr;

  double accuracyThreshold = 10;
  double antennaHeight = 0;
};

}  // namespace vorn::nmea
