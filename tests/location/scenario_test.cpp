// From a receiver on a serial port to points in a feature class.
#include <vorn/spatial_reference.h>

#include "geometry/shapes.h"
#include "location/fixture.h"
#include "storage/rows.h"

namespace vorn::gps {
namespace {

using LocationScenarioTest = LocationTest;

TEST_F(LocationScenarioTest, ADetectedReceiversTrackIsStoredAndFoundAgain) {
  Terminal& terminal = plugIn(7);
  plugIn(8);
  {
    // The sender must stop at the end of this block, or its own fixes at 545.4 m would mix with
    // the track.
    const std::jthread receiver = keepSending(terminal, sentence(kGga));
    ASSERT_EQ(findAtLeast(1), std::vector{7});
  }
  BString connection;
  check(create<INMEAPortHelper>(CLSID_NMEAPortHelper)
            ->BuildConnectionString(7, 4800, BString(u"none"), 8, 1, nullptr, connection.out()));

  const auto service = create<ILocationService>(CLSID_LocationService);
  const auto listener = newListener();
  ASSERT_EQ(service->AddListener(listener.get()), S_OK);
  ASSERT_EQ(service->Open(connection, propertiesOf({{u"ANTENNA_HEIGHT", 2.0}}).get()), S_OK);

  // Each second the receiver moves one minute north and climbs one metre.
  std::jthread([&] {
    // Step i reports 48 + i / 60 degrees north, 11.5 degrees east and 500 + i metres. The clock
    // moves first because snapshots come at most once a second, and waiting for each one keeps the
    // clock from running ahead of the reader.
    for (int i = 0; i < 10; ++i) {
      const std::string digit = std::to_string(i);
      advanceClock(1s);
      terminal.send(
          sentence("GPGGA,12000" + digit + ",480" + digit + ".0,N,01130.0,E,1,08,0.9,50" + digit + ",M,,M,,"));
      ASSERT_TRUE(listener->receives("snapshot", i + 1));
    }
  }).join();

  const stored::Folder folder;
  const auto shapeField =
      stored::newShapeField(u"Shape", vornGeometryPoint, ask(*service, &ILocationService::get_SpatialReference));
  const auto fields = stored::newFields(
      {stored::newField(u"OBJECTID", vornFieldTypeOID), shapeField, stored::newField(u"Height", vornFieldTypeDouble)});
  const auto workspace = stored::newWorkspace(folder.file());
  const auto track = query<ITable>(stored::newFeatureClass(workspace, u"Track", fields));
  for (const auto& snapshot : listener->snapshots()) {
    const WKSPoint position = *valueOf(snapshot, &INMEASnapshot::GetPosition);
    // Z is the altitude less the 2 m of the antenna, so step i is stored with the height 498 + i.
    stored::insert(track, {{}, point(position.X, position.Y), *valueOf(snapshot, &INMEASnapshot::get_Z)});
  }

  std::vector<double> heights;
  // The box from 48.04 to 48.09 degrees covers minutes 2.4 to 5.4, so it holds steps 3, 4 and 5
  // with the heights 501 to 503.
  const auto cursor =
      stored::search(track, stored::lying(vornSpatialRelIntersects, envelope(11.4, 48.04, 11.6, 48.09)));
  while (const auto row = stored::next(cursor)) {
    heights.push_back(stored::valueOf(row, 2).dblVal);
    const auto reference = ask(*query<IGeometry>(stored::valueOf(row, 1).punkVal), &IGeometry::get_SpatialReference);
    EXPECT_EQ(ask(*reference, &ISpatialReference::get_FactoryCode), 4326u);
  }
  // The check must not depend on the order in which the search returns the rows.
  std::ranges::sort(heights);
  EXPECT_EQ(heights, (std::vector<double>{501, 502, 503}));

  unplug(7);
  EXPECT_TRUE(listener->receives("status 5"));
}

}  // namespace
}  // namespace vorn::gps
