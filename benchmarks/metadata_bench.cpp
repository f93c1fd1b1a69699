// Compares a metadata document with libxml2 itself, on the description of a table with 250 fields.
#include <fmt/format.h>
#include <libxml/parser.h>
#include <libxml/xpath.h>

#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/metadata.h>

#include "framework/streams/stream_bytes.h"
#include "framework/text/utf8.h"
#include "pairs.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// Times two jobs on one generated document: reading and writing it whole, and looking up three
// values in it. The text holds 250 attr elements with six children each, so 1500 small elements
// that carry a Sync attribute. The load pair parses the text anew in every round, while the lookup
// pair parses it once before the loop and times the selections alone.
std::string sampleMetadata() {
  std::string xml =
      R"(<?xml version="1.0" encoding="UTF-8"?><metadata xml:lang="en"><idinfo><title>Trees</title></idinfo>)"
      R"(<eainfo><detailed Name="Trees">)";
  for (int field = 0; field < 250; ++field) {
    xml += "<attr>";
    for (const char* name : {"attrlabl", "attalias", "attrtype", "attwidth", "atprecis", "attscale"})
      xml += fmt::format(R"(<{0} Sync="TRUE">Field {1}</{0}>)", name, field);
    xml += "</attr>";
  }
  return xml + "</detailed></eainfo></metadata>";
}

// The caller owns the returned document and has to release it with xmlFreeDoc.
xmlDoc* parseBare(const std::string& xml) {
  return xmlReadMemory(xml.data(), static_cast<int>(xml.size()), nullptr, nullptr,
                       XML_PARSE_NOBLANKS | XML_PARSE_COMPACT);
}

void loadAndSave(benchmark::State& state) {
  const Ref<IStream> source = memoryStreamOf(sampleMetadata());
  for (auto _ : state) {
    const auto document = create<IPersistStream>(CLSID_XmlPropertySet);
    // Loading moves the position in the shared stream, so each round has to go back to the start
    // before it reads.
    check(source->Seek(0, SeekFrom::Start, nullptr));
    check(document->Load(source.get()));
    // A new empty stream for each round keeps the output from piling up.
    check(document->Save(memoryStreamOf({}).get(), true));
  }
}

void loadAndSaveBare(benchmark::State& state) {
  const std::string xml = sampleMetadata();
  for (auto _ : state) {
    xmlDoc* document = parseBare(xml);
    xmlChar* bytes = nullptr;
    int size = 0;
    // libxml2 allocates the buffer for the text, hence the xmlFree in every round.
    xmlDocDumpMemory(document, &bytes, &size);
    xmlFree(bytes);
    xmlFreeDoc(document);
  }
}

// Each pair is a path and the same selection in XPath.
constexpr std::pair<const char*, const char*> kMetadataPaths[] = {
    {"idinfo/title", "metadata/idinfo/title"},
    {"eainfo/detailed[0]/attr[125]/attrlabl", "metadata/eainfo/detailed[1]/attr[126]/attrlabl"},
    {"eainfo/detailed[@Name='Trees']/attr[0]/attrtype", "metadata/eainfo/detailed[@Name='Trees']/attr[1]/attrtype"},
};

void getProperties(benchmark::State& state) {
  const auto document = create<IPropertySet>(CLSID_XmlPropertySet);
  check(query<IPersistStream>(document)->Load(memoryStreamOf(sampleMetadata()).get()));
  // The paths are converted to UTF-16 here so that the loop does not time the conversion.
  std::vector<BString> paths;
  for (const auto& each : kMetadataPaths) paths.emplace_back(toUtf16(each.first));
  for (auto _ : state)
    for (const BString& path : paths)
      if (document->GetProperty(path, Variant().out()) != S_OK) state.SkipWithError("a path has no match");
}

void getPropertiesBare(benchmark::State& state) {
  xmlDoc* document = parseBare(sampleMetadata());
  xmlXPathContext* context = xmlXPathNewContext(document);
  for (auto _ : state) {
    for (const auto& each : kMetadataPaths) {
      // The XPath expressions are relative and begin with the root element's name, so they must
      // start from the document node, one level above it. XPath counts from 1: attr[126] is the
      // element made with field 125.
      context->node = reinterpret_cast<xmlNode*>(document);
      xmlXPathObject* result = xmlXPathEval(reinterpret_cast<const xmlChar*>(each.second), context);
      // The content comes back as an allocated copy, which is freed apart from the result object.
      xmlFree(xmlNodeGetContent(result->nodesetval->nodeTab[0]));
      xmlXPathFreeObject(result);
    }
  }
  xmlXPathFreeContext(context);
  xmlFreeDoc(document);
}

const Pair loadPair("metadata-load", loadAndSave, loadAndSaveBare);
const Pair getPair("metadata-get", getProperties, getPropertiesBare);

}  // namespace
}  // namespace vorn
