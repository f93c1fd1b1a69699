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
  struct Body : Streamed::Body<Self> {
    HRESULT Load(IStream* stream) noexcept override {
      if (!stream) return E_POINTER;
      if (bytesLeft(stream) < sizeof(int16_t)) return E_FAIL;  // not even a version number
      static_cast<Self&>(*this).reset();
      return Streamed::Body<Self>::Load(stream);
    }
    void markClean() noexcept { this->dirty_ = false; }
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
