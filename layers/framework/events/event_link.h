// A listener's connection to the events of one source; see vorn/events.h.
#pragma once

#include <vorn/events.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Owns the source while it is connected. The listener must call disconnect in its FinalRelease.
class EventLink {
 public:
  EventLink() noexcept = default;
  EventLink(EventLink&& other) noexcept = default;
  EventLink& operator=(EventLink&& other) noexcept {
    std::swap(helper_, other.helper_);
    std::swap(source_, other.source_);
    return *this;
  }
  ~EventLink() { disconnect(); }

  // A source that does not send these events is ignored. Throws if memory runs out.
  void connect(const Guid& helperClass, IUnknown* sink, const Guid& events, IUnknown* source) {
    disconnect();
    if (!query<IConnectionPointContainer>(source)) return;
    if (hasValue(create(helperClass, helper_)) && hasValue(helper_->Connect(sink, events, source))) source_ = source;
  }
  void disconnect() noexcept {
    if (source_ && failed(helper_->Disconnect(source_.get()))) static_cast<void>(helper_->Clear());
    helper_ = nullptr;
    source_ = nullptr;
  }

 private:
  Ref<IConnectionHelper> helper_;
  Ref<IUnknown> source_;
};

}  // namespace vorn
