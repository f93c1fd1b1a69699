// Maps table names to objects. It has no class factory: use make<TableNameSet, ITableNameSet>().
#pragma once

#include <map>
#include <string>

#include <vorn/helpers.h>

#include "framework/text/text.h"
#include "platform/component.h"

namespace vorn {

class TableNameSet final : public Implements<TableNameSet, ITableNameSet> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("54019669-0DC7-4A1B-9583-230185C8BA7E"), .name = u"TableNameSet", .isCreatable = false};

  HRESULT Add(BSTR name, IUnknown* object) noexcept override;
  HRESULT Remove(BSTR name) noexcept override;
  HRESULT Find(BSTR name, IUnknown** object) noexcept override;
  HRESULT Contains(BSTR name, VARIANT_BOOL* contains) noexcept override;

  // Returns the objects in the order of their names, then S_FALSE once, and then starts again. Entries may be added
  // and removed between calls.
  HRESULT Next(IUnknown** object) noexcept;

 private:
  std::map<std::u16string, Ref<IUnknown>, FoldCaseLess> objects_;
  std::u16string lastReturned_;  // empty, and so less than every name, at the start
};

}  // namespace vorn
