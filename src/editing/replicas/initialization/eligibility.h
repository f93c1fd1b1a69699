// Decides which datasets can take part in a replica.
#pragma once

#include "core/transfer/mapped_datasets.h"
#include "editing/replicas/initialization/extraction_kind.h"
#include "editing/replicas/replicated_data.h"

namespace vorn {

enum class Eligibility : uint8_t {
  Eligible,
  Excluded,
  Ignored,  // the dataset stays in the mappings, but the description does not get it
};

// The settings of a description that the decision depends on.
struct EligibilityRules {
  ExtractionKind kind;
  int32_t accessMode, modelType;
  GDBSyncReplicationUtil::SyncDataOptions syncDataOptions;
  bool needsArchiving;   // in access mode 1
  bool isEditedInPlace;  // some of the tables are versioned or archived, but edited in place

  // Whether datasets of a type are ignored without opening them.
  bool ignores(vornDatasetType type) const noexcept;
  Eligibility evaluate(const MappedDataset& source, IUnknown* dataset) const;

 private:
  bool admitsFeatureType(IUnknown* dataset) const;
  bool admits(IUnknown* dataset) const;
};

}  // namespace vorn
