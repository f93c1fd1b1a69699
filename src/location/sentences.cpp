#include "location/sentences.h"

#include <algorithm>
#include <span>

#include "location/sentence_fields.h"

namespace vorn::nmea {
namespace {

constexpr double kKilometresPerNauticalMile = 1.852;
constexpr double kMetresPerDilution = 4.7;  // the assumed error of one range measurement
constexpr std::chrono::seconds kSatelliteLifetime(120);

// One sentence while it is being read.
struct Sentence {
  SentenceFields fields;
  const char system;  // see Satellite
  ReceiverState& state;
  const SteadyTime now;
  Fix& fix = state.fix;
  std::optional<int32_t> fixMode;  // of a GSA sentence: 1 is no fix, 2 two-dimensional, 3 three-dimensional
  bool hasDate = false;
  bool endsGroup = true;
};

// --- Readers of fields ----------------------------------------------------------------------------

template <int count>
void skip(Sentence& sentence) {
  for (int i = 0; i < count; ++i) sentence.fields.next();
}

template <class T>
void readInto(std::optional<T>& member, Sentence& sentence) {
  member = sentence.fields.nextNumber<T>();
}
template <auto member>
void store(Sentence& sentence) {
  readInto(sentence.fix.*member, sentence);
}

// Reads two fields: degrees and minutes (dddmm.mmmm), and the hemisphere.
std::optional<double> readAngle(SentenceFields& fields, double limit) {
  const std::string_view text = fields.next();
  const bool hasHemisphereField = !fields.atEnd();
  const std::string_view hemisphere = fields.next();
  const size_t point = text.find('.');
  if (point == text.npos || text.size() < 2 || !hasHemisphereField) return std::nullopt;

  const size_t degreeDigits = point > 2 ? point - 2 : 0;
  const double degrees = degreeDigits ? numberOf<double>(text.substr(0, degreeDigits)) : 0;
  const double minutes = numberOf<double>(text.substr(degreeDigits));
  const double angle = degrees + minutes / 60;
  // Some receivers round the minutes up to 60.
  if (std::signbit(degrees) || minutes < 0 || minutes > 60 || angle > limit) throw Failure(E_FAIL);
  return hemisphere == "S" || hemisphere == "W" ? -angle : angle;
}

// Stores neither coordinate unless both can be read, so that a position never mixes two sentences.
void storePosition(Sentence& sentence) {
  const std::optional<double> latitude = readAngle(sentence.fields, 90);
  sentence.fix.longitude = readAngle(sentence.fields, 180);
  sentence.fix.latitude = latitude;
}

void storeSpeed(Sentence& sentence) {
  store<&Fix::speed>(sentence);
  if (sentence.fix.speed) *sentence.fix.speed *= kKilometresPerNauticalMile;
}

void storeDate(Sentence& sentence) {
  store<&Fix::date>(sentence);
  sentence.hasDate = sentence.fix.date.has_value();
}

void readFixMode(Sentence& sentence) { readInto(sentence.fixMode, sentence); }
bool hasFixMode(const Sentence& sentence) { return sentence.fixMode == 2 || sentence.fixMode == 3; }

// --- Accuracy -------------------------------------------------------------------------------------

void deriveAccuracyFromQuality(Sentence& sentence) {
  if (sentence.state.reportsErrors) return;
  Fix& fix = sentence.fix;
  fix.horizontalAccuracy = fix.verticalAccuracy = std::nullopt;
  // Autonomous, differential, and the two kinds of real-time kinematic fix.
  const bool isMeasured = fix.quality == 1 || fix.quality == 2 || fix.quality == 4 || fix.quality == 5;
  if (isMeasured && fix.hdop) fix.horizontalAccuracy = *fix.hdop * kMetresPerDilution;
}

// A receiver sends a GSA sentence for each satellite system, and those of the systems that it does not use have no fix.
// So the fix is lost only if no system has had one since the previous sentence of the same system.
bool isOfUnusedSystem(Sentence& sentence) {
  // Some receivers use the talker GN for all systems. The newer ones of them add the system's number.
  const std::string_view number = sentence.fields.next();
  const char system = number.empty() ? sentence.system : number.front();
  std::string& systems = sentence.state.systemsSinceFix;
  if (hasFixMode(sentence)) systems = system == 'N' ? std::string() : std::string(1, system);
  const int unusedSystems = system == 'N' ? 2 : 1;  // sentences without a number can be those of three systems
  if (sentence.fixMode != 1 || std::ranges::count(systems, system) >= unusedSystems) return false;
  systems += system;
  return sentence.fix.quality.value_or(0) > 0;
}

// Reads four fields: the dilutions of position, horizontal and vertical, and the system. Only GGA sentences report the
// number of satellites. Without them, this is also how a lost fix is noticed.
void storeDilutions(Sentence& sentence) {
  Fix& fix = sentence.fix;
  const auto pdop = sentence.fields.nextNumber<double>();
  const auto hdop = sentence.fields.nextNumber<double>();
  const auto vdop = sentence.fields.nextNumber<double>();
  if (isOfUnusedSystem(sentence)) return;
  fix.pdop = pdop;
  fix.hdop = hdop;
  fix.vdop = vdop;
  const bool hasFix = hasFixMode(sentence), lostFix = sentence.fixMode == 1 && !fix.satellitesUsed;
  if (!(hasFix || lostFix) || (sentence.state.reportsErrors && fix.satellitesUsed)) return;
  fix.quality = hasFix;
  if (sentence.state.reportsErrors) return;
  fix.horizontalAccuracy = fix.verticalAccuracy = std::nullopt;
  if (!hasFix || !fix.hdop || !fix.vdop) return;
  fix.horizontalAccuracy = *fix.hdop * kMetresPerDilution;
  fix.verticalAccuracy = *fix.vdop * kMetresPerDilution;
}

// Reads three fields: the errors of latitude, longitude and altitude.
void storeErrors(Sentence& sentence) {
  const auto north = sentence.fields.nextNumber<double>();
  const auto east = sentence.fields.nextNumber<double>();
  sentence.fix.verticalAccuracy = sentence.fields.nextNumber<double>();
  sentence.state.reportsErrors = north && east;
  sentence.fix.horizontalAccuracy.reset();
  if (north && east) sentence.fix.horizontalAccuracy = std::sqrt(*east * *east + *north * *north);
}

// --- Satellites -----------------------------------------------------------------------------------

void updateAverageSnr(Fix& fix) {
  uint32_t sum = 0;
  for (const Satellite& satellite : fix.satellites) sum += static_cast<uint32_t>(satellite.snr);
  fix.averageSnr.reset();
  if (!fix.satellites.empty()) fix.averageSnr = sum / static_cast<double>(fix.satellites.size());
}

void purgeSatellitesIfDue(ReceiverState& state, SteadyTime now) {
  if (std::chrono::floor<std::chrono::seconds>(now - state.satellitesPurgedAt) <= kSatelliteLifetime) return;
  state.satellitesPurgedAt = now;
  std::erase_if(state.fix.satellites, [&](const Satellite& each) { return now - each.updatedAt > kSatelliteLifetime; });
}

// Reads all fields of a GSV sentence: the size of its group, its number in the group, the satellite count, and then
// four fields for each satellite.
void storeSatellites(Sentence& sentence) {
  SentenceFields& fields = sentence.fields;
  sentence.endsGroup = false;
  if (!fields.hasChecksum()) return;  // the list may be cut off
  const auto groupSize = fields.nextNumber<int32_t>();
  const auto number = fields.nextNumber<int32_t>();
  skip<1>(sentence);
  while (!fields.atEnd()) {
    const std::string_view prn = fields.next(), elevation = fields.next(), azimuth = fields.next(), snr = fields.next();
    if (prn.empty() || elevation.empty() || azimuth.empty() || snr.empty()) continue;
    sentence.fix.putSatellite({numberOf<int32_t>(prn), sentence.system, numberOf<double>(elevation),
                               numberOf<double>(azimuth), numberOf<int32_t>(snr), sentence.now});
  }
  if (number != groupSize) return;
  sentence.endsGroup = true;
  updateAverageSnr(sentence.fix);
  purgeSatellitesIfDue(sentence.state, sentence.now);
}

// --- The sentence types ---------------------------------------------------------------------------

// Each type lists its steps, in the order of the fields that follow the address.
using Step = void (*)(Sentence&);
constexpr Step kGga[] = {store<&Fix::time>,
                         storePosition,
                         store<&Fix::quality>,
                         store<&Fix::satellitesUsed>,
                         store<&Fix::hdop>,
                         store<&Fix::altitude>,
                         skip<1>,
                         store<&Fix::geoidSeparation>,
                         skip<1>,
                         store<&Fix::differentialAge>,
                         store<&Fix::stationId>,
                         deriveAccuracyFromQuality};
constexpr Step kGll[] = {storePosition, store<&Fix::time>};
constexpr Step kGsa[] = {skip<1>, readFixMode, skip<12>, storeDilutions};
constexpr Step kGsv[] = {storeSatellites};
constexpr Step kRmc[] = {store<&Fix::time>, skip<1>, storePosition, storeSpeed, store<&Fix::course>, storeDate};
constexpr Step kGst[] = {store<&Fix::time>, skip<4>, storeErrors};

constexpr std::pair<std::string_view, std::span<const Step>> kSentenceTypes[] = {
    {"GGA", kGga}, {"GLL", kGll}, {"GSA", kGsa}, {"GSV", kGsv}, {"RMC", kRmc}, {"GST", kGst}};

// An unknown type has no steps.
std::span<const Step> stepsFor(std::string_view line) {
  const std::string_view afterTalker = line.substr(3);
  for (const auto& [type, steps] : kSentenceTypes)
    if (afterTalker.starts_with(type)) return steps;
  return {};
}

}  // namespace

bool applySentence(std::string_view line, SteadyTime now, ReceiverState& state) {
  Sentence sentence{SentenceFields(line), line[2], state, now};
  if (sentence.fields.passesChecksum()) {
    skip<1>(sentence);  // the address
    for (const Step step : stepsFor(line)) step(sentence);
  }
  state.fix.updateDateTime(sentence.hasDate);
  return sentence.endsGroup;
}

}  // namespace vorn::nmea
