// The stream format of a replica description. Excluded datasets are not saved. A newer version is read like the newest
// one that is written here.
#include "core/persistence/stream_form.h"
#include "core/tables/searches.h"
#include "editing/replicas/replica_description.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The version picked for a stream is written at the head of the data and decides which optional
// fields follow.
const StreamVersions kDescriptionVersions{{0, 3}, {1, 4}, {2, 5}, {10, 6}};
constexpr int kWithDatasetIds = 5;  // and with extensions
constexpr int kWithObjectOption = 6;
constexpr int32_t kFilteredRows = 2;  // the row filter type that has a filter

template <class T>
T readAs(IStream* stream) {
  T value{};
  check(read(stream, value));
  return value;
}

// Writes a 16-bit count and then the names. They are collected first because the enumerator is
// read to its end before the count is known. A null source is saved as a count of 0.
void saveNames(IEnumName* source, IStream* stream) {
  std::vector<Ref<IName>> names;
  if (source) {
    check(source->Reset());
    for (Ref<IName> name; fetched(source->Next(name.out()));) names.push_back(name);
  }
  // Without this limit the cast below would wrap: 65536 names would be saved with a count of 0,
  // and the names after it would be read as other fields.
  if (names.size() > UINT16_MAX) throw Failure(E_INVALIDARG, u"A replica description can save 65535 source names.");
  check(write(stream, static_cast<uint16_t>(names.size())));
  for (const auto& name : names) check(write(stream, name, true));
}

Ref<IEnumName> loadNames(IStream* stream, uint16_t count) {
  const auto names = createOrThrow<IEnumNameEdit>(CLSID_NamesEnumerator);
  for (; count > 0; --count) check(names->Add(readAs<Ref<IName>>(stream).get()));
  return query<IEnumName>(names);
}

// Each flag written here tells the reader whether its data follows, so it is derived from the
// content and not copied from the record.
void saveFilter(const DatasetRecord& record, IStream* stream) {
  // A record that uses a where clause but has an empty one is saved with a false flag and no
  // string.
  const VARIANT_BOOL usesWhereClause = flag(record.useWhereClause && !record.whereClause.empty());
  check(write(stream, record.useGeometry));
  check(write(stream, usesWhereClause));
  if (usesWhereClause) check(write(stream, record.whereClause.view()));

  // A selection without IDs is saved like no selection, so it loads with useSelection false.
  const auto ids =
      record.useSelection && record.selectionIds ? selections::readIds(*record.selectionIds) : std::vector<int64_t>();
  check(write(stream, flag(!ids.empty())));
  if (ids.empty()) return;
  check(write(stream, int64_t{std::ssize(ids)}));
  for (const int64_t id : ids) check(write(stream, id));
}

// Must read in exactly the order in which saveFilter writes, as the stream has no field markers.
void loadFilter(DatasetRecord& record, IStream* stream) {
  record.useGeometry = readAs<VARIANT_BOOL>(stream);
  // The value is read even if the name cannot use it, to keep the stream position right. Only
  // feature classes keep the geometry filter.
  if (!query<IFeatureClassName>(record.name)) record.useGeometry = VARIANT_FALSE;
  record.useWhereClause = readAs<VARIANT_BOOL>(stream);
  if (record.useWhereClause == VARIANT_TRUE) record.whereClause = readAs<std::u16string>(stream);
  record.useSelection = readAs<VARIANT_BOOL>(stream);
  if (!record.useSelection) return;
  const auto count = readAs<int64_t>(stream);
  // A negative count is refused before it is used as a block size. A count of 0 leaves the
  // selection IDs unset.
  if (count < 0) throw Failure(E_INVALIDARG);
  if (count > 0) record.selectionIds = selections::idSetOf(readBlock<std::vector<int64_t>>(stream, count));
}

// The member flag and the dataset ID exist only from version 5, and the filter only for row filter
// type 2. loadDataset tests the same two conditions, so both must change together.
void saveDataset(const DatasetRecord& record, IStream* stream, int version) {
  check(write(stream, record.name, true));
  check(write(stream, record.rowFilterType));
  if (version >= kWithDatasetIds) {
    check(write(stream, record.isMember));
    check(write(stream, record.datasetId));
  }
  if (record.rowFilterType == kFilteredRows) saveFilter(record, stream);
}

SharedDatasetRecord loadDataset(IStream* stream, int version) {
  const auto record = std::make_shared<DatasetRecord>(readAs<Ref<IName>>(stream).get());
  record->rowFilterType = readAs<int32_t>(stream);
  if (version >= kWithDatasetIds) {
    record->isMember = readAs<VARIANT_BOOL>(stream);
    record->datasetId = readAs<int32_t>(stream);
  }
  // For the other filter types the stream has no filter, so the geometry flag is set here and not
  // left to the default of the record.
  if (record->rowFilterType == kFilteredRows)
    loadFilter(*record, stream);
  else
    record->useGeometry = VARIANT_FALSE;
  return record;
}

}  // namespace

// Writes the version, the settings, the source names, the included datasets and then the extras of
// newer versions. A new field needs a version test here and the same one in Load.
HRESULT ReplicaDescription::Save(IStream* stream, int32_t clearDirty) noexcept {
  if (!stream) return E_POINTER;
  return guard([&] {
    const int16_t version = kDescriptionVersions.forStream(stream);
    check(write(stream, version));
    check(write(stream, spatialRelation_));
    check(write(stream, modelType_));
    if (version >= kWithDatasetIds) check(write(stream, booleanOption1_));
    check(write(stream, queryGeometry_, true));
    saveNames(sourceNames_.get(), stream);

    // Excluded records must be left out before counting, because the count precedes the records:
    // of five records with two excluded, the stream gets 3.
    std::vector<const DatasetRecord*> included;
    for (const auto& record : datasets())
      if (!record->isExcluded) included.push_back(record.get());
    check(write(stream, static_cast<int32_t>(included.size())));
    for (const DatasetRecord* record : included) saveDataset(*record, stream, version);
    // The data ends after a dataset count of 0. Load stops at the same place, so neither side
    // handles extensions or the object option then.
    if (included.empty()) return;

    if (version >= kWithDatasetIds) check(write(stream, extensions(), true));
    if (version >= kWithObjectOption) check(write(stream, objectOption3_, clearDirty));
  });
}

// Assigns the fields as it reads them, so after a failure the description holds what came before
// the failing item.
HRESULT ReplicaDescription::Load(IStream* stream) noexcept {
  if (!stream) return E_POINTER;
  clearDatasets();
  return guard([&] {
    const int version = readAs<uint16_t>(stream);
    spatialRelation_ = readAs<int32_t>(stream);
    modelType_ = readAs<vornReplicaModelType>(stream);
    // Older data lacks this flag and gets false, whatever the description had before.
    booleanOption1_ = version >= kWithDatasetIds ? readAs<VARIANT_BOOL>(stream) : VARIANT_FALSE;
    check(read(stream, queryGeometry_));
    if (const auto count = readAs<uint16_t>(stream)) sourceNames_ = loadNames(stream, count);

    const auto count = readAs<int32_t>(stream);
    if (count < 0) throw Failure(E_INVALIDARG);
    for (int32_t i = 0; i < count; ++i) append(loadDataset(stream, version));
    if (count == 0) return;

    // AddExtension keeps the first of two extensions with the same class ID. Its S_FALSE for the
    // second does not stop the load, but a null extension does.
    if (version >= kWithDatasetIds)
      for (const auto& extension : readAs<std::vector<Ref<IReplicaDescriptionExtension>>>(stream))
        check(AddExtension(extension.get()));
    if (version >= kWithObjectOption) check(read(stream, objectOption3_));
  });
}

}  // namespace vorn
