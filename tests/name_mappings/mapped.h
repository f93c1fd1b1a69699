// Helpers that make name mappings and turn them into strings.
#pragma once

#include <vorn/enumerators.h>
#include <vorn/name_mappings.h>

#include "names/town.h"

namespace vorn::mapped {

using named::Strings;

template <class... Names>
Ref<IEnumName> listOf(const Names&... names) {
  const auto list = made<IEnumNameEdit>(CLSID_NamesEnumerator);
  (check(list->Add(query<IName>(names).get())), ...);
  return query<IEnumName>(list);
}

// For example "Roads(Lanes Signs) Owners>Owners_1", where Owners_1 is a new name in the target workspace.
inline std::string outline(const Ref<IEnumNameMapping>& mappings) {
  std::string text;
  check(mappings->Reset());
  for (const auto& mapping : itemsOf(mappings)) {
    const std::string name = named::nameOf(ask(*mapping, &INameMapping::get_SourceName));
    const std::string target = toUtf8(ask(*mapping, &INameMapping::get_TargetName).view());
    text += (text.empty() ? "" : " ") + name + (target == name ? "" : ">" + target);
    if (const auto members = ask(*mapping, &INameMapping::get_Members)) text += "(" + outline(members) + ")";
  }
  return text;
}

}  // namespace vorn::mapped
