// Compares finding a field by name with a bare hash map, and XML and JSON round trips of a table's fields with the
// bare XML and JSON libraries filling plain structs.
#include <libxml/parser.h>
#include <libxml/xmlwriter.h>
#include <nlohmann/json.hpp>

#include <charconv>
#include <cstdlib>
#include <unordered_map>
#include <vector>

#include <vorn/persistence.h>
#include <vorn/schema.h>

#include "core/schema/shared_fields.h"
#include "framework/text/text.h"
#include "pairs.h"

namespace vorn {
namespace {

constexpr int kCount = 200;

// The first number scatters the names, so that they aren't in sorted order, and the second keeps
// them unique. For example, 1 gives 7919 % 1000 = 919 and thus COLUMN_919_1, and 2 gives
// COLUMN_838_2.
std::string nameOf(int i) { return "COLUMN_" + std::to_string(i * 7919 % 1000) + "_" + std::to_string(i); }

// Fields at odd positions are strings of length 50, those at even positions doubles of length 8.
// makePlainFields repeats these values, so a change here belongs there too.
Ref<IFields> makeFields() {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (int i = 0; i < kCount; ++i) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    static_cast<void>(field->put_Name(BString(toUtf16(nameOf(i)))));
    static_cast<void>(field->put_AliasName(BString(toUtf16("Column number " + std::to_string(i)))));
    static_cast<void>(field->put_Type(i % 2 ? vornFieldTypeString : vornFieldTypeDouble));
    static_cast<void>(field->put_Length(i % 2 ? 50 : 8));
    static_cast<void>(fields->AddField(field.get()));
  }
  return fields;
}

// --- By name ---------------------------------------------------------------------------------------

// The names to look up. Their case differs from that of the fields, as it often does in practice.
const std::vector<BString>& askedNames() {
  static const auto names = [] {
    std::vector<BString> result;
    for (int i = 0; i < kCount; ++i) {
      // 31 and 200 have no common factor, so the steps 0, 31, 62 and so on reach each of the 200
      // names once, in another order than that of the fields.
      std::string name = nameOf(i * 31 % kCount);
      // Lowers every second character from the first on: COLUMN_919_1 becomes cOlUmN_919_1. Digits
      // and underscores stay as they are.
      for (size_t c = 0; c < name.size(); c += 2) name[c] = static_cast<char>(std::tolower(name[c]));
      result.emplace_back(toUtf16(name));
    }
    return result;
  }();
  return names;
}

void findOurs(benchmark::State& state) {
  const auto fields = withFixedList(makeFields());  // as those of a table are
  for (auto _ : state)
    for (const BString& name : askedNames()) {
      int32_t index = -1;
      static_cast<void>(fields->FindField(name, &index));
      benchmark::DoNotOptimize(index);
    }
}
void findBare(benchmark::State& state) {
  // The hash and the comparison ignore case, as the asked names need. They also accept a string
  // view, so a lookup builds no string.
  std::unordered_map<std::u16string, int32_t, FoldCaseHash, FoldCaseEqual> positions;
  for (int i = 0; i < kCount; ++i) positions.emplace(toUtf16(nameOf(i)), i);
  // The result of find is used unchecked. That holds because each asked name is one of the names
  // inserted above, apart from its case.
  for (auto _ : state)
    for (const BString& name : askedNames()) benchmark::DoNotOptimize(positions.find(name.view())->second);
}
const Pair field("field", findOurs, findBare);

// --- XML and JSON ------------------------------------------------------------------------------------

struct PlainField {
  // The order of the members matters: makePlainFields and jsonBare fill this struct by position.
  // makePlainFields stops after the length and leaves the rest at the defaults given here.
  std::string name, alias, type;
  int length = 0, precision = 0, scale = 0;
  bool isNullable = true;
};
// The type is kept as the text that goes into the document, so the bare side has no enumeration to
// translate.
std::vector<PlainField> makePlainFields() {
  std::vector<PlainField> fields;
  for (int i = 0; i < kCount; ++i)
    fields.push_back({nameOf(i), "Column number " + std::to_string(i),
                      i % 2 ? "vornFieldTypeString" : "vornFieldTypeDouble", i % 2 ? 50 : 8});
  return fields;
}

// An iteration writes the fields to a string and reads them back into a new object, so the time
// covers both directions.
void xmlOurs(benchmark::State& state) {
  const auto fields = makeFields();
  for (auto _ : state) {
    std::string xml;
    Ref<IUnknown> read;
    if (failed(saveXml(fields.get(), u"Fields", nullptr, xml)) || failed(loadXml(xml, nullptr, read))) std::abort();
    benchmark::DoNotOptimize(read);
  }
}

const xmlChar* xmlText(const char* text) { return reinterpret_cast<const xmlChar*>(text); }
// libxml2 keeps the text of an element in a child node, and an empty element has none, which gives
// an empty view. The view points into the document, so it has to be copied before xmlFreeDoc.
std::string_view contentOf(const xmlNode* node) {
  return node->children ? reinterpret_cast<const char*>(node->children->content) : "";
}
// If the text doesn't start with a number, from_chars leaves the variable alone and the result is
// 0.
int numberIn(const xmlNode* node) {
  int number = 0;
  const std::string_view text = contentOf(node);
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

void xmlBare(benchmark::State& state) {
  const auto fields = makePlainFields();
  for (auto _ : state) {
    xmlBuffer* buffer = xmlBufferCreate();
    xmlTextWriter* writer = xmlNewTextWriterMemory(buffer, 0);
    xmlTextWriterStartElement(writer, xmlText("Fields"));
    for (const PlainField& field : fields) {
      xmlTextWriterStartElement(writer, xmlText("Field"));
      xmlTextWriterWriteElement(writer, xmlText("Name"), xmlText(field.name.c_str()));
      xmlTextWriterWriteElement(writer, xmlText("Type"), xmlText(field.type.c_str()));
      xmlTextWriterWriteElement(writer, xmlText("IsNullable"), xmlText(field.isNullable ? "true" : "false"));
      xmlTextWriterWriteElement(writer, xmlText("Length"), xmlText(std::to_string(field.length).c_str()));
      xmlTextWriterWriteElement(writer, xmlText("Precision"), xmlText(std::to_string(field.precision).c_str()));
      xmlTextWriterWriteElement(writer, xmlText("Scale"), xmlText(std::to_string(field.scale).c_str()));
      xmlTextWriterWriteElement(writer, xmlText("AliasName"), xmlText(field.alias.c_str()));
      xmlTextWriterEndElement(writer);
    }
    // Closes the Fields element too, which is still open here.
    xmlTextWriterEndDocument(writer);
    // Freeing the writer flushes what it still holds into the buffer, so this has to come before
    // the buffer is read. The buffer itself stays with this function and is freed below.
    xmlFreeTextWriter(writer);

    std::vector<PlainField> read;
    xmlDoc* document = xmlReadMemory(reinterpret_cast<const char*>(xmlBufferContent(buffer)), xmlBufferLength(buffer),
                                     nullptr, nullptr, XML_PARSE_NONET);
    // The writer wasn't told to indent, so there are no text nodes between the elements, and each
    // child of the root can be taken as a field without looking at its name.
    for (xmlNode* element = xmlDocGetRootElement(document)->children; element; element = element->next) {
      PlainField& field = read.emplace_back();
      for (xmlNode* child = element->children; child; child = child->next) {
        const std::string_view name(reinterpret_cast<const char*>(child->name));
        if (name == "Name")
          field.name = contentOf(child);
        else if (name == "Type")
          field.type = contentOf(child);
        else if (name == "IsNullable")
          field.isNullable = contentOf(child) == "true";
        else if (name == "Length")
          field.length = numberIn(child);
        else if (name == "Precision")
          field.precision = numberIn(child);
        else if (name == "Scale")
          field.scale = numberIn(child);
        else if (name == "AliasName")
          field.alias = contentOf(child);
      }
    }
    // By now the names, types and aliases are copies in strings, so nothing in the list points
    // into the document.
    xmlFreeDoc(document);
    xmlBufferFree(buffer);
    if (read.size() != fields.size()) std::abort();
    benchmark::DoNotOptimize(read);
  }
}
const Pair fieldsXml("fields-xml", xmlOurs, xmlBare);

void jsonOurs(benchmark::State& state) {
  const auto fields = makeFields();
  for (auto _ : state) {
    std::u16string json;
    // loadJson fills an object that it is given, whereas loadXml hands one back. Each iteration
    // therefore makes an empty one to read into, and that is part of the time.
    const auto read = create<IUnknown>(CLSID_Fields);
    if (failed(saveJson(fields.get(), nullptr, json)) || failed(loadJson(json, nullptr, read.get()))) std::abort();
    benchmark::DoNotOptimize(read);
  }
}

void jsonBare(benchmark::State& state) {
  const auto fields = makePlainFields();
  for (auto _ : state) {
    // The ordered variant keeps the members in the order in which they are added, where the
    // default one would sort them by name.
    nlohmann::ordered_json document;
    auto& elements = document["fieldArray"];
    for (const PlainField& field : fields) {
      // The first call turns the null value of fieldArray into an array. The reference is only
      // good until the next element is added, which may move the others.
      auto& element = elements.emplace_back();
      element["name"] = field.name;
      element["type"] = field.type;
      element["isNullable"] = field.isNullable;
      element["length"] = field.length;
      element["precision"] = field.precision;
      element["scale"] = field.scale;
      element["aliasName"] = field.alias;
    }
    const std::string json = document.dump();

    std::vector<PlainField> read;
    const auto parsed = nlohmann::ordered_json::parse(json);
    // The values follow the order of PlainField, not that of the document. The lookups on a
    // constant document need each key to be present, which the loop above ensures.
    for (const auto& element : parsed["fieldArray"])
      read.push_back({element["name"], element["aliasName"], element["type"], element["length"], element["precision"],
                      element["scale"], element["isNullable"]});
    benchmark::DoNotOptimize(read);
  }
}
const Pair fieldsJson("fields-json", jsonOurs, jsonBare);

}  // namespace
}  // namespace vorn
