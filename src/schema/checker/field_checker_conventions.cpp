// The field naming conventions of the different kinds of workspace.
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
constexpr std::u16string_view kEngineRowIdName = u"XN_ROW_ID";  // a spatial database engine's row id column

bool isFileSystem(const Ref<IWorkspace>& workspace) {
  vornWorkspaceType type{};
  return workspace && succeeded(workspace->get_Type(&type)) && type == vornFileSystemWorkspace;
}

// The parts of database.owner.table.column. Missing leading parts are empty. All parts are empty if the
// name has more than four.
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

// The ObjectID field is renamed to OBJECTID when data moves from files into a database.
void FieldChecker::nameObjectId(Draft& draft) const {
  const auto isId = [](const Draft::Column& each) { return each.isOfType(vornFieldTypeOID); };
  auto column = std::ranges::find_if(draft.columns, isId);
  if (column == draft.columns.end()) {
    column = std::ranges::find_if(draft.columns, [](auto& each) { return each.isNamed(kEngineRowIdName); });
    if (column == draft.columns.end()) return;
    check(column->field->put_IsNullable(VARIANT_FALSE));  // a nullable field cannot become an ObjectID field
    check(column->field->put_Type(vornFieldTypeOID));
  } else {
    const bool comesFromFiles = inputWorkspace_ ? isFileSystem(inputWorkspace_) : workspace_ != nullptr;
    if (!comesFromFiles || isFileSystem(workspace_)) return;
  }
  column->rename(kObjectIdName);
  static_cast<void>(fix(draft, *column));
}

// In a file system workspace the geometry field is named Shape.
void FieldChecker::nameShape(Draft& draft) const {
  if (!isFileSystem(workspace_)) return;
  const auto column = std::ranges::find_if(draft.columns, [](const Draft::Column& each) {
    return each.isOfType(vornFieldTypeGeometry) && !each.isNamed(kShapeName);
  });
  if (column == draft.columns.end()) return;
  column->rename(kShapeName);
  static_cast<void>(fix(draft, *column));
}

// File system workspaces reserve some names for their own row ids.
void FieldChecker::avoidRowIdName(Draft& draft, Draft::Column& column) const {
  if (!isFileSystem(workspace_) || column.isOfType(vornFieldTypeOID)) return;
  const bool isReserved = column.isNamed(u"OID") || column.isNamed(u"ROWID") ||
                          (column.isNamed(u"FID") && MerivalUtil::IsShapefileWorkspace(workspace_.get()));
  if (!isReserved) return;
  column.rename(column.name + u'_');
  static_cast<void>(fix(draft, column));
}

// --- Internet map servers ----------------------------------------------------------------------------------

bool FieldChecker::comesFromMapServer() const {
  Ref<IName> fullName;
  BString factory;
  const auto dataset = query<IDataset>(inputWorkspace_);
  if (!dataset || !hasValue(dataset->get_FullName(fullName.out()))) return false;
  const auto name = query<IWorkspaceName>(fullName);
  return name && hasValue(name->get_WorkspaceFactoryProgID(factory.out())) &&
         factory.view().find(u"vornQVR.QVRWorkspaceFactory") != std::u16string_view::npos;
}

// Map servers qualify every field name. Going from the table towards the database, a qualifier is kept
// as long as the first field shares it with another field; the rest is dropped.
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
