// What a user does with a replica description, from choosing the datasets to saving the description.
#include "replicas/replicated_town.h"
#include "support/persisted.h"

namespace vorn::replicas {
namespace {

TEST(ReplicaScenarioTest, DescribesATwoWayReplica) {
  const ReplicatedTown it;
  // Lanes has no GlobalIDs, so it drops out with its topology and its relationship class.
  ASSERT_EQ(it.init(listOf(it.fullName(it.roads), it.fullName(it.owners), it.fullName(it.streetOwners)), 3), S_OK)
      << stored::lastError();
  EXPECT_EQ(it.datasets(), "Streets Owners | StreetOwners");

  const auto filters = query<IReplicaFilterDescriptionEdit>(it.description);
  int32_t streets;
  check(it.description->FindDataset(it.fullName(it.streets).get(), &streets));
  check(filters->put_DatasetWhereClause(streets, BString(u"ParentID = 7")));
  check(filters->put_DatasetUseWhereClause(streets, VARIANT_TRUE));
  it.exclude(it.owners);
  EXPECT_EQ(it.pruned(), "Roads(Streets)") << "a relationship needs both ends";

  const auto saved = query<IReplicaDescription4>(throughStream(it.description.get()));
  ASSERT_TRUE(saved);
  EXPECT_EQ(DescribedTown::namesIn(saved), Strings{"Streets"});
  BString clause;
  check(query<IReplicaFilterDescription>(saved)->get_DatasetWhereClause(0, clause.out()));
  EXPECT_EQ(clause.view(), u"ParentID = 7");
}

}  // namespace
}  // namespace vorn::replicas
