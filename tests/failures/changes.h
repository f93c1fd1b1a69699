// Calls that change a file, and what must hold when one of them runs out of memory or disk space on its way:
//
// - The call fails, and the file and the open workspace hold the old state. A lack of memory is reported as such.
// - Or it succeeds, and its result is complete.
// - The next call works.
//
// A test makes each call again and again, on a copy of the same file, while another allocation or system call fails. It
// tries about two of each kind, or as many as the environment variable VORN_FAILURES says: 1000000 means all.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

#include "edit_sessions/sessions.h"

namespace vorn::failures {

// Where a change takes place: a folder with the workspace test.db.
struct Site {
  std::string file(const char* name = "test.db") const { return folder + '/' + name; }
  std::string folder;
  Ref<IWorkspace> workspace{};
};
inline void plant(const Site& site) { stored::plantTrees(site.workspace, 6); }
inline Ref<ITable> treesOf(const Site& site) { return stored::openTable(site.workspace, u"Trees"); }

// What Call::finish returns if it could not save an edit session, whose edits are then lost.
inline constexpr char kLost[] = "lost";

// One call, with everything that it needs.
struct Call {
  std::function<HRESULT()> make;
  // Ends what was begun for the call, such as an edit session, and returns those results that are not in a file.
  std::function<std::string()> finish = [] { return ""; };
};

// A call that commits what was written before it. If that fails, everything is lost.
inline Call committing(std::function<HRESULT()> make) {
  const auto isLost = std::make_shared<bool>();
  return {[=] {
            const HRESULT result = make();
            *isLost |= failed(result);
            return result;
          },
          [=] { return *isLost ? kLost : ""; }};
}

struct Change {
  const char* name;
  void (*fill)(const Site&);  // makes the file; the workspace is empty before
  Call (*prepare)(const Site&);
  const Guid* kind = &CLSID_LocalWorkspaceFactory;
};

inline void PrintTo(const Change& change, std::ostream* out) { *out << change.name; }

class FailureTest : public testing::TestWithParam<Change> {};

// Runs the changes of a table as one test each.
#define TEST_CHANGES(Subject, changes)                                       \
  INSTANTIATE_TEST_SUITE_P(Subject, FailureTest, testing::ValuesIn(changes), \
                           [](const testing::TestParamInfo<Change>& each) { return each.param.name; })

}  // namespace vorn::failures
