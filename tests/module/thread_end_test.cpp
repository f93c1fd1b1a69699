// A host's thread-local objects may use the library from their destructors.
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

// Uses all of the library's per-thread state, and leaves error information set on the thread.
void useThreadLocalState() {
  EXPECT_EQ(Locale::of(LOCALE_ENGLISH_US).formatDate(2), u"1/1/1900");
  EXPECT_TRUE(throughXml(create<IUnknown>(CLSID_FieldArray).get()));
  const auto place = point(9, 48);
  EXPECT_EQ(place->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  EXPECT_EQ(place->Project(reference(kUtm32).get()), S_OK);
  EXPECT_EQ(query<ISimplify>(polygon(square(0, 0, 1)))->Simplify(), S_OK);
  EXPECT_EQ(chainError<IClone>(E_ABORT), E_ABORT);
}

TEST(ThreadEndTest, TheLibraryWorksInThreadLocalDestructorsAndLeaksNothing) {
  std::thread([] {
    thread_local const struct First {  // constructed first, so destroyed last
      ~First() {
        EXPECT_EQ(takeErrorText(), u"Function aborted");
        useThreadLocalState();
      }
    } first;
    useThreadLocalState();
  }).join();
}

}  // namespace
}  // namespace vorn
