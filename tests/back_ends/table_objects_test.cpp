// A table may have several objects, because a back end can make a new one whenever a table is opened. The rows of each
// name that object as their table.
#include <vorn/attachment_manager.h>
#include <vorn/attachment_tables.h>
#include <vorn/joined_tables.h>

#include "core/tables/row_factory.h"
#include "feature_edits/edited_classes.h"
#include "selections/wrapped_table.h"
#include "storage/listeners.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

constexpr int32_t kShape = 5, kFieldCount = 6;

// Another object for a stored feature class.
class TableObject final : public Implements<TableObject, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"TableObject"};
  explicit TableObject(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override {
    return produce(row, [&] {
      const auto stored = getRow(inner_, oid);
      RowSlots slots(kFieldCount);
      for (int32_t i = 0; RowValueSlot & slot : slots.get()) slot.value = valueOf(stored, i++).detach();
      return RowFactory(*this, {.rowClass = CLSID_Feature,
                                .fields = ask(*inner_, &ITable::get_Fields),
                                .oidField = kId,
                                .shapeField = kShape})
          .make(std::move(slots));
    });
  }
};
Ref<ITable> openAgain(const Ref<ITable>& table) { return make<TableObject, ITable>(table); }

class TableObjectsTest : public EditedClassesTest {
 protected:
  double xOf(int64_t tree) const { return pointsOf(shapeOf(getRow(trees, tree)))[0].X; }

  const Ref<ITable> parks = features(u"Parks", vornGeometryPoint), trees = features(u"Trees", vornGeometryPoint);
};

TEST_F(TableObjectsTest, EditsOfASetReachEachRowOfTheTableOnce) {
  relate(u"Parts", parks, trees, {.isComposite = true, .notification = vornRelNotificationForward});
  const Ref<IRow> park = place(parks, point(0, 0));
  for (const double x : {1, 2}) place(trees, point(x, 0), 1);
  const auto moved = setOf(Rows{park, getRow(openAgain(trees), 1)});
  EXPECT_EQ(query<IFeatureEdit>(park)->MoveRowSet(moved.get(), vectorOf(10, 0).get()), S_OK) << lastError();
  EXPECT_EQ(xOf(1), 11);
  EXPECT_EQ(xOf(2), 12);

  const Rows rows{getRow(openAgain(trees), 1), getRow(openAgain(trees), 2)};
  EXPECT_EQ(query<IRowEdit>(rows[0])->DeleteRowSet(setOf(rows).get()), S_OK) << lastError();
  EXPECT_EQ(count(trees), 0);
}

TEST_F(TableObjectsTest, JoinsRecognizeTheRowsOfTheirSource) {
  const auto relationship = relate(u"ParkTrees", parks, trees);
  place(parks, point(0, 0), 70);
  for (const double x : {1, 2}) place(trees, point(x, 0), 1);
  Ref<IRelQueryTable> join;
  EXPECT_EQ(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                ->Open(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_FALSE,
                       join.out()),
            S_OK)
      << lastError();
  const auto joined = query<ITable>(join);
  std::vector<int32_t> parents;
  const RowListener listener(joined, [&](char, IObject& row) {
    for (const int32_t field : {+kParent, kFieldCount + kParent})
      parents.push_back(valueOf(Ref<IObject>(&row), field).lVal);
  });
  const auto tree = getRow(openAgain(trees), 2);
  setValue(tree, kCode, u"oak");
  EXPECT_EQ(tree->Store(), S_OK) << lastError();
  EXPECT_EQ(parents, (std::vector<int32_t>{1, 70}));
}

TEST_F(TableObjectsTest, AttachmentStorageIsFoundThroughEachObject) {
  const auto newManager = [] { return create<IAttachmentStorageAdmin>(CLSID_AttachmentManager); };
  const auto hasAttachments = [&] {
    VARIANT_BOOL has = VARIANT_FALSE;
    EXPECT_EQ(newManager()->HasAttachments(trees.get(), &has), S_OK) << lastError();
    return has != VARIANT_FALSE;
  };
  const auto manager = newManager();
  EXPECT_EQ(manager->CreateAttachmentStorage(trees.get()), S_OK) << lastError();
  {
    const Without<IClassAttachments> limited(trees);
    EXPECT_TRUE(hasAttachments());
    EXPECT_EQ(newManager()->CreateAttachmentStorage(trees.get()), S_FALSE) << lastError();
  }
  EXPECT_EQ(manager->DeleteAttachmentStorage(openAgain(trees).get()), S_OK) << lastError();
  EXPECT_FALSE(hasAttachments());
}

}  // namespace
}  // namespace vorn::stored
