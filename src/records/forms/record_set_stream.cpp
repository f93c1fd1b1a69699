// Saving, loading and detaching a record set. Each holds one record in memory at a time.
#include <vorn/geometry.h>

#include "core/tables/geometry_options.h"
#include "framework/cloning/cloning.h"
#include "framework/files/file_stream.h"
#include "framework/streams/stream.h"
#include "platform/values/variant.h"
#include "records/forms/records.h"
#include "records/set/record_loader.h"
#include "records/set/record_set.h"
#include "records/set/record_walk.h"

namespace vorn {
namespace {

constexpr int16_t kStreamVersion = 1;
// Stands for the count until all records are written, so that the remains of a failed save cannot be loaded.
constexpr int32_t kUnknownCount = -1;

int32_t nextCount(int32_t count) {
  if (count == INT32_MAX) throw Failure(E_FAIL, u"The record set has too many records.");
  return count + 1;
}

// Returns the number of records.
int32_t saveRecords(RecordWalk& walk, IStream& stream, int32_t clearDirty) {
  int32_t count = 0;
  for (; walk.next(); count = nextCount(count))
    check(query<IPersistStream>(recordOf(walk.values()))->Save(&stream, clearDirty));
  return count;
}

// The count precedes the records but is known only after them. It is patched in, or, if the stream cannot seek, the
// records wait in a temporary file.
void saveCountedRecords(RecordWalk& walk, IStream& stream, int32_t clearDirty) {
  uint64_t start = 0, end = 0;
  if (succeeded(stream.Seek(0, SeekFrom::Current, &start)) && succeeded(stream.Seek(start, SeekFrom::Start, &start))) {
    check(write(&stream, kUnknownCount));
    const int32_t count = saveRecords(walk, stream, clearDirty);
    check(stream.Seek(0, SeekFrom::Current, &end));
    check(stream.Seek(start, SeekFrom::Start, &start));
    check(write(&stream, count));
    return check(stream.Seek(end, SeekFrom::Start, &end));
  }
  const Ref<IStream> spool = temporaryFileStream();
  check(setStreamDocumentVersion(spool.get(), QxStreamGetDocumentVersion(&stream)));
  check(write(&stream, saveRecords(walk, *spool, clearDirty)));
  check(spool->Seek(0, SeekFrom::Start, nullptr));
  check(spool->CopyTo(&stream, UINT64_MAX, nullptr, nullptr));
}

// Fields and values that the record set cannot take give E_FAIL. The error information still has the reason.
template <class Action>
auto acceptOrFail(Action&& action) {
  try {
    return action();
  } catch (Failure& failure) {
    failure.result = withoutReason(failure.result);
    throw;
  }
}

// The shape may belong to a row of the source, so a copy is changed.
void applyResultOptions(Variant& value, IGeometryResultOptions& options) {
  const auto shape = objectIn<IGeometry>(value);
  if (!shape) return;
  Ref<IGeometry> copy;
  check(copyObject(shape.get(), copy));
  check(FdaCoreUtil::ApplyGeometryResultOptions(copy.get(), &options));
  value = copy;
}

}  // namespace

HRESULT RecordSetStream::Save(IStream* stream, int32_t clearDirty) noexcept {
  if (!stream) return E_POINTER;
  return guard([&] {
    check(write(stream, kStreamVersion));
    RecordWalk walk(recordSet());
    check(SaveObject(walk.fields().get(), stream, clearDirty));
    saveCountedRecords(walk, *stream, clearDirty);
  });
}

HRESULT RecordSetStream::Load(IStream* stream) noexcept {
  if (!stream) return E_POINTER;
  return guard([&] {
    int16_t version = 0;
    check(read(stream, version));
    if (version > kStreamVersion) check(refuseVersion());
    Ref<IFields> fields;
    check(read(stream, fields));
    int32_t count = 0;
    check(read(stream, count));
    if (count < 0) throw Failure(E_FAIL, u"The record set was not saved completely.");

    RecordLoader loader = acceptOrFail([&] { return RecordLoader(recordSet(), *loadedFields(fields.get())); });
    const auto record = createOrThrow<IRecord>(CLSID_Record);
    const auto persistent = query<IPersistStream>(record);
    for (int64_t number = 1; number <= count; ++number) {
      check(persistent->Load(stream));
      loader.expect(number);  // not `count`: a damaged stream must not cause a table to be created
      acceptOrFail([&] { loader.add(*record); });
    }
    loader.commit();
  });
}

// The result is that of saving and loading the record set. The rows go straight from the source to their new place,
// so no copy of them is written to the temporary directory.
HRESULT RecordSetTransfer::DetachEx(IGeometryResultOptions* options, IPropertySet** nameMap, int32_t* count) noexcept {
  if (nameMap) *nameMap = nullptr;
  if (count) *count = 0;
  return guard([&] {
    RecordWalk walk(recordSet(), {.transforms = false});
    const LoadOptions loading{.names = nameMap ? LoadedNames::ValidateAndRecord : LoadedNames::Validate,
                              .isDetach = true};
    RecordLoader loader = acceptOrFail([&] { return RecordLoader(recordSet(), *walk.fields(), loading); });
    const bool changesShapes = options && walk.shapeField() != -1;
    int32_t number = 0;
    while (walk.next()) {
      std::vector<Variant> changed;
      if (changesShapes) {
        changed.assign(walk.values().begin(), walk.values().end());
        applyResultOptions(changed[walk.shapeField()], *options);
      }
      loader.expect(number = nextCount(number));
      acceptOrFail([&] { loader.add(changesShapes ? changed : walk.values()); });
    }
    loader.commit();
    if (count) *count = number;
    if (nameMap) check(answer(nameMap, state().names.entries));
  });
}

}  // namespace vorn
