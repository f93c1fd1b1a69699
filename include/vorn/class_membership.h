// What a feature class knows about the geometric network or the topology that it belongs to. For the topology itself
// and the class's ranks in it, see IClassStoreNoticeFilter in row_owner.h.
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumRule;

enum vornNetworkRole : int32_t {
  vornNetworkRoleNone = 0,
  vornNetworkRoleSourceSink = 1,  // the features may be sources or sinks of the flow
};

// A stored class implements this only while it is a member of a geometric network.
struct INetworkClass : Unused<IUnknown, 3, 34> {
  static constexpr Guid iid{"EE2896B0-5ED8-11D2-AA8A-00C04FA37B82"};
  // Returns S_FALSE and null if the network has been deleted.
  virtual HRESULT get_GeometricNetwork(IUnknown** network) noexcept = 0;
  virtual HRESULT Reserved36() noexcept { return E_NOTIMPL; }
  // A vornNetworkRole. Stored networks have no flow, so their classes return vornNetworkRoleNone.
  virtual HRESULT get_NetworkRole(int32_t* role) noexcept = 0;
};

// Implemented by the classes of a feature dataset. Either flag hides the relationship between the items of a topology
// and its member in the catalog. Both are false for a stored class: a topology's private classes are not its members.
struct ITopologyParticipation : IUnknown {
  static constexpr Guid iid{"C5BBE252-8284-4D1C-A344-E39441305360"};
  virtual HRESULT get_IsManaged(VARIANT_BOOL* isManaged) noexcept = 0;    // another dataset added the class
  virtual HRESULT get_IsImplicit(VARIANT_BOOL* isImplicit) noexcept = 0;  // the class has no ranks of its own
};

// Implemented by topologies.
struct ITopologyRuleContainer : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"B65D9FEE-6D67-47FD-AC13-06BDE90A1B34"};
  // Lists the rules whose origin or destination is this member class, by ascending id. A stored topology reads them
  // from the system table GDB_TopoRules; the rule objects are read-only, and their help string is the rule's name.
  virtual HRESULT get_RulesByClass(int32_t classId, IEnumRule** rules) noexcept = 0;
};

}  // namespace vorn
