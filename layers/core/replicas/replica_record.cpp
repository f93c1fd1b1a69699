// What a workspace stores about a replica and its datasets. The records do not track changes: they are always dirty.
#include <vorn/geometry.h>
#include <vorn/id_sets.h>
#include <vorn/replica_descriptions.h>
#include <vorn/replicas.h>

#include "core/persistence/stream_form.h"
#include "core/replicas/replica_connection.h"
#include "platform/members.h"

namespace vorn {

// Holds plain values that are neither checked nor related to each other here; a setter for one
// leaves the others alone. A new record has type vornDTAny, DatasetID -1, UseGeometry true and
// IsMember false. DatasetType and DatasetID matter together: AddReplicaDatasetItems looks up the
// dataset's own catalog item with the pair, so both must be set before a replica is catalogued.
class ReplicaDatasetRecord final
    : public Implements<ReplicaDatasetRecord, Also<IReplicaDatasetRecord, IReplicaDatasetRecord2>,
                        IReplicaDatasetRecord2, IReplicaDatasetRecordFlags, Streamed> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ReplicaDatasetRecord, .name = u"ReplicaDatasetRecord"};
  // Defined after the class, because its list needs pointers to members that are declared further
  // down.
  static const StreamForm<ReplicaDatasetRecord> streamForm;
  // In IPersistStream, S_OK means changed and S_FALSE unchanged, so a container that asks will
  // save the record every time.
  HRESULT IsDirty() noexcept override { return S_OK; }

  // clang-format off
  //            type              name                    member                   initially
  VORN_PROPERTY(BString,          Name,                   name_,                   {})
  VORN_PROPERTY(vornDatasetType,  DatasetType,            datasetType_,            vornDTAny)
  VORN_PROPERTY(int32_t,          RowFilterType,          rowFilterType_,          2)
  VORN_PROPERTY(VARIANT_BOOL,     IsMember,               isMember_,               VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,     UseGeometry,            useGeometry_,            VARIANT_TRUE)
  VORN_PROPERTY(BString,          WhereClause,            whereClause_,            {})
  VORN_OBJECT  (IFIDSet,          SelectionIDs,           selectionIds_)
  VORN_PROPERTY(int32_t,          RelationshipClassValue, relationshipClassValue_, 0)
  VORN_PROPERTY(BString,          SecondName,             secondName_,             {})
  VORN_PROPERTY(BString,          Owner,                  owner_,                  {})
  VORN_PROPERTY(BString,          Database,               database_,               {})
  VORN_PROPERTY(int32_t,          DatasetID,              datasetId_,              -1)
  VORN_PROPERTY(int32_t,          FilterInteger,          filterInteger_,          -1)
  VORN_PROPERTY(VARIANT_BOOL,     RecordFlag1,            recordFlag1_,            VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,     RecordFlag2,            recordFlag2_,            VARIANT_FALSE)
  // clang-format on
};

// A property is stored only if its member is listed here. One that is declared above but left out
// would be lost on saving and have its initial value in a newly loaded record. The order is part
// of the stored form, so moving an entry would make existing streams unreadable or put values into
// the wrong members.
const StreamForm<ReplicaDatasetRecord> ReplicaDatasetRecord::streamForm(
    {1}, {&ReplicaDatasetRecord::name_, &ReplicaDatasetRecord::datasetType_, &ReplicaDatasetRecord::rowFilterType_,
          &ReplicaDatasetRecord::isMember_, &ReplicaDatasetRecord::useGeometry_, &ReplicaDatasetRecord::whereClause_,
          &ReplicaDatasetRecord::selectionIds_, &ReplicaDatasetRecord::relationshipClassValue_,
          &ReplicaDatasetRecord::secondName_, &ReplicaDatasetRecord::owner_, &ReplicaDatasetRecord::database_,
          &ReplicaDatasetRecord::datasetId_, &ReplicaDatasetRecord::filterInteger_, &ReplicaDatasetRecord::recordFlag1_,
          &ReplicaDatasetRecord::recordFlag2_});

// One object plays three parts: the replica, its description and the list of its datasets.
// get_Description and get_Datasets hand out other interfaces of the same object, so a change made
// through one is visible through the others and they share one lifetime. A new record has
// ReplicaID -1, and its dates and variant values start as null, not empty. ConnectionString is
// declared readable only, because its setter is written by hand.
class ReplicaRecord final
    : public Implements<ReplicaRecord, Also<IReplicaRecord, IReplicaRecord3>, Also<IReplicaRecord2, IReplicaRecord3>,
                        IReplicaRecord3, Also<IReplicaDescriptionRecord, IReplicaDescriptionRecord2>,
                        IReplicaDescriptionRecord2, IReplicaDescriptionRecordOptions, ISyncDataOptionsImpl,
                        IReplicaDatasetRecords, Streamed> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ReplicaRecord, .name = u"ReplicaRecord"};
  static const StreamForm<ReplicaRecord> streamForm;
  // A change to a dataset record in the list would not be noticed here either, so answering S_OK
  // also covers the datasets.
  HRESULT IsDirty() noexcept override { return S_OK; }

  // Keeps the string only in the form with an encrypted password. The conversion comes before the
  // assignment, so a malformed string gives an error and leaves the old value in place. Loading
  // from a stream fills the member directly and does not pass through here.
  HRESULT put_ConnectionString(BSTR text) noexcept override {
    return guard([&] { connectionString_ = GDBReplicationUtil::EncryptConnectionInfo(view(text)); });
  }
  // The cast picks the one base through which IReplicaDescriptionRecord is reached. The record
  // keeps no reference to itself in a member, as that would stop it from ever being released.
  HRESULT get_Description(IReplicaDescriptionRecord** description) noexcept override {
    return answer(description, static_cast<IReplicaDescriptionRecord2*>(this));
  }
  // The list is this object too, so datasets added to it belong to the replica at once and need
  // not be put back.
  HRESULT get_Datasets(IReplicaDatasetRecords** datasets) noexcept override {
    return answer(datasets, static_cast<IReplicaDatasetRecords*>(this));
  }
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, datasets_.size()); }
  // Indexes run from 0 to Count - 1. With three datasets, 0 to 2 are valid, while -1 and 3 give
  // DISP_E_BADINDEX.
  HRESULT get_Item(int32_t index, IReplicaDatasetRecord** item) noexcept override {
    // Done before the index is tested, so the caller finds null in the output after a bad index.
    RETURN_IF_FAILED(clearOut(item));
    return index >= 0 && index < std::ssize(datasets_) ? answer(item, datasets_[index]) : DISP_E_BADINDEX;
  }
  // Refusing null keeps the rule that the list holds no null, on which readers such as
  // storedDatasetsOf rely. Datasets are appended in the order of the calls, and adding the same
  // one twice lists it twice. The guard is needed because growing the vector may throw.
  HRESULT Add(IReplicaDatasetRecord* item) noexcept override {
    if (!item) return E_POINTER;
    return guard([&] { datasets_.emplace_back(item); });
  }

  // clang-format off
  //            type              name                    member                   initially
  VORN_PROPERTY(BString,          Name,                   name_,                   {})
  VORN_PROPERTY(int32_t,          ReplicaID,              replicaId_,              -1)
  VORN_PROPERTY(BString,          ReplicaGuid,            replicaGuid_,            {})
  VORN_PROPERTY(int32_t,          Role,                   role_,                   0)
  VORN_PROPERTY(Variant,          ReplicaDate,            replicaDate_,            Variant::null())
  VORN_PROPERTY(BString,          Version,                version_,                {})
  VORN_READABLE(BString,          ConnectionString,       connectionString_,       {})
  VORN_PROPERTY(int32_t,          Value1,                 value1_,                 0)
  VORN_PROPERTY(int32_t,          Value2,                 value2_,                 0)
  VORN_PROPERTY(int32_t,          Value3,                 value3_,                 0)
  VORN_PROPERTY(int32_t,          Value4,                 value4_,                 0)
  VORN_PROPERTY(int32_t,          Value5,                 value5_,                 1)
  VORN_PROPERTY(int32_t,          Value6,                 value6_,                 1)
  VORN_PROPERTY(int32_t,          Value7,                 value7_,                 0)
  VORN_PROPERTY(int64_t,          Value64,                value64_,                -1)
  VORN_PROPERTY(VARIANT_BOOL,     HasVariantValues,       hasVariantValues_,       VARIANT_FALSE)
  VORN_PROPERTY(Variant,          VariantValue1,          variantValue1_,          Variant::null())
  VORN_PROPERTY(Variant,          VariantValue2,          variantValue2_,          Variant::null())
  VORN_PROPERTY(Variant,          VariantValue3,          variantValue3_,          Variant::null())
  VORN_PROPERTY(Variant,          VariantValue4,          variantValue4_,          Variant::null())
  VORN_PROPERTY(Variant,          VariantValue5,          variantValue5_,          Variant::null())
  VORN_PROPERTY(int16_t,          ShortValue1,            shortValue1_,            0)
  VORN_PROPERTY(int16_t,          ShortValue2,            shortValue2_,            0)
  VORN_PROPERTY(int16_t,          ShortValue3,            shortValue3_,            0)
  VORN_PROPERTY(BString,          Text1,                  text1_,                  {})
  VORN_PROPERTY(BString,          Text2,                  text2_,                  {})
  VORN_OBJECT  (IUnknown,         ObjectValue,            objectValue_)
  VORN_PROPERTY(int32_t,          ModelType,              modelType_,              vornReplicaModelDefault)
  VORN_PROPERTY(VARIANT_BOOL,     RoleFlag,               roleFlag_,               VARIANT_FALSE)
  VORN_PROPERTY(int32_t,          SpatialRelation,        spatialRelation_,        1)
  VORN_OBJECT  (IGeometry,        QueryGeometry,          queryGeometry_)
  VORN_PROPERTY(VARIANT_BOOL,     BooleanOption4,         booleanOption4_,         VARIANT_TRUE)
  VORN_PROPERTY(VARIANT_BOOL,     BooleanOption12,        booleanOption12_,        VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL,     BooleanOption13,        booleanOption13_,        VARIANT_FALSE)
  VORN_PROPERTY(int32_t,          IntegerOption1,         integerOption1_,         4)
  VORN_PROPERTY(int32_t,          IntegerOption2,         integerOption2_,         0)
  VORN_OBJECT  (IUnknown,         ObjectOption3,          objectOption3_)
  VORN_PROPERTY(int64_t,          SyncDataOptions,        syncDataOptions_,        0)
  // clang-format on

 private:
  // A damaged stream may hold null in place of a dataset.
  static HRESULT loadDatasets(ReplicaRecord& self, IStream* stream) noexcept {
    // Static, with the record as a parameter, because the stream form below calls it as a plain
    // function.
    RETURN_IF_FAILED(read(stream, self.datasets_));
    // Keeps the same rule as Add for data that comes from a stream. A single null among otherwise
    // good datasets fails the whole load, so no shortened list is passed off as complete.
    return std::ranges::count(self.datasets_, nullptr) ? E_FAIL : S_OK;
  }

  // Holds references, not copies: a dataset record changed after Add is stored with its new
  // values. Contains no null.
  std::vector<Ref<IReplicaDatasetRecord>> datasets_;
};

// The order differs from the declarations in places: connectionString_ follows value64_,
// hasVariantValues_ follows the five variant values, and booleanOption13_ follows integerOption2_.
// Keep it when rearranging the properties above. The datasets come last and have their own reading
// function, which rejects null entries; only reading is replaced, so they are written like any
// other member.
const StreamForm<ReplicaRecord> ReplicaRecord::streamForm(
    {1}, {&ReplicaRecord::name_,
          &ReplicaRecord::replicaId_,
          &ReplicaRecord::replicaGuid_,
          &ReplicaRecord::role_,
          &ReplicaRecord::replicaDate_,
          &ReplicaRecord::version_,
          &ReplicaRecord::value1_,
          &ReplicaRecord::value2_,
          &ReplicaRecord::value3_,
          &ReplicaRecord::value4_,
          &ReplicaRecord::value5_,
          &ReplicaRecord::value6_,
          &ReplicaRecord::value7_,
          &ReplicaRecord::value64_,
          &ReplicaRecord::connectionString_,
          &ReplicaRecord::variantValue1_,
          &ReplicaRecord::variantValue2_,
          &ReplicaRecord::variantValue3_,
          &ReplicaRecord::variantValue4_,
          &ReplicaRecord::variantValue5_,
          &ReplicaRecord::hasVariantValues_,
          &ReplicaRecord::shortValue1_,
          &ReplicaRecord::shortValue2_,
          &ReplicaRecord::shortValue3_,
          &ReplicaRecord::text1_,
          &ReplicaRecord::text2_,
          &ReplicaRecord::objectValue_,
          &ReplicaRecord::modelType_,
          &ReplicaRecord::roleFlag_,
          &ReplicaRecord::spatialRelation_,
          &ReplicaRecord::queryGeometry_,
          &ReplicaRecord::booleanOption4_,
          &ReplicaRecord::booleanOption12_,
          &ReplicaRecord::integerOption1_,
          &ReplicaRecord::integerOption2_,
          &ReplicaRecord::booleanOption13_,
          &ReplicaRecord::objectOption3_,
          &ReplicaRecord::syncDataOptions_,
          StreamForm<ReplicaRecord>::Item(&ReplicaRecord::datasets_).reading(loadDatasets)});

}  // namespace vorn
