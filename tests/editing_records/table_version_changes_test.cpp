/*
 * Checks a list of pairs that is filled through one interface and read through another interface
 * of the same object. Both share one reading position: Next advances it, Add leaves it alone,
 * Reset returns it to the start, and RemoveAll empties the list and returns it as well. Most
 * checks go through rest(), which reads up to the end and so leaves the position there.
 */
#include <gmock/gmock.h>

#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/ref.h>
#include <vorn/version_changes.h>

namespace vorn {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

class TableVersionChangesTest : public testing::Test {
 protected:
  using Change = std::pair<IUnknown*, IUnknown*>;

  // Reads from the current position to the end.
  std::vector<Change> rest() {
    // Plain pointers suffice because the fixture's own references keep both objects alive.
    std::vector<Change> changes;
    Ref<IUnknown> oldTable = old_, newTable = new_;  // the end must clear both
    HRESULT result;
    while ((result = list_->Next(oldTable.out(), newTable.out())) == S_OK)
      changes.emplace_back(oldTable.get(), newTable.get());
    EXPECT_EQ(result, S_FALSE);
    EXPECT_FALSE(oldTable || newTable);
    return changes;
  }

  // This must be declared before collection_, which is queried from it.
  Ref<IEnumTableVersionChanges> list_ = create<IEnumTableVersionChanges>(CLSID_EnumTableVersionChanges);
  Ref<ICollectionTableVersionChanges> collection_ = query<ICollectionTableVersionChanges>(list_);
  // Sets take the place of tables, as only the identity of the objects is compared.
  Ref<IUnknown> old_ = create<IUnknown>(CLSID_Set), new_ = create<IUnknown>(CLSID_Set);
};

TEST_F(TableVersionChangesTest, ReturnsPairsInOrderAndThoseAddedAfterTheEnd) {
  EXPECT_THAT(rest(), IsEmpty());
  ASSERT_EQ(collection_->Add(old_.get(), new_.get()), S_OK);
  // Either half of a pair may be null, and such a pair does not end the reading.
  ASSERT_EQ(collection_->Add(new_.get(), nullptr), S_OK);
  EXPECT_THAT(rest(), ElementsAre(Pair(old_.get(), new_.get()), Pair(new_.get(), nullptr)));
  ASSERT_EQ(collection_->Add(nullptr, old_.get()), S_OK);
  // Only the new pair appears, since the position stayed behind the first two.
  EXPECT_THAT(rest(), ElementsAre(Pair(nullptr, old_.get())));
  ASSERT_EQ(list_->Reset(), S_OK);
  EXPECT_EQ(rest().size(), 3);
}

TEST_F(TableVersionChangesTest, RemoveAllAlsoResets) {
  ASSERT_EQ(collection_->Add(old_.get(), old_.get()), S_OK);
  EXPECT_EQ(rest().size(), 1);
  ASSERT_EQ(collection_->RemoveAll(), S_OK);
  ASSERT_EQ(collection_->Add(new_.get(), new_.get()), S_OK);
  // Had the position stayed at 1 after RemoveAll, the new pair at index 0 would be skipped.
  EXPECT_THAT(rest(), ElementsAre(Pair(new_.get(), new_.get())));
}

}  // namespace vorn
