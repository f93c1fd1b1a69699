// Copies a table into a new table of any workspace.
#include <vorn/bulk_load.h>
#include <vorn/containers.h>
#include <vorn/dataset_names.h>
#include <vorn/names.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/tables/row_pump.h"
#include "core/tables/table_copy.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/workspaces.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Throws E_INVALIDARG both for an object that is no name and for a name whose opened object does
// not offer I, so the result is never null.
template <class I>
Ref<I> openNamed(IUnknown* nameObject) {
  const auto name = query<IName>(nameObject);
  const Ref<I> opened = name ? query<I>(ask(*name, &IName::Open)) : nullptr;
  if (!opened) throw Failure(E_INVALIDARG, u"A name object is missing, or names another kind of object.");
  return opened;
}

// `given` describes the copies of all source fields, of which the filter may select some. An ObjectID field is always
// among them.
CopyPlan planWithObjectId(ITable& source, IQueryFilter* filter, IFields* given) {
  const Ref<IFields> all = ask(source, &ITable::get_Fields);
  // The two lists correspond by position, so with unequal counts a source field would be paired
  // with the description of another.
  if (given && ask(*given, &IFields::get_FieldCount) != ask(*all, &IFields::get_FieldCount))
    throw Failure(E_INVALIDARG, u"The new table needs one field for each field of the source.");
  IFields& described = given ? *given : *all;
  CopyPlan plan = planCopy(*all, described, filter);
  const int32_t key = objectIdIndexOf(described);
  // A filter that selects only a NAME field would leave the key out of plan.fields, so it is put
  // back here. plan.map gets no entry for it, which fits the pump's Ids::New.
  if (key != -1 && objectIdIndexOf(*plan.fields) == -1) check(plan.fields->AddField(fieldAt(described, key).get()));
  return plan;
}

// `createTable` is called with the fields, and returns the new table.
template <class Create>
void convertInto(IWorkspace& workspace, ITable& source, IQueryFilter* filter, IFields* given, Create&& createTable) {
  const CopyPlan plan = planWithObjectId(source, filter, given);
  // planWithObjectId only puts back a field that the description has. If there is none, key is -1
  // and the list arrives here still without an ObjectID field.
  ensureObjectId(*plan.fields);
  // Begins before the domains are handled and the table is created, so that those steps and the
  // rows belong to one change, which ends at commit().
  AtomicChange change(&workspace);
  removeSubtypeDomains(source, *plan.fields, plan.map, Subtypes::Copied);
  renameTakenDomains(*plan.fields, workspace);
  // A caller who has chosen the names learns that one is refused.
  const auto create = [&] { return createTable(*plan.fields); };
  // Creation stands outside the try block, because if it fails there is no new table to delete.
  const Ref<ITable> table = given ? create() : createWithCorrectNames(*plan.fields, workspace, create);
  try {
    Ref<ICursor> rows, insert;
    // The search recycles its row object, so the values of a row must be taken before the next one
    // is fetched.
    check(source.Search(filter, VARIANT_TRUE, rows.out()));
    check(table->Insert(VARIANT_TRUE, insert.out()));
    // The new table may hold a field at another position than plan.fields does, so two maps are
    // joined. If source field 4 is planned at 1 and ends up at 2, the pump copies 4 to 2.
    const FieldMap map = composed(plan.map, locateInNewTable(*plan.fields, *table));
    RowPump pump(map, *insert, *ask(*table, &ITable::CreateRowBuffer), RowPump::Ids::New);
    pump.pushAll(*rows);
    // The insert cursor is buffered, so rows may still be waiting in it. They must be written
    // before the indexes are copied and the change is committed.
    pump.flush();
    copySubtypesAndIndexes(source, *table, map);
  } catch (...) {
    // Without an atomic change nothing else would take back the partly filled table. The result of
    // Delete is dropped so that the caller gets the error that stopped the copy.
    if (const auto dataset = query<IDataset>(table); dataset && !change.isAtomic())
      static_cast<void>(dataset->Delete());
    throw;
  }
  change.commit();
}

Ref<IDatasetName> datasetNameOf(IUnknown* target) {
  auto name = query<IDatasetName>(target);
  if (!name) throw Failure(E_INVALIDARG, u"The target is not a dataset name.");
  return name;
}
Ref<IWorkspace> workspaceOf(IDatasetName& name) {
  return openNamed<IWorkspace>(ask(name, &IDatasetName::get_WorkspaceName).get());
}

}  // namespace

// Both methods open the source through its name object, find the workspace of the target name, and
// give convertInto a callback that creates the empty table. Failures are thrown inside and become
// an HRESULT in attempt.
class DataConverter final : public Implements<DataConverter, IDataConverter> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DataConverter, .name = u"DataConverter"};

  HRESULT ConvertFeatureClass(IUnknown* source, IQueryFilter* filter, IUnknown* featureDataset, IUnknown* target,
                              IGeometryDef* geometryDef, IFields* fields, BSTR configuration, int32_t, int32_t,
                              IUnknown** rejectedRows) noexcept override {
    // Cleared before any check, so the caller finds null here on every path, including the early
    // returns.
    if (rejectedRows) *rejectedRows = nullptr;
    if (!source || !target) return E_POINTER;
    // The caller learns that these two are not supported, rather than getting a class that
    // silently lacks them. A feature dataset can still be chosen through the target name, see
    // below.
    if (featureDataset || geometryDef) return refuse<IDataConverter>(E_NOTIMPL);
    return attempt<IDataConverter>([&] {
      const auto features = openNamed<IFeatureClass>(source);
      const auto rows = query<ITable>(features);
      if (!rows) throw Failure(E_NOINTERFACE, u"The source cannot be read as a table.");
      const int32_t featureType = ask(*features, &IFeatureClass::get_FeatureType);
      const Ref<IDatasetName> name = datasetNameOf(target);
      const BString text = ask(*name, &IDatasetName::get_Name);
      const auto className = query<IFeatureClassName>(target);
      const auto datasetName = className ? ask(*className, &IFeatureClassName::get_FeatureDatasetName) : nullptr;
      const auto dataset = datasetName ? openNamed<IFeatureDataset>(datasetName.get()) : nullptr;
      // A class in a feature dataset uses the workspace that the opened dataset reports, so the
      // atomic change runs on the same workspace object that the dataset belongs to.
      const Ref<IWorkspace> workspace = dataset ? ask(*dataset, &IDataset::get_Workspace) : workspaceOf(*name);
      convertInto(*workspace, *rows, filter, fields, [&](IFieldsEdit& all) {
        Ref<IFeatureClass> created;
        if (dataset)
          check(dataset->CreateFeatureClass(text, &all, nullptr, nullptr, featureType, nullptr, configuration,
                                            created.out()));
        else
          check(queryOrThrow<IWorkspaceOpen>(workspace)->CreateFeatureClass(text, &all, nullptr, nullptr, featureType,
                                                                            nullptr, configuration, created.out()));
        // convertInto fills tables, so it gets the new feature class through its ITable.
        return query<ITable>(created);
      });
    });
  }

  // Works like ConvertFeatureClass, but has no feature dataset to consider, so the workspace
  // always comes from the target name. The two unnamed integers are ignored.
  HRESULT ConvertTable(IUnknown* source, IQueryFilter* filter, IUnknown* target, IFields* fields, BSTR configuration,
                       int32_t, int32_t, IUnknown** rejectedRows) noexcept override {
    if (rejectedRows) *rejectedRows = nullptr;
    if (!source || !target) return E_POINTER;
    return attempt<IDataConverter>([&] {
      const auto rows = openNamed<ITable>(source);
      const Ref<IDatasetName> name = datasetNameOf(target);
      const Ref<IWorkspace> workspace = workspaceOf(*name);
      convertInto(*workspace, *rows, filter, fields, [&](IFieldsEdit& all) {
        Ref<ITable> created;
        check(queryOrThrow<IWorkspaceOpen>(workspace)->CreateTable(ask(*name, &IDatasetName::get_Name), &all, nullptr,
                                                                   nullptr, configuration, created.out()));
        return created;
      });
    });
  }
};

}  // namespace vorn
