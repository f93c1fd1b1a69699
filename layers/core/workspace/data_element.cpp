// The description of a dataset.
#include <vorn/collections.h>
#include <vorn/data_elements.h>

#include "core/persistence/document_form.h"
#include "framework/cloning/cloning.h"
#include "platform/members.h"

namespace vorn {

// Describes a dataset by its name, catalog path and topology ID. These three are copied, compared
// and listed in the document form, while the children and the three flags are left out of all of
// that. A new field that should survive cloning and storing has to be added to copyTo, isEqual and
// documentForm.
class DataElement final : public Implements<DataElement, IDataElement, ITopologyDefinition, XmlDocumented, Cloned> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_TopologyDataElement, .name = u"TopologyDataElement", .xmlType = u"TopologyDataElement"};
  static const DocumentForm<DataElement> documentForm;
  // Has to cover the fields that isEqual compares, or a clone could differ from its source.
  HRESULT copyTo(DataElement& copy) {
    copy.name_ = name_;
    copy.catalogPath_ = catalogPath_;
    copy.topologyId_ = topologyId_;
    return S_OK;
  }
  // The comparison is exact, so names that differ only in case are not equal.
  bool isEqual(DataElement& other) {
    return name_ == other.name_ && catalogPath_ == other.catalogPath_ && topologyId_ == other.topologyId_;
  }

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
  HRESULT get_CatalogPath(BSTR* path) noexcept override { return answer(path, catalogPath_); }
  HRESULT put_CatalogPath(BSTR path) noexcept override { return keep(catalogPath_, path); }

  VORN_OBJECT(IArray, Children, children_)
  VORN_PROPERTY(VARIANT_BOOL, ChildrenExpanded, childrenExpanded_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, MetadataRetrieved, metadataRetrieved_, VARIANT_FALSE)
  VORN_PROPERTY(VARIANT_BOOL, FullPropsRetrieved, fullPropsRetrieved_, VARIANT_FALSE)

  HRESULT get_TopologyID(int32_t* id) noexcept override { return answer(id, topologyId_); }
  HRESULT put_TopologyID(int32_t id) noexcept override {
    topologyId_ = id;
    return S_OK;
  }

 private:
  std::u16string name_, catalogPath_;
  // Stays -1 until an ID is set; put_TopologyID accepts any value without checking it.
  int32_t topologyId_ = -1;
};

const DocumentForm<DataElement> DataElement::documentForm = {
    {u"CatalogPath", nullptr, &DataElement::catalogPath_, &DataElement::put_CatalogPath},
    {u"Name", nullptr, &DataElement::name_, &DataElement::put_Name},
    {u"TopologyID", nullptr, &DataElement::topologyId_, &DataElement::put_TopologyID},
};

}  // namespace vorn
