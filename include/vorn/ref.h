// Owning wrappers for out values: Ref for interfaces, BString for strings and Variant for values. They hold
// nothing but the wrapped value, and hosts are free not to use them.
#pragma once

#include <exception>
#include <new>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include <vorn/unknown.h>

namespace vorn {

// Thrown when a null Ref is dereferenced.
struct NullReference : std::exception {
  const char* what() const noexcept override { return "null reference"; }
  [[noreturn, gnu::cold, gnu::noinline]] static void raise() { throw NullReference(); }
};

// An owning reference to an interface. An object may return a success without the value that it should return: such a
// value is a null Ref, and using it throws.
template <class I>
class Ref {
 public:
  Ref() noexcept = default;
  Ref(std::nullptr_t) noexcept {}
  Ref(I* pointer) noexcept : pointer_(pointer) {
    if (pointer_) pointer_->AddRef();
  }
  Ref(const Ref& other) noexcept : Ref(other.pointer_) {}
  Ref(Ref&& other) noexcept : pointer_(std::exchange(other.pointer_, nullptr)) {}
  template <class J>
  requires std::is_convertible_v<J*, I*> Ref(const Ref<J>& other)
  noexcept : Ref(static_cast<I*>(other.get())) {}
  ~Ref() {
    if (pointer_) pointer_->Release();
  }
  Ref& operator=(Ref other) noexcept {
    std::swap(pointer_, other.pointer_);
    return *this;
  }

  // Takes over a reference that the caller already holds.
  [[nodiscard]] static Ref adopt(I* pointer) noexcept {
    Ref result;
    result.pointer_ = pointer;
    return result;
  }

  I* get() const noexcept { return pointer_; }
  I* operator->() const { return &**this; }
  I& operator*() const {
    if (!pointer_) [[unlikely]]
      NullReference::raise();
    return *pointer_;
  }
  explicit operator bool() const noexcept { return pointer_ != nullptr; }

  // Releases the current object, and returns the address to pass as an out parameter.
  I** out() noexcept {
    *this = nullptr;
    return &pointer_;
  }
  [[nodiscard]] I* detach() noexcept { return std::exchange(pointer_, nullptr); }

  friend bool operator==(const Ref& a, const Ref& b) noexcept { return a.pointer_ == b.pointer_; }
  friend bool operator==(const Ref& a, std::nullptr_t) noexcept { return a.pointer_ == nullptr; }

 private:
  I* pointer_ = nullptr;
};

// Whether I declares an `iid` of its own. With the inherited one, QueryInterface would return its base instead of I.
// The compiler names both in __PRETTY_FUNCTION__: "I = vorn::IRow; const Guid& id = vorn::IRowBuffer::iid]".
template <class I, const Guid& id = I::iid>
consteval bool declaresOwnId() {
  const std::string_view text = __PRETTY_FUNCTION__, name = text.substr(text.find("I = ") + 4),
                         owner = text.substr(text.rfind("id = ") + 5, text.rfind("::iid]") - text.rfind("id = ") - 5);
  return name.starts_with(owner) && (name[owner.size()] == ';' || name[owner.size()] == ',');
}
template <class I>
concept HasOwnId = declaresOwnId<I>();

// A type-safe QueryInterface. Returns null if the object is null or does not implement I.
template <HasOwnId I, class J>
[[nodiscard]] Ref<I> query(J* object) noexcept {
  Ref<I> result;
  if (object) {
    void* out = nullptr;
    if (succeeded(object->QueryInterface(I::iid, &out))) result = Ref<I>::adopt(static_cast<I*>(out));
  }
  return result;
}
template <HasOwnId I, class J>
[[nodiscard]] Ref<I> query(const Ref<J>& object) noexcept {
  return query<I>(object.get());
}

// Creates an object by class id. The second form returns null on failure.
template <HasOwnId I>
[[nodiscard]] HRESULT create(const Guid& clsid, Ref<I>& object) noexcept {
  void* out = nullptr;
  const HRESULT result = QxCreateInstance(clsid, nullptr, kAnyContext, I::iid, &out);
  object = Ref<I>::adopt(succeeded(result) ? static_cast<I*>(out) : nullptr);
  return result;
}
template <HasOwnId I>
[[nodiscard]] Ref<I> create(const Guid& clsid) noexcept {
  Ref<I> object;
  static_cast<void>(create(clsid, object));
  return object;
}

// Whether two interface pointers belong to one object, or are both null.
template <class I, class J>
[[nodiscard]] bool sameObject(I* a, J* b) noexcept {
  return !a == !b && query<IUnknown>(a) == query<IUnknown>(b);
}

// Returns the characters of a BSTR; empty for null.
[[nodiscard]] inline std::u16string_view view(const char16_t* text) noexcept {
  return {text ? text : u"", SysStringLen(text)};
}

// An owned BSTR. A constructor that cannot copy the text throws std::bad_alloc, so only null makes a null BString.
class BString {
 public:
  BString() noexcept = default;
  BString(std::u16string_view text) : BString(tryCopy(text)) {
    if (!text_) throw std::bad_alloc();
  }
  BString(const char16_t* text) : text_(SysAllocString(text)) {
    if (text && !text_) throw std::bad_alloc();
  }
  BString(const std::u16string& text) : BString(std::u16string_view(text)) {}
  BString(const BString& other) : text_(other.text_ ? BString(other.view()).detach() : nullptr) {}
  BString(BString&& other) noexcept : text_(other.detach()) {}
  ~BString() { SysFreeString(text_); }
  BString& operator=(BString other) noexcept {
    std::swap(text_, other.text_);
    return *this;
  }
  [[nodiscard]] static BString adopt(BSTR text) noexcept {
    BString result;
    result.text_ = text;
    return result;
  }
  // Returns null if there is not enough memory, or if the text is longer than a BSTR can be.
  [[nodiscard]] static BString tryCopy(std::u16string_view text) noexcept {
    return adopt(text.size() <= UINT32_MAX ? SysAllocStringLen(text.data(), static_cast<uint32_t>(text.size()))
                                           : nullptr);
  }

  // For passing as an argument. The BString keeps ownership.
  operator BSTR() const noexcept { return text_; }
  [[nodiscard]] std::u16string_view view() const noexcept { return vorn::view(text_); }
  [[nodiscard]] std::u16string str() const { return std::u16string(view()); }
  [[nodiscard]] bool empty() const noexcept { return SysStringLen(text_) == 0; }
  BSTR* out() noexcept {
    SysFreeString(std::exchange(text_, nullptr));
    return &text_;
  }
  [[nodiscard]] BSTR detach() noexcept { return std::exchange(text_, nullptr); }

 private:
  BSTR text_ = nullptr;
};
// This would compare addresses. Compare the views of two strings.
template <std::same_as<BString> A, std::same_as<BString> B>
bool operator==(const A&, const B&) = delete;

// An owned VARIANT. A new one is VT_EMPTY. Like BString, it throws std::bad_alloc if it cannot be copied.
class Variant : public VARIANT {
 public:
  Variant() noexcept : VARIANT{} {}
  Variant(int16_t value) noexcept : Variant(VT_I2) { iVal = value; }
  Variant(int32_t value) noexcept : Variant(VT_I4) { lVal = value; }
  Variant(int64_t value) noexcept : Variant(VT_I8) { llVal = value; }
  Variant(float value) noexcept : Variant(VT_R4) { fltVal = value; }
  Variant(double value) noexcept : Variant(VT_R8) { dblVal = value; }
  Variant(std::same_as<bool> auto value) noexcept : Variant(VT_BOOL) { boolVal = flag(value); }  // rejects pointers
  Variant(BString text) noexcept : Variant(VT_BSTR) { bstrVal = text.detach(); }
  Variant(std::u16string_view text) : Variant(BString(text)) {}
  Variant(const char16_t* text) : Variant(BString(text)) {}
  Variant(const std::u16string& text) : Variant(BString(text)) {}
  template <class I>
  requires std::is_base_of_v<IUnknown, I> Variant(const Ref<I>& object)
  noexcept : Variant(VT_UNKNOWN) { punkVal = Ref<IUnknown>(object).detach(); }
  explicit Variant(const VARIANT& other) : Variant() {
    if (failed(VariantCopy(this, &other))) throw std::bad_alloc();
  }
  Variant(const Variant& other) : Variant(static_cast<const VARIANT&>(other)) {}
  Variant(Variant&& other) noexcept : VARIANT(other.detach()) {}
  ~Variant() { clear(); }
  Variant& operator=(Variant other) noexcept {
    std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
    return *this;
  }
  [[nodiscard]] static Variant null() noexcept { return Variant(VT_NULL); }
  [[nodiscard]] static Variant ofDate(double days) noexcept {
    Variant result(VT_DATE);
    result.date = days;
    return result;
  }

  VARIANT* out() noexcept {
    clear();
    return this;
  }
  [[nodiscard]] VARIANT detach() noexcept { return std::exchange(static_cast<VARIANT&>(*this), {}); }
  [[nodiscard]] bool isNull() const noexcept { return vt == VT_NULL || vt == VT_EMPTY; }

 private:
  explicit Variant(VARTYPE type) noexcept : Variant() { vt = type; }
  // The types before VT_BSTR are the most common ones and own nothing, so they need no call into the library.
  void clear() noexcept {
    if (vt < VT_BSTR)
      vt = VT_EMPTY;
    else
      static_cast<void>(VariantClear(this));
  }
};
static_assert(sizeof(Variant) == sizeof(VARIANT));

}  // namespace vorn
