// The name of a table or view that the system tables of its workspace do not describe. The name itself can carry the
// shape type and the spatial reference.
#include <vorn/class_ids.h>
#include <vorn/serialize.h>
#include <vorn/undescribed_tables.h>
#include <vorn/workspace.h>

#include "core/workspace/workspaces.h"
#include "names/datasets/name_services.h"

namespace vorn {
namespace db_table {

// IDBTableNameImpl and IFeatureClassName have setters with equal signatures but different behavior, so each
// interface needs its own entry.
struct Setters {
  using Interface = IDBTableNameImpl;
  // The setters sit in this face, and each casts to Self to reach the class that derives from it.
  // A put through IDBTableNameImpl therefore changes the name, while the same call through
  // IFeatureClassName is refused.
  template <class Self>
  struct Body : Face<Self, IDBTableNameImpl> {
    HRESULT put_ShapeFieldName(BSTR name) noexcept override { return static_cast<Self&>(*this).setShapeField(name); }
    HRESULT put_ShapeType(vornGeometryType type) noexcept override {
      static_cast<Self&>(*this).setShapeType(type);
      return S_OK;
    }
  };
};

// Refuses all four setters of IFeatureClassName. The getters are left to the class itself, so a
// caller can read the feature class details here but can change them only through
// IDBTableNameImpl.
struct ReadOnlyFeatureClassName {
  using Interface = IFeatureClassName;
  template <class Self>
  struct Body : Face<Self, IFeatureClassName> {
    HRESULT put_ShapeType(vornGeometryType) noexcept override { return error::NotSupported; }
    HRESULT put_FeatureDatasetName(IDatasetName*) noexcept override { return error::NotSupported; }
    HRESULT put_FeatureType(int32_t) noexcept override { return error::NotSupported; }
    HRESULT put_ShapeFieldName(BSTR) noexcept override { return error::NotSupported; }
  };
};

}  // namespace db_table

// Holds what the system tables would otherwise tell: the shape field, the shape type and the
// spatial reference, set by a caller or read by Load. The flow runs both ways. Opening offers the
// held type and reference to a table that lacks its own, and get_ShapeType takes the type from the
// table if the name has none. Whether the name stands for a table or a feature class is decided by
// isFeatureClass_, which setShapeField and Load set.
class DBTableName final
    : public Implements<DBTableName, db_table::Setters, ITableName, NamePrivileges, IPersistStream,
                        IDocumentVersionSupport, When<db_table::ReadOnlyFeatureClassName>, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DBTableName,
                                   .name = u"DBTableName",
                                   .errorSource = u"\"vorn.DBTableName\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};
  static constexpr NameServices services{.withoutPrivileges = error::NotSupported};
  DBTableName() noexcept : Implements(NameTraits{.type = vornDTTable, .hasParentNames = true}) {}
  // The answer can change during the life of the object: it is false for a new name and becomes
  // true once a shape field is set or loaded.
  bool offers(const IFeatureClassName*) const noexcept { return isFeatureClass_; }

  // The flag is raised only after the text has been kept, so a failure leaves the name a table.
  // From then on get_Type reports a feature class.
  HRESULT setShapeField(BSTR name) noexcept {
    RETURN_IF_FAILED(keep(shapeFieldName_, name));
    return store(isFeatureClass_, true);
  }
  // Every value counts as known, even vornGeometryAny, so get_ShapeType then answers without
  // opening the table.
  void setShapeType(vornGeometryType type) noexcept {
    shapeType_ = type;
    isShapeTypeKnown_ = true;
  }

  HRESULT put_TableName(BSTR name) noexcept override { return keep(name_, name); }
  // Keeps a clone, so later changes to the caller's object do not reach this name. An object
  // without IClone is refused with E_FAIL. The member is assigned last, so a failed clone leaves
  // the earlier reference in place.
  HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept override {
    const auto original = query<IClone>(reference);
    if (!original) return E_FAIL;
    return guard([&] { reference_ = query<ISpatialReference>(ask(*original, &IClone::Clone)); });
  }
  HRESULT put_ExtraFlag(VARIANT_BOOL value) noexcept override { return store(extraFlag_, value); }
  HRESULT get_ExtraFlag(VARIANT_BOOL* value) noexcept override { return answer(value, extraFlag_); }

  HRESULT put_Name(BSTR) noexcept override { return error::NotSupported; }
  HRESULT get_Type(vornDatasetType* type) noexcept override {
    return answer(type, isFeatureClass_ ? vornDTFeatureClass : vornDTTable);
  }

  // The first call without a known type opens the table, which can be slow or fail. The result
  // goes through setShapeType, so later calls answer from the member. A table that is no feature
  // class gives E_FAIL.
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override {
    return produce(type, [&] {
      if (!isShapeTypeKnown_)
        setShapeType(ask(*queryOrThrow<IFeatureClass>(open(), E_FAIL), &IFeatureClass::get_ShapeType));
      return shapeType_;
    });
  }
  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return clearOut(name); }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, kSimpleFeatureType); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, shapeFieldName_); }

  // The stream has no version number, so it cannot be a StreamForm.
  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, about.clsid); }
  // For IPersistStream, S_OK means that there are unsaved changes. No changes are tracked here, so
  // a caller that asks first will save each time.
  HRESULT IsDirty() noexcept override { return S_OK; }
  // Reads the fields in exactly the order in which Save writes them. With no version number to
  // tell layouts apart, a field that is added, removed or moved makes existing streams unreadable.
  // The members are filled one by one, so a failure halfway leaves the earlier ones already
  // replaced.
  HRESULT Load(IStream* stream) noexcept override {
    if (!stream) return E_POINTER;
    for (auto* text : {&name_, &nameString_, &category_}) RETURN_IF_FAILED(read(stream, *text));
    RETURN_IF_FAILED(read(stream, workspaceName_));
    RETURN_IF_FAILED(read(stream, shapeFieldName_));
    // A read fault at this field is reported as E_FAIL. Other failures are passed on unchanged.
    if (const HRESULT result = read(stream, shapeType_); failed(result))
      return result == STG_E_READFAULT ? E_FAIL : result;
    RETURN_IF_FAILED(read(stream, reference_));
    // In the stream, vornGeometryAny stands for a type that was never set. It does not raise the
    // flag, so a new object that loads it will ask the table in get_ShapeType.
    if (shapeType_ != vornGeometryAny) isShapeTypeKnown_ = true;
    // The flag is not in the stream. It follows from the shape field: a name saved without one
    // comes back as a table.
    isFeatureClass_ = !shapeFieldName_.empty();
    return S_OK;
  }
  // The second argument, which asks to clear the dirty state, is ignored because no such state is
  // kept.
  HRESULT Save(IStream* stream, int32_t) noexcept override {
    if (!stream) return E_POINTER;
    for (const auto* text : {&name_, &nameString_, &category_}) RETURN_IF_FAILED(write(stream, *text));
    RETURN_IF_FAILED(write(stream, workspaceName_, true));
    RETURN_IF_FAILED(write(stream, shapeFieldName_));
    RETURN_IF_FAILED(write(stream, shapeType_));
    return write(stream, reference_);
  }
  HRESULT GetSizeMax(uint64_t* size) noexcept override {
    return produce(size, [&] { return savedSize(controlling()); });
  }

  HRESULT IsSupportedAtVersion(int32_t version, VARIANT_BOOL* supported) noexcept override {
    return answer(supported, version >= 5);
  }
  // Older documents have no substitute for this name. The out value is left as it is.
  HRESULT ConvertToSupportedObject(int32_t, IUnknown** object) noexcept override { return object ? S_OK : E_POINTER; }

 private:
  Ref<IUnknown> open() override {
    // The workspace is a temporary that lives until the end of this statement, so it is still held
    // while the table is being opened.
    const auto table = openTableIn(openWorkspace().get(), BString(name_));
    // A plain table has no IFeatureClass and is returned as it is.
    if (const auto featureClass = query<IFeatureClass>(table)) {
      supplyShapeType(*featureClass);
      supplySpatialReference(*featureClass);
    }
    return table;
  }

  // The table is usable without these two, so it is opened even if it refuses them.
  void supplyShapeType(IFeatureClass& table) const noexcept {
    vornGeometryType own = vornGeometryNull;
    // Only a table that reports vornGeometryAny is altered. One with a definite type keeps it,
    // even if this name holds another.
    if (failed(table.get_ShapeType(&own)) || own != vornGeometryAny) return;
    // These two values say nothing definite, so there is nothing to pass on.
    if (shapeType_ == vornGeometryAny || shapeType_ == vornGeometryNull) return;
    if (const auto edit = query<IShapeTypeEdit>(&table)) static_cast<void>(edit->AlterShapeType(shapeType_));
  }
  void supplySpatialReference(IFeatureClass& table) const noexcept {
    // A reference that is present but is an unknown coordinate system counts as missing, both for
    // this name and for the table.
    const auto isKnown = [](const Ref<ISpatialReference>& reference) {
      return reference && !query<IUnknownCoordinateSystem>(reference);
    };
    const auto dataset = query<IGeoDataset>(&table);
    const auto edit = query<IGeoDatasetSchemaEdit>(&table);
    if (!dataset || !edit || !isKnown(reference_)) return;
    Ref<ISpatialReference> own;
    // The result can be ignored: if the call fails and leaves the reference null, the table counts
    // as having none.
    static_cast<void>(dataset->get_SpatialReference(own.out()));
    VARIANT_BOOL canAlter = VARIANT_FALSE;
    // The table's own known reference wins. Permission is asked only if that reference is missing,
    // and canAlter starts as false, so the table must grant it explicitly.
    if (!isKnown(own) && succeeded(edit->get_CanAlterSpatialReference(&canAlter)) && canAlter == VARIANT_TRUE)
      static_cast<void>(edit->AlterSpatialReference(reference_.get()));
  }

  std::u16string shapeFieldName_;
  vornGeometryType shapeType_ = vornGeometryAny;
  Ref<ISpatialReference> reference_;
  bool isFeatureClass_ = false;
  bool isShapeTypeKnown_ = false;
  // Not part of the stream, so Load leaves it unchanged.
  VARIANT_BOOL extraFlag_ = VARIANT_TRUE;
};

}  // namespace vorn
