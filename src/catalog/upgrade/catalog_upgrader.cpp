// Upgrades a workspace to one that has a catalog; see vorn/catalog_upgrader.h.
#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "catalog/upgrade/upgrade_checks.h"
#include "catalog/upgrade/upgrade_phases.h"
#include "core/errors.h"
#include "core/workspace/atomic_change.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"
#include "resources/texts.h"

namespace vorn {

// One context serves the checks, the upgrade and the callers: the workspace, the tracker and the
// messages that are set here apply to whatever runs next. The object also passes itself to the
// workspace and to the phases, which can call back through ICatalogUpgraderImpl; the Log methods
// then write to the same log as the upgrade itself.
class CatalogUpgrader final : public Implements<CatalogUpgrader, ICatalogUpgraderImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogUpgrader, .name = u"CatalogUpgrader"};

  HRESULT CheckPrerequisites(VARIANT_BOOL all) noexcept override {
    // Errors found by a check are only logged, not noted as fatal. This also forgets a fatal error
    // that an earlier Upgrade has noted.
    log_.setErrorsAreFatal(false);
    return catalog::checkWorkspace(context_, *this, all != VARIANT_FALSE);
  }
  HRESULT CheckDatasetPrerequisites(IDatasetName* name) noexcept override {
    if (!name) return E_POINTER;
    log_.setErrorsAreFatal(false);
    return catalog::checkDataset(context_, *name);
  }
  HRESULT Upgrade() noexcept override;

  HRESULT putref_TrackCancel(ITrackCancel* tracker) noexcept override { return store(context_.tracker, Ref(tracker)); }
  HRESULT putref_GPMessages(IGPMessages* messages) noexcept override {
    log_.setMessages(messages);
    return S_OK;
  }
  HRESULT putref_Workspace(IWorkspace* workspace) noexcept override {
    return store(context_.workspace, Ref(workspace));
  }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, context_.workspace); }

  HRESULT GetClassMembershipArray(BSTR className, IUnknown** memberships) noexcept override {
    // The result is cleared first because the error path below does not touch it.
    RETURN_IF_FAILED(clearOut(memberships));
    // phases_ is set only once Upgrade has reached the phases. It stays after a success, so
    // lookups still work then, but not after a failure.
    const auto* found = phases_ ? phases_->findClass(view(className)) : nullptr;
    if (found && found->memberships) return answer(memberships, found->memberships);
    return chainError<ICatalogUpgraderImpl>(error::ClassNotRegistered, view(className));
  }
  HRESULT get_CatalogDataset(IUnknown** catalog) noexcept override {
    // The catalog of the phases has precedence; the workspace is asked only if they have none.
    if (phases_ && phases_->catalog()) return answer(catalog, query<IUnknown>(phases_->catalog()));
    return produce<ICatalogUpgraderImpl>(catalog, [&] {
      return ask(*queryOrThrow<IWorkspaceCatalog>(context_.workspace), &IWorkspaceCatalog::GetCatalogDataset);
    });
  }
  HRESULT GetItemUUID(BSTR className, Guid* uuid) noexcept override {
    const auto* found = phases_ ? phases_->findClass(view(className)) : nullptr;
    // An unknown class gives a default Guid here, where GetClassMembershipArray gives an error.
    return answer(uuid, found ? found->uuid : Guid{});
  }
  HRESULT CreateDatasetItem(IDataset* dataset, BSTR parentPath, ICatalogItem** item) noexcept override {
    if (!dataset) return refuse<ICatalogUpgraderImpl>(item, E_POINTER);
    // No object id is passed, so the item keeps the id that the dataset has.
    return produce(item, [&] { return context_.itemOf(*dataset, view(parentPath)); });
  }

  HRESULT LogMessage(BSTR text) noexcept override {
    log_.write(view(text));
    return S_OK;
  }
  HRESULT LogMessageFormat(BSTR format, BSTR argument) noexcept override {
    // Formatting builds a string and may throw, which must not leave a noexcept method.
    return guard([&] { log_.write(formatText(view(format), {view(argument)})); });
  }
  HRESULT LogError(HRESULT code, BSTR text) noexcept override { return log_.writeError(code, view(text)); }
  HRESULT LogErrorFormat(HRESULT code, BSTR format, BSTR argument) noexcept override {
    return guard([&] { return log_.writeError(code, formatText(view(format), {view(argument)})); });
  }
  HRESULT LogWarning(HRESULT code, BSTR text) noexcept override { return log_.writeWarning(code, view(text)); }
  HRESULT LogWarningFormat(HRESULT code, BSTR format, BSTR argument) noexcept override {
    return guard([&] { return log_.writeWarning(code, formatText(view(format), {view(argument)})); });
  }
  HRESULT SetCurrentPhase(BSTR phase) noexcept override {
    log_.setPhase(view(phase));
    return S_OK;
  }
  HRESULT put_RollbackOnError(VARIANT_BOOL rollBack) noexcept override {
    // Either value also forgets the fatal error noted so far.
    log_.setErrorsAreFatal(rollBack != VARIANT_FALSE);
    return S_OK;
  }
  HRESULT LogErrorWithLogReference(HRESULT, BSTR text, BSTR logPath) noexcept override {
    // The code is not used: the lines are logged without one, and a fatal error is noted as
    // E_FAIL.
    log_.writeErrorWithReference(view(text), view(logPath));
    return S_OK;
  }
  HRESULT LogWarningWithLogReference(HRESULT, BSTR text, BSTR logPath) noexcept override {
    log_.writeWarningWithReference(view(text), view(logPath));
    return S_OK;
  }

 private:
  void undo(std::optional<AtomicChange>& change) noexcept;

  catalog::UpgradeContext context_;
  catalog::UpgradeLog& log_ = context_.log;
  // Declared after context_, so that it is destroyed before the context it was made with.
  std::optional<catalog::UpgradePhases> phases_;
};

// Everything is one change, so a failure or a killed process leaves the workspace as it was.
HRESULT CatalogUpgrader::Upgrade() noexcept {
  // workspaceName can fail before the first write clears the thread's error information. What an
  // earlier call left there would then be logged as the reason.
  static_cast<void>(SetErrorInfo(0, nullptr));
  log_.setErrorsAreFatal(true);
  phases_.reset();
  // Declared outside the guarded action, so that it outlives a failure in there and undo can
  // decide when it ends.
  std::optional<AtomicChange> change;
  const HRESULT result = guard([&] {
    const std::u16string name = context_.workspaceName();
    // Until the phases are made, a failure leaves phases_ empty, which tells undo that there are
    // no tables to delete.
    context_.requireNoEditSession();
    log_.write(text::UpgradingWorkspace, name);
    change.emplace(context_.workspace.get());
    catalog::requireUpgradable(context_, *this);  // inside the change, so that no other process can interfere
    phases_.emplace(context_, *this).runAll();
    // A failed commit is logged and thrown like a failed phase, and so takes the same way through
    // undo.
    log_.require(text::ReleaseNotRecorded, {}, [&] { change->commit(); });
  });
  if (succeeded(result)) {
    // The change is committed by now, so a failure to log this must not alter the result.
    static_cast<void>(guard([&] { log_.write(text::UpgradeFinished); }));
  } else {
    // An error that was logged on its way here has set fatalError, and is not logged twice.
    if (log_.fatalError() == S_OK) log_.writeFailure(result);  // such as a lack of memory
    undo(change);
  }
  log_.setPhase({});
  return result;
}

void CatalogUpgrader::undo(std::optional<AtomicChange>& change) noexcept {
  // A change that was begun before the checks failed then ends with Upgrade's own variable,
  // uncommitted.
  if (!phases_) return;  // nothing was changed
  static_cast<void>(guard([&] { log_.write(text::DeletingCatalogTables); }));
  // The order matters: the phases go first, then the uncommitted change ends, and only then is the
  // workspace told to reset its catalog. The outcome of that is ignored, as Upgrade already
  // returns the failure that led here.
  phases_.reset();
  change.reset();
  if (const auto schema = query<IWorkspaceCatalogSchema>(context_.workspace)) static_cast<void>(schema->ResetCatalog());
  static_cast<void>(guard([&] { log_.write(text::DeletedCatalogTables); }));
}

}  // namespace vorn
