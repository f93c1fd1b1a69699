// The record of a dataset that a workspace extension owns.
#include <vorn/class_ids.h>

#include "names/records/record_values.h"

namespace vorn {

// Keeps its values in one struct, so that assign can copy and replace them together. Unlike the
// class records it has no lists, so assigning replaces everything.
class ExtensionDatasetRecordImpl final
    : public Implements<ExtensionDatasetRecordImpl, IExtensionDatasetRecord, IExtensionDatasetRecordEdit,
                        records::ClonedRecord<IExtensionDatasetRecord>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ExtensionDatasetRecordImpl, .name = u"ExtensionDatasetRecordImpl"};

  void assign(IExtensionDatasetRecord& record) {
    // Work is done on a copy, so this record stays unchanged if a step below throws, and a record
    // can be assigned to itself.
    auto copy = records::recordOf<ExtensionDatasetRecordImpl>(record).values_;
    // The struct copy shares its two objects with the source. Both are replaced by copies before
    // the result is stored.
    copy.uid1 = records::copyOfUid(copy.uid1);
    copy.attached = records::copyOfAttached(copy.attached);
    values_ = std::move(copy);
  }

  HRESULT get_Number(int32_t* number) noexcept override { return answer(number, values_.number); }
  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, values_.text1); }
  HRESULT get_NumberA(int32_t* number) noexcept override { return answer(number, values_.numberA); }
  HRESULT get_TextA(BSTR* text) noexcept override { return answer(text, values_.textA); }
  HRESULT get_UID1(IUID** uid) noexcept override { return answer(uid, values_.uid1); }
  HRESULT get_Guid(Guid* id) noexcept override { return answer(id, values_.id); }
  HRESULT get_AttachedObject(IDataElement** element) noexcept override { return answer(element, values_.attached); }

  HRESULT put_Number(int32_t number) noexcept override { return store(values_.number, number); }
  HRESULT put_Text1(BSTR text) noexcept override { return keep(values_.text1, text); }
  HRESULT put_NumberA(int32_t number) noexcept override { return store(values_.numberA, number); }
  HRESULT put_TextA(BSTR text) noexcept override { return keep(values_.textA, text); }
  // Null clears the member and returns S_FALSE.
  HRESULT put_UID1(IUID* uid) noexcept override { return records::storeUid(values_.uid1, uid); }
  HRESULT put_Guid(const Guid& id) noexcept override { return store(values_.id, id); }
  // The old element is released before the new one is cloned, so the member is null if cloning
  // fails.
  HRESULT put_AttachedObject(IDataElement* element) noexcept override {
    return records::storeAttached(values_.attached, element);
  }

 private:
  struct {
    // Both numbers are -1 until they are set.
    int32_t number = -1, numberA = -1;
    std::u16string text1, textA;
    Ref<IUID> uid1;
    Guid id{};
    Ref<IDataElement> attached;
  } values_;
};

}  // namespace vorn
