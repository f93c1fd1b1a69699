#include "records/set/record_loader.h"

#include "framework/cloning/cloning.h"
#include "records/set/record_fields.h"
#include "records/set/record_set.h"
#include "records/values/value_exchange.h"

namespace vorn {
namespace {

Ref<IFields> namedForLoading(RecordSetState& state, IFields& given, LoadedNames names) {
  if (names == LoadedNames::Keep) return &given;
  Ref<IFields> fields = copyOfFields(given);
  // The transformers find the fields by their original names, also if the caller does not want to know them.
  Ref<IPropertySet> originalNames = state.names.entries;
  if (names == LoadedNames::Validate) originalNames = cloneOf(originalNames);
  if (!originalNames) originalNames = createOrThrow<IPropertySet>(CLSID_PropertySet);
  makeNamesValid(*fields, *originalNames);
  check(state.transformers.setFieldNames(originalNames.get()));
  return fields;
}

// Fails if the record has fewer values than there are fields.
void readRecord(IRecord& record, IFields& fields, std::vector<Variant>& values) {
  values.resize(ask(fields, &IFields::get_FieldCount));
  for (int32_t i = 0; i < std::ssize(values); ++i) {
    check(record.get_Value(i, values[i].out()));
    // A record reads every byte array as a blob, but an XML field takes the array.
    if (values[i].vt != VT_UNKNOWN || ask(*fieldAt(fields, i), &IField::get_Type) != vornFieldTypeXML) continue;
    if (auto bytes = blobAsByteArray(values[i])) values[i] = *std::move(bytes);
  }
}

}  // namespace

RecordLoader::RecordLoader(RecordSet& set, IFields& fields, LoadOptions options)
    : state_(set.state()),
      options_(options),
      scratch_(options.isDetach ? ScratchSettings() : state_.scratch),
      fields_(namedForLoading(state_, fields, options.names)),
      rows_(std::make_shared<OwnRows>(*fields_)) {
  const RecordSource& source = state_.source;
  const bool readsOwnRows = source.ownRows() && !source.enumerator() && !state_.readsCallersCursor();
  Transformers due = state_.transformers;
  if (options.isDetach && readsOwnRows) {
    const Transformers& applied = source.ownRows()->transformers();
    if (due.first == applied.first) due.first = nullptr;
    if (due.second == applied.second) due.second = nullptr;
  }
  rows_->setTransformers(due);
  inserter_.emplace(rows_, *fields_, scratch_);
}

// After a failure the old source is read again, and the transformers must not use the indexes of the new fields.
RecordLoader::~RecordLoader() {
  if (inserter_ && options_.names != LoadedNames::Keep)
    static_cast<void>(state_.transformers.setFieldNames(state_.names.entries.get()));
}

void RecordLoader::expect(int64_t count) {
  if (count <= scratch_.memoryLimit || loading_) return;
  rows_->moveToTable(scratch_);
  loading_.emplace(rows_->table().get());
}

void RecordLoader::add(IRecord& record) {
  readRecord(record, *fields_, values_);
  add(values_);
}

void RecordLoader::add(IRecordArray& records) { insertRecords(*inserter_, *fields_, records); }

void RecordLoader::commit() {
  inserter_->flush();
  if (loading_) loading_->finish();
  inserter_.reset();
  rows_->setTransformers(state_.transformers);
  rows_->publish();
  state_.source.setOwnRows(rows_);
  if (!options_.isDetach) return;
  state_.scratch = {};
  state_.recordLimit = -1;
  state_.collector = nullptr;
}

void insertRecords(RowInserter& inserter, IFields& fields, IRecordArray& records) {
  std::vector<Variant> values;
  for (int32_t i = 0, count = ask(records, &IRecordArray::get_Count); i < count; ++i) {
    Ref<IRecord> record;
    check(records.get_Element(i, record.out()));
    if (!record) throw Failure(E_POINTER);
    readRecord(*record, fields, values);
    inserter.insert(values, RowId::Kept);
  }
}

}  // namespace vorn
