// When the helper synchronizes, and which facts it delivers.
#include <sys/utsname.h>

#include "metadata_sync/synchronizers.h"

namespace vorn::documents {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

// The tests call the synchronization helper directly and check the facts it delivers, in their
// order, as the recorder of the base class kept them. document_ is shared by the calls within a
// test, because some answers depend on what an earlier call left in it.
class SynchronizationHelperTest : public RecordedFactsTest {
 protected:
  // Besides returning the decision, the call prepares the helper and the document for the mode, so
  // later tests also use it for that effect.
  HRESULT canSynchronize(const Document& document, int32_t mode, int32_t minimumAge = 0) {
    // 5 is neither VARIANT_TRUE nor VARIANT_FALSE, so the comparison below fails if the helper
    // leaves the output unset, on errors too.
    VARIANT_BOOL can = 5;
    const HRESULT result = helper_->CanSynchronize(document.get(), mode, minimumAge, &can);
    EXPECT_EQ(can, flag(result == S_OK));
    return result;
  }

  const Ref<ISynchronizationHelper> helper_ = made<ISynchronizationHelper>(CLSID_FGDCSynchronizationHelper);
  const Document document_ = documentOf("<metadata/>");
};

TEST_F(SynchronizationHelperTest, DecidesByModeSwitchAndAge) {
  // The stamp is an hour old. A minimum age of 3600 seconds is therefore reached and one of 3700
  // is not, with 100 seconds to spare for a slow run.
  const std::time_t hourAgo = std::time(nullptr) - 3600;
  std::tm local{};
  // The two elements with their digits take 58 characters, so the buffer has ample room.
  char stamps[99];
  std::strftime(stamps, sizeof stamps, "<SyncDate>%Y%m%d</SyncDate><SyncTime>%H%M%S00</SyncTime>",
                localtime_r(&hourAgo, &local));
  // The switch stops a run only when it is written as FALSE in capitals, and vornSyncAlways and
  // vornSyncOverwrite ignore it. A stamp that lies in the future, has no time or cannot be read
  // must not block synchronization for good, so such documents count as due.
  const struct {
    std::string content;
    bool isNew;
    int32_t mode, minimumAge;
    HRESULT result;
  } cases[] = {
      {"", true, vornSyncIfNew, 0, S_OK},
      {"", false, vornSyncIfNew, 0, S_FALSE},
      {"", true, vornSyncIfNotNew, 0, S_FALSE},
      {"", false, vornSyncIfNotNew, 0, S_OK},
      {"<Sync>FALSE</Sync>", false, vornSyncWhenDue, 0, S_FALSE},
      {"<Sync>false</Sync>", false, vornSyncWhenDue, 0, S_OK},
      {"<Sync>FALSE</Sync>", false, vornSyncAlways, 0, S_OK},
      {"<Sync>FALSE</Sync>", false, vornSyncOverwrite, 0, S_OK},
      {stamps, true, 17, 3600, S_OK},
      {stamps, true, 17, 3700, S_FALSE},
      {"<SyncDate>29990101</SyncDate>", false, vornSyncWhenDue, 0, S_OK},
      {"<SyncDate>29990101</SyncDate><SyncTime>12000000</SyncTime>", false, vornSyncWhenDue, 0, S_OK},
      {"<SyncDate>2999</SyncDate><SyncTime>noon</SyncTime>", false, vornSyncWhenDue, 0, S_OK},
  };
  for (const auto& [content, isNew, mode, minimumAge, result] : cases) {
    const Document document = documentOf("<metadata><Vorn>" + content + "</Vorn></metadata>");
    // The helper takes a document as new when it is dirty, so the flag is set after parsing to
    // choose the state explicitly.
    check(query<IXmlPropertySetImpl>(document)->put_IsDirty(flag(isNew)));
    EXPECT_EQ(canSynchronize(document, mode, minimumAge), result) << content << " in mode " << mode;
  }
  EXPECT_EQ(canSynchronize(nullptr, vornSyncAlways), S_OK);
  // Overwriting has to set a flag on the document, so it needs one, whereas vornSyncAlways can be
  // answered without.
  EXPECT_EQ(canSynchronize(nullptr, vornSyncOverwrite), E_NOINTERFACE);
  EXPECT_EQ(helper_->SetSyncDate(nullptr), E_NOINTERFACE);
}

TEST_F(SynchronizationHelperTest, OverwritesUntilTheDocumentIsStamped) {
  for (const VARIANT_BOOL before : {VARIANT_FALSE, VARIANT_TRUE})
    for (const int32_t mode : {vornSyncAlways, vornSyncOverwrite, vornSyncOverwriteKeepTitle}) {
      check(document_->put_SyncFlag(before));
      canSynchronize(document_, mode);
      // Both overwriting modes switch the flag on, and vornSyncAlways leaves it alone. SetSyncDate
      // then has to bring back the earlier value, whichever it was, so that overwriting ends with
      // the run.
      EXPECT_EQ(ask(*document_, &IXmlPropertySet2::get_SyncFlag), mode == vornSyncAlways ? before : VARIANT_TRUE);
      ASSERT_EQ(helper_->SetSyncDate(query<IPropertySet>(document_).get()), S_OK);
      EXPECT_EQ(ask(*document_, &IXmlPropertySet2::get_SyncFlag), before);
    }
  const std::string date = takeFacts().back().substr(std::strlen("MetadataDate=")),
                    time = textOf(document_, "Vorn/SyncTime");
  // After six stamps there are still just two pairs of date and time, both showing the same
  // moment: stamping replaces the old values. None of them carries a Sync attribute.
  EXPECT_EQ(strings(document_, "Vorn/*[not(@Sync)]"), (Strings{date, time, date, time}));
  EXPECT_EQ(canSynchronize(document_, vornSyncWhenDue, 600), S_FALSE);
}

TEST_F(SynchronizationHelperTest, DescribesTheEnvironmentAndDeliversTheBoilerplateOnce) {
  // The expected text is built from the system that runs the test, so the patterns hold on
  // different hosts.
  utsname host{};
  uname(&host);
  const std::string system = host.sysname + std::string(" Version [0-9]+\\.[0-9]+ \\(Build [0-9]+\\) ");
  const std::string software = "Duzizidudod( [0-9]+)(\\.[0-9]+){3}";
  check(document_->InitExisting());
  EXPECT_EQ(helper_->GetEnvironment(document_.get()), S_OK);
  EXPECT_THAT(takeFacts(), ElementsAre(MatchesRegex("OperatingSystem=" + system), MatchesRegex("Software=" + software),
                                       MatchesRegex("Environment=" + system + "; " + software), "Language=deu",
                                       "CountryName=AUT", "MetadataStandard=FGDC-STD-001-1998", "Boilerplate"));
  setUserLocale("ja");
  // The second call returns S_FALSE and delivers six facts instead of seven, since the boilerplate
  // is left out. The bare language ja is enough to arrive at the country JPN.
  EXPECT_EQ(helper_->GetEnvironment(document_.get()), S_FALSE);
  EXPECT_THAT(takeFacts(), testing::AllOf(testing::SizeIs(6), testing::Contains("CountryName=JPN")));
  setUserLocale("es_419");  // a region, not a country
  // The language is delivered before the country is looked up, so it is the last fact when the
  // call fails.
  EXPECT_EQ(helper_->GetEnvironment(document_.get()), E_FAIL);
  EXPECT_EQ(takeFacts().back(), "Language=spa");
}

TEST_F(SynchronizationHelperTest, DeliversTheExtentInBothCoordinateSystems) {
  const auto workspace = stored::newWorkspace(folder_.file());
  // Creates a feature dataset with the given system and a point class inside it, which inherits
  // the system. A null shape leaves the class empty.
  const auto describe = [&](const char16_t* name, const Ref<ISpatialReference>& system, const Ref<IGeometry>& shape) {
    const auto container = stored::newFeatureDataset(workspace, (name + std::u16string(u"Set")).c_str(), system);
    const auto points = stored::newClassIn(container, name, vornGeometryPoint);
    if (shape) stored::insert(query<ITable>(points), {{}, shape});
    EXPECT_EQ(helper_->GetSpatialFacts(query<IGeoDataset>(points).get(), document_.get()), S_OK) << lastError();
  };
  // Reads the western bound from a recorded fact, so it has to run before takeFacts empties the
  // record.
  const auto west = [](size_t fact) {
    return boundsOf(query<IGeometry>(FactRecorder::facts.at(fact).value.punkVal)).XMin;
  };
  const Strings all{"GeometryType=Vector", "NativeExtent", "DDExtent", "SpatialReference"};

  // An easting of 500000 lies on the central meridian of UTM zone 32, which is 9 degrees east.
  describe(u"Projected", reference(kUtm32), point(500000, 5000000));
  EXPECT_NEAR(west(1), 500000, 1e-3);
  EXPECT_NEAR(west(2), 9, 1e-6);
  EXPECT_EQ(takeFacts(), all);
  describe(u"Geographic", reference(kWgs84), point(12, 48));
  EXPECT_NEAR(west(2), 12, 1e-6);
  EXPECT_EQ(takeFacts(), all);
  // An empty class has no extent in either system, but its coordinate system is still known.
  describe(u"Empty", reference(kUtm32), nullptr);
  EXPECT_THAT(takeFacts(), ElementsAre("GeometryType=Vector", "SpatialReference"));
  // Without a coordinate system the native extent remains, as nothing tells how to convert it to
  // degrees.
  describe(u"Unknown", nullptr, point(1, 2));
  EXPECT_THAT(takeFacts(), ElementsAre("GeometryType=Vector", "NativeExtent"));
}

TEST_F(SynchronizationHelperTest, NumbersTheObjectsAndPassesTheModeWithAnEntity) {
  const stored::Roads roads(stored::newWorkspace(folder_.file()));
  // The helper remembers this mode. Position 3, the relationship brief, still carries
  // vornSyncIfNew, and the entity at position 4 carries the mode set here.
  canSynchronize(document_, vornSyncAlways);
  check(helper_->GetFeatureClassFacts(roads.streets.get(), 0, document_.get()));
  check(helper_->GetRelationshipFacts(roads.relationshipClass.get(), 1, document_.get()));
  check(helper_->GetEntityBriefs(roads.streets.get(), 2, document_.get()));
  check(helper_->GetRelationshipBriefs(roads.relationshipClass.get(), 3, document_.get()));
  check(helper_->GetEntityFacts(roads.junctions.get(), 14, document_.get()));
  EXPECT_EQ(FactRecorder::facts.at(3).mode, vornSyncIfNew);
  EXPECT_EQ(FactRecorder::facts.at(4).mode, vornSyncAlways);
  EXPECT_TRUE(sameObject(FactRecorder::facts.at(4).value.punkVal, roads.junctions.get()));
  EXPECT_THAT(takeFacts(), ElementsAre("FeatureClass[0]", "Relationship[1]", "EntityBrief[2]", "RelationshipBrief[3]",
                                       "Entity[14]"));
}

TEST_F(SynchronizationHelperTest, TheLocationDependsOnTheTypeOfTheWorkspace) {
  stored::newWorkspace(folder_.file());
  // The same file is opened through three factories. A folder workspace has no connection location
  // and delivers no fact, yet the call still succeeds.
  for (const auto& [factory, facts] :
       {std::pair{CLSID_LocalWorkspaceFactory, Strings{"DatasetLocation=" + folder_.file()}},
        {CLSID_ServerWorkspaceFactory, {"DatasetLocation=Database=" + folder_.file()}},
        {CLSID_FolderWorkspaceFactory, {}}}) {
    const auto dataset = query<IDataset>(stored::openWorkspace(folder_.file(), factory));
    EXPECT_EQ(helper_->GetConnectionLocation(dataset.get(), document_.get()), S_OK);
    EXPECT_EQ(takeFacts(), facts);
  }
}

TEST_F(SynchronizationHelperTest, MeasuresAFileOrTheVisibleFilesOfAFolder) {
  std::filesystem::create_directories(folder_.file("data/sub"));
  // Each file has five bytes. The folder comes to 10, from a and b, because the hidden file and
  // the content of the subfolder do not count.
  for (const char* file : {"data/a", "data/b", "data/.hidden", "data/sub/c"}) putFile(folder_.file(file), "12345");
  // 3,000,000,000 bytes exceed the largest 32-bit signed number, 2,147,483,647, so the size must
  // travel in a wider type.
  std::filesystem::resize_file(putFile(folder_.file("large"), ""), 3'000'000'000);
  // A path that does not exist is no error: it is delivered as a location with size 0.
  for (const auto& [name, size] : {std::pair{"data", "10"}, {"data/a", "5"}, {"none", "0"}, {"large", "3000000000L"}}) {
    EXPECT_EQ(helper_->GetLocationAndSize(bstr(folder_.file(name)), nullptr, document_.get()), S_OK);
    EXPECT_THAT(takeFacts(), ElementsAre("DatasetLocation=" + folder_.file(name), std::string("DatasetSize=") + size));
  }
}

}  // namespace
}  // namespace vorn::documents
