/*
 * Describes a table by its name, its subtypes and the domains of their fields, and stores what an
 * editor changes in those domains. The rules are kept in a map from a subtype code and a field
 * position to a domain name. describeRules turns the map into objects, and rulesIn turns the
 * objects back into a map. EditDataElement compares the maps from before and after the edit and
 * writes only the differences.
 */
#include "storage/table/table_description.h"

#include <set>

#include <vorn/collections.h>

#include "core/catalog/catalog.h"
#include "platform/or_throw.h"
#include "storage/table/table.h"

namespace vorn::storage {

Ref<IDataElement> TableDescription::describeRules(const SubtypeDomains& rules) {
  std::set<int32_t> codes;
  // Without a subtype field the whole table is described under code 0, even if it has no rules.
  if (schema()->subtype < 0) codes.insert(0);
  for (const Subtype& subtype : schema()->subtypes) codes.insert(subtype.code);
  // A rule can have a code that is not among the subtypes. Without an entry for it, the rule would
  // be missing after an edit and be deleted.
  for (const auto& [place, domain] : rules) codes.insert(place.first);

  const auto subtypes = createOrThrow<IArray>(CLSID_Array);
  for (const int32_t code : codes) {
    const auto infos = createOrThrow<IArray>(CLSID_Array);
    for (const auto& [place, domain] : rules) {
      if (place.first != code) continue;
      const auto info = createOrThrow<ISubtypeFieldInfo>(CLSID_SubtypeFieldInfo);
      check(info->put_FieldName(BString(schema()->fields[place.second].name)));
      check(info->put_DomainName(BString(domain)));
      check(infos->Add(info.get()));
    }
    const auto subtype = createOrThrow<ISubtypeDescription>(CLSID_SubtypeDescription);
    check(subtype->put_SubtypeCode(code));
    check(queryOrThrow<ISubtypeFieldInfos>(subtype)->putref_FieldInfos(infos.get()));
    check(subtypes->Add(subtype.get()));
  }
  auto element = createOrThrow<IDataElement>(CLSID_TableDataElement);
  check(element->put_Name(BString(schema()->name)));
  check(queryOrThrow<IDataElementSubtypes>(element)->putref_Subtypes(subtypes.get()));
  return element;
}

SubtypeDomains TableDescription::rulesIn(IDataElement& element) {
  SubtypeDomains rules;
  for (const auto& [code, field, domain] :
       GdbCatalogUtil::subtypeDomainsIn(*queryOrThrow<IDataElementSubtypes>(&element)))
    rules[{code, table().requireField(field.view())}] = domain.str();
  return rules;
}

HRESULT TableDescription::get_DataElement(IDataElement** element) noexcept {
  return produce<IClassDataElement>(element, [&] {
    table().refresh();
    return describeRules(loadSubtypeDomains(connection(), *schema()));
  });
}

// The table's schema version stays the same, so its open cursors stay valid.
HRESULT TableDescription::EditDataElement(IDataElementEditor* editor) noexcept {
  if (!editor) return E_POINTER;
  return attempt<IClassDataElement>([&] {
    table().changeSchema(ClassChange::Settings, [&] {
      // Rules are stored under the class id, so a table without one has no place for them.
      if (schema()->id < 0) throw Failure(error::ClassNotRegistered, schema()->name);
      const SubtypeDomains before = loadSubtypeDomains(connection(), *schema());
      const auto element = describeRules(before);
      // The editor changes the element in place. If it fails, the throw comes before any rule is
      // written.
      check(editor->Edit(element.get()));
      const SubtypeDomains after = rulesIn(*element);
      const auto isSameIn = [](const SubtypeDomains& rules, const auto& rule) {
        const auto found = rules.find(rule.first);
        return found != rules.end() && found->second == rule.second;
      };
      // Deletions come first because a changed domain counts as a difference in both loops. If the
      // rule for code 2 and field 5 changes from domain A to B, it is deleted and then added with
      // B. In the other order, the deletion, which names only code and field, would also match the
      // new rule.
      for (const auto& rule : before)
        if (!isSameIn(after, rule))
          deleteAttributeRules(connection(), schema()->id, rule.first.first, schema()->fields[rule.first.second].name);
      for (const auto& rule : after)
        if (!isSameIn(before, rule))
          addAttributeRule(connection(), schema()->id, rule.first.first, schema()->fields[rule.first.second].name,
                           rule.second);
    });
  });
}

}  // namespace vorn::storage
