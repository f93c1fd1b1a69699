// Records that hold the description of a dataset in memory. A record does not interpret its values: the components
// that fill and read it give them their meaning. These rules hold for all records:
// - Numbers start at -1, strings empty, flags at 0 and objects null, unless a comment says otherwise.
// - A setter keeps a copy of its object, or null if the object cannot be cloned. A getter returns the record's own
//   object. A null UID, property set or fields object clears the property and returns S_FALSE.
// - An index that is out of range gives DISP_E_BADINDEX.
// - IClone::Assign appends the source's lists to those that the record has. IClone::IsEqual returns E_NOTIMPL.
#pragma once

#include <vorn/collections.h>
#include <vorn/data_elements.h>
#include <vorn/geometry.h>
#include <vorn/query.h>
#include <vorn/schema.h>
#include <vorn/spatial_reference.h>

namespace vorn {

struct IWorkspace;

// An optional interface of a data element. A record that stores a clone of the element calls it with 0.
struct IAttachedElement : IUnknown {
  static constexpr Guid iid{"333F6846-CE73-4BF5-ADA4-81FF2880968B"};
  virtual HRESULT OnAttached(int32_t state) noexcept = 0;
};

// --- Object classes ------------------------------------------------------------------------------

struct IObjectClassRecord : IUnknown {
  static constexpr Guid iid{"E45B0692-488A-11D4-9B5D-0000F8780619"};
  virtual HRESULT get_Number(int32_t* number) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT get_Text2(BSTR* text) noexcept = 0;
  virtual HRESULT get_Text3(BSTR* text) noexcept = 0;
  virtual HRESULT get_UID1(IUID** uid) noexcept = 0;
  virtual HRESULT get_UID2(IUID** uid) noexcept = 0;
  virtual HRESULT get_Properties(IPropertySet** properties) noexcept = 0;
  virtual HRESULT GetPairB(int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT GetPairA(int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  // Returns a new query definition of the workspace, with the texts and the flag that TakeQueryDefinition stored.
  virtual HRESULT CreateQueryDefinition(IWorkspace* workspace, IQueryDefinition** definition) noexcept = 0;
  virtual HRESULT get_TextListACount(int32_t* count) noexcept = 0;
  virtual HRESULT get_TextListAItem(int32_t index, BSTR* text) noexcept = 0;
  virtual HRESULT get_TextListBCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_TextListBItem(int32_t index, BSTR* text) noexcept = 0;
  virtual HRESULT get_Guid(Guid* id) noexcept = 0;
  virtual HRESULT get_AttachedObject(IDataElement** element) noexcept = 0;
  virtual HRESULT get_NumberC(int32_t* number) noexcept = 0;    // starts at 1
  virtual HRESULT get_FlagA(VARIANT_BOOL* value) noexcept = 0;  // 0 while the number of pair A is -1
  virtual HRESULT get_NumberD(int32_t* number) noexcept = 0;    // starts at 1
};

struct IObjectClassRecordEdit : IUnknown {
  static constexpr Guid iid{"9131794C-CD07-4AFD-9097-47BB57132C69"};
  virtual HRESULT put_Number(int32_t number) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT put_Text2(BSTR text) noexcept = 0;
  virtual HRESULT put_Text3(BSTR text) noexcept = 0;
  virtual HRESULT put_UID1(IUID* uid) noexcept = 0;
  virtual HRESULT put_UID2(IUID* uid) noexcept = 0;
  virtual HRESULT put_Properties(IPropertySet* properties) noexcept = 0;
  virtual HRESULT SetPairB(int32_t number, BSTR text) noexcept = 0;
  virtual HRESULT SetPairA(int32_t number, BSTR text) noexcept = 0;
  virtual HRESULT put_Fields(IFields* fields) noexcept = 0;
  // Stores the texts and the flag of an IQueryDefinition2, but not the object. Returns S_FALSE for null.
  virtual HRESULT TakeQueryDefinition(IUnknown* definition) noexcept = 0;
  // Both ignore a null string.
  virtual HRESULT AppendToTextListA(BSTR text) noexcept = 0;
  virtual HRESULT AppendToTextListB(BSTR text) noexcept = 0;
  virtual HRESULT put_Guid(const Guid& id) noexcept = 0;
  virtual HRESULT put_AttachedObject(IDataElement* element) noexcept = 0;
  virtual HRESULT put_NumberC(int32_t number) noexcept = 0;
  virtual HRESULT put_FlagA(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_NumberD(int32_t number) noexcept = 0;
};

struct IObjectClassRecordForAttributeRules : IUnknown {
  static constexpr Guid iid{"3DE3900D-CCCF-4434-A693-C555E9DB1058"};
  virtual HRESULT get_AttributeRulesFlag(VARIANT_BOOL* value) noexcept = 0;
};
struct IObjectClassRecordEditForAttributeRules : IUnknown {
  static constexpr Guid iid{"6191E970-C8BB-4B48-96DF-B43305D338BC"};
  virtual HRESULT put_AttributeRulesFlag(VARIANT_BOOL value) noexcept = 0;
};

// --- Feature classes -----------------------------------------------------------------------------

struct IFeatureClassRecord : IObjectClassRecord {
  static constexpr Guid iid{"E45B0691-488A-11D4-9B5D-0000F8780619"};
  virtual HRESULT get_FeatureNumber1(int32_t* number) noexcept = 0;  // starts at 1
  virtual HRESULT get_FeatureNumber2(int32_t* number) noexcept = 0;  // starts at 0
  virtual HRESULT GetFeaturePair1(int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT GetFeaturePair2(int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT GetFeaturePair3(int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT get_FeatureNumber3(int32_t* number) noexcept = 0;
  virtual HRESULT get_FeatureNumber4(int32_t* number) noexcept = 0;
  virtual HRESULT get_FeatureNumberC(int32_t* number) noexcept = 0;  // the same value as get_NumberC
};

struct IFeatureClassRecordEdit : IObjectClassRecordEdit {
  static constexpr Guid iid{"3891C204-1E05-486D-989C-2AF8146D779A"};
  virtual HRESULT put_FeatureNumber1(int32_t number) noexcept = 0;
  virtual HRESULT put_FeatureNumber2(int32_t number) noexcept = 0;
  virtual HRESULT SetFeaturePair1(int32_t number, BSTR text) noexcept = 0;
  virtual HRESULT SetFeaturePair2(int32_t number, BSTR text) noexcept = 0;
  virtual HRESULT SetFeaturePair3(int32_t number, BSTR text) noexcept = 0;
  virtual HRESULT put_FeatureNumber3(int32_t number) noexcept = 0;
  virtual HRESULT put_FeatureNumber4(int32_t number) noexcept = 0;
  virtual HRESULT put_FeatureNumberC(int32_t number) noexcept = 0;
};

// --- Feature datasets ----------------------------------------------------------------------------

struct IFeatureDatasetRecord : IUnknown {
  static constexpr Guid iid{"E45B0693-488A-11D4-9B5D-0000F8780619"};
  virtual HRESULT get_Number(int32_t* number) noexcept = 0;
  // Returns S_FALSE, -1 and null if there is no linked object.
  virtual HRESULT GetLinked(int32_t* number, ISpatialReference** object) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT get_MemberListACount(int32_t* count) noexcept = 0;
  virtual HRESULT GetMemberListAItem(int32_t index, int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT get_MemberListBCount(int32_t* count) noexcept = 0;
  virtual HRESULT GetMemberListBItem(int32_t index, int32_t* number, BSTR* text) noexcept = 0;
  virtual HRESULT get_Guid(Guid* id) noexcept = 0;
  virtual HRESULT GetMemberListBItemWithGuid(int32_t index, int32_t* number, BSTR* text, Guid* id) noexcept = 0;
  virtual HRESULT get_AttachedObject(IDataElement** element) noexcept = 0;
  virtual HRESULT get_EntryCount(int32_t* count) noexcept = 0;
  // The values are in another order than in AppendEntry. No out pointer may be null.
  virtual HRESULT GetEntry(int32_t index, BSTR* name, double* x, double* y, int32_t* number1, Guid* id,
                           int32_t* number2, int32_t* number3, VARIANT_BOOL* flag, IPolygon** object,
                           BSTR* text) noexcept = 0;
};

// The methods that append a member return E_INVALIDARG for a negative number or a null string.
struct IFeatureDatasetRecordEdit : IUnknown {
  static constexpr Guid iid{"41BCE0A0-1918-4B85-977B-58368B560916"};
  virtual HRESULT put_Number(int32_t number) noexcept = 0;
  // The number is kept only together with an object. A null object clears both and returns S_FALSE.
  virtual HRESULT SetLinked(int32_t number, ISpatialReference* object) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT AppendToMemberListA(int32_t number, BSTR text) noexcept = 0;
  virtual HRESULT AppendToMemberListB(int32_t number, BSTR text) noexcept = 0;  // with a zero GUID
  virtual HRESULT put_Guid(const Guid& id) noexcept = 0;
  virtual HRESULT AppendToMemberListBWithGuid(int32_t number, BSTR text, const Guid& id) noexcept = 0;
  // Keeps the element itself, not a copy.
  virtual HRESULT putref_AttachedObject(IDataElement* element) noexcept = 0;
  virtual HRESULT AppendEntry(BSTR name, int32_t number1, const Guid& id, int32_t number2, double x, double y,
                              IPolygon* object, int32_t number3, VARIANT_BOOL flag, BSTR text) noexcept = 0;
};

// --- Extension datasets --------------------------------------------------------------------------

struct IExtensionDatasetRecord : IUnknown {
  static constexpr Guid iid{"AFE0A8AE-EB2E-4BAA-A540-6FAD78A39B82"};
  virtual HRESULT get_Number(int32_t* number) noexcept = 0;
  virtual HRESULT get_Text1(BSTR* text) noexcept = 0;
  virtual HRESULT get_NumberA(int32_t* number) noexcept = 0;
  virtual HRESULT get_TextA(BSTR* text) noexcept = 0;
  virtual HRESULT get_UID1(IUID** uid) noexcept = 0;
  virtual HRESULT get_Guid(Guid* id) noexcept = 0;
  virtual HRESULT get_AttachedObject(IDataElement** element) noexcept = 0;
};

struct IExtensionDatasetRecordEdit : IUnknown {
  static constexpr Guid iid{"F893BD51-9C89-443F-8103-1A19D56E033F"};
  virtual HRESULT put_Number(int32_t number) noexcept = 0;
  virtual HRESULT put_Text1(BSTR text) noexcept = 0;
  virtual HRESULT put_NumberA(int32_t number) noexcept = 0;
  virtual HRESULT put_TextA(BSTR text) noexcept = 0;
  virtual HRESULT put_UID1(IUID* uid) noexcept = 0;
  virtual HRESULT put_Guid(const Guid& id) noexcept = 0;
  virtual HRESULT put_AttachedObject(IDataElement* element) noexcept = 0;
};

}  // namespace vorn
