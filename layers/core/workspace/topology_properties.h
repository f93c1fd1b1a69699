// The stored form of a topology's properties, and queries on the topologies of a workspace.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>
#include <vorn/streams.h>
#include <vorn/workspace.h>

namespace vorn {

// The content of the column c_fnTopologiesProperties.
struct TopologyProperties {
  Ref<IPolygon> extent;  // empty if the member classes had no shapes
  int16_t state = 0;     // 0: not validated
  double xyTolerance = 0;
  double zTolerance = 0;
  int32_t maxErrorCount = -1;  // -1: no limit
  std::u16string keyword;      // the storage configuration keyword
};

namespace MerivalUtil {

// Creates a stream that holds the properties and is positioned at its start.
HRESULT EncodeTopologyPropertiesInfo(const TopologyProperties& properties, Ref<IByteBufferStream>& stream) noexcept;
// Reads the properties from the current position of the stream in `value`. Returns E_INVALIDARG if `value` holds no
// stream. A failure leaves `properties` unchanged.
HRESULT DecodeTopologyPropertiesInfo(const VARIANT& value, TopologyProperties& properties) noexcept;

// Gets the names of the topology's member classes. It opens the topology through IWorkspaceTopologies, and returns
// E_NOINTERFACE for a workspace without that interface.
HRESULT GetTopologyFeatureClassNames(IUnknown* workspace, std::u16string_view topology,
                                     std::vector<std::u16string>& names) noexcept;

}  // namespace MerivalUtil
}  // namespace vorn
