// One dataset of a stored replica, as the replica tables describe it.
#include <vorn/class_ids.h>
#include <vorn/replica_descriptions.h>

#include "platform/component.h"
#include "platform/members.h"

namespace vorn {

// Carries values between the code that reads or writes the replica tables and its callers; it
// checks nothing and does not compare one property with another. A fresh object has -1 for
// DatasetID, ReplicaID and RecordInteger and vornDTAny as its type, so these mark values that have
// not been filled in. The strings start empty and both flags start as VARIANT_FALSE.
class ReplicaDataset final : public Implements<ReplicaDataset, Also<IReplicaDataset, IReplicaDataset2>,
                                               IReplicaDataset2, IReplicaDatasetEdit, IReplicaDatasetImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ReplicaDataset, .name = u"ReplicaDataset"};

  // clang-format off
  //            type             name           member          initially
  VORN_PROPERTY(BString,         Name,          name_,          {})
  VORN_PROPERTY(vornDatasetType, DatasetType,   datasetType_,   vornDTAny)
  VORN_PROPERTY(int32_t,         DatasetID,     datasetId_,     -1)
  VORN_PROPERTY(BString,         Owner,         owner_,         {})
  VORN_PROPERTY(BString,         Database,      database_,      {})
  VORN_PROPERTY(int32_t,         ReplicaID,     replicaId_,     -1)
  VORN_PROPERTY(BString,         SecondName,    secondName_,    {})
  VORN_PROPERTY(int32_t,         RecordInteger, recordInteger_, -1)
  VORN_PROPERTY(VARIANT_BOOL,    RecordFlag1,   recordFlag1_,   VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,    RecordFlag2,   recordFlag2_,   VARIANT_FALSE)
  // clang-format on
};

}  // namespace vorn
