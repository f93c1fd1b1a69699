// What workspaces of different kinds expect of a table's fields, besides good names.
#include <algorithm>
#include <array>
#include <span>

#include <vorn/names.h>
#include <vorn/workspace_name.h>

#include "core/workspace/workspaces.h"
#include "schema/checker/field_checker.h"

namespace vorn {
namespace {

constexpr std::u16string_view kObjectIdName = u"OBJECTID", kShapeName = u"Shape";
constexpr std::u16string_view kEngineRowIdName = u"XN_ROW_ID";  // the spatial database engine's own

bool isFileSystem(const Ref<IWorkspace>& workspace) {
  vornWorkspaceType type{};
  return workspace && succeeded(workspace->get_Type(&type)) && type == vornFileSystemWorkspace;
}

// The parts of database.owner.table.column: the last one is the column, absent ones are empty. A name
// of more parts is none of these.
using Parts = std::array<std::u16string_view, 4>;
Parts split(std::u16string_view name) {
  Parts parts;
  if (name.ends_with(u'.')) name.remove_suffix(1);
  for (size_t i = parts.size(); i-- > 0;) {
    const size_t dot = name.rfind(u'.');
    parts[i] = name.substr(dot + 1);
    if (dot == name.npos) return parts;
    name = name.substr(0, dot);
  }
  return {};
}

}  // namespace

void FieldChecker::applyConventions(Draft& draft) const {
  nameObjectId(draft);
  nameShape(draft);
  for (Draft::Column& column : draft.columns) avoidRowIdName(draft, column);
}

// Databases call the object id OBJECTID, whatever it was called in the files that it comes from.
void FieldChecker::nameObjectId(Draft& draft) const {
  const auto isId = [](const Draft::Column& each) { return each.isOfType(vornFieldTypeOID); };
  auto column = std::ranges::find_if(draft.columns, isId);
  if (column == draft.columns.end()) {
    column = std::ranges::find_if(draft.columns, [](auto& each) { return each.isNamed(kEngineRowIdName); });
    if (column == draft.columns.end()) return;
    check(column->field->put_IsNullable(VARIANT_FALSE));  // or it could not become one
    check(column->field->put_Type(vornFieldTypeOID));
  } else {
    const bool comesFromFiles = inputWorkspace_ ? isFileSystem(inputWorkspace_) : workspace_ != nullptr;
    if (!comesFromFiles || isFileSystem(workspace_)) return;
  }
  column->rename(kObjectIdName);
  static_cast<void>(mend(draft, *column));
}

// Files have one shape, and it is called so.
void FieldChecker::nameShape(Draft& draft) const {
  if (!isFileSystem(workspace_)) return;
  const auto column = std::ranges::find_if(draft.columns, [](const Draft::Column& each) {
    return each.isOfType(vornFieldTypeGeometry) && !each.isNamed(kShapeName);
  });
  if (column == draft.columns.end()) return;
  column->rename(kShapeName);
  static_cast<void>(mend(draft, *column));
}

// Files number their rows by themselves, under names that other fields can't have then.
void FieldChecker::avoidRowIdName(Draft& draft, Draft::Column& column) const {
  if (!isFileSystem(workspace_) || column.isOfType(vornFieldTypeOID)) return;
  const bool isReserved = column.isNamed(u"OID") || column.isNamed(u"ROWID") ||
                          (column.isNamed(u"FID") && MerivalUtil::IsShapefileWorkspace(workspace_.get()));
  if (!isReserved) return;
  column.rename(column.name + u'_');
  static_cast<void>(mend(draft, column));
}

// --- Internet map servers ----------------------------------------------------------------------------------

bool FieldChecker::comesFromMapServer() const noexcept {
  Ref<IName> fullName;
  BString factory;
  const auto dataset = query<IDataset>(inputWorkspace_);
  if (!dataset || failed(dataset->get_FullName(fullName.out()))) return false;
  const auto name = query<IWorkspaceName>(fullName);
  return name && succeeded(name->get_WorkspaceFactoryProgID(factory.out())) &&
         factory.view().find(u"vornQVR.QVRWorkspaceFactory") != std::u16string_view::npos;
}

// They qualify every name. Only as much of it stays as tells the fields' tables apart.
void FieldChecker::shortenQualifiedNames(std::span<Draft::Column> columns) {
  std::vector<Parts> names;
  for (const Draft::Column& column : columns) names.push_back(split(column.name));
  const auto all = [&](size_t part) {
    return std::ranges::none_of(names, [&](const Parts& each) { return each[part].empty(); });
  };
  if (names.empty() || (!all(0) && !all(1) && !all(2))) return;
  const auto isShared = [&](size_t part) {
    return !names[0][part].empty() &&
           std::any_of(names.begin() + 1, names.end(), [&](const Parts& each) { return each[part] == names[0][part]; });
  };
  size_t first = 3;
  while (first > 0 && isShared(first - 1)) --first;
  if (first == 0) return;
  for (size_t i = 0; i < columns.size(); ++i) {
    std::u16string shorter;
    for (size_t part = first; part < 4; ++part)
      if (!names[i][part].empty()) (shorter += shorter.empty() ? u"" : u".") += names[i][part];
    columns[i].rename(shorter);
  }
}

}  // namespace vorn
