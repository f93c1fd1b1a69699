// The fixture and the host's objects that the tests of a record set's forms share.
#pragma once

#include <gmock/gmock.h>

#include <functional>

#include <vorn/geometry_exchange.h>
#include <vorn/records.h>
#include <vorn/value_transformers.h>

#include "datasets/listed.h"
#include "platform/component.h"
#include "record_sets/seeded_tables.h"
#include "xml_streams/xml_streams.h"

namespace vorn::stored {

// Asks the writers for shapes as bytes. Shapes that are not in a stored feature class are written
// in full even so.
inline Ref<IXMLFlags> byteFormFlags() {
  const auto flags = create<IXMLFlags>(CLSID_XMLFlags);
  check(flags->SetFlag(BString(c_bstr_xml_serialize_XMLBinary), VARIANT_TRUE));
  return flags;
}

// Returns the result unchecked, so that tests can expect a failure and look at what was written
// until then. With null for the name and its namespace, the element is called RecordSet.
inline HRESULT writeElement(const Ref<IRecordSet2>& set, const XmlOutput& out, const Ref<IXMLFlags>& flags = {},
                            const Ref<IPropertySet>& properties = {}) {
  return query<IXMLObjectElement>(set)->WriteXMLElement(out.writer.get(), properties.get(), flags.get(), nullptr,
                                                        nullptr);
}
inline std::string elementOf(const Ref<IRecordSet2>& set, const Ref<IXMLFlags>& flags = {},
                             const Ref<IPropertySet>& properties = {}) {
  const XmlOutput out;
  // EXPECT and not ASSERT, which would need a function that returns void. After a failure the
  // caller gets the part that was written.
  EXPECT_EQ(writeElement(set, out, flags, properties), S_OK) << lastError();
  return out.text();
}
inline HRESULT readElement(const Ref<IRecordSet2>& set, std::string_view xml,
                           const Ref<IPropertySet>& properties = {}) {
  // The reader is made inside guard as well and lives until the read has returned.
  return guard(
      [&] { return query<IXMLObjectElement>(set)->ReadXMLElement(readerOf(xml).get(), properties.get(), nullptr); });
}

inline std::string streamOf(const Ref<IRecordSet2>& set) {
  const auto stream = saved(set.get());
  return readBlock<std::string>(stream.get(), bytesLeft(stream.get()));
}
inline HRESULT loadStream(const Ref<IRecordSet2>& set, std::string_view bytes) {
  const auto stream = create<IByteBufferStream>(CLSID_MemoryStream);
  check(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
  // Only the import is checked. The result of Load goes to the caller, who may expect a failure.
  return query<IPersistStream>(set)->Load(stream.get());
}

// Calls a function for each record that is written, and as a transformer for each row that is inserted.
class RowHook final : public Implements<RowHook, IIdCollector, IValueTransformer> {
 public:
  static constexpr ClassInfo about{.name = u"RowHook"};
  explicit RowHook(std::function<HRESULT()> call) : call_(std::move(call)) {}

  // The id is not used. What the function returns goes straight back to the writer, so E_ABORT
  // ends a detach at that record.
  HRESULT Add(int64_t) noexcept override { return call_(); }
  HRESULT TransformRowInPlace(IRow*) noexcept override { return call_(); }
  HRESULT TransformRow(IRow*, IRow**) noexcept override { return E_NOTIMPL; }
  HRESULT putref_FieldAliases(IPropertySet*) noexcept override { return S_OK; }
  // S_FALSE with the output left as it is: the hook changes no values and only watches or refuses
  // rows.
  HRESULT TransformValue(const VARIANT*, VARIANT*) noexcept override { return S_FALSE; }

 private:
  // Keeps the state of a mutable lambda, such as a row counter, between calls. The function must
  // not throw, because the methods that call it are noexcept.
  const std::function<HRESULT()> call_;
};
inline void onEachWrittenRecord(const Ref<IRecordSet2>& set, std::function<HRESULT()> call) {
  check(query<IRecordSetInitImpl>(set)->putref_IdCollector(make<RowHook, IIdCollector>(std::move(call)).get()));
}
inline void onEachInsertedRow(const Ref<IRecordSet2>& set, std::function<HRESULT()> call) {
  check(query<IRecordSetInitImpl>(set)->AttachListener(make<RowHook, IValueTransformer>(std::move(call)).get()));
}

class RecordSetFormsTest : public testing::Test {
 protected:
  // Adds up tables and feature classes, since a set with shapes may be detached into the latter.
  int64_t scratchTableCount() const {
    return std::ssize(datasetsOf(scratch, vornDTTable)) + std::ssize(datasetsOf(scratch, vornDTFeatureClass));
  }
  // Has an ObjectID and the integer field "N", which counts from 0.
  Ref<ITable> numbers(int32_t rows) const {
    // Made in workspace, so it does not count in scratchTableCount.
    const auto table = newTable(workspace, u"Numbers",
                                newFields({newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger)}));
    const auto cursor = openInsert(table);
    const auto buffer = ask(*table, &ITable::CreateRowBuffer);
    for (int32_t i = 0; i < rows; ++i) {
      const Variant value = i;
      // Index 1 is N. The ID at index 0 is left for the table to assign, and one buffer serves for
      // all rows.
      check(buffer->put_Value(1, &value));
      check(cursor->InsertRow(buffer.get(), Variant().out()));
    }
    check(cursor->Flush());
    return table;
  }

  // The folder is declared first because the workspace's file lies in it. Members are destroyed in
  // reverse order, so the workspace is released before the folder.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<IWorkspace> scratch = scratchWorkspace();
};

}  // namespace vorn::stored
