// One sort field of a memory sort. It encodes values as bytes whose unsigned order is the wanted order, so that
// collation runs once for each row and a comparison is a memcmp.
#pragma once

#include <string>
#include <unordered_map>

#include "platform/system/locale.h"
#include "query/sorting/sort_request.h"

namespace vorn::sorting {

// The habits of the data source, which a memory sort follows.
struct SortRules {
  bool nullsFirst = true;
  bool usesLocale = true;     // false: strings are compared by their UTF-16 code units
  bool comparesCase = false;  // for the fields without a setting of their own
};

class SortKey {
 public:
  static constexpr int32_t kLongestString = 256'000;

  SortKey(const SortRequest& request, IFields& fields, int32_t index, bool isAscending, const SortRules& rules);

  int32_t fieldIndex() const noexcept { return index_; }
  bool isAscending() const noexcept { return isAscending_; }

  // Returns the value to sort by: VT_NULL, VT_EMPTY if the field's type has no order, or a value of the key's type.
  Variant read(IRow& row) const;
  // Appends the bytes for a result of `read`. No value's bytes are a prefix of another's, so keys can be concatenated.
  void encode(const VARIANT& value, std::string& bytes) const;
  // Returns a result of `read` as ITableSortComparer receives it.
  Variant forComparer(Variant value) const;

 private:
  Variant describe(const VARIANT& code) const;
  void encodeString(std::u16string_view text, std::string& bytes) const;

  const Locale& locale_ = Locale::of(LOCALE_USER_DEFAULT);
  SortRules rules_;
  int32_t index_;
  VARTYPE type_ = VT_EMPTY;  // of the key; VT_EMPTY if the field's type has no order
  bool isAscending_;
  bool comparesCase_ = false, isTimestamp_ = false, isByDescription_ = false;
  size_t maxLength_ = kLongestString;
  std::unordered_map<std::u16string, std::u16string> descriptions_;  // by the code's text
};

}  // namespace vorn::sorting
