// Tables of random rows, and snapshots that show whether a copy of them is complete.
//
//   const auto table = seededTable(workspace, u"Things", {.rows = 11});
//   const auto set = recordSetOf(table);
//   ...
//   EXPECT_TRUE(sameRows(snapshotOf(copy), snapshotOf(table)));
#pragma once

#include <map>
#include <random>

#include <vorn/record_sets.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>
#include <vorn/workspace_connections.h>

#include "core/tables/row_copy.h"
#include "framework/cloning/cloning.h"
#include "geometry/shapes.h"
#include "platform/answer.h"
#include "platform/values/variant.h"
#include "storage/rows.h"
#include "workspaces/scratch.h"

namespace vorn::stored {

inline Ref<IPropertySet> propertySetOf(const char16_t* name, const Variant& value) {
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  check(properties->SetProperty(BString(name), &value));
  return properties;
}

// The same seed gives the same rows, because the number starts the generator and nothing else
// feeds it.
struct Seed {
  int rows = 10;
  unsigned number = 1;
  bool hasShape = true;  // polygons in UTM zone 32
  // Only a scratch workspace takes joined names, or a shape without an ObjectID.
  bool hasObjectId = true;
  bool hasJoinedNames = false;  // such as "T.Name"
};

// One field of each type but Raster.
inline Ref<IFields> seededFields(const Seed& seed) {
  static constexpr std::pair<const char16_t*, vornFieldType> kFields[] = {
      {u"OBJECTID", vornFieldTypeOID},      {u"Small", vornFieldTypeSmallInteger},
      {u"Shape", vornFieldTypeGeometry},    {u"Whole", vornFieldTypeInteger},
      {u"Big", vornFieldTypeBigInteger},    {u"Rough", vornFieldTypeSingle},
      {u"Fine", vornFieldTypeDouble},       {u"Name", vornFieldTypeString},
      {u"Seen", vornFieldTypeDate},         {u"OnDay", vornFieldTypeDateOnly},
      {u"AtTime", vornFieldTypeTimeOnly},   {u"Stamp", vornFieldTypeTimestampOffset},
      {u"Bytes", vornFieldTypeBlob},        {u"Tag", vornFieldTypeGUID},
      {u"GlobalID", vornFieldTypeGlobalID}, {u"Notes", vornFieldTypeXML}};
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& [plainName, type] : kFields) {
    const bool isShape = type == vornFieldTypeGeometry;
    // A skipped field shifts the positions of those after it, so callers should find fields by
    // name.
    if ((type == vornFieldTypeOID && !seed.hasObjectId) || (isShape && !seed.hasShape)) continue;
    const std::u16string name = (seed.hasJoinedNames ? u"T." : u"") + std::u16string(plainName);
    // Text fields hold 40 characters, more than the longest text that `seededValue` makes.
    const auto field = isShape ? newShapeField(name.c_str(), vornGeometryPolygon, reference(kUtm32))
                               : newField(name.c_str(), type, type == vornFieldTypeString ? 40 : 0);
    check(fields->AddField(field.get()));
  }
  return fields;
}

// One value in five is null. Times are whole seconds.
inline Variant seededValue(vornFieldType type, std::mt19937& random) {
  // A null takes one number from the generator and other values take three. A new field or a
  // changed order therefore alters the values that follow, though they stay repeatable.
  if (random() % 5 == 0) return Variant::null();
  const auto number = static_cast<int32_t>(random());
  const auto small = static_cast<int32_t>(random() % 1000);
  switch (type) {
    case vornFieldTypeSmallInteger:
      return static_cast<int16_t>(number);
    case vornFieldTypeInteger:
      return number;
    case vornFieldTypeBigInteger:
      // The product goes far beyond 32 bits but fits in 64: at most about 2.1e18, where the limit
      // is about 9.2e18.
      return int64_t{number} * 1'000'000'007;
    case vornFieldTypeSingle:
      return static_cast<float>(number) / 7;
    case vornFieldTypeDouble:
      return number / 7.0;
    case vornFieldTypeString:
      // Cut to between 0 and 21 characters from a text full of signs that need escaping in XML,
      // JSON or SQL. A count beyond the end gives the whole text.
      return std::u16string(u"a<b> & \"c\" 'd' \\ é\u4E16 ").substr(0, small % 22);
    case vornFieldTypeDate:
      // An eighth of a day is three hours, and a double holds it exactly, so the value survives a
      // round trip unchanged.
      return Variant::ofDate(45000 + small / 8.0);
    case vornFieldTypeDateOnly:
      return Variant::ofDate(45000 + small);
    case vornFieldTypeTimeOnly:
      // Steps of 1/32 day are 2700 seconds, from midnight up to 23:15.
      return Variant::ofDate(small % 32 / 32.0);
    case vornFieldTypeGUID:
      // Adding 1000 keeps the number at four digits, 1000 to 1999, so the last group has its
      // twelve digits.
      return toUtf16("{00000000-AAAA-4BBB-8CCC-00000000" + std::to_string(1000 + small) + "}");
    case vornFieldTypeGeometry:
      return polygon(square(500'000 + small, 5'000'000 + small / 4.0, 1 + small % 9));
    case vornFieldTypeTimestampOffset: {
      const auto stamp = create<ITimestampOffset>(CLSID_TimestampOffset);
      // The seconds run from 10 to 59, so they need no leading zero.
      check(stamp->put_Text(BString(toUtf16("2024-05-06T07:08:" + std::to_string(10 + small % 50) + "+02:00"))));
      return stamp;
    }
    case vornFieldTypeBlob: {
      const auto blob = create<IByteBufferStream>(CLSID_MemoryStream);
      // Takes 0 to 4 bytes, no more than the integer has, so empty blobs occur too.
      check(blob->ImportFromMemory(&number, small % 5));
      return blob;
    }
    case vornFieldTypeXML: {
      const std::string text = "<n>" + std::to_string(small) + "</n>";
      // The XML goes in as an array of bytes, not as text.
      Variant bytes = makeArray(VT_UI1, text.size());
      std::ranges::copy(text, elementsOf<char>(bytes).begin());
      return bytes;
    }
    default:
      return {};
  }
}

// The ObjectIDs are 3, 5, 7 and so on, so that renumbering shows.
inline Ref<ITable> seededTable(const Ref<IWorkspace>& workspace, const char16_t* name, const Seed& seed = {}) {
  const auto given = seededFields(seed);
  const auto table = newTable(workspace, name, given);
  const auto cursor = openInsert(table);
  std::mt19937 random(seed.number);
  for (int row = 0; row < seed.rows; ++row) {
    const auto buffer = ask(*table, &ITable::CreateRowBuffer);
    for (int32_t i = 0; i < ask(*given, &IFields::get_FieldCount); ++i) {
      Ref<IField> field;
      check(given->get_Field(i, field.out()));
      // Fields that cannot be edited are left to the table. They also take no number from the
      // generator.
      if (ask(*field, &IField::get_Editable)) setValue(buffer, i, seededValue(ask(*field, &IField::get_Type), random));
    }
    // Row 0 gets 3, row 1 gets 5, and ten rows end with 21. The cursor has to insert with ids
    // below, or the table would number the rows itself.
    check(query<IRowBufferImpl>(buffer)->PutOID64(3 + 2 * row));
    check(query<ICursorImpl>(cursor)->InsertRowWithIDs(buffer.get()));
  }
  // Without the flush, rows still held by the cursor could be missing from the first search.
  check(cursor->Flush());
  return table;
}

inline Ref<IRecordSet2> recordSetOf(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  const auto set = create<IRecordSetInit>(CLSID_RecordSet);
  check(set->SetSourceTable(table.get(), filter.get()));
  return query<IRecordSet2>(set);
}

// A record set without a source that keeps at most `limit` rows in memory.
inline Ref<IRecordSet2> emptyRecordSet(int32_t limit = 2000) {
  const auto set = create<IRecordSetInitImpl>(CLSID_RecordSet);
  // Set before there are rows, so the limit holds from the first one. It must be at least 1, as 0
  // is refused.
  check(set->put_MaxInMemoryRows(limit));
  return query<IRecordSet2>(set);
}

inline bool isInMemory(const Ref<IRecordSet2>& set) {
  // Asks through the internal interface, which shows the present table as it is.
  // `IRecordSet2::get_Table` would move the rows out of memory and so change what is being tested.
  return query<IMemTableImpl>(ask(*query<IRecordSetInitImpl>(set), &IRecordSetInitImpl::get_Table)) != nullptr;
}

// Copies of all values, row by row and by field name. Loaders replace the dot of a joined name, so "T.Name" is
// listed as "T_Name".
using Snapshot = std::vector<std::map<std::u16string, Variant>>;

inline Snapshot snapshotOf(const Ref<ICursor>& cursor) {
  auto names = namesOf(ask(*cursor, &ICursor::get_Fields));
  for (std::u16string& name : names) std::ranges::replace(name, u'.', u'_');
  Snapshot rows;
  while (const auto row = next(cursor)) {
    rows.emplace_back();
    for (int32_t i = 0; const std::u16string& name : names) {
      const Variant value = valueOf(row, i++);
      // Object values are cloned, so that a later change to the object in the row cannot reach the
      // snapshot. If no clone comes back, the value itself is kept.
      const auto copy = value.vt == VT_UNKNOWN ? cloneObject(value.punkVal) : nullptr;
      // Two fields whose names become equal share one entry, and the later one wins.
      rows.back()[name] = copy ? Variant(copy) : value;
    }
  }
  return rows;
}
inline Snapshot snapshotOf(const Ref<ITable>& table) { return snapshotOf(search(table)); }
inline Snapshot snapshotOf(const Ref<IRecordSet2>& set) {
  Ref<ICursor> cursor;
  check(set->Search(VARIANT_TRUE, cursor.out()));
  return snapshotOf(cursor);
}

// `actual` may have further fields, such as the length and area that a record set adds.
inline testing::AssertionResult sameRows(const Snapshot& actual, const Snapshot& expected) {
  // Has to come first, because the loop below uses the row numbers of `expected` to index
  // `actual`.
  if (actual.size() != expected.size())
    return testing::AssertionFailure() << actual.size() << " rows in place of " << expected.size();
  for (size_t row = 0; row < expected.size(); ++row)
    for (const auto& [name, value] : expected[row]) {
      const auto found = actual[row].find(name);
      if (found == actual[row].end()) return testing::AssertionFailure() << "no field " << toUtf8(name);
      if (!equalValues(found->second, value))
        return testing::AssertionFailure() << toUtf8(name) << " differs in row " << row << ", with type "
                                           << found->second.vt << " for " << value.vt;
    }
  return testing::AssertionSuccess();
}

}  // namespace vorn::stored
