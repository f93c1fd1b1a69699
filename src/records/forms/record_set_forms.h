// The entries that write a record set to a stream or to XML, and read it back. A failed read leaves the record set
// with its former contents.
#pragma once

#include <vorn/records.h>
#include <vorn/serialize.h>
#include <vorn/xml_streams.h>

#include "records/set/record_set_entry.h"

namespace vorn {

// The stream holds a 16-bit version, the output fields as an object, a 32-bit count, and then each record's own
// stream without a class id.
class RecordSetStream : public RecordSetEntry<RecordSetStream, IPersistStream> {
 public:
  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, CLSID_RecordSet); }
  HRESULT IsDirty() noexcept override { return S_OK; }  // the source may change at any time
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override;
  HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }
};

// The children "Fields" and "Records", as objects. All records are in memory at once.
class RecordSetDocument : public RecordSetEntry<RecordSetDocument, IXMLSerialize> {
 public:
  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;
};

// The same elements, one record at a time.
class RecordSetElement : public RecordSetEntry<RecordSetElement, IXMLObjectElement> {
 public:
  HRESULT WriteXMLElement(IXMLWriter* writer, IPropertySet* properties, IXMLFlags* flags, BSTR name,
                          BSTR uri) noexcept override;
  HRESULT ReadXMLElement(IXMLReader* reader, IPropertySet* properties, IXMLFlags* flags) noexcept override;
};

}  // namespace vorn
