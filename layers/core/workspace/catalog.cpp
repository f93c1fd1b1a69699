/*
 * Answers questions about catalogs and domains through optional interfaces of a workspace, and by
 * walking the fields in a data element. Nothing is thrown to the caller: failures come back as
 * false or as an HRESULT.
 */
#include "core/workspace/catalog.h"

#include <vorn/back_end.h>

#include "core/errors.h"
#include "framework/collections/array_elements.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn {

bool GdbCatalogUtil::IsCatalogSchema(IWorkspace* workspace) noexcept {
  const auto schema = query<IWorkspaceCatalogSchema>(workspace);
  VARIANT_BOOL uses = VARIANT_FALSE;
  // A workspace that lacks the interface or fails to answer counts as one without a catalog.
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
    // Domain names are compared without regard to case, and `|=` keeps a match when later fields
    // do not match.
    for (const auto& subtype : elementsAs<ISubtypeFieldInfos>(ask(element, &IDataElementSubtypes::get_Subtypes).get()))
      for (const auto& field : elementsAs<ISubtypeFieldInfo>(ask(*subtype, &ISubtypeFieldInfos::get_FieldInfos).get()))
        uses |= FoldCaseEqual()(ask(*field, &ISubtypeFieldInfo::get_DomainName).view(), domain);
  });
}

}  // namespace vorn
