// An open workspace file. Each interface is implemented by one entry of the list; see workspace_entry.h.
#pragma once

#include <string>

#include <vorn/events.h>

#include "core/workspace/workspaces.h"
#include "framework/events/connection_points.h"
#include "storage/catalog/workspace_catalog.h"
#include "storage/datasets/workspace_datasets.h"
#include "storage/datasets/workspace_listings.h"
#include "storage/queries/workspace_queries.h"
#include "storage/replicas/workspace_replicas.h"
#include "storage/services/dataset_services.h"
#include "storage/services/workspace_applocks.h"
#include "storage/services/workspace_extension_list.h"
#include "storage/services/workspace_helper_link.h"
#include "storage/services/workspace_schema_caches.h"
#include "storage/services/workspace_table_naming.h"
#include "storage/workspace/workspace_atomic_changes.h"
#include "storage/workspace/workspace_basics.h"
#include "storage/workspace/workspace_dataset.h"
#include "storage/workspace/workspace_domains.h"
#include "storage/workspace/workspace_edit_session.h"
#include "storage/workspace/workspace_file.h"
#include "storage/workspace/workspace_folder_edit.h"
#include "storage/workspace/workspace_name_rules.h"
#include "storage/workspace/workspace_properties.h"
#include "storage/workspace/workspace_set_edit.h"
#include "storage/workspace/workspace_sql_syntax.h"
#include "storage/workspace/workspace_state.h"
#include "storage/workspace/workspace_tables.h"
#include "storage/workspace/workspace_transactions.h"

namespace vorn::storage {

// The interfaces' code lives in the listed entries, which reach one another through workspace().
// What stays here concerns the object as a whole: how it is opened and released, and which
// optional interfaces it has. An entry inside When has an interface that depends on the kind of
// workspace, and an offers overload below decides about it. An interface that is wrapped in When
// therefore needs its overload changed along with the list.
class Workspace final
    : public Implements<Workspace, WorkspaceBasics, WorkspaceDataset, WorkspaceTables, WorkspaceQueryTables,
                        WorkspaceQueryClasses, WorkspaceSqlSyntax, WorkspaceTableNaming, WorkspaceCatalogSchema,
                        WorkspaceCatalog, WorkspaceCatalogTables, WorkspaceItemRegistration, WorkspaceDomainItems,
                        WorkspaceSchemaCaches, WorkspaceNameRules, WorkspaceTransactions, When<WorkspaceEditSession>,
                        Also<IWorkspaceEdit, IWorkspaceEdit2>, When<WorkspaceFolderEdit>, When<WorkspaceSyntaxOption>,
                        WorkspaceSetEdit, WorkspaceAtomicChanges, WorkspaceProperties, WorkspaceDomains,
                        WorkspaceApplocks, WorkspaceFile, WorkspaceHelperLink, WorkspaceHelperSource,
                        WorkspaceExtensionList, WorkspaceExtensionLookup, WorkspaceDatasets, WorkspaceDescribedDatasets,
                        WorkspaceTopologies, WorkspaceTopologyOpen, WorkspaceContainedNames, WorkspaceTopologyNames,
                        WorkspaceTableNames, WorkspaceExtensionDatasets, WorkspaceEditState, WorkspaceRelease,
                        WorkspaceOptions, WorkspaceReplicas, WorkspaceMetadata, WorkspaceMetadataEdit,
                        WorkspaceOwnMetadata, WorkspaceOwnMetadataEdit, WorkspaceNativeType, When<WorkspacePrivileges>,
                        ISqliteWorkspace, ConnectionPointContainer<IWorkspaceEditEvents>, Extends<WorkspaceBase>> {
 public:
  // Clients cannot create a workspace directly, because a second object for a file that the thread
  // has open would break the comparison by identity. They get one through open, which looks for an
  // existing object first.
  static constexpr ClassInfo about{
      .clsid = Guid("6D0E9B7A-52C4-4E0B-9C1D-1A7F0B3C8E21"), .name = u"Workspace", .isCreatable = false};

  // Opens the file. If this thread already has it open as the same kind, returns that object, because
  // clients compare workspaces by identity. Only the thread that opened a workspace may use it.
  static Ref<Workspace> open(const WorkspaceKind& kind, const std::string& path);

  // The order of the steps matters. The object leaves the list of open workspaces before anything
  // else, so that open cannot hand it out while it is being taken apart. Atomic changes end before
  // the edit session, because StopEditing refuses to run while one is open. Edits that were not
  // saved are discarded.
  void FinalRelease() noexcept override;

  // The pointer has no name and is not read: its type selects the overload. This condition and the
  // next are exact opposites, so a workspace offers either IWorkspaceEdit or IWorkspaceEdit2, and
  // not both.
  bool offers(const IWorkspaceEdit*) const noexcept { return kind().type != vornFileSystemWorkspace; }
  bool offers(const IWorkspaceEdit2*) const noexcept { return kind().type == vornFileSystemWorkspace; }
  bool offers(const IWorkspaceSyntaxOption*) const noexcept { return kind().type == vornFileSystemWorkspace; }
  bool offers(const IWorkspaceSQLPrivilege*) const noexcept { return kind().type == vornRemoteDatabaseWorkspace; }

  // This goes by the factory, not by the type that the offers overloads compare.
  bool isScratch() const noexcept { return kind().factory == CLSID_ScratchWorkspaceFactory; }
  // An edit session is one of two ways to edit, so hasEditSession alone can be false while tables
  // are being edited.
  bool isBeingEdited() const noexcept { return hasEditSession() || isEditingTables(); }

  using Implements::fire;
  using WorkspaceBase::connection;

 private:
  // Private, so that objects come from open, which passes the resolved path, adopts the first
  // reference, starts publishing and then lists the object for later calls.
  Workspace(const WorkspaceKind& kind, const std::string& path) : Implements(kind, path) {}
};

}  // namespace vorn::storage
