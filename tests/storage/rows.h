// Helpers that write and read rows in tests.
#pragma once

#include <vector>

#include <vorn/id_sets.h>
#include <vorn/query.h>

#include "storage/workspaces.h"

namespace vorn::stored {

using Oids = std::vector<int64_t>;

// Returns -1 for a field that does not exist. FindField must return S_OK in that case too, so a
// missing field does not fail the test here.
inline int32_t indexOf(const Ref<ITable>& table, const char16_t* field) {
  int32_t index = -1;
  EXPECT_EQ(table->FindField(BString(field), &index), S_OK);
  return index;
}
// Works for each interface that has get_Value with this signature, so rows and row buffers can
// share it.
template <class Row>
Variant valueOf(const Ref<Row>& row, int32_t index) {
  Variant value;
  EXPECT_EQ(row->get_Value(index, value.out()), S_OK) << lastError();
  return value;
}
inline int64_t oidOf(const Ref<IRow>& row) {
  int64_t oid = -1;
  EXPECT_EQ(row->get_OID(&oid), S_OK);
  return oid;
}

// `values` are in field order. VT_EMPTY leaves a field unset.
inline Ref<IRowBuffer> newBuffer(const Ref<ITable>& table, const std::vector<Variant>& values) {
  Ref<IRowBuffer> buffer;
  EXPECT_EQ(table->CreateRowBuffer(buffer.out()), S_OK) << lastError();
  for (size_t i = 0; i < values.size(); ++i) {
    // Skipping differs from storing an empty value: put_Value is not called, so the buffer keeps
    // what CreateRowBuffer gave it. Tests write {} in the place of the ObjectID for this reason.
    if (values[i].vt == VT_EMPTY) continue;
    EXPECT_EQ(buffer->put_Value(static_cast<int32_t>(i), &values[i]), S_OK) << i << lastError();
  }
  return buffer;
}
inline Ref<ICursor> openInsert(const Ref<ITable>& table, bool buffered = true) {
  Ref<ICursor> cursor;
  EXPECT_EQ(table->Insert(flag(buffered), cursor.out()), S_OK) << lastError();
  return cursor;
}
// Returns the new row's ObjectID.
inline int64_t insert(const Ref<ITable>& table, const std::vector<Variant>& values) {
  Variant oid;
  EXPECT_EQ(openInsert(table, false)->InsertRow(newBuffer(table, values).get(), oid.out()), S_OK) << lastError();
  // The ID arrives as a 64-bit or a 32-bit integer, and reading the wrong union member could give
  // a wrong number.
  return oid.vt == VT_I8 ? oid.llVal : oid.lVal;
}

inline Ref<IQueryFilter> where(const std::u16string& clause, const char16_t* fields = u"*") {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  EXPECT_EQ(filter->put_WhereClause(BString(clause)), S_OK);
  EXPECT_EQ(filter->put_SubFields(BString(fields)), S_OK);
  return filter;
}
// The defaults of -1 are passed on as they are, for tests that need an order but no offset or
// limit.
inline Ref<IQueryFilter> ordered(const char16_t* clause, const char16_t* order, int32_t offset = -1,
                                 int32_t limit = -1) {
  auto filter = where(clause);
  const auto more = query<IQueryFilterDefinition3>(filter);
  EXPECT_EQ(more->put_PostfixClause(BString(order)), S_OK);
  EXPECT_EQ(more->SetOffsetAndLimit(offset, limit), S_OK);
  return filter;
}
// Changes the given filter and returns the same object, so the set of IDs applies together with
// the clause it already has.
inline Ref<IQueryFilter> among(const Oids& oids, Ref<IQueryFilter> filter) {
  const auto set = create<IFIDSet>(CLSID_FIDSet);
  for (const int64_t oid : oids) EXPECT_EQ(set->Add(oid), S_OK);
  EXPECT_EQ(query<IQueryFilterFIDSet>(filter)->putref_FIDSet(set.get()), S_OK);
  return filter;
}
inline Ref<IQueryFilter> among(const Oids& oids, const char16_t* clause = u"") { return among(oids, where(clause)); }
inline Ref<IQueryFilter> lying(vornSpatialRelEnum relation, const Ref<IGeometry>& area, const char16_t* clause = u"",
                               vornSearchOrder order = vornSearchOrderSpatial) {
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  EXPECT_EQ(filter->putref_Geometry(area.get()), S_OK);
  EXPECT_EQ(filter->put_SpatialRel(relation), S_OK);
  EXPECT_EQ(filter->put_SearchOrder(order), S_OK);
  EXPECT_EQ(filter->put_WhereClause(BString(clause)), S_OK);
  return filter;
}
// A null filter is passed on when none is given. Pass false for `recycling` if a row is to be kept
// or changed after the cursor has moved on or gone.
inline Ref<ICursor> search(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}, bool recycling = true) {
  Ref<ICursor> cursor;
  EXPECT_EQ(table->Search(filter.get(), flag(recycling), cursor.out()), S_OK) << lastError();
  return cursor;
}
inline Ref<ICursor> update(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  Ref<ICursor> cursor;
  EXPECT_EQ(table->Update(filter.get(), VARIANT_TRUE, cursor.out()), S_OK) << lastError();
  return cursor;
}
// Returns null at the end. An error fails the test.
inline Ref<IRow> next(const Ref<ICursor>& cursor) {
  Ref<IRow> row;
  const HRESULT result = cursor->NextRow(row.out());
  // Ties the result to the row: S_OK needs a row and S_FALSE needs none. An error code fails in
  // both cases, so a loop over next() cannot take an error for a normal end.
  EXPECT_EQ(result, row ? S_OK : S_FALSE) << lastError();
  return row;
}
// Reads the cursor to its end, so it has no rows left for the caller.
inline Oids oidsOf(const Ref<ICursor>& cursor) {
  Oids oids;
  while (const auto row = next(cursor)) oids.push_back(oidOf(row));
  return oids;
}
template <class Row>
void setValue(const Ref<Row>& row, int32_t index, const Variant& value) {
  EXPECT_EQ(row->put_Value(index, &value), S_OK) << lastError();
}
inline Ref<IRow> getRow(const Ref<ITable>& table, int64_t oid) {
  Ref<IRow> row;
  EXPECT_EQ(table->GetRow(oid, row.out()), S_OK) << lastError();
  return row;
}
// Deletes a field, adds another one that can hold the value, and stores the value in row 1.
inline void replaceField(const Ref<ITable>& table, const char16_t* old, const char16_t* added, const Variant& value) {
  // Row 1 must exist. The steps use check() and not EXPECT_EQ, unlike most helpers here.
  check(table->DeleteField(fieldOf(table, old).get()));
  // A value that is neither a string nor a double gets an integer field. Strings get a length of
  // 20, so longer test values do not suit this helper.
  const vornFieldType type = value.vt == VT_BSTR ? vornFieldTypeString
                             : value.vt == VT_R8 ? vornFieldTypeDouble
                                                 : vornFieldTypeInteger;
  check(table->AddField(newField(added, type, type == vornFieldTypeString ? 20 : 0).get()));
  const auto row = getRow(table, 1);
  // The index is looked up after both changes, since deleting a field can move those behind it.
  setValue(row, indexOf(table, added), value);
  check(row->Store());
}
// Returns a row with its ids and values set, but does not store it.
inline Ref<IRow> createRow(const Ref<ITable>& table, const std::vector<Variant>& values = {}) {
  Ref<IRow> row;
  EXPECT_EQ(table->CreateRow(row.out()), S_OK) << lastError();
  // Empty values are skipped as in newBuffer, so a row keeps the ObjectID that it got from
  // CreateRow.
  for (size_t i = 0; i < values.size(); ++i)
    if (values[i].vt != VT_EMPTY) setValue(row, static_cast<int32_t>(i), values[i]);
  return row;
}
inline int64_t count(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  // Starts at -1, so a call that fails without setting the number is not mistaken for an empty
  // table.
  int64_t number = -1;
  EXPECT_EQ(table->RowCount(filter.get(), &number), S_OK) << lastError();
  return number;
}

}  // namespace vorn::stored
