// A table that joins two tables along a relationship class. Each interface is implemented by one entry of the list,
// with its own file and state. JoinSetup holds what defines the join.
#pragma once

#include <vorn/events.h>
#include <vorn/virtual_tables.h>

#include "framework/events/connection_points.h"
#include "joins/table/join_description.h"
#include "joins/table/join_events.h"
#include "joins/table/join_info.h"
#include "joins/table/join_replacement.h"
#include "joins/table/join_rows.h"
#include "joins/table/join_setup.h"

namespace vorn {

// The entries reach one another through table(), which gives them this object. JoinRows, for
// example, reads the settings that JoinSetup holds through join().
class RelQueryTable final
    : public Implements<RelQueryTable, JoinDataset, Also<IClass, ITable>, JoinRows, JoinCapabilities,
                        Also<IObjectClass, IFeatureClass>, JoinMembers, JoinEventSettings, JoinInfo,
                        Also<IRelQueryTableInfo, IRelQueryTableInfo2>, IVirtualTable, JoinReplacement, JoinSetup,
                        JoinEvents, When<DerivedGeoDataset>, When<JoinFeatureClass>,
                        ConnectionPointContainer<IObjectClassEvents, IObjectClassSchemaEvents>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelQueryTable, .name = u"RelQueryTable"};

  // Leaves the factory's list as well, because the factory would otherwise still find this table
  // when it compares open ones.
  void FinalRelease() noexcept override {
    disconnect();
    leaveFactory();
  }

  // The answer follows the source table alone. A feature class as destination does not make the
  // joined table one.
  bool offers(const IGeoDataset*) const noexcept { return isFeatureClass(); }
  bool offers(const IFeatureClass*) const noexcept { return isFeatureClass(); }

  ITable* sourceTable() const noexcept { return settings().source.get(); }

  using Implements::fire;
  using Implements::hasSinks;

 private:
  bool isFeatureClass() const noexcept { return settings().isFeatureClass; }
};

// Defined here because the call needs the complete RelQueryTable. It returns the settings as they
// stand, even before Init.
template <class Entry, class I, class Base>
const joins::JoinSettings& JoinEntry<Entry, I, Base>::join() noexcept {
  return table().settings();
}
// Unlike join(), this throws before Init and may reload the settings first, so it suits callers
// that need current fields.
template <class Entry, class I, class Base>
const joins::JoinSettings& JoinEntry<Entry, I, Base>::requireJoin() {
  return table().currentSettings();
}

}  // namespace vorn
