// The definition of a geometry column: its grids, its copies and its persisted forms.
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/names.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "schema/samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

Ref<ISqlServerSpatialIndex> indexOf(const Ref<IGeometryDefEdit>& definition) {
  return query<ISqlServerSpatialIndex>(definition);
}

// The order of the calls matters: the first reads show what a fresh definition answers, and the
// later ones rely on the count having been set to 3.
TEST(GeometryDefTest, GridCountLimitsTheGridLevels) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  EXPECT_EQ(query<IPersistStream>(definition)->IsDirty(), S_FALSE);
  Ref<ISpatialReference> reference;
  EXPECT_EQ(definition->get_SpatialReference(reference.out()), error::NoSpatialReference);
  // A negative average is accepted with S_OK but reads back as 0, so the result of the call does
  // not tell the caller that the value was not kept.
  EXPECT_EQ(definition->put_AvgNumPoints(-5), S_OK);
  EXPECT_EQ(ask(*definition, &IGeometryDef::get_AvgNumPoints), 0);
  // A count too large to allocate comes back as an error code, and the definition can still be
  // given 3 levels afterwards.
  EXPECT_EQ(definition->put_GridCount(INT32_MAX), E_OUTOFMEMORY);
  EXPECT_EQ(definition->put_GridCount(3), S_OK);
  // size starts at 1, so the 0 read for level 2 must have been written by the call. With a count
  // of 3 the levels run from 0 to 2, which makes 3 the first index that is refused.
  double size = 1;
  EXPECT_EQ(definition->get_GridSize(2, &size), S_OK);
  EXPECT_EQ(size, 0);
  EXPECT_EQ(definition->get_GridSize(3, &size), E_INVALIDARG);
  EXPECT_EQ(definition->put_GridSize(-1, 1), E_INVALIDARG);
}

TEST(GeometryDefTest, DocumentsHoldThreeGridLevels) {
  const auto definition = sample::geometryDef(5);
  const auto levels = [](const Ref<IUnknown>& copy) {
    return ask(*query<IGeometryDef>(copy), &IGeometryDef::get_GridCount);
  };
  // The stream keeps all 5 levels, while XML and JSON drop the fourth and fifth without reporting
  // an error.
  EXPECT_EQ(levels(throughStream(definition.get())), 5);
  EXPECT_EQ(levels(throughXml(definition.get())), 3);
  EXPECT_EQ(levels(throughJson(definition.get())), 3);
}

TEST(GeometryDefTest, DocumentsNameTheGeometryTypeExactly) {
  const auto definition = sample::geometryDef(1);
  // The type name has to match in letter case and prefix, so both spellings are refused.
  for (const char16_t* json : {u"{\"geometryType\":\"VORNGEOMETRYPOINT\"}", u"{\"geometryType\":\"Point\"}"})
    EXPECT_EQ(loadJson(json, nullptr, definition.get()), error::InvalidRestParameter);
  // The sample has one level, so gridSize1 would be its second. The load succeeds and the 7 is
  // dropped. The comparison below also shows that the two refused documents left no trace.
  EXPECT_EQ(loadJson(u"{\"gridSize1\":7}", nullptr, definition.get()), S_OK);
  EXPECT_TRUE(equal(definition.get(), sample::geometryDef(1).get())) << "a level without the one below it";
  check(definition->put_GeometryType(vornGeometryAny));
  for (const auto& copy : {throughXml(definition.get()), throughJson(definition.get())})
    EXPECT_TRUE(equal(copy.get(), definition.get())) << "the name of mixed shapes is empty";
}

TEST(GeometryDefTest, AssignKeepsUnsetPropertiesAndTheInternalFlag) {
  const auto target = sample::geometryDef(2);
  const auto source = create<IGeometryDefEdit>(CLSID_GeometryDef);
  EXPECT_EQ(query<IGeometryDefImpl>(source)->put_InternalFlag(VARIANT_FALSE), S_OK);
  EXPECT_EQ(query<IClone>(target)->Assign(query<IClone>(source).get()), S_OK);
  // The source has neither an average nor grid levels, so the target keeps its 12 and 2. The
  // geometry type has no such unset state: the polygon type of the sample is overwritten with
  // vornGeometryNull.
  EXPECT_EQ(ask(*target, &IGeometryDef::get_AvgNumPoints), 12);
  EXPECT_EQ(ask(*target, &IGeometryDef::get_GridCount), 2);
  EXPECT_EQ(ask(*target, &IGeometryDef::get_GeometryType), vornGeometryNull);
  // Assign leaves this flag alone, but Clone below carries it over, so a clone cannot be replaced
  // by a new object and an Assign.
  EXPECT_EQ(ask(*query<IGeometryDefImpl>(target), &IGeometryDefImpl::get_InternalFlag), VARIANT_TRUE);
  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(source)->Clone(clone.out()), S_OK);
  EXPECT_EQ(ask(*query<IGeometryDefImpl>(clone), &IGeometryDefImpl::get_InternalFlag), VARIANT_FALSE);
}

TEST(GeometryDefTest, TheNativeIndexIsComparedOnlyWithoutASpatialReference) {
  for (const int32_t systemCode : {0, 4326}) {
    const auto definition = sample::geometryDef(1, systemCode);
    Ref<IClone> clone;
    EXPECT_EQ(indexOf(definition)->put_HasIndexSettings(VARIANT_TRUE), S_OK);
    EXPECT_EQ(ask(*query<IGeometryDefImpl>(definition), &IGeometryDefImpl::get_InternalFlag), VARIANT_FALSE);
    ASSERT_EQ(query<IClone>(definition)->Clone(clone.out()), S_OK);
    EXPECT_TRUE(equal(definition.get(), clone.get()));
    // The density changes only after the clone was taken, so the two now hold different index
    // settings. With code 0 they compare as different; with 4326 they have a spatial reference and
    // still compare as equal.
    EXPECT_EQ(indexOf(definition)->put_GridDensity(4, 2), S_OK);
    EXPECT_EQ(equal(definition.get(), clone.get()), systemCode != 0);
  }
  const auto index = indexOf(sample::geometryDef(1));
  // Index 4 was accepted above and 5 is out of range. The index is checked before the null
  // pointer, or the result would be a different error.
  EXPECT_EQ(index->get_GridDensity(5, nullptr), E_INVALIDARG);
  EXPECT_EQ(index->putref_BoundingBox(nullptr), E_POINTER);
}

// The name of a table, which can be opened only while its database is available.
class Database final : public Implements<Database, IName, ISpatialIndexFiller> {
 public:
  static constexpr ClassInfo about{.name = u"Database"};
  HRESULT put_NameString(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR*) noexcept override { return E_NOTIMPL; }
  // The object hands itself out as the table, so one class plays both the name and the filler of
  // the settings.
  HRESULT Open(IUnknown** table) noexcept override {
    return isOpen ? answer(table, static_cast<ISpatialIndexFiller*>(this)) : E_FAIL;
  }
  // 64 differs from the 16 that is read while the database is closed, which shows whether Fill has
  // run.
  HRESULT Fill(ISqlServerSpatialIndex* settings) noexcept override { return settings->put_CellsPerObject(64); }
  inline static bool isOpen = false;
};

TEST(GeometryDefTest, NativeIndexSettingsAreLoadedOnFirstUse) {
  const auto definition = sample::geometryDef(1);
  const auto source = make<Database, IName>();
  EXPECT_EQ(indexOf(definition)->putref_SettingsSource(source.get()), S_OK);
  // The rows depend on their order. A failed open leaves 16 and is tried again on the next read,
  // which gives 64. The last row closes the database again and still reads 64, so settings once
  // loaded outlive their source.
  for (const auto& [isOpen, cells] : {std::pair{false, 16}, {true, 64}, {false, 64}}) {
    Database::isOpen = isOpen;
    EXPECT_EQ(ask(*indexOf(definition), &ISqlServerSpatialIndex::get_CellsPerObject), cells);
  }
}

}  // namespace
}  // namespace vorn
