// A host's objects of thread or static lifetime use the library from their destructors.
#include <gtest/gtest.h>

#include <thread>

#include <vorn/class_ids.h>
#include <vorn/geometry_editing.h>

#include "core/errors.h"
#include "geometry/shapes.h"
#include "platform/system/locale.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// All that the library keeps for a thread. The failure is left for whoever comes next.
void useWhatAThreadKeeps() {
  EXPECT_EQ(Locale::of(LOCALE_ENGLISH_US).formatDate(2), u"1/1/1900");
  EXPECT_TRUE(throughXml(create<IUnknown>(CLSID_FieldArray).get()));
  const auto place = point(9, 48);
  EXPECT_EQ(place->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  EXPECT_EQ(place->Project(reference(kUtm32).get()), S_OK);
  EXPECT_EQ(query<ISimplify>(polygon(square(0, 0, 1)))->Simplify(), S_OK);
  EXPECT_EQ(chainError<IClone>(E_ABORT), E_ABORT);
}

TEST(ThreadEndTest, TheLibraryWorksUntilTheLastDestructorAndThenKeepsNothing) {
  std::thread([] {
    thread_local const struct First {  // and so the last to end
      ~First() {
        EXPECT_EQ(takeErrorText(), u"Function aborted");
        useWhatAThreadKeeps();
      }
    } first;
    useWhatAThreadKeeps();
  }).join();
}

}  // namespace
}  // namespace vorn
