// The field groups of one class, by name.
#include <algorithm>
#include <vector>

#include <vorn/collections.h>
#include <vorn/contingent_values.h>
#include <vorn/errors.h>

#include "framework/cloning/cloning.h"
#include "framework/collections/enumerators.h"
#include "framework/text/text.h"

namespace vorn {
namespace {

// Asks the group through its interface and throws if that fails, so callers must run inside guard.
BString nameOf(const Ref<IFieldGroup>& group) { return ask(*group, &IFieldGroup::get_Name); }

// The condition for joining the set: a name and at least one field.
bool isComplete(const Ref<IFieldGroup>& group) {
  int32_t count = 0;
  check(group->get_FieldCount(&count));
  return count > 0 && !nameOf(group).empty();
}

// Builds a description object with the group's name, its field names in order and its restriction
// flag. A failing step throws, so a partly filled description is not returned.
Ref<IFieldGroupDescription> describe(const Ref<IFieldGroup>& group) {
  Ref<IStringArray> names;
  check(create(CLSID_StringList, names));
  Ref<IEnumBSTR> all;
  check(group->get_FieldNames(all.out()));
  for (BString name; fetched(all->Next(name.out()));) check(names->Add(name));

  Ref<IFieldGroupDescription> description;
  check(create(CLSID_FieldGroupDescription, description));
  check(description->put_Name(nameOf(group)));
  check(description->putref_FieldNames(names.get()));
  VARIANT_BOOL isRestrictive = VARIANT_FALSE;
  check(group->get_IsRestrictive(&isRestrictive));
  // The flag is set through a separate interface. A description that lacks it causes a failure,
  // since the flag would otherwise be lost without notice.
  const auto restriction = query<IFieldGroupRestriction>(description);
  check(restriction ? restriction->put_IsRestrictive(isRestrictive) : E_NOINTERFACE);
  return description;
}

}  // namespace

// Holds references to the groups, not copies, in the order they were added. Add and Replace refuse
// incomplete groups and names already in use, ignoring case. Names are read from the groups at
// each search, so a group renamed by its owner is found under its new name.
class FieldGroupSet final : public Implements<FieldGroupSet, IFieldGroupSet, Cloned> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldGroupSet, .name = u"FieldGroupSet"};
  static constexpr CloneResults cloneResults{
      .assignNull = E_INVALIDARG, .assignForeign = E_INVALIDARG, .compareForeign = E_INVALIDARG};

  HRESULT copyTo(FieldGroupSet& target) {
    if (&target == this) return S_OK;
    // The clones are collected in a separate set and moved over at the end. If a group cannot be
    // cloned or added, the target keeps its old groups.
    const auto whole = make<FieldGroupSet, FieldGroupSet>();
    for (const auto& group : groups_) {
      const auto copy = cloneOf(group);
      if (!copy) return E_UNEXPECTED;
      RETURN_IF_FAILED(whole->Add(copy.get()));
    }
    target.groups_ = std::move(whole->groups_);
    return S_OK;
  }
  bool isEqual(FieldGroupSet& other) noexcept {
    // Groups are compared pairwise, so their order matters here, unlike the order of fields inside
    // a FieldGroup.
    return std::ranges::equal(groups_, other.groups_,
                              [](const auto& a, const auto& b) { return equalObjects(a.get(), b.get()); });
  }

  HRESULT Add(IFieldGroup* group) noexcept override {
    if (!group) return E_INVALIDARG;
    return guard([&] {
      if (!isComplete(group)) return E_UNEXPECTED;
      if (find(nameOf(group)) != groups_.end()) return error::FieldGroupExists;
      groups_.emplace_back(group);
      return S_OK;
    });
  }
  HRESULT Remove(BSTR name) noexcept override {
    if (view(name).empty()) return E_INVALIDARG;
    return guard([&] {
      const auto found = find(name);
      if (found == groups_.end()) return error::FieldGroupNotFound;
      groups_.erase(found);
      return S_OK;
    });
  }
  // The name selects the place, and the new group takes over that position in the list.
  HRESULT Replace(BSTR name, IFieldGroup* group) noexcept override {
    if (!group) return E_INVALIDARG;
    return guard([&] {
      const auto place = find(name);
      if (!isComplete(group) || place == groups_.end()) return E_INVALIDARG;
      const auto sameName = find(nameOf(group));
      // The new group may keep the name it replaces, but must not take that of another. With Roads
      // and Pipes in the set, "Roads" can be replaced by a group named ROADS or Rails, but not by
      // one named Pipes.
      if (sameName != place && sameName != groups_.end()) return E_INVALIDARG;
      *place = group;
      return S_OK;
    });
  }
  HRESULT get_FieldGroups(IEnumFieldGroup** groups) noexcept override {
    return produce(groups, [&] { return make<SimpleEnumerator2<IEnumFieldGroup>, IEnumFieldGroup>(groups_); });
  }
  HRESULT get_FieldGroup(BSTR name, IFieldGroup** group) noexcept override {
    // The output is cleared before the other checks, so a failed call does not leave an old
    // pointer in it.
    RETURN_IF_FAILED(clearOut(group));
    if (view(name).empty()) return E_INVALIDARG;
    return guard([&] {
      const auto found = find(name);
      return found == groups_.end() ? error::FieldGroupNotFound : answer(group, *found);
    });
  }
  HRESULT RemoveAll() noexcept override {
    groups_.clear();
    return S_OK;
  }
  HRESULT get_IsFieldGrouped(BSTR fieldName, VARIANT_BOOL* grouped) noexcept override {
    if (!grouped) return E_POINTER;
    if (view(fieldName).empty()) return E_INVALIDARG;
    return answer(grouped, std::ranges::any_of(groups_, [&](const auto& group) {
                    int32_t index = -1;
                    // FindField returns S_FALSE for a missing field. That is a success code, so
                    // only an exact S_OK counts as found.
                    return group->FindField(fieldName, &index) == S_OK;
                  }));
  }
  HRESULT get_Descriptions(IArray** descriptions) noexcept override {
    return produce(descriptions, [&] {
      Ref<IArray> all;
      check(create(CLSID_Array, all));
      for (const auto& group : groups_) check(all->Add(describe(group).get()));
      return all;
    });
  }

  // Checks all groups before changing any: a group that already has a field with the new name would
  // otherwise lose the old field.
  HRESULT RenameField(BSTR oldName, BSTR newName) noexcept override {
    return guard([&] {
      struct Place {
        Ref<IFieldGroupEdit> group;
        int32_t index;
      };
      std::vector<Place> places;
      // The first pass records the places and obtains the editing interfaces, which may be
      // missing. A refusal here leaves the groups unchanged.
      for (const auto& group : groups_) {
        int32_t index = -1, taken = -1;
        check(group->FindField(oldName, &index));
        // Groups without the old field are skipped, even if they contain the new name.
        if (index < 0) continue;
        check(group->FindField(newName, &taken));
        // The same index means that only the case changes, as from "height" to "HEIGHT", and that
        // is allowed.
        if (taken >= 0 && taken != index) throw Failure(E_INVALIDARG);
        places.push_back({query<IFieldGroupEdit>(group), index});
        if (!places.back().group) throw Failure(E_NOINTERFACE);
      }
      for (const auto& [group, index] : places) {
        const Variant position(index);
        // The old name must go first: InsertField refuses a name that is already present ignoring
        // case, which would block a change of case. Inserting at the same index keeps the field's
        // position.
        check(group->RemoveField(&position));
        check(group->InsertField(index, newName));
      }
    });
  }

 private:
  // Returns end() if no group has the name, ignoring case. It can throw, because it asks the
  // groups for their names.
  std::vector<Ref<IFieldGroup>>::iterator find(BSTR name) {
    return std::ranges::find_if(groups_, [&](const Ref<IFieldGroup>& group) {
      return MerivalUtil::CompareFoldCase(nameOf(group).view(), view(name)) == 0;
    });
  }

  std::vector<Ref<IFieldGroup>> groups_;
};

}  // namespace vorn
