// Names, listings, caches, extensions and locks together, as two hosts use them.
#include <gmock/gmock.h>

#include <fstream>

#include <vorn/application_locks.h>
#include <vorn/dataset_services.h>
#include <vorn/streams.h>
#include <vorn/workspace_extensions.h>

#include "core/workspace/schema_caching.h"
#include "datasets/listed.h"
#include "support/file_content.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;
using testing::EndsWith;
using testing::UnorderedElementsAre;

// Both processes ask for the lock through this function, so their requests have the same arguments
// and compete for one lock. Init has to come first, because it ties the lock to a workspace. A
// failed Init is only recorded; the result that callers see is that of StartApplock.
HRESULT lockExclusively(const Ref<IAutoAppLock>& lock, const Ref<IWorkspace>& workspace) {
  EXPECT_EQ(lock->Init(workspace.get()), S_OK);
  return lock->StartApplock(vornApplockType{1}, vornApplockExclusive, Guid{}, 7, VARIANT_FALSE);
}

// Loads the names from the stream file, opens each one, and sets metadata through the topology's name.
void openSavedNames(const std::string& file) {
  const auto stream = create<IFileByteStream>(CLSID_MemoryStream);
  ASSERT_EQ(stream->LoadFromFile(wide(file)), S_OK);
  std::vector<Ref<IDatasetName>> names;
  ASSERT_EQ(read(stream.get(), names), S_OK);
  std::vector<std::string> opened;
  for (const auto& name : names) {
    // A saved name is opened without a workspace at hand, so it must carry enough to find its
    // workspace by itself.
    const auto dataset = query<IDataset>(ask(*query<IName>(name), &IName::Open));
    EXPECT_EQ(ask(*dataset, &IDataset::get_Type), ask(*name, &IDatasetName::get_Type));
    opened.push_back(nameOf(dataset));
  }
  // The order in which datasets open is left free here, but the test still relies on the order of
  // the names: both processes take names.back() and must mean the same dataset by it.
  ASSERT_THAT(opened,
              UnorderedElementsAre("Roads", "Junctions", "Streets", "StreetJunctions", "RoadNetwork", "RoadTopology"));

  const auto metadata = create<IPropertySet>(CLSID_PropertySet);
  const Variant author(u"the other process");
  EXPECT_EQ(metadata->SetProperty(BString(u"Author"), &author), S_OK);
  EXPECT_EQ(query<IMetadata>(names.back())->SetMetadata(metadata.get()), S_OK) << lastError();
}

Ref<IWorkspace> openFromXml(const std::string& file) {
  Ref<IUnknown> name;
  check(loadXml(fileContent(file), nullptr, name));
  return query<IWorkspace>(ask(*query<IName>(name), &IName::Open));
}

// The parameter says whether the workspace has a catalog. Only without one does it offer schema caches.
class SharedWorkspaceTest : public testing::TestWithParam<bool> {};

TEST_P(SharedWorkspaceTest, TwoProcessesShareAWorkspaceThroughItsNames) {
  const Folder folder;
  const std::string namesFile = folder.file("names"), xmlFile = folder.file("workspace.xml");
  enum { kOpenNames, kLock };
  // The other process is set up before the workspace exists, so it shares no open workspace and
  // has just the two paths to start from. Its steps run when they are asked for, by which time the
  // files have been written.
  const OtherProcess other([&](int step) {
    return guard([&] {
      // Lock and workspace are temporaries that end with this statement, so a step that gets the
      // lock does not keep it for later.
      if (step == kLock) return lockExclusively(create<IAutoAppLock>(CLSID_AutoAppLock), openFromXml(xmlFile));
      openSavedNames(namesFile);
      return S_OK;
    });
  });

  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  const Variant hasCatalog(GetParam() ? u"true" : u"false");
  ASSERT_EQ(properties->SetProperty(BString(u"CATALOG"), &hasCatalog), S_OK);
  Ref<IName> workspaceName;
  ASSERT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                ->Create(wide(folder.file("")), BString(u"town.db"), properties.get(), 0, workspaceName.out()),
            S_OK);
  const auto workspace = query<IWorkspace>(ask(*workspaceName, &IName::Open));
  const Roads roads(workspace);
  const auto names = allNamesOf(workspace);
  const auto stream = create<IFileByteStream>(CLSID_MemoryStream);
  ASSERT_EQ(write(stream.get(), names), S_OK);
  ASSERT_EQ(stream->SaveToFile(wide(namesFile)), S_OK);
  // The temporary stream closes at the end of the statement, so the file is complete before the
  // other process reads it.
  std::ofstream(xmlFile) << savedXml(workspaceName.get());

  ASSERT_EQ(other.ask(kOpenNames), S_OK);
  Variant author;
  const auto metadata = ask(*query<IMetadata>(names.back()), &IMetadata::GetMetadata);
  ASSERT_EQ(metadata->GetProperty(BString(u"Author"), author.out()), S_OK);
  EXPECT_EQ(view(author.bstrVal), u"the other process");

  const std::string contents = outline(namesOf(workspace));
  // With a catalog this outline may differ from the constant; then it only serves for the
  // comparison with the listing below.
  EXPECT_TRUE(GetParam() || contents == kRoadsOutline) << contents;
  {
    const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace);
    MerivalUtil::AutoWorkspaceSchemaCache span;
    // Activation succeeds with a catalog, too. The difference shows in GetSchemaCache, which then
    // gives S_FALSE and no cache.
    ASSERT_EQ(span.Activate(u"test", caches.get()), S_OK);
    Ref<ISchemaCacheImpl> cache;
    EXPECT_EQ(caches->GetSchemaCache(vornSCTopologies, cache.out()), GetParam() ? S_FALSE : S_OK);
    // An active span must not change what is listed, whether or not there are caches behind it.
    EXPECT_EQ(outline(namesOf(workspace)), contents);
    EXPECT_EQ(outline(datasetsOf(workspace)), kRoadsOutline);
  }

  Ref<IWorkspaceExtension> extension;
  ASSERT_EQ(
      query<IWorkspaceExtensionManager>(workspace)->GetExtensionForType(vornDTTopology, VARIANT_TRUE, extension.out()),
      S_OK);
  Ref<IEnumBSTR> tables;
  ASSERT_EQ(extension->GetPrivateDatasetNames(vornDTFeatureClass, tables.out()), S_OK);
  std::vector<std::string> opened;
  for (const BString& table : itemsOf(tables)) opened.push_back(nameOf(query<IDataset>(openTable(workspace, table))));
  // The order of the four tables is fixed, while the start of their names is left open.
  EXPECT_THAT(opened, ElementsAre(EndsWith("_DirtyAreas"), EndsWith("_PolyErrors"), EndsWith("_LineErrors"),
                                  EndsWith("_PointErrors")));

  auto lock = create<IAutoAppLock>(CLSID_AutoAppLock);
  ASSERT_EQ(lockExclusively(lock, workspace), S_OK);
  EXPECT_EQ(other.ask(kLock), error::LockRefused);
  // Dropping the reference releases the lock. The same step of the other process then succeeds,
  // which shows that the lock was the reason for the refusal and not the XML file or the
  // workspace.
  lock = nullptr;
  EXPECT_EQ(other.ask(kLock), S_OK);
}

INSTANTIATE_TEST_SUITE_P(, SharedWorkspaceTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithCatalog" : "WithoutCatalog"; });

}  // namespace
}  // namespace vorn
