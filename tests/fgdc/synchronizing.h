// A fixture that hands facts straight to the FGDC synchronizer, because the manager would hide its failures.
#pragma once

#include <vorn/metadata_sync.h>

#include "core/metadata/sync_writer.h"
#include "metadata_documents/documents.h"
#include "storage/roads.h"

namespace vorn::documents {

class Synchronizing : public testing::Test {
 protected:
  HRESULT tryUpdate(std::string_view fact, const Variant& value) const {
    return synchronizer->Update(document.get(), bstr(fact), &value);
  }
  void update(std::string_view fact, const Variant& value) const {
    EXPECT_EQ(tryUpdate(fact, value), S_OK) << fact << ": " << lastError();
  }
  void setMode(int32_t mode) const { check(query<IMetadataSynchronizerImpl>(synchronizer)->put_SyncMode(mode)); }
  void load(const std::string& content) { document = documentOf("<m>" + content + "</m>"); }

  XmlNode root() const { return SyncWriter(*document).root(); }
  // Returns a line "path=text" for each element without child elements at or below the matches. Paths are relative to
  // the match. Attributes other than Sync are listed as "path@name=value".
  Strings leaves(std::string_view path = ".") const {
    Strings lines;
    for (const XmlNode match : selectFrom(root(), path)) listLeaves(match, "", lines);
    return lines;
  }
  // Joins the text of the matches with commas.
  std::string text(std::string_view path) const {
    std::string joined;
    for (const XmlNode match : selectFrom(root(), path)) joined += ',' + match.text();
    return joined.erase(0, 1);
  }

  Folder folder;
  Ref<IWorkspace> workspace = stored::newWorkspace(folder.file());
  Ref<IMetadataSynchronizer> synchronizer = create<IMetadataSynchronizer>(CLSID_FGDCSynchronizer);
  Document document = documentOf("<m/>");

 private:
  static void listLeaves(XmlNode element, const std::string& path, Strings& lines) {
    const auto attributes = selectFrom(element, "@*[name() != 'Sync']"), children = selectFrom(element, "*");
    for (const XmlNode each : attributes) lines.push_back(path + '@' + std::string(each.name()) + '=' + each.text());
    if (children.empty() && attributes.empty() && !path.empty()) lines.push_back(path + '=' + element.text());
    for (const XmlNode child : children)
      listLeaves(child, (path.empty() ? "" : path + '/') + std::string(child.name()), lines);
  }
};

}  // namespace vorn::documents
