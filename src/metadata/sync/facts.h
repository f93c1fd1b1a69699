// Delivers facts about a dataset to the synchronizers of the calling thread.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/metadata_sync.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Returns an interface of a metadata document. Throws E_NOINTERFACE for null and for any other object.
template <class I>
Ref<I> documentAs(IUnknown* document) {
  Ref<I> found = query<I>(document);
  if (!found) throw Failure(E_NOINTERFACE, u"The object is not an XML metadata document.");
  return found;
}

// The constructor and the methods throw on a failure.
class FactDelivery {
 public:
  explicit FactDelivery(IUnknown* document) : document_(documentAs<IXmlPropertySet>(document)) {
    check(create(CLSID_MetadataSynchronizer, manager_));
  }

  IXmlPropertySet& document() const { return *document_; }
  void setMode(int32_t mode) const {
    if (const auto modes = query<IMetadataSynchronizerImpl>(manager_)) check(modes->put_SyncMode(mode));
  }
  void deliver(std::u16string_view name, const Variant& value) const {
    check(manager_->Update(document_.get(), BString(name), &value));
  }

 private:
  const Ref<IXmlPropertySet> document_;
  Ref<IMetadataSynchronizer> manager_;
};

}  // namespace vorn
