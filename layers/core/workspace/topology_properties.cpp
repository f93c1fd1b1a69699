#include "core/workspace/topology_properties.h"

#include <vorn/containers.h>

#include "core/persistence/stream_form.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::MerivalUtil {
namespace {

const StreamForm<TopologyProperties>& topologyForm() {
  using P = TopologyProperties;
  static const StreamForm<P> form{
      1, {&P::extent, &P::state, &P::xyTolerance, &P::zTolerance, &P::maxErrorCount, &P::keyword}};
  return form;
}

}  // namespace

HRESULT EncodeTopologyPropertiesInfo(const TopologyProperties& properties, Ref<IByteBufferStream>& stream) noexcept {
  return guard([&] {
    check(create(CLSID_MemoryStream, stream));
    check(topologyForm().save(properties, stream.get()));
    check(stream->Seek(0, SeekFrom::Start, nullptr));
  });
}

HRESULT DecodeTopologyPropertiesInfo(const VARIANT& value, TopologyProperties& properties) noexcept {
  const auto stream = objectIn<IStream>(value);
  if (!stream) return E_INVALIDARG;
  return guard([&] {
    TopologyProperties decoded;
    check(topologyForm().load(decoded, stream.get()));
    properties = std::move(decoded);
  });
}

HRESULT GetTopologyFeatureClassNames(IUnknown* workspace, std::u16string_view topology,
                                     std::vector<std::u16string>& names) noexcept {
  names.clear();
  const auto topologies = query<IWorkspaceTopologies>(workspace);
  if (!topologies) return E_NOINTERFACE;
  return guard([&] {
    Ref<IDataset> opened;
    check(topologies->OpenDataset(BString(u""), BString(topology), vornDTTopology, opened.out()));
    const auto classes = queryOrThrow<IFeatureClassContainer>(opened);
    std::vector<std::u16string> found;
    for (int32_t i = 0, count = ask(*classes, &IFeatureClassContainer::get_ClassCount); i < count; ++i) {
      Ref<IFeatureClass> member;
      check(classes->get_Class(i, member.out()));
      const auto dataset = queryOrThrow<IDataset>(member);
      found.push_back(ask(*dataset, &IDataset::get_Name).str());
    }
    names = std::move(found);
  });
}

}  // namespace vorn::MerivalUtil
