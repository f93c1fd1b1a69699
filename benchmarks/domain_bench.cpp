// Compares domain checks, which run for every stored value, with a hash set lookup or two comparisons.
#include <string>
#include <unordered_set>

#include <vorn/ref.h>
#include <vorn/schema.h>

#include "pairs.h"

namespace vorn {
namespace {

// Times IDomain::MemberOf for coded and range domains against a hash set lookup or two
// comparisons. codes() builds a coded domain with integer or text keys, and check() runs the timed
// loop for every domain case. The value tested is always derived from 77, which is a member in
// each case.
constexpr int32_t kCodes = 200;

// The last character alone tells the codes apart. Code 77 gives 77 % 26 = 25, so "LANDUSE_ZM".
std::u16string codeText(int32_t code) { return u"LANDUSE_" + std::u16string(1, u'A' + code % 26) + char16_t(code); }

Ref<IDomain> codes(bool asTexts) {
  const auto domain = create<ICodedValueDomain>(CLSID_CodedValueDomain);
  for (int32_t code = 0; code < kCodes; ++code) {
    const Variant value = asTexts ? Variant(codeText(code)) : Variant(code);
    static_cast<void>(domain->AddCode(&value, BString(u"name")));
  }
  return query<IDomain>(domain);
}

void check(benchmark::State& state, const Ref<IDomain>& domain, const Variant& value) {
  VARIANT_BOOL member = VARIANT_FALSE;
  for (auto _ : state) {
    static_cast<void>(domain->MemberOf(&value, &member));
    benchmark::DoNotOptimize(member);
  }
  // The results of the setup calls and of MemberOf are dropped, so this is where a failure shows:
  // member then stays false.
  if (!member) state.SkipWithError("not a member");
}

void integerCode(benchmark::State& state) { check(state, codes(false), 77); }
void bareIntegerCode(benchmark::State& state) {
  std::unordered_set<int32_t> set;
  for (int32_t code = 0; code < kCodes; ++code) set.insert(code);
  int32_t value = 77;
  for (auto _ : state) {
    // Makes the compiler treat value as unknown, so it cannot work out the lookup in advance.
    benchmark::DoNotOptimize(value);
    benchmark::DoNotOptimize(set.contains(value));
  }
}
const Pair integers("domain/integer code", integerCode, bareIntegerCode);
// The codes are stored as 32-bit integers and the value is a 16-bit one, so the types differ while
// the number matches.
void shortCode(benchmark::State& state) { check(state, codes(false), int16_t{77}); }
const Pair shorts("domain/code of another type", shortCode, bareIntegerCode);

void textCode(benchmark::State& state) { check(state, codes(true), codeText(77)); }
void bareTextCode(benchmark::State& state) {
  std::unordered_set<std::u16string> set;
  for (int32_t code = 0; code < kCodes; ++code) set.insert(codeText(code));
  const std::u16string value = codeText(77);
  for (auto _ : state) benchmark::DoNotOptimize(set.contains(value));
}
const Pair texts("domain/text code", textCode, bareTextCode);

void range(benchmark::State& state) {
  const auto domain = create<IRangeDomain>(CLSID_RangeDomain);
  const Variant min(1), max(100);
  // The type is set before the limits, and it agrees with the integer limits and the tested value.
  static_cast<void>(query<IDomain>(domain)->put_FieldType(vornFieldTypeInteger));
  static_cast<void>(domain->put_MinValue(&min));
  static_cast<void>(domain->put_MaxValue(&max));
  check(state, query<IDomain>(domain), 77);
}
void bareRange(benchmark::State& state) {
  double min = 1, max = 100, value = 77;
  for (auto _ : state) {
    benchmark::DoNotOptimize(value);
    benchmark::DoNotOptimize(value >= min && value <= max);
  }
}
const Pair ranges("domain/range", range, bareRange);

}  // namespace
}  // namespace vorn
