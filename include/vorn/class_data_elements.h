// The description of a class in a workspace that keeps its schema in a catalog.
#pragma once

#include <vorn/data_elements.h>

namespace vorn {

// An element of IDataElementSubtypes::get_Subtypes. The same object implements ISubtypeFieldInfos.
struct ISubtypeDescription : IUnknown {
  static constexpr Guid iid{"39D94320-71BA-4808-97D6-03347FA15AD9"};
  virtual HRESULT get_SubtypeCode(int32_t* code) noexcept = 0;
};

// The callback of IClassDataElement::EditDataElement.
struct IDataElementEditor : IUnknown {
  static constexpr Guid iid{"CF7C7BDE-D453-484C-B5F5-4440CC6265F5"};
  virtual HRESULT Edit(IDataElement* element) noexcept = 0;  // changes the description in place
};

// A class that the catalog describes.
struct IClassDataElement : IUnknown {
  static constexpr Guid iid{"59AFAAC4-86AB-4941-9B9E-6BF4239E39CF"};
  virtual HRESULT get_DataElement(IDataElement** element) noexcept = 0;
  // Calls the editor once and stores the changed description. If the editor fails, returns its result and stores
  // nothing. The editor is not kept.
  virtual HRESULT EditDataElement(IDataElementEditor* editor) noexcept = 0;
};

// A dataset that is an item of the catalog.
struct IDatasetItemID : IUnknown {
  static constexpr Guid iid{"1373D41C-36BE-448C-9EBD-AC3A67B03447"};
  virtual HRESULT get_ItemID(Guid* id) noexcept = 0;
};

}  // namespace vorn
