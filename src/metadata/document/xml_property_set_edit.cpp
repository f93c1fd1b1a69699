/*
 * Lets a caller edit the XML metadata of one object property by property and stores the result as
 * a whole. Binding an object fetches its document and keeps the owner beside it; later edits go
 * straight into that document, and a flag records that something changed. The owner gets the
 * document back only when the next object is bound or this one is released, stamped with the date
 * and time of that moment. Without edits nothing is stored, so reading alone leaves the stamps as
 * they are.
 */
#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/dataset_services.h>
#include <vorn/metadata.h>

#include "metadata/document/date_stamp.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/or_throw.h"

namespace vorn {

// The object is bound while it holds a document. A commit that fails leaves it bound, so the next one tries again.
class XmlPropertySetEdit final : public Implements<XmlPropertySetEdit, IXmlPropertySetEdit> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XmlPropertySetEdit, .name = u"XmlPropertySetEdit"};

  // The result is dropped because no caller is left who could receive it.
  void FinalRelease() noexcept override { static_cast<void>(commitEdits()); }

  HRESULT putref_Object(IUnknown* object) noexcept override {
    // The edits of the old object go first. If storing them fails, the new object is not attached
    // and the old one stays bound.
    RETURN_IF_FAILED(commitEdits());
    return attempt<IXmlPropertySetEdit>([&] { Attach(object); });
  }
  HRESULT GetProperty(BSTR path, VARIANT* value) noexcept override {
    const auto properties = query<IPropertySet>(document_);
    return properties ? properties->GetProperty(path, value) : refuse<IXmlPropertySetEdit>(value, E_FAIL);
  }
  HRESULT SetProperty(BSTR path, const VARIANT* value, int32_t type, int32_t mode) noexcept override {
    if (!document_) return refuse<IXmlPropertySetEdit>(E_FAIL);
    const HRESULT result = document_->SetPropertyX(path, value, type, mode, VARIANT_FALSE);
    if (result == S_OK) isEdited_ = true;  // S_FALSE wrote nothing
    return result;
  }

 private:
  HRESULT commitEdits() noexcept {
    if (isEdited_) return attempt<IXmlPropertySetEdit>([&] { Commit(); });
    release();
    return S_OK;
  }
  void release() noexcept {
    document_ = nullptr;
    owner_ = nullptr;
    isEdited_ = false;
  }

  void Attach(IUnknown* object) {
    const auto owner = query<IMetadata>(object);
    if (!owner) throw Failure(E_FAIL, u"The object keeps no metadata.");
    // The previous pair has been released by now, so a failure here or on the next line leaves
    // nothing bound.
    document_ = query<IXmlPropertySet>(ask(*owner, &IMetadata::GetMetadata));
    if (!document_) throw Failure(E_FAIL, u"The object has no XML metadata.");
    owner_ = owner;
  }

  void Commit() {
    const DateStamp now = DateStamp::now();
    const Variant date(now.date), time(now.time);
    check(document_->SetPropertyX(BString(u"Vorn/ModDate"), &date, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE));
    check(document_->SetPropertyX(BString(u"Vorn/ModTime"), &time, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE));
    const auto synchronizers = createOrThrow<IMetadataSynchronizer>(CLSID_MetadataSynchronizer);
    tolerate(synchronizers->Update(document_.get(), BString(u"MetadataDate"), &date));
    const auto properties = query<IPropertySet>(document_);
    if (!properties) throw Failure(E_FAIL, u"The metadata is not a property set.");
    // The stamps have to be in the document before the owner receives it. The release follows
    // last, because it also clears the edited flag that makes a later commit try again.
    check(owner_->SetMetadata(properties.get()));
    release();
  }

  Ref<IMetadata> owner_;
  Ref<IXmlPropertySet> document_;
  bool isEdited_ = false;  // the caller has set a property that is not stored yet
};

}  // namespace vorn
