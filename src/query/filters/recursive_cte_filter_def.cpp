// A filter condition given as a recursive common table expression. This class only stores its parts; the
// workspace interprets them.
#include <array>

#include <vorn/collections.h>
#include <vorn/query.h>

#include "framework/cloning/cloning.h"

namespace vorn {

class RecursiveCTEFilterDef final
    : public Implements<RecursiveCTEFilterDef, IFilterDef, IRecursiveCTEFilterDef, ClonedAs<IRecursiveCTEFilterDef>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RecursiveCTEFilterDef, .name = u"RecursiveCTEFilterDef"};

  // Shares the source's list. Fails if the source lacks the list or one of the first two strings.
  HRESULT assign(IRecursiveCTEFilterDef& source) {
    int32_t count = 0;
    Ref<IStringArray> list;
    check(source.GetList(&count, list.out()));
    if (!list) return E_POINTER;
    auto texts = texts_;
    for (size_t i = 0; i < texts.size(); ++i) {
      const BString text = ask(source, kGetters[i]);
      if (i < 2 && text.empty()) return E_INVALIDARG;
      if (!text.empty()) texts[i] = text.view();
    }
    const int32_t number = ask(source, &IRecursiveCTEFilterDef::get_Number);
    RETURN_IF_FAILED(SetList(count, list.get()));
    texts_ = std::move(texts);
    number_ = number;
    return S_OK;
  }
  bool isEqual(IRecursiveCTEFilterDef& other) {
    int32_t count = 0;
    Ref<IStringArray> list;
    check(other.GetList(&count, list.out()));
    bool equal = count == count_;
    if (equal) check(compareObjects(list.get(), list_.get(), equal));
    equal = equal && number_ == ask(other, &IRecursiveCTEFilterDef::get_Number);
    for (size_t i = 0; equal && i < texts_.size(); ++i) equal = texts_[i] == ask(other, kGetters[i]).view();
    return equal;
  }
  HRESULT Assign(IClone* source) noexcept override {
    return source && !isRecursiveDef(source) ? E_INVALIDARG : Copies::Assign(source);
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    if (!other || !equal) return E_POINTER;
    const HRESULT compared = Copies::IsEqual(other, equal);
    return failed(compared) ? compared : isRecursiveDef(other) ? S_OK : E_INVALIDARG;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    return other ? answer(identical, sameObject(other, static_cast<IClone*>(this))) : E_POINTER;
  }

  HRESULT SetList(int32_t count, IStringArray* list) noexcept override {
    if (!list) return E_POINTER;
    if (count < 1) return E_INVALIDARG;
    count_ = count;
    list_ = list;
    return S_OK;
  }
  HRESULT GetList(int32_t* count, IStringArray** list) noexcept override {
    if (!count || !list) return E_POINTER;
    *count = count_;
    return answer(list, list_);
  }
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
  HRESULT put_Number(int32_t number) noexcept override { return store(number_, number); }
  HRESULT get_Number(int32_t* number) noexcept override { return answer(number, number_); }

 private:
  using Copies = ClonedAs<IRecursiveCTEFilterDef>::Body<RecursiveCTEFilterDef>;
  static constexpr HRESULT (IRecursiveCTEFilterDef::*kGetters[])(BSTR*) noexcept = {
      &IRecursiveCTEFilterDef::get_Text1, &IRecursiveCTEFilterDef::get_Text2, &IRecursiveCTEFilterDef::get_Text3,
      &IRecursiveCTEFilterDef::get_Text4, &IRecursiveCTEFilterDef::get_Text5, &IRecursiveCTEFilterDef::get_Text6};
  static bool isRecursiveDef(IClone* object) noexcept { return query<IRecursiveCTEFilterDef>(object) != nullptr; }
  HRESULT put(size_t index, BSTR text) noexcept {
    return view(text).empty() ? E_INVALIDARG : keep(texts_[index], text);
  }

  int32_t count_ = 0;
  Ref<IStringArray> list_;
  std::array<std::u16string, 6> texts_;
  int32_t number_ = 0;
};

}  // namespace vorn
