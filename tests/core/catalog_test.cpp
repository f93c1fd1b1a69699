// Catalog queries on workspaces and class descriptions.
#include "core/workspace/catalog.h"

#include "platform/answer.h"
#include "platform/component.h"
#include "storage/workspaces.h"

namespace vorn {
namespace {

// Serves as a class description (a list of subtypes) or as a subtype (a list of fields).
class Description final : public Implements<Description, IDataElementSubtypes, ISubtypeFieldInfos> {
 public:
  static constexpr ClassInfo about{.name = u"Description"};
  explicit Description(const std::vector<Ref<IUnknown>>& members) {
    if (!members.empty()) check(create(CLSID_Array, members_));
    for (const auto& member : members) check(members_->Add(member.get()));
  }
  HRESULT get_Subtypes(IArray** subtypes) noexcept override { return answer(subtypes, members_); }
  HRESULT get_FieldInfos(IArray** infos) noexcept override { return answer(infos, members_); }
  HRESULT putref_Subtypes(IArray*) noexcept override { return E_NOTIMPL; }
  HRESULT putref_FieldInfos(IArray*) noexcept override { return E_NOTIMPL; }

 private:
  Ref<IArray> members_;
};
Ref<IDataElementSubtypes> described(const std::vector<Ref<IUnknown>>& members) {
  return make<Description, IDataElementSubtypes>(members);
}

Ref<IUnknown> field(const char16_t* name, const char16_t* domain) {
  const auto info = create<ISubtypeFieldInfo>(CLSID_SubtypeFieldInfo);
  EXPECT_EQ(info->put_FieldName(BString(name)), S_OK);
  EXPECT_EQ(info->put_DomainName(BString(domain)), S_OK);
  return info;
}

TEST(CatalogTest, ADomainIsUsedIfAnySubtypeAssignsItToAField) {
  const auto streets =
      described({described({}), described({field(u"Lanes", u"LaneCounts"), field(u"Name", u"")}), described({})});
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
