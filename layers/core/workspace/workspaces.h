// Queries on workspaces and their classes that need several interfaces, or an optional one.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {
struct IWorkspaceExtension;

// Returns null if the table is null or not a dataset. Throws on a failure.
Ref<IWorkspace> workspaceOfTable(IUnknown* table);
// Throws error::TableNotFound if there is no such table.
Ref<ITable> openTableIn(IUnknown* workspace, BSTR name);
// Returns nothing if the workspace cannot say it without opening the table.
std::optional<bool> hasTable(IUnknown* workspace, BSTR name);
// Implemented by this library's own workspaces. Those of a host's back end pass where clauses to another database.
struct ISqliteWorkspace : IUnknown {
  static constexpr Guid iid{"5D0B6A52-93C7-4E1F-8B0D-6C2A7E41F9B3"};
};
// Whether where clauses on the table may use what only SQLite has. True for a table without a workspace.
bool takesSqliteClauses(ITable& table);
// Returns the name of a field for where clauses on the table. Other databases get it in the quotes of their dialect:
// they reserve other words, and may change the case of a name without quotes.
std::u16string columnInClause(ITable& table, std::u16string_view name);
// The same for the name of the table itself.
std::u16string tableInClause(ITable& table);
// Returns the operator that keeps SQLite from using an index on the column that follows, and nothing for another
// database.
std::u16string_view withoutIndex(ITable& table);
// Returns VT_EMPTY if the workspace is null or does not support the property. Throws if its value cannot be read.
Variant workspacePropertyValue(IWorkspace* workspace, int32_t group, int32_t id);
}  // namespace vorn

namespace vorn::MerivalUtil {

// Gets the name of the connected user. Fails if the connection properties do not include it.
HRESULT GetUserProperty(IWorkspace* workspace, BString& user) noexcept;

// Collects the tables, feature classes and relationship tables in which a field has the domain, directly or for a
// subtype. Returns S_FALSE if there are none.
HRESULT GetObjectClassesUsingDomain(IWorkspace* workspace, std::u16string_view domain, Ref<ISet>& classes) noexcept;

// Returns the class id of the workspace's factory, or zero if it cannot be determined.
Guid factoryClassOf(IWorkspace* workspace);

// Returns true if the workspace stores its tables as shapefiles.
bool IsShapefileWorkspace(IWorkspace* workspace);

// A workspace that does not report its release counts as the newest.
HRESULT IsAtOrAboveRelease(IWorkspace* workspace, int32_t major, int32_t minor, int32_t bugfix, bool& is) noexcept;

// Returns true while the table's workspace is in an edit session.
bool isBeingEdited(ITable* table) noexcept;

// Returns S_OK if EditSessionDataChanges can report changes of this vornEditDataChangesType in the workspace.
// E_INVALIDARG for any other type, and error::NotSupported for a workspace that cannot be edited.
HRESULT CanUseEditDataChanges(IWorkspace* workspace, int32_t type) noexcept;

bool IsUtilityNetworkClass(IUnknown* table) noexcept;

// The names of the fields that record who created and last edited a row, and when.
struct EditorTrackingFields {
  BString creator, creationDate, editor, editDate;  // empty if there is no such field
  bool isOn = false;
};
HRESULT GetEditorTrackingFieldNames(IDataset* table, EditorTrackingFields& fields) noexcept;

}  // namespace vorn::MerivalUtil

namespace vorn::GDBReplicationUtil {

// Returns nothing for a workspace without extensions. Throws on a failure.
std::vector<Ref<IWorkspaceExtension>> GetWorkspaceExtensions(IUnknown* workspace);

}  // namespace vorn::GDBReplicationUtil
