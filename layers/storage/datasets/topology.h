// A topology: its member classes, its stored properties and its private classes. It checks no rules.
#pragma once

#include <span>

#include <vorn/class_membership.h>
#include <vorn/topologies.h>

#include "storage/datasets/feature_dataset.h"

namespace vorn::storage {

class Topology final : public Implements<Topology, DatasetOfRow<>, ITopologyIdentity, ITopologyErrorTables,
                                         ITopologyStateSource, ITopologyRuleContainer, Extends<ClassGroup>> {
 public:
  static constexpr ClassInfo about{.name = u"Topology"};
  Topology(Workspace& workspace, DatasetRow row) : Implements(workspace, kTopologies, std::move(row)) {}

  // Stores a new topology with its private classes. It must run inside a Change.
  static DatasetRow store(FeatureDataset& container, std::u16string_view name, std::span<const ListedClass> members);

  HRESULT get_ID(int32_t* topologyId) noexcept override { return answer(topologyId, id()); }
  HRESULT GetErrorTable(vornGeometryType type, IFeatureClass** table) noexcept override;
  HRESULT get_StateObject(IUnknown** object) noexcept override;
  HRESULT get_RulesByClass(int32_t classId, IEnumRule** rules) noexcept override;  // in topology_rules.cpp
  // Returns the stored extent.
  HRESULT get_Extent(IEnvelope** extent) noexcept override;

 private:
  bool isMember(const ListedClass& listed) const noexcept override { return listed.topology == id(); }
  void removeRows() override;
};

}  // namespace vorn::storage
