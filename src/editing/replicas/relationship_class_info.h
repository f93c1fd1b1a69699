// The view that a replica description gives of one of its relationship classes.
#pragma once

#include <vorn/replica_descriptions.h>

#include "editing/replicas/dataset_records.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class RelationshipClassInfo final : public Implements<RelationshipClassInfo, IRelationshipClassInfo> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("3FB12F7F-B1B3-4457-86C4-C3130F07B1B5"), .name = u"RelationshipClassInfo", .isCreatable = false};

  explicit RelationshipClassInfo(SharedDatasetRecord record) noexcept : record_(std::move(record)) {}
  DatasetRecord& record() const noexcept { return *record_; }

  HRESULT get_RelationshipClassName(IRelationshipClassName** name) noexcept override {
    return answer(name, query<IRelationshipClassName>(record_->name));
  }
  HRESULT put_Value(int32_t value) noexcept override { return store(record_->relationshipValue, value); }
  HRESULT get_Value(int32_t* value) noexcept override { return answer(value, record_->relationshipValue); }
  HRESULT put_Excluded(VARIANT_BOOL excluded) noexcept override { return store(record_->isExcluded, excluded); }
  HRESULT get_Excluded(VARIANT_BOOL* excluded) noexcept override { return answer(excluded, record_->isExcluded); }
  HRESULT get_DatasetID(int32_t* id) noexcept override { return answer(id, record_->datasetId); }

 private:
  const SharedDatasetRecord record_;
};
inline DatasetRecord& recordOf(const Ref<RelationshipClassInfo>& info) noexcept { return info->record(); }

}  // namespace vorn
