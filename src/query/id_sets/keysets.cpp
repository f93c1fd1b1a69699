// The objects that carry a keyset between a host's components.
#include <vorn/keysets.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Ties a keyset id to the lifetime of this object: the last release gives the id back to its
// owner.
class KeysetIDImpl final : public Implements<KeysetIDImpl, IKeysetIDImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_KeysetIDImpl, .name = u"KeysetIDImpl"};
  // The host may declare the owner's interface itself, with the same slot but a different C++ type.
  __attribute__((no_sanitize("vptr"))) void FinalRelease() noexcept override {
    // Without a successful Setup there is no owner and nothing to give back. The reference in
    // owner_ keeps the owner alive until this call.
    if (owner_) static_cast<void>(owner_->ReleaseKeyset(id_));
  }

  HRESULT Setup(int32_t id, IKeysetOwner* owner) noexcept override {
    // Valid ids start at 1, so the initial -1 cannot be mistaken for one.
    if (!owner || id < 1) return E_INVALIDARG;
    id_ = id;
    owner_ = owner;
    return S_OK;
  }
  HRESULT get_KeysetID(int32_t* id) noexcept override { return answer(id, id_); }

 private:
  int32_t id_ = -1;
  Ref<IKeysetOwner> owner_;
};

// Carries an object together with three texts, all of which Setup requires.
class KeysetInfoImpl final : public Implements<KeysetInfoImpl, IKeysetInfoImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_KeysetInfoImpl, .name = u"KeysetInfoImpl"};

  HRESULT Setup(IUnknown* object, BSTR text1, BSTR text2, BSTR text3) noexcept override {
    if (!object) return E_POINTER;
    object_ = object;
    RETURN_IF_FAILED(keep(text1_, text1));
    RETURN_IF_FAILED(keep(text2_, text2));
    RETURN_IF_FAILED(keep(text3_, text3));
    // The check reads the stored texts, so after E_FAIL the object and the texts stay in place and
    // the getters still return them.
    return text1_.empty() || text2_.empty() || text3_.empty() ? E_FAIL : S_OK;
  }
  HRESULT get_Object(IUnknown** object) noexcept override { return answer(object, object_); }
  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, text1_); }
  HRESULT get_Text2(BSTR* text) noexcept override { return answer(text, text2_); }
  HRESULT get_Text3(BSTR* text) noexcept override { return answer(text, text3_); }

 private:
  Ref<IUnknown> object_;
  std::u16string text1_, text2_, text3_;
};

}  // namespace vorn
