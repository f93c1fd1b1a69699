// Compares creating and releasing an object by class id with new and delete of the same object.
#include <vorn/schema.h>

#include "pairs.h"
#include "platform/component.h"

namespace vorn {
namespace {

// The size of a small library class, with three interfaces.
class Sample final : public Implements<Sample, IGeometryDefImpl, IModelInfo, IClassID> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"5A9C1D10-0002-4000-8000-000000000001"}, .name = u"Sample"};
  HRESULT get_InternalFlag(VARIANT_BOOL*) noexcept override { return S_OK; }
  HRESULT put_InternalFlag(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT get_ModelName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_ModelName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT GetCLSID(Guid*) noexcept override { return E_NOTIMPL; }
  HRESULT GetProgID(BSTR*) noexcept override { return E_NOTIMPL; }

 private:
  Variant value_;
  std::u16string text_;
};
// The extra rows make the lookup work as it does in the library's class table.
constexpr ClassRow kRows[] = {
    {u"Sample", Sample::about.clsid, classMaker<Sample>},
    {u"", IGeometryDefImpl::iid, classMaker<Sample>},
    {u"", IModelInfo::iid, classMaker<Sample>},
    {u"", IClassID::iid, classMaker<Sample>},
    {u"", IClone::iid, classMaker<Sample>},
    {u"", IStream::iid, classMaker<Sample>},
};
const ObjectMap map(kRows);

void ours(benchmark::State& state) {
  for (auto _ : state) {
    auto object = create<IModelInfo>(Sample::about.clsid);
    benchmark::DoNotOptimize(object.get());
  }
}
void bare(benchmark::State& state) {
  for (auto _ : state) {
    auto* object = new Sample;
    benchmark::DoNotOptimize(object);
    object->Destroy(1);
  }
}
const Pair pair("create", ours, bare);

}  // namespace
}  // namespace vorn
