// Reports how the tables are joined, and to which of them a field belongs.
#pragma once

#include <vorn/joined_tables.h>

#include "joins/table/join_entry.h"
#include "platform/answer.h"

namespace vorn {

class JoinInfo : public JoinEntry<JoinInfo, IRelQueryTableInfo2> {
 public:
  HRESULT get_JoinType(vornJoinType* type) noexcept override {
    return answer(type, join().isLeftOuter ? vornLeftOuterJoin : vornInnerJoin);
  }
  HRESULT get_JoinQueryDef(IQueryDefinition** definition) noexcept override;
  HRESULT GetFieldTable(BSTR fieldName, ITable** table) noexcept override;
  HRESULT get_HasRelationshipMap(VARIANT_BOOL* has) noexcept override { return answer(has, join().map != nullptr); }
  HRESULT FindFieldIndex(BSTR fieldName, int32_t* index) noexcept override;
  HRESULT IsSameField(BSTR first, BSTR second, VARIANT_BOOL* same) noexcept override;
};

}  // namespace vorn
