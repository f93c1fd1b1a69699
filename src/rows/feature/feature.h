// The one row object of the system. Tables fill it and hand it out as a row, an object or a feature;
// it reads and writes its values, remembers what they were, and finds its way back into its table.
//
//   feature.cpp            beginning and end, row pools        feature_store.cpp     storing and deleting
//   feature_setup.cpp      how a table fills it                feature_status.cpp    flags that others keep on it
//   feature_values.cpp     values by field index               feature_subtypes.cpp  subtypes, defaults, validation
//   feature_shape.cpp      the shape                           feature_related.cpp   moving with related features
//   feature_fitting.cpp    what a new shape has to fulfil      feature_compare.cpp   rows with equal values
//   feature_changes.cpp    what values were before
#pragma once

#include <map>
#include <string>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/rows.h>
#include <vorn/tables.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

enum class RowKind : uint32_t { Row = 0, Object = 1, Feature = 2 };

class Feature
    : public Implements<Feature, IRow64, When<IFeature>, When<IFeatureBuffer>, Also<IRowBuffer, IFeature>,
                        Also<IRow, IFeature>, IRowSetup, IRowEvents, IRowBufferImpl, IRowCompare,
                        Also<IObject, IFeature>, IRelatedObjectEvents, IRelatedObjectEventsExImpl, IRowImpl,
                        IRowChanges, IRowChangesImpl, IRowSubtypes, IRowEdit, IValidate, When<IFeatureBufferImpl>,
                        When<IFeatureChanges>, When<IFeatureChangesImpl>, When<IFeatureEvents>, When<IFeatureSetup>,
                        When<IFeatureProject>, IRowStatusImpl, IRestoredRowImpl, IRowReplicaTracking, IRowObjectPool,
                        IFeatureTileSupportNative, ITimeOffsetProject> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Feature,
                                   .name = u"Feature",
                                   .errorSource = u"\"vorn.Feature\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};
  Feature() noexcept : Feature(RowKind::Feature) {}
  ~Feature() override;

  bool offers(const IUnknown*) const noexcept { return kind_ == RowKind::Feature; }

  // IRowSetup, IFeatureSetup
  HRESULT Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept override;
  HRESULT ClearValues() noexcept override;
  HRESULT CopyValuesTo(IByteBufferStream* values) noexcept override;
  HRESULT get_IsDeleted(VARIANT_BOOL* deleted) noexcept override;
  HRESULT put_IsNew(VARIANT_BOOL isNew) noexcept override;
  HRESULT put_Recycled(VARIANT_BOOL recycled) noexcept override;
  HRESULT get_Recycled(VARIANT_BOOL* recycled) noexcept override;
  HRESULT ClearDeleted() noexcept override;
  HRESULT SetShapeFieldIndex(int32_t index) noexcept override;

  // IRowBuffer, IRow, IRow64, IObject, IRowBufferImpl
  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override;
  HRESULT put_Value(int32_t index, const VARIANT* value) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override;
  HRESULT get_OID(int64_t* oid) noexcept override;
  HRESULT get_OID64(int64_t* oid) noexcept override { return get_OID(oid); }
  HRESULT get_Table(ITable** table) noexcept override;
  HRESULT get_Class(IObjectClass** objectClass) noexcept override;
  HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept override;
  HRESULT PutOID(int64_t oid) noexcept override { return PutOID64(oid); }
  HRESULT PutOID64(int64_t oid) noexcept override;
  HRESULT PutDesignatedGuid(BSTR text) noexcept override;
  HRESULT PutGuidValue(int32_t index, BSTR text) noexcept override;

  // IFeature, IFeatureBuffer, IFeatureBufferImpl
  HRESULT get_ShapeCopy(IGeometry** shape) noexcept override;
  HRESULT get_Shape(IGeometry** shape) noexcept override;
  HRESULT putref_Shape(IGeometry* shape) noexcept override;
  HRESULT get_Extent(IEnvelope** extent) noexcept override;
  HRESULT get_FeatureType(int32_t* type) noexcept override;
  HRESULT SetShape(IGeometry* shape) noexcept override;
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override;
  // Brings a geometry into the class's spatial reference, in place.
  HRESULT PrepareGeometry(IGeometry* geometry) noexcept;
  HRESULT UpdateAreaAndLength(IGeometry* shape) noexcept;
  HRESULT Project(ISpatialReference* reference) noexcept override;

  // IRow, IRowImpl
  HRESULT Store() noexcept override;
  HRESULT Delete() noexcept override;
  HRESULT get_IsNew(VARIANT_BOOL* isNew) noexcept override;
  HRESULT OnStored() noexcept override;
  HRESULT StoreNew() noexcept override;
  HRESULT StoreExisting() noexcept override { return StoreRow(VARIANT_FALSE); }
  HRESULT StoreWithClassCallA(void* argument) noexcept override;
  HRESULT StoreWithClassCallB(void* argument) noexcept override;
  HRESULT StoreRow(VARIANT_BOOL skipChangeNotices) noexcept override;
  HRESULT WriteToTable() noexcept override;
  HRESULT DeleteRow() noexcept override;
  HRESULT DeleteFromTable() noexcept override;
  HRESULT MarkDeleted() noexcept override;
  HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept override;
  HRESULT EndSetEdit() noexcept override;
  HRESULT Reserved16() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved18() noexcept override { return E_NOTIMPL; }
  HRESULT AddPool(IObjectCache* pool) noexcept override;
  HRESULT RemovePool(IObjectCache* pool) noexcept override;

  // IRowEdit
  HRESULT DeleteRowSet(ISet* rows) noexcept override;
  HRESULT DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept override;
  // The rows of this row's table in a set, without deleted ones; `remove` takes them all out of it.
  HRESULT ExtractRowsOfClass(ISet* rows, ISet** ofClass, bool remove) noexcept;

  // IRowChanges, IRowChangesImpl, IFeatureChanges, IFeatureChangesImpl
  HRESULT get_ValueChanged(int32_t index, VARIANT_BOOL* changed) noexcept override;
  HRESULT get_OriginalValue(int32_t index, VARIANT* value) noexcept override;
  HRESULT put_ValueChanged(uint32_t index, VARIANT_BOOL changed) noexcept override;
  HRESULT put_AllChanged(VARIANT_BOOL changed) noexcept override;
  HRESULT get_ReadOriginalValue(int32_t index, VARIANT* value) noexcept override;
  HRESULT get_OriginalShape(IGeometry** shape) noexcept override;
  HRESULT get_HasShapeChanged(VARIANT_BOOL* changed) noexcept override;
  HRESULT get_ShapeBeforeChange(IGeometry** shape) noexcept override;
  HRESULT TrackShapeChange(VARIANT_BOOL on) noexcept override;
  HRESULT get_CachedExtent(WKSEnvelope* extent) noexcept override;
  HRESULT put_CachedExtent(WKSEnvelope* extent) noexcept override;
  HRESULT ShapeGeometryChanged(VARIANT_BOOL* changed) noexcept;

  // IRowCompare and its variants on IRowImpl
  HRESULT IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept override;
  HRESULT ValuesEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept override { return IsEqual(other, equal); }
  HRESULT ValuesEqualExcept(IRowBuffer* other, ILongArray* ignoredFields, int32_t unused, VARIANT_BOOL* same,
                            VARIANT_BOOL* equal) noexcept override;

  // IRowStatusImpl, IRowReplicaTracking, IRestoredRowImpl, the flags of IRowImpl, IFeatureTileSupportNative
  HRESULT put_FieldChangeState(int32_t index, uint32_t state) noexcept override;
  HRESULT get_FieldChangeState(int32_t index, uint32_t* state) noexcept override;
  HRESULT ResetFieldChangeStates() noexcept override;
  HRESULT get_AnyFieldChanged(VARIANT_BOOL* changed) noexcept override;
  HRESULT MarkUnchanged() noexcept override;
  HRESULT get_IsUnchanged(VARIANT_BOOL* unchanged) noexcept override;
  HRESULT ClearUnchanged() noexcept override;
  HRESULT put_IsRestored(VARIANT_BOOL restored) noexcept override;
  HRESULT get_IsRestored(VARIANT_BOOL* restored) noexcept override;
  HRESULT put_OwnerFlagA(VARIANT_BOOL value) noexcept override;
  HRESULT put_OwnerFlagB(VARIANT_BOOL value) noexcept override;
  HRESULT get_OwnerFlagA(VARIANT_BOOL* value) noexcept override;
  HRESULT get_OwnerFlagB(VARIANT_BOOL* value) noexcept override;
  HRESULT put_ValidationStatusFlag4(VARIANT_BOOL value) noexcept override { return writeValidationBit(4, value); }
  HRESULT get_ValidationStatusFlag4(VARIANT_BOOL* value) noexcept override { return readValidationBit(4, value); }
  HRESULT put_ValidationStatusFlag2(VARIANT_BOOL value) noexcept override { return writeValidationBit(2, value); }
  HRESULT get_ValidationStatusFlag2(VARIANT_BOOL* value) noexcept override { return readValidationBit(2, value); }
  HRESULT put_ValidationStatusFlag1(VARIANT_BOOL value) noexcept override { return writeValidationBit(1, value); }
  HRESULT get_ValidationStatusFlag1(VARIANT_BOOL* value) noexcept override { return readValidationBit(1, value); }
  WKSEnvelope* TileEnvelope() noexcept override { return &tileEnvelope_; }
  WKSEnvelope* SetTileEnvelope(const WKSEnvelope& envelope) noexcept override;
  HRESULT ProjectTimeOffsets(ITimeOffset* offset) noexcept override;

  // IRowSubtypes, IValidate
  HRESULT get_SubtypeCode(int32_t* code) noexcept override;
  HRESULT put_SubtypeCode(int32_t code) noexcept override;
  HRESULT InitDefaultValues() noexcept override;
  HRESULT Validate(IFields** invalidFields) noexcept override;
  HRESULT GetBrokenRules(IEnumRule** rules) noexcept override;
  HRESULT GetBrokenRulesForField(BSTR fieldName, IEnumRule** rules) noexcept override;
  HRESULT ValidateWithMessage(BSTR* message, VARIANT_BOOL* valid) noexcept override;

  // IRelatedObjectEvents, IRelatedObjectEventsExImpl
  HRESULT OnRelatedChanged(IRelationshipClass* relationshipClass, IObject* changed) noexcept override;
  HRESULT OnRelatedMoved(IRelationshipClass* relationshipClass, IObject* moved, IUnknown* vector) noexcept override;
  HRESULT OnRelatedSetMoved(IRelationshipClass* relationshipClass, ISet* toChange, ISet* moved,
                            IUnknown* vector) noexcept override;
  HRESULT OnRelatedRotated(IRelationshipClass* relationshipClass, IObject* rotated, IUnknown* origin,
                           double angle) noexcept override;
  HRESULT OnRelatedSetRotated(IRelationshipClass* relationshipClass, ISet* toChange, ISet* rotated, IUnknown* origin,
                              double angle) noexcept override;

  // IRowEvents, IFeatureEvents: for whoever aggregates the row
  HRESULT OnChanged() noexcept override { return S_OK; }
  HRESULT OnDelete() noexcept override { return S_OK; }
  HRESULT OnInitialize() noexcept override { return S_OK; }
  HRESULT OnNew() noexcept override { return S_OK; }
  HRESULT OnValidate() noexcept override { return S_OK; }
  HRESULT OnMerge() noexcept override { return S_OK; }
  HRESULT OnSplit() noexcept override { return S_OK; }
  HRESULT OnInitShape() noexcept override { return S_OK; }

 protected:
  explicit Feature(RowKind kind) noexcept : kind_(kind) {}

 private:
  using Values = std::map<int32_t, Variant>;  // by field index

  IRow* row() noexcept { return static_cast<IFeature*>(this); }
  int32_t fieldCount() const noexcept { return static_cast<int32_t>(places_.size()); }
  bool hasField(int32_t index) const noexcept { return index >= 0 && index < fieldCount(); }
  // Where the row keeps the value of a field; null when it doesn't carry the field.
  RowValueSlot* slotOf(int32_t index) const noexcept {
    if (!hasField(index)) return nullptr;
    const int32_t slot = places_[index].slot;
    return slot >= 0 && slot < slotCount_ ? slots_ + slot : nullptr;
  }
  template <class Action>
  void forEachSlot(Action&& action) const noexcept {
    for (int32_t index = 0; index < fieldCount(); ++index)
      if (RowValueSlot* slot = slotOf(index)) action(*slot);
  }
  IGeometry* shape() const noexcept {
    return shapeSlot_ && shapeSlot_->value.vt == VT_UNKNOWN ? static_cast<IGeometry*>(shapeSlot_->value.punkVal)
                                                            : nullptr;
  }
  int64_t oid() const noexcept;

  HRESULT placeValues() noexcept;
  HRESULT findOidField(int32_t index) noexcept;

  HRESULT fitValue(int32_t index, IField& field, vornFieldType type, const VARIANT& value,
                   Variant& fitted) const noexcept;
  // Writes a slot and keeps what was there; `value` may be anything afterwards.
  HRESULT replaceValue(int32_t index, RowValueSlot& slot, Variant&& value) noexcept;
  void mergeOriginalValues() noexcept;
  HRESULT changeState(int32_t index, uint32_t*& state) const noexcept;

  HRESULT checkShapeForField(IGeometry* geometry) noexcept;
  HRESULT prepareShapeMeasures(IGeometry* geometry) noexcept;
  HRESULT shapeFieldHas(HRESULT (IGeometryDef::*property)(VARIANT_BOOL*) noexcept, bool& has) noexcept;
  HRESULT keepExtent(IGeometry* shape) noexcept;
  void watchShape(IGeometry* shape) noexcept;

  template <class Notices>
  HRESULT store(Notices&& notices) noexcept;
  template <class Call>
  HRESULT storeWithClassCall(Call&& call) noexcept;

  HRESULT readValidationStatus(int32_t& field, int64_t& status) noexcept;
  HRESULT readValidationBit(int16_t bit, VARIANT_BOOL* value) noexcept;
  HRESULT writeValidationBit(int16_t bit, VARIANT_BOOL value) noexcept;
  template <class Check>
  HRESULT askValidator(Check&& check) noexcept;

  bool isPartBy(IRelationshipClass* relationshipClass) noexcept;
  template <class Edit>
  HRESULT follow(IRelationshipClass* relationshipClass, ISet* rows, Edit&& edit) noexcept;

  // Which row of which class it is, for messages.
  std::u16string rowText() const noexcept;

  const RowKind kind_;
  bool recycled_ = false;
  bool deleted_ = false;
  bool isNew_ = false;
  bool restored_ = false;
  bool unchanged_ = false;
  VARIANT_BOOL ownerFlagA_ = VARIANT_FALSE;
  VARIANT_BOOL ownerFlagB_ = VARIANT_FALSE;

  // Where a field's value is, as the collection said at set-up: it may change under living rows.
  struct Place {
    int32_t slot;  // -1: the row doesn't carry the field
    VARTYPE valueType;
  };

  Ref<ITable> owner_;
  Ref<IFields> fields_;
  const IFieldsInfo* fieldsInfo_ = nullptr;  // of fields_
  std::vector<Place> places_;                // by field
  int32_t slotCount_ = 0;
  RowValueSlot* slots_ = nullptr;  // freed with the row

  int32_t oidField_ = -1;
  int32_t shapeField_ = -1;
  RowValueSlot* oidSlot_ = nullptr;
  RowValueSlot* shapeSlot_ = nullptr;
  const IGeometry* watchedShape_ = nullptr;  // the one that callers have, only to be recognized

  Values editOriginals_;  // before the first change since the row was read or stored
  Values readOriginals_;  // as the row was read
  WKSEnvelope extent_;    // of the shape as the row was read, in the table's spatial reference
  WKSEnvelope tileEnvelope_;
  std::vector<IObjectCache*> pools_;  // not counted
};

}  // namespace vorn
