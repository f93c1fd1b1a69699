// A host-defined table that wraps a stored table.
#pragma once

#include <string>
#include <vector>

#include <vorn/back_end.h>
#include <vorn/row_owner.h>
#include <vorn/streams.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "rows/streets.h"
#include "selections/wrapped_table.h"

namespace vorn {

using Calls = std::vector<std::string>;

// Records the calls that its rows make.
class RecordingTable final : public Implements<RecordingTable, IClassRowWrite, IClassRowNotify, IDatasetEdit,
                                               IClassObjectStore, IClassStoreNoticeFilter, IStoreNoticeFilterState,
                                               When<IUtilityNetworkClass>, Extends<stored::WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"RecordingTable"};
  explicit RecordingTable(Ref<ITable> table) : Implements(std::move(table), stored::Wrapping{}) {}

  // Call names in the order of arrival. Tests compare the whole list, so they clear or take it
  // between stores.
  Calls calls;
  // The name of the call that is to fail, spelled exactly as it is passed to record(), for example
  // "storing A".
  std::string failing;
  bool bracketIsOpen = false, isEdited = false, skipsChangeNotices = false, isOfUtilityNetwork = false;
  // The answer comes from a flag that can change while the table is in use, not from the type
  // alone.
  bool offers(const IUtilityNetworkClass*) const noexcept { return isOfUtilityNetwork; }

  // S_FALSE is a success code, so the row goes on with the store. It tells the row that the
  // bracket was open before, and the row then leaves out CloseBracket. This path records nothing.
  HRESULT OpenBracket(IRow*) noexcept override { return bracketIsOpen ? S_FALSE : record("open"); }
  HRESULT OnCreating(IRow*) noexcept override { return record("creating"); }
  HRESULT OnStoring(IRow*) noexcept override { return record("storing"); }
  HRESULT CloseBracket(IRow*) noexcept override { return record("close"); }
  HRESULT OnStoringA(IObject*, void*) noexcept override { return record("storing A"); }
  HRESULT OnStoringB(IObject*, void*) noexcept override { return record("storing B"); }
  // Records first, so a failure requested for "write" returns before the wrapped table is reached
  // and nothing is stored.
  HRESULT WriteRow(IRow* row) noexcept override {
    RETURN_IF_FAILED(record("write"));
    return query<IClassRowWrite>(inner_)->WriteRow(row);
  }
  HRESULT WriteRowUnnoticed(IRow*) noexcept override { return E_NOTIMPL; }
  // Goes straight to the wrapped table and leaves no entry in `calls`.
  HRESULT DeleteRow(IRow* row) noexcept override { return query<IClassRowWrite>(inner_)->DeleteRow(row); }
  HRESULT Reserved6() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved7() noexcept override { return E_NOTIMPL; }
  HRESULT CreateInsertCursor(VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }

  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, isEdited); }
  HRESULT get_Topology(IUnknown** topology) noexcept override { return answer(topology, controlling()); }
  // Follows skipsChangeNotices, while get_SkipsChangeNotices below always answers true. This
  // answer is therefore the one that turns the change notification off for a test.
  HRESULT get_IsInTopology(VARIANT_BOOL* in) noexcept override { return answer(in, skipsChangeNotices); }
  HRESULT get_Weight(double*) noexcept override { return E_NOTIMPL; }
  HRESULT get_XYRank(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ZRank(int32_t*) noexcept override { return E_NOTIMPL; }
  // With this answer, the hooks of an outer object see "new" and "changed" but no "validated".
  HRESULT get_EventsValidate(VARIANT_BOOL* validate) noexcept override { return answer(validate, false); }
  HRESULT get_SkipsChangeNotices(VARIANT_BOOL* skips) noexcept override { return answer(skips, true); }

 private:
  // The call is logged even if it is the one to fail, so an expected list ends with or contains
  // the failing call.
  HRESULT record(const char* call) {
    calls.push_back(call);
    return failing == call ? E_ABORT : S_OK;
  }
};

namespace stored {

class RecordedStreetsTest : public StreetsTest {
 protected:
  // Sets `object` up as a row of the recording table, with the values of another row.
  Ref<IRow> recordedRow(const Ref<IRow>& values, bool isNew = false,
                        const Ref<IUnknown>& object = create<IUnknown>(CLSID_Object)) {
    constexpr uint32_t kSize = kFieldCount * sizeof(RowValueSlot);
    // The COM task allocator is used because the block is handed on to the stream and is not freed
    // in this method.
    auto* slots = static_cast<RowValueSlot*>(CoTaskMemAlloc(kSize));
    // detach() hands the content of the temporary Variant to the slot. Without it the temporary
    // would release a string that the slot still points to.
    for (int32_t i = 0; i < kFieldCount; ++i) slots[i] = {valueOf(values, i).detach(), 0, 0};
    const auto buffer = create<IByteBufferStream>(CLSID_MemoryStream);
    EXPECT_EQ(buffer->PutBuffer(slots, kSize, false), S_OK);
    const auto row = query<IRowSetup>(object);
    // The row gets the recorder as its table but the field collection of the wrapped table. Its
    // notifications and writes therefore pass through the recorder, while the field indexes stay
    // those of the stored table.
    EXPECT_EQ(row->Setup(recorder, kOid, buffer.get(), fieldsOf(table).get()), S_OK) << lastError();
    EXPECT_EQ(row->put_IsNew(flag(isNew)), S_OK);
    return query<IRow>(row);
  }

  // Owns the table that `recorder` points to. Members are initialized in the order of declaration,
  // so it has to stay above `recorder`. `table` comes from the base class, which is constructed
  // before either.
  const Ref<ITable> holder = make<RecordingTable, ITable>(table);
  RecordingTable* const recorder = static_cast<RecordingTable*>(holder.get());
};

}  // namespace stored
}  // namespace vorn
