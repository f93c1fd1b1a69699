// A table that keeps its records in memory and does what a test tells it: it fails, it has subtypes,
// it writes down in which order its rows call it.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <string>
#include <vector>

#include "interfaces/collections.h"
#include "interfaces/errors.h"
#include "interfaces/streams.h"
#include "interfaces/tables.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Stands in for a stored table behind the rows under test. CreateRow() and GetRow() copy a record
// into a new row object through hand() and fill(); WriteRow() copies values back into `records`,
// which tests can also read and change directly. Until its first write, the id of a new row is
// kept in `created_`, which is how WriteRow() tells an insert from an update. The public fields
// steer the answers, and note() logs the calls or makes one of them fail.
class TableDouble final : public Implements<TableDouble, Also<IClass, ITable>, ITable, IClassRowWrite, ITableWrite,
                                            When<IClassRowNotify>, IDataset, IClassSubtypes, IDatasetEdit> {
 public:
  static constexpr ClassInfo about{.name = u"TableDouble"};
  using Record = std::vector<Variant>;

  // The first field is the object id.
  TableDouble(const Guid& rowClass, Ref<IFields> fields) : rowClass_(rowClass), fields_(std::move(fields)) {}

  // Keyed by object id. A row from CreateRow() appears here after its first successful write, not
  // before.
  std::map<int64_t, Record> records;
  // A failure code here is returned by WriteRow() and DeleteSet() before they change anything.
  // DeleteRow() does not look at it.
  HRESULT answerToWrites = S_OK;
  // One of "open", "creating", "storing", "write" or "close"; that call then answers E_ABORT. This
  // works for "write" even when `hearsNotices` is off.
  std::string failing;             // the call of `calls` that fails
  std::vector<std::string> calls;  // by rows that are stored, when `hearsNotices`
  // These are set by the test alone: OpenBracket() and CloseBracket() do not change
  // `bracketIsOpen`.
  bool hearsNotices = false, bracketIsOpen = false, isEdited = false;
  int32_t subtypeField = -1;
  std::map<int32_t, Variant> subtypes;  // the default value of the last field by code

  // Goes with When<IClassRowNotify> in the list of bases: the interface is on offer while
  // `hearsNotices` is set, so one class can play a table with or without notices.
  bool offers(const IClassRowNotify*) const noexcept { return hearsNotices; }

  // --- Rows
  HRESULT CreateRow(IRow** row) noexcept override {
    // The id is used up even if the row is never stored: the first row gets 1, the next 2,
    // whatever becomes of the first.
    const int64_t oid = nextOid_++;
    created_.insert(oid);
    Record empty(fieldCount(), Variant::null());
    // The other fields stay null. The id is held as a 32-bit value, which is ample for ids counted
    // up from 1.
    empty[0] = static_cast<int32_t>(oid);
    return hand(empty, row, true);
  }
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override {
    return records.contains(oid) ? hand(records[oid], row, false) : error::RowNotFound;
  }
  // Fills a row as a cursor does; the slots become the row's.
  HRESULT fill(IRowSetup* row, const Record& record) {
    // The slots come from the COM task allocator because they are handed over, and whoever ends up
    // with them has to free them by the matching call.
    auto* slots = static_cast<RowValueSlot*>(CoTaskMemAlloc(record.size() * sizeof(RowValueSlot)));
    // Each value is copied first and the copy is detached into its slot, so its content is not
    // freed here and the record keeps its own value.
    for (size_t i = 0; i < record.size(); ++i) slots[i] = {Variant(record[i]).detach(), 0, 0};
    const auto buffer = create<IByteBufferStream>(CLSID_MemoryStream);
    check(buffer->PutBuffer(slots, static_cast<uint32_t>(record.size() * sizeof(RowValueSlot)), false));
    // Passing this table lets the row call back, for instance to WriteRow() when it is stored.
    return row->Setup(this, 0, buffer.get(), fields_.get());
  }

  HRESULT WriteRow(IRow* row) noexcept override {
    // The call is noted before `answerToWrites` is looked at, so a write that is made to fail
    // still shows up in `calls`.
    RETURN_IF_FAILED(note("write"));
    if (failed(answerToWrites)) return answerToWrites;
    int64_t oid = 0;
    RETURN_IF_FAILED(row->get_OID(&oid));
    // Erasing answers whether the id was waiting for its first write. The failures above return
    // earlier, so after one of them a second attempt still counts as an insert.
    const bool isNew = created_.erase(oid) != 0;
    // An id that is neither new nor in `records` belongs to a row that was deleted in the
    // meantime, for example by DeleteRow() while a test still held the row.
    if (!isNew && !records.contains(oid)) return error::RowNotFound;
    // For a new row this creates the entry; the resize then makes room for one value per field, so
    // that record[i] is valid in the loop.
    Record& record = records[oid];
    record.resize(fieldCount());
    const auto status = query<IRowStatusImpl>(row);
    for (int32_t i = 0; i < fieldCount(); ++i) {
      uint32_t written = 0;
      RETURN_IF_FAILED(status->get_FieldChangeState(i, &written));
      // A new row is copied whole. For a stored one just the changed fields are copied: if only
      // field 2 was changed, the others keep what `records` holds, even if a test altered it after
      // the row was read.
      if (isNew || written) RETURN_IF_FAILED(row->get_Value(i, record[i].out()));
    }
    // Comes last, so that the marks survive if copying a value fails.
    return status->ResetFieldChangeStates();
  }
  HRESULT DeleteRow(IRow* row) noexcept override {
    int64_t oid = 0;
    RETURN_IF_FAILED(row->get_OID(&oid));
    return records.erase(oid) ? S_OK : error::RowNotFound;
  }
  HRESULT DeleteSet(ISet* rows) noexcept override {
    if (failed(answerToWrites)) return answerToWrites;
    // Stops at the first row that cannot be deleted; rows deleted before it stay deleted.
    for (Ref<IUnknown> row; rows->Next(row.out()) == S_OK;) RETURN_IF_FAILED(DeleteRow(query<IRow>(row).get()));
    return S_OK;
  }

  // With a bracket already open the answer is S_FALSE and nothing is noted, so "open" is missing
  // from `calls`.
  HRESULT OpenBracket(IRow*) noexcept override { return bracketIsOpen ? S_FALSE : note("open"); }
  HRESULT OnCreating(IRow*) noexcept override { return note("creating"); }
  HRESULT OnStoring(IRow*) noexcept override { return note("storing"); }
  HRESULT CloseBracket(IRow*) noexcept override { return note("close"); }
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, isEdited); }

  // --- Subtypes
  HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept override { return answer(index, subtypeField); }
  HRESULT get_SubtypeName(int32_t code, BSTR* name) noexcept override {
    // The name is the same for each known code; an unknown one gets S_FALSE and no name.
    return subtypes.contains(code) ? answer(name, u"a subtype") : S_FALSE;
  }
  HRESULT get_DefaultValue(int32_t code, BSTR name, VARIANT* value) noexcept override {
    int32_t index = -1;
    RETURN_IF_FAILED(fields_->FindField(name, &index));
    // Just the last field can have a default: in a table of three fields that is index 2. Checking
    // contains() first also keeps subtypes[code] from adding an entry for an unknown code.
    return index == fieldCount() - 1 && subtypes.contains(code) ? answer(value, subtypes[code]) : S_FALSE;
  }

  // --- The rest of a table
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, u"city.streets"); }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return fields_->FindField(name, index); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, true); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override { return answer(name, u"OBJECTID"); }

  // The methods from here to DeleteSubtype() are there because the interfaces demand them. They
  // leave their outputs untouched, and E_NOTIMPL in a test shows that a row has come to call one
  // of them.
  HRESULT get_Indexes(IIndexes**) noexcept override { return E_NOTIMPL; }
  HRESULT AddField(IField*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteField(IField*) noexcept override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteIndex(IIndex*) noexcept override { return E_NOTIMPL; }
  HRESULT get_CLSID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT get_EXTCLSID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Extension(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT get_ExtensionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateRowBuffer(IRowBuffer**) noexcept override { return E_NOTIMPL; }
  HRESULT UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteSearchedRows(IQueryFilter*) noexcept override { return E_NOTIMPL; }
  HRESULT RowCount(IQueryFilter*, int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Insert(VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Select(IQueryFilter*, int32_t, int32_t, IWorkspace*, ISelectionSet**) noexcept override { return E_NOTIMPL; }
  HRESULT WriteRowUnnoticed(IRow*) noexcept override { return E_NOTIMPL; }
  HRESULT Reserved6() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved7() noexcept override { return E_NOTIMPL; }
  HRESULT CreateInsertCursor(VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT WriteSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT MoveSet(ISet*, IUnknown*) noexcept override { return E_NOTIMPL; }
  HRESULT RotateSet(ISet*, IUnknown*, double) noexcept override { return E_NOTIMPL; }
  HRESULT HandOverSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT get_FullName(IName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_BrowseName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_BrowseName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornDatasetType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Subsets(IEnumDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Workspace(IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT get_PropertySet(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT CanCopy(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Copy(BSTR, IWorkspace*, IDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CanDelete(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }
  HRESULT CanRename(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Rename(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_HasSubtype(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_DefaultSubtypeCode(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT put_DefaultSubtypeCode(int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT put_DefaultValue(int32_t, BSTR, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Domain(int32_t, BSTR, IDomain**) noexcept override { return E_NOTIMPL; }
  HRESULT putref_Domain(int32_t, BSTR, IDomain*) noexcept override { return E_NOTIMPL; }
  HRESULT get_SubtypeFieldName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_SubtypeFieldName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Subtypes(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT AddSubtype(int32_t, BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteSubtype(int32_t) noexcept override { return E_NOTIMPL; }

 private:
  int32_t fieldCount() const {
    int32_t count = 0;
    check(fields_->get_FieldCount(&count));
    return count;
  }
  // `row` is written in the last step, so a caller gets no half-prepared row when the setup or the
  // flag fails. The class of the row is the one given to the constructor, which lets the same
  // table serve different row classes.
  HRESULT hand(const Record& record, IRow** row, bool isNew) {
    const auto setup = create<IRowSetup>(rowClass_);
    RETURN_IF_FAILED(fill(setup.get(), record));
    RETURN_IF_FAILED(setup->put_IsNew(flag(isNew)));
    return answer(row, query<IRow>(setup));
  }
  HRESULT note(const char* call) {
    // Logged before the failure is decided: with `failing` set to "storing", the log still ends
    // with or contains "storing", and the row sees E_ABORT.
    if (hearsNotices) calls.push_back(call);
    return failing == call ? E_ABORT : S_OK;
  }

  const Guid rowClass_;
  const Ref<IFields> fields_;
  int64_t nextOid_ = 1;
  std::set<int64_t> created_;  // and not stored yet
};

}  // namespace vorn
