// Creating row buffers for a table, and copying rows into them.
#include "core/tables/row_copy.h"

#include "core/schema/field_types.h"
#include "core/tables/row_factory.h"
#include "framework/cloning/cloning.h"
#include "geometry/shapes.h"
#include "rows/streets.h"

namespace vorn {
namespace {

using namespace stored;
using FdaCoreUtil::CopyRowBuffer;

// A map is indexed by the source field and holds the number of the target field, or -1 for a field
// that is not copied. The identity map sends every field to its own number.
std::vector<int32_t> identityMap(const Ref<ITable>& table) {
  std::vector<int32_t> map;
  EXPECT_EQ(FdaCoreUtil::SetupIdentityFieldMap(fieldsOf(table).get(), map), S_OK);
  return map;
}

using RowCopyTest = StreetsTest;

TEST_F(RowCopyTest, CopiesIdsAndReadOnlyFields) {
  const auto row = newRow();
  const Variant registered(u"1902");
  put(row, kName, u"Quay");
  put(row, kLanes, int16_t{2});
  // Registered is written through IRowBufferImpl, unlike the two fields above, so that the stored
  // row has a value there for the copies below to carry over.
  ASSERT_EQ(query<IRowBufferImpl>(row)->WriteValue(kRegistered, &registered), S_OK);
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  const auto source = read(oidOf(row));

  // The copy starts with empty slots, so whatever the comparison below finds in it, including both
  // IDs, came from CopyRowBuffer.
  const auto copy = RowFactory(*table, {CLSID_Row, fieldsOf(table), kOid}).make(RowSlots(kFieldCount));
  ASSERT_EQ(CopyRowBuffer(source.get(), copy.get(), identityMap(table)), S_OK) << lastError();
  for (int32_t i = 0; i < kFieldCount; ++i) EXPECT_TRUE(equalValues(valueOf(copy, i), valueOf(source, i))) << i;

  auto map = identityMap(table);
  // Without its IDs the copy becomes a row of its own: storing it raises the count to 2, and its
  // GlobalID differs from that of the source.
  map[kOid] = map[kGlobalId] = -1;
  // After the swap the source's Name goes to Registered and the reverse, so the new row is found
  // by Name = '1902' and Registered = 'Quay'.
  std::swap(map[kName], map[kRegistered]);
  const auto twin = newRow();
  ASSERT_EQ(CopyRowBuffer(source.get(), twin.get(), map), S_OK) << lastError();
  ASSERT_EQ(twin->Store(), S_OK) << lastError();
  EXPECT_EQ(count(table, where(u"Name = '1902' AND Registered = 'Quay' AND Lanes = 2")), 1);
  EXPECT_EQ(count(table), 2);
  EXPECT_NE(text(valueOf(twin, kGlobalId)), text(valueOf(source, kGlobalId)));
}

// The first copy fills Kind, Name and Lanes. The second source has a value in Kind alone, so its
// empty values must overwrite the old ones. Skipping them would leave "Quay" and 2 in the buffer.
TEST_F(RowCopyTest, AReusedBufferKeepsNoValuesOfThePreviousRow) {
  const auto buffer = newBuffer(table, {});
  const auto map = identityMap(table);
  const auto stored = read(insert(table, {{}, 1, u"Quay", int16_t{2}}));
  ASSERT_EQ(CopyRowBuffer(stored.get(), buffer.get(), map), S_OK) << lastError();
  ASSERT_EQ(CopyRowBuffer(newBuffer(table, {{}, 2}).get(), buffer.get(), map), S_OK) << lastError();
  for (int32_t i = 0; i < kFieldCount; ++i) EXPECT_EQ(valueOf(buffer, i).vt, i == kKind ? VT_I4 : VT_EMPTY) << i;
}

// This is the counterpart of the reused buffer: a value that is empty because its field was not
// fetched must leave the target as it is.
TEST_F(RowCopyTest, UnfetchedFieldsDoNotEraseStoredValues) {
  insert(table, {{}, 1, u"Quay", int16_t{1}});
  const auto target = read(insert(table, {{}, 2, u"Mole", int16_t{2}}));
  auto map = identityMap(table);
  // The target keeps its own IDs, so Store updates the row of "Mole" instead of touching the row
  // that was read.
  map[kOid] = map[kGlobalId] = -1;
  // The search fetches Kind alone. Copying it turns the Kind of "Mole" from 2 into 1, while the
  // name has to survive.
  const auto kindOnly = next(search(table, where(u"Kind = 1", u"Kind"), false));
  ASSERT_EQ(CopyRowBuffer(kindOnly.get(), target.get(), map), S_OK) << lastError();
  ASSERT_EQ(target->Store(), S_OK) << lastError();
  EXPECT_EQ(count(table, where(u"Kind = 1 AND Name = 'Mole'")), 1);
}

TEST_F(RowCopyTest, ValuesThatTheTargetCannotHoldAreRejected) {
  // In the cases below, the first two entries of each map are -1, so the null in Kind is not
  // copied. What is tried is the text at index 2, sent to a different target field each time.
  const auto source = newBuffer(table, {{}, Variant::null(), u"5/6/2024"});
  const struct {
    std::vector<int32_t> map;
    HRESULT result;
  } cases[] = {{{-1, -1, kLength}, error::ValueTypeMismatch},
               {{-1, -1, kBuilt}, error::ValueTypeMismatch},  // the day depends on the country
               {{-1, -1, kOid}, error::ValueTypeMismatch},
               {{-1, -1, kGlobalId}, error::FieldError},
               {{-1, -1, kFieldCount}, E_INVALIDARG}};
  // Every case gets a new buffer, and a failure prints the target field, which is the last entry
  // of the map.
  for (const auto& [map, result] : cases)
    EXPECT_EQ(CopyRowBuffer(source.get(), newBuffer(table, {}).get(), map), result) << map.back();
}

TEST_F(RowCopyTest, ShapesAndBlobsAreCopiedDeeply) {
  // The numbers follow the order of the fields in newFields, where OBJECTID is 0.
  enum : int32_t { kShape = 1, kPicture };
  const auto signs = query<ITable>(
      newFeatureClass(workspace, u"Signs",
                      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                                 newField(u"Picture", vornFieldTypeBlob)})));
  const auto picture = create<IByteBufferStream>(CLSID_MemoryStream);
  ASSERT_EQ(picture->ImportFromMemory("stop", 4), S_OK);
  const auto place = point(1, 2);
  const auto source = newBuffer(signs, {{}, place, picture});

  const auto copy = RowFactory(*signs, {CLSID_Feature, fieldsOf(signs), kOid, kShape}).make(RowSlots(3));
  ASSERT_EQ(CopyRowBuffer(source.get(), copy.get(), identityMap(signs)), S_OK) << lastError();
  // Both source objects are changed after the copy but before the insert. If the copy merely
  // shared them, the stored row would lie at 7, 7 and hold "yield", and the search at the end
  // would find nothing.
  ASSERT_EQ(query<IPoint>(place)->PutCoords(7, 7), S_OK);
  ASSERT_EQ(picture->ImportFromMemory("yield", 5), S_OK);

  Variant oid;
  ASSERT_EQ(openInsert(signs, false)->InsertRow(copy.get(), oid.out()), S_OK) << lastError();
  EXPECT_EQ(count(signs, lying(vornSpatialRelIntersects, point(1, 2), u"CAST(Picture AS TEXT) = 'stop'")), 1);
}

TEST_F(RowCopyTest, ANonNullableFieldAcceptsItsBasicDefaultValue) {
  int32_t number = 0;
  for (const auto& [type, name] : kFieldTypeNames) {
    Variant value = Variant::null();
    // Types without a basic default are skipped here, so the total at the end is what notices a
    // type that lost its default.
    if (failed(MerivalUtil::AssignDefaultValueBasic(vornFieldType{type}, value))) continue;
    const auto field = newField(u"Needed", vornFieldType{type});
    ASSERT_EQ(field->put_IsNullable(VARIANT_FALSE), S_OK);
    const auto needs = newTable(workspace, name, newFields({newField(u"OBJECTID", vornFieldTypeOID), field}));
    insert(needs, {{}, value});
    // Each table receives one row and adds 1 to the sum if its value is not null: 5 + 3 + 1 + 1 =
    // 10.
    number += static_cast<int32_t>(count(needs, where(u"Needed IS NOT NULL")));
  }
  EXPECT_EQ(number, 10) << "five kinds of numbers, three of dates, strings and GUIDs";
}

}  // namespace
}  // namespace vorn
