// Every class that can be written, whichever library brings it along.
#include <gtest/gtest.h>

#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

TEST(PersistenceTest, EveryClassReadsBackWhatItWrote) {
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

}  // namespace
}  // namespace vorn
