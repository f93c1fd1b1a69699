// A domain that allows the values between two inclusive bounds.
#pragma once

#include <optional>

#include "schema/domains/domain.h"

namespace vorn {

class RangeDomain final : public Domain<RangeDomain, IRangeDomain> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RangeDomain, .name = u"RangeDomain", .xmlType = u"RangeDomain"};
  static constexpr vornDomainType kind = vornDTRange;
  static const StreamForm<RangeDomain> streamForm;
  static const DocumentForm<RangeDomain> documentForm;
  using ValueInterface = IRangeDomain;
  void copyValuesTo(IDomain& target) const;
  bool hasSameValues(IDomain& other);

  HRESULT put_FieldType(vornFieldType type) noexcept override;
  HRESULT MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept override;
  HRESULT ClearValues() noexcept override;

  HRESULT get_MinValue(VARIANT* value) noexcept override { return get(min_, value); }
  HRESULT put_MinValue(const VARIANT* value) noexcept override { return put(min_, value); }
  HRESULT get_MaxValue(VARIANT* value) noexcept override { return get(max_, value); }
  HRESULT put_MaxValue(const VARIANT* value) noexcept override { return put(max_, value); }

 private:
  using Number = long double;           // exact for all 64-bit integers
  using Bound = std::optional<Number>;  // a date is stored in days; an unset bound counts as 0

  static bool numberOf(const VARIANT& value, Number& number) noexcept;
  static Variant valueOf(const Bound& bound) noexcept;

  bool areExchanged() const noexcept;
  void exchangeBounds() noexcept;
  const Bound& inOrder(Bound RangeDomain::*bound) const noexcept;
  HRESULT get(const Bound& bound, VARIANT* value) noexcept;
  HRESULT put(Bound& bound, const VARIANT* value) noexcept;
  void fitBounds() noexcept;
  Number fitted(Number value) const noexcept;
  Number inField(Number value) const noexcept;
  Variant forDocument(const Bound& bound) const noexcept;
  static StreamForm<RangeDomain>::Item streamed(Bound RangeDomain::*bound);
  static DocumentForm<RangeDomain>::Element documented(const char16_t* xml, const char16_t* json,
                                                       Bound RangeDomain::*bound);

  Bound min_, max_;
};

}  // namespace vorn
