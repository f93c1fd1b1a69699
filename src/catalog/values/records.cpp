// The nodes of trees, and the records that describe documentation.
#include <utility>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/catalog_documentation.h>
#include <vorn/class_ids.h>
#include <vorn/serialize.h>

#include "catalog/values/optional_object.h"
#include "core/schema/field_types.h"
#include "platform/members.h"

namespace vorn {

using catalog::optionalObject;

class GdbNode final : public Implements<GdbNode, INode, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GdbNode, .name = u"GdbNode", .xmlType = u"Node"};
  static const DocumentForm<GdbNode> documentForm;

  // The first node to be destroyed releases those below it in a loop, because recursion through a deep tree would
  // exhaust the stack.
  ~GdbNode() {
    static thread_local std::vector<Ref<INodes>>* waiting = nullptr;
    if (!children_) return;
    if (waiting) {
      // If there is no memory, the children are released by recursion after all.
      static_cast<void>(guard([&] { waiting->push_back(std::move(children_)); }));
      return;
    }
    std::vector<Ref<INodes>> released;
    waiting = &released;
    children_ = nullptr;
    while (!released.empty()) {
      const Ref<INodes> children = std::move(released.back());
      released.pop_back();
    }
    waiting = nullptr;
  }

  VORN_READABLE(Ref<IXMLSerialize>, Object, object_, nullptr)
  VORN_OBJECT(INodes, Children, children_)
  HRESULT putref_Object(IXMLSerialize* object) noexcept override {
    return query<IXMLSerialize>(object) ? store(object_, object) : E_INVALIDARG;
  }
};

const DocumentForm<GdbNode> GdbNode::documentForm = {
    optionalObject<GdbNode>(u"Object", nullptr, &GdbNode::object_),
    optionalObject<GdbNode>(u"Children", u"Nodes", &GdbNode::children_),
};

class DocMap final : public Implements<DocMap, IDocMap, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DocMap, .name = u"DocMap", .xmlType = u"DocMap"};
  static const DocumentForm<DocMap> documentForm;

  VORN_OBJECT(IUID, ID, id_)
  VORN_OBJECT(IUID, DocTypeID, docType_)
  VORN_OBJECT(IUID, DocPropID, docProp_)
  VORN_PROPERTY(BString, XmlElementPath, path_, {})
};

const DocumentForm<DocMap> DocMap::documentForm = {
    optionalObject<DocMap>(u"ID", u"UID", &DocMap::id_),
    optionalObject<DocMap>(u"DocTypeID", u"UID", &DocMap::docType_),
    optionalObject<DocMap>(u"DocPropID", u"UID", &DocMap::docProp_),
    {u"XmlElementPath", nullptr, &DocMap::path_},
};

class DocProp final : public Implements<DocProp, IDocProp, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DocProp, .name = u"DocProp", .xmlType = u"DocProp"};
  static const DocumentForm<DocProp> documentForm;

  VORN_OBJECT(IUID, ID, id_)
  VORN_PROPERTY(BString, Name, name_, {})
  VORN_PROPERTY(vornFieldType, FieldType, fieldType_, vornFieldTypeInteger)
};

const DocumentForm<DocProp> DocProp::documentForm = {
    optionalObject<DocProp>(u"ID", u"UID", &DocProp::id_),
    {u"Name", nullptr, &DocProp::name_},
    {u"FieldType", nullptr, kFieldTypeNames, &DocProp::fieldType_, &DocProp::fieldType_},
};

class DocType final : public Implements<DocType, IDocType, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_DocType, .name = u"DocType", .xmlType = u"DocType"};
  static const DocumentForm<DocType> documentForm;

  VORN_OBJECT(IUID, ID, id_)
  VORN_PROPERTY(BString, Name, name_, {})
  VORN_PROPERTY(BString, XmlSchema, schema_, {})
  VORN_OBJECT(IStringArray, Stylesheets, stylesheets_)
};

const DocumentForm<DocType> DocType::documentForm = {
    optionalObject<DocType>(u"ID", u"UID", &DocType::id_),
    {u"Name", nullptr, &DocType::name_},
    {u"XmlSchema", nullptr, &DocType::schema_},
    optionalObject<DocType>(u"Stylesheets", u"ArrayOfString", &DocType::stylesheets_),
};

}  // namespace vorn
