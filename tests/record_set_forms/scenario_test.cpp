// The rows of a query travel through every form of a record set, into another workspace and its spatial cache.
#include <set>

#include <vorn/geometry_editing.h>
#include <vorn/spatial_cache.h>

#include "framework/files/file_stream.h"
#include "record_set_forms/forms.h"
#include "serializers/documents.h"

namespace vorn::stored {
namespace {

// The parcels fill a grid of 100 columns and 50 rows. Their number is above the default limit of
// 2000 rows in memory, so expectAllRows() can demand at each step that they are not in memory.
constexpr int32_t kParcels = 5000;
constexpr double kEast = 500'000, kNorth = 5'000'000;

// Each outline is a square with a fifth corner one centimetre outside its top side. The ObjectIDs have gaps.
Ref<ITable> parcelsIn(const Ref<IWorkspace>& workspace) {
  const auto shapeField = newShapeField(u"Shape", vornGeometryPolygon, reference(kUtm32));
  const auto table =
      newTable(workspace, u"Parcels",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), shapeField,
                          newField(u"Owner", vornFieldTypeString, 40), newField(u"Deed", vornFieldTypeBlob),
                          newField(u"Secret", vornFieldTypeInteger), newField(u"GlobalID", vornFieldTypeGlobalID)}));
  const auto cursor = openInsert(table);
  // The fixed seed gives the same owners and deeds in each run.
  std::mt19937 random(1);
  for (int32_t i = 0; i < kParcels; ++i) {
    // Squares with sides of 10 stand 20 apart and do not touch. The last one, number 4999, lies in
    // column 99 and row 49, at 1980 east and 980 north of the first.
    const double x = kEast + i % 100 * 20, y = kNorth + i / 100 * 20;
    const auto outline = polygon({{x, y}, {x, y + 10}, {x + 5, y + 10.01}, {x + 10, y + 10}, {x + 10, y}});
    // The values follow the order of the fields, with the ObjectID left empty. Parcels 7, 57, 107
    // and so on have no shape, 100 in all.
    const auto buffer =
        newBuffer(table, {Variant(), i % 50 == 7 ? Variant::null() : Variant(outline),
                          seededValue(vornFieldTypeString, random), seededValue(vornFieldTypeBlob, random), i});
    // The ids run 3, 5, 7 and so on up to 10001.
    check(query<IRowBufferImpl>(buffer)->PutOID64(3 + 2 * i));
    check(query<ICursorImpl>(cursor)->InsertRowWithIDs(buffer.get()));
  }
  check(cursor->Flush());
  return table;
}

// Returns the rows in the output reference, with each outline generalized to its square.
Snapshot expectedRows(Snapshot rows, const Ref<ISpatialReference>& output) {
  for (auto& row : rows) {
    row.erase(u"Secret");
    if (row.at(u"Shape").isNull()) continue;
    // This is the shape that the row itself points to, so the changes below need not be written
    // back.
    const auto shape = query<IGeometry>(row.at(u"Shape").punkVal);
    check(shape->Project(output.get()));
    // Runs on the projected outline, so 1 is a length in the output reference. It equals the
    // offset given to DetachEx() in the test. The fifth corner is only a centimetre off the side
    // and falls away, which leaves four points.
    check(query<IVertexDensity>(shape)->Generalize(1));
    check(shape->SnapToSpatialReference());
    EXPECT_EQ(pointsOf(shape).size(), 4u);
  }
  return rows;
}

// The cache and the table may return their rows in different orders, so both sides are sorted
// before they are compared.
Snapshot sortedById(Snapshot rows) {
  std::ranges::sort(rows, {}, [](const auto& row) { return row.at(u"OBJECTID").lVal; });
  return rows;
}

std::set<std::filesystem::path> temporaryFiles() {
  std::set<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(std::filesystem::temp_directory_path()))
    if (!entry.is_directory()) files.insert(entry.path());
  return files;
}

TEST(RecordSetScenario, ParcelsTravelThroughEveryFormIntoAnotherWorkspaceAndItsCache) {
  const auto filesBefore = temporaryFiles();
  const Folder folder;
  const auto source = parcelsIn(newWorkspace(folder.file("source.db")));
  // Has to be read now, because the source table is deleted after the first step.
  Snapshot expected = snapshotOf(source);
  ASSERT_EQ(std::ssize(expected), kParcels);

  const auto selection = where(u"", u"Shape,Owner,Deed,GlobalID");
  check(selection->putref_OutputSpatialReference(BString(u"Shape"), reference(kWebMercator).get()));

  // Each step releases the record set of the step before.
  auto set = recordSetOf(source, selection);
  // Captures set and expected by reference, so each call checks the current step. The ASSERT
  // inside ends only the lambda, and the test goes on to the next step.
  const auto expectAllRows = [&](const char* step) {
    EXPECT_FALSE(isInMemory(set)) << step;
    const Snapshot rows = snapshotOf(set);
    ASSERT_TRUE(sameRows(rows, expected)) << step;
    EXPECT_FALSE(rows.front().contains(u"Secret")) << step;
  };
  {
    const auto options = create<IGeometryResultOptions>(CLSID_GeometryResultOptions);
    check(options->put_GeneralizeGeometries(VARIANT_TRUE));
    check(options->put_MaximumAllowableOffset(1));
    int32_t count = 0;
    ASSERT_EQ(query<IRecordsetImpl>(set)->DetachEx(options.get(), nullptr, &count), S_OK) << lastError();
    EXPECT_EQ(count, kParcels);
    // With the source gone, the set can pass the checks only with the rows that DetachEx() copied.
    ASSERT_EQ(query<IDataset>(source)->Delete(), S_OK) << lastError();
    Ref<ISpatialReference> output;  // the filter now has a copy with a resolution
    check(selection->get_OutputSpatialReference(BString(u"Shape"), output.out()));
    EXPECT_EQ(ask(*output, &ISpatialReference::get_FactoryCode), uint32_t{kWebMercator});
    // Takes the filter's reference and not a new one, since its resolution decides where
    // SnapToSpatialReference() puts the corners.
    expected = expectedRows(std::move(expected), output);
    expectAllRows("detach");
    EXPECT_NE(temporaryFiles(), filesBefore) << "the scratch workspace is there";
  }
  {
    const std::string path = folder.file("parcels.xml");
    const XmlOutput out;
    const auto file = openFileStream(path, FileStreamMode::Create);
    check(out.writer->SetStream(file.get()));
    ASSERT_EQ(writeElement(set, out, byteFormFlags()), S_OK) << lastError();
    check(file->Commit(0));
    // Shows that the shapes went out in the byte form; otherwise this step would pass without
    // having tested it.
    EXPECT_NE(readBlock<std::string>(openFileStream(path, FileStreamMode::Read).get(), 20'000).find("PolygonB"),
              std::string::npos);

    const auto reader = create<IXMLReader>(CLSID_XMLReader);
    check(reader->SetStream(openFileStream(path, FileStreamMode::Read).get()));
    // Drops the former set before reading, so the rows can come only from the file.
    set = emptyRecordSet();
    ASSERT_EQ(query<IXMLObjectElement>(set)->ReadXMLElement(reader.get(), nullptr, nullptr), S_OK) << lastError();
    expectAllRows("XML");
  }
  set = cloneOf(set);
  expectAllRows("clone");
  set = JsonInput(jsonOf(set)).set;
  ASSERT_TRUE(set) << lastError();
  expectAllRows("JSON");

  Ref<ITable> table;
  ASSERT_EQ(set->SaveAsTable(newWorkspace(folder.file("target.db")).get(), BString(u"Parcels"), table.out()), S_OK)
      << lastError();
  // Releases the last record set. The saved table has to stand alone from here, and the scratch
  // files seen after the first step must be gone at the final check.
  set = nullptr;
  ASSERT_TRUE(sameRows(snapshotOf(table), expected));

  const auto cache = create<ISpatialCache>(CLSID_SpatialCache);
  // The front row is parcel 0, which has a shape; the windows are measured from its lower left
  // corner.
  const WKSEnvelope first = boundsOf(query<IGeometry>(expected.front().at(u"Shape").punkVal));
  const auto window = [&](double from, double to) {
    return envelope(first.XMin + from, first.YMin + from, first.XMin + to, first.YMin + to);
  };
  check(cache->putref_FeatureClass(query<IFeatureClass>(table).get()));
  check(cache->put_Extent(query<IEnvelope>(window(-100, 4000)).get()));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK) << lastError();
  // Both windows lie inside the cached extent, which reaches from -100 to 4000. The second also
  // has a condition on an attribute.
  for (const auto& filter : {lying(vornSpatialRelIntersects, window(-50, 3900)),
                             lying(vornSpatialRelIntersects, window(300, 700), u"Owner IS NULL")}) {
    Ref<ICursor> cached;
    ASSERT_EQ(cache->Search(filter.get(), VARIANT_TRUE, cached.out()), S_OK) << lastError();
    const Snapshot stored = sortedById(snapshotOf(search(table, filter)));
    // Without this, two empty results would count as a match.
    EXPECT_GT(stored.size(), 10u);
    EXPECT_TRUE(sameRows(sortedById(snapshotOf(cached)), stored));
  }
  EXPECT_EQ(temporaryFiles(), filesBefore);
}

}  // namespace
}  // namespace vorn::stored
