// Round trips and damaged input for every persistable class of every library.
#include <gtest/gtest.h>

#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

TEST(PersistenceTest, EveryClassRoundTrips) {
  for (const auto& [name, object] : classSamples()) {
    SCOPED_TRACE(name);
    expectEveryFormReadsBack(object.get());
  }
}

TEST(PersistenceTest, EveryClassSurvivesDamage) {
  for (const auto& [name, object] : classSamples()) {
    SCOPED_TRACE(name);
    expectDamageIsSurvived(object.get());
  }
}

TEST(PersistenceTest, EveryClassIsCompleteOrFailsWithoutMemory) {
  for (const auto& [name, object] : classSamples()) {
    SCOPED_TRACE(name);
    expectNothingIsMissingWithoutMemory(object.get());
  }
}

}  // namespace
}  // namespace vorn
