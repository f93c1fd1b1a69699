// The description of a stored class from which its validator reads the attribute rules in a workspace of the newer
// kind. It is made from the class itself, and holds no more than the name and the subtypes with their domains.
#pragma once

#include <vorn/data_elements.h>

namespace vorn {

// The callback of IClassDataElement::EditDataElement.
struct IDataElementEditor : IUnknown {
  static constexpr Guid iid{"CF7C7BDE-D453-484C-B5F5-4440CC6265F5"};
  virtual HRESULT Edit(IDataElement* element) noexcept = 0;  // changes the description in place
};

struct IClassDataElement : IUnknown {
  static constexpr Guid iid{"59AFAAC4-86AB-4941-9B9E-6BF4239E39CF"};
  virtual HRESULT get_DataElement(IDataElement** element) noexcept = 0;
  // Calls the editor once, and applies its changes of the subtypes' field infos to the class. If the editor fails,
  // returns its result and changes nothing. The editor is not kept.
  virtual HRESULT EditDataElement(IDataElementEditor* editor) noexcept = 0;
};

}  // namespace vorn
