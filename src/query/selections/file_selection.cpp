// The selection for tables whose ObjectIDs are record numbers. It keeps one bit for each record, and relies on the
// table to evaluate FID sets.
#include <algorithm>
#include <utility>

#include <vorn/record_number_set.h>

#include "platform/or_throw.h"
#include "query/selections/selection_base.h"

namespace vorn::selections {
namespace {

// Looks at one set through two interfaces: the base class uses it as an IFIDSet, this class as an
// IRecordNumberSet. A change through either is therefore seen through the other.
class RecordNumberStore final : public IdSetStore {
 public:
  explicit RecordNumberStore(const Ref<IRecordNumberSet>& numbers)
      : IdSetStore(query<IFIDSet>(numbers)), numbers_(numbers) {}
  const Ref<IRecordNumberSet>& numbers() const noexcept { return numbers_; }

  // Tests the whole list before it adds anything, so a refused list changes nothing: for 5 and -1
  // it throws, and 5 is not added.
  void add(IdSpan ids) override {
    check(requireNarrowIds(ids));
    if (std::ranges::any_of(ids, [](int64_t id) { return id < 0; }))
      throw Failure(E_FAIL, u"A record number cannot be negative.");
    IdSetStore::add(ids);
  }
  Ref<ICursor> search(const RowRequest& request) override { return searchWithIdSet(request, *set()); }
  // Needs an `other` that implements IFileSelectionSetImpl, which operandHoldsRows() demands. Its
  // getter hides deleted rows before it returns the set.
  std::shared_ptr<IdStore> combined(vornSetOperation operation, ISelectionSetImpl& other, bool) override {
    const auto others = ask(*query<IFileSelectionSetImpl>(&other), &IFileSelectionSetImpl::get_RecordNumberSet);
    return std::make_shared<RecordNumberStore>(applySetOperation(operation, *numbers_, others.get()));
  }

 protected:
  // An id beyond 32 bits cannot be present, because add() refuses it, so it is skipped. A plain
  // cast would turn 2147483648 into -2147483648.
  void take(IdSpan ids) override {
    for (const int64_t id : ids)
      if (std::in_range<int32_t>(id)) check(numbers_->Remove(static_cast<int32_t>(id)));
  }

 private:
  const Ref<IRecordNumberSet> numbers_;
};

constexpr SelectionRules kFileRules{.rowFailuresAreEFail = true, .setUpKeepsRows = true};

}  // namespace
}  // namespace vorn::selections

namespace vorn {

class FileSelection final : public Implements<FileSelection, IFileSelectionSetImpl, Refuse<ISelectionSet3>,
                                              Refuse<ISelectionSetImpl2>, Extends<selections::SelectionBase>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FileSelection, .name = u"FileSelection"};
  FileSelection() noexcept : Implements(selections::kFileRules) {}

  HRESULT get_IDTable(ITable** table) noexcept override {
    RETURN_IF_FAILED(clearOut(table));
    return E_NOTIMPL;
  }
  HRESULT get_RecordNumberSet(IRecordNumberSet** ids) noexcept override {
    return produce(ids, [&] {
      followRows();
      const auto* store = storeAs<selections::RecordNumberStore>();
      // Without a store of record numbers, as in row mode, the caller gets null.
      if (!store) return Ref<IRecordNumberSet>();
      // Only callers of this method see the range, so the rows are counted only here.
      int64_t rowCount = 0;
      check(ask(*this, &ISelectionSet64::get_Target)->RowCount(nullptr, &rowCount));
      check(selections::requireNarrowCount(rowCount));
      // Record numbers start at 0, so the last one is the count minus 1: 10 rows give the range 0
      // to 9. An empty table gives -1, the end that newStore() starts with. The count was checked
      // above, so the cast loses nothing.
      check(queryOrThrow<IRecordNumberSetImpl>(store->numbers())->ExtendTo(static_cast<int32_t>(rowCount) - 1));
      return store->numbers();
    });
  }
  // IFileSelectionSetImpl has a method of this name too, and this one override answers for both
  // interfaces.
  HRESULT get_InMemory(VARIANT_BOOL* inRowMode) noexcept override { return SelectionBase::get_InMemory(inRowMode); }

 private:
  Ref<SelectionBase> newSelection() const override { return make<FileSelection, SelectionBase>(); }
  std::shared_ptr<selections::IdStore> newStore(const selections::Target&, selections::IdSpan ids) const override {
    Ref<IRecordNumberSet> numbers;
    check(create(CLSID_RecordNumberSet, numbers));
    // The range 0 to -1 is empty. The ids then go through add(), so its tests also apply to a new
    // store.
    check(numbers->Init(0, -1));
    auto store = std::make_shared<selections::RecordNumberStore>(numbers);
    store->add(ids);
    return store;
  }
  bool operandHoldsRows(ISelectionSet& other) const override {
    const auto same = query<IFileSelectionSetImpl>(&other);
    if (!same) throw Failure(E_NOINTERFACE, selections::kOtherClass);
    return ask(*same, &IFileSelectionSetImpl::get_InMemory);
  }
};

}  // namespace vorn
