// Compares the validation of a table that has three rules with one scan that makes the same checks in C++.
#include <unordered_set>
#include <vector>

#include <vorn/selections.h>
#include <vorn/validation.h>

#include "pairs.h"
#include "platform/answer.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times the library's validation against a hand-written SQLite scan over one shared table of
// 100,000 rows. Whichever benchmark runs first creates the table, and the other opens it. Both
// abort unless they find exactly this many invalid rows, so a fast but wrong result can't count.
constexpr int64_t kInvalidPipes = 1000;  // of 100,000

Ref<IFieldEdit> fieldWithDomain(const char16_t* name, vornFieldType type, const Ref<IDomain>& domain) {
  must(domain->put_Name(BString(name)));
  must(domain->put_FieldType(type));
  auto field = newField(name, type);
  must(field->putref_Domain(domain.get()));
  return field;
}
Ref<IFieldEdit> rangeField(const char16_t* name, vornFieldType type, const Variant& min, const Variant& max) {
  const auto range = create<IRangeDomain>(CLSID_RangeDomain);
  auto field = fieldWithDomain(name, type, query<IDomain>(range));
  must(range->put_MinValue(&min));
  must(range->put_MaxValue(&max));
  return field;
}

Ref<ITable> newValidatedPipes() {
  const auto materials = create<ICodedValueDomain>(CLSID_CodedValueDomain);
  for (const char16_t* name : {u"iron", u"copper", u"steel"}) {
    const Variant code(name);
    must(materials->AddCode(&code, BString(name)));
  }
  auto pipes = newTable(u"ValidatedPipes",
                        {newField(u"OBJECTID", vornFieldTypeOID), rangeField(u"Bore", vornFieldTypeInteger, 1, 99),
                         rangeField(u"Cost", vornFieldTypeDouble, 0.0, 1e6),
                         fieldWithDomain(u"Material", vornFieldTypeString, query<IDomain>(materials))});
  // Row i gets the ObjectID i, and only Bore breaks a rule. For i = 200 it is 200 % 100 = 0, below
  // the minimum of 1, which happens in 100,000 / 100 = 1000 rows. Cost ends at 50,000, and both
  // materials are coded values.
  must(openWorkspace()->ExecuteSQL(
      BString(u"INSERT INTO ValidatedPipes WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
              u"WHERE i < 100000) SELECT i, i % 100, i * 0.5, iif(i % 2, 'iron', 'copper') FROM n")));
  return pipes;
}
Ref<ITable> validatedPipes() {
  Ref<ITable> pipes;
  // A failure to open is taken to mean that the table doesn't exist yet.
  const HRESULT opened = query<IWorkspaceOpen>(openWorkspace())->OpenTable(BString(u"ValidatedPipes"), pipes.out());
  return succeeded(opened) ? pipes : newValidatedPipes();
}

void validate(benchmark::State& state) {
  const auto pipes = validatedPipes();
  for (auto _ : state) {
    Ref<ISelectionSet> invalid;
    must(query<IValidation>(pipes)->Validate(nullptr, nullptr, invalid.out()));
    if (ask(*invalid, &ISelectionSet::get_Count) != kInvalidPipes) std::abort();
  }
  must(query<IValidationImpl>(pipes)->ResetLog());
}

void bareValidate(benchmark::State& state) {
  // Called only so that the table exists before the scan reads it by name.
  validatedPipes();
  const Database database(openDatabase(), sqlite3_close);
  const std::unordered_set<std::string> materials = {"iron", "copper", "steel"};
  for (auto _ : state) {
    // Prepared inside the timed loop, so each pass pays for this as well as for the scan.
    const Statement scan = prepared(database, "SELECT OBJECTID, Bore, Cost, Material FROM ValidatedPipes");
    std::vector<int64_t> invalid;
    while (stepped(scan.get())) {
      const int bore = sqlite3_column_int(scan.get(), 1);
      const double cost = sqlite3_column_double(scan.get(), 2);
      // Both ends of a range are valid, so a bore of 1 or 99 passes. The text comes last, so a row
      // that fails on a number skips copying it.
      if (bore < 1 || bore > 99 || cost < 0 || cost > 1e6 || !materials.contains(text(scan.get(), 3)))
        invalid.push_back(sqlite3_column_int64(scan.get(), 0));
    }
    if (std::ssize(invalid) != kInvalidPipes) std::abort();
  }
}
const Pair validation("validate", validate, bareValidate);

}  // namespace
}  // namespace vorn::bench
