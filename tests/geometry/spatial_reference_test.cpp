// Creating coordinate systems from codes and WKT, their tolerances, and comparing them.
#include <gmock/gmock.h>

#include <vorn/errors.h>

#include "framework/files/private_files.h"
#include "framework/text/utf8.h"
#include "shapes.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// Creates coordinate systems from codes, WKT and JSON documents and checks their names, units,
// tolerances and equality, and which input is refused. A system comes from the factory or from
// loadJson and is then inspected through further interfaces queried from the same object. Two
// tests go on to project a point, which shows whether the parameters of a system take effect. Such
// a point is first given WGS 84 as its own reference, the system that Project starts from.
std::u16string name(const Ref<ISpatialReference>& reference) {
  BString text;
  EXPECT_EQ(reference->get_Name(text.out()), S_OK);
  return text.str();
}

TEST(SpatialReferenceTest, TheFactoryCreatesSystemsFromCodes) {
  const auto utm = reference(kUtm32);
  EXPECT_EQ(name(utm), u"WGS 84 / UTM zone 32N");
  EXPECT_EQ(get(utm, &ISpatialReference::get_FactoryCode), 32632u);
  EXPECT_TRUE(ask(utm, &ISpatialReference::get_HasXYPrecision));
  // The interfaces on offer tell the kind of a system: a projected one does not offer the
  // geographic interface.
  EXPECT_FALSE(query<IGeographicCoordinateSystem>(utm));
  Ref<ISpatialReference> base;
  ASSERT_EQ(query<IProjectedCoordinateSystem>(utm)->get_GeographicCoordinateSystem(base.out()), S_OK);
  EXPECT_TRUE(ask(query<IClone>(base), &IClone::IsEqual, query<IClone>(reference(kWgs84)).get()));

  // The factor leads to radians or metres: 0.01745 is pi / 180, and 2225 counts in US survey feet
  // of 1200 / 3937 m. The default tolerance is 1 mm in the unit of the system, so in feet it is
  // 0.001 / 0.3048006 = 0.00328083, and in degrees 0.001 / 111319.49 = 8.983e-9.
  const struct {
    int32_t code;
    double factor, tolerance;
  } units[] = {{kWgs84, 0.0174532925199433, 8.983e-9}, {kUtm32, 1, 0.001}, {2225, 0.3048006096, 0.00328083}};
  for (const auto& [code, factor, tolerance] : units) {
    const auto system = reference(code);
    Ref<IUnit> unit;
    if (const auto projected = query<IProjectedCoordinateSystem>(system))
      ASSERT_EQ(projected->get_LinearUnit(unit.out()), S_OK);
    else
      ASSERT_EQ(query<IGeographicCoordinateSystem>(system)->get_AngularUnit(unit.out()), S_OK);
    EXPECT_NEAR(get(unit, &IUnit::get_ConversionFactor), factor, 1e-9);
    // The margin is relative, because the tolerances range from about 1e-8 to 3e-3 and no fixed
    // margin would suit them all.
    EXPECT_NEAR(get(system, &ISpatialReferenceTolerance::get_XYTolerance), tolerance, tolerance / 1000);
  }

  WKSEnvelope world;
  ASSERT_EQ(query<ISpatialReferenceHorizon>(reference(kWgs84))->QueryHorizon(&world), S_OK);
  EXPECT_EQ(world.Area(), 360 * 180);
}

TEST(SpatialReferenceTest, UnknownSystemsAreRejected) {
  const auto factory = create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory);
  Ref<ISpatialReference> none;
  for (const int32_t code : {0, -1, 999999, 5703}) {  // the last is a vertical system
    EXPECT_EQ(factory->CreateFromCode(code, none.out()), error::InvalidSpatialReference) << code;
    // The text names the code that was refused, so it is taken after each failure and not once at
    // the end.
    EXPECT_THAT(toUtf8(takeErrorText()), testing::EndsWith(std::to_string(code) + "]"));
  }
  // Creates 4326 successfully first. The bare text 4326 below must be refused even so.
  static_cast<void>(reference(kWgs84));
  for (const char16_t* text : {u"nonsense", u"4326", u"EPSG:", u"EPSG:12x", u"+proj=utm +zone=32", u"GEOGCS[\"x\""})
    EXPECT_EQ(factory->CreateFromText(BString(text), none.out()), error::InvalidSpatialReference);
  // Checks that no failed call has filled the result, and has to come before the last call, which
  // succeeds.
  EXPECT_FALSE(none);
  const auto geographic = query<ISpatialReferenceFactory>(factory);
  // A valid code is refused here if its system is projected and not geographic.
  EXPECT_EQ(geographic->CreateGeographicCoordinateSystem(kUtm32, none.out()), error::InvalidSpatialReference);
  EXPECT_EQ(geographic->CreateGeographicCoordinateSystem(kWgs84, none.out()), S_OK);
}

TEST(SpatialReferenceTest, DocumentsAreValidated) {
  // A resolution of 0 is accepted, but a tolerance of 0 and a negative resolution are not. A code
  // alone does not define a system.
  const struct {
    const char16_t* json;
    HRESULT result;
  } cases[] = {{uR"({"definition":""})", S_OK},  // explicitly undefined
               {uR"({"code":4326})", error::InvalidSpatialReference},
               {uR"({"definition":"EPSG:1"})", error::InvalidSpatialReference},
               {uR"({"definition":"EPSG:4326","xyTolerance":0})", E_INVALIDARG},
               {uR"({"definition":"EPSG:4326","xyResolution":0})", S_OK},
               {uR"({"definition":"EPSG:4326","xyResolution":-1})", E_INVALIDARG}};
  for (const auto& [json, result] : cases)
    EXPECT_EQ(loadJson(json, nullptr, create<IUnknown>(CLSID_SpatialReference).get()), result)
        << testing::PrintToString(std::u16string(json));
}

TEST(SpatialReferenceTest, WktRoundTrips) {
  const auto factory = create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory);
  for (const int32_t code : {kWgs84, kUtm32, kWebMercator, 2225, 7405, 5555}) {  // the last two have heights
    const auto original = reference(code);
    BString text;
    ASSERT_EQ(query<ISpatialReferenceText>(original)->ExportToText(text.out(), nullptr), S_OK);
    Ref<ISpatialReference> again;
    ASSERT_EQ(factory->CreateFromText(text, again.out()), S_OK);
    EXPECT_TRUE(ask(query<IClone>(original), &IClone::IsEqual, query<IClone>(again).get())) << code;
  }
  // A custom system, and one whose parameters contradict the EPSG code that it names.
  const char16_t* const own[] = {
      u"PROJCS[\"Mine\",GEOGCS[\"WGS 84\",DATUM[\"WGS_1984\",SPHEROID[\"WGS "
      u"84\",6378137,298.257223563]],PRIMEM[\"Greenwich\",0],"
      u"UNIT[\"degree\",0.0174532925199433]],PROJECTION[\"Transverse_Mercator\"],PARAMETER[\"latitude_of_origin\",0],"
      u"PARAMETER[\"central_meridian\",7.5],PARAMETER[\"scale_factor\",1],PARAMETER[\"false_easting\",0],"
      u"PARAMETER[\"false_northing\",0],UNIT[\"metre\",1]]",
      u"PROJCS[\"WGS 84 / UTM zone 32N\",GEOGCS[\"WGS 84\",DATUM[\"WGS_1984\",SPHEROID[\"WGS "
      u"84\",6378137,298.257223563]],"
      u"PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433]],PROJECTION[\"Transverse_Mercator\"],"
      u"PARAMETER[\"latitude_of_origin\",0],PARAMETER[\"central_meridian\",7.5],PARAMETER[\"scale_factor\",1],"
      u"PARAMETER[\"false_easting\",0],PARAMETER[\"false_northing\",0],UNIT[\"metre\",1],AUTHORITY[\"EPSG\",\"32632\"]"
      u"]"};
  for (const char16_t* text : own) {
    Ref<ISpatialReference> mine;
    ASSERT_EQ(factory->CreateFromText(BString(text), mine.out()), S_OK);
    // The second text names 32632, but its scale of 1 and false easting of 0 differ from the
    // 0.9996 and 500000 of zone 32N. The code must therefore not be taken over, and 0 is reported
    // for both systems.
    EXPECT_EQ(get(mine, &ISpatialReference::get_FactoryCode), 0u);
    const auto place = point(7.5, 0);
    ASSERT_EQ(place->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    ASSERT_EQ(place->Project(mine.get()), S_OK);
    // The point lies on the central meridian of 7.5 degrees, so X equals the false easting of 0.
    // Were zone 32N used instead, with its meridian at 9 degrees, X would be about 333000.
    EXPECT_NEAR(pointsOf(place)[0].X, 0, 1e-6);
  }
}

TEST(SpatialReferenceTest, ASystemCanNameOnlyTheGridsOfProj) {
  const std::u16string grid = u"BETA2007.gsb";
  const TemporaryDirectory folder;
  // The copy makes the grid exist at the full path too, so the second case fails for naming a path
  // and not for a missing file. If the grid is not installed, copy throws and the test fails.
  std::filesystem::copy("/usr/share/proj" / std::filesystem::path(grid), folder.path());
  const struct {
    std::u16string grid;
    HRESULT projected;
  } cases[] = {{grid, S_OK}, {(folder.path() / grid).u16string(), E_FAIL}};
  for (const auto& [named, projected] : cases) {
    Ref<ISpatialReference> mine;
    const std::u16string text =
        u"PROJCS[\"Mine\",GEOGCS[\"Mine\",DATUM[\"Mine\",SPHEROID[\"Bessel 1841\",6377397.155,299.1528128]],"
        u"PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433]],PROJECTION[\"Mercator_1SP\"],"
        u"PARAMETER[\"central_meridian\",0],PARAMETER[\"scale_factor\",1],PARAMETER[\"false_easting\",0],"
        u"PARAMETER[\"false_northing\",0],UNIT[\"metre\",1],EXTENSION[\"PROJ4\",\"+proj=merc +ellps=bessel +nadgrids=" +
        named + u" +wktext +no_defs\"]]";
    // Both texts are accepted at this point; the one with a path fails only when a point is
    // projected.
    ASSERT_EQ(create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromText(BString(text), mine.out()),
              S_OK);
    const auto place = point(9, 50);
    ASSERT_EQ(place->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    EXPECT_EQ(place->Project(mine.get()), projected) << testing::PrintToString(named);
  }
}

TEST(SpatialReferenceTest, TolerancesAffectIsEqualButNotMatches) {
  // Two separate objects, so that one keeps the default tolerance while that of the other changes.
  const auto one = reference(kUtm32), other = reference(kUtm32);
  const auto equal = [&](const Ref<ISpatialReference>& a, const Ref<ISpatialReference>& b) {
    return ask(query<IClone>(a), &IClone::IsEqual, query<IClone>(b).get());
  };
  const auto matches = [&](const Ref<ISpatialReference>& a, const Ref<ISpatialReference>& b) {
    return ask(query<ISpatialReferenceMatch>(a), &ISpatialReferenceMatch::Matches, b.get(), 0);
  };
  EXPECT_TRUE(equal(one, other));
  EXPECT_FALSE(equal(one, reference(kWgs84)));
  EXPECT_FALSE(matches(one, reference(kWgs84)));
  const auto tolerance = query<ISpatialReferenceTolerance>(other);
  ASSERT_EQ(tolerance->put_XYTolerance(0.5), S_OK);
  EXPECT_FALSE(equal(one, other));
  EXPECT_TRUE(matches(one, other));
  Ref<IClone> copy;
  ASSERT_EQ(query<IClone>(other)->Clone(copy.out()), S_OK);
  // The clone has to carry the changed tolerance along, or it would differ from other here.
  EXPECT_TRUE(equal(other, query<ISpatialReference>(copy)));
  for (const double bad :
       {0.0, -1.0, std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()})
    EXPECT_EQ(tolerance->put_XYTolerance(bad), E_INVALIDARG);
  ASSERT_EQ(tolerance->SetDefaultXYTolerance(), S_OK);
  // Equality returns once the default is back, so the tolerance was the only difference.
  EXPECT_TRUE(equal(one, other));
}

}  // namespace
}  // namespace vorn
