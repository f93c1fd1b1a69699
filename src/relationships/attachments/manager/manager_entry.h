// The base classes of AttachmentManager and of the entries in its interface list.
#pragma once

#include <memory>

#include <vorn/attachment_manager.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "relationships/attachments/manager/attachment_storage.h"

namespace vorn {

class AttachmentManager;

// The only state that the entries share.
class AttachmentManagerBase : public Unknown {
 public:
  // Null while the manager is closed. A method keeps its own copy of the pointer, because an event sink may close the
  // manager in the middle of the call.
  std::shared_ptr<AttachmentStorage> storage() const noexcept { return storage_; }
  void setStorage(std::shared_ptr<AttachmentStorage> storage) noexcept { storage_ = std::move(storage); }

  // Returns the refreshed storage. Throws `ifClosed` while the manager is closed.
  std::shared_ptr<AttachmentStorage> requireStorage(HRESULT ifClosed = E_UNEXPECTED) const {
    if (!storage_) throw Failure(ifClosed, u"The attachment storage is not open.");
    storage_->refresh();
    return storage_;
  }

  // Sets the error information to one of the manager's own messages, and returns `result`.
  HRESULT report(HRESULT result, const char16_t* message) noexcept {
    return RaiseComError(result, 0, message, IAttachmentManager::iid);
  }

 private:
  std::shared_ptr<AttachmentStorage> storage_;
};

// Makes the class Entry an entry that implements interface I. Base may already implement some of I's methods. Define
// the methods in a source file that includes attachment_manager.h.
template <class Entry, class I, class Base = Face<AttachmentManager, I>>
class AttachmentManagerEntry : public EntryOf<AttachmentManager, Entry, I, Base> {
 protected:
  auto& manager() noexcept { return static_cast<AttachmentManager&>(*this); }
};

}  // namespace vorn
