// What workspaces and their classes tell only through several interfaces, or through one that not all have.
#pragma once

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn::MerivalUtil {

// The name of the connected user; a failure when the workspace doesn't say.
HRESULT GetUserProperty(IWorkspace* workspace, BString& user) noexcept;

// The tables and feature classes with a field that has the domain, for one subtype or for all;
// S_FALSE: there are none.
HRESULT GetObjectClassesUsingDomain(IWorkspace* workspace, std::u16string_view domain, Ref<ISet>& classes) noexcept;

// Whether the workspace keeps its tables as shapefiles.
bool IsShapefileWorkspace(IWorkspace* workspace) noexcept;

// One that tells no release is of the newest.
HRESULT IsAtOrAboveRelease(IWorkspace* workspace, int32_t major, int32_t minor, int32_t bugfix, bool& is) noexcept;

bool IsUtilityNetworkClass(IUnknown* table) noexcept;

// The fields that note who made and changed a row, and when.
struct EditorTrackingFields {
  BString creator, creationDate, editor, editDate;  // empty: no field tells that
  bool isOn = false;
};
HRESULT GetEditorTrackingFieldNames(IDataset* table, EditorTrackingFields& fields) noexcept;

}  // namespace vorn::MerivalUtil
