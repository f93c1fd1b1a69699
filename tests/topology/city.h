// A workspace with several datasets of each kind, in two feature datasets and outside them.
#pragma once

#include <gmock/gmock.h>

#include "storage/roads.h"
#include "support/enumerated.h"
#include "topology/wrapped_workspace.h"

namespace vorn {

using Strings = std::vector<std::string>;

inline std::string nameOf(const auto& named) {
  return toUtf8(ask(*named, &std::remove_reference_t<decltype(*named)>::get_Name).view());
}

// Returns the names of the remaining items of an enumerator of names or datasets.
template <class IEnum>
Strings namesIn(const Ref<IEnum>& enumerator) {
  EXPECT_TRUE(enumerator);
  Strings names;
  for (const auto& item : itemsOf(enumerator)) names.push_back(nameOf(item));
  return names;
}

//   Roads   topologies Surface (id 1; Streets, Lanes) and Signage (id 2; Signs), networks Traffic and Transit,
//           relationship classes StreetLanes and StreetSigns
//   Water   topology Shores (id 3; Rivers), network Flow, relationship class RiverPipes
//   outside the relationship class Crossings
class City : public testing::Test {
 protected:
  explicit City(const Guid& factory = CLSID_LocalWorkspaceFactory)
      : workspace_(stored::newOlderWorkspace(folder_.file(), factory)) {
    build();
  }
  explicit City(Ref<IWorkspace> (*newWorkspaceAt)(const std::string& path))
      : workspace_(newWorkspaceAt(folder_.file())) {
    build();
  }

  void build() const {
    using namespace stored;
    const auto roads = newFeatureDataset(workspace_, u"Roads"), water = newFeatureDataset(workspace_, u"Water");
    const auto lines = [](const auto& dataset, auto name) { return newClassIn(dataset, name, vornGeometryPolyline); };
    const auto streets = lines(roads, u"Streets"), lanes = lines(roads, u"Lanes"), signs = lines(roads, u"Signs");
    const auto rivers = lines(water, u"Rivers"), pipes = lines(water, u"Pipes");
    newTopology(roads, u"Surface", {streets.get(), lanes.get()});
    newTopology(roads, u"Signage", {signs.get()});
    newTopology(water, u"Shores", {rivers.get()});
    newNetwork(roads, u"Traffic");
    newNetwork(roads, u"Transit");
    newNetwork(water, u"Flow", {pipes.get()});
    newRelationshipClass(roads, u"StreetLanes", streets.get(), lanes.get());
    newRelationshipClass(roads, u"StreetSigns", streets.get(), signs.get());
    newRelationshipClass(water, u"RiverPipes", rivers.get(), pipes.get());
    newRelationshipClass(nullptr, u"Crossings", streets.get(), rivers.get());
  }

  template <class W = wrapped::Workspace>
  Ref<W> wrap() const {
    return make<W, W>(workspace_.get());
  }
  void execute(const char16_t* statement) const {
    ASSERT_EQ(workspace_->ExecuteSQL(BString(statement)), S_OK) << stored::lastError();
  }
  Ref<IDataset> openTopology(const char16_t* name) const {
    Ref<IDataset> topology;
    check(query<IWorkspaceTopologyOpen>(workspace_)->OpenTopology(BString(name), topology.out()));
    return topology;
  }
  // Whether this process has the workspace's file, or one of its companions, open.
  bool isFileOpen() const {
    std::error_code ignored;
    for (const auto& handle : std::filesystem::directory_iterator("/proc/self/fd"))
      if (std::filesystem::read_symlink(handle, ignored).string().starts_with(folder_.file())) return true;
    return false;
  }

  stored::Folder folder_;
  Ref<IWorkspace> workspace_;
};

}  // namespace vorn
