// A replica as clients see it: the values of its record, its description, its datasets and its log.
#include <vorn/errors.h>
#include <vorn/replica_descriptions.h>
#include <vorn/replicas.h>
#include <vorn/versions.h>
#include <vorn/workspace_name.h>

#include "core/errors.h"
#include "core/replicas/replica_connection.h"
#include "core/schema/guid_braces.h"
#include "core/workspace/schema_readers.h"
#include "editing/replicas/replica/dataset_lists.h"
#include "editing/replicas/replica/replica_log.h"
#include "framework/collections/enumerators.h"
#include "platform/component.h"
#include "platform/members.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

constexpr int32_t kEditableState = 2;

Ref<IEnumReplicaDataset> enumeratorOver(std::vector<Ref<IReplicaDataset>> datasets) {
  return make<SimpleEnumerator2<IEnumReplicaDataset>, IEnumReplicaDataset>(std::move(datasets));
}

// Returns the default version of a workspace with versions, and any other workspace itself.
Ref<IUnknown> defaultVersionOf(IUnknown& workspace) {
  const auto versions = query<IVersionedWorkspace>(&workspace);
  const auto version = versions ? ask(*versions, &IVersionedWorkspace::get_DefaultVersion) : nullptr;
  return query<IWorkspace>(version) ? version : Ref(&workspace);
}

// Returns null if the string does not identify a workspace, for example because its factory is unknown here.
Ref<IWorkspaceName> nameOfWorkspace(const BString& connection) {
  Ref<IWorkspaceName> name;
  keepingErrorInfo(
      [&] { return guard([&] { name = GDBReplicationUtil::GetWorkspaceFromConnectionString(connection.view()); }); });
  return name;
}

// IReplicaEdit2 and IReplicaImpl both have a method put_ReplicaID, with different rules. These entries give each of the
// two a name of its own in the class.
struct EditsReplica {
  using Interface = IReplicaEdit2;
  template <class Self>
  struct Body : Face<Self, IReplicaEdit2> {
    HRESULT put_ReplicaID(int32_t id) noexcept final { return static_cast<Self*>(this)->setReplicaID(id); }
  };
};
struct StoresReplica {
  using Interface = IReplicaImpl;
  template <class Self>
  struct Body : Face<Self, IReplicaImpl> {
    HRESULT put_ReplicaID(int32_t id) noexcept final { return static_cast<Self*>(this)->replaceReplicaID(id); }
  };
};

}  // namespace

class Replica final
    : public Implements<Replica, IReplica3, Also<IReplica2, IReplica3>, Also<IReplica, IReplica3>, EditsReplica,
                        Also<IReplicaEdit, IReplicaEdit2>, StoresReplica, ISyncDataOptionsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Replica, .name = u"Replica"};

  HRESULT get_ReplicaLog(IEnumReplicaLog** log) noexcept override {
    return produce(log, [&] {
      if (!workspace_) throw Failure(E_FAIL, u"The replica has no workspace.");
      return openReplicaLog(*workspace_, replicaId_);
    });
  }
  HRESULT get_HasReplicationChangesVersion(VARIANT_BOOL* has) noexcept override {
    return produce(has, [&] { return hasChangesVersion(); });
  }
  HRESULT get_ReplicationChangesVersionName(BSTR* name) noexcept override {
    return produce(name, [&] { return changesVersionName(); });
  }
  HRESULT get_ConnectionInfo(BSTR* text) noexcept override {
    return produce(text, [&] {
      const bool isDerived = connectionString_.empty() && workspaceName_;
      return isDerived ? BString(GDBReplicationUtil::GetConnectionInfo(*workspaceName_)) : connectionString_;
    });
  }

  HRESULT setReplicaID(int32_t id) noexcept {
    return replicaId_ == -1 ? store(replicaId_, id) : refuse<IReplicaEdit>(error::NotSupported);
  }
  HRESULT replaceReplicaID(int32_t id) noexcept { return store(replicaId_, id); }
  HRESULT put_AuxiliaryID(int32_t id) noexcept override {
    return (role_ == 2 || role_ == 8) && id != -1 ? E_INVALIDARG : store(auxiliaryId_, id);
  }
  HRESULT put_ReplicaRole(int32_t role) noexcept override { return role == 15 ? E_INVALIDARG : store(role_, role); }
  HRESULT putref_IncludedDatasets(IEnumReplicaDataset* datasets) noexcept override {
    return datasets ? store(includedDatasets_, datasets) : E_POINTER;
  }
  HRESULT put_ConnectionString(BSTR text) noexcept override {
    return guard([&] {
      connectionString_ = BString(GDBReplicationUtil::EncryptConnectionInfo(view(text)));
      workspaceName_ = nullptr;
    });
  }
  HRESULT put_Value2(int32_t value) noexcept override { return isEditable() ? store(value2_, value) : S_OK; }
  HRESULT put_Value3(int32_t value) noexcept override { return isEditable() ? store(value3_, value) : S_OK; }
  HRESULT ResetStateCode() noexcept override { return store(stateCode_, kEditableState); }
  HRESULT CopyFrom(IReplica* other) noexcept override;

  HRESULT putref_Workspace(IUnknown* workspace) noexcept override { return store(workspace_, workspace); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override {
    if (!workspace) return E_POINTER;
    return workspace_ ? answer(workspace, query<IWorkspace>(workspace_)) : S_FALSE;
  }
  HRESULT InitFromRecord(IUnknown* record, IUnknown* workspace) noexcept override {
    return InitFromRecord(record, workspace, 0, VARIANT_TRUE);
  }
  HRESULT InitFromRecord(IUnknown* record, IUnknown* workspace, int16_t useDefaultParser,
                         VARIANT_BOOL withDatasets) noexcept override;

  // The options of the description.
  HRESULT put_IntegerOption1(int32_t value) noexcept override {
    return setOption(&IReplicaDescriptionImpl::put_IntegerOption1, value);
  }
  HRESULT get_IntegerOption1(int32_t* value) noexcept override {
    return getOption(&IReplicaDescriptionImpl::get_IntegerOption1, value);
  }
  HRESULT put_IntegerOption2(int32_t value) noexcept override {
    return setOption(&IReplicaDescriptionImpl::put_IntegerOption2, value);
  }
  HRESULT get_IntegerOption2(int32_t* value) noexcept override {
    return getOption(&IReplicaDescriptionImpl::get_IntegerOption2, value);
  }
  HRESULT get_DataRegistrationType(int32_t* type) noexcept override {
    return getOption(&IReplicaDescriptionImpl::get_DataRegistrationType, type);
  }
  HRESULT putref_ObjectOption3(IUnknown* object) noexcept override {
    return setOption(&IReplicaDescriptionImpl::putref_ObjectOption3, object);
  }
  HRESULT get_ObjectOption3(IUnknown** object) noexcept override {
    return getOption(&IReplicaDescriptionImpl::get_ObjectOption3, object);
  }
  HRESULT put_SyncDataOptions(int64_t flags) noexcept override {
    return setOption(&ISyncDataOptionsImpl::put_SyncDataOptions, flags);
  }
  HRESULT get_SyncDataOptions(int64_t* flags) noexcept override {
    return getOption(&ISyncDataOptionsImpl::get_SyncDataOptions, flags);
  }

  // clang-format off
  //            type                 name              member             initially
  VORN_READABLE(int32_t,             ReplicaID,        replicaId_,        -1)
  VORN_PROPERTY(BString,             Name,             name_,             {})
  VORN_PROPERTY(BString,             Owner,            owner_,            {})
  VORN_PROPERTY(BString,             Version,          version_,          {})
  VORN_PROPERTY(BString,             ReplicaGuid,      guid_,             {})
  VORN_READABLE(int32_t,             AuxiliaryID,      auxiliaryId_,      -1)
  VORN_PROPERTY(double,              ReplicaDate,      date_,             0)
  VORN_OBJECT  (IReplicaDescription, Description,      description_)
  VORN_OBJECT  (IWorkspaceName,      WorkspaceName,    workspaceName_)
  VORN_READABLE(int32_t,             ReplicaRole,      role_,             4)
  VORN_OBJECT  (IEnumReplicaDataset, ReplicaDatasets,  replicaDatasets_)
  VORN_READABLE(Ref<IEnumReplicaDataset>, IncludedDatasets, includedDatasets_, nullptr)
  VORN_OBJECT  (IEnumReplicaDataset, AllDatasets,      allDatasets_)
  VORN_PROPERTY(int32_t,             Value1,           value1_,           0)
  VORN_READABLE(int32_t,             Value2,           value2_,           0)
  VORN_READABLE(int32_t,             Value3,           value3_,           0)
  VORN_READABLE(int32_t,             StateCode,        stateCode_,        kEditableState)
  VORN_PROPERTY(int32_t,             Value4,           value4_,           0)
  VORN_PROPERTY(int32_t,             Value5,           value5_,           1)
  VORN_PROPERTY(int32_t,             Value6,           value6_,           1)
  VORN_PROPERTY(int32_t,             Value7,           value7_,           0)
  VORN_READABLE(int32_t,             Value8,           value8_,           0)
  VORN_PROPERTY(int64_t,             Value64,          value64_,          -1)
  VORN_PROPERTY(int16_t,             ShortValue1,      shortValue1_,      0)
  VORN_PROPERTY(int16_t,             ShortValue2,      shortValue2_,      0)
  VORN_PROPERTY(int16_t,             ShortValue3,      shortValue3_,      0)
  VORN_PROPERTY(VARIANT_BOOL,        HasVariantValues, hasVariantValues_, VARIANT_FALSE)
  VORN_PROPERTY(Variant,             VariantValue1,    variantValue1_,    Variant::null())
  VORN_PROPERTY(Variant,             VariantValue2,    variantValue2_,    Variant::null())
  VORN_PROPERTY(Variant,             VariantValue3,    variantValue3_,    Variant::null())
  VORN_PROPERTY(Variant,             VariantValue4,    variantValue4_,    Variant::null())
  VORN_PROPERTY(Variant,             VariantValue5,    variantValue5_,    Variant::null())
  VORN_PROPERTY(BString,             Text1,            text1_,            {})
  VORN_PROPERTY(BString,             Text2,            text2_,            {})
  VORN_OBJECT  (IUnknown,            ObjectValue,      objectValue_)
  // clang-format on

 private:
  bool isEditable() const noexcept { return stateCode_ == kEditableState; }
  bool hasChangesVersion() const;
  // Copies the values that a replica has in common with its record.
  void copyValues(IReplicaRecord3& record);
  std::u16string changesVersionName() const {
    return GDBReplicationUtil::MakeReplicationChangesVersionName(replicaId_, name_.view());
  }

  // These ignore the description's result, and fail only without a description.
  template <class I, class Value>
  HRESULT setOption(HRESULT (I::*setter)(Value) noexcept, Value value) noexcept {
    const auto target = query<I>(description_);
    if (!target) return E_POINTER;
    static_cast<void>((*target.*setter)(value));
    return S_OK;
  }
  template <class I, class Value>
  HRESULT getOption(HRESULT (I::*getter)(Value*) noexcept, Value* value) noexcept {
    RETURN_IF_FAILED(clearOut(value));
    return setOption(getter, value);
  }

  BString connectionString_;
  IUnknown* workspace_ = nullptr;  // non-owning; see IReplicaImpl::putref_Workspace
};

bool Replica::hasChangesVersion() const {
  const auto versions = workspace_ ? query<IVersionedWorkspace>(workspace_) : nullptr;
  if (!versions) return false;
  Ref<IUnknown> version;
  const BString name(changesVersionName());
  keepingErrorInfo([&] { return versions->FindVersion(name, version.out()); });
  const auto state = query<IVersionState>(version);
  if (!state || ask(*state, &IVersionState::get_IsHidden)) return false;
  if (!ask(*state, &IVersionState::get_IsObsolete)) return true;
  if (const auto obsolete = query<IWorkspaceVersion>(version)) static_cast<void>(obsolete->Discard());
  return false;
}

HRESULT Replica::CopyFrom(IReplica* other) noexcept {
  if (!other) return E_POINTER;
  const auto details = query<IReplicaImpl>(other);
  if (!details || !query<IReplica3>(other)) return E_FAIL;
  if (details.get() == static_cast<IReplicaImpl*>(this)) return S_OK;

  return guard([&] {
    connectionString_ = {};  // the other replica may be unable to report its own
    members::copyProperties<IReplica3>(*this, other,
                                       {{&IReplica::get_Name, &Replica::name_},
                                        {&IReplica::get_Owner, &Replica::owner_},
                                        {&IReplica::get_Version, &Replica::version_},
                                        {&IReplica::get_AuxiliaryID, &Replica::auxiliaryId_},
                                        {&IReplica::get_ReplicaDate, &Replica::date_},
                                        {&IReplica::get_ReplicaGuid, &Replica::guid_},
                                        {&IReplica::get_Description, &Replica::description_},
                                        {&IReplica::get_WorkspaceName, &Replica::workspaceName_},
                                        {&IReplica::get_ReplicaRole, &Replica::role_},
                                        {&IReplica::get_ReplicaDatasets, &Replica::replicaDatasets_},
                                        {&IReplica2::get_IncludedDatasets, &Replica::includedDatasets_},
                                        {&IReplica2::get_Value3, &Replica::value3_},
                                        {&IReplica2::get_Value5, &Replica::value5_},
                                        {&IReplica2::get_Value6, &Replica::value6_},
                                        {&IReplica2::get_ConnectionInfo, &Replica::connectionString_},
                                        {&IReplica3::get_HasVariantValues, &Replica::hasVariantValues_}});
    if (role_ == 1 || role_ == 2)
      members::copyProperties<IReplica2>(*this, other,
                                         {{&IReplica2::get_Value1, &Replica::value1_},
                                          {&IReplica2::get_Value2, &Replica::value2_},
                                          {&IReplica2::get_Value4, &Replica::value4_}});
    members::copyProperties<IReplicaImpl>(*this, other,
                                          {{&IReplicaImpl::get_StateCode, &Replica::stateCode_},
                                           {&IReplicaImpl::get_AllDatasets, &Replica::allDatasets_},
                                           {&IReplicaImpl::get_ShortValue1, &Replica::shortValue1_},
                                           {&IReplicaImpl::get_ShortValue2, &Replica::shortValue2_},
                                           {&IReplicaImpl::get_Value64, &Replica::value64_}});
    if (hasVariantValues_)
      members::copyProperties<IReplicaImpl>(*this, other,
                                            {{&IReplicaImpl::get_VariantValue1, &Replica::variantValue1_},
                                             {&IReplicaImpl::get_VariantValue2, &Replica::variantValue2_},
                                             {&IReplicaImpl::get_VariantValue3, &Replica::variantValue3_}});
    Ref<IWorkspace> workspace;
    if (details->get_Workspace(workspace.out()) == S_OK && workspace) workspace_ = workspace.get();
  });
}

HRESULT Replica::InitFromRecord(IUnknown* record, IUnknown* workspace, int16_t useDefaultParser,
                                VARIANT_BOOL withDatasets) noexcept {
  if (!record || !workspace) return E_POINTER;
  return guard([&] {
    // Everything that can fail comes first, so that a failure leaves the replica unchanged.
    const auto stored = queryOrThrow<IReplicaRecord3>(record);
    const auto shown = defaultVersionOf(*workspace);
    const auto description = createOrThrow<IReplicaDescription3>(CLSID_ReplicaDescription);
    const auto options = queryOrThrow<IReplicaDescriptionImpl>(description);
    check(options->InitFromRecordEx(record, shown.get(), flag(useDefaultParser), withDatasets));
    check(options->putref_ObjectOption3(ask(*stored, &IReplicaRecord3::get_ObjectOption3).get()));
    DatasetLists datasets = readDatasetLists(*stored, *description, *shown, useDefaultParser);
    const auto all = enumeratorOver(std::move(datasets.all));
    const auto included = enumeratorOver(std::move(datasets.included));
    const auto described = enumeratorOver(std::move(datasets.described));

    BString version = ask(*stored, &IReplicaRecord::get_Version);
    const bool isChild = ask(*stored, &IReplicaRecord::get_Role) != 0;
    const bool isFlagged =
        ask(*ask(*stored, &IReplicaRecord::get_Description), &IReplicaDescriptionRecord::get_RoleFlag);
    const auto current = query<IWorkspaceVersion>(workspace);
    if (!isChild && !isFlagged && current) version = ask(*current, &IWorkspaceVersion::get_VersionName);

    const auto syntax = query<ISQLSyntax>(shown);
    const BString owner =
        syntax ? schema_readers::TableNameParts(*syntax, ask(*stored, &IReplicaRecord::get_Name)).owner : owner_;
    const BString guid(GDBReplicationUtil::RemoveGUIDBraces(ask(*stored, &IReplicaRecord::get_ReplicaGuid).view()));
    const Variant date = ask(*stored, &IReplicaRecord::get_ReplicaDate);
    const BString connection = ask(*stored, &IReplicaRecord::get_ConnectionString);

    // The name of another record's workspace must not stay. One that the client has set does.
    if (!connectionString_.empty()) workspaceName_ = nullptr;
    if (!connection.empty()) workspaceName_ = nameOfWorkspace(connection);
    connectionString_ = connection;
    version_ = version;
    role_ = isFlagged ? (isChild ? 8 : 4) : (isChild ? 2 : 1);
    owner_ = owner;
    guid_ = guid;
    date_ = date.vt == VT_DATE ? date.date : 0;
    description_ = description;
    allDatasets_ = all;
    includedDatasets_ = included;
    replicaDatasets_ = described;
    copyValues(*stored);
  });
}

void Replica::copyValues(IReplicaRecord3& record) {
  members::copyProperties<IReplicaRecord3>(*this, &record,
                                           {{&IReplicaRecord::get_Name, &Replica::name_},
                                            {&IReplicaRecord::get_ReplicaID, &Replica::replicaId_},
                                            {&IReplicaRecord::get_Value1, &Replica::value1_},
                                            {&IReplicaRecord::get_Value2, &Replica::value2_},
                                            {&IReplicaRecord::get_Value3, &Replica::value3_},
                                            {&IReplicaRecord::get_Value4, &Replica::value4_},
                                            {&IReplicaRecord::get_Value5, &Replica::value5_},
                                            {&IReplicaRecord::get_Value6, &Replica::value6_},
                                            {&IReplicaRecord3::get_Value7, &Replica::value7_},
                                            {&IReplicaRecord3::get_Value64, &Replica::value64_},
                                            {&IReplicaRecord2::get_ShortValue1, &Replica::shortValue1_},
                                            {&IReplicaRecord2::get_ShortValue2, &Replica::shortValue2_},
                                            {&IReplicaRecord3::get_ShortValue3, &Replica::shortValue3_},
                                            {&IReplicaRecord2::get_HasVariantValues, &Replica::hasVariantValues_},
                                            {&IReplicaRecord3::get_VariantValue4, &Replica::variantValue4_},
                                            {&IReplicaRecord3::get_VariantValue5, &Replica::variantValue5_},
                                            {&IReplicaRecord3::get_Text1, &Replica::text1_},
                                            {&IReplicaRecord3::get_Text2, &Replica::text2_},
                                            {&IReplicaRecord3::get_ObjectValue, &Replica::objectValue_}});
  if (hasVariantValues_)
    members::copyProperties<IReplicaRecord2>(*this, &record,
                                             {{&IReplicaRecord2::get_VariantValue1, &Replica::variantValue1_},
                                              {&IReplicaRecord2::get_VariantValue2, &Replica::variantValue2_},
                                              {&IReplicaRecord2::get_VariantValue3, &Replica::variantValue3_}});
}

}  // namespace vorn
