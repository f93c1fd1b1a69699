// The rows of a record set while they are in memory. To the rows it looks like a table or a feature class.
#pragma once

#include <optional>
#include <vector>

#include <vorn/record_sets.h>
#include <vorn/row_owner.h>
#include <vorn/spatial_reference.h>

#include "core/tables/feature_class_of_table.h"
#include "core/tables/read_only_table.h"
#include "core/tables/row_copy.h"
#include "core/tables/row_factory.h"
#include "records/memory_table/field_roles.h"
#include "records/memory_table/transformers.h"

namespace vorn {

class MemTable;

enum class RowId { New, Kept };

// The fields, and the part of ITable that describes them. The two entries are separate classes because ITable and
// IMemTableImpl each have a GetRow of their own.
class MemTableSchema : public EntryOf<MemTable, MemTableSchema, ITable,
                                      ReadOnlyTable<ReadOnlyResults{E_NOTIMPL, E_NOTIMPL}>::Body<MemTable>> {
 public:
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, roles_.oid != -1); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override;
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;

  HRESULT FindField(BSTR, int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Indexes(IIndexes**) noexcept override { return E_NOTIMPL; }
  HRESULT get_EXTCLSID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Extension(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT get_ExtensionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRow(int64_t, IRow**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT RowCount(IQueryFilter*, int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                 ISelectionSet**) noexcept override {
    return E_NOTIMPL;
  }

  // Keeps the collection, which may be null, and puts the shape's length and area fields at its end.
  void setFields(IFields* fields);
  const Ref<IFields>& fields() const noexcept { return fields_; }  // null before setFields
  const FieldRoles& roles() const noexcept { return roles_; }
  // Returns a row without values, which the table does not contain yet.
  Ref<IRow> newRow();
  // Returns another row object with the same values, which a client may change. If it is deleted, so is this row.
  Ref<IRow> copyOf(const Ref<IRow>& row);

 protected:
  vornGeometryType shapeType_ = vornGeometryNull;
  Ref<ISpatialReference> reference_;
  int32_t areaField_ = -1, lengthField_ = -1;

 private:
  void describeShapes(IFields& fields, int32_t shapeField);

  Ref<IFields> fields_;
  FieldRoles roles_;
  std::optional<RowFactory> factory_;
  SlotAccess slots_;
};

class MemTableRows : public EntryOf<MemTable, MemTableRows, IMemTableImpl> {
 public:
  HRESULT SetFields(IFields* fields) noexcept override;
  HRESULT Search(VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT get_RowCount(int64_t* count) noexcept override { return answer(count, rows_.size()); }
  HRESULT GetRow(int64_t index, IRow** row) noexcept override;
  HRESULT AddRow(IRowBuffer* buffer, int64_t* oid) noexcept override { return addCopy(buffer, RowId::New, oid); }
  HRESULT AddRowWithID(IRowBuffer* buffer) noexcept override { return addCopy(buffer, RowId::Kept, nullptr); }
  HRESULT Clear() noexcept override;

  const std::vector<Ref<IRow>>& rows() const noexcept { return rows_; }
  // The highest ObjectID that a row had, or 0. The row may have been deleted.
  int64_t lastId() const noexcept { return lastId_; }
  // They are applied to the rows that are added from now on.
  void setTransformers(Transformers transformers) noexcept { transformers_ = std::move(transformers); }
  // Adds a row that newRow returned. Returns its ObjectID, or -1 if it has none.
  int64_t append(Ref<IRow> row, RowId id);
  // The record set has moved the rows to this table, or replaced them if it is null. Clients may still hold some: these
  // are deleted from the other table from now on, or cannot be deleted.
  void setSuccessor(Ref<ITable> successor) noexcept {
    isReplaced_ = true;
    successor_ = std::move(successor);
  }

 protected:
  void deleteRows(ISet& rows);

 private:
  void deleteFromSuccessor(ISet& rows);
  MemTableSchema& schema() noexcept;
  HRESULT addCopy(IRowBuffer* buffer, RowId id, int64_t* oid) noexcept;

  std::vector<Ref<IRow>> rows_;
  int64_t lastId_ = 0;
  bool isReplaced_ = false;
  Ref<ITable> successor_;
  Transformers transformers_;
  std::optional<FieldPlan> copying_;  // copies a whole buffer; made on first use
};

class MemTable final
    : public Implements<MemTable, MemTableRows, MemTableSchema, When<FeatureClassOfTable>, When<IGeoDataset>,
                        When<IFeatureClassImpl>, Also<ITableWrite, ITableWrite2>, ITableWrite2> {
 public:
  static constexpr ClassInfo about{.name = u"MemTable"};
  MemTable() noexcept { aggregateInto(&counter_); }
  bool offers(const IUnknown*) const noexcept { return roles().shape != -1; }
  using MemTableSchema::GetRow;

  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, shapeType_); }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, kSimpleFeatureType); }
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
    return answer(reference, reference_);
  }
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override { return answer(index, roles().shape); }
  HRESULT get_AreaFieldIndex(int32_t* index) noexcept override { return answer(index, areaField_); }
  HRESULT get_LengthFieldIndex(int32_t* index) noexcept override { return answer(index, lengthField_); }
  HRESULT DeleteSet(ISet* rows) noexcept override;

  HRESULT get_ObjectClassID(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass**) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ShapeFieldName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_AreaField(IField**) noexcept override { return E_NOTIMPL; }
  HRESULT get_LengthField(IField**) noexcept override { return E_NOTIMPL; }
  HRESULT get_FeatureDataset(IFeatureDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeatureBuffer(IFeatureBuffer**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Extent(IEnvelope**) noexcept override { return E_NOTIMPL; }
  HRESULT OnShapeWritten(const WKSEnvelope*) noexcept override { return E_NOTIMPL; }
  HRESULT FindTransformation(ISpatialReference*, ISpatialReference*, int32_t*, IUnknown**, int32_t*) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT WriteSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT MoveSet(ISet*, IUnknown*) noexcept override { return E_NOTIMPL; }
  HRESULT RotateSet(ISet*, IUnknown*, double) noexcept override { return E_NOTIMPL; }
  HRESULT HandOverSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteAllRows() noexcept override { return E_NOTIMPL; }

 private:
  // The table owns its rows, and each row holds one reference to the table. All interfaces count their references
  // through this object, which breaks the cycle: it releases the rows once theirs are the only references left.
  // Hold the table through an interface, therefore, and never as a Ref<MemTable>.
  class Counter final : public IUnknown {
   public:
    explicit Counter(MemTable& table) noexcept : table_(table) {}
    HRESULT QueryInterface(const Guid& iid, void** out) noexcept override;
    uint32_t AddRef() noexcept override { return table_.AddRef(); }
    uint32_t Release() noexcept override;

   private:
    MemTable& table_;
  };
  Counter counter_{*this};
};

}  // namespace vorn
