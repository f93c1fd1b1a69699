// Plain records with which hosts describe the items of a workspace.
#include <vorn/class_ids.h>
#include <vorn/workspace_items.h>

#include "catalog/values/visibility.h"
#include "framework/collections/enumerators.h"
#include "platform/members.h"

namespace vorn {

class WorkspaceItem final : public Implements<WorkspaceItem, IWorkspaceItem, IWorkspaceItemImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceItem, .name = u"WorkspaceItem"};

  VORN_PROPERTY(Guid, ID, id_, {})
  VORN_PROPERTY(BString, Text1, text1_, {})
  VORN_PROPERTY(BString, Text2, text2_, {})
  VORN_PROPERTY(BString, Text3, text3_, {})
  VORN_PROPERTY(BString, Text4, text4_, {})
  VORN_PROPERTY(int32_t, Number1, number1_, 0)
  VORN_PROPERTY(int32_t, Number2, number2_, 0)
  VORN_OBJECT(IUnknown, Object, object_)
  VORN_READABLE(VARIANT_BOOL, Visible, visible_, VARIANT_TRUE)
  HRESULT put_Visible(VARIANT_BOOL visible) noexcept override {
    RETURN_IF_FAILED(catalog::checkVisibilityChange<IWorkspaceItem>(id_));
    return store(visible_, visible);
  }
};

class WorkspaceItemRelationship final
    : public Implements<WorkspaceItemRelationship, IWorkspaceItemRelationship, IWorkspaceItemRelationshipImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceItemRelationship, .name = u"WorkspaceItemRelationship"};

  VORN_PROPERTY(Guid, ID, id_, {})
  VORN_PROPERTY(Guid, Guid1, guid1_, {})
  VORN_PROPERTY(Guid, Guid2, guid2_, {})
  VORN_PROPERTY(int32_t, Number, number_, 0)
  VORN_OBJECT(IUnknown, Object, object_)
  VORN_READABLE(VARIANT_BOOL, Visible, visible_, VARIANT_TRUE)
  HRESULT put_Visible(VARIANT_BOOL visible) noexcept override {
    RETURN_IF_FAILED(catalog::checkVisibilityChange<IWorkspaceItemRelationship>(id_));
    return store(visible_, visible);
  }
};

class WorkspaceItemEnum final
    : public enumerators::List<WorkspaceItemEnum, IEnumWorkspaceItem, Ref<IWorkspaceItem>, IEnumWorkspaceItemImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceItemEnum, .name = u"WorkspaceItemEnum"};

  HRESULT Add(IWorkspaceItem* item) noexcept override { return item ? append(item) : E_INVALIDARG; }
};

}  // namespace vorn
