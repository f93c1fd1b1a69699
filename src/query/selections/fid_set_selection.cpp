// The selection that keeps ObjectIDs, or GlobalIDs, in memory. It works with any table.
#include <unordered_set>

#include <vorn/collections.h>

#include "core/schema/field_lookup.h"
#include "core/schema/guid_braces.h"
#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "core/tables/write_watch.h"
#include "core/workspace/workspaces.h"
#include "framework/text/text.h"
#include "platform/values/guid_text.h"
#include "platform/values/variant.h"
#include "query/selections/selection_base.h"

namespace vorn::selections {
namespace {

// Holds GlobalIDs as strings and derives the ObjectIDs from them when they are needed. Counting,
// enumeration, search and heldIds() go through rows(), so they agree on which rows exist. A
// GlobalID without a row stays in the set but adds nothing to count(). Methods that change the
// selection by ObjectID throw, because the ObjectIDs are a result here and not what is stored.
class GlobalIdStore final : public IdStore {
 public:
  explicit GlobalIdStore(ITable* table) : table_(table), watch_(query<ITableWriteCounts>(table)) {
    check(create(CLSID_StringSet, set_));
  }
  const Ref<IStringSet>& set() const noexcept { return set_; }
  Ref<IStringSetExport> exported() const noexcept { return query<IStringSetExport>(set_); }

  // Narrows the fields on a copy of the filter, because the caller still owns the original and its
  // field list.
  void addMatches(IQueryFilter* filter, vornSelectionOption option) {
    const RowRequest request{table_, copyOfFilter(filter)};
    check(request.filter->put_SubFields(fieldName()));
    const int32_t field = fieldIndex();
    const Ref<ICursor> cursor = searchTable(request);
    for (Ref<IRow> row; fetchRow(*cursor, row);) {
      const Variant globalId = valueAt(*row, field);
      // A matching row without a GlobalID ends the call with an error, whereas findRows() passes
      // over such a row.
      if (globalId.vt != VT_BSTR) throw Failure(E_UNEXPECTED);
      check(set_->Add(globalId.bstrVal));
      if (option == vornSelectionOptionFirst) break;
    }
  }

  // Asks the strings, not the rows: with two GlobalIDs whose rows are both deleted, count() is 0
  // but the store is not empty.
  bool isEmpty() const { return ask(*exported(), &IStringSetExport::get_Count) == 0; }

  int64_t count() override { return ask(rows(), &IFIDSet::Count); }
  void add(IdSpan) override { throwHoldsGlobalIds(); }
  void remove(IdSpan) override { throwHoldsGlobalIds(); }
  bool followsRows() const noexcept override { return false; }  // rows() notices deleted and restored rows itself
  void hide(IdSpan) override { throwHoldsGlobalIds(); }
  void show(IdSpan) override { throwHoldsGlobalIds(); }
  std::shared_ptr<IdStore> combined(vornSetOperation, ISelectionSetImpl&, bool) override { throwHoldsGlobalIds(); }

  Ref<IEnumIDs> enumerate() override {
    // The captured `owner` keeps the store alive for as long as the enumerator may call the
    // function again; `this` alone would not.
    return enumerateList([this, owner = shared_from_this()] { return readIds(rows()); });
  }
  // A caller may keep this set: a later search puts a new set in rows_ and does not refill the old
  // one.
  Ref<IFIDSet> heldIds() override { return &rows(); }
  // The cursor is read-only, also for Update.
  Ref<ICursor> search(const RowRequest& request) override {
    return searchIds({request.table, request.filter, request.recycling}, rows());
  }

 private:
  // Returns the ObjectIDs of the rows, and searches for them only if they may have changed.
  IFIDSet& rows() {
    const int32_t globalIdCount = ask(*exported(), &IStringSetExport::get_Count);
    // Because strings are not removed, equal counts mean equal sets. If rows_ was found for 3
    // GlobalIDs and a new one is added, the count of 4 starts a search; adding one that is already
    // present leaves 3 and the rows are reused.
    if (!rows_ || globalIdCount != foundCount_ || watch_.mayHaveChanged()) {
      // Dropped first, so that a search that throws leaves null and the next call searches again.
      // The watch restarts before the search, not after it, so that a write during the search
      // still counts as a change.
      rows_ = nullptr;
      watch_.restart();
      rows_ = idSetOf(findRows());
      foundCount_ = globalIdCount;
    }
    return *rows_;
  }
  // An index can find the rows of a short list. For a long one, reading all rows once takes less time.
  Ids findRows() const {
    Variant globalIds;
    check(exported()->ToArray(&globalIds.parray));
    // The type is set after ToArray has succeeded; from then on the variant is a valid array of
    // strings and owns it.
    globalIds.vt = VT_ARRAY | VT_BSTR;
    // Holds views into the strings of `globalIds`, which must therefore outlive it. Comparing
    // without regard to case lets a GlobalID match when the table writes its letters differently.
    std::unordered_set<std::u16string_view, FoldCaseHash, FoldCaseEqual> wanted;
    MultiPartStringList lists;
    for (const BSTR globalId : elementsOf<BSTR>(globalIds)) {
      wanted.insert(view(globalId));
      lists.Add(sqlText(view(globalId)));
    }
    Ids ids;
    // Without GlobalIDs no row can match, so the table is not searched.
    if (wanted.empty()) return ids;
    const RowRequest request{table_, copyOfFilter(nullptr)};
    fetchOnlyIds(request);
    const std::u16string field = columnInClause(*table_, fieldName().view());
    // A single part means that the whole list fits into one IN clause. With more parts the
    // condition is left out and the rows are compared here.
    if (lists.GetStringLists().size() == 1)
      return readIds(*searchConditions(request, {field + u" IN (" + lists.GetStringLists().front() + u")"}));
    // The request fetches just the ids up to this point, but the comparison below also needs the
    // GlobalID.
    check(request.filter->AddField(fieldName()));
    const int32_t column = fieldIndex();
    const Ref<ICursor> cursor = searchTable(request);
    for (Ref<IRow> row; fetchRow(*cursor, row);) {
      const Variant globalId = valueAt(*row, column);
      // Rows with a null GlobalID are skipped. If two rows share a wanted GlobalID, both ObjectIDs
      // are returned.
      if (globalId.vt == VT_BSTR && wanted.contains(view(globalId.bstrVal))) ids.push_back(objectIdOf(*row));
    }
    return ids;
  }

  // A joined table has fields of the type GlobalID, but they identify the rows of its sources. So a table that can name
  // its own field is asked.
  int32_t fieldIndex() const {
    const Ref<IFields> fields = ask(*table_, &ITable::get_Fields);
    const auto described = query<IGlobalIDClass>(table_);
    const int32_t field = described
                              ? fieldIndexOf(*fields, ask(*described, &IGlobalIDClass::get_GlobalIDFieldName).view())
                              : firstIndexOfType(*fields, vornFieldTypeGlobalID);
    if (field < 0) throw Failure(error::FieldNotFound, u"The table has no GlobalID field.");
    return field;
  }
  // Takes the name from the field that fieldIndex() chose, so the condition, the fetched field and
  // the column that is read refer to the same one.
  BString fieldName() const {
    return ask(*fieldAt(*ask(*table_, &ITable::get_Fields), fieldIndex()), &IField::get_Name);
  }

  const Ref<ITable> table_;
  Ref<IStringSet> set_;
  // The rows that have the GlobalIDs, null until they are needed. The set of strings can only grow.
  Ref<IFIDSet> rows_;
  int32_t foundCount_ = 0;  // of the GlobalIDs for which rows_ was found
  WriteWatch watch_;
};

constexpr SelectionRules kFidSetRules{.nullOperand = E_INVALIDARG, .setUpKeepsRows = true};

}  // namespace
}  // namespace vorn::selections

namespace vorn {

class FIDSetSelection final : public Implements<FIDSetSelection, IFIDSetSelectionImpl, ISelectionSetNative,
                                                Extends<selections::SelectionBase>> {
  using GlobalIdStore = selections::GlobalIdStore;

 public:
  static constexpr ClassInfo about{.clsid = CLSID_FIDSetSelection, .name = u"FIDSetSelection"};
  FIDSetSelection() noexcept : Implements(selections::kFidSetRules) {}

  // Handles GlobalIDs here and leaves the other types to the base class, as well as a null table,
  // so that this error is answered in one place.
  HRESULT Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
               IWorkspace* container) noexcept override {
    if (!table || type != vornSelectionTypeGlobalIDs)
      return SelectionBase::Init(table, filter, type, option, container);
    return guard([&] {
      setUp({table, container}, [&] {
        const auto store = std::make_shared<GlobalIdStore>(table);
        // With the option None the store starts empty, and the filter is ignored; the AddGlobalID
        // methods can fill it later.
        if (option != vornSelectionOptionNone) store->addMatches(filter, option);
        return store;
      });
    });
  }
  HRESULT get_IDTable(ITable** table) noexcept override { return get_Target(table); }

  HRESULT AddGlobalID(BSTR globalId) noexcept override {
    return addGlobalIds(std::span(&globalId, 1), [](BSTR text) { return view(text); });
  }
  HRESULT AddGlobalIDs(int32_t count, SAFEARRAY* globalIds) noexcept override {
    if (!globalIds) return E_POINTER;
    // The type is tested before the data is read as BSTR pointers, and the count must equal the
    // length of the array, so the span below cannot run past its end.
    if (globalIds->type != VT_BSTR || int64_t{globalIds->count} != count) return E_INVALIDARG;
    return addGlobalIds(std::span(static_cast<BSTR*>(globalIds->data), count), [](BSTR text) { return view(text); });
  }
  HRESULT get_GlobalIDs(SAFEARRAY** globalIds) noexcept override {
    RETURN_IF_FAILED(clearOut(globalIds));
    // An empty set of GlobalIDs is answered with E_FAIL, like a selection that holds ObjectIDs or
    // rows.
    return guard([&] { return hasGlobalIds() ? storeAs<GlobalIdStore>()->exported()->ToArray(globalIds) : E_FAIL; });
  }
  HRESULT RemoveGlobalIDs(int32_t, SAFEARRAY*) noexcept override { return refuseRemoval(); }

  HRESULT AddGlobalIDTexts(const std::vector<const char16_t*>& globalIds) noexcept override {
    return addGlobalIds(globalIds, std::identity());
  }
  HRESULT AddGlobalIDStrings(const std::vector<std::u16string>& globalIds) noexcept override {
    return addGlobalIds(globalIds, std::identity());
  }
  HRESULT AddGlobalIDGuids(const std::vector<Guid>& globalIds) noexcept override {
    return addGlobalIds(globalIds, FormatGuidString);
  }
  HRESULT Reserved6() noexcept override { return refuseRemoval(); }
  HRESULT Reserved7() noexcept override { return refuseRemoval(); }
  HRESULT Reserved8() noexcept override { return refuseRemoval(); }

  HRESULT get_HoldsRows(VARIANT_BOOL* inRowMode) noexcept override { return get_InMemory(inRowMode); }
  // Hands out the store's own set, after hiding deleted rows. The result is null if the selection
  // holds GlobalIDs, and FidSetStore::combined() relies on that null to refuse such an operand.
  HRESULT get_IDSet(IFIDSet** ids) noexcept override {
    return produce(ids, [&] {
      followRows();
      const auto* store = storeAs<selections::FidSetStore>();
      return store ? store->set() : nullptr;
    });
  }
  HRESULT get_GlobalIDSet(IStringSet** globalIds) noexcept override {
    const auto* store = storeAs<GlobalIdStore>();
    return answer(globalIds, store ? store->set() : nullptr);
  }
  HRESULT get_NoGlobalIDs(VARIANT_BOOL* hasNone) noexcept override {
    return produce(hasNone, [&] { return !hasGlobalIds(); });
  }

 private:
  Ref<SelectionBase> newSelection() const override { return make<FIDSetSelection, SelectionBase>(); }
  std::shared_ptr<selections::IdStore> newStore(const selections::Target&, selections::IdSpan ids) const override {
    return std::make_shared<selections::FidSetStore>(selections::idSetOf(ids));
  }
  // Throws for an operand of another class, whose ids could not be asked for through
  // IFIDSetSelectionImpl.
  bool operandHoldsRows(ISelectionSet& other) const override {
    const auto same = query<IFIDSetSelectionImpl>(&other);
    if (!same) throw Failure(E_NOINTERFACE, selections::kOtherClass);
    return ask(*same, &IFIDSetSelectionImpl::get_HoldsRows);
  }

  bool hasGlobalIds() const {
    auto* const store = storeAs<GlobalIdStore>();
    return store && !store->isEmpty();
  }
  // Fails in both cases: E_NOTIMPL if there are GlobalIDs that could have been removed, otherwise
  // E_FAIL.
  HRESULT refuseRemoval() const noexcept {
    return guard([&] { return hasGlobalIds() ? E_NOTIMPL : E_FAIL; });
  }
  // Each caller passes the function that turns its kind of element into text. An empty list
  // succeeds in every mode, so the store is required just for a list with elements.
  template <class List, class ToText>
  HRESULT addGlobalIds(const List& globalIds, ToText toText) noexcept {
    return guard([&] {
      const auto* store = storeAs<GlobalIdStore>();
      if (!store && !globalIds.empty()) throw Failure(error::NotSupported, u"The selection does not hold GlobalIDs.");
      // The strings are added one at a time, so those before a failing one stay in the set.
      for (const auto& globalId : globalIds)
        check(store->set()->Add(BString(GDBReplicationUtil::EnsureGuidBraces(toText(globalId)))));
    });
  }
};

}  // namespace vorn
