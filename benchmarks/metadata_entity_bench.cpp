// Compares describing a table of 250 fields in a new metadata document with building the same nodes in libxml2.
#include <libxml/tree.h>

#include <vector>

#include <vorn/class_ids.h>
#include <vorn/metadata.h>

#include "framework/text/utf8.h"
#include "pairs.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times how long it takes to describe a table of 250 double fields as metadata nodes. One side
// hands the table to a synchronizer that updates a fresh document; the other adds the nodes one by
// one with libxml2 and never touches the table. Opening the table and making the field names
// happen before the loops, so neither is timed.
constexpr int kDescribedFields = 250;

std::string describedName(int index) { return "Column_" + std::to_string(index); }

// Creates the table only if it cannot be opened, so a later call reuses the one from an earlier
// call.
Ref<ITable> openDescribedTable() {
  const auto workspace = query<IWorkspaceOpen>(openWorkspace());
  const BString name(u"Described");
  Ref<ITable> table;
  if (succeeded(workspace->OpenTable(name, table.out()))) return table;
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (int i = 0; i < kDescribedFields; ++i)
    must(fields->AddField(newField(toUtf16(describedName(i)).c_str(), vornFieldTypeDouble).get()));
  must(workspace->CreateTable(name, fields.get(), nullptr, nullptr, nullptr, table.out()));
  return table;
}

void describeEntity(benchmark::State& state) {
  const Variant table(openDescribedTable());
  const auto synchronizer = create<IMetadataSynchronizer>(CLSID_FGDCSynchronizer);
  const auto document = create<IXmlPropertySet2>(CLSID_XmlPropertySet);
  const BString root(u"metadata"), fact(u"Entity[0]");
  for (auto _ : state) {
    // Every round starts a new document, so the nodes of earlier rounds do not add up. The check
    // after the loop expects one attr element for each field, 250 in all.
    must(document->CreateDocument(root));
    must(synchronizer->Update(document.get(), fact, &table));
  }
  int32_t count = 0;
  must(document->CountX(BString(u"eainfo/detailed/attr"), &count));
  mustBe(count, kDescribedFields);
}

void buildEntityNodes(benchmark::State& state) {
  std::vector<std::string> names;
  for (int i = 0; i < kDescribedFields; ++i) names.push_back(describedName(i));
  const auto add = [](xmlNode* parent, const char* name) {
    return xmlNewChild(parent, nullptr, BAD_CAST name, nullptr);
  };
  // xmlNewTextChild escapes special characters in the text, which xmlNewChild would not do for an
  // ampersand.
  const auto write = [](xmlNode* parent, const char* name, const std::string& text) {
    xmlNewProp(xmlNewTextChild(parent, nullptr, BAD_CAST name, BAD_CAST text.c_str()), BAD_CAST "Sync",
               BAD_CAST "TRUE");
  };
  for (auto _ : state) {
    xmlDoc* document = xmlNewDoc(BAD_CAST "1.0");
    xmlNode* root = xmlNewDocNode(document, nullptr, BAD_CAST "metadata", nullptr);
    // Attaching the root makes the document own the tree, so the one xmlFreeDoc at the end of the
    // round releases every node.
    xmlDocSetRootElement(document, root);
    xmlNode* details = add(add(root, "eainfo"), "detailed");
    xmlNewProp(details, BAD_CAST "Name", BAD_CAST "Described");
    xmlNode* type = add(details, "enttyp");
    write(type, "enttypl", "Described");
    write(type, "enttypt", "Table");
    write(type, "enttypc", "0");
    // Each field adds an attr and six children. With the seven elements around them, that makes
    // 250 * 7 + 7 = 1757 elements. Only the name varies, because all fields have the same type.
    for (const std::string& name : names) {
      xmlNode* attribute = add(details, "attr");
      write(attribute, "attrlabl", name);
      write(attribute, "attalias", name);
      write(attribute, "attrtype", "Double");
      write(attribute, "attwidth", "8");
      write(attribute, "atprecis", "0");
      write(attribute, "attscale", "0");
    }
    xmlFreeDoc(document);
  }
}

const Pair entityPair("metadata-entity", describeEntity, buildEntityNodes);

}  // namespace
}  // namespace vorn::bench
