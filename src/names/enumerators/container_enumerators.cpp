// Enumerators over the classes of a container. Each class is opened only when Next reaches it.
#include <vorn/class_ids.h>
#include <vorn/containers.h>
#include <vorn/enumerators.h>

#include "framework/collections/enumerators.h"

namespace vorn {

// IEnum and IEnumDataset share one position. IInit is the interface that sets the container.
template <class Self, class IEnum, class IContainer, class IInit>
class ContainerEnumerator : public Implements<Self, IEnum, IEnumDataset, IInit, ISupportErrorInfo> {
  using Class = std::remove_pointer_t<enumerators::Item<IEnum>>;

 public:
  HRESULT Next(Class** item) noexcept override {
    RETURN_IF_FAILED(clearOut(item));
    if (!container_) return E_FAIL;
    if (position_ >= count_) return S_FALSE;
    Ref<Class> found;
    RETURN_IF_FAILED(container_->get_Class(position_++, found.out()));
    return answer(item, found);
  }
  HRESULT Next(IDataset** dataset) noexcept override {
    RETURN_IF_FAILED(clearOut(dataset));
    Ref<Class> found;
    RETURN_IF_FAILED(Next(found.out()));
    return found ? found->QueryInterface(IDataset::iid, reinterpret_cast<void**>(dataset)) : S_FALSE;
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }
  HRESULT InterfaceSupportsErrorInfo(const Guid&) noexcept override { return S_OK; }

 protected:
  // Returns `missing` for a null container. After any failure the enumerator has no container.
  HRESULT start(Ref<IContainer> container, HRESULT missing) noexcept {
    position_ = count_ = 0;
    container_ = nullptr;
    if (!container) return missing;
    RETURN_IF_FAILED(container->get_ClassCount(&count_));
    container_ = std::move(container);
    return S_OK;
  }

 private:
  Ref<IContainer> container_;
  int32_t position_ = 0, count_ = 0;
};

class FeatureClassContainerEnumImpl final
    : public ContainerEnumerator<FeatureClassContainerEnumImpl, IEnumFeatureClass, IFeatureClassContainer,
                                 IFeatureClassContainerEnumImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureClassContainerEnumImpl,
                                   .name = u"FeatureClassContainerEnumImpl"};

  HRESULT Init(VARIANT_BOOL isDirect, IUnknown* container) noexcept override {
    if (!container || isDirect) return start(static_cast<IFeatureClassContainer*>(container), E_POINTER);
    return start(query<IFeatureClassContainer>(container), E_NOINTERFACE);
  }
};

class ObjectClassContainerEnumImpl final
    : public ContainerEnumerator<ObjectClassContainerEnumImpl, IEnumObjectClass, IObjectClassContainer,
                                 IObjectClassContainerEnumImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassContainerEnumImpl,
                                   .name = u"ObjectClassContainerEnumImpl"};

  HRESULT Init(IUnknown* container) noexcept override {
    return start(query<IObjectClassContainer>(container), E_POINTER);
  }
};

}  // namespace vorn
