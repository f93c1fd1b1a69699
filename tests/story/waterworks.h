// Helpers that keep the story short. Like any host, they use only the public headers.
#pragma once

#include <cstdio>
#include <initializer_list>
#include <source_location>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/workspace.h>

#include "../../examples/host.h"

namespace waterworks {

using namespace vorn;
using host::textOf;

using Lines = std::vector<std::string>;
using Columns = std::vector<const char16_t*>;

// --- Calls -------------------------------------------------------------------------------------------
// Unlike the helpers of the examples, these say where a call has failed.

inline void check(HRESULT result, std::source_location caller = std::source_location::current()) {
  // The default argument is evaluated where check is called, so the message names the caller's
  // line. For a call inside a helper of this header, that is the helper's line.
  if (succeeded(result)) return;
  // Needs 11 characters: "0x", eight digits and the terminating zero.
  char code[16];
  // A failed result is negative, and the cast shows its usual form, such as 0x80004002 for
  // E_NOINTERFACE.
  std::snprintf(code, sizeof code, "0x%08X", static_cast<unsigned>(result));
  throw std::runtime_error(std::string(caller.file_name()) + ":" + std::to_string(caller.line()) + ": " + code + " " +
                           host::lastError());
}
// The end of an enumeration is S_FALSE, which counts as success. It ends a loop, whereas a real
// failure throws and can't be mistaken for the end.
[[nodiscard]] inline bool fetched(HRESULT result) {
  check(result);
  return result == S_OK;
}
template <class I>
Ref<I> make(const Guid& clsid) {
  Ref<I> object;
  check(create(clsid, object));
  return object;
}
template <class I, class J>
Ref<I> as(const Ref<J>& object) {
  // A missing interface leaves the reference null. This is turned into an exception, so callers
  // get a reference that they can use without a test.
  Ref<I> result = query<I>(object);
  check(result ? S_OK : E_NOINTERFACE);
  return result;
}

// Calls a getter of any interface of the object, and returns the value in a type that owns it.
template <class I, class J, class T>
auto ask(const Ref<J>& object, HRESULT (I::*getter)(T*) noexcept) {
  const auto owner = as<I>(object);
  // BSTR is a pointer type too, so it has to be tested before the general case of pointers, which
  // would treat it as an interface.
  if constexpr (std::is_same_v<T, BSTR>) {
    BString text;
    check((owner.get()->*getter)(text.out()));
    return text;
  } else if constexpr (std::is_pointer_v<T>) {
    // The reference takes over the one that the getter returns and releases it later.
    Ref<std::remove_pointer_t<T>> held;
    check((owner.get()->*getter)(held.out()));
    return held;
  } else {
    T value{};
    check((owner.get()->*getter)(&value));
    return value;
  }
}

// Gives UTF-8, so that results can be compared with ordinary string literals.
inline std::string textOf(const BString& text) { return host::utf8(text.view()); }

// --- Schema ----------------------------------------------------------------------------------------

inline Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type, const Ref<IDomain>& domain = {}) {
  const auto field = make<IFieldEdit>(CLSID_Field);
  check(field->put_Name(BString(name)));
  check(field->put_Type(type));
  // Only text fields get a length. The texts that the story loads have at most five characters.
  if (type == vornFieldTypeString) check(field->put_Length(20));
  // Without a domain this passes null, and the field accepts what its type allows.
  check(field->putref_Domain(domain.get()));
  return field;
}
inline Ref<IFieldEdit> newLineField() {
  const auto definition = make<IGeometryDefEdit>(CLSID_GeometryDef);
  check(definition->put_GeometryType(vornGeometryPolyline));
  const auto field = newField(u"Shape", vornFieldTypeGeometry);
  check(field->putref_GeometryDef(definition.get()));
  return field;
}
inline Ref<IFields> newFields(std::initializer_list<Ref<IFieldEdit>> members) {
  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  for (const auto& field : members) check(fields->AddField(field.get()));
  return fields;
}

inline Ref<IDomain> newDomain(const Guid& clsid, const char16_t* name, vornFieldType type) {
  // Does what both kinds of domains have in common. The callers add the limits or the codes
  // through the interface of their kind.
  const auto domain = make<IDomain>(clsid);
  check(domain->put_Name(BString(name)));
  check(domain->put_FieldType(type));
  check(domain->put_SplitPolicy(vornSPTDuplicate));  // the pieces of a split feature keep its value
  return domain;
}
// The limits are Variants, so whole numbers and fractions take the same way.
inline Ref<IDomain> newRange(const char16_t* name, vornFieldType type, const Variant& lowest, const Variant& highest) {
  const auto domain = newDomain(CLSID_RangeDomain, name, type);
  check(as<IRangeDomain>(domain)->put_MinValue(&lowest));
  check(as<IRangeDomain>(domain)->put_MaxValue(&highest));
  return domain;
}
inline Ref<IDomain> newCodes(const char16_t* name,
                             std::initializer_list<std::pair<const char16_t*, const char16_t*>> codes) {
  const auto domain = newDomain(CLSID_CodedValueDomain, name, vornFieldTypeString);
  for (const auto& [code, description] : codes) {
    const Variant value(code);
    check(as<ICodedValueDomain>(domain)->AddCode(&value, BString(description)));
  }
  return domain;
}

// --- Shapes, in metres from the waterworks -----------------------------------------------------------

inline constexpr int32_t kUtmZone32 = 32632;

// Moves small coordinates to a place inside the UTM zone: (40, 0) becomes (500040, 5500000). The
// shift is the same for all points, so lengths stay as written in the story.
inline WKSPoint placeOf(double x, double y) { return {500000 + x, 5500000 + y}; }
inline Ref<IGeometry> point(double x, double y) {
  const auto point = make<IPoint>(CLSID_Point);
  const WKSPoint place = placeOf(x, y);
  check(point->PutCoords(place.X, place.Y));
  return point;
}
inline Ref<IGeometry> line(double x1, double y1, double x2, double y2) {
  // A polyline consists of paths, so the two ends go into a path, which becomes the polyline's
  // only part.
  const auto path = make<IGeometry>(CLSID_Path), line = make<IGeometry>(CLSID_Polyline);
  const WKSPoint ends[] = {placeOf(x1, y1), placeOf(x2, y2)};
  check(as<IPointCollection>(path)->AddWKSPoints(2, ends));
  check(as<IGeometryCollection>(line)->AddGeometry(path.get(), nullptr, nullptr));
  return line;
}

// --- Rows --------------------------------------------------------------------------------------------

inline Ref<ITable> openTable(const Ref<IWorkspace>& workspace, const char16_t* name) {
  Ref<ITable> table;
  check(as<IWorkspaceOpen>(workspace)->OpenTable(BString(name), table.out()));
  return table;
}
inline Ref<IRow> getRow(const Ref<ITable>& table, int64_t id) {
  Ref<IRow> row;
  check(table->GetRow(id, row.out()));
  return row;
}

inline int32_t indexOf(const Ref<ITable>& table, const char16_t* column) {
  int32_t index = -1;
  check(table->FindField(BString(column), &index));
  return index;
}
// The rows get the ids 1, 2 and so on in a new table.
inline void load(const Ref<ITable>& table, const Columns& columns, const std::vector<std::vector<Variant>>& rows) {
  Ref<ICursor> cursor;
  Ref<IRowBuffer> buffer;
  check(table->Insert(VARIANT_TRUE, cursor.out()));
  check(table->CreateRowBuffer(buffer.out()));
  for (const auto& row : rows) {
    // One buffer serves all rows. Each row sets all listed columns, so no value of the previous
    // row is left in them, and at() throws if a row has fewer values than there are columns.
    for (size_t i = 0; i < columns.size(); ++i) check(buffer->put_Value(indexOf(table, columns[i]), &row.at(i)));
    check(cursor->InsertRow(buffer.get(), nullptr));
  }
  // Writes what the cursor may still hold, while a failure can still be reported through check.
  check(cursor->Flush());
}
inline void change(const Ref<IRow>& row, const char16_t* column, const Variant& value) {
  // Setting the value changes only the row object, and Store writes it to the table. The table
  // comes from the row, so callers need to pass only the row.
  check(row->put_Value(indexOf(ask(row, &IRow::get_Table), column), &value));
  check(row->Store());
}

inline Ref<IQueryFilter> where(const char16_t* clause) {
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(clause)));
  return filter;
}
// Reads the remaining rows, for example as "CI 300".
inline Lines read(const Ref<ICursor>& cursor, const Columns& columns) {
  Lines lines;
  // The values are turned into text before the next row is fetched, so the result doesn't depend
  // on rows or the cursor.
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) {
    std::string line;
    for (const char16_t* column : columns) {
      int32_t index = -1;
      Variant value;
      check(cursor->FindField(BString(column), &index));
      check(row->get_Value(index, value.out()));
      // The space is added only if the line already has text, so none stands at the front.
      line += (line.empty() ? "" : " ") + textOf(value);
    }
    lines.push_back(line);
  }
  return lines;
}
// Reads the rows of a table or a selection.
template <class Source>
Lines read(const Ref<Source>& source, const Columns& columns, const char16_t* clause = u"") {
  // Source can be a table or a selection, since both have the same Search. The rows then go
  // through the overload for cursors.
  Ref<ICursor> cursor;
  check(source->Search(where(clause).get(), VARIANT_TRUE, cursor.out()));
  return read(cursor, columns);
}

}  // namespace waterworks
