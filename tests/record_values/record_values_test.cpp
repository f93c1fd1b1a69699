// Records, value arrays, rasters and geometry result options.
#include <fstream>
#include <regex>

#include <vorn/class_ids.h>
#include <vorn/geometry_exchange.h>
#include <vorn/rasters.h>
#include <vorn/records.h>
#include <vorn/streams.h>

#include "framework/cloning/cloning.h"
#include "storage/workspaces.h"
#include "support/stream_bytes.h"

namespace vorn {
namespace {

namespace fs = std::filesystem;

Ref<IRecord> recordOf(std::initializer_list<Variant> values) {
  const auto record = create<IRecord>(CLSID_Record);
  for (const Variant& value : values) EXPECT_EQ(record->AddValue(&value), S_OK);
  return record;
}

Variant valueAt(const Ref<IUnknown>& record, int32_t index) {
  Variant value;
  // Copies come from calls that may yield no object, and a null one ends the test with an
  // exception instead of a crash.
  if (!record) throw Failure(E_POINTER);
  check(query<IRecord>(record)->get_Value(index, value.out()));
  return value;
}

std::string ownBytes(const Ref<IUnknown>& object) {
  const auto stream = streamOf("");
  // Calls Save on the object itself, so the bytes are exactly what the object writes. The flag
  // passed as true also asks it to clear its dirty state.
  EXPECT_EQ(query<IPersistStream>(object)->Save(stream.get(), true), S_OK);
  return bytesOf(stream);
}

Ref<IPoint> referencedPoint() {
  const auto point = create<IPoint>(CLSID_Point);
  EXPECT_EQ(point->PutCoords(3, 4), S_OK);
  EXPECT_EQ(point->putref_SpatialReference(create<ISpatialReference>(CLSID_SpatialReference).get()), S_OK);
  return point;
}

TEST(RecordTest, ValuesKeepTheirTypesInStreamsAndXml) {
  // Picks values whose type or content is easily lost: a number beyond 32 bits, float beside
  // double, markup characters, null beside empty text, and a stream with a zero byte inside, which
  // needs its explicit length of 3.
  const std::initializer_list<Variant> values = {int16_t{-2},
                                                 7,
                                                 int64_t{1} << 40,
                                                 0.1f,
                                                 0.1,
                                                 u"<a>",
                                                 Variant::null(),
                                                 u"",
                                                 Variant::ofDate(36526.5),
                                                 streamOf(""),
                                                 streamOf({"a\0b", 3}),
                                                 referencedPoint()};
  const auto record = recordOf(values);
  for (const auto& copy : {throughStream(record.get()), throughXml(record.get())}) {
    int32_t index = 0;
    // The index is advanced inside the comparison, so a failure message shows the position after
    // the failing value. After the loop it equals the number of values and serves as the expected
    // count.
    for (const Variant& value : values) EXPECT_TRUE(equalValues(valueAt(copy, index++), value)) << index;
    EXPECT_EQ(ask(*query<IRecord>(copy), &IRecord::get_Count), index);
  }
}

TEST(RecordTest, SavingOmitsTheSpatialReferenceButLeavesTheGeometryUnchanged) {
  const auto point = referencedPoint();
  // The point comes back without its spatial reference, yet the test above finds the same kind of
  // point equal after the round trip. So equalValues does not notice this loss, and it needs a
  // check of its own.
  const auto copy = query<IGeometry>(valueAt(throughStream(recordOf({point}).get()), 0).punkVal);
  EXPECT_FALSE(ask(*copy, &IGeometry::get_SpatialReference));
  EXPECT_TRUE(ask(*point, &IGeometry::get_SpatialReference));
}

TEST(RecordTest, LoadingReplacesTheValuesAndClearsTheDirtyFlag) {
  // The length is given because the text would otherwise end at its first zero byte.
  const std::string empty("\1\0\0\0\0\0", 6);
  EXPECT_EQ(ownBytes(recordOf({})), empty);
  const auto record = recordOf({1});
  const auto persistent = query<IPersistStream>(record);
  // This stream differs from the accepted one only in its first byte. The refused load must leave
  // the record dirty, as the next line checks.
  EXPECT_EQ(persistent->Load(streamOf({"\2\0\0\0\0\0", 6}).get()), E_FAIL);
  EXPECT_EQ(persistent->IsDirty(), S_OK);
  EXPECT_EQ(persistent->Load(streamOf(empty).get()), S_OK);
  EXPECT_EQ(persistent->IsDirty(), S_FALSE);
  EXPECT_EQ(ask(*record, &IRecord::get_Count), 0);
}

TEST(ValueArrayTest, ChecksIndexesAndStreamsOnlyWhileEmpty) {
  const auto array = create<IVariantArray>(CLSID_ValueArray);
  // Cloning is tried before the first insertion, since an array with elements refuses to be saved,
  // as the end of the test shows.
  EXPECT_TRUE(cloneOf(array));
  const Variant a(u"a"), b(u"b");
  // In an empty array 1 is already past the end, and -2 is refused at any size. The next line
  // accepts -1, and accepts 2 because two elements are there by then.
  for (const int32_t index : {-2, 1}) EXPECT_EQ(array->Insert(index, &a), E_INVALIDARG);
  for (const int32_t index : {0, -1, 2}) EXPECT_EQ(array->Insert(index, &a), S_OK);
  // Three elements make 2 the last index that can be replaced, whereas Insert would also take 3.
  EXPECT_EQ(array->put_Element(3, &b), E_INVALIDARG);
  EXPECT_EQ(array->put_Element(1, &b), S_OK);
  // Moves b from index 1 to index 0, where it is read back.
  EXPECT_EQ(array->Remove(0), S_OK);
  Variant first;
  EXPECT_EQ(array->get_Element(0, first.out()), S_OK);
  EXPECT_TRUE(equalValues(first, b));
  EXPECT_EQ(query<IPersistStream>(array)->Save(streamOf("").get(), false), E_NOTIMPL);
  std::u16string json;
  EXPECT_EQ(saveJson(array.get(), nullptr, json), E_NOTIMPL);
}

class RasterXmlTest : public testing::Test {
 protected:
  RasterXmlTest() {
    // The directory has to exist before the workspace is created in it. Raster files are later
    // looked for in this same directory.
    fs::create_directory(rasters);
    const Variant workspace(stored::newWorkspace(rasters / "test.db"));
    check(properties->SetProperty(BString(kRasterWorkspaceProperty), &workspace));
    // The length of 7 counts the zero byte in the middle, so code that stopped there would store
    // only 3 bytes.
    check(raster->SetBytes("pix\0els", 7));
    check(raster->putref_StorageDef(create<IRasterStorageDef>(CLSID_RasterStorageDef).get()));
  }
  // Wraps the raster in a record, so that the XML is written and read through the record's own
  // handling of values. The property set tells it which workspace to use, and null means none.
  HRESULT save(IPropertySet* with) { return saveXml(recordOf({raster}).get(), u"Record", with, xml); }

  stored::Folder folder;
  // Must stay below the folder, because members are initialized in the order of their declaration.
  const fs::path rasters = folder.file("rasters");
  const Ref<IPropertySet> properties = create<IPropertySet>(CLSID_PropertySet);
  const Ref<IRasterValue> raster = create<IRasterValue>(CLSID_RasterValue);
  // Serves both to find the generated file name in the XML and to replace it with another one.
  const std::regex fileName{"rd_\\w+\\.img"};
  std::string xml;
  Ref<IUnknown> loaded;
};

TEST_F(RasterXmlTest, TravelsAsAFileBesideTheWorkspace) {
  ASSERT_EQ(save(properties.get()), S_OK);
  std::smatch file;
  ASSERT_TRUE(std::regex_search(xml, file, fileName)) << xml;
  EXPECT_EQ(fs::file_size(rasters / file.str()), 7u);

  // The XML holds only a file name, so without the workspace property it cannot be loaded.
  EXPECT_EQ(loadXml(xml, nullptr, loaded), E_FAIL);
  ASSERT_EQ(loadXml(xml, properties.get(), loaded), S_OK);
  // Removing the file before the comparison proves that loading has already read the bytes and
  // that the copy does not depend on the file.
  fs::remove(rasters / file.str());
  const auto copy = query<IRasterValue>(valueAt(loaded, 0).punkVal);
  EXPECT_TRUE(equal(copy.get(), raster.get()));
  EXPECT_TRUE(ask(*copy, &IRasterValue::get_StorageDef));
}

TEST_F(RasterXmlTest, NeedsARasterWorkspace) {
  EXPECT_EQ(save(nullptr), E_FAIL);
  // A property of the wrong type gives another error than a missing one: E_INVALIDARG instead of
  // E_FAIL.
  const Variant text(u"rasters");
  check(properties->SetProperty(BString(kRasterWorkspaceProperty), &text));
  EXPECT_EQ(save(properties.get()), E_INVALIDARG);
}

TEST_F(RasterXmlTest, ADocumentCannotNameAFileOutsideTheFolder) {
  ASSERT_EQ(save(properties.get()), S_OK);
  const std::string outside = folder.file("x.img");
  // The file really exists, so the refusals below are not merely due to a missing target.
  std::ofstream(outside) << "secret";
  fs::create_symlink(outside, rasters / "link.img");
  fs::create_directory(rasters / "folder.img");
  // Names with a path or without the .img ending are invalid arguments, even test.db, which does
  // lie in the folder. A link or a directory with a well-formed name counts as a file that is not
  // found, and an empty name is a plain failure.
  const std::pair<std::string, HRESULT> cases[] = {
      {"../x", E_INVALIDARG},
      {"../x.img", E_INVALIDARG},
      {"..\\x.img", E_INVALIDARG},
      {outside, E_INVALIDARG},
      {"..", E_INVALIDARG},
      {"test.db", E_INVALIDARG},
      {"link.img", STG_E_FILENOTFOUND},
      {"folder.img", STG_E_FILENOTFOUND},
      {"", E_FAIL},
  };
  for (const auto& [name, result] : cases)
    EXPECT_EQ(loadXml(std::regex_replace(xml, fileName, name), properties.get(), loaded), result) << name;
}

TEST(GeometryResultOptionsTest, LoadingStartsFromTheDefaults) {
  const auto options = create<IGeometryResultOptions>(CLSID_GeometryResultOptions);
  // The first part has an explicit length of 12 because it contains zero bytes. With the 18 zeros
  // that follow, the whole is 30 bytes long.
  const std::string defaults = std::string("\1\0\0\0\0\0\0\0\0\0\xF0\xBF", 12) + std::string(18, 0);
  EXPECT_EQ(ownBytes(options), defaults);

  check(options->put_MaximumAllowableOffset(5));
  // Changing an option does not make the object dirty, so callers cannot rely on the flag to learn
  // that a save is needed.
  EXPECT_EQ(query<IPersistStream>(options)->IsDirty(), S_FALSE);
  // A stream refused for its first bytes leaves the options alone, so the offset stays 5.
  EXPECT_EQ(query<IPersistStream>(options)->Load(streamOf({"\2\0", 2}).get()), E_FAIL);
  EXPECT_EQ(ask(*options, &IGeometryResultOptions::get_MaximumAllowableOffset), 5);
  // Here the beginning is accepted but the stream ends after 12 of 30 bytes. The load fails, and
  // the options are nevertheless back at their defaults, no longer at 5.
  EXPECT_EQ(query<IPersistStream>(options)->Load(streamOf(defaults.substr(0, 12)).get()), STG_E_READFAULT);
  EXPECT_EQ(ownBytes(options), defaults);
}

TEST(GeometryResultOptionsTest, TheExtraSettingDistinguishesUnsetFromMinusOne) {
  const auto options = create<IGeometryResultOptionsImpl>(CLSID_GeometryResultOptions);
  EXPECT_EQ(options->put_ExtraSetting(-2), E_INVALIDARG);
  // An unset option reads as -1, which is also a value that can be set, so only the separate flag
  // tells the two apart.
  EXPECT_EQ(ask(*options, &IGeometryResultOptionsImpl::get_ExtraSetting), -1);
  EXPECT_FALSE(ask(*options, &IGeometryResultOptionsImpl::get_HasExtraSetting));
  EXPECT_EQ(options->put_ExtraSetting(-1), S_OK);
  EXPECT_TRUE(ask(*options, &IGeometryResultOptionsImpl::get_HasExtraSetting));
}

}  // namespace
}  // namespace vorn
