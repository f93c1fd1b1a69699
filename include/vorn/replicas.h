// Replicas: sets of datasets that are registered as copies of, or as the source of, data in another workspace.
//
// A workspace stores a replica as an IReplicaRecord. Clients see it as an IReplica (CLSID_Replica), which is filled
// from the record and reads its log from the workspace. The datasets and their filters are in replica_descriptions.h.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/tables.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumReplicaDataset;
struct IFIDSet;
struct IGeometry;
struct IReplicaDescription;
struct IWorkspace;
struct IWorkspaceName;

// --- The log -------------------------------------------------------------------------------------

// One event of a replica, as it was when it was read.
struct IReplicaLog : IUnknown {
  static constexpr Guid iid{"A4A65136-5756-4F8D-AB9F-88ACA53F2F6F"};
  virtual HRESULT get_LogID(int32_t* id) noexcept = 0;
  virtual HRESULT get_ReplicaID(int32_t* id) noexcept = 0;
  virtual HRESULT get_Event(int32_t* event) noexcept = 0;
  virtual HRESULT get_ErrorCode(int32_t* code) noexcept = 0;
  // Releases the previous value of `date`.
  virtual HRESULT get_Date(VARIANT* date) noexcept = 0;
  virtual HRESULT get_SourceBeginGen(int32_t* generation) noexcept = 0;
  virtual HRESULT get_SourceEndGen(int32_t* generation) noexcept = 0;
  virtual HRESULT get_TargetGen(int32_t* generation) noexcept = 0;
};

// The latest event comes first.
struct IEnumReplicaLog : IUnknown {
  static constexpr Guid iid{"B8135E54-22E8-4344-B7B6-1EEFEDBAF83D"};
  virtual HRESULT Next(IReplicaLog** event) noexcept = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() noexcept = 0;                    // searches again
  // From the next Reset on, lists only the events on or after this date. Any value but a VT_DATE removes the limit.
  virtual HRESULT put_FromDate(const VARIANT* date) noexcept = 0;
};

// --- Replicas ------------------------------------------------------------------------------------

// CLSID_Replica. The setters are in IReplicaEdit2. A new replica has the ids -1 and the role 4.
struct IReplica : IUnknown {
  static constexpr Guid iid{"C475452C-72F3-4277-9FB7-FD8099665CEC"};
  virtual HRESULT get_ReplicaID(int32_t* id) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_Owner(BSTR* owner) noexcept = 0;
  virtual HRESULT get_Version(BSTR* name) noexcept = 0;
  virtual HRESULT get_AuxiliaryID(int32_t* id) noexcept = 0;
  virtual HRESULT get_ReplicaDate(double* date) noexcept = 0;
  virtual HRESULT get_ReplicaGuid(BSTR* guid) noexcept = 0;  // without braces, if it comes from a record
  virtual HRESULT get_Description(IReplicaDescription** description) noexcept = 0;
  virtual HRESULT get_WorkspaceName(IWorkspaceName** name) noexcept = 0;
  virtual HRESULT get_ReplicaRole(int32_t* role) noexcept = 0;  // 1, 2, 4 or 8
  // The included datasets that the description knows. Every call returns the same enumerator.
  virtual HRESULT get_ReplicaDatasets(IEnumReplicaDataset** datasets) noexcept = 0;
};
struct IReplica2 : IReplica {
  static constexpr Guid iid{"3B29C4B9-4989-4871-8006-57DCC67F59D9"};
  virtual HRESULT get_Value1(int32_t* value) noexcept = 0;
  virtual HRESULT get_Value2(int32_t* value) noexcept = 0;
  virtual HRESULT get_Value3(int32_t* value) noexcept = 0;
  // Returns a new enumerator. Fails with E_FAIL if the replica has no workspace.
  virtual HRESULT get_ReplicaLog(IEnumReplicaLog** log) noexcept = 0;
  virtual HRESULT get_IncludedDatasets(IEnumReplicaDataset** datasets) noexcept = 0;
  // Fills the replica from an IReplicaRecord of this workspace; see IReplicaImpl::InitFromRecord.
  virtual HRESULT InitFromRecord(IUnknown* record, IUnknown* workspace) noexcept = 0;
  virtual HRESULT get_Value4(int32_t* value) noexcept = 0;
  virtual HRESULT get_Value5(int32_t* value) noexcept = 0;
  // Whether the workspace has the version that collects this replica's changes. False without versions.
  virtual HRESULT get_HasReplicationChangesVersion(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_ReplicationChangesVersionName(BSTR* name) noexcept = 0;
  virtual HRESULT get_Value6(int32_t* value) noexcept = 0;
  // The connection string of the other workspace, in the format of IWorkspaceName2. Any password is encrypted.
  virtual HRESULT get_ConnectionInfo(BSTR* text) noexcept = 0;
};
struct IReplica3 : IReplica2 {
  static constexpr Guid iid{"A3213932-009D-4A49-AE5E-945F32E079F2"};
  virtual HRESULT get_HasVariantValues(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT put_HasVariantValues(VARIANT_BOOL has) noexcept = 0;
};

// The same object implements IReplica.
struct IReplicaEdit : IUnknown {
  static constexpr Guid iid{"891AC2B8-4744-454C-8E16-1C46C38FC0B4"};
  virtual HRESULT put_ReplicaID(int32_t id) noexcept = 0;  // error::NotSupported if the replica has an id
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT put_Owner(BSTR owner) noexcept = 0;
  virtual HRESULT put_Version(BSTR name) noexcept = 0;
  virtual HRESULT put_AuxiliaryID(int32_t id) noexcept = 0;  // E_INVALIDARG for the roles 2 and 8, unless it is -1
  virtual HRESULT put_ReplicaDate(double date) noexcept = 0;
  virtual HRESULT put_ReplicaGuid(BSTR guid) noexcept = 0;
  virtual HRESULT putref_Description(IReplicaDescription* description) noexcept = 0;
  virtual HRESULT putref_WorkspaceName(IWorkspaceName* name) noexcept = 0;
  virtual HRESULT put_ReplicaRole(int32_t role) noexcept = 0;  // E_INVALIDARG for 15
  virtual HRESULT putref_ReplicaDatasets(IEnumReplicaDataset* datasets) noexcept = 0;
  // Copies everything that identifies and describes the replica, except its id. The two replicas then share their
  // description and datasets. E_FAIL unless the other one implements IReplica3 and IReplicaImpl.
  virtual HRESULT CopyFrom(IReplica* other) noexcept = 0;
};
struct IReplicaEdit2 : IReplicaEdit {
  static constexpr Guid iid{"E4F414D0-398A-47B8-8176-DAA6860CDD77"};
  virtual HRESULT put_Value3(int32_t value) noexcept = 0;  // ignored unless the state code is 2
  virtual HRESULT putref_IncludedDatasets(IEnumReplicaDataset* datasets) noexcept = 0;
  virtual HRESULT put_Value4(int32_t value) noexcept = 0;
  virtual HRESULT put_Value5(int32_t value) noexcept = 0;
  // Also drops the workspace name. A password is stored encrypted. Fails with E_INVALIDARG for a malformed string.
  virtual HRESULT put_ConnectionString(BSTR text) noexcept = 0;
};

// For the components that store replicas. The values belong to them: a replica only keeps them.
struct IReplicaImpl : IUnknown {
  static constexpr Guid iid{"565E1B34-5579-4B90-8595-0BDE7EFF6315"};
  // The pointer is non-owning: the caller must keep the workspace open while it uses the replica.
  virtual HRESULT putref_Workspace(IUnknown* workspace) noexcept = 0;
  virtual HRESULT get_Workspace(IWorkspace** workspace) noexcept = 0;  // S_FALSE, and nothing is stored, if none
  virtual HRESULT put_ReplicaID(int32_t id) noexcept = 0;              // also replaces an id
  virtual HRESULT putref_AllDatasets(IEnumReplicaDataset* datasets) noexcept = 0;
  virtual HRESULT get_AllDatasets(IEnumReplicaDataset** datasets) noexcept = 0;
  virtual HRESULT put_Value1(int32_t value) noexcept = 0;
  virtual HRESULT put_Value2(int32_t value) noexcept = 0;  // ignored unless the state code is 2
  virtual HRESULT get_StateCode(int32_t* code) noexcept = 0;
  virtual HRESULT ResetStateCode() noexcept = 0;  // to 2
  virtual HRESULT put_Value6(int32_t value) noexcept = 0;
  virtual HRESULT put_ShortValue1(int16_t value) noexcept = 0;
  virtual HRESULT get_ShortValue1(int16_t* value) noexcept = 0;
  virtual HRESULT get_VariantValue1(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue1(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue2(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue2(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue3(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue3(const VARIANT* value) noexcept = 0;
  // Fills the replica, its description and its datasets from an IReplicaRecord. A dataset that the workspace no longer
  // has is left out. After a failure the replica is unchanged. Call putref_Workspace too, so that the log can be read.
  //   useDefaultParser  Nonzero splits dataset names by INamingRules, not by the workspace's own syntax, and looks up
  //                     every dataset's id again.
  //   withDatasets      Whether the description also receives the datasets.
  virtual HRESULT InitFromRecord(IUnknown* record, IUnknown* workspace, int16_t useDefaultParser,
                                 VARIANT_BOOL withDatasets) noexcept = 0;
  virtual HRESULT put_ShortValue2(int16_t value) noexcept = 0;
  virtual HRESULT get_ShortValue2(int16_t* value) noexcept = 0;
  virtual HRESULT put_VariantValue4(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue4(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue5(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue5(VARIANT* value) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT put_ShortValue3(int16_t value) noexcept = 0;
  virtual HRESULT get_ShortValue3(int16_t* value) noexcept = 0;
  virtual HRESULT putref_ObjectValue(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectValue(IUnknown** object) noexcept = 0;
  virtual HRESULT put_Value7(int32_t value) noexcept = 0;
  virtual HRESULT get_Value7(int32_t* value) noexcept = 0;
  // The options are those of the replica's description. Without a description they fail with E_POINTER.
  virtual HRESULT put_IntegerOption2(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption2(int32_t* value) noexcept = 0;
  virtual HRESULT put_Value64(int64_t value) noexcept = 0;
  virtual HRESULT get_Value64(int64_t* value) noexcept = 0;
  virtual HRESULT put_IntegerOption1(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption1(int32_t* value) noexcept = 0;
  virtual HRESULT get_DataRegistrationType(int32_t* type) noexcept = 0;
  virtual HRESULT putref_ObjectOption3(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectOption3(IUnknown** object) noexcept = 0;
  virtual HRESULT get_Value8(int32_t* value) noexcept = 0;
};

// --- Stored replicas -----------------------------------------------------------------------------
//
// CLSID_ReplicaRecord implements all the interfaces of this section except those of its datasets
// (CLSID_ReplicaDatasetRecord), and ISyncDataOptionsImpl. Both classes are plain values with a stream form. Unless a
// comment says otherwise, each member has the name and the initial value of the member that it fills in the replica,
// its description or its datasets.

struct IReplicaDatasetRecord : IUnknown {
  static constexpr Guid iid{"20A47CE2-A6B9-4950-9CE0-C8BA58785041"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;  // may be qualified
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_DatasetType(vornDatasetType type) noexcept = 0;
  virtual HRESULT get_DatasetType(vornDatasetType* type) noexcept = 0;
  virtual HRESULT put_RowFilterType(int32_t type) noexcept = 0;
  virtual HRESULT get_RowFilterType(int32_t* type) noexcept = 0;
  // Whether it takes part only as a member of another dataset. The replica then lists it only in AllDatasets.
  virtual HRESULT put_IsMember(VARIANT_BOOL isMember) noexcept = 0;
  virtual HRESULT get_IsMember(VARIANT_BOOL* isMember) noexcept = 0;
  virtual HRESULT put_UseGeometry(VARIANT_BOOL use) noexcept = 0;
  virtual HRESULT get_UseGeometry(VARIANT_BOOL* use) noexcept = 0;
  virtual HRESULT put_WhereClause(BSTR clause) noexcept = 0;
  virtual HRESULT get_WhereClause(BSTR* clause) noexcept = 0;
  // The record keeps the set itself, not a copy. Null, as an empty set, selects no rows by id.
  virtual HRESULT putref_SelectionIDs(IFIDSet* ids) noexcept = 0;
  virtual HRESULT get_SelectionIDs(IFIDSet** ids) noexcept = 0;
  virtual HRESULT put_RelationshipClassValue(int32_t value) noexcept = 0;
  virtual HRESULT get_RelationshipClassValue(int32_t* value) noexcept = 0;
};
struct IReplicaDatasetRecord2 : Unused<IReplicaDatasetRecord, 19, 22> {
  static constexpr Guid iid{"484704EE-1F3C-4342-961B-0337217CF20A"};
  virtual HRESULT put_SecondName(BSTR name) noexcept = 0;
  virtual HRESULT get_SecondName(BSTR* name) noexcept = 0;
  virtual HRESULT put_Owner(BSTR owner) noexcept = 0;
  virtual HRESULT get_Owner(BSTR* owner) noexcept = 0;
  virtual HRESULT put_Database(BSTR database) noexcept = 0;
  virtual HRESULT get_Database(BSTR* database) noexcept = 0;
  virtual HRESULT put_DatasetID(int32_t id) noexcept = 0;  // -1 if it is to be looked up
  virtual HRESULT get_DatasetID(int32_t* id) noexcept = 0;
  // The description's FilterInteger and the replica dataset's RecordInteger.
  virtual HRESULT put_FilterInteger(int32_t value) noexcept = 0;
  virtual HRESULT get_FilterInteger(int32_t* value) noexcept = 0;
};
struct IReplicaDatasetRecordFlags : IUnknown {
  static constexpr Guid iid{"F9F016FC-4EF0-4E97-8E8E-61F4D9A5D8C4"};
  virtual HRESULT put_RecordFlag1(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_RecordFlag1(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_RecordFlag2(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_RecordFlag2(VARIANT_BOOL* value) noexcept = 0;
};

struct IReplicaDatasetRecords : IUnknown {
  static constexpr Guid iid{"38150CAB-307C-4DDC-80BF-2C8508681C4B"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Item(int32_t index, IReplicaDatasetRecord** item) noexcept = 0;  // DISP_E_BADINDEX
  virtual HRESULT Add(IReplicaDatasetRecord* item) noexcept = 0;
};

// The part of a record that fills the replica description.
struct IReplicaDescriptionRecord : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"F30603C3-EAD1-4FC5-8F81-AE12183E625A"};
  virtual HRESULT put_ModelType(int32_t type) noexcept = 0;
  virtual HRESULT get_ModelType(int32_t* type) noexcept = 0;
  // Selects the replica's role together with IReplicaRecord::get_Role: 4 or 8 if it is set, otherwise 1 or 2.
  virtual HRESULT put_RoleFlag(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_RoleFlag(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_SpatialRelation(int32_t relation) noexcept = 0;
  virtual HRESULT get_SpatialRelation(int32_t* relation) noexcept = 0;
  virtual HRESULT putref_QueryGeometry(IGeometry* geometry) noexcept = 0;
  virtual HRESULT get_QueryGeometry(IGeometry** geometry) noexcept = 0;
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_Datasets(IReplicaDatasetRecords** datasets) noexcept = 0;  // never null
  virtual HRESULT put_BooleanOption4(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption4(VARIANT_BOOL* value) noexcept = 0;
};
struct IReplicaDescriptionRecord2 : IReplicaDescriptionRecord {
  static constexpr Guid iid{"CAA15456-F64C-40ED-B223-3851718A30DD"};
  virtual HRESULT get_BooleanOption12(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_BooleanOption12(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption13(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_BooleanOption13(VARIANT_BOOL value) noexcept = 0;
};

namespace replica_records {

struct Option1 : Unused<IUnknown, 3, 11> {
  virtual HRESULT put_IntegerOption1(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption1(int32_t* value) noexcept = 0;
};
struct Option2 : Unused<Option1, 14, 15> {
  virtual HRESULT put_IntegerOption2(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption2(int32_t* value) noexcept = 0;
};

}  // namespace replica_records

struct IReplicaDescriptionRecordOptions : Unused<replica_records::Option2, 18, 23> {
  static constexpr Guid iid{"A41A120A-4730-4AC1-B0F3-9AD50D02C325"};
  virtual HRESULT putref_ObjectOption3(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectOption3(IUnknown** object) noexcept = 0;
};

struct IReplicaRecord : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"500BA694-8C26-4325-ACE8-46BA082D1BAE"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;  // may be qualified
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_ReplicaID(int32_t id) noexcept = 0;
  virtual HRESULT get_ReplicaID(int32_t* id) noexcept = 0;
  virtual HRESULT put_ReplicaGuid(BSTR guid) noexcept = 0;  // with braces
  virtual HRESULT get_ReplicaGuid(BSTR* guid) noexcept = 0;
  virtual HRESULT put_Role(int32_t role) noexcept = 0;  // 0 or 1; see IReplicaDescriptionRecord::put_RoleFlag
  virtual HRESULT get_Role(int32_t* role) noexcept = 0;
  virtual HRESULT put_Value4(int32_t value) noexcept = 0;
  virtual HRESULT get_Value4(int32_t* value) noexcept = 0;
  virtual HRESULT put_ReplicaDate(const VARIANT* date) noexcept = 0;
  virtual HRESULT get_ReplicaDate(VARIANT* date) noexcept = 0;
  virtual HRESULT put_Version(BSTR name) noexcept = 0;
  virtual HRESULT get_Version(BSTR* name) noexcept = 0;
  virtual HRESULT put_Value1(int32_t value) noexcept = 0;
  virtual HRESULT get_Value1(int32_t* value) noexcept = 0;
  virtual HRESULT put_Value2(int32_t value) noexcept = 0;
  virtual HRESULT get_Value2(int32_t* value) noexcept = 0;
  virtual HRESULT put_Value3(int32_t value) noexcept = 0;
  virtual HRESULT get_Value3(int32_t* value) noexcept = 0;
  virtual HRESULT put_Value6(int32_t value) noexcept = 0;
  virtual HRESULT get_Value6(int32_t* value) noexcept = 0;
  virtual HRESULT put_ConnectionString(BSTR text) noexcept = 0;  // stores a password encrypted
  virtual HRESULT get_ConnectionString(BSTR* text) noexcept = 0;
  virtual HRESULT Reserved28() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_Description(IReplicaDescriptionRecord** description) noexcept = 0;  // never null
  virtual HRESULT put_Value5(int32_t value) noexcept = 0;
  virtual HRESULT get_Value5(int32_t* value) noexcept = 0;
};
struct IReplicaRecord2 : Unused<IReplicaRecord, 32, 33> {
  static constexpr Guid iid{"4202A324-D1DE-46D9-8469-F14ED363F12C"};
  // The replica's HasVariantValues and the description's BooleanOption6. Without it, a replica does not take over the
  // first three variant values.
  virtual HRESULT put_HasVariantValues(VARIANT_BOOL has) noexcept = 0;
  virtual HRESULT get_HasVariantValues(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_VariantValue1(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue1(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue2(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue2(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue3(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue3(const VARIANT* value) noexcept = 0;
  // If it is VARIANT_TRUE and the role is 0, the description stores the datasets under their second names.
  virtual HRESULT put_ShortValue1(int16_t value) noexcept = 0;
  virtual HRESULT get_ShortValue1(int16_t* value) noexcept = 0;
  virtual HRESULT put_ShortValue2(int16_t value) noexcept = 0;
  virtual HRESULT get_ShortValue2(int16_t* value) noexcept = 0;
};

namespace replica_records {

struct Values : IReplicaRecord2 {
  virtual HRESULT put_VariantValue4(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue4(VARIANT* value) noexcept = 0;
  virtual HRESULT put_VariantValue5(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_VariantValue5(VARIANT* value) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT put_ShortValue3(int16_t value) noexcept = 0;
  virtual HRESULT get_ShortValue3(int16_t* value) noexcept = 0;
  // The replica's ObjectValue and the description's ObjectOption2.
  virtual HRESULT putref_ObjectValue(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectValue(IUnknown** object) noexcept = 0;
  virtual HRESULT put_Value7(int32_t value) noexcept = 0;
  virtual HRESULT get_Value7(int32_t* value) noexcept = 0;
};

}  // namespace replica_records

struct IReplicaRecord3 : Unused<replica_records::Values, 60, 61> {
  static constexpr Guid iid{"7878004E-EB1D-46F5-8E94-650EA55BC9F9"};
  virtual HRESULT put_Value64(int64_t value) noexcept = 0;
  virtual HRESULT get_Value64(int64_t* value) noexcept = 0;
  // The same property as in IReplicaDescriptionRecordOptions.
  virtual HRESULT putref_ObjectOption3(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectOption3(IUnknown** object) noexcept = 0;
};

inline constexpr Guid CLSID_ReplicaRecord{"54F51D9E-D057-43CA-BA17-43DEA97B3908"};
inline constexpr Guid CLSID_ReplicaDatasetRecord{"E283FA0C-68F6-4AB3-AF1F-7DDC05551A84"};

// --- The replicas of a workspace -----------------------------------------------------------------

struct IEnumReplica : IUnknown {
  static constexpr Guid iid{"69158673-9338-4B64-9354-A1D0B4953E5A"};
  virtual HRESULT Next(IReplica** replica) noexcept = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() noexcept = 0;
};
struct IEnumReplicaRecord : IUnknown {
  static constexpr Guid iid{"A88A23A4-3D8C-454F-9E1E-B652AFEDFFCA"};
  virtual HRESULT Next(IReplicaRecord** record) noexcept = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() noexcept = 0;
};

// Implemented by workspaces. Both listings are in the order of the ids.
struct IWorkspaceReplicas : IUnknown {
  static constexpr Guid iid{"D7463E40-9508-4B36-8728-29524D897FFF"};
  // The replicas use the workspace without a reference to it, so keep it open.
  virtual HRESULT get_Replicas(IEnumReplica** replicas) noexcept = 0;
  virtual HRESULT get_ReplicaRecords(IEnumReplicaRecord** records) noexcept = 0;
  // Stores a copy of the record as a new replica, and sets the new id in `record` too.
  virtual HRESULT AddReplicaRecord(IReplicaRecord* record) noexcept = 0;
};

}  // namespace vorn
