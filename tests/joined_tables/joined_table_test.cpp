// Joined tables, as the factory opens them.
#include "joined_tables/joins.h"

namespace vorn::stored {
namespace {

struct OneFile : Forest {
  OneFile() : Forest(true) {}
};
using TwoFiles = Forest;

constexpr std::string_view kTreesWithSpecies =
    "1,10,q,old,shape,1,q,Beech,x;2,20,b,null,shape,2,b,null,y;3,30,null,Species.Note,shape,null,null,null,null;"
    "4,40,q,b,shape,1,q,Beech,x;5,50,z,null,null,null,null,null,null";

TEST_F(OneFile, AreJoinedByTheDatabase) {
  const auto joined = openJoin(relationship, {.isLeftOuter = true});
  EXPECT_EQ(pathOf(joined), JoinPath::Database);
  EXPECT_EQ(rowsOf(search(joined)), kTreesWithSpecies);
  const auto inMemory = openJoin(relationship, {.isLeftOuter = true, .staysInMemory = true});
  EXPECT_EQ(pathOf(inMemory), JoinPath::Pairs);
  EXPECT_EQ(rowsOf(search(inMemory)), kTreesWithSpecies);
}

TEST_F(TwoFiles, AreJoinedInMemory) {
  const auto joined = openJoin(relationship, {.isLeftOuter = true});
  EXPECT_EQ(pathOf(joined), JoinPath::Pairs);
  EXPECT_EQ(rowsOf(search(joined)), kTreesWithSpecies);
}

}  // namespace
}  // namespace vorn::stored
