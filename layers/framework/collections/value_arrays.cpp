// Lists of VARIANTs and of 32-bit integers.
#include <vector>

#include <vorn/collections.h>
#include <vorn/long_long_array.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// Stores its own copies of the values. Indexes are positions, so Insert and Remove shift the
// elements behind them.
class VariantArray final : public Implements<VariantArray, IVariantArray> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_VariantArray, .name = u"VariantArray"};

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, elements_.size()); }
  HRESULT get_Element(int32_t index, VARIANT* element) noexcept override {
    if (!element) return E_POINTER;
    return has(index) ? answer(element, elements_[index]) : E_INVALIDARG;
  }
  HRESULT put_Element(int32_t index, const VARIANT* element) noexcept override {
    if (!element) return E_POINTER;
    // Replaces an existing element only. An index equal to the count is refused, so the list
    // cannot grow this way.
    return has(index) ? VariantCopy(&elements_[index], element) : E_INVALIDARG;
  }
  HRESULT Remove(int32_t index) noexcept override {
    if (!has(index)) return E_INVALIDARG;
    elements_.erase(elements_.begin() + index);
    return S_OK;
  }
  HRESULT RemoveAll() noexcept override {
    elements_.clear();
    return S_OK;
  }
  HRESULT Add(const VARIANT* element) noexcept override { return Insert(-1, element); }
  // An index of -1 means the end. With three elements, -1 and 3 both append, 0 inserts at the
  // front, and 4 is refused.
  HRESULT Insert(int32_t index, const VARIANT* element) noexcept override {
    if (!element) return E_POINTER;
    if (index < -1 || index > std::ssize(elements_)) return E_INVALIDARG;
    // The copy is made before the vector moves any element, so `element` may point to a value that
    // this list itself holds.
    return guard([&] { elements_.insert(index < 0 ? elements_.end() : elements_.begin() + index, Variant(*element)); });
  }

 private:
  // The comparison is signed. If the size were compared as unsigned, the check for negative values
  // would be the only thing that stops -1.
  bool has(int32_t index) const noexcept { return index >= 0 && index < std::ssize(elements_); }

  std::vector<Variant> elements_;
};

template <class Self, class I, class Number>
class NumberArray : public Implements<Self, I> {
 public:
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, elements_.size()); }
  // The interface declares this method and the next one, so they need a body, but the lists offer
  // nothing behind them.
  HRESULT Reserved4() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved5() noexcept override { return E_NOTIMPL; }
  HRESULT get_Element(int32_t index, Number* element) noexcept override {
    return index >= 0 && index < std::ssize(elements_) ? answer(element, elements_[index]) : E_INVALIDARG;
  }
  HRESULT Add(Number element) noexcept override {
    return guard([&] { elements_.push_back(element); });
  }

 private:
  std::vector<Number> elements_;
};

class LongArray final : public NumberArray<LongArray, ILongArray, int32_t> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_LongArray, .name = u"LongArray"};
};

// Differs from LongArray only in the element width, so values beyond 32 bits keep all their
// digits.
class LongLongArray final : public NumberArray<LongLongArray, ILongLongArray, int64_t> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_LongLongArray, .name = u"LongLongArray"};
};

}  // namespace vorn
