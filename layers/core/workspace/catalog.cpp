#include "core/workspace/catalog.h"

#include <vector>

#include <vorn/back_end.h>

#include "core/errors.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Returns the elements that implement I. A null array has none.
template <class I>
std::vector<Ref<I>> membersOf(const Ref<IArray>& array) {
  std::vector<Ref<I>> members;
  for (int32_t i = 0, count = array ? ask(*array, &IArray::get_Count) : 0; i < count; ++i) {
    Ref<IUnknown> element;
    check(array->get_Element(i, element.out()));
    if (auto member = query<I>(element)) members.push_back(std::move(member));
  }
  return members;
}

}  // namespace

bool GdbCatalogUtil::IsCatalogSchema(IWorkspace* workspace) noexcept {
  const auto schema = query<IWorkspaceCatalogSchema>(workspace);
  VARIANT_BOOL uses = VARIANT_FALSE;
  return schema && succeeded(schema->get_UsesCatalog(&uses)) && uses;
}

HRESULT GdbCatalogUtil::GetDomainID(IWorkspace* workspace, BSTR domain, Guid& id) noexcept {
  const auto items = query<IWorkspaceDomainItems>(workspace);
  return items ? items->GetItemID(domain, &id) : refuse<IWorkspace>(error::NeedsNewerRelease, view(domain));
}

HRESULT GdbCatalogUtil::DataElementUsesDomain(IDataElementSubtypes& element, std::u16string_view domain,
                                              bool& uses) noexcept {
  uses = false;
  if (domain.empty()) return S_OK;  // fields without a domain have an empty domain name
  return guard([&] {
    for (const auto& subtype : membersOf<ISubtypeFieldInfos>(ask(element, &IDataElementSubtypes::get_Subtypes)))
      for (const auto& field : membersOf<ISubtypeFieldInfo>(ask(*subtype, &ISubtypeFieldInfos::get_FieldInfos)))
        uses |= FoldCaseEqual()(ask(*field, &ISubtypeFieldInfo::get_DomainName).view(), domain);
  });
}

}  // namespace vorn
