// Splits a parcel, moves another one, and finds a value that breaks a rule.
#include <vorn/collections.h>
#include <vorn/feature_edits.h>
#include <vorn/geometry_editing.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::valueOf;

// The values lie between 0 and 1000. When a parcel is split, each part gets the share of its area.
static Ref<IFieldEdit> newValueField() {
  const auto domain = make<IDomain>(CLSID_RangeDomain);
  const Variant lowest(0.0), highest(1000.0);
  check(domain->put_Name(BString(u"ParcelValues")));
  check(domain->put_FieldType(vornFieldTypeDouble));
  check(domain->put_SplitPolicy(vornSPTGeometryRatio));
  check(as<IRangeDomain>(domain)->put_MinValue(&lowest));
  check(as<IRangeDomain>(domain)->put_MaxValue(&highest));
  const auto field = town::newField(u"Value", vornFieldTypeDouble);
  check(field->putref_Domain(domain.get()));
  return field;
}

int main() {
  const auto parcels = town::newTable(town::newWorkspace("build/edit_features.db"), u"Parcels",
                                      {town::newShapeField(vornGeometryPolygon), newValueField()});
  const auto square = town::shapeOf(CLSID_Polygon, {{0, 0}, {0, 100}, {100, 100}, {100, 0}});
  const auto parcel = town::addRow(parcels, {square, 800.0});

  // Split it along a line. The feature keeps one part, and the others become new features. All are stored.
  Ref<ISet> parts;
  const auto border = town::shapeOf(CLSID_Polyline, {{25, -10}, {25, 110}});
  check(as<IFeatureEdit2>(parcel)->SplitWithAttributes(border.get(), parts.out()));
  Ref<ICursor> cursor;
  check(parcels->Search(nullptr, VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));)
    std::printf("Parcel %s is worth %s\n", textOf(valueOf(row, u"OBJECTID")).c_str(),
                textOf(valueOf(row, u"Value")).c_str());

  // Move the new part 500 metres to the east. Any feature of the class can carry out the move.
  Ref<IUnknown> part;
  host::expect(fetched(parts->Next(part.out())), "The split should have created a feature.");
  const auto moved = make<ISet>(CLSID_Set);
  const auto eastwards = make<ILine>(CLSID_Line);
  check(moved->Add(part.get()));
  check(eastwards->PutCoords(town::pointAt(0, 0).get(), town::pointAt(500, 0).get()));
  check(as<IFeatureEdit>(parcel)->MoveRowSet(moved.get(), eastwards.get()));
  Ref<IEnvelope> extent;
  double west = 0;
  check(as<IFeature>(part)->get_Extent(extent.out()));
  check(extent->get_XMin(&west));
  std::printf("The new parcel now begins at %g\n", west);
  host::expect(west >= 500, "The parcel should have moved.");

  // Storing a row does not enforce domains; validation does.
  const Variant tooMuch(5000.0);
  BString reason;
  VARIANT_BOOL valid = VARIANT_TRUE;
  check(parcel->put_Value(host::indexOf(parcels, u"Value"), &tooMuch));
  check(as<IValidate>(parcel)->ValidateWithMessage(reason.out(), &valid));
  std::printf("A value of 5000: %s\n", host::utf8(reason.view()).c_str());
  host::expect(!valid, "The value should be invalid.");
}
