/*
 * Keeps an ordered, searchable list of name mappings, in which the mapping of a feature dataset
 * holds a nested list of its own. Positions tie the three maps together: one gives the order, one
 * the lookup by name, and one the nested lists that searches and removals descend into. Adding
 * looks for a duplicate with the same lookup, maps the contents of a feature dataset and then
 * appends. AddRelated opens the mapped datasets and passes what is connected to them through Add
 * again.
 */
#include "core/transfer/name_mappings.h"

#include <algorithm>

#include <vorn/errors.h>
#include <vorn/relationships.h>

#include "core/errors.h"
#include "core/relationships/relationship_ends.h"
#include "core/transfer/mapped_datasets.h"
#include "core/workspace/workspaces.h"
#include "platform/or_throw.h"

namespace vorn {

// --- A mapping -----------------------------------------------------------------------------------

NameMapping::NameMapping(IName* source, int32_t classId) : source_(source), classId_(classId) {
  // A source that is neither a dataset nor a domain keeps an empty name, and `add` then skips the
  // check for duplicates.
  if (const auto dataset = query<IDatasetName>(source)) {
    name_ = ask(*dataset, &IDatasetName::get_Name).str();
    type_ = ask(*dataset, &IDatasetName::get_Type);
  } else if (const auto domain = query<IDomain>(source)) {
    name_ = ask(*domain, &IDomain::get_Name).str();
  }
  targetName_ = name_;
}

// Reads the ID from the source when it is first needed and keeps it. A table that no longer exists
// is tolerated, so one such mapping does not end a search by ID through the whole list.
int32_t NameMapping::classId() {
  if (const auto name = classId_ < 0 ? query<IObjectClassName>(source_) : nullptr)
    checkExcept<error::TableNotFound>(name->get_ObjectClassID(&classId_));
  return classId_;
}

HRESULT NameMapping::get_Members(IEnumNameMapping** members) noexcept { return answer(members, members_); }

// --- The list ------------------------------------------------------------------------------------

void NameMappings::append(Ref<NameMapping> mapping) {
  // Positions grow and are not reused after a removal, so whatever is appended during a walk with
  // Next comes later in that walk.
  const Position position = last_ + 1;
  if (mapping->members()) members_.emplace(position, mapping->members());
  byName_.emplace(mapping->name(), position);
  // The move has to follow the lines that still read `mapping`.
  mappings_.emplace(position, std::move(mapping));
  last_ = position;
}

bool NameMappings::remove(const NameMapping& mapping) noexcept {
  const auto [begin, end] = byName_.equal_range(mapping.name());
  // Compares addresses, because mappings of different types can share a name. `at` would throw
  // inside a noexcept function, so each position in `byName_` must also exist in `mappings_`.
  const auto entry =
      std::find_if(begin, end, [&](const auto& each) { return mappings_.at(each.second).get() == &mapping; });
  if (entry == end)
    return std::ranges::any_of(members_, [&](const auto& each) { return each.second->remove(mapping); });
  const Position position = entry->second;
  byName_.erase(entry);
  members_.erase(position);
  mappings_.erase(position);
  return true;
}

HRESULT NameMappings::Remove(INameMapping* mapping) noexcept {
  if (!mapping) return E_POINTER;
  // This reference keeps the object alive while the list drops its own.
  const Ref<NameMapping> removed = implementationOf<NameMapping>(mapping);
  return removed && remove(*removed) ? S_OK : S_FALSE;
}

HRESULT NameMappings::Next(INameMapping** mapping) noexcept {
  RETURN_IF_FAILED(clearOut(mapping));
  // Searching by position instead of keeping an iterator lets mappings come and go during a walk.
  // If 2 was returned last and 3 has been removed since, this finds 4.
  const auto next = mappings_.upper_bound(position_);
  if (next == mappings_.end()) return S_FALSE;
  position_ = next->first;
  return answer(mapping, next->second);
}

// --- Lookups -------------------------------------------------------------------------------------

NameMapping* NameMappings::find(std::u16string_view name, std::optional<vornDatasetType> type) const noexcept {
  const auto [begin, end] = byName_.equal_range(name);
  for (auto entry = begin; entry != end; ++entry) {
    NameMapping* const mapping = mappings_.at(entry->second).get();
    // Without a type, the mapping's own type is compared with itself, so the first mapping of that
    // name matches.
    if (mapping->type() == type.value_or(mapping->type())) return mapping;
  }
  for (const auto& [position, members] : members_)
    if (NameMapping* const member = members->find(name, type)) return member;
  return nullptr;
}

NameMapping* NameMappings::find(int32_t classId, vornDatasetType type) const {
  // The type is compared first because classId() may have to ask the source.
  for (const auto& [position, mapping] : mappings_)
    if (mapping->type() == type && mapping->classId() == classId) return mapping.get();
  for (const auto& [position, members] : members_)
    if (NameMapping* const member = members->find(classId, type)) return member;
  return nullptr;
}

HRESULT NameMappings::FindByNameAndType(BSTR name, vornDatasetType type, INameMapping** mapping) noexcept {
  RETURN_IF_FAILED(answer(mapping, find(view(name), type)));
  return *mapping ? S_OK : S_FALSE;
}
HRESULT NameMappings::FindByName(BSTR name, INameMapping** mapping) noexcept {
  RETURN_IF_FAILED(answer(mapping, find(view(name), std::nullopt)));
  return *mapping ? S_OK : S_FALSE;
}
HRESULT NameMappings::FindByClassID(int32_t classId, vornDatasetType type, INameMapping** mapping) noexcept {
  RETURN_IF_FAILED(clearOut(mapping));
  // -1 stands for an unknown ID and would otherwise match a mapping that has none.
  if (classId < 0) return S_FALSE;
  return attempt<INameMappingEdit>([&] {
    check(answer(mapping, find(classId, type)));
    return *mapping ? S_OK : S_FALSE;
  });
}

// --- Adding --------------------------------------------------------------------------------------

HRESULT NameMappings::add(IName* name, int32_t classId, bool withContents) noexcept {
  if (!name) return E_POINTER;
  return attempt<INameMappingEdit>([&] {
    auto mapping = Ref<NameMapping>::adopt(new NameMapping(name, classId));
    if (!mapping->name().empty() && find(mapping->name(), mapping->type())) return S_FALSE;
    // The members must be set before `append`, which enters the nested list in `members_` only if
    // it is already there.
    if (withContents && mapping->type() == vornDTFeatureDataset)
      mapping->setMembers(mapContents(*queryOrThrow<IDatasetName>(name)));
    append(std::move(mapping));
    return S_OK;
  });
}

Ref<NameMappings> NameMappings::mapContents(IDatasetName& featureDataset) {
  auto members = Ref<NameMappings>::adopt(new NameMappings);
  const auto contents = ask(featureDataset, &IDatasetName::get_SubsetNames);
  for (Ref<IDatasetName> name; contents && fetched(contents->Next(name.out()));) {
    auto member = Ref<NameMapping>::adopt(new NameMapping(queryOrThrow<IName>(name).get(), -1));
    const bool groupsClasses = member->type() == vornDTTopology || member->type() == vornDTGeometricNetwork;
    // This reads the model type while the feature dataset is being added, so setting ModelType
    // afterwards does not change which members it has.
    if (groupsClasses && modelType_ == vornReplicaModelRestricted) continue;
    // A mapping that exists already moves into the feature dataset, which preserves its target
    // name. `mapped` holds it between its removal from the old list and the append below.
    if (const Ref<NameMapping> mapped = find(member->name(), member->type())) {
      remove(*mapped);
      member = mapped;
    }
    members->append(std::move(member));
  }
  return members;
}

HRESULT NameMappings::AddRelated(IUnknown* workspace) noexcept {
  if (!workspace) return E_POINTER;
  return attempt<INameMappingEdit>([&] {
    // The walks also reach the mappings that are added meanwhile.
    const auto forEachDataset = [&](bool areClasses, void (NameMappings::*add)(IUnknown*)) {
      // The walk resets and advances the position that Next uses, so a client's own enumeration
      // does not survive this call.
      walkMappings(*this, [&](INameMapping& mapping) {
        const MappedDataset source(mapping);
        // Returning true for a skipped mapping still lets the walk descend into its members, which
        // is how the contents of a feature dataset are reached.
        if (source.isClass() != areClasses || source.type == vornDTFeatureDataset) return true;
        const auto dataset = source.tryToOpen();
        if (sameObject(workspaceOfTable(dataset.get()).get(), workspace)) (this->*add)(dataset.get());
        return true;
      });
    };
    // The order matters: this walk adds the classes that relationship classes, topologies and
    // networks refer to, and the next one then finds them as origins and destinations.
    forEachDataset(false, &NameMappings::addClassesOf);
    forEachDataset(true, &NameMappings::addRelationshipClassesFrom);
  });
}

void NameMappings::addClassesOf(IUnknown* dataset) {
  for (const auto& connected : classesOf(dataset))
    check(Add(ask(*queryOrThrow<IDataset>(connected), &IDataset::get_FullName).get(), -1));
}

void NameMappings::addRelationshipClassesFrom(IUnknown* origin) {
  const auto objectClass = query<IObjectClass>(origin);
  if (!objectClass) return;
  for (const auto& each : relationshipClassesOf(*objectClass, vornRelRoleOrigin)) {
    const auto destination = queryOrThrow<IDataset>(ask(*each, &IRelationshipClass::get_DestinationClass));
    // The origin comes from a mapping, so this check ensures that both ends are mapped before the
    // relationship class is added.
    if (find(ask(*destination, &IDataset::get_Name).view(), ask(*destination, &IDataset::get_Type)))
      check(Add(ask(*queryOrThrow<IDataset>(each), &IDataset::get_FullName).get(), -1));
  }
}

}  // namespace vorn
