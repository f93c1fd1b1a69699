// Maps between workspace items and the names under which they appear.
#include <map>
#include <unordered_map>

#include <vorn/class_ids.h>
#include <vorn/workspace_records.h>

#include "framework/collections/enumerators.h"
#include "framework/text/lower_case.h"
#include "framework/text/text.h"
#include "resources/texts.h"

namespace vorn {
namespace {

class EnumBSTR2 final : public enumerators::List<EnumBSTR2, IEnumBSTR, std::u16string> {
 public:
  static constexpr ClassInfo about{.name = u"EnumBSTR2"};
  using List::List;
};

}  // namespace

class WorkspaceItemToNameMap final
    : public Implements<WorkspaceItemToNameMap, Also<IWorkspaceItemToNameMap, IWorkspaceItemToNameMap3>,
                        Also<IWorkspaceItemToNameMap2, IWorkspaceItemToNameMap3>, IWorkspaceItemToNameMap3,
                        IWorkspaceItemIDToNameMap> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceItemToNameMap,
                                   .name = u"WorkspaceItemToNameMap",
                                   .errorSource = u"\"vornDuzIzidudod.WorkspaceItemToNameMap\"",
                                   .helpFile = u"\"\""};

  HRESULT Add(BSTR item, BSTR name) noexcept override {
    if (view(item).empty() || view(name).empty()) return E_INVALIDARG;
    return guard([&] {
      const bool isNew = itemToName_.try_emplace(MakeLower(view(item)), view(name)).second &&
                         nameToItem_.try_emplace(MakeLower(view(name)), view(item)).second;
      return isNew ? S_OK : refuseDuplicate(IWorkspaceItemToNameMap::iid);
    });
  }
  HRESULT GetName(BSTR item, BSTR* name) noexcept override { return findString(itemToName_, item, name); }
  HRESULT GetItem(BSTR name, BSTR* item) noexcept override { return findString(nameToItem_, name, item); }
  HRESULT get_Items(IEnumBSTR** items) noexcept override { return enumerate(&StringMap::value_type::first, items); }
  HRESULT get_Names(IEnumBSTR** names) noexcept override { return enumerate(&StringMap::value_type::second, names); }
  HRESULT GetObject(BSTR key, IUnknown** object) noexcept override { return findString(objects_, key, object); }
  HRESULT SetObject(BSTR key, IUnknown* object) noexcept override {
    if (view(key).empty()) return E_INVALIDARG;
    if (!object) return E_POINTER;
    return guard([&] { return objects_.try_emplace(MakeLower(view(key)), object).second ? S_OK : S_FALSE; });
  }

  HRESULT Add(int32_t id, BSTR name) noexcept override {
    if (id < 0 || view(name).empty()) return E_INVALIDARG;
    return guard([&] {
      return idToName_.try_emplace(id, view(name)).second ? S_OK : refuseDuplicate(IWorkspaceItemIDToNameMap::iid);
    });
  }
  HRESULT GetName(int32_t id, BSTR* name) noexcept override {
    return id < 0 ? E_INVALIDARG : find(idToName_, id, name);
  }

 private:
  template <class Value>
  using FoldCaseMap = std::unordered_map<std::u16string, Value, FoldCaseHash, FoldCaseEqual>;
  using StringMap = FoldCaseMap<std::u16string>;

  HRESULT refuseDuplicate(const Guid& iid) noexcept {
    return RaiseComError(E_INVALIDARG, text::DuplicateWorkspaceItem, nullptr, iid);
  }
  static HRESULT find(const auto& map, const auto& key, auto* out) noexcept {
    RETURN_IF_FAILED(clearOut(out));
    const auto entry = map.find(key);
    return entry == map.end() ? S_FALSE : answer(out, entry->second);
  }
  static HRESULT findString(const auto& map, BSTR key, auto* out) noexcept {
    return view(key).empty() ? E_INVALIDARG : guard([&] { return find(map, MakeLower(view(key)), out); });
  }
  HRESULT enumerate(auto member, IEnumBSTR** out) const noexcept {
    return produce(out, [&] {
      std::vector<std::u16string> strings;
      for (const auto& entry : itemToName_) strings.push_back(entry.*member);
      return make<EnumBSTR2, IEnumBSTR>(std::move(strings));
    });
  }

  StringMap itemToName_, nameToItem_;
  FoldCaseMap<Ref<IUnknown>> objects_;
  std::map<int32_t, std::u16string> idToName_;
};

}  // namespace vorn
