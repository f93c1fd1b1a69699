/*
 * Answers from three sources: the workspace's edit state, the presence of a catalog, and the one
 * option kept from the connection properties. takeOptions has to run before GetOption can report a
 * client's value; until then it is 0.
 */
#include "storage/workspace/workspace_state.h"

#include "core/catalog/release_info.h"
#include "framework/text/text.h"
#include "platform/values/variant.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

constexpr char16_t kEnumSystemTables[] = u"EnumSystemTables";

}  // namespace

HRESULT WorkspaceEditState::get_IsBeingEdited(VARIANT_BOOL* edited) noexcept {
  return answer(edited, workspace().isBeingEdited());
}

HRESULT WorkspaceRelease::IsAtOrAbove(int32_t major, int32_t minor, int32_t bugfix, VARIANT_BOOL* is) noexcept {
  return produce<IWorkspaceRelease>(is, [&] {
    // Without a catalog, the answer is yes for 2.4.0 and no for 2.4.1.
    constexpr GdbCatalogUtil::Release kWithoutCatalog{2, 4, 0};
    return (usesCatalog(connection()) ? GdbCatalogUtil::kCatalogRelease : kWithoutCatalog) >=
           GdbCatalogUtil::Release{major, minor, bugfix};
  });
}

HRESULT WorkspaceOptions::GetOption(BSTR name, VARIANT* value) noexcept {
  if (!FoldCaseEqual()(view(name), kEnumSystemTables)) return refuse<IWorkspaceOptions>(value, E_INVALIDARG);
  return answer(value, Variant(enumSystemTables_));
}

void WorkspaceOptions::takeOptions(IPropertySet& properties) {
  Variant value;
  // A missing or empty property keeps the present value, so a client that does not name the option
  // does not reset it for the others.
  if (!hasValue(properties.GetProperty(BString(kEnumSystemTables), value.out())) || value.vt == VT_EMPTY) return;
  // lVal is valid only for VT_I4, so the value is converted before it is read.
  check(convertValue(&value, &value, VT_I4));
  enumSystemTables_ = value.lVal;
}

}  // namespace vorn::storage
