// Enumerates the datasets of a workspace that has a catalog: as names, as open datasets, or as item information.
#include <optional>

#include <vorn/catalog_datasets.h>
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>
#include <vorn/relationship_descriptions.h>

#include "catalog/listing/dataset_list.h"
#include "framework/events/event_log_timer.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Hands out the datasets of a workspace in one of three forms, fixed by the call that initializes
// the object. That call comes first and succeeds once: setUp reads the whole list, and the Next
// overloads then make their objects one at a time through the shared next(). Objects that were
// made are kept, and after a Reset they are returned from there instead of being made again. The
// three forms share the list, the position and the replay flag, which works because offers() is
// true for just one enumerator interface at a time.
enum class EnumKind : uint8_t { Datasets, Names, ItemInfos };

// What an enumerator has returned so far. Reset makes it start again with that.
template <class I>
class ReturnedObjects {
 public:
  // The object is stored and a second reference to it is returned, so a later replay gives out the
  // same object.
  Ref<I> add(Ref<I> object) { return objects_.emplace_back(std::move(object)); }
  std::optional<Ref<I>> at(size_t position) const {
    return position < objects_.size() ? std::optional(objects_[position]) : std::nullopt;
  }

 private:
  std::vector<Ref<I>> objects_;
};

// "<path of the workspace>\<container>"
std::u16string timerLabel(IWorkspace& workspace, std::u16string_view container) {
  // Without a container the label is just the path, with no backslash at its end.
  std::u16string label = ask(workspace, &IWorkspace::get_PathName).str();
  return container.empty() ? label : label.append(u"\\").append(container);
}

}  // namespace

class CatalogDatasetEnum final : public Implements<CatalogDatasetEnum, When<IEnumDataset>, When<IEnumDatasetName>,
                                                   When<IEnumItemInfo>, ICatalogDatasetEnumImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogDatasetEnum, .name = u"CatalogDatasetEnum"};

  bool offers(const IEnumDataset*) const noexcept { return kind_ == EnumKind::Datasets; }
  bool offers(const IEnumDatasetName*) const noexcept { return kind_ == EnumKind::Names; }
  bool offers(const IEnumItemInfo*) const noexcept { return kind_ == EnumKind::ItemInfos; }

  HRESULT Initialize(IWorkspace* workspace, VARIANT_BOOL names, IUnknown* parent) noexcept override {
    return attempt<ICatalogDatasetEnumImpl>([&] {
      BString container;
      // The parent may be an open dataset or only the name of one; another object fails with
      // E_UNEXPECTED. Null leaves the container empty.
      if (const auto dataset = query<IDataset>(parent))
        container = ask(*dataset, &IDataset::get_Name);
      else if (parent)
        container = ask(*queryOrThrow<IDatasetName>(parent, E_UNEXPECTED), &IDatasetName::get_Name);
      setUp(workspace, names ? EnumKind::Names : EnumKind::Datasets, container.view());
    });
  }
  HRESULT InitializeForItemInfos(IWorkspace* workspace, int16_t flag, BSTR container) noexcept override {
    return attempt<ICatalogDatasetEnumImpl>([&] {
      setUp(workspace, EnumKind::ItemInfos, view(container));
      itemInfoFlag_ = flag;
    });
  }

  HRESULT Next(IDatasetName** name) noexcept override {
    return produce<IEnumDatasetName>(name, [&] { return next(names_, &CatalogDatasetEnum::nameOf); });
  }
  // A dataset that cannot be opened is left out.
  HRESULT Next(IDataset** dataset) noexcept override {
    return produce<IEnumDataset>(dataset, [&]() -> std::optional<Ref<IDataset>> {
      // This goes through the names, so it is names that are kept for a replay, and datasets are
      // opened again after a Reset.
      while (const auto name = next(names_, &CatalogDatasetEnum::nameOf)) {
        Ref<IUnknown> opened;
        if (!hasValue(queryOrThrow<IName>(*name)->Open(opened.out()))) continue;
        if (auto found = query<IDataset>(opened)) return found;
      }
      return std::nullopt;
    });
  }
  HRESULT Next(IItemInfo** info) noexcept override {
    return produce<IEnumItemInfo>(info, [&] { return next(infos_, &CatalogDatasetEnum::infoOf); });
  }
  HRESULT Reset() noexcept override {
    // A Reset before the first Next must not start a replay, as nothing was returned yet. The |=
    // keeps the flag when Reset is called twice in a row and the position is already 0.
    isReplaying_ |= position_ != 0;
    position_ = 0;
    return S_OK;
  }

 private:
  void setUp(IWorkspace* workspace, EnumKind kind, std::u16string_view container) {
    if (!workspace) throw Failure(E_POINTER);
    if (workspace_) throw Failure(E_UNEXPECTED, u"The enumerator was initialized already.");
    timer_.emplace(
        EventLogTimer::Event{
            .type = 2, .name = u"Duzizidudod.EnumerateContents", .begin = u"BeginEnumerator", .end = u"EndEnumerator"},
        timerLabel(*workspace, container));
    const auto step = timer_->step(u"InitializeEnumerator");
    list_ = catalog::listDatasets(
        *workspace, container,
        kind == EnumKind::ItemInfos ? catalog::ListFields::ForItemInfos : catalog::ListFields::ForNames);
    // A set workspace_ marks the object as initialized. It is assigned only after the list was
    // read, so a failed attempt can be repeated.
    workspace_ = workspace;
    kind_ = kind;
  }

  // Returns the next object, or nothing at the end. Datasets of which `make` cannot make one are left out.
  template <class I>
  std::optional<Ref<I>> next(ReturnedObjects<I>& returned,
                             Ref<I> (CatalogDatasetEnum::*make)(const catalog::ListedDataset&)) {
    // The position counts returned objects here, not list entries. If one of five datasets was
    // left out, a replay after a full pass uses positions 0 to 3 and ends at 4.
    if (isReplaying_) return returned.at(position_++);
    // Before setUp the list is empty, so the loop is not entered and the empty timer_ is not used.
    while (position_ < list_.size()) {
      const auto step = timer_->step(u"Duzizidudod.StepEnumerator");
      Ref<I> object;
      // An exception from `make` leaves the object null. The position moves on either way, so a
      // failing dataset is not tried again.
      static_cast<void>(guard([&] { object = (this->*make)(list_[position_]); }));
      ++position_;
      if (object) return returned.add(std::move(object));
      // Clears the thread's COM error info, which would otherwise describe a dataset that was only
      // skipped.
      static_cast<void>(SetErrorInfo(0, nullptr));
    }
    return std::nullopt;
  }

  Ref<IDatasetName> nameOf(const catalog::ListedDataset& listed) {
    Ref<IDatasetName> name = listed.table;
    // A catalog item replaces the name from the table list; without an item that name stays.
    if (listed.item)
      check(queryOrThrow<IWorkspaceDescribedDatasets>(workspace_)->CreateDatasetName(listed.item.get(), name.out()));
    const VARIANT_BOOL isInCatalog = flag(listed.item != nullptr);
    if (const auto table = query<IDBTableNameImpl>(name)) check(table->put_ExtraFlag(isInCatalog));
    BString category;
    // The category is optional: if the lookup fails, the name goes out without one. Failures
    // passed to check() make next() leave the dataset out.
    if (hasValue(queryOrThrow<IWorkspaceTableNames>(workspace_)
                     ->GetCategory(ask(*name, &IDatasetName::get_Type), VARIANT_FALSE, isInCatalog, category.out())))
      check(name->put_Category(category));
    return name;
  }

  Ref<IItemInfo> infoOf(const catalog::ListedDataset& listed) {
    Ref<IItemInfo> info;
    // Only S_OK counts. Other success codes lead to the factory as well, which builds the
    // information from the name.
    if (listed.item && listed.item->get_ItemInfo(info.out()) == S_OK) return info;
    check(createOrThrow<IItemInfoFactory>(CLSID_ItemInfoFactory)
              ->CreateFromName(nameOf(listed).get(), itemInfoFlag_, info.out()));
    return info;
  }

  std::optional<EventLogTimer> timer_;
  Ref<IWorkspace> workspace_;
  EnumKind kind_ = EnumKind::Names;
  int16_t itemInfoFlag_ = 0;
  std::vector<catalog::ListedDataset> list_;
  size_t position_ = 0;  // in the list, or in the returned objects while these are replayed
  bool isReplaying_ = false;
  ReturnedObjects<IDatasetName> names_;
  ReturnedObjects<IItemInfo> infos_;
};

}  // namespace vorn
