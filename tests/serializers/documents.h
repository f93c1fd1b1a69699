// Helpers that write and read the serializers' documents as strings.
#pragma once

#include <vorn/record_serializers.h>

#include "record_sets/seeded_tables.h"

namespace vorn::stored {

// Tests can treat the serializers' documents as plain strings with these helpers. Output joins a
// writer to its matching serializer and returns what was written, and JsonInput goes the other
// way, from JSON text to a record set. This function destroys the array it is given, so the caller
// must not use it again.
inline std::string takeBytes(SAFEARRAY* bytes) {
  const std::string text(static_cast<const char*>(bytes->data), bytes->count);
  check(SafeArrayDestroy(bytes));
  return text;
}

// A serializer with its writer.
template <class Writer>
struct Output {
  // The members below are initialized before this body runs, in the order of their declaration;
  // serializer must follow front, which it queries.
  explicit Output(IPropertySet* options = nullptr) { check(front->Init(writer.get(), options)); }
  std::string text() const {
    SAFEARRAY* bytes = nullptr;
    check(writer->GetOutput(&bytes));
    return takeBytes(bytes);
  }

  // The writer type alone picks both class ids, so the two cannot be mixed up.
  static constexpr bool kIsJson = std::is_same_v<Writer, IJSONWriter>;
  const Ref<Writer> writer = create<Writer>(kIsJson ? CLSID_JSONWriter : CLSID_AMFWriter);
  const Ref<IExternalSerializer> front =
      create<IExternalSerializer>(kIsJson ? CLSID_JSONSerializerGdb : CLSID_AMFSerializerGdb);
  const Ref<IExternalSerializerGdb2> serializer = query<IExternalSerializerGdb2>(front);
};
using JsonOutput = Output<IJSONWriter>;
using AmfOutput = Output<IAMFWriter>;

inline std::string jsonOf(const Ref<IUnknown>& object, const Ref<IPropertySet>& options = {}) {
  const JsonOutput out;
  EXPECT_EQ(out.front->WriteObject(object.get(), options.get()), S_OK) << lastError();
  return out.text();
}

inline Ref<IJSONReader> jsonReaderOf(std::string_view json) {
  const auto stream = create<IByteBufferStream>(CLSID_MemoryStream);
  // The length is passed along, so the text needs no terminator.
  check(stream->ImportFromMemory(json.data(), json.size()));
  const auto reader = create<IJSONReader>(CLSID_JSONReader);
  check(reader->SetStream(stream.get()));
  return reader;
}

struct JsonInput {
  // The result is kept and not checked, so that a test can also examine a failure.
  explicit JsonInput(std::string_view json, const Ref<IFields>& fields = {}) {
    Ref<IRecordSet> read;
    result = create<IJSONConverterGdb>(CLSID_JSONConverterGdb)
                 ->ReadRecordSet(jsonReaderOf(json).get(), fields.get(), nullptr, read.out(), properties.out());
    set = query<IRecordSet2>(read);
    EXPECT_EQ(result == S_OK, set != nullptr);
  }
  Snapshot rows() const {
    EXPECT_EQ(result, S_OK) << lastError();
    // After a failure, the comparison gets an empty snapshot and not a null set.
    return set ? snapshotOf(set) : Snapshot();
  }

  HRESULT result;
  Ref<IRecordSet2> set;
  Ref<IPropertySet> properties;
};

}  // namespace vorn::stored
