// A relationship between two catalog items.
#include <vorn/class_ids.h>
#include <vorn/serialize.h>

#include "catalog/values/new_values.h"
#include "catalog/values/stored_xml.h"
#include "catalog/values/visibility.h"
#include "core/persistence/document_form.h"
#include "platform/members.h"
#include "platform/or_throw.h"

namespace vorn {

class CatalogRelationship final
    : public Implements<CatalogRelationship, ICatalogRelationship, ICatalogRelationshipImpl, XmlDocumented> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_CatalogRelationship, .name = u"CatalogRelationship", .xmlType = u"CatalogRelationship"};
  static const DocumentForm<CatalogRelationship> documentForm;

  CatalogRelationship() = default;
  explicit CatalogRelationship(catalog::RelationshipValues values)
      : objectId_(values.objectId),
        uuid_(values.uuid),
        type_(values.type),
        origin_(values.origin),
        destination_(values.destination),
        visible_(flag(values.isVisible)),
        attributes_(std::move(values.attributes)) {}

  VORN_PROPERTY(int32_t, ObjectID, objectId_, -1)
  VORN_PROPERTY(Guid, UUID, uuid_, {})
  VORN_PROPERTY(Guid, Type, type_, {})
  VORN_PROPERTY(Guid, OriginID, origin_, {})
  VORN_PROPERTY(Guid, DestID, destination_, {})
  VORN_READABLE(VARIANT_BOOL, Visible, visible_, VARIANT_TRUE)
  HRESULT put_Visible(VARIANT_BOOL visible) noexcept override {
    RETURN_IF_FAILED(catalog::checkVisibilityChange<ICatalogRelationship>(uuid_));
    return store(visible_, visible);
  }

  HRESULT get_Attributes(IXMLSerialize** attributes) noexcept override {
    return produce<ICatalogRelationship>(attributes, [&] {
      if (!attributesObject_ && !attributes_.isNull())
        attributesObject_ = queryOrThrow<IXMLSerialize>(catalog::readStoredObject(attributes_));
      return attributesObject_;
    });
  }
  HRESULT putref_Attributes(IXMLSerialize* attributes) noexcept override {
    return attempt<ICatalogRelationship>([&] {
      attributes_ = attributes ? catalog::storedObject(*attributes) : Variant();
      attributesObject_ = attributes;
    });
  }
  HRESULT get_AttributesValue(VARIANT* bytes) noexcept override { return catalog::lend(bytes, attributes_); }

  HRESULT Clone(ICatalogRelationship** copy) noexcept override {
    return produce(copy, [&] {
      return catalog::newRelationship(
          {objectId_, uuid_, type_, origin_, destination_, attributes_, visible_ != VARIANT_FALSE});
    });
  }

  // Its document has no content, and reading one clears the ids.
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    uuid_ = origin_ = destination_ = {};
    return Implements::Deserialize(data);
  }

 private:
  Variant attributes_;                   // as stored
  Ref<IXMLSerialize> attributesObject_;  // null until it is needed
};

const DocumentForm<CatalogRelationship> CatalogRelationship::documentForm = {};

Ref<ICatalogRelationship> catalog::newRelationship(RelationshipValues values) {
  return make<CatalogRelationship, ICatalogRelationship>(std::move(values));
}

}  // namespace vorn
