// Enumerators over a snapshot. They own their items and keep no reference to the source.
//
//   return produce(rules, [&] { return make<SimpleEnumerator2<IEnumRule>, IEnumRule>(std::move(found)); });
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include <vorn/collections.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

namespace enumerators {

template <class Next>
struct ItemOf;
template <class IEnum, class T>
struct ItemOf<HRESULT (IEnum::*)(T*) noexcept> {
  using type = T;
};
template <class IEnum>
using Item = typename ItemOf<decltype(&IEnum::Next)>::type;

// Implements any interface that consists of Reset and a Next that returns one item. `Others` are further
// entries of the class's interface list.
template <class Self, class IEnum, class Stored, class... Others>
class List : public Implements<Self, IEnum, Others...> {
 public:
  List() noexcept = default;
  explicit List(std::vector<Stored> items) noexcept : items_(std::move(items)) {}

  HRESULT Next(Item<IEnum>* item) noexcept override {
    RETURN_IF_FAILED(clearOut(item));
    if (position_ >= items_.size()) return S_FALSE;
    RETURN_IF_FAILED(answer(item, items_[position_]));
    ++position_;
    return S_OK;
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 protected:
  HRESULT append(Stored item) noexcept {
    return guard([&] { items_.push_back(std::move(item)); });
  }

  std::vector<Stored> items_;
  size_t position_ = 0;
};

}  // namespace enumerators

// Enumerates objects. An item may be null.
template <class IEnum>
class SimpleEnumerator2 final
    : public enumerators::List<SimpleEnumerator2<IEnum>, IEnum, Ref<std::remove_pointer_t<enumerators::Item<IEnum>>>> {
 public:
  static constexpr ClassInfo about{.name = u"ENUM_TYPE_STORAGE"};
  using SimpleEnumerator2::List::List;
};

template <class IEnum>
class EmptyEnum final : public enumerators::List<EmptyEnum<IEnum>, IEnum, enumerators::Item<IEnum>> {
 public:
  static constexpr ClassInfo about{.name = u"ENUM_INTERFACE"};
};

class EnumBSTR final : public enumerators::List<EnumBSTR, IEnumBSTR, std::u16string> {
 public:
  static constexpr ClassInfo about{.name = u"EnumBSTR"};
  using List::List;
};

struct IEnumVariantSimple : IUnknown {
  static constexpr Guid iid{"0F0A3D86-8690-4D41-9DF7-EFEFE99C4EC5"};
  // Returns a non-owning copy: the caller must not clear it, and it is valid only while the enumerator exists.
  virtual HRESULT NextSimple(VARIANT* value) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

class EnumVariant final : public Implements<EnumVariant, IEnumVARIANT, IEnumVariantSimple> {
 public:
  static constexpr ClassInfo about{.name = u"EnumVariant"};
  using Values = std::shared_ptr<const std::vector<Variant>>;  // immutable, so clones share them

  explicit EnumVariant(std::vector<Variant> values)
      : values_(std::make_shared<const std::vector<Variant>>(std::move(values))) {}
  EnumVariant(const Values& values, size_t position) noexcept : values_(values), position_(position) {}

  HRESULT Next(uint32_t count, VARIANT* values, uint32_t* fetched) noexcept override {
    if (fetched) *fetched = 0;
    if (!values) return E_POINTER;
    if (count == 0) return E_INVALIDARG;
    const auto given = static_cast<uint32_t>(std::min<size_t>(count, left()));
    for (uint32_t i = 0; i < given; ++i) {
      const HRESULT result = answer(values + i, (*values_)[position_ + i]);
      if (succeeded(result)) continue;
      while (i--) static_cast<void>(VariantClear(values + i));
      return result;
    }
    position_ += given;
    if (fetched) *fetched = given;
    return given == count ? S_OK : S_FALSE;
  }
  HRESULT Skip(uint32_t count) noexcept override {
    const size_t skipped = std::min<size_t>(count, left());
    position_ += skipped;
    return skipped == count ? S_OK : S_FALSE;
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }
  HRESULT Clone(IEnumVARIANT** clone) noexcept override {
    if (!clone) return E_FAIL;
    return produce(clone, [&] { return make<EnumVariant, IEnumVARIANT>(values_, position_); });
  }
  HRESULT NextSimple(VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    if (!left()) return S_FALSE;
    *value = (*values_)[position_++];
    return S_OK;
  }

 private:
  size_t left() const noexcept { return values_->size() - position_; }

  Values values_;
  size_t position_ = 0;
};

}  // namespace vorn
