/*
 * Implements the storing and copying that the dataset records share. The copy functions throw,
 * while the store functions return an HRESULT and replace a record's member with a copy.
 */
#include "names/records/record_values.h"

#include <mutex>

#include "core/persistence/copies.h"
#include "platform/or_throw.h"

namespace vorn::records {

HRESULT NumberedText::get(int32_t* outNumber, BSTR* outText) const noexcept {
  RETURN_IF_FAILED(clearOut(outNumber, outText));
  *outNumber = number;
  return answer(outText, text);
}

HRESULT NumberedText::set(int32_t newNumber, BSTR newText) noexcept {
  // The text goes first because keeping it can fail; the old number then stays.
  RETURN_IF_FAILED(keep(text, newText));
  return store(number, newNumber);
}

Ref<IUID> copyOfUid(const Ref<IUID>& uid) {
  if (!uid) return nullptr;
  const auto original = queryOrThrow<IUIDGuid>(uid);
  Guid id;
  int32_t subtype = 0;
  check(original->GetGuid(&id, &subtype));
  Ref<IUIDGuid> copy;
  check(create(CLSID_UID, copy));
  check(copy->SetGuid(id, subtype));
  return query<IUID>(copy);
}

HRESULT storeUid(Ref<IUID>& member, IUID* uid) noexcept {
  // The member changes only once the copy exists, so a failure keeps the old UID, unlike in
  // storeClone.
  RETURN_IF_FAILED(guard([&] { member = copyOfUid(uid); }));
  return uid ? S_OK : S_FALSE;
}

HRESULT storeAttached(Ref<IDataElement>& member, IDataElement* element) noexcept {
  RETURN_IF_FAILED(storeClone(member, element));
  // Notifies the stored clone, not the caller's element. If this fails, the clone stays in the
  // member.
  if (const auto attached = query<IAttachedElement>(member)) RETURN_IF_FAILED(attached->OnAttached(0));
  return S_OK;
}

Ref<IDataElement> copyOfAttached(const Ref<IDataElement>& element) {
  if (!element) return nullptr;
  // Records of different threads may share an element, whose serialization need not be thread-safe.
  static std::mutex serializing;
  const std::lock_guard lock(serializing);
  Ref<IUnknown> copy;
  check(CopyThroughXml(element.get(), {u"DuzizidudodCatalog", u"ForClone"}, copy.out()));
  return query<IDataElement>(copy);
}

}  // namespace vorn::records
