// A real workspace inside a wrapper that counts the steps of its queries and can make them fail.
#pragma once

#include <string_view>

#include <vorn/class_ids.h>
#include <vorn/dataset_names.h>
#include <vorn/query.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "storage/workspaces.h"
#include "support/workspace_stubs.h"

namespace vorn::wrapped {

// Forwards the interfaces that a subclass does not list to the real object.
class Wrapper : public Unknown {
 public:
  explicit Wrapper(IUnknown* real) : real_(real) {}
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    // The wrapper answers for IUnknown itself because COM compares objects by that pointer.
    // Forwarding it would make the wrapper pass for the real object.
    if (iid == IUnknown::iid) return Unknown::InternalQueryInterface(iid, out);
    // A forwarded interface belongs to the real object, so a caller that queries on from it has
    // left the wrapper and its counting.
    return iid == hidden ? E_NOINTERFACE : real_->QueryInterface(iid, out);
  }
  // Works only for interfaces that reach the fallback above. One that the subclass lists is not
  // affected.
  Guid hidden{};  // an interface of the real object that the wrapper lacks

 protected:
  template <class I>
  Ref<I> real() const {
    return query<I>(real_);
  }

 private:
  // A counted reference, which keeps the real object alive for as long as its wrapper.
  const Ref<IUnknown> real_;
};

// What the wrappers of one workspace share. Each Evaluate and each NextRow is one step.
struct QueryLog {
  // The count is compared before it is raised, so steps are numbered from 0 and the chosen one
  // fails just once. With failingStep 1, Evaluate passes, the first NextRow fails and a second one
  // would succeed.
  HRESULT step() { return steps++ == failingStep ? failure : S_OK; }

  int steps = 0;
  // Steps start at 0, so -1 matches none of them and nothing fails.
  int failingStep = -1;
  HRESULT failure = error::DatabaseError;
  bool lacksColumns = false;
};

class Cursor final : public Implements<Cursor, ICursor, Extends<Wrapper>> {
 public:
  static constexpr ClassInfo about{};
  // The log is shared by reference and lives in the Workspace, which has to outlive its cursors
  // and definitions.
  Cursor(ICursor* cursor, QueryLog& log) : Implements(cursor), log_(log) {}

  HRESULT NextRow(IRow** row) noexcept override {
    // The result is cleared before the step is counted, so an injected failure leaves the caller
    // with a null row and not with the previous one. The call that finds the end of the rows
    // counts as a step too.
    RETURN_IF_FAILED(clearOut(row));
    RETURN_IF_FAILED(log_.step());
    return real<ICursor>()->NextRow(row);
  }
  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    // With lacksColumns set, the index becomes -1 for any name and the real cursor is not asked.
    return log_.lacksColumns ? answer(index, -1) : real<ICursor>()->FindField(name, index);
  }
  HRESULT get_Fields(IFields**) noexcept override { return E_NOTIMPL; }
  HRESULT UpdateRow(IRow*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRow() noexcept override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT Flush() noexcept override { return E_NOTIMPL; }

 private:
  QueryLog& log_;
};

class Definition final : public Implements<Definition, IQueryDefinition> {
 public:
  static constexpr ClassInfo about{};
  Definition(Ref<IQueryDefinition> real, QueryLog& log) : real_(std::move(real)), log_(log) {}

  HRESULT Evaluate(ICursor** cursor) noexcept override {
    return produce(cursor, [&] {
      // The step is taken before the real query runs, so a failure at step 0 never gets as far as
      // the database.
      check(log_.step());
      return make<Cursor, ICursor>(ask(*real_, &IQueryDefinition::Evaluate).get(), log_);
    });
  }
  // The real definition runs the query, so the setters must reach it. The getters are not
  // supported.
  HRESULT put_Tables(BSTR tables) noexcept override { return real_->put_Tables(tables); }
  HRESULT put_SubFields(BSTR fields) noexcept override { return real_->put_SubFields(fields); }
  HRESULT put_WhereClause(BSTR clause) noexcept override { return real_->put_WhereClause(clause); }
  HRESULT get_Tables(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_SubFields(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_WhereClause(BSTR*) noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IQueryDefinition> real_;
  QueryLog& log_;
};

// It is also its own workspace name, so that dataset names can lead to it.
class Workspace : public Implements<Workspace, OpenStubs<IWorkspaceOpen>, IWorkspaceCatalogSchema, IWorkspaceName,
                                    IName, Extends<Wrapper>> {
 public:
  static constexpr ClassInfo about{};
  explicit Workspace(IWorkspace* workspace) : Implements(workspace) {}
  // Definitions and cursors refer to this very object, so assigning a new log also changes the
  // count and the failure for those already handed out.
  QueryLog log;
  HRESULT usesCatalogResult = S_OK;

  // The name is given this wrapper as its workspace name, so opening it leads through Open below
  // and back to the wrapper, not to the real workspace.
  Ref<IDatasetName> featureDatasetName(std::u16string_view dataset) {
    auto name = create<IDatasetName>(CLSID_FeatureDatasetName);
    check(name->put_Name(BString(dataset)));
    check(name->putref_WorkspaceName(this));
    return name;
  }

  HRESULT CreateQueryDefinition(IQueryDefinition** definition) noexcept override {
    return produce(definition, [&] {
      // Wrapping the definition here is what brings its Evaluate, and each row of the resulting
      // cursor, into the count.
      return make<Definition, IQueryDefinition>(ask(*real<IWorkspaceOpen>(), &IWorkspaceOpen::CreateQueryDefinition),
                                                log);
    });
  }
  // IWorkspaceOpen is listed by this class, so the fallback of Wrapper does not cover it and its
  // methods have to be passed on one by one. Opening a dataset is not counted as a step.
  HRESULT OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept override {
    return real<IWorkspaceOpen>()->OpenFeatureDataset(name, dataset);
  }
  HRESULT OpenRelationshipClass(BSTR name, IUnknown** opened) noexcept override {
    return real<IWorkspaceOpen>()->OpenRelationshipClass(name, opened);
  }

  HRESULT get_UsesCatalog(VARIANT_BOOL* uses) noexcept override {
    // A failure set by a test is returned before the real workspace is asked. The default S_OK
    // lets the call through.
    RETURN_IF_FAILED(usesCatalogResult);
    return real<IWorkspaceCatalogSchema>()->get_UsesCatalog(uses);
  }
  HRESULT CheckUpgrade(ICatalogUpgraderImpl*, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT ResetCatalog() noexcept override { return E_NOTIMPL; }
  HRESULT ReinitializeCatalog() noexcept override { return E_NOTIMPL; }

  // Returns the wrapper and not the real workspace, so that code which arrives through a name is
  // still counted and can still be made to fail.
  HRESULT Open(IUnknown** workspace) noexcept override { return answer(workspace, controlling()); }
  HRESULT put_NameString(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR*) noexcept override { return E_NOTIMPL; }

  // Of the properties of a workspace name, only the type is taken from the real workspace; the
  // others answer E_NOTIMPL.
  HRESULT get_Type(vornWorkspaceType* type) noexcept override { return real<IWorkspace>()->get_Type(type); }
  HRESULT get_PathName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_PathName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WorkspaceFactoryProgID(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_WorkspaceFactoryProgID(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_BrowseName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_BrowseName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory**) noexcept override { return E_NOTIMPL; }
  HRESULT put_ConnectionProperties(IPropertySet*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ConnectionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT QueryFactoryValue(IUnknown**) noexcept override { return E_NOTIMPL; }
};

}  // namespace vorn::wrapped
