// What the writers write, and how they work with the objects that a host supplies.
#include <vorn/undescribed_tables.h>

#include "core/tables/cursors.h"
#include "record_set_forms/forms.h"

namespace vorn::stored {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Supplies the ids 1, 2 and 3 without rows, and then returns `last`.
class ThreeIds final : public Implements<ThreeIds, IEnumIdsAndRows> {
 public:
  static constexpr ClassInfo about{.name = u"ThreeIds"};
  explicit ThreeIds(HRESULT last) : last_(last) {}
  // Counts before it compares, so the fourth call stores the id 4 and returns `last`. A caller
  // must go by the result, not by the id. S_FALSE stands for a normal end and E_ABORT for a
  // failure.
  HRESULT Next(int64_t* oid, IRow** row) noexcept override {
    *row = nullptr;
    *oid = ++count_;
    return count_ <= 3 ? S_OK : last_;
  }

 private:
  const HRESULT last_;
  int64_t count_ = 0;
};

// A host's cursor with one row, itself, whose value is a VT_UI4. Our own rows would convert it.
class UnsignedRow final : public Implements<UnsignedRow, ReadingCursor, IRow> {
 public:
  static constexpr ClassInfo about{.name = u"UnsignedRow"};
  explicit UnsignedRow(Ref<IFields> fields) : fields_(std::move(fields)) {}
  IFields* fields() const noexcept { return fields_.get(); }
  // exchange returns the old flag: the first call gives this object as the row, and each later one
  // gives null, which ends the cursor.
  Ref<IRow> nextRow() { return std::exchange(isRead_, true) ? nullptr : this; }

  // Ignores the index, as the test gives the row a single field.
  HRESULT get_Value(int32_t, VARIANT* value) noexcept override {
    value->vt = VT_UI4;
    value->ulVal = 7;
    return S_OK;
  }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  // The methods from here on are refused. The test still expects the element to be written with
  // S_OK, so writing must not depend on their answers.
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_HasOID(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_OID(int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Table(ITable**) noexcept override { return E_NOTIMPL; }
  HRESULT Store() noexcept override { return E_NOTIMPL; }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IFields> fields_;
  bool isRead_ = false;
};

// A list of connections that holds one listener, itself. It is also the cleanup target.
class Host final : public Implements<Host, IEnumConnections, IRecordProgress, ICleanupTarget> {
 public:
  static constexpr ClassInfo about{.name = u"Host"};
  int steps = 0, cleanups = 0;

  // Lists this object once and then returns S_FALSE. By the rules of COM the caller releases the
  // pointer in the connection, so a counted reference is detached into it. `fetched` may be null
  // when one connection is asked for.
  HRESULT Next(uint32_t, CONNECTDATA* connection, uint32_t* fetched) noexcept override {
    if (std::exchange(isListed_, true)) return S_FALSE;
    *connection = {Ref<IUnknown>(controlling()).detach(), 1};
    if (fetched) *fetched = 1;
    return S_OK;
  }
  // Makes the one connection available again to a caller that goes through the list a second time.
  HRESULT Reset() noexcept override { return store(isListed_, false); }
  HRESULT Skip(uint32_t) noexcept override { return E_NOTIMPL; }
  HRESULT Clone(IEnumConnections**) noexcept override { return E_NOTIMPL; }
  HRESULT Step() noexcept override { return store(steps, steps + 1); }
  // True only while the count of steps is exactly 2, so the first step passes and the second one
  // cancels.
  HRESULT get_IsCancelled(VARIANT_BOOL* cancelled) noexcept override { return answer(cancelled, steps == 2); }
  HRESULT CleanUp(BSTR) noexcept override { return store(cleanups, cleanups + 1); }

 private:
  bool isListed_ = false;
};

TEST_F(RecordSetFormsTest, TheElementUsesThePrefixesOfItsDocument) {
  const auto table = newTable(
      workspace, u"T", newFields({newField(u"Name", vornFieldTypeString), newField(u"N", vornFieldTypeInteger)}));
  insert(table, {u"A", Variant::null()});
  const auto namespaces = create<IXMLNamespaces>(CLSID_XMLNamespaces);
  // Binds the prefix "i" to the namespace that usually goes by "xsi". The writer has to find this
  // binding on the Body element and use it for its type and nil attributes.
  check(namespaces->AddNamespace(BString(u"i"), BString(c_xml_ns_xsi)));
  const XmlOutput out;
  check(out.start(u"Body", nullptr, nullptr, namespaces.get()));
  // Tells the writer the namespace of the document's types, which appears below as the one bound
  // to the prefix vorn.
  const auto properties = propertySetOf(c_xml_doc_ns_property, c_xml_ns_vorn_10);
  ASSERT_EQ(query<IXMLObjectElement>(recordSetOf(table))
                ->WriteXMLElement(out.writer.get(), properties.get(), nullptr, BString(u"Result"), BString(u"urn:a")),
            S_OK);
  check(out.writer->EndElement());

  // The namespaces that Body does not declare are declared on the element itself, including a new
  // prefix for urn:a. The one for "i" is not repeated.
  EXPECT_THAT(out.text(), HasSubstr(R"(<ns:Result xmlns:ns="urn:a" xmlns:xs="http://www.w3.org/2001/XMLSchema" )"
                                    R"(xmlns:vorn="http://www.vorn.example/schemas/10.0" i:type="vorn:RecordSet">)"
                                    R"(<Fields i:type="vorn:Fields">)"));
  // The null N is written as an empty element with i:nil and no type, while the string has its
  // type.
  EXPECT_THAT(out.text(), EndsWith(R"(<Records i:type="vorn:ArrayOfRecord"><Record i:type="vorn:Record">)"
                                   R"(<Values i:type="vorn:ArrayOfValue"><Value i:type="xs:string">A</Value>)"
                                   R"(<Value i:nil="true"/></Values></Record></Records></ns:Result></Body>)"));
  // The namespace's own address does not contain these letters, so this finds any use of the usual
  // prefix.
  EXPECT_THAT(out.text(), Not(HasSubstr("xsi")));
}

TEST_F(RecordSetFormsTest, ReadingAnEmptySetLeavesTheReaderOnItsElement) {
  const auto reader = readerOf("<a>" + elementOf(recordSetOf(numbers(0))) + "<after/></a>");
  // Moves the reader from the outer element to the record set inside it.
  check(reader->EnterElement());
  ASSERT_EQ(query<IXMLObjectElement>(emptyRecordSet())->ReadXMLElement(reader.get(), nullptr, nullptr), S_OK);
  // An empty list of records is easy to overrun. Had the reader been moved past the set's end,
  // this step would miss the element "after".
  EXPECT_EQ(reader->NextElement(), S_OK);
  EXPECT_EQ(ask(*reader, &IXMLReader::get_LocalName).str(), u"after");
}

TEST_F(RecordSetFormsTest, ADocumentMayLackItsRecordsOrItsFields) {
  std::string xml = savedXml(recordSetOf(numbers(2)).get());
  Ref<IUnknown> loaded;
  // Cuts from the records up to the end tag of the root, which is the last '<'. The search is case
  // sensitive, so "<Records" does not match the "<RecordSet" of the root.
  xml.erase(xml.find("<Records"), xml.rfind('<') - xml.find("<Records"));
  ASSERT_EQ(loadXml(xml, nullptr, loaded), S_OK);
  EXPECT_EQ(snapshotOf(query<IRecordSet2>(loaded)).size(), 0u);
  // The records must be gone before this cut, which also runs up to the root's end tag and would
  // otherwise take them along.
  xml.erase(xml.find("<Fields"), xml.rfind('<') - xml.find("<Fields"));
  ASSERT_EQ(loadXml(xml, nullptr, loaded), S_OK);
  // Without its fields the document still loads, and the set then has null as its fields.
  EXPECT_FALSE(ask(*query<IRecordSet>(loaded), &IRecordSet::get_Fields));
}

TEST_F(RecordSetFormsTest, OnlyShapesOfAStoredFeatureClassAreWrittenAsBytes) {
  const auto set = recordSetOf(seededTable(workspace, u"Things"));
  // Drops what precedes the records, because the field definitions may name a spatial reference of
  // their own.
  const auto recordsOf = [](const std::string& xml) { return xml.substr(xml.find("<Records")); };
  EXPECT_THAT(elementOf(set, byteFormFlags()), HasSubstr(R"(<Value xsi:type="vorn:PolygonB"><Bytes>)"));
  // Without the flag, and in a saved document, the shapes are written in full. The quotation mark
  // in the pattern keeps "PolygonB" from matching.
  for (const std::string& xml : {elementOf(set), savedXml(set.get())})
    EXPECT_THAT(recordsOf(xml), testing::AllOf(HasSubstr("vorn:Polygon\""), Not(HasSubstr("SpatialReference"))));
  check(set->Detach());
  // The rows are now in memory and no longer in a feature class, so the same flag has no effect. A
  // set that was detached into its own table still writes bytes.
  EXPECT_THAT(elementOf(set, byteFormFlags()), Not(HasSubstr("PolygonB")));
}

TEST_F(RecordSetFormsTest, EachShapeIsWrittenAsBytesOfItsOwnType) {
  check(workspace->ExecuteSQL(BString(u"CREATE TABLE Mixed (ID INTEGER PRIMARY KEY, Shape GEOMETRY)")));
  const auto table = openTable(workspace, u"Mixed");
  for (const auto& each : {point(1, 2), multipoint({{1, 2}, {3, 4}}), line({{0, 0}, {1, 1}})}) {
    // The type is altered before each insertion, so that the table takes a point, a multipoint and
    // a line in turn.
    check(query<IShapeTypeEdit>(table)->AlterShapeType(ask(*each, &IGeometry::get_GeometryType)));
    insert(table, {Variant(), each});
  }
  // The field now admits any geometry and no longer tells what a row holds, so the writer has to
  // take the type from each shape.
  check(query<IShapeTypeEdit>(table)->AlterShapeType(vornGeometryAny));
  const std::string xml = elementOf(recordSetOf(table), byteFormFlags());
  EXPECT_THAT(xml, testing::ContainsRegex(":PointB.*:MultipointB.*:PolylineB"));
  const auto copy = emptyRecordSet();
  ASSERT_EQ(readElement(copy, xml), S_OK) << lastError();
  EXPECT_TRUE(sameRows(snapshotOf(copy), snapshotOf(table)));
}

TEST_F(RecordSetFormsTest, AValueOfATypeThatNoFieldHasIsNotWrittenAsNil) {
  const auto fields = newFields({newField(u"N", vornFieldTypeInteger)});
  const auto set = emptyRecordSet(), copy = emptyRecordSet();
  // Passes the row as a cursor, because the object is both. The field says Integer while the value
  // is unsigned, and the element must follow the value.
  check(query<IRecordSetInitImpl>(set)->SetSourceCursor(make<UnsignedRow, ICursor>(fields).get(), fields.get()));
  const std::string xml = elementOf(set);
  EXPECT_THAT(xml, HasSubstr(R"(<Value xsi:type="xs:unsignedInt">7</Value>)"));
  ASSERT_EQ(readElement(copy, xml), S_OK) << lastError();
  // On reading, the unsigned 7 becomes the value of an Integer field.
  EXPECT_TRUE(sameRows(snapshotOf(copy), {{{u"N", 7}}}));
}

TEST_F(RecordSetFormsTest, AListenerCancelsTheWriteAndTheCleanupRuns) {
  const auto set = recordSetOf(numbers(5));
  const auto host = make<Host, Host>();
  // The set is given the list of connections and finds the listener in it. The same object is also
  // its cleanup target.
  check(query<IRecordSetInitImpl>(set)->AttachListener(host->controlling()));
  check(query<IRecordSetInitImpl>(set)->SetCleanupTarget(host.get(), nullptr));
  const XmlOutput out;
  EXPECT_EQ(writeElement(set, out), E_ABORT);
  // The output stops right behind a value, so the end tags of its record, of the list and of the
  // set are not written after a cancellation.
  EXPECT_THAT(out.text(), testing::AllOf(StartsWith("<RecordSet "), EndsWith(">1</Value>")));
  EXPECT_EQ(host->steps, 2);
  // The cleanup runs exactly once, although the write failed.
  EXPECT_EQ(host->cleanups, 1);
}

TEST_F(RecordSetFormsTest, IdsWithoutRowsFillEveryFieldAndAFailureIsNotTheEnd) {
  const auto fields = newFields({newField(u"A", vornFieldTypeBigInteger), newField(u"B", vornFieldTypeBigInteger)});
  // Makes a new set for each use, since the enumerator counts up and cannot start again.
  const auto idsThen = [&](HRESULT last) {
    const auto set = emptyRecordSet();
    check(query<IRecordSetInitImpl>(set)->SetSourceIdEnumerator(make<ThreeIds, IEnumIdsAndRows>(last).get(),
                                                                fields.get()));
    return set;
  };
  Snapshot expected;
  // There is no row to read from, so the id itself goes into both fields. The id 2, for example,
  // gives A = 2 and B = 2.
  for (const int64_t id : {1, 2, 3}) expected.push_back({{u"A", id}, {u"B", id}});
  const auto fromStream = emptyRecordSet(), fromXml = emptyRecordSet();
  check(loadStream(fromStream, streamOf(idsThen(S_FALSE))));
  check(readElement(fromXml, elementOf(idsThen(S_FALSE))));
  EXPECT_TRUE(sameRows(snapshotOf(fromStream), expected));
  EXPECT_TRUE(sameRows(snapshotOf(fromXml), expected));

  std::string xml;
  // The stream, the document and the element must each return the enumerator's E_ABORT. Taking any
  // result other than S_OK for the end would give a short but seemingly complete set.
  EXPECT_EQ(query<IPersistStream>(idsThen(E_ABORT))->Save(create<IStream>(CLSID_MemoryStream).get(), true), E_ABORT);
  EXPECT_EQ(saveXml(idsThen(E_ABORT).get(), u"Set", nullptr, xml), E_ABORT);
  EXPECT_EQ(writeElement(idsThen(E_ABORT), {}), E_ABORT);
}

TEST_F(RecordSetFormsTest, WritersApplyTheLimitAndTheOutputNames) {
  const auto set = recordSetOf(numbers(5));
  check(query<IRecordSetInit>(set)->put_MaxRecordCount(1));
  // Maps the field N to the output name Renamed. The map is set on the source only, so the copies
  // show the new name because it was written.
  check(query<IRecordsetImpl>(set)->putref_FieldNameMap(propertySetOf(u"N", u"Renamed").get()));
  const auto fromStream = emptyRecordSet(), fromElement = emptyRecordSet();
  check(loadStream(fromStream, streamOf(set)));
  check(readElement(fromElement, elementOf(set)));
  for (const auto& copy : {fromStream, fromElement, query<IRecordSet2>(throughXml(set.get()))})
    EXPECT_TRUE(sameRows(snapshotOf(copy), {{{u"ID", 1}, {u"Renamed", 0}}}));
}

}  // namespace
}  // namespace vorn::stored
