/*
 * Translates shapes to and from JSON objects with a type name, Z and M flags and nested coordinate
 * arrays. A table gives the nesting for each supported type, and both directions branch on it down
 * to single vertices and numbers. Reading takes the flags before the coordinates, since they
 * decide how many numbers a vertex must have. Faults are thrown as Failure, so callers must catch
 * them.
 */
#include "geometry/formats/json_form.h"

#include <algorithm>
#include <cmath>

#include <vorn/errors.h>

#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn::geometry {
namespace {

// What the outermost "coordinates" array holds: one vertex's numbers, a list of vertices, or a list of parts.
enum class Nesting { Vertex, Vertices, Parts };
struct Kind {
  vornGeometryType type;
  const char16_t* name;
  Nesting nesting;
};
// Types not listed here, such as paths and rings, make kindOf throw in both directions.
constexpr Kind kKinds[] = {
    {vornGeometryPoint, u"Point", Nesting::Vertex},         {vornGeometryMultipoint, u"Multipoint", Nesting::Vertices},
    {vornGeometryEnvelope, u"Envelope", Nesting::Vertices}, {vornGeometryPolyline, u"Polyline", Nesting::Parts},
    {vornGeometryPolygon, u"Polygon", Nesting::Parts},
};
const Kind& kindOf(vornGeometryType type) {
  const auto kind = std::ranges::find(kKinds, type, &Kind::type);
  if (kind == std::end(kKinds)) throw Failure(error::GeometryTypeUnsupported);
  return *kind;
}

constexpr char16_t kType[] = u"type", kHasZ[] = u"hasZ", kHasM[] = u"hasM", kCoordinates[] = u"coordinates";
constexpr char16_t kInfinity[] = u"INF", kNegativeInfinity[] = u"-INF";

// --- Writing -------------------------------------------------------------------------------------

void addNumber(IJSONArray& list, double number) {
  // JSON numbers can't express NaN or infinity, so NaN becomes null and the infinities become
  // text. numberAt reverses this.
  Variant value(number);
  if (std::isnan(number)) value = Variant::null();
  if (std::isinf(number)) value = Variant(number > 0 ? kInfinity : kNegativeInfinity);
  check(list.AddVariant(&value));
}

void writeVertex(const Shape& shape, size_t index, IJSONArray& numbers) {
  addNumber(numbers, shape.points[index].X);
  addNumber(numbers, shape.points[index].Y);
  if (shape.hasZ) addNumber(numbers, shape.z[index]);
  if (shape.hasM) addNumber(numbers, shape.m[index]);
}

void writePart(const Shape& shape, size_t part, IJSONArray& vertices) {
  const Range range = shape.part(part);
  // Each vertex gets an inner array of its own: two vertices without Z and M give [[1, 2], [3,
  // 4]].
  for (size_t i = range.begin; i < range.end; ++i) writeVertex(shape, i, *ask(vertices, &IJSONArray::AddNewArray));
}

// --- Reading -------------------------------------------------------------------------------------

void require(bool condition, const char16_t* fault) {
  if (!condition) throw Failure(E_INVALIDARG, fault);
}

int32_t countOf(IJSONArray& list) { return ask(list, &IJSONArray::get_Count); }

Ref<IJSONArray> listAt(IJSONArray& lists, int32_t index) {
  Ref<IJSONArray> list;
  // A null list behind a success code is refused too, so callers may dereference the result.
  require(hasValue(lists.GetAsArray(index, list.out())) && list, u"The coordinates are not nested deeply enough.");
  return list;
}

double numberAt(IJSONArray& numbers, int32_t index) {
  using Limits = std::numeric_limits<double>;
  Variant value;
  check(numbers.GetValue(index, &value));
  if (value.vt == VT_R8) return value.dblVal;
  // A number such as 5 may be held as an integer instead of a double, so whole numbers are
  // accepted as well.
  if (const auto whole = wholeNumberOf(value)) return static_cast<double>(*whole);
  if (value.isNull()) return Limits::quiet_NaN();
  // Any other kind of value becomes an empty text here and fails the test below.
  const std::u16string_view text = value.vt == VT_BSTR ? view(value.bstrVal) : u"";
  require(text == kInfinity || text == kNegativeInfinity, u"A coordinate is not a number.");
  return text == kInfinity ? Limits::infinity() : -Limits::infinity();
}

void readVertex(IJSONArray& numbers, Shape& shape) {
  // The count must be exact: with Z and M a vertex has 4 numbers. M sits at index 3 after Z, or at
  // index 2 without it.
  require(countOf(numbers) == 2 + shape.hasZ + shape.hasM, u"A vertex has too few or too many numbers.");
  shape.points.push_back({numberAt(numbers, 0), numberAt(numbers, 1)});
  // This also rejects null and the infinity texts for X and Y, which numberAt lets through for Z
  // and M.
  require(shape.isValidVertex(shape.points.back()), u"X and Y of a vertex must be finite.");
  if (shape.hasZ) shape.z.push_back(numberAt(numbers, 2));
  if (shape.hasM) shape.m.push_back(numberAt(numbers, 2 + shape.hasZ));
}

void readPart(IJSONArray& vertices, Shape& shape) {
  const size_t begin = shape.points.size();
  const int32_t count = countOf(vertices);
  require(count > 0, u"A part has no vertices.");
  // The start is taken before the part's vertices are added. The first part starts at 0 and gets
  // no entry, so parts of 4 and 3 vertices give breaks {4}.
  if (begin) shape.breaks.push_back(static_cast<uint32_t>(begin));
  for (int32_t i = 0; i < count; ++i) readVertex(*listAt(vertices, i), shape);
  require(shape.type != vornGeometryEnvelope || count == 2, u"An envelope must have two corners.");
  // A single vertex would equal itself, so a ring needs more than one.
  require(!shape.hasRings() || (count > 1 && shape.points[begin] == shape.points.back()),
          u"A ring must end at its first vertex.");
}

// Reads a member of the object. Returns false if it is absent, and throws if it has the wrong type.
template <class T>
bool member(IJSONObject& json, const char16_t* name, HRESULT (IJSONObject::*get)(BSTR, T*, VARIANT_BOOL*) noexcept,
            T* value) {
  VARIANT_BOOL found = VARIANT_FALSE;
  if (const HRESULT result = (json.*get)(BString(name), value, &found); failed(result))
    throw Failure(result, std::u16string(u"The member \"") + name + u"\" has the wrong type.");
  return found;
}

// An absent flag counts as false, which is why writeJson can leave out flags that aren't set.
bool isSet(IJSONObject& json, const char16_t* name) {
  VARIANT_BOOL value = VARIANT_FALSE;
  return member(json, name, &IJSONObject::TryGetAsBoolean, &value) && value;
}

}  // namespace

void writeJson(const Shape& shape, IJSONObject& json) {
  const Kind& kind = kindOf(shape.type);
  check(json.PutString(BString(kType), BString(kind.name)));
  if (shape.hasZ) check(json.PutBoolean(BString(kHasZ), VARIANT_TRUE));
  if (shape.hasM) check(json.PutBoolean(BString(kHasM), VARIANT_TRUE));
  Ref<IJSONArray> list;
  check(json.PutNewArray(BString(kCoordinates), list.out()));
  // An empty shape keeps its type, its flags and an empty coordinates array, which readJson turns
  // back into an empty shape.
  if (shape.isEmpty()) return;
  if (kind.nesting == Nesting::Vertex) return writeVertex(shape, 0, *list);
  if (kind.nesting == Nesting::Vertices) return writePart(shape, 0, *list);
  for (size_t part = 0; part < shape.partCount(); ++part) writePart(shape, part, *ask(*list, &IJSONArray::AddNewArray));
}

Shape readJson(IJSONObject& json, vornGeometryType type) {
  const Kind& kind = kindOf(type);
  // A missing type name is accepted; only a different one is refused.
  if (BString name; member(json, kType, &IJSONObject::TryGetAsString, name.out()) && name.view() != kind.name)
    throw Failure(E_INVALIDARG, std::u16string(u"The geometry is not of type ") + kind.name + u".");
  Shape shape(type);
  shape.setZAware(isSet(json, kHasZ));
  shape.setMAware(isSet(json, kHasM));
  Ref<IJSONArray> list;
  if (!member(json, kCoordinates, &IJSONObject::TryGetAsArray, list.out()))
    throw Failure(error::MissingJsonParameter, kCoordinates);
  // This counts numbers for a point, vertices for a multipoint or envelope, and parts otherwise;
  // zero means an empty shape in each case.
  const int32_t count = countOf(*list);
  if (count == 0) return shape;
  if (kind.nesting == Nesting::Vertex)
    readVertex(*list, shape);
  else if (kind.nesting == Nesting::Vertices)
    readPart(*list, shape);
  else
    for (int32_t part = 0; part < count; ++part) readPart(*listAt(*list, part), shape);
  return shape;
}

}  // namespace vorn::geometry
