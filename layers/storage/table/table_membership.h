// The entries that report the topology or the geometric network of a feature class.
#pragma once

#include <optional>

#include <vorn/class_membership.h>
#include <vorn/row_owner.h>

#include "platform/answer.h"
#include "storage/sqlite/connection.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

// Every class of a feature dataset has this entry. The weight and the ranks of a class outside a topology are 0.
class TableTopologyMember : public TableEntry<TableTopologyMember, IClassStoreNoticeFilter> {
 public:
  HRESULT get_Topology(IUnknown** topology) noexcept override;  // S_FALSE and null if there is none
  HRESULT get_IsInTopology(VARIANT_BOOL* in) noexcept override;
  HRESULT get_Weight(double* weight) noexcept override;
  HRESULT get_XYRank(int32_t* rank) noexcept override;
  HRESULT get_ZRank(int32_t* rank) noexcept override;
  HRESULT get_EventsValidate(VARIANT_BOOL* validate) noexcept override;

 private:
  struct Membership {
    int32_t topology = -1;
    double weight = 0;
    int32_t xyRank = 0, zRank = 0;
  };
  const Membership& membership();

  // Cached, because IRow::Store reads it for every row of a table that a host has wrapped with IClassRowNotify.
  // Creating or deleting a topology creates or drops its private tables, so the schema mark invalidates the cache.
  Membership membership_;
  std::optional<SchemaMark> readAt_;
};

class TableTopologyParticipation : public TableEntry<TableTopologyParticipation, ITopologyParticipation> {
 public:
  HRESULT get_IsManaged(VARIANT_BOOL* isManaged) noexcept override { return answer(isManaged, false); }
  HRESULT get_IsImplicit(VARIANT_BOOL* isImplicit) noexcept override { return answer(isImplicit, false); }
};

class TableNetworkMember : public TableEntry<TableNetworkMember, INetworkClass> {
 public:
  HRESULT get_GeometricNetwork(IUnknown** network) noexcept override;
  HRESULT get_NetworkRole(int32_t* role) noexcept override;
};

// Returns true if the system tables cannot be read: then get_GeometricNetwork reports the failure.
bool isNetworkMember(const Table& table) noexcept;

}  // namespace vorn::storage
