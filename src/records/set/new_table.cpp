/*
 * Creates a stored table or feature class from a copy of the given fields, choosing by whether
 * they include a geometry field. For a feature class, a low-precision spatial reference is first
 * replaced by a high-precision one. createWithFreeName calls createTableFor with one name after
 * another until one is free, and dropTable removes a table again during cleanup.
 */
#include "records/set/new_table.h"

#include <vorn/spatial_reference.h>

#include "core/workspace/workspaces.h"
#include "framework/classes/uid_of.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "records/memory_table/mem_table.h"
#include "records/set/record_fields.h"

namespace vorn {
namespace {

// A stored class needs a high-precision reference. The new one has the same grid and the default tolerances.
void raisePrecision(IGeometryDef& definition) {
  const auto given = referenceIn(definition);
  const auto precision = query<ISpatialReferencePrecision>(given);
  if (!precision || ask(*precision, &ISpatialReferencePrecision::get_IsHighPrecision)) return;
  // The tolerances are changed on a clone, because the given reference may be in use elsewhere.
  const Ref<ISpatialReference> low = cloneOf(given);
  const auto tolerances = queryOrThrow<ISpatialReferenceTolerance>(low);
  check(tolerances->SetDefaultXYTolerance());
  check(tolerances->SetDefaultZTolerance());
  check(tolerances->SetDefaultMTolerance());
  Ref<ISpatialReferenceFactory3> factory;
  Ref<ISpatialReference> high;
  check(create(CLSID_SpatialReferenceFactory, factory));
  check(factory->CreateHighPrecision(low.get(), -1, -1, -1, high.out()));
  const double step =
      ask(*queryOrThrow<ISpatialReferenceResolution>(low), &ISpatialReferenceResolution::get_XYResolution);
  // Carries the old XY resolution over, so that coordinates stay on the same grid; a step that is
  // not positive is ignored.
  if (step > 0) check(queryOrThrow<ISpatialReferenceResolution>(high)->put_XYResolution(step));
  check(queryOrThrow<IGeometryDefEdit>(&definition)->putref_SpatialReference(high.get()));
}

}  // namespace

HRESULT createTableFor(IWorkspace& workspace, std::u16string_view name, IFields& fields, Ref<ITable>& table) noexcept {
  return guard([&]() -> HRESULT {
    const auto creator = queryOrThrow<IWorkspaceOpen>(&workspace);
    const Ref<IFields> copy = copyOfFields(fields);
    const int32_t shapeIndex = FieldRoles(*copy).shape;
    if (shapeIndex == -1)
      return creator->CreateTable(BString(name), copy.get(), uidOf(CLSID_Row).get(), nullptr, nullptr, table.out());

    const Ref<IField> shape = fieldAt(*copy, shapeIndex);
    const auto definition = ask(*shape, &IField::get_GeometryDef);
    if (!definition) return refuse<ITable>(error::NoGeometryDef);
    raisePrecision(*definition);
    Ref<IFeatureClass> featureClass;
    check(creator->CreateFeatureClass(BString(name), copy.get(), uidOf(CLSID_Feature).get(), nullptr,
                                      kSimpleFeatureType, ask(*shape, &IField::get_Name), nullptr, featureClass.out()));
    table = queryOrThrow<ITable>(featureClass);
    return S_OK;
  });
}

Ref<ITable> createWithFreeName(IWorkspace& workspace, std::u16string_view wanted, IFields& fields) {
  // A name that begins with a digit gets an "a" in front. If 2020 is wanted, the names tried are
  // a2020, a20201, a20202 and so on.
  const bool startsWithDigit = !wanted.empty() && wanted[0] >= u'0' && wanted[0] <= u'9';
  std::u16string stem(startsWithDigit ? u"a" : u"");
  stem += wanted;
  std::u16string name = stem;
  for (int64_t number = 1;; name = stem + toUtf16(std::to_string(number++))) {
    // Asking first is much faster than a creation that fails. That may still happen, if a dataset without a table has
    // the name.
    if (hasTable(&workspace, BString(name)).value_or(false)) continue;
    Ref<ITable> table;
    const HRESULT result = createTableFor(workspace, name, fields, table);
    // The name can turn out to be taken although hasTable did not report it, so this result leads
    // to the next number; any other failure throws.
    if (result != error::TableExists) {
      check(result);
      return table;
    }
    // Clears the error of the refused attempt from the thread, so that it is not taken for one of
    // a later call.
    static_cast<void>(SetErrorInfo(0, nullptr));
  }
}

void dropTable(ITable& table) noexcept {
  if (const auto dataset = query<IDataset>(&table)) static_cast<void>(dataset->Delete());
}

}  // namespace vorn
