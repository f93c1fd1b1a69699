/*
 * Tests whether a workspace or a dataset can be upgraded by describing its contents as catalog
 * items, which are then dropped. Both entry points make a Checks object, run the checks in a
 * guarded action and leave the result to finish. A failed check is logged where it occurs and
 * remembered by Checks::run, which lets the next one start. What fails outside of run ends the
 * checks, and its code is returned instead.
 */
#include "catalog/upgrade/upgrade_checks.h"

#include <vorn/catalog_datasets.h>
#include <vorn/dataset_records.h>
#include <vorn/errors.h>
#include <vorn/workspace_extensions.h>

#include "core/names/object_classes.h"
#include "framework/classes/uid_of.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "resources/texts.h"

namespace vorn::catalog {
namespace {

class Checks {
 public:
  explicit Checks(UpgradeContext& context) noexcept : context_(context), log_(context.log) {}

  HRESULT firstFailure() const noexcept { return firstFailure_; }
  // Runs one check. Only a cancellation ends them all.
  template <class Action>
  void run(Action&& action) {
    const HRESULT result = guard(action);
    // stopIfCancelled throws E_ABORT after logging it. Runs can be nested, as in checkTree within
    // checkEverything, so each of them passes the code on until it reaches the entry point.
    if (result == E_ABORT) throwCalleeFailure(result);
    if (failed(result) && firstFailure_ == S_OK) firstFailure_ = result;
  }

  void checkEverything();
  // Within a feature dataset or the workspace, tables and feature classes are left to checkClasses.
  void checkTree(IDatasetName& name, bool isWithin);

 private:
  void checkDescription(IDataset& dataset) {
    // The item itself is not needed. itemOf throws if any part of the description fails, so the
    // success is logged only for a complete one.
    context_.itemOf(dataset, {});
    log_.write(text::CheckSucceeded, nameOf(dataset));
  }
  void checkClasses();
  void checkRepresentations(IRepresentationExtension& extension);
  // Checks what an enumerator lists.
  template <class I, class Enumerator>
  void checkAll(const Ref<Enumerator>& listed, uint32_t checking) {
    for (Ref<I> each; fetched(listed->Next(each.out()));) {
      context_.stopIfCancelled();
      // Read outside of run: an entry without a readable name ends this list, while one that
      // cannot be described only counts as a failure.
      const BString name = ask(*each, &I::get_Name);
      log_.write(checking, name.view());
      run([&] {
        context_.itemOf(*each, text::DefinitionNotStored);
        log_.write(text::CheckSucceeded, name.view());
      });
    }
  }

  UpgradeContext& context_;
  UpgradeLog& log_;
  HRESULT firstFailure_ = S_OK;
};

void Checks::checkClasses() {
  for (const auto& listed : MerivalUtil::GetObjectClassesInfo(*context_.workspace)) {
    context_.stopIfCancelled();
    log_.write(text::CheckingDataset, listed.name);
    Ref<ITable> table;
    // The code is kept rather than thrown, because a class that cannot be opened is only a warning
    // here. It does not become the first failure, and the loop goes on.
    const HRESULT result =
        queryOrThrow<IWorkspaceOpen>(context_.workspace)->OpenTable(BString(listed.name), table.out());
    if (failed(result)) {
      log_.writeWarning(result, result == error::TableNotFound ? text::ListedTableNotFound : text::ClassNotOpened,
                        listed.name);
      continue;
    }
    run([&] { checkDescription(*queryOrThrow<IDataset>(table)); });
  }
}

void Checks::checkTree(IDatasetName& name, bool isWithin) {
  context_.stopIfCancelled();
  const vornDatasetType type = ask(name, &IDatasetName::get_Type);
  // checkDataset passes false for its own dataset, so a single table or feature class is not
  // skipped. checkEverything passes true even at the top level, as checkClasses has been through
  // the tables by then.
  if (isWithin && (type == vornDTFeatureClass || type == vornDTTable)) return;
  const BString called = ask(name, &IDatasetName::get_Name);
  log_.write(text::CheckingDataset, called.view());
  run([&] {
    // require logs the reason and throws; the run around it records the code.
    const auto dataset = log_.require(text::DatasetNotOpened, called.view(), [&] {
      return queryOrThrow<IDataset>(ask(*queryOrThrow<IName>(&name), &IName::Open));
    });
    checkDescription(*dataset);
  });
  // Asked of the name, not of the opened dataset, so the contents are checked even if the dataset
  // itself could not be opened. It may be null, which ends the loop at once.
  const auto contents = ask(name, &IDatasetName::get_SubsetNames);
  for (Ref<IDatasetName> each; contents && fetched(contents->Next(each.out()));) checkTree(*each, true);
}

void Checks::checkRepresentations(IRepresentationExtension& extension) {
  Ref<IEnumExtensionDatasetRecord> records;
  check(queryOrThrow<IWorkspaceExtensionDatasets>(context_.workspace)
            ->GetExtensionDatasets(vornDTRepresentationClass, records.out()));
  for (Ref<IExtensionDatasetRecord> record; fetched(records->Next(record.out()));) {
    const BString name = ask(*record, &IExtensionDatasetRecord::get_Text1);
    Ref<IDataset> representation;
    const HRESULT result = extension.OpenRepresentationClass(name, representation.out());
    // Logged as a warning, but check(result) below still makes it count as a failure, unlike a
    // class that cannot be opened. That check must come first, since there is no representation to
    // describe after a failure.
    if (failed(result)) log_.writeWarning(result, text::RepresentationNotOpened, name.view());
    run([&] {
      check(result);
      checkDescription(*representation);
    });
  }
}

void Checks::checkEverything() {
  IWorkspace& workspace = *context_.workspace;
  log_.setPhase(loadString(text::CheckDatasetsPhase));
  log_.write(text::CheckingDatasets);
  Ref<IWorkspaceExtension> extension;
  // This is outside of run, so without the extension none of the checks below take place.
  check(queryOrThrow<IWorkspaceExtensionLookup>(&workspace)
            ->FindExtension(uidOf(kRepresentationExtension).get(), extension.out()));
  checkClasses();
  // If the names cannot be read, this section ends, but those for representations, domains,
  // replicas and markers still follow.
  run([&] {
    const auto names = log_.require(text::DatasetsNotRead, {}, [&] {
      Ref<IEnumDatasetName> all;
      check(workspace.get_DatasetNames(vornDTAny, all.out()));
      return all;
    });
    for (Ref<IDatasetName> name; fetched(names->Next(name.out()));) checkTree(*name, true);
  });
  log_.write(text::CheckedDatasets);

  log_.write(text::CheckingRepresentations);
  checkRepresentations(*queryOrThrow<IRepresentationExtension>(extension));
  log_.write(text::CheckedRepresentations);

  log_.write(text::CheckingDomains);
  run([&] {
    const auto domains = log_.require(text::DomainsNotRead, {}, [&] {
      return ask(*queryOrThrow<IWorkspaceDomains>(&workspace), &IWorkspaceDomains::get_Domains);
    });
    checkAll<IDomain>(domains, text::CheckingDomain);
  });
  log_.write(text::CheckedDomains);

  log_.write(text::CheckingReplicas);
  run([&] {
    const auto replicas = log_.require(text::ReplicasNotRead, {}, [&] {
      return ask(*queryOrThrow<IWorkspaceReplicas>(&workspace), &IWorkspaceReplicas::get_ReplicaRecords);
    });
    checkAll<IReplicaRecord>(replicas, text::CheckingReplica);
  });
  log_.write(text::CheckedReplicas);

  // A workspace need not support historical markers. Without them, the checks end here without a
  // failure.
  const auto history = query<IHistoricalMarkers>(&workspace);
  if (!history) return;
  log_.write(text::CheckingMarkers);
  run([&] {
    const auto markers = log_.require(text::MarkersNotRead, {},
                                      [&] { return ask(*history, &IHistoricalMarkers::get_HistoricalMarkers); });
    checkAll<IHistoricalMarker>(markers, text::CheckingMarker);
  });
  log_.write(text::CheckedMarkers);
}

HRESULT finish(UpgradeContext& context, const Checks& checks, HRESULT result) noexcept {
  // A failure that ended the checks has precedence over the first one that was recorded. For
  // example, a cancellation after a corrupt domain returns E_ABORT.
  if (succeeded(result)) result = checks.firstFailure();  // otherwise something has ended the checks
  static_cast<void>(guard([&] {
    // This error also keeps the log file if there were only warnings before it. If all checks
    // succeed, the file has no error and is deleted in the end.
    if (failed(result))
      context.log.writeError(result, loadString(text::ChecksFailed));
    else
      context.log.write(text::ChecksFinished);
  }));
  return result;
}

}  // namespace

void requireUpgradable(UpgradeContext& context, ICatalogUpgraderImpl& upgrader) {
  const auto schema = queryOrThrow<IWorkspaceCatalogSchema>(context.workspace);
  // writeFailure logs the error records that the workspace left, or the bare code, and returns the
  // same code to throw.
  if (const HRESULT result = schema->CheckUpgrade(&upgrader, -1); failed(result))
    throwCalleeFailure(context.log.writeFailure(result));
}

HRESULT checkWorkspace(UpgradeContext& context, ICatalogUpgraderImpl& upgrader, bool all) noexcept {
  Checks checks(context);
  const HRESULT result = guard([&] {
    // Not within a run: without a workspace this throws, and there is nothing to check.
    context.log.write(text::CheckingWorkspace, context.workspaceName());
    // Two separate runs, so that an open edit session does not hide a reason why the workspace
    // cannot be upgraded.
    checks.run([&] { context.requireNoEditSession(); });
    checks.run([&] { requireUpgradable(context, upgrader); });
    if (all) checks.checkEverything();
  });
  return finish(context, checks, result);
}

HRESULT checkDataset(UpgradeContext& context, IDatasetName& name) noexcept {
  Checks checks(context);
  const HRESULT result = guard([&] {
    // Changes the path of the log for later operations of this context as well. It may throw, and
    // so belongs inside the guarded action.
    context.log.useTemporaryFile();
    context.log.write(text::CheckingWorkspace, context.workspaceName());
    context.log.setPhase(loadString(text::CheckDatasetsPhase));
    context.log.write(text::CheckingDatasets);
    checks.checkTree(name, false);
    context.log.write(text::CheckedDatasets);
  });
  return finish(context, checks, result);
}

}  // namespace vorn::catalog
