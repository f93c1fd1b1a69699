#include "edit_sessions/sessions.h"

namespace vorn {
namespace {

using namespace stored;

class EditSessionTest : public testing::Test {
 protected:
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> trees_ = newTrees(workspace_);
  const int64_t a_ = addTree(trees_, 1), b_ = addTree(trees_, 2), c_ = addTree(trees_, 3);
  const Ref<IEditSession> session_ = newSession(trees_);
  const Ref<ITable> table_ = tableOf(session_);
};

TEST_F(EditSessionTest, SavesWhatItShows) {
  int64_t d = 0;
  inOperation(session_, [&] { d = addTree(table_, 4); });
  inOperation(session_, [&] { setHeights(table_, among({a_}), 10); });
  inOperation(session_, [&] { deleteRows(table_, among({b_})); });
  const Heights edited{{a_, 10}, {c_, 3}, {d, 4}};
  EXPECT_EQ(heightsOf(table_), edited);
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 1}, {b_, 2}, {c_, 3}, {d, 4}}));

  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(table_), (Heights{{a_, 1}, {b_, 2}, {c_, 3}, {d, 4}}));
  EXPECT_EQ(session_->RedoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(session_->RedoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(table_), edited);
  EXPECT_EQ(session_->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), edited);
}

}  // namespace
}  // namespace vorn
