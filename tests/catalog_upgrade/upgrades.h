// Helpers for the tests of the catalog upgrader.
#pragma once

#include <functional>
#include <regex>

#include <vorn/catalog_upgrader.h>
#include <vorn/dataset_services.h>
#include <vorn/metadata.h>
#include <vorn/progress.h>
#include <vorn/replicas.h>

#include "catalog_files/files.h"
#include "platform/component.h"
#include "replica_records/replicas.h"
#include "support/environment.h"
#include "support/file_content.h"

namespace vorn::stored {

// Cancels at a certain call.
class Canceller final : public Implements<Canceller, ITrackCancel> {
 public:
  static constexpr ClassInfo about{.name = u"Canceller"};
  // Continue answers true for the first `allowed` calls and false from then on: with 2, the third
  // call cancels, and with 0 the very first does.
  explicit Canceller(int32_t allowed) : left_(allowed) {}
  HRESULT get_Progressor(IUnknown** progressor) noexcept override { return answer(progressor, Ref<IUnknown>()); }
  // The count is compared before it is lowered, so the value 1 still lets one call through. It
  // goes on falling below zero, which keeps later calls cancelled too.
  HRESULT Continue(VARIANT_BOOL* goOn) noexcept override { return answer(goOn, left_-- > 0); }

 private:
  // Calls that may still go on; zero or less means cancelled.
  int32_t left_;
};

// Collects the messages, and calls a function for each.
class Messages final : public Implements<Messages, IGPMessages> {
 public:
  static constexpr ClassInfo about{.name = u"Messages"};
  // Without a function the messages are just collected, since add skips an empty one.
  explicit Messages(std::function<void()> onMessage = {}) : onMessage_(std::move(onMessage)) {}
  HRESULT AddMessage(BSTR text) noexcept override { return add("", text); }
  HRESULT AddWarning(BSTR text) noexcept override { return add("warning: ", text); }
  // The error code is dropped; a test sees the text behind its prefix.
  HRESULT AddError(HRESULT, BSTR text) noexcept override { return add("error: ", text); }
  const std::vector<std::string>& texts() const { return texts_; }

 private:
  HRESULT add(const char* kind, BSTR text) noexcept {
    // The text is stored before the function runs, so the function can already find the message
    // that triggered it in texts().
    texts_.push_back(kind + toUtf8(view(text)));
    // add is noexcept, so an exception thrown by the function would end the test program instead
    // of reaching the caller.
    if (onMessage_) onMessage_();
    return S_OK;
  }
  std::function<void()> onMessage_;
  std::vector<std::string> texts_;
};

// The returned upgrader already has its workspace. A failed assignment is reported as a test
// failure but does not stop the test.
inline Ref<ICatalogUpgraderImpl> newUpgrader(const Ref<IWorkspace>& workspace) {
  const auto upgrader = create<ICatalogUpgraderImpl>(CLSID_CatalogUpgrader);
  EXPECT_EQ(upgrader->putref_Workspace(workspace.get()), S_OK);
  return upgrader;
}

// Sets the title by reading the metadata document, changing it and handing it back with
// SetMetadata, so the rest of the document goes back with it. titleOf reads the same path.
inline void describe(IUnknown* dataset, const char16_t* title) {
  const auto owner = query<IMetadata>(dataset);
  const auto document = query<IXmlPropertySet>(ask(*owner, &IMetadata::GetMetadata));
  const Variant text(title);
  // AddOrReplace makes this work whether or not the document already has a title.
  EXPECT_EQ(document->SetPropertyX(BString(u"idinfo/title"), &text, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE),
            S_OK);
  EXPECT_EQ(owner->SetMetadata(query<IPropertySet>(document).get()), S_OK) << lastError();
}
inline std::string titleOf(IUnknown* dataset) {
  BString text;
  const auto document = query<IXmlPropertySet>(ask(*query<IMetadata>(dataset), &IMetadata::GetMetadata));
  EXPECT_TRUE(succeeded(document->SimpleGetProperty(BString(u"idinfo/title"), text.out()))) << lastError();
  return toUtf8(text.view());
}

// Fills a workspace with datasets of every kind, domains, subtypes, metadata and a replica.
inline void fill(const Ref<IWorkspace>& workspace) {
  const Roads roads(workspace);
  const auto domains = query<IWorkspaceDomains>(workspace);
  // The domains must exist before the subtypes are set up, because they are looked up by name
  // further down.
  for (const auto& domain : {newRange(u"Heights", 1, 9), newCodes(u"Kinds", {u"x", u"y"})})
    addDomain(workspace, domain);
  const auto trees =
      newTable(workspace, u"Trees",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger),
                          newField(u"Kind", vornFieldTypeString, 9), newField(u"Parent", vornFieldTypeInteger)}));
  const auto subtypes = query<IClassSubtypes>(trees);
  Ref<IDomain> heights, kinds;
  // The domains are fetched from the workspace again, so the subtypes get the ones it holds and
  // not the objects built above.
  check(domains->get_DomainByName(BString(u"Heights"), heights.out()));
  check(domains->get_DomainByName(BString(u"Kinds"), kinds.out()));
  // Parent is an integer field, so the codes 0 and 1 of the subtypes below are possible values of
  // it.
  check(subtypes->put_SubtypeFieldName(BString(u"Parent")));
  check(subtypes->AddSubtype(0, BString(u"Young")));
  check(subtypes->AddSubtype(1, BString(u"Old")));
  // Heights is assigned in both subtypes, Kinds just in subtype 1, so there is a shared domain as
  // well as one that a single subtype uses.
  check(subtypes->putref_Domain(0, BString(u"Height"), heights.get()));
  check(subtypes->putref_Domain(1, BString(u"Height"), heights.get()));
  check(subtypes->putref_Domain(1, BString(u"Kind"), kinds.get()));
  // Both relationship classes join Trees to itself. Descent uses a field of the table as its
  // foreign key, while Neighbours is attributed and names two foreign keys, FromID and ToID, that
  // are not fields of Trees.
  newRelation(trees, trees, {.name = u"Descent", .originPrimaryKey = u"ID", .originForeignKey = u"Height"});
  newRelation(trees, trees,
              {.name = u"Neighbours",
               .isAttributed = true,
               .originPrimaryKey = u"ID",
               .destinationPrimaryKey = u"ID",
               .originForeignKey = u"FromID",
               .destinationForeignKey = u"ToID"});
  // Titles go to a table, to the dataset of the roads and to the workspace itself, so metadata
  // exists at three levels.
  describe(trees.get(), u"Old trees");
  describe(roads.dataset.get(), u"All roads");
  describe(workspace.get(), u"The town");
  const auto record = newRecord();
  addDataset(*record, u"Trees", vornDTTable);
  EXPECT_EQ(query<IWorkspaceReplicas>(workspace)->AddReplicaRecord(record.get()), S_OK) << lastError();
}

// What only one of two sorted lists contains.
inline std::vector<std::string> differences(const std::vector<std::string>& a, const std::vector<std::string>& b) {
  std::vector<std::string> found;
  // Both lists must be sorted in ascending order, or the result is meaningless. {a, b} and {b, c}
  // give {a, c}; a text that occurs twice in one list and once in the other is reported once.
  // Equal lists give an empty result.
  std::ranges::set_symmetric_difference(a, b, std::back_inserter(found));
  return found;
}

// The SQL of the system tables and everything that belongs to them, without ids.
inline std::vector<std::string> systemSchemaIn(const std::string& path) {
  // The filter uses tbl_name, which for an index or trigger is the table it belongs to, so these
  // come along with their table. GLOB takes the underscore literally, whereas LIKE would treat it
  // as a wildcard.
  auto rows =
      rowsIn(path,
             "SELECT type, name, sql FROM sqlite_schema WHERE (tbl_name GLOB 'GDB_*' OR tbl_name GLOB 'vorn_*') "
             "AND NOT name GLOB 'vorn_shapes*'");
  // Digits are replaced where they directly follow vorn_shapes_, a bar or a quotation mark:
  // vorn_shapes_12 becomes vorn_shapes_N. Two files that gave different ids to the same things
  // then compare as equal.
  for (std::string& row : rows) row = std::regex_replace(row, std::regex("(vorn_shapes_|\\||\")[0-9]+"), "$1N");
  // Sorting comes after the replacement, which can change the order, and differences() needs
  // sorted lists.
  std::ranges::sort(rows);
  return rows;
}

// Everything in the file, except the sequences, which a rollback does not reset.
inline std::vector<std::string> contentOf(const std::string& path) {
  // Builds one script: the schema first, then a SELECT for each table found. The name of the table
  // is put in front of its rows, so equal rows of two tables stay distinguishable.
  std::string sql = "SELECT type, name, sql FROM sqlite_schema;";
  for (const std::string& table :
       rowsIn(path, "SELECT name FROM sqlite_schema WHERE type = 'table' AND NOT name GLOB 'sqlite_*'"))
    sql += "SELECT '" + table + "', * FROM \"" + table + "\";";
  return rowsIn(path, sql);
}

// Keeps the log in a directory of its own.
class UpgradeTest : public testing::Test {
 protected:
  // The path is relative to XDG_DATA_HOME, which data_ points at the test's folder.
  std::string log() const { return fileContent(folder_.file("vorn/GDBUpgrade.log")); }
  Ref<IWorkspace> older(const Guid& factory = CLSID_LocalWorkspaceFactory) {
    return newWorkspaceOf(Kind::Older, folder_.file(), factory);
  }

  // Must stay declared before data_, whose initializer uses it. Members are destroyed in reverse
  // order, so the folder also outlives the variable.
  const Folder folder_;
  const EnvironmentVariable data_{"XDG_DATA_HOME", folder_.file("")};
};

}  // namespace vorn::stored
