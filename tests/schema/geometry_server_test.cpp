// The geometry server aggregates an inner server that another library registers.
#include <gtest/gtest.h>

#include <vorn/class_ids.h>
#include <vorn/schema.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Its flag always reads as true, which lets a test recognize an answer that came from this object.
class Inner final : public Implements<Inner, IGeometryDefImpl> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"0C38B104-A3A8-4BDE-858F-4231430F2101"}, .name = u"Inner"};
  HRESULT get_InternalFlag(VARIANT_BOOL* value) noexcept override { return answer(value, true); }
  HRESULT put_InternalFlag(VARIANT_BOOL) noexcept override { return E_NOTIMPL; }
};

TEST(GeometryServerTest, TheInnerServerCanBeAggregated) {
  const auto outer = create<IUnknown>(CLSID_GeometryServer);
  Ref<IUnknown> inner;
  // COM allows only IUnknown to be requested when an outer object is passed, hence IUnknown::iid
  // here.
  EXPECT_EQ(QxCreateInstance(Inner::about.clsid, outer.get(), kAnyContext, IUnknown::iid,
                             reinterpret_cast<void**>(inner.out())),
            S_OK);
}

TEST(GeometryServerTest, ExposesTheInterfacesOfTheInnerServer) {
  // This has to run before the map below exists, because the same request succeeds afterwards.
  EXPECT_FALSE(create<IGeometryDefImpl>(CLSID_GeometryServer)) << "ours has no interfaces";

  static constexpr ClassRow kRows[] = {{u"Inner", Inner::about.clsid, classMaker<Inner>}};
  const ObjectMap map(kRows);
  const auto inner = create<IGeometryDefImpl>(CLSID_GeometryServer);
  ASSERT_TRUE(inner);
  EXPECT_EQ(ask(*inner, &IGeometryDefImpl::get_InternalFlag), VARIANT_TRUE);
  Guid clsid;
  // The query starts at an interface of the inner object but is answered with the class id of the
  // outer one, as the COM identity rules demand of an aggregate.
  EXPECT_EQ(query<IClassID>(inner)->GetCLSID(&clsid), S_OK);
  EXPECT_EQ(clsid, CLSID_GeometryServer) << "both are one object";
}

}  // namespace
}  // namespace vorn
