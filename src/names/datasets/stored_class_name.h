// What the names of stored tables and feature classes share: the class id, the model name and the file statistics.
// None of these is saved.
#pragma once

#include <array>
#include <optional>

#include <vorn/dataset_name_details.h>

#include "core/names/dataset_name.h"

namespace vorn {

class StoredClassName : public Implements<StoredClassName, ITableName, IObjectClassName, IObjectClassNameImpl,
                                          IModelInfo, When<Also<IDatasetNameFileStat, IDatasetNameFileStat2>>,
                                          When<IDatasetNameFileStat2>, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.name = u"StoredClassName"};
  using Implements::Implements;
  bool offers(const IDatasetNameFileStat*) const noexcept { return isInWorkspaceOfType(vornFileSystemWorkspace); }

  HRESULT get_ObjectClassID(int32_t* id) noexcept override;
  HRESULT put_ObjectClassID(int32_t id) noexcept override;
  HRESULT get_ModelName(BSTR* name) noexcept override;
  HRESULT put_ModelName(BSTR name) noexcept override;

  HRESULT put_StatTime(int32_t kind, int32_t time) noexcept override;
  HRESULT get_StatTime(int32_t kind, int32_t* time) noexcept override;
  HRESULT put_StatSize(int32_t size) noexcept override { return put_StatSize64(size); }
  HRESULT get_StatSize(int32_t* size) noexcept override;
  HRESULT put_StatAttributes(int32_t attributes) noexcept override { return store(fileAttributes_, attributes); }
  HRESULT get_StatAttributes(int32_t* attributes) noexcept override { return answer(attributes, fileAttributes_); }
  HRESULT put_StatSize64(int64_t size) noexcept override { return store(fileSize_, size); }
  HRESULT get_StatSize64(int64_t* size) noexcept override { return answer(size, fileSize_); }

 private:
  struct ClassFacts {
    std::optional<int32_t> id;
    std::optional<std::u16string> modelName;
  };

  // Returns what was fetched, after dropping it if the name or the workspace name has changed since.
  ClassFacts& fetchedFacts();

  ClassFacts given_;    // set by the caller, and kept for the life of the object
  ClassFacts fetched_;  // read from the workspace, for the following name and workspace name
  std::u16string fetchedName_;
  Ref<IWorkspaceName> fetchedWorkspaceName_;

  std::array<int32_t, 3> fileTimes_{-1, -1, -1};  // indexed by kind
  int64_t fileSize_ = 0;
  int32_t fileAttributes_ = 0;
};

}  // namespace vorn
