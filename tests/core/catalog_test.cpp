// Catalog queries on workspaces and class descriptions.
#include "core/workspace/catalog.h"

#include "platform/answer.h"
#include "storage/workspaces.h"

namespace vorn {
namespace {

template <class... Members>
Ref<IArray> arrayOf(const Members&... members) {
  const auto array = create<IArray>(CLSID_Array);
  (check(array->Add(members.get())), ...);
  return array;
}

Ref<ISubtypeFieldInfo> field(const char16_t* name, const char16_t* domain) {
  const auto info = create<ISubtypeFieldInfo>(CLSID_SubtypeFieldInfo);
  check(info->put_FieldName(BString(name)));
  check(info->put_DomainName(BString(domain)));
  return info;
}

template <class... Fields>
Ref<ISubtypeFieldInfos> subtype(const Fields&... fields) {
  const auto infos = create<ISubtypeFieldInfos>(CLSID_SubtypeDescription);
  if (sizeof...(fields)) check(infos->putref_FieldInfos(arrayOf(fields...).get()));
  return infos;
}

TEST(CatalogTest, ADomainIsUsedIfAnySubtypeAssignsItToAField) {
  const auto streets = create<IDataElementSubtypes>(CLSID_TableDataElement);
  check(streets->putref_Subtypes(
      arrayOf(subtype(), subtype(field(u"Lanes", u"LaneCounts"), field(u"Name", u"")), subtype()).get()));
  for (const auto& [domain, expected] : {std::pair{u"LANECOUNTS", true}, {u"Lanes", false}, {u"", false}}) {
    bool uses = !expected;
    EXPECT_EQ(GdbCatalogUtil::DataElementUsesDomain(*streets, domain, uses), S_OK);
    EXPECT_EQ(uses, expected);
  }
}

TEST(CatalogTest, AWorkspaceWithoutACatalogHasNoDomainIds) {
  const stored::Folder folder;
  const auto workspace = stored::newWorkspace(folder.file());
  Guid id;
  EXPECT_FALSE(GdbCatalogUtil::IsCatalogSchema(workspace.get()));
  EXPECT_EQ(GdbCatalogUtil::GetDomainID(workspace.get(), BString(u"LaneCounts"), id), error::NeedsNewerRelease);
}

}  // namespace
}  // namespace vorn
