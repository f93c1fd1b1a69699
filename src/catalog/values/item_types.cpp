// The types of catalog items and of the relationships between them.
#include <vorn/class_ids.h>

#include "catalog/values/new_values.h"
#include "core/persistence/document_form.h"
#include "platform/members.h"
#include "platform/values/text_literal.h"

namespace vorn {

// The document of a type holds only its name, so reading one clears the id.

class CatalogItemType final
    : public Implements<CatalogItemType, ICatalogItemType, ICatalogItemTypeImpl, XmlDocumented> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_CatalogItemType, .name = u"CatalogItemType", .xmlType = u"CatalogItemType"};
  static const DocumentForm<CatalogItemType> documentForm;

  VORN_PROPERTY(Guid, UUID, uuid_, {})
  VORN_PROPERTY(Guid, ParentTypeID, parent_, {})
  VORN_READABLE(BString, Name, name_, {})
  VORN_PROPERTY(int16_t, TypeFlag, flag_, 0)
  HRESULT put_Name(BSTR name) noexcept override { return name ? keep(name_, name) : E_POINTER; }

  HRESULT Clone(ICatalogItemType** copy) noexcept override {
    return produce(copy, [&] { return catalog::newItemType({uuid_, parent_, name_.str()}); });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    uuid_ = {};
    RETURN_IF_FAILED(put_Name(u""_bstr));
    return Implements::Deserialize(data);
  }
};

const DocumentForm<CatalogItemType> CatalogItemType::documentForm = {{u"Name", nullptr, &CatalogItemType::name_}};

Ref<ICatalogItemType> catalog::newItemType(ItemTypeValues values) {
  const auto type = make<CatalogItemType, CatalogItemType>();
  check(type->put_UUID(values.uuid));
  check(type->put_ParentTypeID(values.parent));
  check(type->put_Name(BString(values.name)));
  return type;
}

class CatalogRelationshipType final : public Implements<CatalogRelationshipType, ICatalogRelationshipType,
                                                        ICatalogRelationshipTypeImpl, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CatalogRelationshipType,
                                   .name = u"CatalogRelationshipType",
                                   .xmlType = u"CatalogRelationshipType"};
  static const DocumentForm<CatalogRelationshipType> documentForm;

  VORN_PROPERTY(Guid, UUID, uuid_, {})
  VORN_PROPERTY(Guid, OriginItemTypeID, originType_, {})
  VORN_PROPERTY(Guid, DestItemTypeID, destinationType_, {})
  VORN_READABLE(BString, Name, name_, {})
  VORN_READABLE(BString, ForwardLabel, forwardLabel_, {})
  VORN_READABLE(BString, BackwardLabel, backwardLabel_, {})
  VORN_PROPERTY(VARIANT_BOOL, IsContainment, isContainment_, VARIANT_FALSE)
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name ? name : u""_bstr); }
  HRESULT put_ForwardLabel(BSTR label) noexcept override { return label ? keep(forwardLabel_, label) : E_INVALIDARG; }
  HRESULT put_BackwardLabel(BSTR label) noexcept override { return label ? keep(backwardLabel_, label) : E_INVALIDARG; }

  HRESULT Clone(ICatalogRelationshipType** copy) noexcept override {
    return produce(copy, [&] {
      return catalog::newRelationshipType({uuid_, originType_, destinationType_, name_.str(), forwardLabel_.str(),
                                           backwardLabel_.str(), isContainment_ != VARIANT_FALSE});
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    uuid_ = {};
    RETURN_IF_FAILED(put_Name(u""_bstr));
    return Implements::Deserialize(data);
  }
};

const DocumentForm<CatalogRelationshipType> CatalogRelationshipType::documentForm = {
    {u"Name", nullptr, &CatalogRelationshipType::name_}};

Ref<ICatalogRelationshipType> catalog::newRelationshipType(RelationshipTypeValues values) {
  const auto type = make<CatalogRelationshipType, CatalogRelationshipType>();
  check(type->put_UUID(values.uuid));
  check(type->put_OriginItemTypeID(values.originType));
  check(type->put_DestItemTypeID(values.destinationType));
  check(type->put_Name(BString(values.name)));
  check(type->put_ForwardLabel(BString(values.forwardLabel)));
  check(type->put_BackwardLabel(BString(values.backwardLabel)));
  check(type->put_IsContainment(flag(values.isContainment)));
  return type;
}

}  // namespace vorn
