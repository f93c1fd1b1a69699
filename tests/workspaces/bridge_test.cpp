/*
 * Tests the bridge calls that take arrays and records, on a small point feature class and on a
 * target that records what it receives. The fixture builds the class anew for each test, and the
 * fetch and selection tests address its rows by object ID, in arrays of 32-bit or 64-bit integers.
 * The relay test leaves the rows alone: it compares what the target received with what became of
 * the caller's own memory.
 */
#include <gmock/gmock.h>

#include <vorn/bridge.h>

#include "platform/component.h"
#include "platform/values/variant.h"
#include "storage/rows.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

using testing::ElementsAre;

// T must be the element type that the VARTYPE stands for, because the elements are written through
// a view of T. No values give an array without elements, which the selection test uses.
template <class T>
Variant arrayOf(VARTYPE type, const std::vector<T>& values) {
  Variant array = makeArray(type, values.size());
  std::ranges::copy(values, elementsOf<T>(array).begin());
  return array;
}

class BridgeTest : public testing::Test {
 protected:
  void SetUp() override {
    trees = newFeatureClass(newWorkspace(folder.file()), u"Trees",
                            newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)}));
    // The rows get the IDs 1 to 4, on which the ID lists in the tests rely.
    for (int i = 0; i < 4; ++i) insert(query<ITable>(trees), {});
  }
  // Runs before the members are destroyed, so the fixture's references are gone while the folder
  // still exists.
  void TearDown() override { trees = nullptr, bridge = nullptr; }

  const Folder folder;
  Ref<IFeatureClass> trees;
  Ref<IDuzIzidudodBridge2> bridge = create<IDuzIzidudodBridge2>(CLSID_DuzIzidudodHelper);
};

TEST_F(BridgeTest, FetchesFeaturesByAnArrayOfIds) {
  for (Variant ids : {arrayOf<int32_t>(VT_I4, {2, 4}), arrayOf<int64_t>(VT_I8, {2, 4})}) {
    Ref<IFeatureCursor> cursor;
    ASSERT_EQ(bridge->GetFeatures(trees.get(), &ids.parray, VARIANT_TRUE, cursor.out()), S_OK);
    std::vector<int64_t> found;
    for (Ref<IFeature> tree; fetched(cursor->NextFeature(tree.out()));) found.push_back(oidOf(query<IRow>(tree)));
    EXPECT_THAT(found, ElementsAre(2, 4));
    EXPECT_EQ(bridge->GetFeatures(nullptr, &ids.parray, VARIANT_TRUE, cursor.out()), E_POINTER);
  }
}

TEST_F(BridgeTest, ChangesASelectionByArraysOfEitherWidth) {
  Ref<ISelectionSet> selection;
  ASSERT_EQ(
      trees->Select(where(u"ID = 1").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()),
      S_OK);
  // The selection starts as {1}. Adding 2, 3 and 4 gives {1, 2, 3, 4}, and removing 1 and 3 leaves
  // {2, 4}, which the search at the end finds. The empty list succeeds and the list of doubles is
  // refused, both without a change.
  Variant added = arrayOf<int32_t>(VT_I4, {2, 3, 4}), removed = arrayOf<int64_t>(VT_I8, {1, 3});
  Variant empty = arrayOf<int32_t>(VT_I4, {}), real = arrayOf<double>(VT_R8, {1});
  EXPECT_EQ(bridge->AddList(selection.get(), &added.parray), S_OK);
  EXPECT_EQ(bridge->RemoveList(selection.get(), &removed.parray), S_OK);
  EXPECT_EQ(bridge->AddList(selection.get(), &empty.parray), S_OK);
  EXPECT_EQ(bridge->AddList(selection.get(), &real.parray), E_INVALIDARG);
  EXPECT_EQ(bridge->AddList(nullptr, &added.parray), E_POINTER);
  // Reading the elements must leave no lock behind on either array.
  EXPECT_EQ(added.parray->lockCount + removed.parray->lockCount, 0);

  Ref<ICursor> cursor;
  ASSERT_EQ(selection->Search(nullptr, VARIANT_TRUE, cursor.out()), S_OK);
  EXPECT_THAT(oidsOf(cursor), ElementsAre(2, 4));
}

// Records its arguments, and overwrites the memory that it is given.
class Recorder final : public Implements<Recorder, IRelayTarget> {
 public:
  static constexpr ClassInfo about{.name = u"Recorder"};
  HRESULT ReceiveValues(double x, double y, int64_t value, void* values) noexcept override {
    // Hands on the old value and leaves 0 in the memory received, so a caller whose own array was
    // passed sees the 0.
    return record(x, y, value, std::exchange(*static_cast<double*>(values), 0));
  }
  HRESULT ReceiveRecords(double a, double b, double c, double d, int32_t value, RelayRecord* first,
                         RelayRecord* second) noexcept override {
    // The -1 stands for a null first record. The second is dereferenced without a check, so the
    // bridge has to refuse a null one before it calls the target.
    return record(a, b, c, d, value, first ? std::exchange(first->values[2], 0) : -1,
                  std::exchange(second->values[2], 0));
  }
  HRESULT Receive(int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, int64_t f, int16_t g, int16_t h,
                  int64_t i) noexcept override {
    return record(a, b, c, d, e, f, g, h, i);
  }
  // S_FALSE differs from the usual S_OK, so a test can tell that the bridge returns the target's
  // own result.
  HRESULT record(auto... values) {
    received = {static_cast<double>(values)...};
    return S_FALSE;
  }
  std::vector<double> received;
};

TEST_F(BridgeTest, RelaysArraysInPlaceAndRecordsAsCopies) {
  const auto target = make<Recorder, Recorder>();
  Variant values = arrayOf<double>(VT_R8, {4});
  EXPECT_EQ(bridge->RelayValues(target.get(), 1, 2, 3, &values.parray), S_FALSE);
  EXPECT_THAT(target->received, ElementsAre(1, 2, 3, 4));
  EXPECT_EQ(elementsOf<double>(values)[0], 0);

  RelayRecord first{{0, 0, 6}}, second{{0, 0, 7}};
  EXPECT_EQ(bridge->RelayRecords(target.get(), 1, 2, 3, 4, 5, &first, &second), S_FALSE);
  EXPECT_THAT(target->received, ElementsAre(1, 2, 3, 4, 5, 6, 7));
  // The recorder set values[2] to 0 in the call before, yet 7 arrives again: it changed a copy,
  // not the caller's record.
  EXPECT_EQ(bridge->RelayRecords(target.get(), 1, 2, 3, 4, 5, nullptr, &second), S_FALSE);
  EXPECT_THAT(target->received, ElementsAre(1, 2, 3, 4, 5, -1, 7));
  EXPECT_EQ(bridge->RelayRecords(target.get(), 1, 2, 3, 4, 5, &first, nullptr), E_POINTER);

  EXPECT_EQ(bridge->Relay(target.get(), 1, 2, 3, 4, 5, 6, 7, 8, 9), S_FALSE);
  EXPECT_THAT(target->received, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9));
}

}  // namespace
}  // namespace vorn::stored
