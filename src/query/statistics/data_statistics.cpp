// Reads one field of a cursor's rows, to compute its statistics or to collect its distinct values.
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include <vorn/data_statistics.h>
#include <vorn/tables.h>
#include <vorn/time_values.h>

#include "core/schema/field_lookup.h"
#include "framework/collections/enumerators.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/escape_key.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

Ref<ITimestampOffset> timestampIn(const Variant& value) noexcept { return objectIn<ITimestampOffset>(value); }
Variant convertedTo(VARTYPE type, const Variant& value) {
  Variant converted;
  check(convertValue(&converted, &value, type));
  return converted;
}
// Timestamps are objects and are read through their date value before the general conversion is
// tried. A failed conversion ends the pass with a message that names the field.
double numberForm(const Variant& value, const std::u16string& field) {
  if (const auto timestamp = timestampIn(value)) return ask(*timestamp, &ITimestampOffset::get_DateValue);
  Variant number;
  if (const HRESULT result = convertValue(&number, &value, VT_R8); !hasValue(result))
    check(refuseVerbatim(result, IDataStatistics::iid, u"The field " + field + u" has a value that is not a number."));
  return number.dblVal;
}
// This text decides whether two values are the same in CollectUniqueValues, so the number 5 and
// the text "5" count as one value.
std::u16string stringForm(const Variant& value) {
  if (const auto timestamp = timestampIn(value)) return ask(*timestamp, &ITimestampOffset::get_Text).str();
  return std::u16string(view(convertedTo(VT_BSTR, value).bstrVal));
}

}  // namespace

// A caller sets the field, the cursor and perhaps a limit, then runs either pass. Both passes
// share the cursor and the count, and neither moves the cursor back, so a second pass goes on from
// where the first one stopped.
class DataStatistics final : public Implements<DataStatistics, IDataStatistics> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DataStatistics, .name = u"DataStatistics"};
  DataStatistics() { check(create(CLSID_StatisticsCalculator, statistics_)); }

  HRESULT put_Field(BSTR name) noexcept override { return keep(field_, name); }
  HRESULT get_Field(BSTR* name) noexcept override { return answer(name, field_); }
  HRESULT putref_Cursor(ICursor* cursor) noexcept override {
    cursor_ = cursor;
    passCount_ = 0;
    // Until a new cursor is set, the distinct values are remembered across passes. With a limit of
    // 100, a second CollectUniqueValues reads up to 100 further rows and returns just the values
    // that the first did not.
    seen_.clear();
    return S_OK;
  }
  HRESULT put_ReadLimit(int32_t limit) noexcept override { return store(readLimit_, limit); }
  HRESULT get_ReadLimit(int32_t* limit) noexcept override { return answer(limit, readLimit_); }
  HRESULT put_AuxiliaryFlag(VARIANT_BOOL flag) noexcept override { return store(auxiliaryFlag_, flag); }
  HRESULT get_AuxiliaryFlag(VARIANT_BOOL* flag) noexcept override { return answer(flag, auxiliaryFlag_); }
  HRESULT get_UniqueTally(int32_t* count) noexcept override { return answer(count, uniqueTally_); }
  HRESULT get_LimitReached(int16_t* reached) noexcept override {
    // The count belongs to the last pass but the limit is the current one, so changing the limit
    // afterwards can change this answer. It is also 1 if the rows ran out exactly at the limit.
    // The default limit of -1 never matches a count.
    return answer(reached, passCount_ == readLimit_ ? 1 : 0);
  }
  HRESULT get_PassFlag(int16_t* flag) noexcept override { return answer(flag, 0); }

  HRESULT ComputeStatistics(IComputedStatistics** statistics) noexcept override {
    if (!statistics) return E_FAIL;
    return produce<IDataStatistics>(statistics, [&]() -> std::optional<Ref<IComputedStatistics>> {
      const int32_t field = startPass();
      const auto accumulator = query<IStatisticsAccumulator>(statistics_);
      const bool finished = readValues(field, [&](const Variant& value) {
        // Nulls are neither added nor counted here, while CollectUniqueValues counts them as rows.
        // For 3, null, 5 and a limit of 2, this pass reads three rows and the other reads two.
        if (value.isNull()) return;
        check(accumulator->AddValue(numberForm(value, field_)));
        ++passCount_;
      });
      // A cancelled pass leaves before Complete, and the empty optional sets it apart from a
      // finished one.
      if (!finished) return std::nullopt;
      check(accumulator->Complete());
      return statistics_;
    });
  }

  HRESULT CollectUniqueValues(IEnumVARIANT** values) noexcept override {
    if (!values) return E_FAIL;
    return produce<IDataStatistics>(values, [&]() -> std::optional<Ref<IEnumVARIANT>> {
      const int32_t field = startPass();
      // Reset before reading, so a cancelled or failed read leaves 0 and not the tally of an
      // earlier pass.
      uniqueTally_ = 0;
      std::vector<Variant> found;
      const bool finished = readValues(field, [&](Variant& value) {
        // The insertion succeeds only for a text not seen before, so `found` keeps first
        // occurrences in row order, with their original types. Moving the value out is allowed
        // because readValues does not use it after `take`.
        if (!value.isNull() && seen_.insert(toUtf8(stringForm(value))).second) found.push_back(std::move(value));
        ++passCount_;
      });
      if (!finished) return std::nullopt;
      uniqueTally_ = static_cast<int32_t>(found.size());
      return make<EnumVariant, IEnumVARIANT>(std::move(found));
    });
  }

 private:
  // Checks the settings and returns the index of the field.
  int32_t startPass() {
    if (field_.empty() || !cursor_) throw Failure(E_FAIL, u"The field and the cursor must be set.");
    if (!query<IStatisticsAccumulator>(statistics_)) throw Failure(E_FAIL, u"No statistics calculator is available.");
    int32_t index = -1;
    check(cursor_->FindField(BString(field_), &index));
    // A negative index means that the cursor has no such field, and the error text is then the
    // field's name.
    if (index < 0) throw Failure(E_INVALIDARG, field_);
    passCount_ = 0;
    return index;
  }

  // Passes each value to `take`, which raises passCount_. Returns false if the user cancelled the pass.
  template <class Take>
  bool readValues(int32_t field, Take&& take) {
    const Ref<ICursor> cursor = cursor_;  // the Escape hook is host code, and may replace the cursor
    for (Ref<IRow> row; fetchRow(*cursor, row);) {
      Variant value = valueAt(*row, field);
      take(value);
      if (takeEscapeKey()) return false;
      // The limit is tested after the value is taken, so a limit of 1 reads one counted value.
      // Zero or a negative limit reads to the last row.
      if (readLimit_ > 0 && passCount_ >= readLimit_) break;
    }
    return true;
  }

  std::u16string field_;
  Ref<ICursor> cursor_;
  int32_t readLimit_ = -1;
  int64_t passCount_ = 0;  // the values or rows that the last pass counted towards the limit
  int32_t uniqueTally_ = 0;
  VARIANT_BOOL auxiliaryFlag_ = VARIANT_FALSE;
  // One object in two roles: the passes feed it as an IStatisticsAccumulator, and
  // ComputeStatistics returns this same object as the result.
  Ref<IComputedStatistics> statistics_;
  // The string forms of the distinct values since the cursor was set, as UTF-8 because that often takes half the
  // memory.
  std::unordered_set<std::string> seen_;
};

}  // namespace vorn
