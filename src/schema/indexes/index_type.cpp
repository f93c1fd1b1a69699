// The geoprocessing data type of indexes.
#include "schema/gp_data_type.h"

namespace vorn {

// Adds no methods to IUnknown, so supporting it only marks an object as this kind of data type.
struct IIndexType : IUnknown {
  static constexpr Guid iid{"D8D57CE0-A6F3-11D5-931E-0080C71A3226"};
};

class IndexType final : public Implements<IndexType, IIndexType, GeoprocessingDataType, ClonedDataType> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_IndexType, .name = u"IndexType"};
  static constexpr uint32_t displayName = text::Index;
  static constexpr const Guid& valueClass = CLSID_Index;
  static constexpr Guid controlClass{"DA8EA072-AD53-11D5-A685-0008C711C8C1"};
  // The class has no state of its own, so a copy has nothing to transfer and two instances are
  // equal.
  HRESULT copyTo(IndexType&) noexcept { return S_OK; }
  bool isEqual(IndexType&) noexcept { return true; }
};

}  // namespace vorn
