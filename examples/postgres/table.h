// A table of the database, as the library sees it. schema.h describes its columns.
#pragma once

#include <set>
#include <span>
#include <vector>

#include <vorn/write_counts.h>

#include "filters.h"
#include "schema.h"
#include "unsupported.h"

namespace postgres {

class Table final : public Object<TableBase, DatasetBase, IGeoDataset, ITableWriteCounts, IClassRowWrite, ITableWrite> {
 public:
  Table(Ref<IWorkspace> workspace, std::shared_ptr<Connection> connection, const TableName& name);

  // --- For the cursors; these throw ---

  bool hasShapes() const { return shapeField_ >= 0; }
  // These two find the matching rows. Only makeRow tests whether their shapes are in the area.
  Rows readFirst(const Condition& condition, int most) const;
  std::vector<int64_t> find(const Condition& condition) const;
  // Reads rows in the order of their ObjectIDs in the list, without those that were deleted.
  Rows read(std::span<const int64_t> ids) const;
  int64_t idAt(const Rows& rows, int at) const;
  // Returns null if the shape lies outside the area.
  Ref<IRow> makeRow(const Rows& rows, int at, const Condition& condition);
  // Returns the stored values. Without `id`, the row gets the next ObjectID, and only this is returned.
  Rows insert(IRowBuffer& row, std::optional<int64_t> id, bool isBuffered);
  TableWriteCounts writeCounts();
  Connection& connection() const { return *connection_; }

  // --- IClass, IObjectClass, IFeatureClass and ITable ---

  using TableBase::Insert, TableBase::Search, TableBase::Update;

  // IFeatureClass inherits the methods of IClass and IObjectClass, which every table has.
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    const bool isClass = iid == IClass::iid || iid == IObjectClass::iid || (iid == IFeatureClass::iid && hasShapes());
    return isClass && out ? answer(reinterpret_cast<IFeatureClass**>(out), Ref<IFeatureClass>(this))
                          : Object::QueryInterface(iid, out);
  }
  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return fields_->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT get_Indexes(IIndexes** indexes) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, VARIANT_TRUE); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override { return answerText(name, u"objectid"); }
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT get_AliasName(BSTR* alias) noexcept override { return get_Name(alias); }
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, shapeType_); }
  HRESULT CreateRow(IRow** row) noexcept override;
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;
  HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept override;
  HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override;

  // --- IDataset ---

  HRESULT get_Name(BSTR* name) noexcept override { return answerText(name, utf16(name_)); }
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override {
    return answer(type, hasShapes() ? vornDTFeatureClass : vornDTTable);
  }
  HRESULT get_Category(BSTR* category) noexcept override { return answerText(category, u"PostgreSQL table"); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, workspace_); }
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, VARIANT_TRUE); }
  HRESULT Delete() noexcept override {
    return attempt([&] { connection_->run("DROP TABLE " + table_); });
  }

  // --- IGeoDataset: rows project their shapes to this reference ---

  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
    return answer(reference, reference_);
  }
  HRESULT get_Extent(IEnvelope** extent) noexcept override;

  // --- ITableWriteCounts: cursors read some rows ahead, and read them again if these counts have grown ---

  HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept override {
    return counts ? attempt([&] { *counts = writeCounts(); }) : E_POINTER;
  }

  // --- Called by rows that store or delete themselves ---

  HRESULT WriteRow(IRow* row) noexcept override;
  HRESULT WriteRowUnnoticed(IRow* row) noexcept override { return WriteRow(row); }
  HRESULT DeleteRow(IRow* row) noexcept override;
  HRESULT WriteSet(ISet* rows) noexcept override;
  HRESULT DeleteSet(ISet* rows) noexcept override;
  // The shapes of these rows have been moved or rotated already.
  HRESULT MoveSet(ISet* rows, IUnknown*) noexcept override { return WriteSet(rows); }
  HRESULT RotateSet(ISet* rows, IUnknown*, double) noexcept override { return WriteSet(rows); }
  HRESULT HandOverSet(ISet*) noexcept override { return error::NotSupported; }
  HRESULT Reserved6() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved7() noexcept override { return E_NOTIMPL; }
  HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept override {
    return Insert(buffered, cursor);
  }

 private:
  struct Field {
    std::string column;
    vornFieldType type;
    VARTYPE valueType;
    bool isGenerated;  // written by the server alone
  };
  struct Assignment {
    std::string column;
    Parameter value;
  };

  std::string columnList(bool hasObjects = true) const;  // with null in place of shapes and blobs if it is false
  Variant valueOf(const Field& field, const std::optional<std::string>& text) const;
  // Returns the index of each column in a row with these fields, or -1.
  std::vector<int32_t> locate(IFields& ofRow) const;
  // The values to write: all that are set, or only those that have changed since the row was read.
  std::vector<Assignment> assignments(IRowBuffer& row, bool onlyChanged) const;
  Rows update(IRow& row, int64_t id);
  void remove(int64_t id);
  // Throws the reason why a statement has not written this row.
  [[noreturn]] void failUnwritten(int64_t id) const;
  // Inserts or updates a row, and returns the stored values. Call onWritten after all rows of a set are written,
  // because a failure takes them all back.
  Rows write(IRow& row);
  void onWritten(IRow& row, const Rows& stored) noexcept;
  Ref<IRow> newRow(std::vector<Variant> values);
  Ref<ICursor> open(IQueryFilter* filter, bool canWrite);
  // Runs a statement for the rows that match the filter. `command` returns its beginning, such as "DELETE FROM trees",
  // and may add parameters.
  template <class Command>
  void changeSearched(IQueryFilter* filter, Command&& command);
  template <class Command>
  void changeWhere(Condition condition, Command&& command);

  const Ref<IWorkspace> workspace_;
  const std::shared_ptr<Connection> connection_;
  const std::string name_, table_;  // the latter with its schema and quotes, for statements
  // Where to select from. Booleans and enums are text there, because a clause may compare them with any string.
  std::string source_;
  std::vector<Field> columns_;  // one for each field
  Ref<IFields> fields_;
  vornGeometryType shapeType_ = vornGeometryNull;
  Ref<ISpatialReference> reference_;
  int32_t oidField_ = -1, shapeField_ = -1;
  TableWriteCounts counts_;    // as they were last reported
  std::set<int64_t> created_;  // the ObjectIDs of rows that CreateRow has made, and that are not stored yet
};

// Each opens a cursor. See cursors.cpp.
Ref<ICursor> openCursor(Ref<Table> table, Condition condition, bool canWrite);
Ref<ICursor> openCursor(Ref<Table> table, std::vector<int64_t> ids, Condition condition);
Ref<ICursor> openInsertCursor(Ref<Table> table, bool isBuffered);

}  // namespace postgres
