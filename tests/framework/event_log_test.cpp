/*
 * Checks that the event log has a fixed capacity and drops its oldest entry when a new one exceeds
 * it.
 */
#include "framework/events/event_log.h"

#include <gtest/gtest.h>

namespace vorn {

TEST(EventLogTest, KeepsOnlyTheLastEntries) {
  EventLog::Write(1, u"ORDER BY Height", u"Sort", u"First");
  // Starts at 1 because First is already written. The log is then exactly full, and the next write
  // pushes First out.
  for (size_t i = 1; i < EventLog::kEntriesKept; ++i) EventLog::Write(1, u"", u"Sort", u"Later");
  EXPECT_EQ(EventLog::getEntries().front().text, u"ORDER BY Height");
  EventLog::Write(1, u"", u"Sort", u"Last");
  EXPECT_EQ(EventLog::getEntries().front().name, u"Later");
  EXPECT_EQ(EventLog::getEntries().back().name, u"Last");
}

}  // namespace vorn
