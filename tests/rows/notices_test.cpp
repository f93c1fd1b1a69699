// Who hears of a row that is stored, and in which order: the object around the row and its table.
#include "interfaces/row_owner.h"
#include "interfaces/streams.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "rows/streets.h"

namespace vorn {
namespace {

using namespace stored;
using Calls = std::vector<std::string>;

// A host's table around a stored one. It writes down what its rows tell it.
class ListeningTable final
    : public Implements<ListeningTable, Also<IClass, ITable>, ITable, IClassRowWrite, IClassRowNotify, IDatasetEdit,
                        IClassObjectStore, IClassStoreNoticeFilter, IStoreNoticeFilterState> {
 public:
  static constexpr ClassInfo about{.name = u"ListeningTable"};
  explicit ListeningTable(Ref<ITable> table) : table_(std::move(table)) {}
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    const HRESULT own = Implements::InternalQueryInterface(iid, out);
    return own == E_NOINTERFACE ? table_->QueryInterface(iid, out) : own;
  }

  Calls calls;
  std::string failing;
  bool bracketIsOpen = false, isEdited = false, wantsNoChanges = false;

  HRESULT OpenBracket(IRow*) noexcept override { return bracketIsOpen ? S_FALSE : note("open"); }
  HRESULT OnCreating(IRow*) noexcept override { return note("creating"); }
  HRESULT OnStoring(IRow*) noexcept override { return note("storing"); }
  HRESULT CloseBracket(IRow*) noexcept override { return note("close"); }
  HRESULT OnStoringA(IObject*, void*) noexcept override { return note("storing A"); }
  HRESULT OnStoringB(IObject*, void*) noexcept override { return note("storing B"); }
  HRESULT WriteRow(IRow* row) noexcept override {
    RETURN_IF_FAILED(note("write"));
    return query<IClassRowWrite>(table_)->WriteRow(row);
  }
  HRESULT WriteRowUnnoticed(IRow*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRow(IRow* row) noexcept override { return query<IClassRowWrite>(table_)->DeleteRow(row); }
  HRESULT Reserved6() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved7() noexcept override { return E_NOTIMPL; }
  HRESULT CreateInsertCursor(VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }

  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, isEdited); }
  HRESULT get_Topology(IUnknown** topology) noexcept override { return answer(topology, controlling()); }
  HRESULT get_IsInTopology(VARIANT_BOOL* in) noexcept override { return answer(in, wantsNoChanges); }
  HRESULT get_Weight(double*) noexcept override { return E_NOTIMPL; }
  HRESULT get_XYRank(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ZRank(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_EventsValidate(VARIANT_BOOL* validate) noexcept override { return answer(validate, false); }
  HRESULT get_SkipsChangeNotices(VARIANT_BOOL* skips) noexcept override { return answer(skips, true); }

  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return table_->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return table_->get_Fields(fields); }
  HRESULT get_Indexes(IIndexes** indexes) noexcept override { return table_->get_Indexes(indexes); }
  HRESULT AddField(IField* field) noexcept override { return table_->AddField(field); }
  HRESULT DeleteField(IField* field) noexcept override { return table_->DeleteField(field); }
  HRESULT AddIndex(IIndex* index) noexcept override { return table_->AddIndex(index); }
  HRESULT DeleteIndex(IIndex* index) noexcept override { return table_->DeleteIndex(index); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return table_->get_HasOID(has); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override { return table_->get_OIDFieldName(name); }
  HRESULT get_CLSID(IUID** clsid) noexcept override { return table_->get_CLSID(clsid); }
  HRESULT get_EXTCLSID(IUID** clsid) noexcept override { return table_->get_EXTCLSID(clsid); }
  HRESULT get_Extension(IUnknown** extension) noexcept override { return table_->get_Extension(extension); }
  HRESULT get_ExtensionProperties(IPropertySet** p) noexcept override { return table_->get_ExtensionProperties(p); }
  HRESULT CreateRow(IRow** row) noexcept override { return table_->CreateRow(row); }
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override { return table_->GetRow(oid, row); }
  HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override { return table_->CreateRowBuffer(buffer); }
  HRESULT UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteSearchedRows(IQueryFilter*) noexcept override { return E_NOTIMPL; }
  HRESULT RowCount(IQueryFilter*, int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Insert(VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Select(IQueryFilter*, int32_t, int32_t, IWorkspace*, ISelectionSet**) noexcept override { return E_NOTIMPL; }

 private:
  HRESULT note(const char* call) {
    calls.push_back(call);
    return failing == call ? E_ABORT : S_OK;
  }
  const Ref<ITable> table_;
};

// An object around the row, which hears of what happens to it.
class Hooks final : public Implements<Hooks, IRowEvents> {
 public:
  static constexpr ClassInfo about{.name = u"Hooks"};
  Hooks() {
    void* inner = nullptr;
    check(QxCreateInstance(CLSID_Object, controlling(), kAnyContext, IUnknown::iid, &inner));
    row_ = Ref<IUnknown>::adopt(static_cast<IUnknown*>(inner));
  }
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    const HRESULT own = Implements::InternalQueryInterface(iid, out);
    return own == E_NOINTERFACE ? row_->QueryInterface(iid, out) : own;
  }
  HRESULT OnChanged() noexcept override { return heard("changed"); }
  HRESULT OnDelete() noexcept override { return heard("deleted"); }
  HRESULT OnInitialize() noexcept override { return heard("initialized"); }
  HRESULT OnNew() noexcept override { return heard("new"); }
  HRESULT OnValidate() noexcept override { return heard("validated"); }

  Calls calls;
  HRESULT answer = S_OK;

 private:
  HRESULT heard(const char* call) {
    calls.push_back(call);
    return answer;
  }
  Ref<IUnknown> row_;
};

class NoticesTest : public StreetsTest {
 protected:
  // A row object with the values of a stored row, as if the listener had made it.
  Ref<IRow> heard(const Ref<IRow>& values, bool isNew = false,
                  const Ref<IUnknown>& object = create<IUnknown>(CLSID_Object)) {
    constexpr uint32_t kSize = kFieldCount * sizeof(RowValueSlot);
    auto* slots = static_cast<RowValueSlot*>(CoTaskMemAlloc(kSize));
    for (int32_t i = 0; i < kFieldCount; ++i) slots[i] = {valueOf(values, i).detach(), 0, 0};
    const auto buffer = create<IByteBufferStream>(CLSID_MemoryStream);
    EXPECT_EQ(buffer->PutBuffer(slots, kSize, false), S_OK);
    const auto row = query<IRowSetup>(object);
    EXPECT_EQ(row->Setup(listener, kOid, buffer.get(), fieldsOf(table).get()), S_OK) << lastError();
    EXPECT_EQ(row->put_IsNew(flag(isNew)), S_OK);
    return query<IRow>(row);
  }

  const Ref<ITable> holder = make<ListeningTable, ITable>(table);
  ListeningTable* const listener = static_cast<ListeningTable*>(holder.get());
};

TEST_F(NoticesTest, TheTableHearsOfARowBeforeItIsWritten) {
  const auto row = heard(newRow(), true);
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(listener->calls, (Calls{"open", "creating", "close", "write"}));
  const struct {
    const char* failing;
    bool bracketIsOpen;
    Calls calls;
  } cases[] = {
      {"", false, {"open", "storing", "close", "write"}},
      {"", true, {"storing", "write"}},
      {"open", false, {"open"}},
      {"storing", false, {"open", "storing", "close"}},
      {"write", false, {"open", "storing", "close", "write"}},
  };
  for (const auto& each : cases) {
    listener->failing = each.failing;
    listener->bracketIsOpen = each.bracketIsOpen;
    listener->calls.clear();
    put(row, kName, u"Quay");
    EXPECT_EQ(row->Store(), *each.failing ? E_ABORT : S_OK);
    EXPECT_EQ(listener->calls, each.calls) << each.failing;
  }
  listener->failing.clear();
}

TEST_F(NoticesTest, SomeStoresAreQuieter) {
  const auto row = heard(newStoredRow());
  const auto native = query<IRowImpl>(row);
  const auto calls = [&](HRESULT result) {
    EXPECT_EQ(result, S_OK) << lastError();
    return std::exchange(listener->calls, {});
  };
  EXPECT_EQ(calls(native->StoreRow(VARIANT_TRUE)), (Calls{"open", "close", "write"}));
  EXPECT_EQ(calls(native->StoreWithClassCallA(nullptr)), (Calls{"open", "storing A", "close", "write"}));
  EXPECT_EQ(calls(native->StoreWithClassCallB(nullptr)), (Calls{"open", "storing B", "close", "write"}));
  listener->wantsNoChanges = true;
  EXPECT_EQ(calls(row->Store()), (Calls{"open", "close", "write"}));
}

TEST_F(NoticesTest, ARecycledRowIsNotStoredWhileItsTableIsEdited) {
  const auto row = heard(newStoredRow());
  EXPECT_EQ(query<IRowSetup>(row)->put_Recycled(VARIANT_TRUE), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  listener->isEdited = true;
  EXPECT_EQ(row->Store(), error::RecycledRow);
}

TEST_F(NoticesTest, TheObjectAroundTheRowHearsOfIt) {
  const auto events = make<Hooks, IRowEvents>();
  auto* hooks = static_cast<Hooks*>(events.get());
  const auto row = heard(newRow(), true, events);
  EXPECT_TRUE(sameObject(row.get(), events.get()));
  put(row, kName, u"Quay");
  hooks->answer = E_ABORT;
  EXPECT_EQ(row->Store(), E_ABORT);
  EXPECT_EQ(count(table), 0) << "a hook stops the store";
  hooks->answer = S_OK;
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(hooks->calls, (Calls{"new", "new", "changed"}));
  EXPECT_EQ(nameOf(read(1)), u"Quay");
}

}  // namespace
}  // namespace vorn
