/*
 * Builds a dataset's record, copying name and type only if the name object supports
 * `IDatasetName`.
 */
#include "editing/replicas/dataset_records.h"

#include "platform/answer.h"

namespace vorn {

DatasetRecord::DatasetRecord(IName* name) : name(name) {
  if (const auto dataset = query<IDatasetName>(name)) {
    fullName = ask(*dataset, &IDatasetName::get_Name).str();
    nameType = ask(*dataset, &IDatasetName::get_Type);
  }
}

}  // namespace vorn
