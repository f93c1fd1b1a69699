// The list of name mappings, and the mappings in it.
#pragma once

#include <map>
#include <optional>
#include <string>

#include <vorn/name_mappings.h>
#include <vorn/replica_descriptions.h>

#include "framework/text/text.h"
#include "platform/component.h"
#include "platform/members.h"

namespace vorn {

class NameMappings;

class NameMapping final : public Implements<NameMapping, INameMapping, INameMappingObject> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("6E0A3D52-91C7-4B1E-8F64-2D7C5A90B318"), .name = u"NameMapping", .isCreatable = false};
  // Throws if the name's properties cannot be read.
  NameMapping(IName* source, int32_t classId);

  const std::u16string& name() const noexcept { return name_; }
  vornDatasetType type() const noexcept { return type_; }  // 0 if the source is not a dataset
  // Returns -1 if the dataset has none, or no longer exists. Throws on a failure.
  int32_t classId();
  const Ref<NameMappings>& members() const noexcept { return members_; }
  void setMembers(Ref<NameMappings> members) noexcept { members_ = std::move(members); }

  HRESULT get_SourceName(IName** name) noexcept override { return answer(name, source_); }
  HRESULT put_TargetName(BSTR name) noexcept override { return keep(targetName_, name); }
  HRESULT get_TargetName(BSTR* name) noexcept override { return answer(name, targetName_); }
  HRESULT get_Members(IEnumNameMapping** members) noexcept override;

  VORN_OBJECT(IUnknown, ObjectRef, objectRef_)

 private:
  const Ref<IName> source_;
  std::u16string name_, targetName_;
  vornDatasetType type_ = {};
  int32_t classId_;
  Ref<NameMappings> members_;  // null unless the source is a feature dataset
};

class NameMappings final : public Implements<NameMappings, IEnumNameMapping, INameMappingEdit, ISyncDataOptionsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NameMappings, .name = u"NameMappings"};

  HRESULT Next(INameMapping** mapping) noexcept override;
  HRESULT Reset() noexcept override { return store(position_, 0); }
  HRESULT FindByNameAndType(BSTR name, vornDatasetType type, INameMapping** mapping) noexcept override;
  HRESULT FindByName(BSTR name, INameMapping** mapping) noexcept override;
  HRESULT FindByClassID(int32_t classId, vornDatasetType type, INameMapping** mapping) noexcept override;

  HRESULT AddWithoutContents(IName* name) noexcept override { return add(name, -1, false); }
  HRESULT Add(IName* name, int32_t classId) noexcept override { return add(name, classId, true); }
  HRESULT AddRelated(IUnknown* workspace) noexcept override;
  HRESULT Remove(INameMapping* mapping) noexcept override;

  VORN_WRITABLE(int32_t, ModelType, modelType_, vornReplicaModelDefault)
  VORN_PROPERTY(int64_t, SyncDataOptions, syncDataOptions_, 0)

 private:
  // A mapping's place in the order in which they were added. The first one is 1.
  using Position = uint64_t;

  NameMapping* find(std::u16string_view name, std::optional<vornDatasetType> type) const noexcept;
  NameMapping* find(int32_t classId, vornDatasetType type) const;
  HRESULT add(IName* name, int32_t classId, bool withContents) noexcept;
  void append(Ref<NameMapping> mapping);
  bool remove(const NameMapping& mapping) noexcept;
  // Maps the contents of a feature dataset. Those that are mapped by themselves become its members.
  Ref<NameMappings> mapContents(IDatasetName& featureDataset);
  void addClassesOf(IUnknown* dataset);
  void addRelationshipClassesFrom(IUnknown* origin);

  std::map<Position, Ref<NameMapping>> mappings_;
  std::map<Position, Ref<NameMappings>> members_;  // of the mappings that have some
  std::unordered_multimap<std::u16string, Position, FoldCaseHash, FoldCaseEqual> byName_;
  Position last_ = 0, position_ = 0;  // the last one that was added, and that Next returned
};

}  // namespace vorn
