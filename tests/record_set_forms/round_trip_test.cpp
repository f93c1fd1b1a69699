// Rows survive the stream and both XML forms, and damaged input changes nothing.
#include <malloc.h>

#include <vorn/rasters.h>

#include "framework/files/file_stream.h"
#include "record_set_forms/forms.h"
#include "support/full_disk.h"
#include "support/stream_stubs.h"

#ifdef __SANITIZE_ADDRESS__
// AddressSanitizer puts its own allocator in place of the C library's, so heapInUse() has to ask
// the sanitizer's runtime; the function is declared by hand here.
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace vorn::stored {
namespace {

using testing::HasSubstr;
using Set = Ref<IRecordSet2>;

// Each form copies the rows of one record set into another.
const std::pair<const char*, HRESULT (*)(const Set&, const Set&)> kForms[] = {
    {"stream", [](const Set& from, const Set& to) { return loadStream(to, streamOf(from)); }},
    {"element", [](const Set& from, const Set& to) { return readElement(to, elementOf(from)); }},
    {"bytes", [](const Set& from, const Set& to) { return readElement(to, elementOf(from, byteFormFlags())); }},
    {"object read as element", [](const Set& from, const Set& to) { return readElement(to, savedXml(from.get())); }},
};

// The row counts 0, 5, 6 and 7 stand on both sides of the limit of 6: six rows stay in memory, and
// with seven they are in a table. Each form runs twice, from the source table into first and from
// first into second, so the second run reads rows that a record set holds itself.
TEST_F(RecordSetFormsTest, SeededRowsSurviveEveryFormOnBothSidesOfTheLimit) {
  constexpr int32_t kLimit = 6;
  const Seed seeds[] = {{}, {.hasShape = false}, {.hasObjectId = false}, {.hasJoinedNames = true}};
  // The seed is taken by value because the inner loop writes its row count.
  for (Seed seed : seeds)
    for (const int rows : {0, kLimit - 1, kLimit, kLimit + 1}) {
      seed.rows = rows;
      const auto table = seededTable(scratch, u"Source", seed);
      const Snapshot expected = snapshotOf(table);
      for (const auto& [name, copy] : kForms) {
        SCOPED_TRACE(testing::Message() << name << ", " << rows << " rows");
        const Set first = emptyRecordSet(kLimit), second = emptyRecordSet(kLimit);
        ASSERT_EQ(copy(recordSetOf(table), first), S_OK) << lastError();
        EXPECT_EQ(isInMemory(first), rows <= kLimit);
        ASSERT_EQ(copy(first, second), S_OK) << lastError();  // from own rows
        EXPECT_TRUE(sameRows(snapshotOf(second), expected));
        EXPECT_TRUE(sameRows(snapshotOf(first), expected)) << "writing changed the rows";
      }
      // The next round creates a table named Source again, so this one has to go. As first and
      // second are released at the end of each pass, the count of zero also shows that their
      // tables from the case of 7 rows went with them.
      check(query<IDataset>(table)->Delete());
      EXPECT_EQ(scratchTableCount(), 0);
    }
}

// These create the record set themselves, so its limit is the default one.
TEST_F(RecordSetFormsTest, DocumentsCreateARecordSetOfAnySize) {
  // The default limit is 2000: that many rows stay in memory, and 2001 do not.
  for (const int rows : {0, 2000, 2001}) {
    const auto table = rows ? numbers(rows) : seededTable(workspace, u"Empty", {.rows = 0});
    const auto serializer = create<IXMLSerializer>(CLSID_XMLSerializer);
    const XmlOutput out;
    check(serializer->WriteObject(out.writer.get(), nullptr, nullptr, nullptr, nullptr, recordSetOf(table).get()));
    Ref<IUnknown> streamed, whole;
    // The same text is read back in two ways, through a reader and as a whole string, and both
    // results must pass the same checks.
    ASSERT_EQ(serializer->ReadObject(readerOf(out.text()).get(), nullptr, nullptr, streamed.out()), S_OK);
    ASSERT_EQ(loadXml(out.text(), nullptr, whole), S_OK);
    for (const auto& copy : {query<IRecordSet2>(streamed), query<IRecordSet2>(whole)}) {
      EXPECT_TRUE(sameRows(snapshotOf(copy), snapshotOf(table)));
      EXPECT_EQ(isInMemory(copy), rows <= 2000);
    }
    check(query<IDataset>(table)->Delete());
  }
  const auto table = seededTable(workspace, u"Things");
  EXPECT_TRUE(sameRows(snapshotOf(query<IRecordSet2>(throughXml(recordSetOf(table).get()))), snapshotOf(table)));
}

TEST_F(RecordSetFormsTest, WritingLeavesTheSpatialReferenceOnRowsInMemory) {
  // The filter drops rows without a shape, because the loop below takes the shape of the first row
  // unchecked.
  const Set set = recordSetOf(seededTable(workspace, u"Things"), where(u"Shape IS NOT NULL"));
  // The set is detached once, and the same set then serves as the source of each form. A form that
  // took the spatial reference off the shapes while writing would spoil the set itself, hence the
  // check of both set and loaded.
  check(set->Detach());
  for (const auto& [name, copy] : kForms) {
    const Set loaded = emptyRecordSet();
    check(copy(set, loaded));
    for (const Set& each : {set, loaded}) {
      const auto shape = query<IGeometry>(snapshotOf(each).at(0).at(u"Shape").punkVal);
      EXPECT_TRUE(ask(*shape, &IGeometry::get_SpatialReference)) << name;
    }
  }
}

// The fields of a cursor keep the spatial reference of the table, also if the cursor projects its shapes.
TEST_F(RecordSetFormsTest, ShapesReturnToTheSpatialReferenceOfTheirField) {
  const auto table = seededTable(workspace, u"Things");
  const auto filter = where(u"Shape IS NOT NULL");
  // Has to be read before the next line changes the filter: these are the bounds in the table's
  // own reference.
  const WKSEnvelope expected = boundsOf(query<IGeometry>(snapshotOf(search(table, filter)).at(0).at(u"Shape").punkVal));
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kWgs84).get()));
  // Each call opens a cursor of its own, so one form cannot use up the rows of the next.
  const auto ofCursor = [&] {
    const auto set = create<IRecordSetInitImpl>(CLSID_RecordSet);
    const auto cursor = search(table, filter);
    check(set->SetSourceCursor(cursor.get(), ask(*cursor, &ICursor::get_Fields).get()));
    return query<IRecordSet2>(set);
  };
  // Projecting to WGS 84 and back does not restore a coordinate to its last digit, hence the
  // tolerance of 0.01.
  const auto expectOldPlace = [&](const char* form, const Set& copy) {
    const WKSEnvelope bounds = boundsOf(query<IGeometry>(snapshotOf(copy).at(0).at(u"Shape").punkVal));
    EXPECT_NEAR(bounds.XMin, expected.XMin, 0.01) << form;
    EXPECT_NEAR(bounds.YMax, expected.YMax, 0.01) << form;
  };
  for (const auto& [name, copy] : kForms) {
    const Set loaded = emptyRecordSet();
    ASSERT_EQ(copy(ofCursor(), loaded), S_OK) << lastError();
    expectOldPlace(name, loaded);
  }
  expectOldPlace("object", query<IRecordSet2>(throughXml(ofCursor().get())));
  const Set detached = ofCursor();
  check(detached->Detach());
  expectOldPlace("detached", detached);
}

TEST_F(RecordSetFormsTest, DamagedInputLeavesTheRowsAndNoTable) {
  const Set source = recordSetOf(numbers(4));
  const std::string stream = streamOf(source), xml = elementOf(source);
  // The target gets 2 rows at a limit of 2 and so keeps them in memory, while the 4 rows of source
  // exceed that limit. A table found in the scratch workspace at the end would therefore come from
  // a failed load.
  const Set target = emptyRecordSet(2);
  check(loadStream(target, streamOf(recordSetOf(seededTable(workspace, u"Things", {.rows = 2})))));
  const Snapshot before = snapshotOf(target);

  // The cuts near the end come after the new rows have moved to a table.
  for (size_t size = 0; size < stream.size(); ++size)
    EXPECT_EQ(loadStream(target, stream.substr(0, size)), STG_E_READFAULT);
  // Steps of 13 take a sample of the prefixes, whereas the stream above is cut at each byte.
  for (size_t size = 0; size < xml.size(); size += 13)
    EXPECT_EQ(readElement(target, xml.substr(0, size)), error::XmlNotParsed);
  // rfind() picks the last match, so a damaged value comes behind intact records. If the text to
  // replace does not occur, replace() throws std::out_of_range, and no undamaged document slips
  // through.
  const auto with = [&](std::string_view from, std::string_view to) {
    return std::string(xml).replace(xml.rfind(from), from.size(), to);
  };
  std::string moreFields;
  // The extra fields go in front of the closing tag, so the document stays well-formed and has to
  // be refused by the reader of the fields, with E_FAIL.
  for (int i = 0; i < 4096; ++i) moreFields += "<Field xsi:type='vorn:Field'><Name>F</Name></Field>";
  // The expected codes tell the stages apart: XmlNotParsed for text that the parser refuses, which
  // includes a DOCTYPE, and other codes for well-formed documents with missing parts, a wrong type
  // or a bad value.
  const std::pair<std::string, HRESULT> documents[] = {
      {with("</FieldArray>", moreFields + "</FieldArray>"), E_FAIL},
      {xml.substr(0, xml.size() - 1), error::XmlNotParsed},
      {"<!DOCTYPE RecordSet [<!ENTITY e 'x'>]>" + xml, error::XmlNotParsed},
      {"<RecordSet><Records/></RecordSet>", E_FAIL},
      {"<RecordSet/>", E_FAIL},
      {"<RecordSet><Fields/></RecordSet>", E_FAIL},
      {with("vorn:Record\"", "vorn:Field\""), E_NOINTERFACE},
      {with(">3<", ">three<"), DISP_E_TYPEMISMATCH},
      {with("<Value xsi:type=\"xs:int\">3</Value>", ""), E_INVALIDARG},
  };
  for (const auto& [document, result] : documents)
    EXPECT_EQ(readElement(target, document), result) << document.substr(0, 2000);

  // One comparison after all the failed loads is enough, as no successful load came in between
  // that could have restored the rows.
  EXPECT_TRUE(sameRows(snapshotOf(target), before));
  EXPECT_EQ(scratchTableCount(), 0);
}

TEST_F(RecordSetFormsTest, TheStreamHasAVersionTheFieldsAndACount) {
  const auto table = numbers(0);
  const auto fields = create<IStream>(CLSID_MemoryStream);
  check(SaveObject(ask(*recordSetOf(table), &IRecordSet::get_Fields).get(), fields.get(), true));
  // Saving leaves the position behind the last byte, so the stream is rewound before its bytes are
  // read.
  check(fields->Seek(0, SeekFrom::Start, nullptr));
  std::string bytes = streamOf(recordSetOf(table));
  // Without rows the stream is two bytes of version, low byte first, then the saved fields and
  // four zero bytes for the count. The strings are built with explicit lengths because they
  // contain zero bytes.
  EXPECT_EQ(bytes,
            std::string("\1\0", 2) + readBlock<std::string>(fields.get(), bytesLeft(fields.get())) + std::string(4, 0));
  // Turns version 1 into version 0, which still loads.
  bytes[0] = 0;
  EXPECT_EQ(loadStream(emptyRecordSet(), bytes), S_OK);
  // The input ends after the version, yet the result is E_FAIL and not the STG_E_READFAULT of a
  // cut stream, so the version is refused before the fields are read.
  EXPECT_EQ(loadStream(emptyRecordSet(), std::string("\2\0", 2)), E_FAIL);
}

TEST_F(RecordSetFormsTest, AFailedSaveCannotBeLoaded) {
  const Set set = recordSetOf(numbers(3));
  // The counter gives S_OK at 2 and at 1 and E_ABORT at 0, so the save breaks off at the third and
  // last record.
  onEachWrittenRecord(set, [left = 2]() mutable { return left-- ? S_OK : E_ABORT; });
  const auto stream = create<IStream>(CLSID_MemoryStream);
  EXPECT_EQ(query<IPersistStream>(set)->Save(stream.get(), true), E_ABORT);
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  // E_FAIL, unlike the STG_E_READFAULT of a cut stream, means that the load refuses what the
  // broken save left instead of running out of bytes.
  EXPECT_EQ(query<IPersistStream>(emptyRecordSet())->Load(stream.get()), E_FAIL);
}

// A stream that can only be appended to.
class Pipe final : public Implements<Pipe, StreamStubs> {
 public:
  static constexpr ClassInfo about{.name = u"Pipe"};
  std::string bytes;

  HRESULT Write(const void* data, uint32_t size, uint32_t* written) noexcept override {
    bytes.append(static_cast<const char*>(data), size);
    return answer(written, size);
  }
};

TEST_F(RecordSetFormsTest, AStreamThatCannotSeekGetsTheSameBytes) {
  const Set set = recordSetOf(seededTable(workspace, u"Things"));
  const auto pipe = make<Pipe, Pipe>();
  ASSERT_EQ(query<IPersistStream>(set)->Save(pipe.get(), true), S_OK);
  EXPECT_EQ(pipe->bytes, streamOf(set));
  // Pipe::Write() has no limit of its own, so the write fault expected below comes from storage
  // that the save uses on its way to the pipe.
  const FullDisk full(10);
  EXPECT_EQ(query<IPersistStream>(set)->Save(pipe.get(), true), STG_E_WRITEFAULT);
}

TEST_F(RecordSetFormsTest, RastersTravelAsFilesInsideTheRasterWorkspace) {
  // With a limit of 1, the second row takes the rows out of memory, here and in the two loaded
  // sets.
  const Set set = emptyRecordSet(1);
  check(query<IRecordSetInit>(set)->CreateTable(
      newFields({newField(u"ID", vornFieldTypeOID), newField(u"Image", vornFieldTypeRaster)}).get()));
  const auto cursor = ask(*query<IRecordSetInit>(set), &IRecordSetInit::Insert);
  for (const char* pixels : {"abc", "def"}) {
    const auto raster = create<IRasterValue>(CLSID_RasterValue);
    check(raster->SetBytes(pixels, 3));
    const auto buffer = ask(*query<IRecordSetInit>(set), &IRecordSetInit::CreateRowBuffer);
    setValue(buffer, 1, raster);
    check(cursor->InsertRow(buffer.get(), nullptr));
  }
  check(cursor->Flush());

  EXPECT_THAT(elementOf(set), HasSubstr("<File></File>"));
  EXPECT_EQ(writeElement(set, {}, {}, propertySetOf(kRasterWorkspaceProperty, 5)), E_INVALIDARG);
  const auto properties = propertySetOf(kRasterWorkspaceProperty, workspace);
  // This write puts two raster files into the folder, and the counts below include them.
  std::string xml = elementOf(set, {}, properties);
  const Set fromXml = emptyRecordSet(1), fromStream = emptyRecordSet(1);
  ASSERT_EQ(readElement(fromXml, xml, properties), S_OK) << lastError();
  ASSERT_EQ(loadStream(fromStream, streamOf(set)), S_OK) << lastError();
  EXPECT_TRUE(sameRows(snapshotOf(fromXml), snapshotOf(set)));
  EXPECT_TRUE(sameRows(snapshotOf(fromStream), snapshotOf(set)));

  // A write that fails after its first raster leaves only the two files of the earlier one.
  const auto rasterFiles = [&] {
    const std::filesystem::directory_iterator files(std::filesystem::path(folder.file()).parent_path());
    return std::count_if(begin(files), end(files), [](const auto& file) { return file.path().extension() == ".img"; });
  };
  onEachWrittenRecord(fromStream, [left = 1]() mutable { return left-- ? S_OK : E_ABORT; });
  EXPECT_EQ(writeElement(fromStream, {}, {}, properties), E_ABORT);
  EXPECT_EQ(rasterFiles(), 2);
  std::string document;
  ASSERT_EQ(saveXml(set.get(), u"Set", properties.get(), document), S_OK);
  // The complete save adds two files to the two that were there.
  EXPECT_EQ(rasterFiles(), 4);

  // The path leads to the same file, so only the check of the name can refuse it.
  const std::string folderName = std::filesystem::path(folder.file()).parent_path().filename();
  // Puts "../", the folder's name and a slash in front of the first raster's file name, which
  // leads out of the folder and back into it.
  xml.insert(xml.find("rd_"), "../" + folderName + "/");
  EXPECT_EQ(readElement(emptyRecordSet(), xml, properties), E_INVALIDARG);
}

int64_t heapInUse() {
#ifdef __SANITIZE_ADDRESS__
  return __sanitizer_get_current_allocated_bytes();
#else
  // Blocks that were mapped on their own are counted in hblkhd and not in uordblks, so the total
  // needs both.
  const auto heap = mallinfo2();
  return heap.uordblks + heap.hblkhd;
#endif
}

// Writes and then reads a record set through a file while a callback watches the heap. For 15,000
// rows the bound is 450,000 bytes; holding all records as XML text, at 170 bytes each, would take
// 2,550,000 and fail.
TEST_F(RecordSetFormsTest, TheElementFormNeedsConstantMemory) {
#ifdef NDEBUG
  constexpr int32_t kRows = 1'000'000;
#else
  constexpr int32_t kRows = 15'000;
#endif
  // A record takes 170 bytes as XML, and more as objects. SQLite's page cache takes 15, until it is full.
  constexpr int64_t kMostGrowth = kRows * 30;
  int64_t calls = 0, settled = 0, growth = 0;
  // Runs once for each record. The first 3000 calls let buffers and caches settle, call 3000 sets
  // the base, and each thousandth call after it compares the heap with that base. With 15,000 rows
  // this makes twelve samples, from call 4000 to call 15,000.
  const auto measure = [&] {
    if (++calls == 3000) settled = heapInUse();
    if (calls > 3000 && calls % 1000 == 0) growth = std::max(growth, heapInUse() - settled);
    return S_OK;
  };

  // The document goes to a file because it would count as growth if it were kept in memory.
  const auto file = temporaryFileStream();
  const Set source = recordSetOf(numbers(kRows)), copy = emptyRecordSet();
  onEachWrittenRecord(source, measure);
  const XmlOutput out;
  check(out.writer->SetStream(file.get()));
  ASSERT_EQ(writeElement(source, out), S_OK);
  // The exchanges reset calls and growth for the reading half. The base needs no reset, as call
  // 3000 sets it anew.
  EXPECT_EQ(std::exchange(calls, 0), kRows);
  EXPECT_LT(std::exchange(growth, 0), kMostGrowth);

  onEachInsertedRow(copy, measure);
  check(file->Seek(0, SeekFrom::Start, nullptr));
  const auto reader = create<IXMLReader>(CLSID_XMLReader);
  check(reader->SetStream(file.get()));
  ASSERT_EQ(query<IXMLObjectElement>(copy)->ReadXMLElement(reader.get(), nullptr, nullptr), S_OK);
  EXPECT_EQ(calls, kRows);
  EXPECT_LT(growth, kMostGrowth);
  // Counting with a filter checks the values in the table without a snapshot of all rows.
  EXPECT_EQ(count(ask(*copy, &IRecordSet2::get_Table), where(u"N = ID - 1")), kRows);
}

}  // namespace
}  // namespace vorn::stored
