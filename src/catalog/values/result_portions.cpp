// Pages of search results.
#include <vorn/class_ids.h>

#include "catalog/values/new_values.h"
#include "catalog/values/optional_object.h"
#include "platform/members.h"

namespace vorn {
namespace catalog {

// The class supplies the methods of IPortion, and the names of the element and of the type that hold the results.
template <class Self, class IPortion, class IResults>
class ResultPortion : public Implements<Self, IPortion, IResultPortion, XmlDocumented> {
 public:
  static const DocumentForm<Self> documentForm;

  VORN_OBJECT(IResultPortionInfo, ResultPortionInfo, info_)

 protected:
  Ref<IResults> results_;
};

template <class Self, class IPortion, class IResults>
const DocumentForm<Self> ResultPortion<Self, IPortion, IResults>::documentForm = {
    optionalObject<Self>(u"ResultPortionInfo", u"ResultPortionInfo", &ResultPortion::info_),
    optionalObject<Self>(Self::resultsElement, Self::resultsType, &ResultPortion::results_),
};

}  // namespace catalog

class CatalogItemsResultPortion final
    : public catalog::ResultPortion<CatalogItemsResultPortion, ICatalogItemsResultPortion, ICatalogItems> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogItemsResultPortion,
                                   .name = u"CatalogItemsResultPortion",
                                   .xmlType = u"CatalogItemsResultPortion"};
  static constexpr const char16_t *resultsElement = u"CatalogItems", *resultsType = u"ArrayOfCatalogItem";

  HRESULT get_CatalogItems(ICatalogItems** items) noexcept override { return answer(items, results_); }
  HRESULT putref_CatalogItems(ICatalogItems* items) noexcept override {
    return items ? store(results_, items) : E_INVALIDARG;
  }
};

class CatalogRelationshipsResultPortion final
    : public catalog::ResultPortion<CatalogRelationshipsResultPortion, ICatalogRelationshipsResultPortion,
                                    ICatalogRelationships> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogRelationshipsResultPortion,
                                   .name = u"CatalogRelationshipsResultPortion",
                                   .xmlType = u"CatalogRelationshipsResultPortion"};
  static constexpr const char16_t *resultsElement = u"CatalogRelationships",
                                  *resultsType = u"ArrayOfCatalogRelationship";

  HRESULT get_CatalogRelationships(ICatalogRelationships** relationships) noexcept override {
    return answer(relationships, results_);
  }
  HRESULT putref_CatalogRelationships(ICatalogRelationships* relationships) noexcept override {
    return store(results_, relationships);
  }
};

class CatalogItemTypesResultPortion final
    : public catalog::ResultPortion<CatalogItemTypesResultPortion, ICatalogItemTypesResultPortion, ICatalogItemTypes> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogItemTypesResultPortion,
                                   .name = u"CatalogItemTypesResultPortion",
                                   .xmlType = u"CatalogItemTypesResultPortion"};
  // Documents have always held the types under these names.
  static constexpr const char16_t *resultsElement = CatalogRelationshipsResultPortion::resultsElement,
                                  *resultsType = CatalogRelationshipsResultPortion::resultsType;

  HRESULT get_CatalogItemTypes(ICatalogItemTypes** types) noexcept override { return answer(types, results_); }
  HRESULT putref_CatalogItemTypes(ICatalogItemTypes* types) noexcept override { return store(results_, types); }
};

Ref<ICatalogItemsResultPortion> catalog::portionOf(const Ref<ICatalogItems>& items) {
  const auto portion = make<CatalogItemsResultPortion, ICatalogItemsResultPortion>();
  check(portion->putref_CatalogItems(items.get()));
  return portion;
}
Ref<ICatalogItemTypesResultPortion> catalog::portionOf(const Ref<ICatalogItemTypes>& types) {
  const auto portion = make<CatalogItemTypesResultPortion, ICatalogItemTypesResultPortion>();
  check(portion->putref_CatalogItemTypes(types.get()));
  return portion;
}
Ref<ICatalogRelationshipsResultPortion> catalog::portionOf(const Ref<ICatalogRelationships>& relationships) {
  const auto portion = make<CatalogRelationshipsResultPortion, ICatalogRelationshipsResultPortion>();
  check(portion->putref_CatalogRelationships(relationships.get()));
  return portion;
}

}  // namespace vorn
