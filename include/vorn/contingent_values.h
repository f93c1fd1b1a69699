// Contingent values restrict which values the fields of a row may hold together. This header declares field
// groups, the combinations that each group allows, and their exchange as protocol buffer messages.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace ContingentValueBuffer {
class ContingentValueCollection;  // messages/contingent_value_buffer.proto
}

namespace vorn {

struct IArray;
struct IByteBufferStream;
struct IEnumBSTR;
struct IStringArray;

// --- Field groups --------------------------------------------------------------------------------

struct IFieldGroup : IUnknown {
  static constexpr Guid iid{"2F7F6446-7F4F-406D-8AC8-07921AEB9363"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_FieldCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_FieldName(int32_t index, BSTR* name) noexcept = 0;
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;  // S_FALSE and -1 if none
  virtual HRESULT get_FieldNames(IEnumBSTR** names) noexcept = 0;
  virtual HRESULT get_IsRestrictive(VARIANT_BOOL* restrictive) noexcept = 0;
};

struct IFieldGroupEdit : IFieldGroup {
  static constexpr Guid iid{"977D604F-E12F-4F35-B4BD-223D8B94279A"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT AddField(BSTR name) noexcept = 0;
  virtual HRESULT InsertField(int32_t index, BSTR name) noexcept = 0;  // the group needs a name first
  virtual HRESULT RemoveField(const VARIANT* indexOrName) noexcept = 0;
  virtual HRESULT RemoveAllFields() noexcept = 0;
  virtual HRESULT put_IsRestrictive(VARIANT_BOOL restrictive) noexcept = 0;
};

struct IEnumFieldGroup : IUnknown {
  static constexpr Guid iid{"F4630DF4-A676-4DA7-B10B-666DA95170C7"};
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Next(IFieldGroup** group) noexcept = 0;  // S_FALSE at the end
};

// The field groups of one class. The set holds references to the groups, not copies.
struct IFieldGroupSet : IUnknown {
  static constexpr Guid iid{"D258B0CA-B65A-46DE-BAC2-6CF382DB8503"};
  virtual HRESULT Add(IFieldGroup* group) noexcept = 0;
  virtual HRESULT Remove(BSTR name) noexcept = 0;
  virtual HRESULT Replace(BSTR name, IFieldGroup* group) noexcept = 0;
  virtual HRESULT get_FieldGroups(IEnumFieldGroup** groups) noexcept = 0;
  virtual HRESULT get_FieldGroup(BSTR name, IFieldGroup** group) noexcept = 0;
  virtual HRESULT RemoveAll() noexcept = 0;
  virtual HRESULT get_IsFieldGrouped(BSTR fieldName, VARIANT_BOOL* grouped) noexcept = 0;
  virtual HRESULT get_Descriptions(IArray** descriptions) noexcept = 0;  // of IFieldGroupDescription
  virtual HRESULT RenameField(BSTR oldName, BSTR newName) noexcept = 0;  // in every group
};

// A plain description of a field group: its name and the names of its fields.
struct IFieldGroupDescription : IUnknown {
  static constexpr Guid iid{"DC6412C9-AE28-4C8F-8CDF-509FF5B3F1E4"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_FieldNames(IStringArray** names) noexcept = 0;
  virtual HRESULT putref_FieldNames(IStringArray* names) noexcept = 0;
};
struct IFieldGroupRestriction : IUnknown {
  static constexpr Guid iid{"5DAD368F-E628-4385-AD11-7FDB54CBE83F"};
  virtual HRESULT get_IsRestrictive(VARIANT_BOOL* restrictive) noexcept = 0;
  virtual HRESULT put_IsRestrictive(VARIANT_BOOL restrictive) noexcept = 0;
};
inline constexpr Guid CLSID_FieldGroupDescription{"EBED7805-93C6-4920-9B77-F835263AA134"};

// --- Contingent values ---------------------------------------------------------------------------

enum vornContingencyType : int32_t {
  vornContingencyAny = 1,
  vornContingencyNull = 2,
  vornContingencyValue = 3,
  vornContingencyRange = 4,
};

// One allowed combination: what each field of a group may hold, within one subtype.
struct IContingentValue : IUnknown {
  static constexpr Guid iid{"BC003034-4F15-4EDE-99A8-16E57A5653C4"};
  virtual HRESULT get_ID(int32_t* id) noexcept = 0;
  virtual HRESULT get_FieldGroupName(BSTR* name) noexcept = 0;
  virtual HRESULT get_SubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT get_ValueType(int32_t index, vornContingencyType* type) noexcept = 0;
  virtual HRESULT GetValue(int32_t index, VARIANT* value) noexcept = 0;
  virtual HRESULT GetRange(int32_t index, double* minimum, double* maximum) noexcept = 0;
  virtual HRESULT get_IsRetired(VARIANT_BOOL* retired) noexcept = 0;
  virtual HRESULT get_ValueCount(int32_t* count) noexcept = 0;
};

// The values that a set returns do not implement this interface.
struct IContingentValueEdit : IContingentValue {
  static constexpr Guid iid{"1EA6DEB1-CFA8-495F-BDEF-CFB9B75C5130"};
  virtual HRESULT SetFieldGroup(IFieldGroup* group) noexcept = 0;  // creates one entry for each field of the group
  virtual HRESULT put_ID(int32_t id) noexcept = 0;                 // can be set only once
  virtual HRESULT put_SubtypeCode(int32_t code) noexcept = 0;
  virtual HRESULT SetAnyValue(int32_t index) noexcept = 0;
  virtual HRESULT SetNullValue(int32_t index) noexcept = 0;
  virtual HRESULT SetValue(int32_t index, const VARIANT* value) noexcept = 0;
  virtual HRESULT SetRange(int32_t index, double minimum, double maximum) noexcept = 0;
  virtual HRESULT put_IsRetired(VARIANT_BOOL retired) noexcept = 0;
  virtual HRESULT put_FieldGroupName(BSTR name) noexcept = 0;
};

struct IEnumContingentValue : IUnknown {
  static constexpr Guid iid{"3FE98E05-DA49-4F8C-8760-E4F597B22CEB"};
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Next(IContingentValue** value) noexcept = 0;  // S_FALSE at the end
};

// All contingent values of one layer, in ascending order of id.
struct IContingentValueSet : IUnknown {
  static constexpr Guid iid{"2E065812-B6A0-421A-9C27-42ADFF55D655"};
  virtual HRESULT Add(IContingentValue* value) noexcept = 0;     // stores a copy under a new id
  virtual HRESULT Update(IContingentValue* value) noexcept = 0;  // replaces the value that has the same id
  virtual HRESULT Remove(int32_t id) noexcept = 0;
  virtual HRESULT get_ContingentValues(IEnumContingentValue** values) noexcept = 0;
  // These five methods adjust the values after a field group has changed.
  virtual HRESULT InsertField(BSTR fieldGroupName, int32_t index) noexcept = 0;
  virtual HRESULT RemoveField(BSTR fieldGroupName, int32_t index) noexcept = 0;
  virtual HRESULT ReorderFields(BSTR fieldGroupName, IEnumBSTR* oldFieldNames, IEnumBSTR* newFieldNames) noexcept = 0;
  virtual HRESULT DeleteFieldGroup(BSTR fieldGroupName) noexcept = 0;
  virtual HRESULT RenameFieldGroup(BSTR oldName, BSTR newName) noexcept = 0;
  // Read and write the set as bytes. Import adds to the existing values. The bytes have no 64-bit integers: such a
  // value comes back as a 32-bit integer or, if it is larger, as a double. Export fails if a double cannot hold it
  // exactly.
  virtual HRESULT Import(IByteBufferStream* buffer) noexcept = 0;
  virtual HRESULT Export(IByteBufferStream* buffer) noexcept = 0;
  virtual HRESULT IsEqualToBuffer(IByteBufferStream* buffer) noexcept = 0;  // E_FAIL if they differ
  virtual HRESULT ReadFromCollection(int32_t layerId,
                                     const ContingentValueBuffer::ContingentValueCollection* message) noexcept = 0;
  virtual HRESULT WriteToCollection(int32_t layerId,
                                    ContingentValueBuffer::ContingentValueCollection* message) noexcept = 0;
  virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) noexcept = 0;
  virtual HRESULT Clear() noexcept = 0;
};

// Implemented by objects that read a set from a collection's message and write one to it.
struct IContingentValueSetTransfer : IUnknown {
  static constexpr Guid iid{"FF94BCE9-8D59-4A63-9276-B2B7281DF13C"};
  virtual HRESULT ReadFromCollection(int32_t layerId,
                                     const ContingentValueBuffer::ContingentValueCollection* message) noexcept = 0;
  virtual HRESULT WriteToCollection(int32_t layerId,
                                    ContingentValueBuffer::ContingentValueCollection* message) noexcept = 0;
};

// The sets of several layers, by layer id.
struct IContingentValueCollection : IUnknown {
  static constexpr Guid iid{"14974AAC-8D78-4085-BA90-631D97C8101F"};
  virtual HRESULT ReadSet(int32_t layerId, IUnknown* target) noexcept = 0;   // IContingentValueSetTransfer
  virtual HRESULT WriteSet(int32_t layerId, IUnknown* source) noexcept = 0;  // IContingentValueSetTransfer
  virtual HRESULT Import(IUnknown* buffer) noexcept = 0;                     // IByteBufferStream
  // Returns a byte array. `format` is "pbf" for the binary message, "json", or "pjson" for JSON with line breaks.
  virtual HRESULT Export(BSTR format, VARIANT* result) noexcept = 0;
};

}  // namespace vorn
