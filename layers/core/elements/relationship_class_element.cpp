#include "core/catalog/catalog_path.h"
#include "core/elements/element_parts.h"
#include "core/relationships/relationship_description.h"
#include "core/text/string_arrays.h"

namespace vorn {

// Only an attributed or many-to-many class has a table.
class RelationshipClassDataElement final
    : public DatasetElementObject<RelationshipClassDataElement, Also<IRelationshipDefinition, IRelationshipDescription>,
                                  IRelationshipDescription, IRelationshipSubtypes, When<ClassPart>, When<TablePart>,
                                  When<Also<IDETableInfo, IDETableInfo>>,
                                  When<Also<IDataElementSubtypes, IDataElementSubtypes>>,
                                  When<Also<IElementIdentity, IElementIdentity>>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelationshipClassDataElement,
                                   .name = u"RelationshipClassDataElement",
                                   .xmlType = u"RelationshipClassDataElement"};
  static constexpr vornDatasetType datasetType = vornDTRelationshipClass;
  template <class I>
  bool offers(const I*) const noexcept {
    return isAttributed_ || cardinality_ == vornRelCardinalityManyToMany;
  }

  RelationshipClassDataElement() = default;
  RelationshipClassDataElement(std::u16string_view path, const RelationshipClassArguments& values);

  VORN_OBJECT(IStringArray, OriginClassNames, originClasses_)
  VORN_OBJECT(IStringArray, DestinationClassNames, destinationClasses_)
  VORN_READABLE(int32_t, Cardinality, cardinality_, vornRelCardinalityOneToMany)
  VORN_READABLE(int32_t, Notification, notification_, vornRelNotificationNone)
  VORN_READABLE(VARIANT_BOOL, IsComposite, isComposite_, VARIANT_FALSE)
  VORN_READABLE(VARIANT_BOOL, IsAttributed, isAttributed_, VARIANT_FALSE)
  VORN_OBJECT(IArray, RelationshipRules, rules_)
  VORN_READABLE(BString, ForwardPathLabel, forwardLabel_, {})
  VORN_READABLE(BString, BackwardPathLabel, backwardLabel_, {})
  VORN_READABLE(BString, OriginPrimaryKey, originPrimaryKey_, {})
  VORN_READABLE(BString, DestinationPrimaryKey, destinationPrimaryKey_, {})
  VORN_READABLE(BString, OriginForeignKey, originForeignKey_, {})
  VORN_READABLE(BString, DestinationForeignKey, destinationForeignKey_, {})
  VORN_READABLE(VARIANT_BOOL, RelatesAttachments, relatesAttachments_, VARIANT_FALSE)
  VORN_READABLE(Ref<IFields>, AttributeFields, attributeFields_, {})
  HRESULT get_OriginClassName(BSTR* name) noexcept override { return firstOf(originClasses_, name); }
  HRESULT get_DestinationClassName(BSTR* name) noexcept override { return firstOf(destinationClasses_, name); }

  ValueProperties properties() {
    return {{u"OriginClassNames", u"ArrayOfString", originClasses_},
            {u"DestinationClassNames", u"ArrayOfString", destinationClasses_},
            {u"Cardinality", cardinality_},
            {u"Notification", notification_},
            {u"IsComposite", isComposite_},
            {u"IsAttributed", isAttributed_},
            {u"RelatesAttachments", relatesAttachments_},
            {u"ForwardPathLabel", forwardLabel_},
            {u"BackwardPathLabel", backwardLabel_},
            {u"OriginPrimaryKey", originPrimaryKey_},
            {u"OriginForeignKey", originForeignKey_},
            {u"DestinationPrimaryKey", destinationPrimaryKey_},
            {u"DestinationForeignKey", destinationForeignKey_},
            {u"AttributeFields", u"Fields", attributeFields_},
            {u"RelationshipRules", u"RelationshipRule", rules_}};
  }

 private:
  static HRESULT firstOf(const Ref<IStringArray>& names, BSTR* name) noexcept {
    int32_t count = 0;
    if (names) RETURN_IF_FAILED(names->get_Count(&count));
    return count ? names->get_Element(0, name) : answer(name, std::u16string_view());
  }
};

RelationshipClassDataElement::RelationshipClassDataElement(std::u16string_view path,
                                                           const RelationshipClassArguments& values)
    : originClasses_(stringArrayOf({BString(values.originClass)})),
      destinationClasses_(stringArrayOf({BString(values.destinationClass)})),
      cardinality_(values.cardinality),
      notification_(values.notification),
      isComposite_(flag(values.isComposite)),
      isAttributed_(flag(values.isAttributed)),
      forwardLabel_(values.forwardLabel),
      backwardLabel_(values.backwardLabel),
      originPrimaryKey_(values.originPrimaryKey),
      destinationPrimaryKey_(values.destinationPrimaryKey),
      originForeignKey_(values.originForeignKey),
      destinationForeignKey_(values.destinationForeignKey),
      relatesAttachments_(flag(values.relatesAttachments)),
      attributeFields_(values.attributeFields) {
  check(put_Name(BString(values.name)));
  check(put_CatalogPath(BString(path)));
  check(put_FullPropsRetrieved(VARIANT_TRUE));
}

HRESULT MerivalUtil::DERelationshipClassFromArgumentList(std::u16string_view parentPath,
                                                         const RelationshipClassArguments& arguments,
                                                         IDataElement** description) noexcept {
  return produce(description, [&] {
    return make<RelationshipClassDataElement, IDataElement>(MakePath(parentPath, arguments.name), arguments);
  });
}

}  // namespace vorn
