// A condition that is a recursive common table expression. What its parts say is between the caller
// and the workspace; here they are only complete or not.
#include <array>

#include "core/persistence.h"
#include "interfaces/collections.h"
#include "interfaces/query.h"

namespace vorn {

// Holds a counted list, six texts and a number. The setters check each part alone; whether the
// parts suffice together is decided when the object is copied.
class RecursiveCTEFilterDef final
    : public Implements<RecursiveCTEFilterDef, IFilterDef, IRecursiveCTEFilterDef, Cloned> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RecursiveCTEFilterDef, .name = u"RecursiveCTEFilterDef"};

  // The list and the first two texts are the least that makes an expression. The list is shared.
  HRESULT copyTo(RecursiveCTEFilterDef& target) {
    // These checks come before any write, so an incomplete source leaves the target untouched.
    if (!list_) return E_POINTER;
    if (texts_[0].empty() || texts_[1].empty()) return E_INVALIDARG;
    target.count_ = count_;
    target.list_ = list_;
    target.number_ = number_;
    // Only the last four texts can be empty here. An empty one is skipped and leaves the target's
    // text as it was.
    for (size_t i = 0; i < texts_.size(); ++i)
      if (!texts_[i].empty()) target.texts_[i] = texts_[i];
    return S_OK;
  }
  bool isEqual(const RecursiveCTEFilterDef& other) const noexcept {
    return count_ == other.count_ && texts_ == other.texts_ && number_ == other.number_ &&
           equalObjects(list_.get(), other.list_.get());
  }
  HRESULT Assign(IClone* source) noexcept override {
    if (!source) return E_POINTER;
    // The copy reads private members, so another class that implements IClone is refused.
    return isOneOfThese(source) ? Cloned::Body<RecursiveCTEFilterDef>::Assign(source) : E_INVALIDARG;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    if (!other || !equal) return E_POINTER;
    *equal = VARIANT_FALSE;
    // The answer is already false at this point, so it is defined even when the call fails.
    if (!isOneOfThese(other)) return E_INVALIDARG;
    // The result is dropped so that a comparison that finds a difference still returns S_OK; the
    // answer is in equal.
    static_cast<void>(Cloned::Body<RecursiveCTEFilterDef>::IsEqual(other, equal));
    return S_OK;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    // Compares identity, not content: an equal clone is not identical.
    return other ? answer(identical, sameObject(other, static_cast<IClone*>(this))) : E_POINTER;
  }

  HRESULT SetList(int32_t count, IStringArray* list) noexcept override {
    if (!list) return E_POINTER;
    if (count < 1) return E_INVALIDARG;
    // Both arguments have been checked, so a refused call keeps the previous list. The list is
    // held by reference, so later changes to it show here.
    count_ = count;
    list_ = list;
    return S_OK;
  }
  HRESULT GetList(int32_t* count, IStringArray** list) noexcept override {
    // Both pointers are tested first, so count is not written when list is null.
    if (!count || !list) return E_POINTER;
    *count = count_;
    return answer(list, list_);
  }
  // The numbered properties count from 1 and the array from 0, so Text1 is texts_[0].
  HRESULT put_Text1(BSTR text) noexcept override { return put(0, text); }
  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, texts_[0]); }
  HRESULT put_Text2(BSTR text) noexcept override { return put(1, text); }
  HRESULT get_Text2(BSTR* text) noexcept override { return answer(text, texts_[1]); }
  HRESULT put_Text3(BSTR text) noexcept override { return put(2, text); }
  HRESULT get_Text3(BSTR* text) noexcept override { return answer(text, texts_[2]); }
  HRESULT put_Text4(BSTR text) noexcept override { return put(3, text); }
  HRESULT get_Text4(BSTR* text) noexcept override { return answer(text, texts_[3]); }
  HRESULT put_Text5(BSTR text) noexcept override { return put(4, text); }
  HRESULT get_Text5(BSTR* text) noexcept override { return answer(text, texts_[4]); }
  HRESULT put_Text6(BSTR text) noexcept override { return put(5, text); }
  HRESULT get_Text6(BSTR* text) noexcept override { return answer(text, texts_[5]); }
  HRESULT put_Number(int32_t number) noexcept override {
    number_ = number;
    return S_OK;
  }
  HRESULT get_Number(int32_t* number) noexcept override { return answer(number, number_); }

 private:
  static bool isOneOfThese(IClone* object) noexcept { return implementationOf<RecursiveCTEFilterDef>(object); }
  HRESULT put(size_t index, BSTR text) noexcept {
    // An empty text is refused, so a text that was set can be replaced but not cleared through its
    // property.
    return view(text).empty() ? E_INVALIDARG : keep(texts_[index], text);
  }

  // Stays 0 until SetList, which accepts only 1 or more.
  int32_t count_ = 0;
  Ref<IStringArray> list_;
  std::array<std::u16string, 6> texts_;
  int32_t number_ = 0;
};

}  // namespace vorn
