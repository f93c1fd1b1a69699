// The name mappings of a replica description after datasets were excluded, on a real workspace.
#include "replicas/replicated_town.h"

namespace vorn::replicas {
namespace {

// Parks is also in Roads, and in a topology with Lanes. Everything is in the description.
struct PrunedTown : ReplicatedTown {
  explicit PrunedTown(vornReplicaModelType model = vornReplicaModelDefault) {
    check(rules->Delete());
    rules = stored::newTopology(roads, u"Rules", {lanes.get(), parks.get()});
    check(description->put_ModelType(model));
    check(init(listOf(fullName(roads), fullName(owners)), 1));
  }
  Ref<IFeatureClass> parks = classInRoads(u"Parks", true);
};

TEST(PrunedMappingsTest, LosesExcludedDatasetsWithTheirRelationships) {
  const PrunedTown it(vornReplicaModelRestricted);
  EXPECT_EQ(it.pruned(), "Roads(Lanes Parks Streets StreetLanes) Owners StreetOwners");
  it.exclude(it.lanes);
  EXPECT_EQ(it.pruned(), "Roads(Parks Streets) Owners StreetOwners");
  it.exclude(it.streets);
  EXPECT_EQ(it.pruned(), "Roads(Parks) Owners");
}

TEST(PrunedMappingsTest, LosesAnExcludedRelationshipClass) {
  const PrunedTown it;
  Ref<IRelationshipClassInfo> info;
  check(it.description->FindRelationshipClassInfo(it.fullName(it.streetLanes).get(), info.out()));
  check(info->put_Excluded(VARIANT_TRUE));
  EXPECT_EQ(it.pruned(), "Roads(Lanes Parks Streets Rules) Owners StreetOwners");
}

TEST(PrunedMappingsTest, KeepsATopologyTogether) {
  const PrunedTown it;
  it.exclude(it.lanes);
  EXPECT_EQ(it.pruned(), "Roads(Lanes Parks Streets StreetLanes Rules) Owners StreetOwners");
  it.exclude(it.parks);
  EXPECT_EQ(it.pruned(), "Roads(Streets) Owners StreetOwners");
}

TEST(PrunedMappingsTest, LosesAClassWhoseTopologyTakesNoPart) {
  const PrunedTown it;
  check(it.init(listOf(it.fullName(it.roads)), 3));
  EXPECT_EQ(it.pruned(), "Roads(Parks Streets)") << "Lanes has no GlobalIDs";
  it.exclude(it.parks);
  EXPECT_EQ(it.pruned(), "Roads(Streets)");
}

TEST(PrunedMappingsTest, NeedsAnInitializedDescription) {
  Ref<IEnumNameMapping> mappings;
  EXPECT_EQ(made<IExtractionUtilities>(CLSID_ReplicaDescription)->GetPrunedNameMappings(mappings.out()), S_FALSE);
}

}  // namespace
}  // namespace vorn::replicas
