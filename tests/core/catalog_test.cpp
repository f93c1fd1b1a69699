// Catalog queries on workspaces and class descriptions.
#include "core/catalog/catalog.h"

#include "core/catalog/catalog_path.h"
#include "core/metadata/document_type.h"
#include "platform/answer.h"
#include "storage/workspaces.h"

namespace vorn {
namespace {

// Adds the members in the order of the arguments; with none the array stays empty.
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

// Without arguments the field infos are not set at all, which is different from setting an empty
// array. It gives the tests a subtype that says nothing about its fields.
template <class... Fields>
Ref<ISubtypeFieldInfos> subtype(const Fields&... fields) {
  const auto infos = create<ISubtypeFieldInfos>(CLSID_SubtypeDescription);
  if (sizeof...(fields)) check(infos->putref_FieldInfos(arrayOf(fields...).get()));
  return infos;
}

// The domain sits on one field of the second subtype, between two subtypes without field infos, so
// the search must neither stop at the first nor stumble over the empty ones.
TEST(CatalogTest, ADomainIsUsedIfAnySubtypeAssignsItToAField) {
  const auto streets = create<IDataElementSubtypes>(CLSID_TableDataElement);
  check(streets->putref_Subtypes(
      arrayOf(subtype(), subtype(field(u"Lanes", u"LaneCounts"), field(u"Name", u"")), subtype()).get()));
  // LANECOUNTS matches LaneCounts, so case is ignored. Lanes is the name of a field, not of a
  // domain. The empty name does not count as used, although the field Name has an empty domain.
  for (const auto& [domain, expected] : {std::pair{u"LANECOUNTS", true}, {u"Lanes", false}, {u"", false}}) {
    // Starts with the wrong answer, so a call that leaves the variable untouched fails the test.
    bool uses = !expected;
    EXPECT_EQ(GdbCatalogUtil::DataElementUsesDomain(*streets, domain, uses), S_OK);
    EXPECT_EQ(uses, expected);
  }
}

// The older workspace is recognized as having no catalog, and asking for a domain id gives a
// specific error instead of a null id.
TEST(CatalogTest, AWorkspaceWithoutACatalogHasNoDomainIds) {
  const stored::Folder folder;
  const auto workspace = stored::newOlderWorkspace(folder.file());
  Guid id;
  EXPECT_FALSE(GdbCatalogUtil::IsCatalogSchema(workspace.get()));
  EXPECT_EQ(GdbCatalogUtil::GetDomainID(workspace.get(), BString(u"LaneCounts"), id), error::NeedsNewerRelease);
}

TEST(CatalogTest, ItemTypesAndDatasetTypesAreEachOthersInverse) {
  for (const int32_t code : {2, 4, 5, 7, 8, 10, 11, 12, 14, 16, 17, 19, 20, 21, 22, 25, 33, 43}) {
    const auto type = static_cast<vornDatasetType>(code);
    EXPECT_EQ(GdbCatalogUtil::DatasetTypeFromCatalogType(GdbCatalogUtil::CatalogTypeGUID(type)), type) << code;
  }
  // Outside the list the two functions are not inverse: vornDTAny gives the null GUID, but the
  // null GUID gives no type at all.
  EXPECT_EQ(GdbCatalogUtil::CatalogTypeGUID(vornDTAny), Guid{});
  EXPECT_EQ(GdbCatalogUtil::DatasetTypeFromCatalogType(Guid{}), std::nullopt);
}

TEST(CatalogTest, APathEndsAtTheRootFolder) {
  constexpr struct {
    std::u16string_view path, file, parent;
  } kCases[] = {{u"\\Roads\\Streets", u"Streets", u"\\Roads"},
                {u"\\Roads", u"Roads", u"\\"},
                {u"\\Roads\\", u"Roads", u"\\"},
                {u"/Roads/Streets", u"Streets", u"/Roads"},
                {u"\\Plans 2024/25\\Roads 1/2", u"Roads 1/2", u"\\Plans 2024/25"},
                {u"Roads", u"Roads", u""},
                {u"\\", u"", u""},
                {u"\\\\", u"", u""},
                {u"", u"", u""}};
  for (const auto& [path, file, parent] : kCases) {
    const GPCatalogPath split(path);
    EXPECT_EQ(split.GetFile(), file) << toUtf8(path);
    EXPECT_EQ(split.GetPath(), parent) << toUtf8(path);
  }
  // The root already ends with a separator, so none is added after it: first \Roads, then
  // \Roads\Streets.
  EXPECT_EQ(MerivalUtil::MakePath(MerivalUtil::MakePath(u"\\", u"Roads"), u"Streets"), u"\\Roads\\Streets");
  // The prefixes FD= and FC= are dropped and slashes become backslashes. A path already in this
  // form comes back unchanged.
  EXPECT_EQ(GdbCatalogUtil::MakeStandardPath(u"/FD=Roads/FC=Streets"), u"\\Roads\\Streets");
  EXPECT_EQ(GdbCatalogUtil::MakeStandardPath(u"\\Roads"), u"\\Roads");
}

TEST(CatalogTest, OnlyTheDocumentTypeIsRemovedFromMetadata) {
  // Looking for the next > would not do: it may stand in a quoted file name, and ]> may stand in
  // an entity value or in a comment with a stray quotation mark. A document type inside a comment
  // or a CDATA section is just text and stays. One that is never closed leaves the text unchanged.
  constexpr std::pair<std::u16string_view, std::u16string_view> kCases[] = {
      {u"<?xml version='1.0'?><!DOCTYPE metadata SYSTEM 'a>b.dtd'><metadata/>", u"<?xml version='1.0'?><metadata/>"},
      {u"<!--<!DOCTYPE x>--><!DOCTYPE m [<!ENTITY a \"]>\"> <!-- ' ]> -->]>\n<m/>", u"<!--<!DOCTYPE x>-->\n<m/>"},
      {u"<m>&lt;<![CDATA[<!DOCTYPE x>]]></m>", u"<m>&lt;<![CDATA[<!DOCTYPE x>]]></m>"},
      {u"<!DOCTYPE m [<m/>", u"<!DOCTYPE m [<m/>"},
      {u"", u""}};
  for (const auto& [before, after] : kCases) {
    std::u16string text(before);
    // The text is edited in place, and the result says whether anything was removed.
    EXPECT_EQ(MerivalUtil::RemoveDTD(text), before != after) << toUtf8(before);
    EXPECT_EQ(text, after);
  }
}

}  // namespace
}  // namespace vorn
