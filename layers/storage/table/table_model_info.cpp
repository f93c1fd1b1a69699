/*
 * Answers the model name from the table's latest schema, and refuses with NotSupported to change
 * it.
 */
#include "storage/table/table_model_info.h"

#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableModelInfo::get_ModelName(BSTR* name) noexcept { return answerLatest(name, &TableSchema::model); }

HRESULT TableModelInfo::put_ModelName(BSTR) noexcept { return refuse<IModelInfo>(error::NotSupported); }

}  // namespace vorn::storage
