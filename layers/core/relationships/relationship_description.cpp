/*
 * Describes a relationship class as a data element, using only the arguments that define it. The
 * function at the end joins the parent path and the name to a catalog path and passes it with the
 * arguments to a RelationshipDescription. The object keeps its own copy of both and answers its
 * getters from there, without opening a table or a workspace.
 */
#include "core/relationships/relationship_description.h"

#include <vorn/collections.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/members.h"

namespace vorn {
namespace {

// IRelationshipDefinition is offered through IRelationshipDescription, so a client that asks for
// either one reaches the same getters.
class RelationshipDescription final : public Implements<RelationshipDescription, IDataElement, IRelationshipDescription,
                                                        Also<IRelationshipDefinition, IRelationshipDescription>> {
 public:
  static constexpr ClassInfo about{.name = u"DERelationshipClass"};
  RelationshipDescription(std::u16string path, const RelationshipClassArguments& values)
      : path_(std::move(path)), values_(values) {}

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, values_.name); }
  // Changes only the name. The catalog path was put together beforehand and keeps its old last
  // part until put_CatalogPath replaces it.
  HRESULT put_Name(BSTR name) noexcept override { return keep(values_.name, name); }
  HRESULT get_CatalogPath(BSTR* path) noexcept override { return answer(path, path_); }
  HRESULT put_CatalogPath(BSTR path) noexcept override { return keep(path_, path); }

  // The properties declared in this block are not filled from the arguments. The list
  // OriginClassNames is therefore separate from OriginClassName below, which does come from them,
  // and the same holds for the destination.
  VORN_OBJECT(IArray, Children, children_)
  VORN_PROPERTY(VARIANT_BOOL, ChildrenExpanded, childrenExpanded_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, MetadataRetrieved, metadataRetrieved_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, FullPropsRetrieved, fullPropsRetrieved_, VARIANT_FALSE)
  VORN_OBJECT(IStringArray, OriginClassNames, originClassNames_)
  VORN_OBJECT(IStringArray, DestinationClassNames, destinationClassNames_)
  VORN_OBJECT(IArray, RelationshipRules, relationshipRules_)

  HRESULT get_Cardinality(int32_t* value) noexcept override { return answer(value, values_.cardinality); }
  HRESULT get_Notification(int32_t* value) noexcept override { return answer(value, values_.notification); }
  HRESULT get_IsComposite(VARIANT_BOOL* is) noexcept override { return answer(is, values_.isComposite); }
  HRESULT get_IsAttributed(VARIANT_BOOL* is) noexcept override { return answer(is, values_.isAttributed); }

  HRESULT get_OriginClassName(BSTR* name) noexcept override { return answer(name, values_.originClass); }
  HRESULT get_DestinationClassName(BSTR* name) noexcept override { return answer(name, values_.destinationClass); }
  HRESULT get_ForwardPathLabel(BSTR* label) noexcept override { return answer(label, values_.forwardLabel); }
  HRESULT get_BackwardPathLabel(BSTR* label) noexcept override { return answer(label, values_.backwardLabel); }
  // The four key names are passed on as they were given. Nothing here checks that such fields
  // exist or that the keys suit the cardinality.
  HRESULT get_OriginPrimaryKey(BSTR* name) noexcept override { return answer(name, values_.originPrimaryKey); }
  HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept override {
    return answer(name, values_.destinationPrimaryKey);
  }
  HRESULT get_OriginForeignKey(BSTR* name) noexcept override { return answer(name, values_.originForeignKey); }
  HRESULT get_DestinationForeignKey(BSTR* name) noexcept override {
    return answer(name, values_.destinationForeignKey);
  }
  HRESULT get_RelatesAttachments(VARIANT_BOOL* is) noexcept override { return answer(is, values_.relatesAttachments); }
  HRESULT get_AttributeFields(IFields** fields) noexcept override { return answer(fields, values_.attributeFields); }

 private:
  // The full path, including the name of the class.
  std::u16string path_;
  RelationshipClassArguments values_;
};

}  // namespace

// Building the strings and the object may throw, so it happens inside produce, which lets this
// function stay noexcept and report an HRESULT.
HRESULT MerivalUtil::DERelationshipClassFromArgumentList(std::u16string_view parentPath,
                                                         const RelationshipClassArguments& arguments,
                                                         IDataElement** description) noexcept {
  return produce(description, [&] {
    std::u16string path(parentPath);
    // Adds the separator only where it is missing, so the parents "Parks" and "Parks\" with the
    // name "Trees" both give "Parks\Trees". An empty parent gives "\Trees".
    if (!path.ends_with(u'\\')) path += u'\\';
    return make<RelationshipDescription, IDataElement>(path + arguments.name, arguments);
  });
}

}  // namespace vorn
