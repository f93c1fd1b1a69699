/*
 * Finds coordinate systems by code or text, answers questions about them and projects points with
 * PROJ. A process-wide cache holds the systems, which consist of plain values and can be shared
 * between threads. PROJ's own objects belong to a context, so each thread has a Projector that
 * recreates them from a system's definition and caches transformations by the numbers of the two
 * systems. projectedVertices transforms a whole shape at once and leaves the points that fail to
 * PointProjection, which tries again beside them.
 */
#include "geometry/references/projection.h"

#include <proj.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <map>
#include <mutex>
#include <new>
#include <numbers>
#include <unordered_map>
#include <utility>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "geometry/references/proj_files.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

namespace vorn::geometry {
namespace {

struct ProjDeleter {
  void operator()(PJ* object) const noexcept { proj_destroy(object); }
  void operator()(PJ_CONTEXT* context) const noexcept { proj_context_destroy(context); }
};
using Object = std::unique_ptr<PJ, ProjDeleter>;

// Returns true for a definition of the form AUTHORITY:CODE, false for WKT.
bool isAuthorityCode(const std::string& definition) {
  // WKT may contain colons too, for example within a quoted name, so a bracket or a quote rules
  // out a code.
  return definition.find(':') != definition.npos && definition.find_first_of("[\"") == definition.npos;
}

// A per-thread PROJ context and cache: a transformation takes milliseconds to create and is not thread-safe.
class Projector {
 public:
  static Projector& ofThread() {
    auto& projector = ofThisThread<std::unique_ptr<Projector>>();
    if (!projector) projector.reset(new Projector);
    return *projector;
  }
  PJ_CONTEXT* context() const noexcept { return context_.get(); }

  // Returns null if PROJ does not know the code or cannot read the text, so callers must check the
  // result. EPSG:4326 is looked up as authority "EPSG" and code "4326".
  Object create(const std::string& definition) const {
    const size_t colon = definition.find(':');
    if (isAuthorityCode(definition))
      return Object(proj_create_from_database(context(), definition.substr(0, colon).c_str(),
                                              definition.c_str() + colon + 1, PJ_CATEGORY_CRS, false, nullptr));
    return Object(proj_create_from_wkt(context(), definition.c_str(), nullptr, nullptr, nullptr));
  }

  // The reference points into the cache, which a later call for another pair may clear. Copy the
  // pointer to keep a transformation for longer. The key has a direction: A to B and B to A are
  // separate entries.
  const std::shared_ptr<PJ>& transformation(const CoordinateSystem& from, const CoordinateSystem& to) {
    const std::pair key(from.number, to.number);
    if (const auto known = transformations_.find(key); known != transformations_.end()) return known->second;
    const Object source = create(from.definition), target = create(to.definition);
    if (!source || !target) throw Failure(error::InvalidSpatialReference);
    const Object plain(proj_create_crs_to_crs_from_pj(context(), source.get(), target.get(), nullptr, nullptr));
    // Normalize the axis order, so that X is always the easting or longitude.
    Object result(plain ? proj_normalize_for_visualization(context(), plain.get()) : nullptr);
    if (!result) throw Failure(error::SpatialReferencesDiffer);
    if (transformations_.size() >= kCapacity) transformations_.clear();
    return transformations_.emplace(key, std::move(result)).first->second;
  }

 private:
  static constexpr size_t kCapacity = 64;

  Projector() : context_(newContext()) {
    if (!context_) throw std::bad_alloc();
    // Failures show in the values that PROJ returns, so it need not print them as well.
    proj_log_level(context(), PJ_LOG_NONE);
    // PROJ must not fetch grids while it transforms.
    proj_context_set_enable_network(context(), false);
  }

  // Declared before the transformations, so that it is destroyed after them: they refer to this
  // context.
  std::unique_ptr<PJ_CONTEXT, ProjDeleter> context_;
  std::map<std::pair<uint64_t, uint64_t>, std::shared_ptr<PJ>> transformations_;
};

// A process-wide cache of coordinate systems, keyed by the code or string that they were requested with.
class Systems {
 public:
  System find(const std::string& key, const std::function<System()>& make) {
    {
      const std::lock_guard lock(mutex_);
      if (const auto known = systems_.find(key); known != systems_.end()) return known->second;
    }
    // The mutex is not held here, because `make` may call find again, as systemOfCode does through
    // systemOfText, and would wait for itself for ever. Two threads may therefore make the same
    // system. Then emplace keeps the first one and both threads return it. If `make` throws,
    // nothing is stored.
    System made = make();
    const std::lock_guard lock(mutex_);
    // Systems in use survive, since they are shared pointers. One that is requested again later
    // gets a new number, so that its transformations are created anew.
    if (systems_.size() >= kCapacity) systems_.clear();
    return systems_.emplace(key, std::move(made)).first->second;
  }

 private:
  static constexpr size_t kCapacity = 1024;
  std::mutex mutex_;
  std::unordered_map<std::string, System> systems_;
};
Systems& systems() {
  static Systems systems;
  return systems;
}

std::string stringOrEmpty(const char* text) { return text ? text : ""; }

// Unwraps a compound or bound coordinate system to its horizontal component.
Object horizontal(Object crs) {
  PJ_CONTEXT* context = Projector::ofThread().context();
  // Each round removes one layer. A compound system whose horizontal part is a bound system takes
  // two rounds, and the third returns the result. The limit ends the loop even if the nesting is
  // deeper. A null object, passed in or returned by PROJ, is returned as null.
  for (int depth = 0; crs && depth < 4; ++depth) switch (proj_get_type(crs.get())) {
      case PJ_TYPE_COMPOUND_CRS:
        crs.reset(proj_crs_get_sub_crs(context, crs.get(), 0));
        break;
      case PJ_TYPE_BOUND_CRS:
        crs.reset(proj_get_source_crs(context, crs.get()));
        break;
      default:
        return crs;
    }
  return crs;
}

// Returns null unless the system is geographic or projected (for a vertical system, for example).
std::shared_ptr<CoordinateSystem> describe(const PJ* crs) {
  // Atomic, because several threads may describe systems at the same time, outside the lock of the
  // cache. No two described systems share a number, which the keys of the transformations rely on.
  static std::atomic<uint64_t> lastNumber{0};
  PJ_CONTEXT* context = Projector::ofThread().context();
  auto system = std::make_shared<CoordinateSystem>();
  // A null object counts as unknown, so callers can pass on the result of a failed creation and
  // check only what this returns.
  switch (crs ? proj_get_type(crs) : PJ_TYPE_UNKNOWN) {
    case PJ_TYPE_GEOGRAPHIC_2D_CRS:
    case PJ_TYPE_GEOGRAPHIC_3D_CRS:
      system->kind = CoordinateSystem::Kind::Geographic;
      break;
    case PJ_TYPE_PROJECTED_CRS:
      system->kind = CoordinateSystem::Kind::Projected;
      break;
    default:
      return nullptr;
  }
  system->name = stringOrEmpty(proj_get_name(crs));
  const Object axes(proj_crs_get_coordinate_system(context, crs));
  const char* unit = nullptr;
  // The unit of the first axis stands for the whole system. The negated comparison also rejects a
  // factor that is not a number, since later code divides by it.
  if (!axes ||
      !proj_cs_get_axis_info(context, axes.get(), 0, nullptr, nullptr, nullptr, &system->unitFactor, &unit, nullptr,
                             nullptr) ||
      !(system->unitFactor > 0))
    return nullptr;
  system->unitName = stringOrEmpty(unit);
  system->number = ++lastNumber;
  return system;
}

bool isCode(std::string_view text) {
  // At most eight digits, so the largest code is 99999999 and std::stoi cannot overflow.
  return !text.empty() && text.size() < 9 && text.find_first_not_of("0123456789") == text.npos;
}

System fromAuthority(const std::string& authority, const std::string& code) {
  const std::string definition = authority + ":" + code;
  const Object crs = isCode(code) ? horizontal(Projector::ofThread().create(definition)) : nullptr;
  auto system = describe(crs.get());
  if (!system) throw Failure(error::InvalidSpatialReference, toUtf16(definition));
  // This is the code as requested, even if only the horizontal part of a compound system was
  // described. Code that creates the object again from the definition must therefore unwrap it
  // again, as geographicSystemOf does.
  system->definition = definition;
  system->authority = authority;
  system->code = std::stoi(code);
  return system;
}

// Returns the authority code that the system names, as AUTHORITY:CODE, if the two are equivalent. Otherwise returns an
// empty string.
std::string listedCodeOf(const PJ* crs) {
  // WKT can name a code and still differ from it in its parameters, so the code counts only if the
  // listed system is equivalent.
  const std::string authority = stringOrEmpty(proj_get_id_auth_name(crs, 0)),
                    code = stringOrEmpty(proj_get_id_code(crs, 0));
  if (authority.empty() || !isCode(code)) return {};
  const Projector& projector = Projector::ofThread();
  const Object listed = projector.create(authority + ":" + code);
  const bool matches = listed && proj_is_equivalent_to_with_ctx(projector.context(), crs, listed.get(),
                                                                PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
  return matches ? authority + ":" + code : std::string();
}

System fromWkt(const std::string& text) {
  Projector& projector = Projector::ofThread();
  Object crs = projector.create(text);
  // A compound system has a code of its own. Without one, only its horizontal component is used.
  for (const bool isWhole : {true, false}) {
    if (!isWhole) crs = horizontal(std::move(crs));
    if (!crs) throw Failure(error::InvalidSpatialReference);
    // Continuing with the code gives the same object, and so the same number, as a direct request
    // for that code. Transformations are then shared between the two.
    if (const std::string code = listedCodeOf(crs.get()); !code.empty()) return systemOfText(code);
  }
  auto system = describe(crs.get());
  if (!system) throw Failure(error::InvalidSpatialReference);
  system->definition = stringOrEmpty(proj_as_wkt(projector.context(), crs.get(), PJ_WKT2_2019, nullptr));
  if (system->definition.empty()) throw Failure(error::InvalidSpatialReference);
  return system;
}

}  // namespace

const System& undefinedSystem() {
  static const System system = std::make_shared<CoordinateSystem>();
  return system;
}

System systemOfCode(int32_t code) {
  const std::string key = std::to_string(code);
  return systems().find("code " + key, [&] {
    const Projector& projector = Projector::ofThread();
    const std::unique_ptr<char*, void (*)(char**)> others(proj_get_authorities_from_database(projector.context()),
                                                          proj_string_list_destroy);
    // EPSG comes first, so 4326 means EPSG:4326. Other authorities are tried in the order in which
    // PROJ lists them, and the first that has the code wins. The test only shows that the code
    // exists. systemOfText still throws if it names something else than a geographic or projected
    // system.
    if (projector.create("EPSG:" + key)) return systemOfText("EPSG:" + key);
    for (char** other = others.get(); other && *other; ++other)
      if (const std::string definition = *other + (":" + key); projector.create(definition))
        return systemOfText(definition);
    throw Failure(error::InvalidSpatialReference, u"code " + toUtf16(key));
  });
}

System systemOfText(std::string_view text) {
  if (text.empty()) return undefinedSystem();
  const std::string key(text);
  // The whole text is the key. WKT that differs only in its spacing makes another entry, though
  // both lead to the same system if they match a listed code.
  return systems().find(key, [&] {
    const size_t colon = key.find(':');
    return isAuthorityCode(key) ? fromAuthority(key.substr(0, colon), key.substr(colon + 1)) : fromWkt(key);
  });
}

std::string textOf(const CoordinateSystem& system) {
  if (system.kind == CoordinateSystem::Kind::Undefined) return {};
  const Projector& projector = Projector::ofThread();
  const Object crs = projector.create(system.definition);
  const char* const options[] = {"MULTILINE=NO", nullptr};
  const char* text = crs ? proj_as_wkt(projector.context(), crs.get(), PJ_WKT2_2019, options) : nullptr;
  if (!text) throw Failure(error::InvalidSpatialReference);
  // The text belongs to `crs`. The returned string copies it before `crs` is destroyed.
  return text;
}

System geographicSystemOf(const CoordinateSystem& projected) {
  const Projector& projector = Projector::ofThread();
  const Object crs = horizontal(projector.create(projected.definition));
  const Object base(crs ? proj_crs_get_geodetic_crs(projector.context(), crs.get()) : nullptr);
  const char* text = base ? proj_as_wkt(projector.context(), base.get(), PJ_WKT2_2019, nullptr) : nullptr;
  if (!text) throw Failure(error::InvalidSpatialReference);
  // Goes through the cache, so that all projections of one listed geographic system share that
  // system.
  return systemOfText(text);
}

namespace {

Object conversionOf(const CoordinateSystem& projected) {
  const Projector& projector = Projector::ofThread();
  const Object crs = horizontal(projector.create(projected.definition));
  Object conversion(crs ? proj_crs_get_coordoperation(projector.context(), crs.get()) : nullptr);
  if (!conversion) throw Failure(error::InvalidSpatialReference);
  return conversion;
}

}  // namespace

WKSPoint originOf(const CoordinateSystem& projected) {
  const Projector& projector = Projector::ofThread();
  const Object conversion = conversionOf(projected);
  // A coordinate stays 0 if the projection has no parameter for it. The others are multiplied by
  // their unit's factor, so the result is in radians: a central meridian of 9 degrees gives about
  // 0.157.
  WKSPoint origin{0, 0};
  // The origin precedes other angles, such as standard parallels, so the parameters are read backwards.
  for (int i = proj_coordoperation_get_param_count(projector.context(), conversion.get()); i-- > 0;) {
    const char* name = nullptr;
    double value = 0, factor = 0;
    proj_coordoperation_get_param(projector.context(), conversion.get(), i, &name, nullptr, nullptr, &value, nullptr,
                                  &factor, nullptr, nullptr, nullptr, nullptr);
    // Projections that only PROJ defines have its own short names.
    const std::string parameter = stringOrEmpty(name);
    if (parameter.starts_with("Longitude of") || parameter == "lon_0") origin.X = value * factor;
    if (parameter.starts_with("Latitude of") || parameter == "lat_0") origin.Y = value * factor;
  }
  return origin;
}

bool isInterrupted(const CoordinateSystem& projected) {
  const Object conversion = conversionOf(projected);
  const char* method = nullptr;
  proj_coordoperation_get_method_info(Projector::ofThread().context(), conversion.get(), &method, nullptr, nullptr);
  return stringOrEmpty(method).starts_with("Interrupted");
}

WKSEnvelope areaOfUse(const CoordinateSystem& system) {
  PJ_CONTEXT* context = Projector::ofThread().context();
  const Object crs = horizontal(Projector::ofThread().create(system.definition));
  const Object meridian(crs ? proj_get_prime_meridian(context, crs.get()) : nullptr);
  WKSEnvelope area;
  double longitude = 0, factor = 0;
  if (!meridian || !proj_prime_meridian_get_parameters(context, meridian.get(), &longitude, &factor, nullptr) ||
      !proj_get_area_of_use(context, crs.get(), &area.XMin, &area.YMin, &area.XMax, &area.YMax, nullptr) ||
      area.XMin < -180)  // PROJ reports unknown bounds as -1000
    return {};
  // PROJ counts the area from Greenwich, but the system counts from its own prime meridian. With
  // Paris, at about 2.34 degrees east, a bound of 5 becomes 2.66.
  const double shift = proj_todeg(longitude * factor);
  // An area across the date line has its western bound above its eastern one. Adding a turn puts
  // them in order: 170 to -170 becomes 170 to 190.
  return {area.XMin - shift, area.YMin, area.XMax - shift + (area.XMax < area.XMin ? 360 : 0), area.YMax};
}

std::string versionOfAuthority(const std::string& authority) {
  return stringOrEmpty(
      proj_context_get_database_metadata(Projector::ofThread().context(), (authority + ".VERSION").c_str()));
}

// The factors of degrees and grads are rounded, but a turn must be exact.
double turnOf(const CoordinateSystem& geographic) noexcept {
  // Rounds to nine decimals. A factor of 0.0174532925199433 gives exactly 360, and
  // 0.015707963267949 exactly 400.
  return std::round(2e9 * std::numbers::pi / geographic.unitFactor) / 1e9;
}

// One millimetre in the unit of the system. That is about 0.0033 for feet. For degrees, the length
// is first divided by the radius of the earth, which gives about 9e-9.
double defaultTolerance(const CoordinateSystem& system) noexcept {
  constexpr double kMetres = 0.001, kEarthRadius = 6378137;
  if (system.kind == CoordinateSystem::Kind::Geographic) return kMetres / kEarthRadius / system.unitFactor;
  return kMetres / system.unitFactor;
}

namespace {

// Transforms the points in place. Those outside the projection become infinite.
void transformAll(std::span<WKSPoint> points, PJ* transformation, PJ_DIRECTION direction) {
  // Clears the error that an earlier point may have left on this cached object.
  proj_errno_reset(transformation);
  proj_trans_generic(transformation, direction, &points[0].X, sizeof(WKSPoint), points.size(), &points[0].Y,
                     sizeof(WKSPoint), points.size(), nullptr, 0, 0, nullptr, 0, 0);
}

// Projects a rectangle so that the result covers its whole area, not only its corners. The sides are sampled at
// two densities. Doubling the density cuts the sampling error to a quarter, so widening the result by the
// difference covers the rest. Geographic results are not widened beyond the extent of the world.
WKSEnvelope projectBounds(PJ* transformation, const WKSEnvelope& from, const CoordinateSystem& to) {
  const auto imageWith = [&](int pointsBetween) {
    WKSEnvelope image;
    if (!proj_trans_bounds(Projector::ofThread().context(), transformation, PJ_FWD, from.XMin, from.YMin, from.XMax,
                           from.YMax, &image.XMin, &image.YMin, &image.XMax, &image.YMax, pointsBetween))
      throw Failure(E_FAIL, u"The envelope cannot be projected to the target coordinate system.");
    return image;
  };
  // These points lie between the corners, so the sides are cut into 22 and 44 pieces, which is
  // exactly double.
  const WKSEnvelope coarse = imageWith(21), fine = imageWith(43);
  const bool isGeographic = to.kind == CoordinateSystem::Kind::Geographic;
  const double half = isGeographic ? turnOf(to) / 2 : std::numeric_limits<double>::infinity();
  const auto side = [&](double WKSEnvelope::*bound, double end) {
    // If the true bound is 100 and the coarse one 99, the fine one is about 99.75. Adding the
    // difference of 0.75 gives 100.5, which covers the true bound. At a latitude, the result would
    // stop at 90. A fine bound that already lies beyond the end is kept.
    const double last = fine.*bound, beyond = 2 * last - coarse.*bound;
    return beyond < last ? std::max(beyond, std::min(last, -end)) : std::min(beyond, std::max(last, end));
  };
  // For a geographic target, PROJ returns the western bound above the eastern one if the area
  // crosses the date line. An envelope cannot express that, so it gets the full circle: 170 to
  // -170 becomes -180 to 180.
  const bool overDateLine = fine.XMin > fine.XMax;
  return {overDateLine ? -half : side(&WKSEnvelope::XMin, half), side(&WKSEnvelope::YMin, half / 2),
          overDateLine ? half : side(&WKSEnvelope::XMax, half), side(&WKSEnvelope::YMax, half / 2)};
}

}  // namespace

std::vector<WKSPoint> projectedVertices(const Shape& shape, const System& from, const System& to) {
  // The plain pointer stays valid, since PointProjection below asks for the same pair, which is
  // found without clearing the cache.
  PJ* transformation = Projector::ofThread().transformation(*from, *to).get();
  std::vector<WKSPoint> points = shape.points;
  if (shape.type == vornGeometryEnvelope) {
    points = makeEnvelope(projectBounds(transformation, boundsOf(shape), *to)).points;
  } else {
    transformAll(points, transformation, PJ_FWD);
    // A failed point has lost its coordinates in `points`, so the second attempt starts from the
    // shape, which is unchanged.
    for (size_t i = 0; i < points.size(); ++i)
      if (!isFinite(points[i])) points[i] = PointProjection(from, to)(shape.points[i]);
  }
  // One vertex without an image fails the whole call, so the caller never gets part of a shape.
  for (const WKSPoint& point : points)
    if (!isFinite(point))
      throw Failure(E_FAIL, toUtf16("A vertex cannot be projected from " + from->name + " to " + to->name + "."));
  return points;
}

// For a projected target the pole is infinite, so no Y counts as near it. If the systems need no
// projection, the transformation stays null and points come back unchanged.
PointProjection::PointProjection(const System& from, const System& to)
    : isFromMap_(from->kind == CoordinateSystem::Kind::Projected),
      pole_(to->kind == CoordinateSystem::Kind::Geographic ? turnOf(*to) / 4 : INFINITY) {
  if (needsProjection(from, to)) transformation_ = Projector::ofThread().transformation(*from, *to);
}

WKSPoint PointProjection::operator()(WKSPoint point) const {
  constexpr double kLeastMargin = 1e-10, kMostMargin = 1e-6, kNearPole = 1 - 1e-3;
  WKSPoint image = transform(point, true);
  // A point on the edge of a map may have no inverse, so it moves towards the map's zero point in
  // growing steps. At 20,000,000 metres, the first step is 2 millimetres. Near the pole, above
  // 89.91 degrees, the latitude of such a moved point becomes exactly 90. Points that succeed at
  // once are not altered.
  for (double margin = kLeastMargin; isFromMap_ && !isFinite(image) && margin <= kMostMargin; margin *= 10) {
    image = transform({(1 - margin) * point.X, (1 - margin) * point.Y}, true);
    // On an equal-area map, a millimetre beside the pole is a hundred metres on the earth.
    if (isFinite(image) && std::abs(image.Y) > kNearPole * pole_) image.Y = std::copysign(pole_, image.Y);
  }
  return image;
}

WKSPoint PointProjection::transform(WKSPoint point, bool isForward) const {
  if (transformation_) transformAll({&point, 1}, transformation_.get(), isForward ? PJ_FWD : PJ_INV);
  return point;
}

}  // namespace vorn::geometry
