/*
 * Keeps the contingent values of a layer as a list ordered by id and changes them when callers
 * add, update or remove values or when a field group changes. Add numbers the values in ascending
 * order, and find depends on that order for its binary search, so any new code that fills the list
 * must keep it. The methods for field groups pick the values by group name and edit their
 * combinations in place, although the values were added as read-only.
 */
#include "schema/contingent/contingent_value_set.h"

#include <algorithm>

#include <vorn/collections.h>

#include "core/errors.h"
#include "framework/collections/enumerators.h"
#include "framework/text/text.h"

namespace vorn {
namespace {

class EnumContingentValue final
    : public enumerators::List<EnumContingentValue, IEnumContingentValue, Ref<IContingentValue>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"F8D24926-6DF7-4F61-828B-BCD513228E0F"},
                                   .name = u"EnumContingentValue"};
  using List::List;
};

std::vector<BString> allOf(IEnumBSTR& texts) {
  std::vector<BString> all;
  // The caller may already have read from the enumerator, so it is rewound to get all of the
  // names.
  check(texts.Reset());
  for (BString text; fetched(texts.Next(text.out()));) all.push_back(std::move(text));
  return all;
}

// Returns each field's previous position, or -1 for a field that was added.
std::vector<int32_t> previousPositions(std::vector<BString> oldNames, const std::vector<BString>& newNames) {
  // For old names A, B, C and new names C, X, A the result is 2, -1, 0. Case is ignored and a null
  // name matches nothing. The old names are taken by value because matched ones are blanked: with
  // one old A and two new ones, the result is 0, -1.
  std::vector<int32_t> positions;
  for (const BString& name : newNames) {
    const auto found = std::ranges::find_if(
        oldNames, [&](const BString& old) { return old && name && wcsicmp(old.view(), name.view()) == 0; });
    positions.push_back(found == oldNames.end() ? -1 : static_cast<int32_t>(found - oldNames.begin()));
    if (found != oldNames.end()) *found = BString();  // each old position is used once
  }
  return positions;
}

}  // namespace

ContingentValueSet::Values::iterator ContingentValueSet::find(int32_t id) noexcept {
  // lower_bound gives the first id that is not smaller, so the id must be compared again: among 1,
  // 2, 4, a search for 3 stops at 4 and must report nothing found.
  const auto found = std::ranges::lower_bound(values_, id, {}, idOf);
  return found != values_.end() && idOf(*found) == id ? found : values_.end();
}

HRESULT ContingentValueSet::Add(IContingentValue* value) noexcept {
  const auto* given = implementationOf<ContingentValue>(value);
  if (!given) return E_INVALIDARG;
  // Stops before lastId_ + 1 would overflow.
  if (lastId_ == INT32_MAX) return refuse<IContingentValueSet>(E_FAIL, u"No id is left for another value.");
  return guard([&] {
    // The set keeps its own copy under a new id. The caller's object is not changed, and whatever
    // id it had is ignored.
    Combination copy = given->combination;
    copy.id = lastId_ + 1;
    values_.push_back(make<ContingentValue, IContingentValue>(std::move(copy), true));
    // Counted only after the value is in the list, so a failed Add uses up no id. Remove does not
    // lower it, so an id is not given out again until Clear.
    ++lastId_;
  });
}

HRESULT ContingentValueSet::Update(IContingentValue* value) noexcept {
  const auto* given = implementationOf<ContingentValue>(value);
  if (!given) return E_INVALIDARG;
  const auto found = find(given->combination.id);
  if (found == values_.end()) return error::ContingentValueNotFound;
  // Puts a new object in place of the old one instead of editing it, so the object held before
  // stays as it was. The id is the same, which keeps the list in order.
  return guard([&] { *found = make<ContingentValue, IContingentValue>(given->combination, given->isReadOnly); });
}

HRESULT ContingentValueSet::Remove(int32_t id) noexcept {
  const auto found = find(id);
  if (found == values_.end()) return error::ContingentValueNotFound;
  values_.erase(found);
  return S_OK;
}

HRESULT ContingentValueSet::get_ContingentValues(IEnumContingentValue** values) noexcept {
  return produce(values, [&] { return make<EnumContingentValue, IEnumContingentValue>(values_); });
}

HRESULT ContingentValueSet::Clear() noexcept {
  values_.clear();
  // Numbering starts again, so the next value added gets id 1.
  lastId_ = 0;
  return S_OK;
}

// --- Updates after a field group has changed ---------------------------------------------------------

template <class Change>
HRESULT ContingentValueSet::changeGroup(BSTR name, Change change) noexcept {
  if (view(name).empty()) return E_INVALIDARG;
  return guard([&] {
    // Goes through own() to the implementation, because the edit interface is hidden on read-only
    // values.
    for (const auto& value : values_)
      if (own(value).combination.isOfGroup(view(name))) change(own(value).combination);
  });
}

// A value for which the index is out of range is left unchanged.
HRESULT ContingentValueSet::InsertField(BSTR fieldGroupName, int32_t index) noexcept {
  return changeGroup(fieldGroupName, [&](Combination& value) {
    // An index equal to the number of fields appends: with two fields, 2 adds a third, while 3 is
    // skipped. The new field starts with kind any.
    if (index >= 0 && index <= std::ssize(value.fields)) value.fields.emplace(value.fields.begin() + index);
  });
}

HRESULT ContingentValueSet::RemoveField(BSTR fieldGroupName, int32_t index) noexcept {
  return changeGroup(fieldGroupName, [&](Combination& value) {
    if (index >= 0 && index < std::ssize(value.fields)) value.fields.erase(value.fields.begin() + index);
  });
}

HRESULT ContingentValueSet::ReorderFields(BSTR fieldGroupName, IEnumBSTR* oldFieldNames,
                                          IEnumBSTR* newFieldNames) noexcept {
  if (view(fieldGroupName).empty()) return E_INVALIDARG;
  // Without both lists there is no mapping to apply, so the values stay as they are and the call
  // succeeds.
  if (!oldFieldNames || !newFieldNames) return S_OK;
  std::vector<int32_t> positions;
  // The mapping is worked out once, before any value is touched, so a failing enumerator leaves
  // the whole set unchanged.
  RETURN_IF_FAILED(guard([&] { positions = previousPositions(allOf(*oldFieldNames), allOf(*newFieldNames)); }));
  return changeGroup(fieldGroupName, [&](Combination& value) {
    // With positions 2, -1, 0 the fields a, b, c become c, any, a: an added field keeps the
    // default, and a field missing from the new names is dropped. Moving the fields out is sound
    // because each old position occurs at most once.
    std::vector<FieldContingency> fields(positions.size());
    for (size_t i = 0; i < positions.size(); ++i)
      if (positions[i] >= 0 && positions[i] < std::ssize(value.fields))
        fields[i] = std::move(value.fields[positions[i]]);
    value.fields = std::move(fields);
  });
}

HRESULT ContingentValueSet::DeleteFieldGroup(BSTR fieldGroupName) noexcept {
  if (view(fieldGroupName).empty()) return E_INVALIDARG;
  std::erase_if(values_, [&](const auto& value) {
    return wcsicmp(own(value).combination.fieldGroup.view(), view(fieldGroupName)) == 0;
  });
  return S_OK;
}

HRESULT ContingentValueSet::RenameFieldGroup(BSTR oldName, BSTR newName) noexcept {
  if (view(oldName).empty() || view(newName).empty()) return E_INVALIDARG;
  return guard([&] {
    // Created once, so all renamed values share the same characters.
    const SharedString name(view(newName));
    for (const auto& value : values_) {
      SharedString& group = own(value).combination.fieldGroup;
      if (wcsicmp(group.view(), view(oldName)) == 0) group = name;
    }
  });
}

}  // namespace vorn
