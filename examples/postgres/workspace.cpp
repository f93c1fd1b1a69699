/*
 * Offers a PostgreSQL database as a workspace, from the registration of its factory to the editing
 * of its tables. The registered ClassFactory makes a WorkspaceFactory, whose Open reads the
 * settings and builds a Workspace with one Connection. The workspace shares that connection with
 * each table it opens or creates, so their statements and its own run in the same transaction.
 * Plain transactions and edit sessions both use this one transaction and therefore exclude each
 * other. Code that can throw runs inside attempt, which turns a Failure into an HRESULT.
 */
#include "workspace.h"

#include <vorn/names.h>

#include "syntax.h"
#include "table.h"

namespace postgres {
namespace {

// Declared early because Workspace and WorkspaceFactory need each other: the workspace hands out a
// factory, and the factory's Open constructs a workspace.
Ref<IWorkspaceFactory> newFactory();

// Edit sessions are transactions, and each of their operations begins with a savepoint, to which an undo returns.
class Workspace final
    : public Object<IWorkspace, WorkspaceOpenBase, DatasetBase, Syntax, ITransactions, IWorkspaceEdit> {
 public:
  Workspace(Ref<IPropertySet> properties, const std::string& settings)
      : properties_(std::move(properties)), connection_(std::make_shared<Connection>(settings)) {}

  // IWorkspace
  HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept override {
    return answer(properties, properties_);
  }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept override {
    return attempt([&] { check(answer(factory, newFactory())); });
  }
  HRESULT get_Datasets(vornDatasetType, IEnumDataset**) noexcept override { return error::NotSupported; }
  HRESULT get_DatasetNames(vornDatasetType, IEnumDatasetName**) noexcept override { return error::NotSupported; }
  HRESULT get_PathName(BSTR* path) noexcept override { return answerText(path, u""); }
  HRESULT get_Type(vornWorkspaceType* type) noexcept override { return answer(type, vornRemoteDatabaseWorkspace); }
  HRESULT get_IsBooleanOption(VARIANT_BOOL* option) noexcept override { return answer(option, VARIANT_TRUE); }
  // The statement runs on the shared connection, so during an edit session it belongs to the
  // session's transaction and is discarded with it.
  HRESULT ExecuteSQL(BSTR statement) noexcept override {
    return attempt([&] { connection_->runAny(utf8(view(statement))); });
  }

  // IWorkspaceOpen
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override {
    return attempt([&] { check(answer(table, open(name))); });
  }
  HRESULT OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept override {
    return attempt([&] {
      // The table is opened first and then asked for IFeatureClass. A missing table has thrown
      // TableNotFound by then, so null here means a table that exists but has no shapes.
      const auto opened = query<IFeatureClass>(open(name));
      if (!opened) throw Failure{error::DatasetNotFound, "The table has no shapes."};
      check(answer(featureClass, opened));
    });
  }
  // Name and fields alone define the table, and the unnamed arguments are ignored.
  // CreateFeatureClass differs in passing true for needsShapes.
  HRESULT CreateTable(BSTR name, IFields* fields, IUID*, IUID*, BSTR, ITable** table) noexcept override {
    return attempt([&] { check(answer(table, create(name, *fields, false))); });
  }
  HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID*, IUID*, int32_t, BSTR, BSTR,
                             IFeatureClass** featureClass) noexcept override {
    return attempt([&] { check(answer(featureClass, query<IFeatureClass>(create(name, *fields, true)))); });
  }

  // IDataset
  HRESULT get_Name(BSTR* name) noexcept override { return answerText(name, u"PostgreSQL"); }
  HRESULT get_FullName(IName** name) noexcept override {
    return attempt([&] {
      const auto made = make<IWorkspaceNameImpl>(CLSID_WorkspaceName);
      check(made->Init(nullptr, properties_.get(), newFactory().get()));
      check(answer(name, query<IName>(made)));
    });
  }
  // Overloads the get_Type of IWorkspace above. The type of the pointer decides which one is
  // called.
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTContainer); }
  HRESULT get_Category(BSTR* category) noexcept override { return answerText(category, u"PostgreSQL database"); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, Ref<IWorkspace>(this)); }

  // ITransactions
  HRESULT get_InTransaction(VARIANT_BOOL* in) noexcept override {
    return attempt([&] { check(answer(in, flag(connection_->isInTransaction()))); });
  }
  HRESULT StartTransaction() noexcept override {
    // Kept outside the lambda because attempt reports only success or failure. A second
    // StartTransaction, or one during an edit session, begins nothing and returns S_FALSE.
    bool isOpen = false;
    const HRESULT result = attempt([&] {
      isOpen = connection_->isInTransaction();
      if (!isOpen) connection_->begin();
    });
    return isOpen ? S_FALSE : result;
  }
  HRESULT CommitTransaction() noexcept override {
    return attempt([&] { requireTransaction(), connection_->commit(); });
  }
  HRESULT AbortTransaction() noexcept override {
    return attempt([&] { requireTransaction(), connection_->rollBack(); });
  }

  // IWorkspaceEdit
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, flag(isEditing_)); }
  HRESULT StartEditing() noexcept override {
    return attempt([&] {
      // A session must own its whole transaction, since StopEditing commits or rolls back
      // everything in it.
      if (connection_->isInTransaction()) throw Failure{E_UNEXPECTED, "A transaction is open."};
      connection_->begin();
      // Set only after begin has succeeded, so a failed start leaves no session. The count
      // restarts because the savepoints of an earlier session ended with its transaction.
      isEditing_ = true, operations_ = 0;
    });
  }
  HRESULT StopEditing(VARIANT_BOOL save) noexcept override {
    // Saving is refused while an operation is open. Discarding is allowed then, because the
    // rollback covers the unfinished operation too.
    if (!isEditing_ || (isInOperation_ && save)) return E_UNEXPECTED;
    isEditing_ = isInOperation_ = false;  // also if the commit fails, which loses the edits
    return attempt([&] { save ? connection_->commit() : connection_->rollBack(); });
  }
  HRESULT StartEditOperation() noexcept override {
    if (!isEditing_ || isInOperation_) return E_UNEXPECTED;
    return attempt([&] {
      connection_->execute("SAVEPOINT operation");
      isInOperation_ = true;
    });
  }
  HRESULT StopEditOperation() noexcept override {
    if (!isInOperation_) return E_UNEXPECTED;
    // The savepoint stays on the server for a later undo, and operations_ counts those kept. After
    // two finished operations it is 2: two undos bring it to 0, and a third returns S_FALSE.
    ++operations_;
    isInOperation_ = false;
    return S_OK;
  }
  HRESULT AbortEditOperation() noexcept override {
    if (!isInOperation_) return E_UNEXPECTED;
    // operations_ stays as it is, because an operation is counted only when it is stopped.
    isInOperation_ = false;
    return returnToSavepoint();
  }
  HRESULT UndoEditOperation() noexcept override {
    // While an operation is open, the latest savepoint is its own and not that of the last
    // finished one, so an undo would hit the wrong operation.
    if (!isEditing_ || isInOperation_) return E_UNEXPECTED;
    if (operations_ == 0) return S_FALSE;
    --operations_;
    return returnToSavepoint();
  }

 private:
  Ref<ITable> open(BSTR name) {
    const auto found = findTable(*connection_, utf8(view(name)));
    if (!found) throw Failure{error::TableNotFound, "There is no table " + utf8(view(name)) + "."};
    return new Table(this, connection_, *found);
  }
  Ref<ITable> create(BSTR name, IFields& fields, bool needsShapes) {
    return new Table(this, connection_, createTable(*connection_, utf8(view(name)), fields, needsShapes));
  }
  // An edit session is ended only by StopEditing.
  void requireTransaction() const {
    if (!connection_->isInTransaction() || isEditing_) throw Failure{E_UNEXPECTED, "No transaction was started."};
  }
  // Savepoints may share a name: the commands mean the latest one.
  HRESULT returnToSavepoint() noexcept {
    return attempt([&] {
      // ROLLBACK TO reverts the changes but keeps the savepoint. Without the RELEASE, the next
      // undo would return to this same point instead of reaching the earlier savepoint of that
      // name.
      connection_->execute("ROLLBACK TO operation");
      connection_->execute("RELEASE operation");
    });
  }

  const Ref<IPropertySet> properties_;
  const std::shared_ptr<Connection> connection_;
  // isInOperation_ is true only while isEditing_ is, so stopping or aborting an operation needs to
  // test just the former.
  bool isEditing_ = false, isInOperation_ = false;
  int operations_ = 0;  // that can be undone
};

class WorkspaceFactory final : public Object<IWorkspaceFactory> {
 public:
  HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept override {
    return answer(type, vornRemoteDatabaseWorkspace);
  }
  HRESULT GetClassID(IUID** clsid) noexcept override {
    return attempt([&] {
      const auto uid = make<IUID>(CLSID_UID);
      check(query<IUIDGuid>(uid)->SetGuid(CLSID_PostgresWorkspaceFactory, 0));
      check(answer(clsid, uid));
    });
  }
  HRESULT Open(IPropertySet* properties, int32_t, IWorkspace** workspace) noexcept override {
    return attempt([&] {
      Variant settings;
      check(properties->GetProperty(BString(u"SETTINGS"), settings.out()));
      // The type is tested before bstrVal is read, because a VARIANT keeps its values in a union
      // and another type would be misread as a string pointer.
      if (settings.vt != VT_BSTR) throw Failure{E_INVALIDARG, "The property SETTINGS is no string."};
      check(answer(workspace, Ref<IWorkspace>(new Workspace(properties, utf8(view(settings.bstrVal))))));
    });
  }

  // A database of the server is no file, and other programs create it.
  HRESULT IsWorkspace(BSTR, VARIANT_BOOL* is) noexcept override { return answer(is, VARIANT_FALSE); }
  HRESULT Create(BSTR, BSTR, IPropertySet*, int32_t, IName**) noexcept override { return error::NotSupported; }
  HRESULT OpenFromFile(BSTR, int32_t, IWorkspace**) noexcept override { return error::NotSupported; }
  HRESULT ReadConnectionPropertiesFromFile(BSTR, IPropertySet**) noexcept override { return error::NotSupported; }
  HRESULT QueryValue(int32_t, IUnknown**) noexcept override { return error::NotSupported; }
};

Ref<IWorkspaceFactory> newFactory() { return new WorkspaceFactory; }

// Creates the objects of one class for QxCreateInstance.
class ClassFactory final : public Object<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept override {
    if (outer) return CLASS_E_NOAGGREGATION;
    HRESULT result = S_OK;
    // The result of QueryInterface is kept apart from that of attempt, so a refused interface
    // reaches the caller with its own code, while a failure to make the factory comes from made.
    // The temporary reference ends with this statement, and then only the one obtained through out
    // keeps the factory alive.
    const HRESULT made = attempt([&] { result = newFactory()->QueryInterface(iid, out); });
    return failed(made) ? made : result;
  }
  HRESULT LockServer(int32_t) noexcept override { return S_OK; }
};

}  // namespace

HRESULT registerWorkspaceFactory() noexcept {
  return attempt([] {
    // Registers a ClassFactory and not the workspace factory itself, so each CreateInstance makes
    // a new WorkspaceFactory. The reference held here ends with the statement.
    check(QxRegisterClassFactory(CLSID_PostgresWorkspaceFactory, Ref<IClassFactory>(new ClassFactory).get()));
  });
}

}  // namespace postgres
