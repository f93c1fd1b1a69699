// Writes the rows of a feature class as the XML element of a record set, with the shapes as bytes.
#include <libxml/xmlwriter.h>
#include <openssl/evp.h>

#include <charconv>

#include <vorn/geometry_exchange.h>
#include <vorn/record_sets.h>
#include <vorn/streams.h>
#include <vorn/tables.h>
#include <vorn/xml_streams.h>

#include "framework/text/utf8.h"
#include "pairs.h"
#include "shapes.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times writing 20,000 rows with polygons as XML, through a record set and through libxml2's text
// writer fed by an SQL query. exportedTable creates the rows once, and both sides read them again
// in every round. Each side reuses one output, so memory does not grow with the number of rounds.
constexpr int32_t kRows = 20000;

const Ref<ITable>& exportedTable() {
  static const Ref<ITable> table = [] {
    auto made = newTable(u"Exported", {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString),
                                       newField(u"Count", vornFieldTypeInteger),
                                       newField(u"Height", vornFieldTypeDouble), newShapeField(vornGeometryPolygon)});
    insertRows(*made, kRows, [](int32_t i) {
      // Row 25 gets the name "Oak & elm 25", the count 25, the height 9.25 and a shape at x = 25,
      // y = 1. The ampersand makes both sides escape the text.
      return std::array<Variant, 4>{toUtf16("Oak & elm " + std::to_string(i)), i, i * 0.37,
                                    geometryOf(star(i % 1000, i / 20, 3, 10))};
    });
    return made;
  }();
  return table;
}

void ours(benchmark::State& state) {
  const auto set = create<IRecordSetInit>(CLSID_RecordSet);
  must(set->SetSourceTable(exportedTable().get(), nullptr));
  const auto stream = create<IStream>(CLSID_MemoryStream);
  const auto writer = create<IXMLWriter>(CLSID_XMLWriter);
  const auto flags = create<IXMLFlags>(CLSID_XMLFlags);
  must(flags->SetFlag(BString(c_bstr_xml_serialize_XMLBinary), VARIANT_TRUE));
  for (auto _ : state) {
    // Going back to the start makes each round write over the previous output instead of after it.
    must(stream->Seek(0, SeekFrom::Start, nullptr));
    must(writer->SetStream(stream.get()));
    must(query<IXMLObjectElement>(set)->WriteXMLElement(writer.get(), nullptr, flags.get(), nullptr, nullptr));
  }
}

// Writes the same records, without the fields.
void bare(benchmark::State& state) {
  // Called so that the table exists before the query is prepared.
  exportedTable();
  const Database database(openDatabase(), sqlite3_close);
  const Statement rows = prepared(database, "SELECT OBJECTID, Name, Count, Height, Shape FROM Exported");
  std::string output;
  std::vector<unsigned char> base64;
  // libxml2 expects the callback to return how many bytes it took; a negative number would signal
  // an error.
  const auto append = [](void* target, const char* bytes, int size) {
    static_cast<std::string*>(target)->append(bytes, size);
    return size;
  };
  for (auto _ : state) {
    output.clear();
    xmlTextWriter* writer = xmlNewTextWriter(xmlOutputBufferCreateIO(append, nullptr, &output, nullptr));
    // The writer functions return a byte count or a negative number on failure, so only the sign
    // is tested.
    const auto written = [](int result) { mustBe(result < 0); };
    const auto start = [&](const char* name, const char* type) {
      written(xmlTextWriterStartElement(writer, BAD_CAST name));
      written(xmlTextWriterWriteAttribute(writer, BAD_CAST "xsi:type", BAD_CAST type));
    };
    const auto end = [&] { written(xmlTextWriterEndElement(writer)); };
    // std::to_chars adds no terminating zero, so the length is passed along. Digits need no
    // escaping and can be written raw.
    const auto writeNumber = [&](const char* type, auto number) {
      char digits[32];
      const char* last = std::to_chars(digits, std::end(digits), number).ptr;
      start("Value", type);
      written(xmlTextWriterWriteRawLen(writer, BAD_CAST digits, static_cast<int>(last - digits)));
      end();
    };
    start("RecordSet", "vorn:RecordSet");
    start("Records", "vorn:ArrayOfRecord");
    while (stepped(rows.get())) {
      start("Record", "vorn:Record");
      start("Values", "vorn:ArrayOfValue");
      writeNumber("xs:int", sqlite3_column_int(rows.get(), 0));
      start("Value", "xs:string");
      written(xmlTextWriterWriteString(writer, sqlite3_column_text(rows.get(), 1)));
      end();
      writeNumber("xs:int", sqlite3_column_int(rows.get(), 2));
      writeNumber("xs:double", sqlite3_column_double(rows.get(), 3));
      // xmlTextWriterWriteBase64 writes one character at a time, which would make this side needlessly slow.
      const auto* shape = static_cast<const unsigned char*>(sqlite3_column_blob(rows.get(), 4));
      const int size = sqlite3_column_bytes(rows.get(), 4);
      // Base64 turns every 3 bytes, or a rest of them, into 4 characters, and EVP_EncodeBlock adds
      // a zero byte. A blob of 200 bytes needs 268 + 1 bytes and gets 400. The function returns
      // the length without the zero.
      base64.resize(2 * size);
      start("Value", "vorn:PolygonB");
      written(xmlTextWriterStartElement(writer, BAD_CAST "Bytes"));
      written(xmlTextWriterWriteRawLen(writer, base64.data(), EVP_EncodeBlock(base64.data(), shape, size)));
      // The four calls close Bytes, Value, Values and Record, from the inside out.
      end();
      end();
      end();
      end();
    }
    // Rewinds the query for the next round; sqlite3_reset also reports an error of the last step.
    mustBe(sqlite3_reset(rows.get()));
    // Closes the elements that are still open, Records and RecordSet.
    written(xmlTextWriterEndDocument(writer));
    // Frees the output buffer along with the writer, so each round creates both anew.
    xmlFreeTextWriter(writer);
  }
}

const Pair pair("record-set-xml", ours, bare);

}  // namespace
}  // namespace vorn::bench
