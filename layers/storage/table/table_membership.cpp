/*
 * Tells whether a table belongs to a topology or a geometric network, and opens that group.
 * Topology membership comes from the table's row in vorn_TopoClasses and is cached until the
 * connection's schema mark changes. The network id is not cached: networkIdOf looks it up on each
 * call. Both kinds are opened by openGroup.
 */
#include "storage/table/table_membership.h"

#include "storage/datasets/dataset_rows.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

int32_t networkIdOf(const Table& table) {
  // A table outside any container is answered without a query. A class that is not listed gives -1
  // as well.
  if (table.schema()->container < 0) return -1;
  const auto listed = findClass(table.connection(), table.schema()->id);
  return listed ? listed->network : -1;
}

std::optional<Ref<IUnknown>> openGroup(const Table& table, const DatasetKind& kind, int32_t id) {
  const auto row = findDataset(table.connection(), kind, id);
  // An id without a dataset row gives an empty optional, which is not the same as a null Ref.
  if (!row) return std::nullopt;
  return query<IUnknown>(table.workspace().openDataset(kind, *row));
}

}  // namespace

const TableTopologyMember::Membership& TableTopologyMember::membership() {
  // The mark is taken before the query and stored after it. A schema change during the read
  // therefore leaves readAt_ behind, and the next call reads again.
  if (const auto mark = connection().history().schemaMark(); mark != readAt_) {
    Statement row = connection().prepare(
        "SELECT TopologyID, Weight, XYRank, ZRank FROM vorn_TopoClasses WHERE ClassID = ?", schema()->id);
    const auto integer = [&](int column) { return static_cast<int32_t>(row.integer(column)); };
    // The columns follow the SELECT: a row (4, 5.0, 1, 2) gives topology 4, weight 5.0, XY rank 1
    // and Z rank 2. A table without a row gets the default Membership, which is cached too, so the
    // query is not repeated for it.
    membership_ = row.step() ? Membership{integer(0), row.real(1), integer(2), integer(3)} : Membership();
    readAt_ = mark;
  }
  return membership_;
}

HRESULT TableTopologyMember::get_Topology(IUnknown** topology) noexcept {
  return produce<IClassStoreNoticeFilter>(topology,
                                          [&] { return openGroup(table(), kTopologies, membership().topology); });
}
HRESULT TableTopologyMember::get_IsInTopology(VARIANT_BOOL* in) noexcept {
  return produce<IClassStoreNoticeFilter>(in, [&] { return membership().topology >= 0; });
}
HRESULT TableTopologyMember::get_Weight(double* weight) noexcept {
  return produce<IClassStoreNoticeFilter>(weight, [&] { return membership().weight; });
}
HRESULT TableTopologyMember::get_XYRank(int32_t* rank) noexcept {
  return produce<IClassStoreNoticeFilter>(rank, [&] { return membership().xyRank; });
}
HRESULT TableTopologyMember::get_ZRank(int32_t* rank) noexcept {
  return produce<IClassStoreNoticeFilter>(rank, [&] { return membership().zRank; });
}
// Stored topologies check no rules, so they send no validation events.
HRESULT TableTopologyMember::get_EventsValidate(VARIANT_BOOL* validate) noexcept { return answer(validate, false); }

HRESULT TableNetworkMember::get_GeometricNetwork(IUnknown** network) noexcept {
  return produce<INetworkClass>(network, [&] { return openGroup(table(), kNetworks, networkIdOf(table())); });
}
HRESULT TableNetworkMember::get_NetworkRole(int32_t* role) noexcept { return answer(role, vornNetworkRoleNone); }

bool isNetworkMember(const Table& table) noexcept {
  // Only a lookup that succeeds and finds no network gives false. Network id 3 gives S_OK and so
  // true, -1 gives S_FALSE and so false. An exception becomes a failure code, which also differs
  // from S_FALSE, so callers must read true as "member, or not known".
  return guard([&] { return networkIdOf(table) >= 0 ? S_OK : S_FALSE; }) != S_FALSE;
}

}  // namespace vorn::storage
