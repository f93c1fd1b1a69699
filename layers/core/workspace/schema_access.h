// What code must check and hold before it changes the schema of a dataset.
#pragma once

#include <string_view>

#include <vorn/dataset_names.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {

namespace FdaCoreUtil {
// Returns S_OK if the connected user owns the dataset, and S_FALSE if not. Only a remote database has owners: there, a
// name that is qualified with another owner belongs to somebody else.
HRESULT UserIsOwner(IWorkspace* workspace, std::u16string_view datasetName) noexcept;
HRESULT UserIsOwner(IDatasetName* name) noexcept;
}  // namespace FdaCoreUtil

namespace MerivalUtil {
// Holds a dataset's exclusive schema lock until it is destroyed.
class AcquireExclusiveSchemaLock {
 public:
  // Throws Failure if the lock is refused.
  explicit AcquireExclusiveSchemaLock(ISchemaLock& dataset);
  ~AcquireExclusiveSchemaLock();
  AcquireExclusiveSchemaLock(const AcquireExclusiveSchemaLock&) = delete;
  AcquireExclusiveSchemaLock& operator=(const AcquireExclusiveSchemaLock&) = delete;

 private:
  const Ref<ISchemaLock> dataset_;
};
}  // namespace MerivalUtil

}  // namespace vorn
