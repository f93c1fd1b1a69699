// The persistence that AttachmentInfo and AttachmentData share.
#pragma once

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"

namespace vorn {

// The first document version that has attachments.
inline constexpr int32_t kAttachmentsDocumentVersion = 4;

// Streamed and XmlDocumented for a class whose loads start from its initial state. The class supplies `reset()`.
struct StreamedAfterReset {
  using Interface = IPersistStream;
  template <class Self>
  class Body : public Streamed::Body<Self> {
   public:
    // If the version is unreadable or unknown, returns E_FAIL and leaves the object unchanged.
    HRESULT Load(IStream* stream) noexcept override {
      if (!stream) return E_POINTER;
      isVersionAccepted_ = false;
      const HRESULT result = Streamed::Body<Self>::Load(stream);
      return isVersionAccepted_ ? result : E_FAIL;
    }
    void markClean() noexcept { this->dirty_ = false; }

    // Must be the first item of the class's stream form. It transfers no bytes.
    static auto resetOnLoad() {
      return typename StreamForm<Self>::Item([](const Self&, IStream*) { return S_OK; },
                                             [](Self& self, IStream*) {
                                               static_cast<Body&>(self).isVersionAccepted_ = true;
                                               self.reset();
                                               return S_OK;
                                             });
    }

   private:
    bool isVersionAccepted_ = false;  // by the running Load
  };
};
struct XmlDocumentedAfterReset {
  using Interface = IXMLSerialize;
  template <class Self>
  struct Body : XmlDocumented::Body<Self> {
    HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
      if (!data) return E_POINTER;
      static_cast<Self&>(*this).reset();
      RETURN_IF_FAILED(XmlDocumented::Body<Self>::Deserialize(data));
      static_cast<Self&>(*this).markClean();
      return S_OK;
    }
  };
};

}  // namespace vorn
