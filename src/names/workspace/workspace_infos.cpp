// Records about an item and about a field. A workspace fills them and returns them to the caller.
#include <vorn/class_ids.h>
#include <vorn/workspace_records.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class WorkspaceItemInfo final : public Implements<WorkspaceItemInfo, IWorkspaceItemInfo> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceItemInfo,
                                   .name = u"WorkspaceItemInfo",
                                   .errorSource = u"\"vornDuzIzidudod.WorkspaceItemInfo\"",
                                   .helpFile = u"\"\""};

  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, text1_); }
  HRESULT put_Text1(BSTR text) noexcept override { return keep(text1_, text); }
  HRESULT get_Text2(BSTR* text) noexcept override { return answer(text, text2_); }
  HRESULT put_Text2(BSTR text) noexcept override { return keep(text2_, text); }
  HRESULT get_Text3(BSTR* text) noexcept override { return answer(text, text3_); }
  HRESULT put_Text3(BSTR text) noexcept override { return keep(text3_, text); }
  HRESULT get_Object1(IUnknown** object) noexcept override { return answer(object, object1_); }
  HRESULT put_Object1(IUnknown* object) noexcept override { return hold(object1_, object); }
  HRESULT get_Object2(IUnknown** object) noexcept override { return answer(object, object2_); }
  HRESULT put_Object2(IUnknown* object) noexcept override { return hold(object2_, object); }

 private:
  static HRESULT hold(Ref<IUnknown>& member, IUnknown* object) noexcept {
    if (!object) return E_POINTER;
    member = object;
    return S_OK;
  }

  std::u16string text1_, text2_, text3_;
  Ref<IUnknown> object1_, object2_;
};

class WorkspaceFieldInfo final : public Implements<WorkspaceFieldInfo, IWorkspaceFieldInfo> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceFieldInfo,
                                   .name = u"WorkspaceFieldInfo",
                                   .errorSource = u"\"vornDuzIzidudod.WorkspaceFieldInfo\"",
                                   .helpFile = u"\"\""};

  HRESULT Init(BSTR text1, BSTR text2, int16_t value) noexcept override {
    if (!text1 || !text2) return E_POINTER;
    RETURN_IF_FAILED(put_Text1(text1));
    RETURN_IF_FAILED(put_Text2(text2));
    return put_Value16(value);
  }
  HRESULT get_Text1(BSTR* text) noexcept override { return answer(text, text1_); }
  HRESULT put_Text1(BSTR text) noexcept override { return keep(text1_, text); }
  HRESULT get_Text2(BSTR* text) noexcept override { return answer(text, text2_); }
  HRESULT put_Text2(BSTR text) noexcept override { return keep(text2_, text); }
  HRESULT get_Value16(int16_t* value) noexcept override { return answer(value, value_); }
  HRESULT put_Value16(int16_t value) noexcept override {
    value_ = value;
    return S_OK;
  }

 private:
  std::u16string text1_, text2_;
  int16_t value_ = 1;
};

}  // namespace vorn
